// A best-first search from the ends of the lattice to its start. The cost with which a state was
// reached is exactly what is still to pay from there, so paths come out in the order of their
// costs. Once a state was left with the same words behind it, every further way to leave it with
// them is a worse one to say the same.
//
// Thousands of words may end at one state, and few sentences are wanted: of the arcs into a state,
// the next one is looked at only when the one before it has had its turn.
#include "tessal/search/fst/lattice_paths.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered/unordered_flat_set.hpp>
#include <limits>
#include <optional>
#include <queue>
#include <ranges>
#include <span>
#include <utility>

#include "tessal/fst/views/join_tags.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNone = SearchLattice::kNone;
constexpr std::int64_t kFar = std::numeric_limits<std::int64_t>::max() / 4;
// In the label of what was put into a slot.
constexpr fst::Label kLabelSlotBit = 0x20000000;

struct Place {
  std::int64_t cost = 0;  // from here to the end
  std::int64_t weight = 0;
  std::uint32_t state = kNone;
  std::uint32_t arc = kNone;  // that comes next on the way to the end
};
struct Node : Place {
  std::uint32_t words;   // those behind it, as a number
  std::uint32_t behind;  // the node to which the arc leads
  std::uint32_t depth;   // arcs from here to the end
};

// The arcs into a state, best first. They are sorted only as far as somebody asks.
class RankedArcs {
 public:
  struct Arc {
    std::int64_t cost;  // of the best path that comes through it
    std::uint32_t place;
    std::uint32_t id;
  };

  RankedArcs(const SearchLattice& lattice, std::uint32_t state) {
    for (std::uint32_t id = lattice.state(state).firstArc; id != kNone; id = lattice.arc(id).next) {
      const SearchLattice::Arc& arc = lattice.arc(id);
      arcs_.push_back(
          {lattice.state(arc.from).cost + arc.cost, static_cast<std::uint32_t>(arcs_.size()), id});
    }
    nbrUnsorted_ = arcs_.size();
    std::ranges::make_heap(arcs_, IsWorse);
  }

  // Null when there are no more.
  const Arc* Find(std::uint32_t rank) {
    if (rank >= arcs_.size()) return nullptr;
    const std::size_t place = arcs_.size() - 1 - rank;
    while (place < nbrUnsorted_) {
      std::pop_heap(arcs_.begin(), arcs_.begin() + static_cast<std::ptrdiff_t>(nbrUnsorted_--),
                    IsWorse);
    }
    return &arcs_[place];
  }

 private:
  static bool IsWorse(const Arc& a, const Arc& b) noexcept {
    return a.cost != b.cost ? a.cost > b.cost : a.place > b.place;
  }

  std::vector<Arc> arcs_;
  std::size_t nbrUnsorted_;  // a heap; the others stand behind it, the best one last
};

// Numbers sequences of words: equal ones get the same number. 0 is the empty one.
class WordSequences {
 public:
  std::uint32_t Extend(std::uint32_t sequence, fst::Label word) {
    const std::uint64_t key = std::uint64_t{sequence} << 32 | word;
    return numbers_.try_emplace(key, static_cast<std::uint32_t>(numbers_.size() + 1)).first->second;
  }

 private:
  boost::unordered_flat_map<std::uint64_t, std::uint32_t> numbers_;
};

// `input`: the last entry of the dictionary between two word boundaries, else a special label. At
// the entry of a slot (`isSlot`) stands the label of what was put there.
bool IsTag(fst::Label input, fst::Label output, bool isSlot) noexcept {
  if (input == 0) {
    return (output & fst::kLabelTagBit) != 0 || (isSlot && (output & kLabelSlotBit) != 0);
  }
  if (fst::SignedLabel(input) > 0) return false;
  if (input != fst::FST_LABEL_EPSILON) return isSlot;
  return isSlot || (output & (fst::kLabelTagBit | kLabelSlotBit)) != 0;
}

// Everything between two word boundaries is one element, if it says something. `nodes` go from the
// start of the search to an end.
std::vector<LatticeElement> ElementsOf(const SearchLattice& lattice, std::span<const Place> nodes) {
  std::vector<LatticeElement> elements;
  std::int64_t pauseWeight = 0;
  for (std::size_t begin = 0, end = 0; begin + 1 < nodes.size(); begin = end) {
    LatticeElement element;
    fst::Label input = lattice.arc(nodes[begin].arc).input;
    end = begin;
    do {
      const SearchLattice::Arc& arc = lattice.arc(nodes[end].arc);
      if (fst::IsWordLabel(arc.output)) element.label = arc.output;
      if (fst::SignedLabel(arc.input) >= 0) input = arc.input;
      if (arc.input != fst::FST_LABEL_EPSILON) {
        element.entries.push_back(static_cast<std::uint16_t>(arc.input));
        element.entryArcs.push_back(nodes[end].arc);
      }
      ++end;
    } while (end + 1 < nodes.size() &&
             (lattice.state(nodes[end].state).flags & fst::FSTFlagStateIsTagged) == 0);
    const Place& first = nodes[begin];
    const Place& last = nodes[end];
    if (element.label == 0) {
      pauseWeight += first.weight - last.weight;
      continue;
    }
    const SearchLattice::State& entered = lattice.state(first.state);
    const bool isSlot = (entered.flags & fst::FSTFlagStateLabelsSlot) != 0;
    if (IsTag(input, element.label, isSlot)) {
      element.isWord = false;
      element.label &= ~kLabelSlotBit;
      element.entries.clear();
      element.entryArcs.clear();
    }
    element.beginFrame = entered.frame;
    element.endFrame = lattice.state(last.state).frame;
    element.entryCost = first.cost + pauseWeight;
    element.exitCost = last.cost;
    element.entryWeight = first.weight + pauseWeight;
    element.exitWeight = last.weight;
    pauseWeight = 0;
    elements.push_back(std::move(element));
  }
  return elements;
}

// `places` go from the start of the search to an end.
LatticePath MakePath(const SearchLattice& lattice, std::span<const Place> places) {
  LatticePath path;
  path.cost = places.front().cost;
  path.weight = places.front().weight;
  for (const Place& place : places.first(places.size() - 1)) path.arcs.push_back(place.arc);
  path.end = places.back().state;
  path.elements = ElementsOf(lattice, places);
  const auto isTag = [](const LatticeElement& element) { return !element.isWord; };
  fst::NameJoinedTags(path.elements | std::views::filter(isTag) |
                      std::views::transform(&LatticeElement::label));
  return path;
}

// From the end of the utterance to its beginning becomes the other way round.
void Reverse(LatticePath& path) {
  std::ranges::reverse(path.elements);
  for (LatticeElement& element : path.elements) {
    std::swap(element.beginFrame, element.endFrame);
    std::ranges::reverse(element.entries);
    std::ranges::reverse(element.entryArcs);
    element.entryCost = path.cost - std::exchange(element.exitCost, path.cost - element.entryCost);
    element.entryWeight =
        path.weight - std::exchange(element.exitWeight, path.weight - element.entryWeight);
  }
}

class PathSearch {
 public:
  explicit PathSearch(const SearchLattice& lattice) : lattice_(lattice) {
    for (std::uint32_t i = 0; i < lattice.ends().size(); ++i) {
      open_.push({lattice.state(lattice.ends()[i]).cost, 0, kNone, i});
    }
  }

  std::optional<LatticePath> FindNext() {
    while (!open_.empty()) {
      const Step step = open_.top();
      open_.pop();
      const Node node = Take(step);
      if (step.behind != kNone) Offer(step.behind, step.rank + 1);
      if (!left_.insert(std::uint64_t{node.state} << 32 | node.words).second) continue;
      nodes_.push_back(node);
      if (node.state == SearchLattice::kStart) return MakePath();
      Offer(static_cast<std::uint32_t>(nodes_.size() - 1), 0);
    }
    return std::nullopt;
  }

 private:
  // From the node `behind` along an arc. An end of the lattice has no node behind it.
  struct Step {
    std::int64_t total;
    std::uint32_t depth;
    std::uint32_t behind;
    std::uint32_t rank;  // of the arc, or the end
  };
  // Of equal ones goes first what has come further, then what comes from the older node. In a sound
  // that fits nothing, all words score the same: side by side, all their sequences would never come
  // to an end.
  struct IsWorse {
    bool operator()(const Step& a, const Step& b) const noexcept {
      if (a.total != b.total) return a.total > b.total;
      if (a.depth != b.depth) return a.depth < b.depth;
      return a.behind != b.behind ? a.behind > b.behind : a.rank > b.rank;
    }
  };

  void Offer(std::uint32_t behind, std::uint32_t rank) {
    const Node& node = nodes_[behind];
    RankedArcs& arcs = arcsInto_.try_emplace(node.state, lattice_, node.state).first->second;
    const RankedArcs::Arc* const arc = arcs.Find(rank);
    if (arc != nullptr) open_.push({node.cost + arc->cost, node.depth + 1, behind, rank});
  }

  Node Take(const Step& step) {
    if (step.behind == kNone) return {{.state = lattice_.ends()[step.rank]}, 0, kNone, 0};
    const Node& behind = nodes_[step.behind];
    const std::uint32_t id = arcsInto_.at(behind.state).Find(step.rank)->id;
    const SearchLattice::Arc& arc = lattice_.arc(id);
    const std::uint32_t words =
        fst::IsWordLabel(arc.output) ? sequences_.Extend(behind.words, arc.output) : behind.words;
    return {{behind.cost + arc.cost, behind.weight + arc.weight, arc.from, id},
            words,
            step.behind,
            step.depth};
  }

  // From the node that was reached last to the end.
  LatticePath MakePath() const {
    std::vector<Place> places;
    for (auto at = static_cast<std::uint32_t>(nodes_.size() - 1); at != kNone;
         at = nodes_[at].behind) {
      places.push_back(nodes_[at]);
    }
    return tessal::MakePath(lattice_, places);
  }

  const SearchLattice& lattice_;
  std::vector<Node> nodes_;
  std::priority_queue<Step, std::vector<Step>, IsWorse> open_;
  boost::unordered_flat_map<std::uint32_t, RankedArcs> arcsInto_;
  WordSequences sequences_;
  boost::unordered_flat_set<std::uint64_t> left_;
};

// Finds the best path through each word. Within a few frames a word may begin and end anywhere, at
// little cost: all of these are one place for it, and only the best one counts.
class WordSearch {
 public:
  explicit WordSearch(const SearchLattice& lattice)
      : lattice_(lattice), ahead_(lattice.nbrStates()) {
    for (const std::uint32_t end : lattice.ends()) ahead_[end].cost = 0;
    // An arc never leads to an older state.
    for (std::uint32_t id = lattice.nbrStates(); id-- != 0;) {
      const std::int64_t cost = ahead_[id].cost;
      for (std::uint32_t arcId = lattice.state(id).firstArc; arcId != kNone;
           arcId = lattice.arc(arcId).next) {
        const SearchLattice::Arc& arc = lattice.arc(arcId);
        const std::int64_t costFrom = cost + arc.cost;
        if (costFrom < ahead_[arc.from].cost) ahead_[arc.from] = {costFrom, arcId, id};
        if (fst::IsWordLabel(arc.output) && (arc.output & fst::kLabelTagBit) == 0) {
          words_.push_back({lattice.state(arc.from).cost + costFrom, arcId, id});
        }
      }
    }
    std::ranges::sort(words_, {}, [](const Way& way) { return std::pair(way.cost, way.arc); });
  }

  std::optional<LatticePath> FindNext() {
    while (nbrDone_ != words_.size()) {
      const Way& word = words_[nbrDone_++];
      if (IsKnown(word)) continue;
      LatticePath path = MakePath(lattice_, PlacesOf(word));
      for (const LatticeElement& element : path.elements) {
        const auto [first, last] = std::minmax(element.beginFrame, element.endFrame);
        known_[element.label].push_back({first, last});
      }
      return path;
    }
    return std::nullopt;
  }

 private:
  struct Way {
    std::int64_t cost = kFar;
    std::uint32_t arc = kNone;
    std::uint32_t to = kNone;
  };
  struct Span {
    std::uint32_t begin, end;
  };

  // Whether a path before has the word in these frames.
  bool IsKnown(const Way& word) const {
    const SearchLattice::Arc& arc = lattice_.arc(word.arc);
    const auto known = known_.find(arc.output);
    if (known == known_.end()) return false;
    const std::uint32_t middle =
        (lattice_.state(arc.from).frame + lattice_.state(word.to).frame) / 2;
    return std::ranges::any_of(known->second, [&](const Span& span) {
      return span.begin <= middle && middle <= span.end;
    });
  }

  // From the start of the search to an end.
  std::vector<Place> PlacesOf(const Way& word) const {
    std::vector<Place> places = {{.state = lattice_.arc(word.arc).from, .arc = word.arc}};
    while (places.back().state != SearchLattice::kStart) {
      std::int64_t best = kFar;
      Place place;
      for (std::uint32_t id = lattice_.state(places.back().state).firstArc; id != kNone;
           id = lattice_.arc(id).next) {
        const SearchLattice::Arc& arc = lattice_.arc(id);
        const std::int64_t cost = lattice_.state(arc.from).cost + arc.cost;
        if (cost >= best) continue;
        best = cost;
        place = {.state = arc.from, .arc = id};
      }
      places.push_back(place);
    }
    std::ranges::reverse(places);
    for (std::uint32_t at = word.to; at != kNone; at = ahead_[at].to) {
      places.push_back({.state = at, .arc = ahead_[at].arc});
    }
    for (std::size_t i = places.size() - 1; i-- != 0;) {
      const SearchLattice::Arc& arc = lattice_.arc(places[i].arc);
      places[i].cost = places[i + 1].cost + arc.cost;
      places[i].weight = places[i + 1].weight + arc.weight;
    }
    return places;
  }

  const SearchLattice& lattice_;
  std::vector<Way> ahead_;  // by state: the best way to an end
  std::vector<Way> words_;  // the arcs with words, by the best path through each
  std::size_t nbrDone_ = 0;
  boost::unordered_flat_map<fst::Label, std::vector<Span>> known_;
};

template <class Search>
std::vector<LatticePath> Collect(Search search, const LatticePathOptions& options) {
  std::vector<LatticePath> paths;
  std::int64_t least = kFar;
  while (paths.size() < options.count) {
    std::optional<LatticePath> path = search.FindNext();
    if (!path || path->cost - least > options.beam) break;
    least = std::min(least, path->cost);
    if (!options.keepsWordless && !path->HasWords()) continue;
    if (options.isBackward) Reverse(*path);
    paths.push_back(std::move(*path));
  }
  return paths;
}

}  // namespace

bool LatticePath::HasWords() const noexcept {
  return std::ranges::any_of(elements, &LatticeElement::isWord);
}

std::vector<LatticePath> FindLatticePaths(const SearchLattice& lattice,
                                          const LatticePathOptions& options) {
  return Collect(PathSearch(lattice), options);
}

std::vector<LatticePath> FindLatticeWords(const SearchLattice& lattice,
                                          const LatticePathOptions& options) {
  return Collect(WordSearch(lattice), options);
}

}  // namespace tessal

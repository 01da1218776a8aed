// A best-first search from the ends of the lattice to its start. The cost with which a state was
// reached is exactly what is still to pay from there, so paths come out in the order of their
// costs. Once a state was left with the same words behind it, every further way to leave it with
// them is a worse one to say the same.
#include "search/fst/lattice_paths.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered/unordered_flat_set.hpp>
#include <queue>
#include <span>
#include <utility>

namespace tessal {
namespace {

constexpr std::uint32_t kNone = SearchLattice::kNone;
// In the label of what was put into a slot.
constexpr fst::Label kLabelSlotBit = 0x20000000;

struct Node {
  std::int64_t cost;  // from here to the end
  std::int64_t weight;
  std::uint32_t state;
  std::uint32_t words;   // those behind it, as a number
  std::uint32_t behind;  // the node that comes next on the way to the end
  std::uint32_t arc;     // that leads there
  std::uint32_t depth;   // arcs from here to the end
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
std::vector<LatticeElement> ElementsOf(const SearchLattice& lattice, std::span<const Node> nodes) {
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
    const Node& first = nodes[begin];
    const Node& last = nodes[end];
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

// From the end of the utterance to its begin becomes the other way round.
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

}  // namespace

bool LatticePath::HasWords() const noexcept {
  return std::ranges::any_of(elements, &LatticeElement::isWord);
}

std::vector<LatticePath> FindLatticePaths(const SearchLattice& lattice,
                                          const LatticePathOptions& options) {
  std::vector<Node> nodes;
  struct Entry {
    std::int64_t total;
    std::uint32_t depth;
    std::uint32_t node;
  };
  // Of equal ones goes first what has come further, then the older one. In a sound that fits
  // nothing, all words score the same: side by side, all their sequences would never come to an
  // end.
  const auto isWorse = [](const Entry& a, const Entry& b) {
    if (a.total != b.total) return a.total > b.total;
    return a.depth != b.depth ? a.depth < b.depth : a.node > b.node;
  };
  std::priority_queue<Entry, std::vector<Entry>, decltype(isWorse)> open(isWorse);
  const auto push = [&](const Node& node) {
    open.push({node.cost + lattice.state(node.state).cost, node.depth,
               static_cast<std::uint32_t>(nodes.size())});
    nodes.push_back(node);
  };
  for (const std::uint32_t end : lattice.ends()) push({0, 0, end, 0, kNone, kNone, 0});

  WordSequences sequences;
  boost::unordered_flat_set<std::uint64_t> left;
  std::vector<LatticePath> paths;
  std::vector<Node> chain;
  while (!open.empty() && paths.size() < options.count) {
    const Entry entry = open.top();
    open.pop();
    const Node node = nodes[entry.node];
    if (!left.insert(std::uint64_t{node.state} << 32 | node.words).second) continue;
    if (node.state != lattice.start()) {
      for (std::uint32_t id = lattice.state(node.state).firstArc; id != kNone;
           id = lattice.arc(id).next) {
        const SearchLattice::Arc& arc = lattice.arc(id);
        const std::uint32_t words =
            fst::IsWordLabel(arc.output) ? sequences.Extend(node.words, arc.output) : node.words;
        push({node.cost + arc.cost, node.weight + arc.weight, arc.from, words, entry.node, id,
              node.depth + 1});
      }
      continue;
    }

    LatticePath path;
    path.cost = node.cost;
    path.weight = node.weight;
    chain.clear();
    for (std::uint32_t at = entry.node; at != kNone; at = nodes[at].behind) {
      chain.push_back(nodes[at]);
      if (nodes[at].arc != kNone) path.arcs.push_back(nodes[at].arc);
    }
    path.end = chain.back().state;
    path.elements = ElementsOf(lattice, chain);
    if (!options.keepsWordless && !path.HasWords()) continue;
    if (options.isBackward) Reverse(path);
    paths.push_back(std::move(path));
  }
  return paths;
}

}  // namespace tessal

/*
 * Compares FSTs and lists their paths for tests. DifferenceOf reads both FSTs completely into
 * Graphs, then walks them in pairs if the labels settle which arcs belong together, or else
 * compares classes of equal states. CountDistinctStates uses the same classes on one graph.
 * ListPaths works on the FST itself, depth first, with limits on length and number. The Graphs
 * hold whatever can be reached from the initial state, so that part must be finite.
 */
#include "tessal/testing/compare_fst.h"

#include <algorithm>
#include <map>
#include <ostream>
#include <sstream>
#include <stdexcept>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace tessal::fst {
namespace {

// An FST with its states numbered as they are met.
struct Graph {
  struct Arc {
    std::size_t target;
    Label input;
    Label output;
    Weight weight;
    std::tuple<Label, Label, Weight> Labels() const { return {input, output, weight}; }
  };
  struct State {
    StateId id;
    std::uint32_t flags;
    Weight finalWeight;  // 0 unless final
    std::vector<Arc> arcs;
  };
  std::vector<State> states;  // the initial one first; the last one stands for missing states

  explicit Graph(FST& fst) {
    std::unordered_map<StateId, std::size_t> numbers;
    std::vector<FSTState> queue;
    const auto numberOf = [&](StateId id) {
      // A new state's number is its place in the queue, and states are made in queue order, so the
      // number is also its index in `states`.
      const auto [at, isNew] = numbers.try_emplace(id, queue.size());
      if (!isNew) return at->second;
      const FSTState& state = queue.emplace_back(fst.FetchState(id, kQueryAny));
      if (state && state.id() != id) throw std::logic_error("A state tells another id");
      return at->second;
    };
    numberOf(fst.GetInitialStateId());
    for (std::size_t i = 0; i < queue.size(); ++i) {
      // Taken out of the queue because numberOf may add to it below, and a reference into it would
      // dangle when it grows.
      const FSTState state = std::exchange(queue[i], {});
      State& made = states.emplace_back();
      if (!state) {
        // An id without a state keeps its number, so arcs to it have a valid target and are
        // compared like others.
        made = {kNoState, 0x01, 0, {}};
        continue;
      }
      made = {state.id(), state.flags(), state.IsFinal() ? state.finalWeight() : 0, {}};
      for (const FSTArc& arc : state.Arcs()) {
        made.arcs.push_back({numberOf(arc.target), arc.input, arc.output, arc.weight});
      }
      // The order of arcs in the FST doesn't count. Targets are left out, as their numbers depend
      // on the order of discovery; arcs that differ only there end up side by side, where
      // HasChoices looks for them.
      std::sort(made.arcs.begin(), made.arcs.end(),
                [](const Arc& a, const Arc& b) { return a.Labels() < b.Labels(); });
    }
  }

  // Whether arcs with equal labels and weights lead from one state to different ones.
  bool HasChoices() const {
    return std::any_of(states.begin(), states.end(), [](const State& state) {
      const auto same = [](const Arc& a, const Arc& b) {
        return a.Labels() == b.Labels() && a.target != b.target;
      };
      return std::adjacent_find(state.arcs.begin(), state.arcs.end(), same) != state.arcs.end();
    });
  }
};

// 64 bits are enough to tell all states apart that a test can hold. Only what was mixed before may
// meet another value: two plain numbers could cancel out.
std::uint64_t Mix(std::uint64_t hash, std::uint64_t value) {
  // Each step can be undone, as both factors are odd. So for an equal second argument, different
  // first ones give different results, and the other way round.
  hash = (hash ^ value) * 0x9E3779B97F4A7C15;
  return (hash ^ (hash >> 32)) * 0xD6E8FEB86659FD93;
}

using Classes = std::vector<std::uint64_t>;

// Splits the states of all graphs into classes, until states of one class have equal arcs into
// equal classes. The class of state s of graph g is result[g][s]; equal states of two graphs share
// one.
std::vector<Classes> Refine(const std::vector<const Graph*>& graphs, bool equalArcsCountOnce) {
  // All states start in one class. Each round hashes a state's own flags, weight and arcs with the
  // classes its targets had in the round before, so classes can only split, and the end is reached
  // when their number stops growing. In a chain of three states alike but for the last one's
  // missing arc, the rounds find 2, 3 and 3 classes. The hashes change with each round, so only
  // results of one call may be compared.
  std::vector<Classes> classes;
  for (const Graph* graph : graphs) classes.emplace_back(graph->states.size(), 0);
  std::size_t nbrClasses = 0;
  while (true) {
    std::unordered_set<std::uint64_t> found;
    std::vector<Classes> next = classes;
    std::vector<std::uint64_t> arcs;
    for (std::size_t g = 0; g < graphs.size(); ++g) {
      for (std::size_t s = 0; s < graphs[g]->states.size(); ++s) {
        const Graph::State& state = graphs[g]->states[s];
        arcs.clear();
        for (const Graph::Arc& arc : state.arcs) {
          const std::uint64_t labels = Mix(std::uint64_t{arc.input} << 32 | arc.output, 0);
          arcs.push_back(
              Mix(Mix(labels, static_cast<std::uint32_t>(arc.weight)), classes[g][arc.target]));
        }
        std::sort(arcs.begin(), arcs.end());
        // Without this, a state with the same arc twice differs from one that has it once.
        if (equalArcsCountOnce) arcs.erase(std::unique(arcs.begin(), arcs.end()), arcs.end());
        std::uint64_t hash =
            Mix(Mix(state.flags, 0), static_cast<std::uint32_t>(state.finalWeight));
        for (const std::uint64_t arc : arcs) hash = Mix(hash, arc);
        next[g][s] = hash;
        found.insert(hash);
      }
    }
    classes = std::move(next);
    if (found.size() == nbrClasses) return classes;
    nbrClasses = found.size();
  }
}

std::string Describe(const Graph::State& state) {
  std::ostringstream text;
  text << "state " << state.id << std::hex << " flags " << state.flags << std::dec << " weight "
       << state.finalWeight << " arcs";
  const std::size_t shown = std::min<std::size_t>(state.arcs.size(), 10);
  for (std::size_t i = 0; i < shown; ++i) {
    const Graph::Arc& arc = state.arcs[i];
    text << ' ' << SignedLabel(arc.input) << ':' << SignedLabel(arc.output) << '/' << arc.weight;
  }
  if (shown < state.arcs.size()) text << " ... (" << state.arcs.size() << ")";
  return text.str();
}

// Leaves out ids and targets, which may differ between equal FSTs. The arcs must be sorted, as
// Graph does.
bool SameLabels(const Graph::State& a, const Graph::State& b) {
  return a.flags == b.flags && a.finalWeight == b.finalWeight &&
         std::equal(a.arcs.begin(), a.arcs.end(), b.arcs.begin(), b.arcs.end(),
                    [](const auto& x, const auto& y) { return x.Labels() == y.Labels(); });
}

// Walks through both at once, each arc with its counterpart, and expects each state to meet always
// the same one.
std::string DifferenceByPairs(const Graph& expected, const Graph& actual) {
  constexpr std::size_t kNone = static_cast<std::size_t>(-1);
  std::vector<std::size_t> partner(expected.states.size(), kNone);
  std::vector<std::size_t> partnerBack(actual.states.size(), kNone);
  std::vector<std::size_t> queue;
  // Pairs two states if both are still free, then tells whether they belong together. Checking
  // both directions keeps it one to one: if expected has two equal states where actual has a
  // single one, the second meets a partner already taken, and that is a difference.
  const auto pair = [&](std::size_t a, std::size_t b) {
    if (partner[a] == kNone && partnerBack[b] == kNone) {
      partner[a] = b;
      partnerBack[b] = a;
      queue.push_back(a);
    }
    return partner[a] == b && partnerBack[b] == a;
  };
  pair(0, 0);
  for (std::size_t i = 0; i < queue.size(); ++i) {
    const Graph::State& a = expected.states[queue[i]];
    const Graph::State& b = actual.states[partner[queue[i]]];
    if (!SameLabels(a, b)) return "expected " + Describe(a) + "\nactual " + Describe(b);
    // The arc at place k has its counterpart at k only because both lists are sorted and neither
    // graph has choices.
    for (std::size_t k = 0; k < a.arcs.size(); ++k) {
      if (!pair(a.arcs[k].target, b.arcs[k].target)) {
        return "arc " + std::to_string(k) + " leads to another state\nexpected " + Describe(a) +
               "\nactual " + Describe(b);
      }
    }
  }
  return {};
}

// For FSTs in which it isn't clear from the labels which arc is the counterpart of which.
std::string DifferenceByClasses(const Graph& expected, const Graph& actual) {
  const std::vector<Classes> classes = Refine({&expected, &actual}, false);
  // Expected states count up and actual ones down, so 0 means equally many on both sides: two
  // expected and one actual leave 1.
  std::map<std::uint64_t, std::int64_t> surplus;
  for (const std::uint64_t c : classes[0]) ++surplus[c];
  for (const std::uint64_t c : classes[1]) --surplus[c];
  // A state without counterpart whose own labels have none either tells most.
  std::string difference;
  for (std::size_t s = 0; s < expected.states.size(); ++s) {
    if (surplus[classes[0][s]] == 0) continue;
    const Graph::State& state = expected.states[s];
    const bool isAlone = std::none_of(actual.states.begin(), actual.states.end(),
                                      [&](const auto& other) { return SameLabels(state, other); });
    if (difference.empty() || isAlone) {
      difference = "expected more or fewer states like " + Describe(state);
    }
    if (isAlone) return difference;
  }
  if (!difference.empty()) return difference;
  // Equal numbers in all classes don't show where the FSTs begin, so that is compared by itself.
  if (classes[0][0] != classes[1][0]) return "the initial states differ";
  for (std::size_t s = 0; s < actual.states.size(); ++s) {
    if (surplus[classes[1][s]] != 0) return "unexpected " + Describe(actual.states[s]);
  }
  return {};
}

class PathLister {
 public:
  PathLister(FST& fst, std::size_t maxLength, std::size_t maxPaths)
      : fst_(fst), maxLength_(maxLength), maxPaths_(maxPaths) {}

  std::vector<FSTPath> Run() {
    Visit(fst_.GetInitialStateId());
    std::sort(paths_.begin(), paths_.end());
    // Moves the list out, so a lister is good for one run. Equal paths stay in it as often as they
    // were found.
    return std::move(paths_);
  }

 private:
  void Visit(StateId id) {
    const FSTState state = fst_.FetchState(id, kQueryAny);
    if (!state) return;
    // Coming back to a state without having read an input would be an endless loop, so the walk
    // turns back: with arcs without input from 1 to 2 and back to 1, the second visit to 1 ends
    // here. Together with maxLength_ this bounds the recursion.
    if (std::find(sinceInput_.begin(), sinceInput_.end(), id) != sinceInput_.end()) return;
    sinceInput_.push_back(id);
    if (state.IsFinal() && state.finalWeight() != kWeightBlocked) {
      if (paths_.size() == maxPaths_) throw std::runtime_error("too many paths");
      paths_.push_back(path_);
      // Added to the copy only, since path_ goes on along the arcs below.
      paths_.back().weight += state.finalWeight();
    }
    for (const FSTArc& arc : state.Arcs()) {
      if (arc.weight == kWeightBlocked) continue;
      const bool hasInput = arc.input != FST_LABEL_EPSILON;
      if (hasInput && path_.input.size() == maxLength_) continue;
      // Other output labels are passed over, so paths that differ only in them look equal.
      const bool hasOutput = IsWordLabel(arc.output);
      std::vector<StateId> before;
      if (hasInput) {
        path_.input.push_back(arc.input);
        // After an input label, states may be met again, so the list starts empty. The old one is
        // put back after the visit, so that pop_back at the end removes this state's own id.
        before = std::exchange(sinceInput_, {});
      }
      if (hasOutput) path_.output.push_back(arc.output);
      path_.weight += arc.weight;
      Visit(arc.target);
      path_.weight -= arc.weight;
      if (hasOutput) path_.output.pop_back();
      if (hasInput) {
        path_.input.pop_back();
        sinceInput_ = std::move(before);
      }
    }
    sinceInput_.pop_back();
  }

  FST& fst_;
  std::size_t maxLength_;
  std::size_t maxPaths_;
  FSTPath path_;
  std::vector<StateId> sinceInput_;
  std::vector<FSTPath> paths_;
};

}  // namespace

std::string DifferenceOf(FST& expected, FST& actual) {
  const Graph a(expected);
  const Graph b(actual);
  // Choices in one of the two are enough to make the pairing of arcs uncertain.
  if (a.HasChoices() || b.HasChoices()) return DifferenceByClasses(a, b);
  return DifferenceByPairs(a, b);
}

std::size_t CountDistinctStates(FST& fst) {
  const Graph graph(fst);
  // Arcs that are equal and lead to equal states count once here, so doubled arcs don't make a
  // state distinct.
  Classes classes = Refine({&graph}, true)[0];
  std::sort(classes.begin(), classes.end());
  return static_cast<std::size_t>(std::unique(classes.begin(), classes.end()) - classes.begin());
}

std::vector<FSTPath> ListPaths(FST& fst, std::size_t maxLength, std::size_t maxPaths) {
  return PathLister(fst, maxLength, maxPaths).Run();
}

std::ostream& operator<<(std::ostream& to, const FSTPath& path) {
  for (const Label label : path.input) to << SignedLabel(label) << ' ';
  to << "->";
  for (const Label label : path.output) to << ' ' << SignedLabel(label);
  return to << " / " << path.weight;
}

}  // namespace tessal::fst

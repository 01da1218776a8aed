/*
 * Turns a grammar into lists of the words that can come next, one per state, worked out when the
 * state is first asked for and then kept. Get() lets FindWays() follow the arcs without words,
 * then adds the word arcs and final weights of the states reached to the cost of the way there.
 * MarkersOf() reads a way backwards for the markers on it, and arena copies of them go into the
 * steps and ends.
 */
#include "tessal/tablectx/search/grammar_steps.h"

#include <algorithm>
#include <queue>
#include <tuple>
#include <utility>

#include "tessal/tablectx/search/arena.h"

namespace tessal {
namespace {

constexpr std::uint32_t kMaxEqualWays = 8;  // to one state

}  // namespace

// From a state to another one through arcs without words.
struct GrammarSteps::Way {
  std::int64_t cost;
  fst::StateId state;
  std::uint32_t previous;  // the way that this one goes on; its own index: none
  fst::Label marker;       // on the last arc; FST_LABEL_EPSILON: none
};

GrammarSteps::GrammarSteps(Ref<fst::FST> grammar, std::vector<fst::Label> words,
                           std::pmr::memory_resource* arena)
    : grammar_(std::move(grammar)), words_(std::move(words)), arena_(arena), states_(arena) {}

std::span<const GrammarSteps::Step> GrammarSteps::State::FindSteps(fst::Label word) const {
  const auto found = std::ranges::equal_range(steps, word, {}, &Step::word);
  return {found.begin(), found.end()};
}

const GrammarSteps::State& GrammarSteps::Get(fst::StateId id) {
  const auto known = states_.find(id);
  if (known != states_.end()) return known->second;

  State state(arena_);
  const std::vector<Way> ways = FindWays(id);
  for (std::uint32_t i = 0; i != ways.size(); ++i) {
    const fst::FSTState fetched = grammar_->FetchState(ways[i].state, fst::kQueryAny);
    if (!fetched) continue;
    const Markers markers = MarkersOf(ways, i);
    if (fetched.IsFinal() && fetched.finalWeight() != fst::kWeightBlocked) {
      state.ends.push_back({ways[i].cost + fetched.finalWeight(), markers});
    }
    for (const fst::FSTArc& arc : fetched.OtherArcs()) {
      if (arc.input == fst::kLabelNoInput || arc.weight == fst::kWeightBlocked) continue;
      // Works only because `words_` is sorted. Arcs with other words are left out here, so a
      // search never sees them.
      if (!std::ranges::binary_search(words_, arc.input)) continue;
      state.steps.push_back({arc.input, arc.target, ways[i].cost + arc.weight, markers});
    }
  }
  // FindSteps() relies on this order. Steps with the same word stay as they were found, which
  // isn't by cost.
  std::ranges::stable_sort(state.steps, {}, &Step::word);
  if (!state.ends.empty()) {
    // Ends of equal cost all stay, each with its own markers: of 30, 20 and 20, both with 20 are
    // kept.
    const std::int64_t best = std::ranges::min(state.ends, {}, &End::cost).cost;
    std::erase_if(state.ends, [&](const End& end) { return end.cost != best; });
  }
  // Nodes of a map don't move, so references handed out earlier stay good when more states are
  // added.
  return states_.emplace(id, std::move(state)).first->second;
}

// The cheapest ways to all states that can be reached without a word, `from` included.
std::vector<GrammarSteps::Way> GrammarSteps::FindWays(fst::StateId from) {
  std::vector<Way> ways;
  const auto passes = [&](std::uint32_t way, fst::StateId state) {
    // Goes back to the start, whose `previous` is its own index, 0. Without this check, a circle
    // of arcs that cost nothing would give more equal ways to the same states, with its markers
    // repeated.
    for (;; way = ways[way].previous) {
      if (ways[way].state == state) return true;
      if (ways[way].previous == way) return false;
    }
  };
  struct Best {
    std::int64_t cost;
    std::uint32_t count;
  };
  std::map<fst::StateId, Best> reached;
  const auto isLater = [](const std::pair<Way, std::uint32_t>& a,
                          const std::pair<Way, std::uint32_t>& b) {
    // The queue has its greatest element on top, so the comparison is reversed: least cost first,
    // and among equals the one opened first.
    return std::tie(a.first.cost, a.second) > std::tie(b.first.cost, b.second);
  };
  std::priority_queue<std::pair<Way, std::uint32_t>, std::vector<std::pair<Way, std::uint32_t>>,
                      decltype(isLater)>
      open(isLater);
  std::uint32_t nbrOpened = 0;
  open.push({{0, from, 0, fst::FST_LABEL_EPSILON}, nbrOpened++});
  while (!open.empty()) {
    const Way way = open.top().first;
    open.pop();
    Best& best = reached.try_emplace(way.state, Best{way.cost, 0}).first->second;
    // The first way taken from the queue for a state sets its cost. Of ways with 5, 5 and 9, both
    // with 5 are kept and the one with 9 is dropped; a ninth with 5 would be dropped too.
    if (best.cost != way.cost || best.count == kMaxEqualWays) continue;
    ++best.count;
    const auto index = static_cast<std::uint32_t>(ways.size());
    ways.push_back(way);
    const fst::FSTState state = grammar_->FetchState(way.state, fst::kQueryAny);
    if (!state) continue;
    for (const fst::FSTArc& arc : state.EpsilonArcs()) {
      if (arc.weight == fst::kWeightBlocked || passes(index, arc.target)) continue;
      open.push({{way.cost + arc.weight, arc.target, index,
                  fst::IsWordLabel(arc.output) ? arc.output : fst::FST_LABEL_EPSILON},
                 nbrOpened++});
    }
  }
  return ways;
}

GrammarSteps::Markers GrammarSteps::MarkersOf(const std::vector<Way>& ways, std::uint32_t way) {
  std::vector<fst::Label> markers;
  for (; ways[way].previous != way; way = ways[way].previous) {
    if (ways[way].marker != fst::FST_LABEL_EPSILON) markers.push_back(ways[way].marker);
  }
  // They were collected from the last arc to the first.
  std::ranges::reverse(markers);
  return CopyToArena(*arena_, Markers(markers));
}

}  // namespace tessal

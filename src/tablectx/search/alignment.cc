#include "tablectx/search/alignment.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>
#include <boost/unordered/unordered_flat_set.hpp>
#include <iterator>
#include <tuple>
#include <utility>

#include "tablectx/search/arena.h"
#include "tablectx/search/first_pass.h"
#include "tablectx/search/overlap_cost.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

constexpr std::size_t kMaxChains = 1000;  // of one call

constexpr std::uint32_t kSilence = 5;  // frames on both sides of the utterance

auto OrderOf(const FuzzySearchItem& item) {
  const FuzzySearchWord& word = *item.word;
  return std::tie(word.startFrame, word.endFrame, word.firstPassWordId, word.wordId, item.cellKey,
                  item.indexedWord);
}

bool IsChange(const FuzzySearchItem& a, const FuzzySearchItem& b) {
  return a.kind != FUZZYWORD_ROW || b.kind != FUZZYWORD_ROW || a.cellKey != b.cellKey;
}

// A word that has nothing in common with any other.
FuzzySearchWord MakeBorder(std::uint32_t frame) {
  return {.startFrame = frame, .endFrame = frame, .duration = 10000};
}

}  // namespace

// Keeps the edges with the best value.
class ChainAligner::Choice {
 public:
  void Offer(std::int64_t value, const PathGraph::Edge& edge) {
    if (value < value_) return;
    if (value > value_) edges_.clear();
    value_ = value;
    edges_.push_back(edge);
  }
  std::int64_t value() const noexcept { return value_; }
  PathGraph::NodeId AddTo(PathGraph& graph) const {
    return edges_.empty() ? PathGraph::kEnd : graph.AddNode(edges_);
  }

 private:
  std::int64_t value_ = kNever;
  boost::container::small_vector<PathGraph::Edge, 4> edges_;
};

ChainAligner::ChainAligner(const HeardWords& words, IFuzzySearchCtx& table, Items extraItems,
                           bool costsChanges, std::pmr::memory_resource* arena)
    : words_(words),
      table_(table),
      firstPass_(table.BorrowFirstPass()),
      costsChanges_(costsChanges),
      arena_(arena),
      hasHost_(firstPass_.BorrowFirstPassContext() != nullptr),
      before_(MakeBorder(std::max(words.earliestStart, kSilence) - kSilence)),
      behind_(MakeBorder(words.latestEnd + kSilence)) {
  for (const FuzzySearchItem& item : extraItems) extraNodes_.push_back(MakeNode(item, 0));
  std::ranges::stable_sort(extraNodes_, {}, [](const Node& node) { return OrderOf(*node.item); });
  for (std::uint32_t i = 0; i != extraNodes_.size(); ++i) extraNodes_[i].extra = i;
  extraCosts_.reserve(extraNodes_.size() * extraNodes_.size());
  for (const Node& a : extraNodes_) {
    for (const Node& b : extraNodes_) extraCosts_.push_back(ComputeCost(*a.item, *b.item));
  }
  if (hasHost_) OpenGrammar();
}

void ChainAligner::OpenGrammar() {
  Ref<fst::FST> grammar = firstPass_.FetchGrammar().fst;
  if (!grammar) return;
  std::vector<fst::Label> labels;
  for (const Node& node : extraNodes_) labels.push_back(node.label);
  for (const auto& [keyWord, slot] : firstPass_.GetColumnSlots()) labels.push_back(slot);
  std::ranges::sort(labels);
  grammar_.emplace(std::move(grammar), std::move(labels), arena_);
}

ChainAligner::Node ChainAligner::MakeNode(const FuzzySearchItem& item, std::uint32_t extra) const {
  Node node{&item, extra, kNone};
  switch (item.kind) {
    case FUZZYWORD_ROW:
      node.label = firstPass_.FindColumnSlot(item.cellKey);
      break;
    case FUZZYWORD_TREE:
      node.label = item.word->wordId;
      break;
    case FUZZYWORD_HOST:
      node.label = item.word->firstPassWordId;
      break;
    case FUZZYWORD_VALUE:
      node.label = words_.values[item.word->wordId].slot;
      break;
    default:  // no sentence has it
      break;
  }
  return node;
}

std::int64_t ChainAligner::CostBetween(const Node& a, const Node& b) const {
  if (a.extra == kNone || b.extra == kNone) return ComputeCost(*a.item, *b.item);
  return extraCosts_[a.extra * extraNodes_.size() + b.extra];
}

std::int64_t ChainAligner::ComputeCost(const FuzzySearchItem& a, const FuzzySearchItem& b) const {
  const bool isChange = a.cellKey == FuzzySearchItem::kNone || a.cellKey != b.cellKey;
  return OverlapCost(a, b, table_) + (costsChanges_ && isChange ? 1 : 0);
}

ChainAligner::Scores ChainAligner::Align(Items items) {
  if (hasHost_ && !grammar_) return {};  // nothing can be said
  graph_.Clear();

  std::vector<Node> rowNodes;
  for (const FuzzySearchItem& item : items) rowNodes.push_back(MakeNode(item, kNone));
  const auto order = [](const Node& node) { return OrderOf(*node.item); };
  std::ranges::stable_sort(rowNodes, {}, order);
  nodes_.assign(1, {&start_, kNone, kNone});
  std::ranges::merge(rowNodes, extraNodes_, std::back_inserter(nodes_), {}, order, order);
  nodes_.push_back({&end_, kNone, kNone});

  // From the last word to the first, so that it is known how a sentence goes on before anybody
  // asks: otherwise the calls would be as deep as a sentence is long.
  FindStates();
  fromNode_.assign(reached_.size() * nodes_.size(), {});
  fromState_.assign(reached_.size() * nodes_.size(), {});
  for (std::uint32_t node = GetEnd(); node != 0; --node) {
    for (ReachedId state = 0; state != reached_.size(); ++state) {
      if (reached_[state].firstNode > node) continue;
      fromState_[state * nodes_.size() + node] = FindFromState(node, state);
    }
  }
  const Found found = ChooseFollower(0, 0);
  Scores scores;
  if (found.any != kNever) scores.any = {found.any, found.anyPaths};
  if (found.withRow != kNever) scores.withRow = {found.withRow, found.rowPaths};
  return scores;
}

// The states in which the grammar may be before some word is taken.
void ChainAligner::FindStates() {
  reached_.clear();
  reachedIds_.clear();
  if (!grammar_) {
    reached_.push_back({nullptr, 1});
    return;
  }
  const auto reach = [this](fst::StateId state, std::uint32_t firstNode) {
    const auto id = static_cast<ReachedId>(reached_.size());
    if (reachedIds_.emplace(state, id).second)
      reached_.push_back({&grammar_->Get(state), firstNode});
  };
  reach(grammar_->GetInitialState(), 1);
  for (std::uint32_t node = 1; node != GetEnd(); ++node) {
    if (nodes_[node].label == kNone) continue;
    for (std::size_t i = 0; i != reached_.size() && reached_[i].firstNode <= node; ++i) {
      for (const GrammarSteps::Step& step : reached_[i].steps->FindSteps(nodes_[node].label)) {
        reach(step.target, node + 1);
      }
    }
  }
}

const ChainAligner::Found& ChainAligner::FindFromNode(std::uint32_t node, ReachedId state) {
  Found& found = fromNode_[state * nodes_.size() + node];
  if (found.any == kUnknown) found = ChooseFollower(node, state);
  return found;
}

// The loop in which everything happens: which word goes best behind this one?
ChainAligner::Found ChainAligner::ChooseFollower(std::uint32_t node, ReachedId state) {
  const Node& from = nodes_[node];
  const bool isRow = from.item->kind == FUZZYWORD_ROW;
  const std::int64_t evidence = from.item->word->evidence;
  const Found* const fromState = &fromState_[state * nodes_.size()];
  Choice any;
  Choice withRow;
  const auto offer = [&](const Found& found, std::int64_t gain, std::uint32_t changes) {
    if (found.any > kNever) any.Offer(gain + found.any, {found.anyPaths, changes, node});
    if (found.withRow > kNever && !isRow) {
      withRow.Offer(gain + found.withRow, {found.rowPaths, changes, node});
    }
  };
  // Most words are out of the question before it is known what they cost behind this one.
  const auto mayBeBest = [&](const Found& found) {
    return (found.any > kNever && evidence + found.any >= any.value()) ||
           (found.withRow > kNever && !isRow && evidence + found.withRow >= withRow.value());
  };
  for (std::uint32_t next = node + 1; next != nodes_.size(); ++next) {
    const Node& to = nodes_[next];
    const bool isEnd = next == GetEnd();
    if (isEnd && node == 0) continue;  // something must have been said
    const Found& found = fromState[next];
    // Several words of the row may fill a slot.
    const bool staysInSlot = grammar_ && isRow && to.item->kind == FUZZYWORD_ROW &&
                             from.label == to.label && to.label != kNone;
    const Found inSlot = staysInSlot ? FindFromNode(next, state) : Found();
    if (!mayBeBest(found) && !mayBeBest(inSlot)) continue;
    const std::int64_t gain = evidence - CostBetween(from, to);
    const std::uint32_t changes = !isEnd && IsChange(*from.item, *to.item) ? 1 : 0;
    offer(found, gain, changes);
    offer(inSlot, gain, changes);
  }
  Found best{.any = any.value(), .withRow = withRow.value()};
  best.anyPaths = any.AddTo(graph_);
  best.rowPaths = withRow.AddTo(graph_);
  if (isRow) {
    best.withRow = best.any;
    best.rowPaths = best.anyPaths;
  }
  return best;
}

ChainAligner::Found ChainAligner::FindFromState(std::uint32_t node, ReachedId state) {
  const bool isEnd = node == GetEnd();
  if (!grammar_) return isEnd ? Found{.any = 0, .withRow = kNever} : FindFromNode(node, state);

  Choice any;
  Choice withRow;
  const GrammarSteps::State& steps = *reached_[state].steps;
  if (isEnd) {
    for (const GrammarSteps::End& end : steps.ends) {
      any.Offer(-end.cost, {PathGraph::kEnd, 0, 0, end.markers});
    }
  } else if (nodes_[node].label != kNone) {
    for (const GrammarSteps::Step& step : steps.FindSteps(nodes_[node].label)) {
      const Found& found = FindFromNode(node, GetReached(step.target));
      if (found.any != kNever) {
        any.Offer(found.any - step.cost, {found.anyPaths, 0, 0, step.markers});
      }
      if (found.withRow != kNever) {
        withRow.Offer(found.withRow - step.cost, {found.rowPaths, 0, 0, step.markers});
      }
    }
  }
  Found best{.any = any.value(), .withRow = withRow.value()};
  best.anyPaths = any.AddTo(graph_);
  best.rowPaths = withRow.AddTo(graph_);
  return best;
}

std::vector<ChainAligner::Items> ChainAligner::FetchChains(const Best& best) {
  std::vector<Items> chains;
  std::vector<FuzzySearchItem> chain;
  graph_.ListPaths(best.paths, kMaxChains, [&](std::span<const PathGraph::Edge* const> path) {
    chain.clear();
    for (const PathGraph::Edge* const edge : path) {
      for (const fst::Label marker : edge->markers) {
        chain.push_back({.cellKey = marker, .kind = FUZZYWORD_RULE});
      }
      if (edge->item != 0) AddItem(nodes_[edge->item], chain);
    }
    chains.push_back(CopyToArena(*arena_, Items(chain)));
  });
  return chains;
}

// In a sentence of a host, a value is shown as the slot that it fills, and its parts.
void ChainAligner::AddItem(const Node& node, std::vector<FuzzySearchItem>& chain) const {
  if (!grammar_ || node.item->kind != FUZZYWORD_VALUE) {
    chain.push_back(*node.item);
    return;
  }
  chain.push_back({.cellKey = node.label, .kind = FUZZYWORD_RULE});
  for (const std::uint32_t part : words_.values[node.item->word->wordId].parts) {
    chain.push_back({.word = &words_.parts[part], .kind = FUZZYWORD_PART});
  }
}

}  // namespace tessal

#include "tablectx/search/sentence_alignment.h"

#include <algorithm>
#include <compare>
#include <map>
#include <ranges>
#include <utility>

#include "tablectx/search/arena.h"
#include "tablectx/search/first_pass.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

fst::Label LabelOf(const FuzzySearchItem& item, const HeardWords& heard) {
  switch (item.kind) {
    case FUZZYWORD_TREE:
      return item.word->wordId;
    case FUZZYWORD_VALUE:
      return heard.values[item.word->wordId].slot;
    default:
      return item.word->firstPassWordId;
  }
}

// What was never possible stays so, whatever was added.
std::int64_t Add(std::int64_t value, std::int64_t gain) {
  return value > kNoChain / 2 ? value + gain : kNoChain;
}

}  // namespace

SentenceAligner::SentenceAligner(const HeardWords& words, IFuzzySearchCtx& table, Items extraItems,
                                 bool costsChanges, std::pmr::memory_resource* arena)
    : heard_(words),
      firstPass_(table.BorrowFirstPass()),
      costs_(words, table, costsChanges),
      arena_(arena) {
  OpenGrammar(extraItems);
  if (!frame_) return;
  Clear(withoutRow_);
  for (auto word = static_cast<std::uint32_t>(frame_->words.size()); word-- != 0;) {
    EvaluateWithoutRow(word);
  }
}

void SentenceAligner::OpenGrammar(Items extraItems) {
  Ref<fst::FST> fst = firstPass_.FetchGrammar().fst;
  if (!fst) return;
  std::vector<fst::Label> slots;
  for (const auto& [keyWord, slot] : firstPass_.GetColumnSlots()) slots.push_back(slot);
  std::ranges::sort(slots);
  slots.erase(std::unique(slots.begin(), slots.end()), slots.end());

  std::vector<SentenceFrame::Word> words{{&costs_.start(), kNoLabel}};
  std::vector<fst::Label> labels = slots;
  for (const FuzzySearchItem& item : extraItems) {
    words.push_back({&item, LabelOf(item, heard_)});
    labels.push_back(words.back().label);
  }
  std::stable_sort(words.begin() + 1, words.end(), [](const auto& a, const auto& b) {
    return OrderOf(*a.item) < OrderOf(*b.item);
  });
  std::ranges::sort(labels);
  grammar_.emplace(std::move(fst), std::move(labels), arena_);
  frame_.emplace(*grammar_, std::move(words), slots, costs_);
}

void SentenceAligner::Clear(Values& values) const {
  values.taken.assign(frame_->taken.size(), kNoChain);
  values.next.assign(frame_->next.size(), kNoChain);
  values.bestNext.assign(frame_->next.size(), kNoChain);
}

const SentenceAligner::RowWord& SentenceAligner::Place(const FuzzySearchItem& item) {
  const auto known = placed_.find(&item);
  if (known != placed_.end()) return known->second;

  RowWord row{&item};
  const auto slot = item.kind == FUZZYWORD_ROW
                        ? frame_->slots.find(firstPass_.FindColumnSlot(item.cellKey))
                        : frame_->slots.end();
  if (slot != frame_->slots.end()) {
    const std::vector<SentenceFrame::Word>& words = frame_->words;
    row.slot = &slot->second;
    while (row.place != words.size() && OrderOf(*words[row.place].item) < OrderOf(item)) {
      ++row.place;
    }
    row.endOverlap = std::max(row.place, frame_->FindWordBehind(costs_.FindLastFrame(item)));
    for (std::uint32_t word = 0; word != row.endOverlap; ++word) {
      const FuzzySearchItem& other = *words[word].item;
      const std::int64_t cost =
          word < row.place ? costs_.Between(other, item) : costs_.Between(item, other);
      if (row.costs.empty() && cost == costs_.GetLeast()) continue;
      if (row.costs.empty()) row.firstOverlap = word;
      row.costs.push_back(cost);
    }
    if (row.costs.empty()) row.firstOverlap = row.endOverlap;
    row.costToEnd = costs_.Between(item, costs_.end());
  }
  return placed_.emplace(&item, std::move(row)).first->second;
}

std::int64_t SentenceAligner::CostBeside(const RowWord& row, std::uint32_t word) const {
  if (word < row.firstOverlap || word >= row.endOverlap) return costs_.GetLeast();
  return row.costs[word - row.firstOverlap];
}

Aligner::Scores SentenceAligner::Align(std::span<const FuzzySearchItem* const> items) {
  if (!frame_) return {};
  row_.clear();
  for (const FuzzySearchItem* const item : items) {
    const RowWord& word = Place(*item);
    if (word.slot != nullptr) row_.push_back(&word);
  }
  std::ranges::stable_sort(row_, [](const RowWord* a, const RowWord* b) {
    return OrderOf(*a->item) < OrderOf(*b->item);
  });

  Clear(withRow_);
  rowTaken_.assign(row_.size() * frame_->states.size(), kNoChain);
  rowNext_ = rowTaken_;
  std::size_t row = row_.size();
  for (std::uint32_t word = row != 0 ? row_.back()->place : 0; word != 0;) {
    while (row != 0 && row_[row - 1]->place == word) EvaluateRowWord(--row);
    EvaluateWithRow(--word, row);
  }
  Scores scores;
  const std::int64_t withRow = withRow_.taken[0];
  const std::int64_t any = std::max(withRow, withoutRow_.taken[0]);
  if (any != kNoChain) scores.any = any;
  if (withRow != kNoChain) scores.withRow = withRow;
  return scores;
}

void SentenceAligner::EvaluateWithoutRow(std::uint32_t index) {
  const SentenceFrame::Word& word = frame_->words[index];
  for (std::uint32_t i = word.firstTaken; i != word.endTaken; ++i) {
    std::int64_t best = FindBestNext(frame_->taken[i], withoutRow_);
    // Something must have been said.
    if (index != 0) {
      best = std::max(best, frame_->states[frame_->taken[i].state].end - word.costToEnd);
    }
    withoutRow_.taken[i] = Add(best, word.item->word->evidence);
  }
  SetNext(index, withoutRow_);
}

// Only the words of the row from `firstRow` on stand behind this one.
void SentenceAligner::EvaluateWithRow(std::uint32_t index, std::size_t firstRow) {
  const SentenceFrame::Word& word = frame_->words[index];
  const std::size_t nbrStates = frame_->states.size();
  for (std::uint32_t i = word.firstTaken; i != word.endTaken; ++i) {
    const StateIndex state = frame_->taken[i].state;
    std::int64_t best = FindBestNext(frame_->taken[i], withRow_);
    if (frame_->states[state].hasSlot) {
      for (std::size_t row = firstRow; row != row_.size(); ++row) {
        const std::int64_t next = rowNext_[row * nbrStates + state];
        if (next > best) best = std::max(best, next - CostBeside(*row_[row], index));
      }
    }
    withRow_.taken[i] = Add(best, word.item->word->evidence);
  }
  SetNext(index, withRow_);
}

void SentenceAligner::EvaluateRowWord(std::size_t index) {
  const RowWord& row = *row_[index];
  const std::size_t nbrStates = frame_->states.size();
  rowCosts_.clear();
  for (std::size_t other = index + 1; other != row_.size(); ++other) {
    rowCosts_.push_back(costs_.Between(*row.item, *row_[other]->item));
  }
  for (const StateIndex state : row.slot->targets) {
    const auto valueOf = [&](std::uint32_t next) {
      return std::max(withoutRow_.next[next], withRow_.next[next]);
    };
    const std::uint32_t free = frame_->FindNext(state, row.endOverlap);
    std::int64_t best =
        std::max(withoutRow_.bestNext[free], withRow_.bestNext[free]) - costs_.GetLeast();
    best = std::max(best, frame_->states[state].end - row.costToEnd);
    for (std::uint32_t next = frame_->FindNext(state, row.place); next != free; ++next) {
      best = std::max(best, valueOf(next) - CostBeside(row, frame_->next[next].word));
    }
    for (std::size_t other = index + 1; other != row_.size(); ++other) {
      std::int64_t value = rowNext_[other * nbrStates + state];
      // Several words of the row may fill a slot.
      if (row_[other]->slot == row.slot) {
        value = std::max(value, rowTaken_[other * nbrStates + state]);
      }
      best = std::max(best, value - rowCosts_[other - index - 1]);
    }
    rowTaken_[index * nbrStates + state] = Add(best, row.item->word->evidence);
  }
  for (const SentenceFrame::Slot::Entrance& entrance : row.slot->entrances) {
    std::int64_t& next = rowNext_[index * nbrStates + entrance.state];
    for (const SentenceFrame::Step& step : entrance.steps) {
      next = std::max(next, Add(rowTaken_[index * nbrStates + step.target], -step.cost));
    }
  }
}

// Words that don't overlap cost the same, so that only the best of them counts.
std::int64_t SentenceAligner::FindBestNext(const SentenceFrame::Taken& taken,
                                           const Values& values) const {
  std::int64_t best = values.bestNext[taken.firstFree] - costs_.GetLeast();
  const std::int64_t* const costs = frame_->GetCostsBehind(taken.word);
  for (std::uint32_t next = taken.firstNext; next != taken.firstFree; ++next) {
    best = std::max(best, values.next[next] - costs[frame_->next[next].word - taken.word - 1]);
  }
  return best;
}

void SentenceAligner::SetNext(std::uint32_t index, Values& values) const {
  const SentenceFrame::Word& word = frame_->words[index];
  for (std::uint32_t i = word.firstPlace; i != word.endPlace; ++i) {
    const std::uint32_t place = frame_->places[i];
    std::int64_t best = kNoChain;
    for (const SentenceFrame::Step& step : frame_->GetSteps(frame_->next[place])) {
      best = std::max(best, Add(values.taken[step.taken], -step.cost));
    }
    values.next[place] = best;
    values.bestNext[place] = std::max(best, values.bestNext[place + 1]);
  }
}

// Follows the best ways from the beginning. All of them lead to later words, so that a spot is left
// only when everything that leads there was seen.
class SentenceAligner::Tracer {
 public:
  explicit Tracer(const SentenceAligner& aligner)
      : aligner_(aligner),
        frame_(*aligner.frame_),
        nbrWords_(static_cast<std::uint32_t>(frame_.words.size())),
        end_(nbrWords_ + static_cast<std::uint32_t>(aligner.row_.size())) {}

  PathGraph::NodeId Trace(bool withRow, PathGraph& graph) {
    spots_.try_emplace({.isTaken = true, .needsRow = withRow});
    for (auto& [spot, found] : spots_) {
      found.edges = spot.isTaken ? Leave(spot) : Enter(spot);
      for (const Edge& edge : found.edges.edges()) {
        if (edge.to) spots_.try_emplace(*edge.to);
      }
    }
    std::vector<PathGraph::Edge> edges;
    for (auto& [spot, found] : std::views::reverse(spots_)) {
      edges.clear();
      for (const Edge& edge : found.edges.edges()) {
        edges.push_back({edge.to ? spots_.find(*edge.to)->second.node : PathGraph::kEnd,
                         edge.changes, edge.item, edge.markers});
      }
      found.node = graph.AddNode(edges);
    }
    return spots_.begin()->second.node;
  }

  // `index`: of the words of the host, then of the row.
  const FuzzySearchItem& GetItem(std::uint32_t index) const {
    return index < nbrWords_ ? *frame_.words[index].item : *aligner_.row_[index - nbrWords_]->item;
  }

 private:
  // Before a word, or behind it.
  struct Spot {
    std::uint32_t order = 0;  // of the word, by frames
    bool isTaken = false;
    std::uint32_t index = 0;  // as for GetItem; behind all words: the end of the sentence
    // Of a word of the host, which Next or Taken of the frame it is; else the state.
    std::uint32_t way = 0;
    bool needsRow = false;  // no word of the row has come yet, but one must
    friend auto operator<=>(const Spot&, const Spot&) = default;
  };
  struct Edge {
    std::optional<Spot> to;  // nothing: all was said
    std::uint32_t changes = 0, item = 0;
    GrammarSteps::Markers markers{};
  };
  struct Found {
    BestEdges<Edge> edges;
    PathGraph::NodeId node = PathGraph::kEnd;
  };

  bool IsRow(const Spot& spot) const { return spot.index >= nbrWords_; }
  std::uint32_t CountRowWordsBefore(std::uint32_t word) const {
    return static_cast<std::uint32_t>(
        std::ranges::upper_bound(aligner_.row_, word, {}, &RowWord::place) - aligner_.row_.begin());
  }
  std::uint32_t GetOrder(std::uint32_t index) const {
    if (index == end_) return end_;
    if (index < nbrWords_) return index + CountRowWordsBefore(index);
    return aligner_.row_[index - nbrWords_]->place + index - nbrWords_;
  }

  BestEdges<Edge> Leave(const Spot& from) const {
    BestEdges<Edge> best;
    // `to` has no order yet.
    const auto offer = [&](std::int64_t value, std::int64_t cost, Spot to) {
      if (value == kNoChain || value - cost < best.value()) return;
      to.order = GetOrder(to.index);
      const bool isChange = to.index != end_ && IsChange(GetItem(from.index), GetItem(to.index));
      best.Offer(value - cost, {to, isChange ? 1u : 0u, from.index});
    };
    const RowWord* const row = IsRow(from) ? aligner_.row_[from.index - nbrWords_] : nullptr;
    const StateIndex state = row != nullptr ? from.way : frame_.taken[from.way].state;

    std::uint32_t next =
        row != nullptr ? frame_.FindNext(state, row->place) : frame_.taken[from.way].firstNext;
    for (; next != frame_.states[state].endNext; ++next) {
      const std::uint32_t word = frame_.next[next].word;
      std::int64_t value = aligner_.withRow_.next[next];
      if (!from.needsRow) value = std::max(value, aligner_.withoutRow_.next[next]);
      offer(value,
            row != nullptr ? aligner_.CostBeside(*row, word) : frame_.CostBetween(from.index, word),
            {.index = word, .way = next, .needsRow = from.needsRow});
    }
    std::uint32_t other =
        row != nullptr ? from.index + 1 : nbrWords_ + CountRowWordsBefore(from.index);
    for (; other != end_; ++other) {
      const RowWord& to = *aligner_.row_[other - nbrWords_];
      const std::size_t value = (other - nbrWords_) * frame_.states.size() + state;
      const std::int64_t cost = row != nullptr ? aligner_.costs_.Between(*row->item, *to.item)
                                               : aligner_.CostBeside(to, from.index);
      offer(aligner_.rowNext_[value], cost, {.index = other, .way = state});
      if (row != nullptr && row->slot == to.slot) {
        offer(aligner_.rowTaken_[value], cost, {.isTaken = true, .index = other, .way = state});
      }
    }
    if (!from.needsRow && from.index != 0) {
      offer(frame_.states[state].end,
            row != nullptr ? row->costToEnd : frame_.words[from.index].costToEnd,
            {.index = end_, .way = state});
    }
    std::ranges::sort(best.edges(), {}, &Edge::to);
    return best;
  }

  BestEdges<Edge> Enter(const Spot& spot) const {
    BestEdges<Edge> best;
    const auto offer = [&](std::int64_t value, const SentenceFrame::Step& step, std::uint32_t way) {
      if (value == kNoChain) return;
      Spot taken = spot;
      taken.isTaken = true;
      taken.way = way;
      best.Offer(value - step.cost, {taken, 0, 0, step.markers});
    };
    if (spot.index == end_) {
      for (const GrammarSteps::End& end : frame_.states[spot.way].grammar->ends) {
        best.Offer(-end.cost, {std::nullopt, 0, 0, end.markers});
      }
    } else if (IsRow(spot)) {
      const std::size_t row = spot.index - nbrWords_;
      for (const SentenceFrame::Step& step : aligner_.row_[row]->slot->FindSteps(spot.way)) {
        offer(aligner_.rowTaken_[row * frame_.states.size() + step.target], step, step.target);
      }
    } else {
      for (const SentenceFrame::Step& step : frame_.GetSteps(frame_.next[spot.way])) {
        std::int64_t value = aligner_.withRow_.taken[step.taken];
        if (!spot.needsRow) value = std::max(value, aligner_.withoutRow_.taken[step.taken]);
        offer(value, step, step.taken);
      }
    }
    return best;
  }

  const SentenceAligner& aligner_;
  const SentenceFrame& frame_;
  const std::uint32_t nbrWords_;
  const std::uint32_t end_;
  std::map<Spot, Found> spots_;  // in the order of the words
};

std::vector<Aligner::Items> SentenceAligner::FetchChains(bool withRow) {
  graph_.Clear();
  Tracer tracer(*this);
  const PathGraph::NodeId start = tracer.Trace(withRow, graph_);
  std::vector<Items> chains;
  std::vector<FuzzySearchItem> chain;
  graph_.ListPaths(start, kMaxChains, [&](std::span<const PathGraph::Edge* const> path) {
    chain.clear();
    for (const PathGraph::Edge* const edge : path) {
      for (const fst::Label marker : edge->markers) {
        chain.push_back({.cellKey = marker, .kind = FUZZYWORD_RULE});
      }
      if (edge->item != 0) AddItem(tracer.GetItem(edge->item), chain);
    }
    chains.push_back(CopyToArena(*arena_, Items(chain)));
  });
  return chains;
}

// A value is shown as the slot that it fills, and its parts.
void SentenceAligner::AddItem(const FuzzySearchItem& item,
                              std::vector<FuzzySearchItem>& chain) const {
  if (item.kind != FUZZYWORD_VALUE) {
    chain.push_back(item);
    return;
  }
  const ValueSequence& value = heard_.values[item.word->wordId];
  chain.push_back({.cellKey = value.slot, .kind = FUZZYWORD_RULE});
  for (const std::uint32_t part : value.parts) {
    chain.push_back({.word = &heard_.parts[part], .kind = FUZZYWORD_PART});
  }
}

}  // namespace tessal

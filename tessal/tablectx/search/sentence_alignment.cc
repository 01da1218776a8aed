/*
 * Finds the best sentences that a grammar allows from some fixed words, the host words, together
 * with words of a row that fill its slots. Values are added up from the last word back to the
 * first: a "taken" value counts a word and the best that follows it, a "next" value also the cost
 * of the step into it. What is possible without a row is evaluated once, on construction; Align
 * then adds the words of one row and reuses those values. Trace follows the values forward and
 * puts the ways near the best into a graph, whose paths ListItems turns into items. Both read what
 * the latest Align left behind, so they must come before the next one.
 */
#include "tessal/tablectx/search/sentence_alignment.h"

#include <algorithm>
#include <array>
#include <compare>
#include <map>
#include <ranges>
#include <utility>

#include "tessal/fst/views/join_tags.h"
#include "tessal/tablectx/search/first_pass.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

// The label under which the grammar knows a word. A value goes by its slot, so that it is matched
// as a whole and not by its parts.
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

// Costs between words of rows that are kept for each of them. More of them hardly ever overlap it.
constexpr std::uint32_t kMaxRowCosts = 256;

// What was never possible stays so, whatever was added.
std::int64_t Add(std::int64_t value, std::int64_t gain) {
  // Callers subtract costs from kNoChain before they get here, so anything below half of it counts
  // as impossible too. It is set back to exactly kNoChain, as later tests compare with just that.
  return value > kNoChain / 2 ? value + gain : kNoChain;
}

}  // namespace

// Without a grammar host_ stays empty, and so do the tables; Align then gives empty scores. The
// row items must stand in the order of OrderOf, because places and overlaps are looked up as if
// they only grew.
SentenceAligner::SentenceAligner(const HeardWords& words, IFuzzySearchCtx& table, ItemList rowItems,
                                 Items extraItems, std::int32_t penalty,
                                 std::pmr::memory_resource* arena)
    : Aligner(penalty, arena),
      heard_(words),
      firstPass_(table.BorrowFirstPass()),
      costs_(words, table, penalty),
      rowItems_(rowItems),
      placed_(rowItems.size()) {
  OpenGrammar(extraItems, arena);
  if (!host_) return;
  std::int64_t first = INT64_MAX;
  for (const FuzzySearchItem* const item : std::views::reverse(rowItems_)) {
    // The earliest first frame of this item and those after it, hence the way from the back. First
    // frames 10, 14, 12 become 10, 12, 12. That never falls, so Place can search it by halves.
    firstFrames_.push_back(first = std::min(first, costs_.FindFirstFrame(*item)));
  }
  std::ranges::reverse(firstFrames_);
  Clear(withoutRow_);
  // From the last word to the first, since a word's value is made of those behind it. The start
  // word, 0, comes last.
  for (auto word = static_cast<std::uint32_t>(host_->words.size()); word-- != 0;) {
    EvaluateWithoutRow(word);
  }
}

// Leaves grammar_ and host_ empty if there is no grammar. The words keep pointers to the extra
// items, which must stay where they are as long as host_ is used.
void SentenceAligner::OpenGrammar(Items extraItems, std::pmr::memory_resource* arena) {
  Ref<fst::FST> fst = firstPass_.FetchGrammar().fst;
  if (!fst) return;
  std::vector<fst::Label> slots;
  for (const auto& [keyWord, slot] : firstPass_.GetColumnSlots()) slots.push_back(slot);
  std::ranges::sort(slots);
  // Several columns may share a slot, which is wanted once.
  slots.erase(std::unique(slots.begin(), slots.end()), slots.end());

  // The start is word 0. It has no label, and index 0 stands for "nothing said yet" in the rest of
  // the code.
  std::vector<HostSentences::Word> words{{&costs_.start(), kNoLabel}};
  std::vector<fst::Label> labels = slots;
  for (const FuzzySearchItem& item : extraItems) {
    words.push_back({&item, LabelOf(item, heard_)});
    labels.push_back(words.back().label);
  }
  // The sort begins behind the start, which must stay at 0. Words of equal order keep the order in
  // which they were given.
  std::stable_sort(words.begin() + 1, words.end(), [](const auto& a, const auto& b) {
    return OrderOf(*a.item) < OrderOf(*b.item);
  });
  std::ranges::sort(labels);
  grammar_.emplace(std::move(fst), std::move(labels), arena);
  // Built from *grammar_, which must therefore be there first.
  host_.emplace(*grammar_, std::move(words), slots, costs_);
}

// The tables get the sizes of host_, so it must be open. kNoChain everywhere matters: Align
// doesn't visit host words behind the last word of the row, and their values must read as
// impossible.
void SentenceAligner::Clear(Values& values) const {
  values.taken.assign(host_->taken.size(), kNoChain);
  values.next.assign(host_->next.size(), kNoChain);
  values.bestNext.assign(host_->next.size(), kNoChain);
}

// Works out a row item when it is first needed and keeps it for later rows; a set item tells that
// this was done. An item that isn't a word of a row, or whose column has no slot in the grammar,
// keeps a null slot, and Align passes over it.
const SentenceAligner::RowWord& SentenceAligner::Place(std::uint32_t index) {
  RowWord& word = placed_[index];
  if (word.item != nullptr) return word;

  const FuzzySearchItem& item = *rowItems_[index];
  word.item = &item;
  word.index = index;
  const auto slot = item.kind == FUZZYWORD_ROW
                        ? host_->slots.find(firstPass_.FindColumnSlot(item.cellKey))
                        : host_->slots.end();
  if (slot == host_->slots.end()) return word;
  const std::vector<HostSentences::Word>& hostWords = host_->words;
  word.slot = &slot->second;
  // The place is the first host word that doesn't come before the item. With equal order the row's
  // word stands before the host word.
  while (word.place != hostWords.size() && OrderOf(*hostWords[word.place].item) < OrderOf(item)) {
    ++word.place;
  }
  const std::int64_t lastFrame = costs_.FindLastFrame(item);
  // Host words from here on start behind the item and cost the least. It is no less than the
  // place, so that the ranges that begin there can't run backwards.
  word.endOverlap = std::max(word.place, host_->FindWordBehind(lastFrame));
  for (std::uint32_t i = 0; i != word.endOverlap; ++i) {
    const FuzzySearchItem& other = *hostWords[i].item;
    const std::int64_t cost =
        i < word.place ? costs_.Between(other, item) : costs_.Between(item, other);
    // Leading costs that are just the least aren't stored. With a least cost of 0, the costs 0, 0,
    // 30, 0 give firstOverlap 2 and the stored costs 30, 0.
    if (word.costs.empty() && cost == costs_.GetLeast()) continue;
    if (word.costs.empty()) word.firstOverlap = i;
    word.costs.push_back(cost);
  }
  // An empty range, for which CostBeside gives the least cost whatever the host word.
  if (word.costs.empty()) word.firstOverlap = word.endOverlap;
  word.costToEnd = costs_.Between(item, costs_.end());
  // Where leaving a column costs something, no word behind is free.
  const auto free = std::upper_bound(firstFrames_.begin() + index + 1, firstFrames_.end(),
                                     costs_.GetLeast() == 0 ? lastFrame : INT64_MAX);
  // The first item from which on all start after this one's last frame. With last frame 12 and the
  // earliest starts 12, 12, 15 behind this item, it is the third. INT64_MAX makes it the end of
  // the list, so that nothing is taken for free.
  word.firstFree = static_cast<std::uint32_t>(free - firstFrames_.begin());
  for (std::uint32_t i = index + 1; i != std::min(word.firstFree, index + kMaxRowCosts); ++i) {
    word.rowCosts.push_back(costs_.Between(item, *rowItems_[i]));
  }
  return word;
}

// Costs are stored from the next item on: from item 7 to item 10 it is rowCosts[2]. What lies
// further than the stored ones is worked out anew. The follower must have the higher index, or the
// distance wraps around.
std::int64_t SentenceAligner::CostBetween(const RowWord& word, const RowWord& follower) const {
  const std::size_t distance = follower.index - word.index - 1;
  return distance < word.rowCosts.size() ? word.rowCosts[distance]
                                         : costs_.Between(*word.item, *follower.item);
}

// Gives the same cost whether the host word stands before or behind the row's word; Place has
// already chosen the direction.
std::int64_t SentenceAligner::CostBeside(const RowWord& word, std::uint32_t hostWord) const {
  if (hostWord < word.firstOverlap || hostWord >= word.endOverlap) return costs_.GetLeast();
  return word.costs[hostWord - word.firstOverlap];
}

// `words` are indices into the row items and must ascend. Gives the best value of all, with or
// without the row, and the best with at least one of its words; what is impossible stays unset.
Aligner::Scores SentenceAligner::Align(std::span<const std::uint32_t> words) {
  if (!host_) return {};
  rowWords_.clear();
  for (const std::uint32_t index : words) {
    const RowWord& word = Place(index);
    if (word.slot != nullptr) rowWords_.push_back(&word);
  }

  Clear(withRow_);
  // One line of states for each word of the row and one more that stays impossible. Thus "no
  // further word" can be looked up like any other, without a test.
  rowTaken_.assign((rowWords_.size() + 1) * host_->states.size(), kNoChain);
  rowNext_ = bestRowTaken_ = bestRowNext_ = rowTaken_;
  std::size_t rowWord = rowWords_.size();
  // Host words from the last place on have no word of the row behind them and needn't be visited.
  // With places 2 and 3 the order is: second row word, host word 2, first row word, host words 1
  // and 0. Everything behind a word is thus ready when its turn comes. Without words of the row
  // the loop doesn't run.
  for (std::uint32_t hostWord = rowWord != 0 ? rowWords_.back()->place : 0; hostWord != 0;) {
    while (rowWord != 0 && rowWords_[rowWord - 1]->place == hostWord) EvaluateRowWord(--rowWord);
    EvaluateWithRow(--hostWord, rowWord);
  }
  Scores scores;
  const std::int64_t withRow = withRow_.taken[0];
  // Entry 0 belongs to the start word, so it covers whole sentences.
  const std::int64_t any = std::max(withRow, withoutRow_.taken[0]);
  if (any != kNoChain) scores.any = any;
  if (withRow != kNoChain) scores.withRow = withRow;
  return scores;
}

// Takes the best of the next host words and the end of the sentence, then adds the word's own
// worth. SetNext must follow, since earlier words read only the next values.
void SentenceAligner::EvaluateWithoutRow(std::uint32_t index) {
  const HostSentences::Word& word = host_->words[index];
  for (std::uint32_t i = word.firstTaken; i != word.endTaken; ++i) {
    std::int64_t best = FindBestNext(host_->taken[i], withoutRow_);
    // Something must have been said.
    if (index != 0) {
      best = std::max(best, host_->states[host_->taken[i].state].end - word.costToEnd);
    }
    withoutRow_.taken[i] = Add(best, costs_.GetWorth(*word.item));
  }
  SetNext(index, withoutRow_);
}

// Only the words of the row from `firstRowWord` on stand behind this one.
void SentenceAligner::EvaluateWithRow(std::uint32_t hostWord, std::size_t firstRowWord) {
  const HostSentences::Word& word = host_->words[hostWord];
  const std::size_t nbrStates = host_->states.size();
  for (std::uint32_t i = word.firstTaken; i != word.endTaken; ++i) {
    const StateIndex state = host_->taken[i].state;
    std::int64_t best = FindBestNext(host_->taken[i], withRow_);
    if (host_->states[state].hasSlot) {
      for (std::size_t other = firstRowWord; other != rowWords_.size(); ++other) {
        const std::int64_t next = rowNext_[other * nbrStates + state];
        // The comparison before it spares the look-up of the cost where it can't help. That is
        // right only as long as costs aren't negative.
        if (next > best) best = std::max(best, next - CostBeside(*rowWords_[other], hostWord));
      }
    }
    withRow_.taken[i] = Add(best, costs_.GetWorth(*word.item));
  }
  SetNext(hostWord, withRow_);
}

// Fills the four tables of the row for this word. Later words of the row and host words from its
// place on must be done. What follows may hold further words of the row or none, so values with
// and without it both count.
void SentenceAligner::EvaluateRowWord(std::size_t index) {
  const RowWord& word = *rowWords_[index];
  const std::size_t nbrStates = host_->states.size();
  // The first one of the row from which on none overlaps this one, and that in the same slot.
  std::size_t freeWord = index + 1;
  while (freeWord != rowWords_.size() && rowWords_[freeWord]->index < word.firstFree) ++freeWord;
  // Goes on to the next word that fills the same slot, or to the line behind the last word.
  const auto findInSlot = [&](std::size_t other) {
    while (other != rowWords_.size() && rowWords_[other]->slot != word.slot) ++other;
    return other;
  };
  const std::size_t freeInSlot = findInSlot(freeWord);
  const std::size_t nextInSlot = findInSlot(index + 1);
  for (const StateIndex state : word.slot->targets) {
    const auto valueOf = [&](std::uint32_t next) {
      return std::max(withoutRow_.next[next], withRow_.next[next]);
    };
    const std::uint32_t free = host_->FindNext(state, word.endOverlap);
    // Host words behind the overlap all cost the least, so their best value is enough. Those
    // before it are looked at one by one below.
    std::int64_t best =
        std::max(withoutRow_.bestNext[free], withRow_.bestNext[free]) - costs_.GetLeast();
    best = std::max(best, host_->states[state].end - word.costToEnd);
    for (std::uint32_t next = host_->FindNext(state, word.place); next != free; ++next) {
      best = std::max(best, valueOf(next) - CostBeside(word, host_->next[next].word));
    }
    // No cost is subtracted here. Where the least cost isn't 0, Place has left no word free, and
    // both look-ups hit the line that is impossible.
    best = std::max({best, bestRowNext_[freeWord * nbrStates + state],
                     bestRowTaken_[freeInSlot * nbrStates + state]});
    // Words that may overlap this one are tried singly. They are reached by entering a slot from
    // this state or, in the same slot, by staying in it.
    for (std::size_t other = index + 1; other != freeWord; ++other) {
      std::int64_t value = rowNext_[other * nbrStates + state];
      // Several words of the row may fill a slot.
      if (rowWords_[other]->slot == word.slot) {
        value = std::max(value, rowTaken_[other * nbrStates + state]);
      }
      if (value > best) best = std::max(best, value - CostBetween(word, *rowWords_[other]));
    }
    const std::int64_t taken = Add(best, costs_.GetWorth(*word.item));
    rowTaken_[index * nbrStates + state] = taken;
    // The best of this and later words in the same slot. Words of other slots are skipped, since
    // one can't stay in this slot with them.
    bestRowTaken_[index * nbrStates + state] =
        std::max(taken, bestRowTaken_[nextInSlot * nbrStates + state]);
  }
  // Carries the values back over the steps into the slot, to the states where host words and
  // earlier words of the row look for them.
  for (const HostSentences::Slot::Entrance& entrance : word.slot->entrances) {
    std::int64_t& next = rowNext_[index * nbrStates + entrance.state];
    for (const HostSentences::Step& step : entrance.steps) {
      next = std::max(next, Add(rowTaken_[index * nbrStates + step.target], -step.cost));
    }
  }
  for (StateIndex state = 0; state != nbrStates; ++state) {
    // Runs over all states, not just those with an entrance: the next word reads this line for any
    // of them, and must find there what later words offer.
    bestRowNext_[index * nbrStates + state] = std::max(
        rowNext_[index * nbrStates + state], bestRowNext_[(index + 1) * nbrStates + state]);
  }
}

// Words that don't overlap cost the same, so that only the best of them counts.
std::int64_t SentenceAligner::FindBestNext(const HostSentences::Taken& taken,
                                           const Values& values) const {
  std::int64_t best = values.bestNext[taken.firstFree] - costs_.GetLeast();
  // The costs begin with the word right behind: from word 4 to word 6 it is costs[1].
  const std::int64_t* const costs = host_->GetCostsBehind(taken.word);
  for (std::uint32_t next = taken.firstNext; next != taken.firstFree; ++next) {
    best = std::max(best, values.next[next] - costs[host_->next[next].word - taken.word - 1]);
  }
  return best;
}

// Hands the values of a finished word to the spots before it.
void SentenceAligner::SetNext(std::uint32_t index, Values& values) const {
  const HostSentences::Word& word = host_->words[index];
  for (std::uint32_t i = word.firstPlace; i != word.endPlace; ++i) {
    const std::uint32_t place = host_->places[i];
    std::int64_t best = kNoChain;
    for (const HostSentences::Step& step : host_->GetSteps(host_->next[place])) {
      best = std::max(best, Add(values.taken[step.taken], -step.cost));
    }
    values.next[place] = best;
    // The best of this word and later ones, so a whole range can be read at its start. This holds
    // only if the entry behind is done, hence words from back to front.
    values.bestNext[place] = std::max(best, values.bestNext[place + 1]);
  }
}

// Follows the best ways from the beginning. All of them lead to later words, so that a spot is left
// only when everything that leads there was seen.
class SentenceAligner::Tracer {
 public:
  Tracer(const SentenceAligner& aligner, const Limits& limits)
      : aligner_(aligner),
        limits_(limits),
        host_(*aligner.host_),
        nbrWords_(static_cast<std::uint32_t>(host_.words.size())),
        end_(nbrWords_ + static_cast<std::uint32_t>(aligner.rowWords_.size())) {}

  // Goes through the spots twice. Forward, it finds the edges and the least loss with which each
  // spot is reached; backward, it makes the nodes, since an edge needs the node to which it leads.
  PathGraph::NodeId Trace(bool withRow, PathGraph& graph) {
    spots_.try_emplace({.isTaken = true, .needsRow = withRow});
    // Spots are added to the map while it is walked. That works because its iterators stay valid
    // and new spots sort behind the current one, so that they are still visited.
    for (auto& [spot, found] : spots_) {
      // What may still be lost: with a limit of 50 and a spot reached at a loss of 20, its edges
      // may lose 30.
      const std::int64_t rest = limits_.loss - found.leastLoss;
      found.edges = spot.isTaken ? Leave(spot, rest) : Enter(spot, rest);
      for (const Edge& edge : found.edges) {
        if (!edge.to) continue;
        const std::int64_t loss = found.leastLoss + edge.loss;
        const auto [next, isNew] = spots_.try_emplace(*edge.to);
        if (isNew || loss < next->second.leastLoss) next->second.leastLoss = loss;
      }
    }
    std::vector<PathGraph::Edge> edges;
    for (auto& [spot, found] : std::views::reverse(spots_)) {
      edges.clear();
      for (const Edge& edge : found.edges) {
        edges.push_back({edge.to ? spots_.find(*edge.to)->second.node : PathGraph::kEnd, edge.loss,
                         edge.changes, edge.meaning, edge.item, edge.markers});
      }
      found.node = graph.AddNode(edges);
    }
    return spots_.begin()->second.node;
  }

 private:
  // Before a word, or behind it.
  struct Spot {
    std::uint32_t order = 0;  // of the word, by frames
    bool isTaken = false;
    std::uint32_t index = 0;  // as for GetItem; behind all words: the end of the sentence
    // Of a word of the host grammar, which Next or Taken it is; else the state.
    std::uint32_t way = 0;
    bool needsRow = false;  // no word of the row has come yet, but one must
    friend auto operator<=>(const Spot&, const Spot&) = default;
  };
  struct Edge {
    std::optional<Spot> to;  // nothing: all was said
    std::int64_t loss = 0;
    std::uint32_t changes = 0, meaning = 0, item = 0;
    GrammarSteps::Markers markers{};
  };
  struct Found {
    std::int64_t leastLoss = 0;  // up to here
    BestEdges<Edge>::Edges edges{};
    PathGraph::NodeId node = PathGraph::kEnd;
  };

  // Also true for the end of the sentence, which Enter must therefore test first.
  bool IsRow(const Spot& spot) const { return spot.index >= nbrWords_; }
  // A word of the row whose place is this host word stands before it, so equal places count.
  std::uint32_t CountRowWordsBefore(std::uint32_t word) const {
    return static_cast<std::uint32_t>(
        std::ranges::upper_bound(aligner_.rowWords_, word, {}, &RowWord::place) -
        aligner_.rowWords_.begin());
  }
  // Puts host words, words of the row and the end into one order. With 3 host words and places 1
  // and 3, the host words get 0, 2, 3, the row's words 1 and 4, and the end 5.
  std::uint32_t GetOrder(std::uint32_t index) const {
    if (index == end_) return end_;
    if (index < nbrWords_) return index + CountRowWordsBefore(index);
    return aligner_.rowWords_[index - nbrWords_]->place + index - nbrWords_;
  }

  // Offers all that may follow a taken word: host words, words of the row and the end. The edge
  // carries the word that is left, not the one to which it leads.
  BestEdges<Edge>::Edges Leave(const Spot& from, std::int64_t maxLoss) const {
    BestEdges<Edge> best(maxLoss);
    // Host words have a limit of their own, measured from the best host word, and must then also
    // pass the common one.
    BestEdges<Edge> bestOfHost(std::min(limits_.hostLoss, maxLoss));
    const auto offer = [&](std::int64_t value, std::int64_t cost, std::uint32_t index,
                           std::uint32_t way, bool isTaken) {
      BestEdges<Edge>& edges = index < nbrWords_ ? bestOfHost : best;
      if (value == kNoChain || value - cost < edges.GetLeast()) return;
      const bool isChange =
          index != end_ && IsChange(aligner_.GetItem(from.index), aligner_.GetItem(index));
      // The demand for the row ends with its first word.
      const Spot to{GetOrder(index), isTaken, index, way, from.needsRow && index < nbrWords_};
      edges.Offer(value - cost,
                  {to, 0, isChange ? 1u : 0u, aligner_.GetItem(from.index).meaning, from.index});
    };
    const RowWord* const rowWord =
        IsRow(from) ? aligner_.rowWords_[from.index - nbrWords_] : nullptr;
    const StateIndex state = rowWord != nullptr ? from.way : host_.taken[from.way].state;

    std::uint32_t next = rowWord != nullptr ? host_.FindNext(state, rowWord->place)
                                            : host_.taken[from.way].firstNext;
    for (; next != host_.states[state].endNext; ++next) {
      // While a word of the row is still due, values without one would lead to ways that can't be
      // finished.
      const auto valueIn = [&](std::vector<std::int64_t> Values::* values) {
        const std::int64_t value = (aligner_.withRow_.*values)[next];
        return from.needsRow ? value : std::max(value, (aligner_.withoutRow_.*values)[next]);
      };
      // Not even the best of the remaining words, at the least cost, would be accepted.
      if (valueIn(&Values::bestNext) - host_.leastCost < bestOfHost.GetLeast()) break;
      const std::uint32_t word = host_.next[next].word;
      const std::int64_t value = valueIn(&Values::next);
      offer(value,
            rowWord != nullptr ? aligner_.CostBeside(*rowWord, word)
                               : host_.CostBetween(from.index, word),
            word, next, false);
    }
    // The first word of the row behind this one.
    std::uint32_t other =
        rowWord != nullptr ? from.index + 1 : nbrWords_ + CountRowWordsBefore(from.index);
    for (; other != end_; ++other) {
      const RowWord& to = *aligner_.rowWords_[other - nbrWords_];
      const std::size_t value = (other - nbrWords_) * host_.states.size() + state;
      const std::int64_t cost = rowWord != nullptr ? aligner_.CostBetween(*rowWord, to)
                                                   : aligner_.CostBeside(to, from.index);
      offer(aligner_.rowNext_[value], cost, other, state, false);
      if (rowWord != nullptr && rowWord->slot == to.slot) {
        // Staying in the slot skips Enter: no step is made, and so no markers are given.
        offer(aligner_.rowTaken_[value], cost, other, state, true);
      }
    }
    // The same rule as in EvaluateWithoutRow: the start alone is no sentence.
    if (!from.needsRow && from.index != 0) {
      offer(host_.states[state].end,
            rowWord != nullptr ? rowWord->costToEnd : host_.words[from.index].costToEnd, end_,
            state, false);
    }
    const std::int64_t value = bestOfHost.value();
    // The losses are counted from the best host word, so they are turned back into values to be
    // compared with the row's words and the end.
    for (const Edge& edge : bestOfHost.Finish()) best.Offer(value - edge.loss, edge);
    BestEdges<Edge>::Edges edges = best.Finish();
    std::ranges::sort(edges, {}, &Edge::to);
    return edges;
  }

  // Chooses the grammar steps by which a word is taken, or the sentence ended. These edges carry
  // markers but no word: their item is 0.
  BestEdges<Edge>::Edges Enter(const Spot& spot, std::int64_t maxLoss) const {
    BestEdges<Edge> best(maxLoss);
    const auto offer = [&](std::int64_t value, const HostSentences::Step& step, std::uint32_t way) {
      if (value == kNoChain) return;
      Spot taken = spot;
      taken.isTaken = true;
      taken.way = way;
      best.Offer(value - step.cost, {taken, 0, 0, 0, 0, step.markers});
    };
    if (spot.index == end_) {
      for (const GrammarSteps::End& end : host_.states[spot.way].grammar->ends) {
        best.Offer(-end.cost, {std::nullopt, 0, 0, 0, 0, end.markers});
      }
    } else if (IsRow(spot)) {
      const std::size_t rowWord = spot.index - nbrWords_;
      for (const HostSentences::Step& step :
           aligner_.rowWords_[rowWord]->slot->FindSteps(spot.way)) {
        offer(aligner_.rowTaken_[rowWord * host_.states.size() + step.target], step, step.target);
      }
    } else {
      for (const HostSentences::Step& step : host_.GetSteps(host_.next[spot.way])) {
        std::int64_t value = aligner_.withRow_.taken[step.taken];
        if (!spot.needsRow) value = std::max(value, aligner_.withoutRow_.taken[step.taken]);
        offer(value, step, step.taken);
      }
    }
    return best.Finish();
  }

  const SentenceAligner& aligner_;
  const Limits& limits_;
  const HostSentences& host_;
  const std::uint32_t nbrWords_;
  const std::uint32_t end_;
  std::array<std::byte, 1 << 16> buffer_;
  // The map takes its memory from the buffer and then from the default resource. Both must be
  // declared before the map, so that they outlive it.
  std::pmr::monotonic_buffer_resource memory_{buffer_.data(), buffer_.size()};
  std::pmr::map<Spot, Found> spots_{&memory_};  // in the order of the words
};

PathGraph::NodeId SentenceAligner::Trace(bool withRow, const Limits& limits, PathGraph& graph) {
  return Tracer(*this, limits).Trace(withRow, graph);
}

// Markers lie on the edge into a word and the word on the edge out of it, so that they are listed
// before it. Item 0 is the start or no word at all, and isn't shown.
void SentenceAligner::ListItems(PathGraph::Path path, std::vector<FuzzySearchItem>& items) const {
  for (const PathGraph::Edge* const edge : path) {
    for (const fst::Label marker : edge->markers) {
      items.push_back({.cellKey = marker, .kind = FUZZYWORD_RULE});
    }
    if (edge->item != 0) AddItem(GetItem(edge->item), items);
  }
  const auto isMarker = [](const FuzzySearchItem& item) { return item.kind == FUZZYWORD_RULE; };
  fst::NameJoinedTags(items | std::views::filter(isMarker) |
                      std::views::transform(&FuzzySearchItem::cellKey));
}

// Host words come first, then the words of the row from the latest Align. An index from an earlier
// row would give a wrong word.
const FuzzySearchItem& SentenceAligner::GetItem(std::uint32_t index) const {
  return index < host_->words.size() ? *host_->words[index].item
                                     : *rowWords_[index - host_->words.size()]->item;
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

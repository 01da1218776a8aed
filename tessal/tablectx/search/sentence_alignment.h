// Sentences of a host grammar, whose weights count. A slot takes one or more words of the row,
// one after the other, if they stand in its column.
//
// Each set of row words stands in the same grammar, among the same heard words of it. How
// each of these goes on best without a row is found out once. For a set, only the ways that have
// some of its words are looked for, from the last of them back to the beginning:
//
//     please  show  me  the  <street>  in  <town>
//                             market        york      a set
//     <--------------------------------    ------->
//       for each set                         once
//
// That tells only what the best ways are worth. Whoever wants to see them has them followed from
// the beginning.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "tessal/tablectx/search/alignment.h"
#include "tessal/tablectx/search/host_sentences.h"
#include "tessal/tablectx/search/path_graph.h"

namespace tessal {

class SentenceAligner final : public Aligner {
 public:
  // All of them must stay as they are while this one is used. `rowItems` come by frames;
  // `extraItems` are in every row.
  // REQUIRES: there is a first-pass context.
  SentenceAligner(const HeardWords& words, IFuzzySearchCtx& table, ItemList rowItems,
                  Items extraItems, std::int32_t penalty, std::pmr::memory_resource* arena);

  bool HasHostGrammar() const override { return true; }
  Scores Align(std::span<const std::uint32_t> words) override;

 private:
  using StateIndex = HostSentences::StateIndex;

  // What the best ways are worth, by the indexes of host_.
  struct Values {
    std::vector<std::int64_t> taken;     // from the word on
    std::vector<std::int64_t> next;      // with the step to it
    std::vector<std::int64_t> bestNext;  // the best of this one and those behind it in the state
  };
  // A word of a row, as it stands among those of the host grammar and of other rows.
  struct RowWord {
    const FuzzySearchItem* item = nullptr;      // null: nobody has asked for it yet
    const HostSentences::Slot* slot = nullptr;  // null: no sentence has it
    std::uint32_t index = 0;                    // in the list of all
    std::uint32_t place = 1;                    // the first word of the host grammar behind it
    // Beside these words of the host grammar, and no others, it costs more than the least.
    std::uint32_t firstOverlap = 0, endOverlap = 0;
    std::vector<std::int64_t> costs{};
    std::int64_t costToEnd = 0;
    std::uint32_t firstFree = 0;           // from there on, no word of a row overlaps it
    std::vector<std::int64_t> rowCosts{};  // of the next words of rows
  };
  class Tracer;

  PathGraph::NodeId Trace(bool withRow, const Limits& limits, PathGraph& graph) override;
  void ListItems(PathGraph::Path path, std::vector<FuzzySearchItem>& items) const override;
  void OpenGrammar(Items extraItems, std::pmr::memory_resource* arena);
  void Clear(Values& values) const;
  const RowWord& Place(std::uint32_t index);
  // Of two neighbours, of which one is of the host grammar.
  std::int64_t CostBeside(const RowWord& word, std::uint32_t hostWord) const;
  // Of two neighbours in a row.
  std::int64_t CostBetween(const RowWord& word, const RowWord& follower) const;

  // All of them need the values of everything that stands behind.
  void EvaluateWithoutRow(std::uint32_t hostWord);
  void EvaluateWithRow(std::uint32_t hostWord, std::size_t firstRowWord);
  void EvaluateRowWord(std::size_t rowWord);
  std::int64_t FindBestNext(const HostSentences::Taken& taken, const Values& values) const;
  void SetNext(std::uint32_t hostWord, Values& values) const;
  // `index`: of the words of the host grammar, then of the row.
  const FuzzySearchItem& GetItem(std::uint32_t index) const;
  void AddItem(const FuzzySearchItem& item, std::vector<FuzzySearchItem>& chain) const;

  const HeardWords& heard_;
  const FuzzyFirstPass& firstPass_;
  const ChainCosts costs_;
  std::optional<GrammarSteps> grammar_;
  std::optional<const HostSentences> host_;  // nothing: no sentence can be said
  Values withoutRow_;
  const ItemList rowItems_;
  std::vector<std::int64_t> firstFrames_;  // of words of rows: no word from there on begins earlier
  std::vector<RowWord> placed_;            // by their indexes

  // Of the last call.
  std::vector<const RowWord*> rowWords_;
  Values withRow_;
  // By word of the row, and there by state.
  std::vector<std::int64_t> rowTaken_, rowNext_;
  // The best of this one and those behind it; of rowTaken_ only those that fill the same slot.
  std::vector<std::int64_t> bestRowTaken_, bestRowNext_;
};

}  // namespace tessal

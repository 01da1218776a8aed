// Sentences of a host's grammar, whose weights count. A slot takes one or more words of the row,
// one after the other, if they stand in its column.
//
// Each set of row words stands in the same grammar, among the same words that the host heard. How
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
#include <unordered_map>
#include <vector>

#include "tablectx/search/alignment.h"
#include "tablectx/search/path_graph.h"
#include "tablectx/search/sentence_frame.h"

namespace tessal {

class SentenceAligner final : public Aligner {
 public:
  // All of them must stay as they are while this one is used, and so must the items of rows.
  // `extraItems` are in every row.
  // REQUIRES: there is a first-pass context.
  SentenceAligner(const HeardWords& words, IFuzzySearchCtx& table, Items extraItems,
                  bool costsChanges, std::pmr::memory_resource* arena);

  bool HasHost() const override { return true; }
  Scores Align(std::span<const FuzzySearchItem* const> items) override;
  std::vector<Items> FetchChains(bool withRow) override;

 private:
  using StateIndex = SentenceFrame::StateIndex;

  // What the best ways are worth, by the indexes of the frame.
  struct Values {
    std::vector<std::int64_t> taken;     // from the word on
    std::vector<std::int64_t> next;      // with the step to it
    std::vector<std::int64_t> bestNext;  // the best of this one and those behind it in the state
  };
  // A word of a row among those of the frame.
  struct RowWord {
    const FuzzySearchItem* item;
    const SentenceFrame::Slot* slot = nullptr;  // null: no sentence has it
    std::uint32_t place = 1;                    // the first word behind it
    // Beside these words, and no others, it costs more than the least.
    std::uint32_t firstOverlap = 0, endOverlap = 0;
    std::vector<std::int64_t> costs{};
    std::int64_t costToEnd = 0;
  };
  class Tracer;

  void OpenGrammar(Items extraItems);
  void Clear(Values& values) const;
  const RowWord& Place(const FuzzySearchItem& item);
  // Of two neighbours, of which one is of the row.
  std::int64_t CostBeside(const RowWord& row, std::uint32_t word) const;

  // All of them need the values of everything that stands behind.
  void EvaluateWithoutRow(std::uint32_t word);
  void EvaluateWithRow(std::uint32_t word, std::size_t firstRow);
  void EvaluateRowWord(std::size_t row);
  std::int64_t FindBestNext(const SentenceFrame::Taken& taken, const Values& values) const;
  void SetNext(std::uint32_t word, Values& values) const;
  void AddItem(const FuzzySearchItem& item, std::vector<FuzzySearchItem>& chain) const;

  const HeardWords& heard_;
  const FuzzyFirstPass& firstPass_;
  const ChainCosts costs_;
  std::pmr::memory_resource* arena_;
  std::optional<GrammarSteps> grammar_;
  std::optional<const SentenceFrame> frame_;  // nothing: no sentence can be said
  Values withoutRow_;
  std::unordered_map<const FuzzySearchItem*, const RowWord> placed_;

  // Of the last call.
  std::vector<const RowWord*> row_;  // by their frames
  Values withRow_;
  std::vector<std::int64_t> rowTaken_, rowNext_;  // by word of the row, and there by state
  std::vector<std::int64_t> rowCosts_;
  PathGraph graph_;
};

}  // namespace tessal

// The search for the rows of a table that were meant.
//
// It looks at no sound: words come from the results of first passes, which the table's context
// keeps (first_pass.h). Run() tells the whole way; each step has a file of its own.
//
// What it maximises: a row is compared with all chains of heard words of which some stand in it.
// In a host grammar, chains are its sentences. The one that fits best gives the row its
//
//     score = weight of the row        from its activation
//           + evidence of each word    by how much it fits better than any speech
//           - overlap of neighbours    what each of them has in the common frames
//           - weights of the grammar
//           - penalty                  for words that aren't in the row
//           - penalty                  for gaps and disorder in its cells (cell_fit.h)
//
// Chains for which less speaks than against them, penalties aside, don't count.
//
// Rows aren't scored one by one. Those that have the same words share their chains, and what these
// are worth up to the last line: only that depends on the row. So the best chain is a bound for all
// of them, which each step brings closer, and what can't win any more is dropped. Later steps may
// only lower a score: whoever prefers some rows must let the others cost something, since a gain
// that a later step adds finds wrong rows.
//
// The best chain isn't always the one that fits a row best. A faint word in a pause adds a little
// to it, and costs the row that was said a penalty. So a row tries the next chains as well, the
// better ones first, until they lose more than it could save. Ten are kept for each set of words,
// and only the best ways through the words of a host grammar: more hardly ever find another row,
// and take much longer. Without a limit for candidates all are tried.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/fuzzy_records.h"
#include "tessal/tablectx/search/row_partition.h"

namespace tessal {

class HeardWords;

class FuzzySearch {
 public:
  // REQUIRES: the context offers IFuzzySearchCtx and has a parent, whose ZR_CTX_PARAM_MAXNBEST says
  // how many candidates are wanted.
  explicit FuzzySearch(Ref<ICtx> context);
  ~FuzzySearch();

  // Takes the words of an utterance from all results that were registered.
  void Start();
  // Finds the candidates, the best one first. After a failure there are none.
  void Run();
  // Forgets the words, the candidates, and the registered results.
  void ReleaseSearchData();

  ICtx& BorrowContext() const noexcept { return *context_; }

  // --- what was found; good until the data is released or the next utterance starts ---
  std::span<const FuzzySearchCandidate> GetCandidates() const noexcept;
  // 0 when there is no such candidate.
  std::size_t GetNbrCandidateItems(std::size_t candidate) const noexcept;
  // InternalError when there is no such candidate.
  std::span<const std::uint32_t> GetCandidateRows(std::size_t candidate) const;
  // Of all rows in which words were found. kExcluded: there are none.
  std::int32_t GetBestBlockScore() const noexcept;
  // REQUIRES: an utterance was started, and its data not released.
  const HeardWords& GetWords() const noexcept;

 private:
  struct Utterance;

  Ref<ICtx> context_;
  IFuzzySearchCtx& table_;
  RowPartition partition_;
  std::unique_ptr<Utterance> utterance_;
};

}  // namespace tessal

/*
 * Checks which scores a prefetch computed by reading the row of scores afterwards: a state that
 * still holds SCORE_NOT_COMPUTED wasn't prefetched. The first test changes grammars and
 * dictionaries between prefetches and compares the whole set of states each time. The second does
 * so once, for a word list.
 */
#include "tessal/search/state_prefetcher.h"

#include <gtest/gtest.h>

#include <set>

#include "tessal/authoring/model_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/simple_fst_context.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/matrix_scores.h"

namespace tessal {
namespace {

Ref<SimpleFstContext> ContextOf(std::initializer_list<std::vector<UnitId>> entries) {
  const auto context = NewRef<SimpleFstContext>(nullptr);
  const auto dictionary = std::make_shared<HMMDict>(nullptr);
  for (const std::vector<UnitId>& units : entries) dictionary->AddUnitSequence(units);
  context->SetHmmDict(dictionary);
  return context;
}

TEST(StatePrefetcherTest, ComputesWhatTheGrammarsHaveNow) {
  testing::MatrixScores scores({std::vector<Score>(20, 5)});
  StatePrefetcher prefetcher(scores);
  // Rebuild() comes first, so that changes to the grammars count for this prefetch. New features
  // then begin a frame without scores, so states of an earlier call can't show up in the set.
  const auto computed = [&] {
    prefetcher.Rebuild();
    scores.SetFrameFeatures({});
    prefetcher.Prefetch();
    std::set<std::size_t> states;
    for (std::size_t i = 0; i < 20; ++i) {
      if (scores.FetchFrameScores().currentRow[i] != SCORE_NOT_COMPUTED) states.insert(i);
    }
    return states;
  };
  const auto first = ContextOf({{3, 4}, {4, 7}});
  // 0x8000 + 9 is expected as state 9: the top bit isn't part of the state's number. Unit 7 is in
  // both grammars, so it must stay when this one is removed.
  const auto second = ContextOf({{7, 1}, {0x8000 + 9}});
  CtxDouble other;
  prefetcher.AddContext(*first);
  prefetcher.AddContext(*second);
  prefetcher.AddContext(other);
  EXPECT_EQ(computed(), (std::set<std::size_t>{1, 3, 4, 7, 9}));
  // Searches add entries while they run.
  const std::vector<UnitId> added = {12};
  const_cast<HMMDict*>(first->BorrowHmmDict())->AddUnitSequence(added);
  EXPECT_EQ(computed(), (std::set<std::size_t>{1, 3, 4, 7, 9, 12}));
  prefetcher.RemoveContext(*second);
  // Removing a context that is already gone must change nothing.
  prefetcher.RemoveContext(*second);
  EXPECT_EQ(computed(), (std::set<std::size_t>{3, 4, 7, 12}));
  // A new dictionary often lies where the last one was.
  for (const UnitId unit : {2, 5, 6}) {
    // The old dictionary is let go before the next one is made, so its memory can be used again.
    // Each has one entry, so address and size may both be the same.
    first->SetHmmDict(nullptr);
    const auto dictionary = std::make_shared<HMMDict>(nullptr);
    dictionary->AddUnitSequence({&unit, 1});
    first->SetHmmDict(dictionary);
    EXPECT_EQ(computed(), (std::set<std::size_t>{unit}));
  }
}

TEST(StatePrefetcherTest, KnowsWordListsToo) {
  authoring::ModelSpec spec;
  spec.phones = {"a", "b", "c", "#"};
  spec.AddWakeUpSymbols();
  const authoring::RandomMixtures mixtures(1, 5, 1, spec.featureDim);
  mixtures.FillIn(spec);
  const auto list = authoring::MakeWordList(authoring::LoadModel(spec),
                                            {.words = {{"ac", {"ac"}}}, .phrases = {}});
  testing::MatrixScores scores({std::vector<Score>(6, 5)});
  StatePrefetcher prefetcher(scores);
  prefetcher.AddContext(*list);
  prefetcher.Rebuild();
  scores.SetFrameFeatures({});
  prefetcher.Prefetch();
  const Score* const row = scores.FetchFrameScores().currentRow;
  // States 0, 2 and 5 must stay uncomputed, so computing the whole table would fail here.
  EXPECT_EQ(
      std::vector<Score>(row, row + 6),
      (std::vector<Score>{SCORE_NOT_COMPUTED, 5, SCORE_NOT_COMPUTED, 5, 5, SCORE_NOT_COMPUTED}));
}

}  // namespace
}  // namespace tessal

/*
 * Checks the results that stand in for a second search. FindNothing scripts a first search for a
 * context, has the real factory make the empty result, and checks that it refers to that context.
 * The tests then look at what is particular to words, letters and rows.
 */
#include "tessal/search/empty_results.h"

#include <gtest/gtest.h>

#include "tessal/result/fm_sem_result.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/compiled_table.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/scripted_searches.h"

namespace tessal {
namespace {

using Status = NBestResult::Status;

// What there is instead of a second search, when the first one has found nothing.
Ref<IResult> FindNothing(const Ref<ICtx>& context, const testing::SearchScript& script = {}) {
  testing::ScriptedSearches searches;
  // Scripts are filed under the address of the context, so this comes before CreateDecoder.
  searches.scripts[context.get()] = {"a", script};
  DecoderSetup search;
  search.context = context;
  const std::unique_ptr<IDecoder> first = searches.CreateDecoder(search);
  const Ref<IResult> result = SearchFactory().CreateEmptyResult(*first);
  EXPECT_EQ(result->BorrowCtx(), context.get());
  return result;
}

TEST(EmptyResultTest, SaysThatNoWordsWereFound) {
  // A stop outranks the limit: with both, the status is Stopped. Only a stop shows in the timeout
  // state; a search that merely grew too large has None there.
  const struct {
    bool isStopped, exceedsLimit;
    Status status;
    NBestResult::TimeoutState timeoutState;
  } kCases[] = {{false, false, Status::Normal, NBestResult::TimeoutState::None},
                {false, true, Status::LimitExceeded, NBestResult::TimeoutState::None},
                {true, false, Status::Stopped, NBestResult::TimeoutState::Stopped},
                {true, true, Status::Stopped, NBestResult::TimeoutState::Stopped}};
  for (const std::uint32_t kind : {CTXKIND_FST, CTXKIND_TREE, CTXKIND_LEXTREE, CTXKIND_CBMATCHER}) {
    for (const auto& c : kCases) {
      SCOPED_TRACE(::testing::Message() << kind << " " << c.isStopped << c.exceedsLimit);
      // Stopped at frame 0 or not at all, for which kNoFrame stands.
      const Ref<IResult> result =
          FindNothing(NewRef<CtxDouble>(kind),
                      {.stopsAt = c.isStopped ? 0 : kNoFrame, .exceedsLimit = c.exceedsLimit});
      const auto* const words = result->As<NBestResult>();
      ASSERT_NE(words, nullptr);
      EXPECT_EQ(words->GetNbrHypotheses(), 0u);
      EXPECT_EQ(words->GetStatus(), c.status);
      EXPECT_EQ(words->GetTimeoutState(), c.timeoutState);
    }
  }
}

TEST(EmptyResultTest, SaysThatNoLettersWereSpelled) {
  const Ref<IResult> result = FindNothing(NewRef<CtxDouble>(CTXKIND_WRAPPEDLEXTREE));
  const auto* const letters = result->As<SpelledLettersResult>();
  ASSERT_NE(letters, nullptr);
  // Even without a segment the letters count as complete, as MakeEmptyLetters finalizes them.
  EXPECT_TRUE(letters->IsFinalized());
  EXPECT_TRUE(letters->BorrowSegments().empty());
  EXPECT_EQ(result->GetTimesMs().endMs, 0u);
}

TEST(EmptyResultTest, SaysThatNoRowsWereFound) {
  // The table is the context itself here, not a guest in a slot, so MakeEmptyRows reads the start
  // rule straight from it.
  const PlainTable plain{{{"a", ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE}}, {{{"word"}}}};
  const std::vector<std::byte> bytes = CompileTable(plain, {.hasTree = true});
  const Ref<IResult> result = FindNothing(LoadTable(bytes, TableModel()));
  auto* const rows = result->As<IFMSemResult>();
  ASSERT_NE(rows, nullptr);
  EXPECT_EQ(rows->GetNbrInterpretations(), 0u);
  ASSERT_NE(rows->GetStartRule(), nullptr);
  EXPECT_EQ(*rows->GetStartRule(), "start");
}

}  // namespace
}  // namespace tessal

/*
 * Checks the merge of n-best results against a slow but simple one. MakeResult builds the input,
 * MergeOneByOne says what must come out, and 200 random rounds compare the two, hypothesis by
 * hypothesis. A second test covers the short ways out: no result, one result, and one that isn't
 * of words among several.
 */
#include "tessal/search/fuzzy/part_results.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory_resource>
#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/result/fm_sem_result.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/random_fst.h"

namespace tessal {
namespace {

// Sentences with these scores.
Ref<NBestResult> MakeResult(const std::string& name, const std::vector<std::uint32_t>& scores) {
  const auto result = NewRef<NBestResult>(scores.size(), Ref<ICtx>());
  for (const std::uint32_t score : scores) {
    NBestHypothesis hypothesis;
    hypothesis.score = score;
    hypothesis.conf = score / 2;
    hypothesis.endFrame = 30;
    hypothesis.grammarName = name;
    NBestItem& item = hypothesis.items.emplace_back();
    // The number of those added before makes each text differ, a0, a1 and so on, so a swap of two
    // with the same score shows.
    item.text = name + std::to_string(result->GetNbrHypotheses());
    item.userId = {1, score};
    item.states = {1, 2};
    EXPECT_TRUE(result->AddHypothesis(std::move(hypothesis)));
  }
  // Differs from None, so the test sees if the merge takes this state over from its input.
  result->SetTimeoutState(NBestResult::TimeoutState::NoSpeech);
  return result;
}

// Takes, again and again, the best of what is first in the results.
std::vector<NBestHypothesis> MergeOneByOne(const std::vector<Ref<IResult>>& results) {
  std::vector<NBestHypothesis> merged;
  std::vector<std::size_t> next(results.size());
  for (;;) {
    const NBestHypothesis* best = nullptr;
    std::size_t from = 0;
    for (std::size_t i = 0; i != results.size(); ++i) {
      const NBestResult& result = *results[i]->As<NBestResult>();
      if (next[i] == result.GetNbrHypotheses()) continue;
      const NBestHypothesis& first = result.BorrowHypothesis(next[i]);
      // With >=, a later result must be strictly better to win, so ties go to the earlier one.
      if (best != nullptr && first.score >= best->score) continue;
      best = &first;
      from = i;
    }
    if (best == nullptr) return merged;
    merged.push_back(*best);
    merged.back().items.front().states.clear();  // they belong to one search
    ++next[from];
  }
}

TEST(MergeNBestResultsTest, PutsTheBestOfAllFirst) {
  const auto context = NewRef<CtxDouble>();
  for (std::uint32_t seed = 0; seed != 200; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    std::vector<Ref<IResult>> results;
    for (const char* const name : {"a", "b", "c"}) {
      std::vector<std::uint32_t> scores(random() % 5);
      // Only eight values, so equal scores are frequent. The largest, 7 * 0x20000000 = 0xE0000000,
      // fits 32 bits without a sign but not with one, so a comparison of signed numbers would go
      // wrong.
      for (std::uint32_t& score : scores) score = random() % 8 * 0x20000000u;
      std::ranges::sort(scores);
      results.push_back(MakeResult(name, scores));
    }
    const Ref<IResult> found = MergeNBestResults(results, *context);
    EXPECT_EQ(found->BorrowCtx(), context.get());
    auto& merged = *found->As<NBestResult>();
    const std::vector<NBestHypothesis> expected = MergeOneByOne(results);
    ASSERT_EQ(merged.GetNbrHypotheses(), expected.size());
    for (std::size_t i = 0; i != expected.size(); ++i) {
      EXPECT_EQ(merged.BorrowHypothesis(i), expected[i]);
    }
    // The merged result has room for exactly what went in, so one more is refused, even when all
    // three were empty.
    EXPECT_FALSE(merged.AddHypothesis({}));
    // How a single search ended says nothing of all.
    EXPECT_EQ(merged.GetTimeoutState(), NBestResult::TimeoutState::None);
  }
}

TEST(MergeNBestResultsTest, LeavesASingleResultAlone) {
  const auto context = NewRef<CtxDouble>();
  EXPECT_FALSE(MergeNBestResults({}, *context));
  const Ref<IResult> words = MakeResult("a", {3, 1});
  EXPECT_EQ(MergeNBestResults({&words, 1}, *context).get(), words.get());
  const Ref<IResult> both[] = {words, NewRef<FMSemResult>(Ref<ICtx>())};
  EXPECT_EQ(MergeNBestResults({&both[1], 1}, *context).get(), both[1].get());
  EXPECT_THROW((void)MergeNBestResults(both, *context), NotSupportedError);
}

}  // namespace
}  // namespace tessal

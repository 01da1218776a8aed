/*
 * Checks that a composite keeps its parts in step, and that results of parts are merged by score.
 * Scripted searches stand in for real decoders and log their calls under a short name; taking the
 * log also empties it, so each expectation sees just the calls since the last one.
 */
#include "tessal/search/fuzzy/composite_decoder.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "tessal/search/fuzzy/part_results.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/scripted_searches.h"

namespace tessal {
namespace {

// Opens the protected AddPart to the tests.
class Composite final : public CompositeDecoder {
 public:
  explicit Composite(Ref<ICtx> context) : CompositeDecoder(std::move(context)) {}
  using CompositeDecoder::AddPart;
};

class CompositeDecoderTest : public ::testing::Test {
 protected:
  void Add(const std::string& name, const testing::SearchScript& script) {
    // The script is filed under the address of the context, which has to happen before
    // CreateDecoder asks for it.
    const Ref<ICtx> context = NewRef<CtxDouble>();
    searches_.scripts[context.get()] = {name, script};
    DecoderSetup setup;
    setup.context = context;
    composite_.AddPart(searches_.CreateDecoder(setup), CTXKIND_FST);
  }

  testing::ScriptedSearches searches_;
  Composite composite_{NewRef<CtxDouble>()};
};

TEST_F(CompositeDecoderTest, GivesAllPartsTheSameFrames) {
  // Without parts the multiple stays at its first value 1, and a condition on all parts holds.
  EXPECT_EQ(composite_.GetNbrFramesPerStep(), 1u);
  EXPECT_TRUE(composite_.IsFinished());
  EXPECT_TRUE(composite_.AcceptsBatches());

  Add("a", {.finishesAt = 6});
  Add("b", {.framesPerStep = 2});
  EXPECT_EQ(composite_.GetNbrFramesPerStep(), 2u);
  EXPECT_FALSE(composite_.AcceptsBatches());
  Add("c", {.framesPerStep = 3});
  // The multiple of 1, 2 and 3.
  EXPECT_EQ(composite_.GetNbrFramesPerStep(), 6u);

  composite_.Start(0);
  // One step covers 6 frames: 6 calls of 1 frame, 3 of 2 and 2 of 3. With that, "a" reaches the
  // frame where it finishes.
  composite_.ProcessFrame();
  EXPECT_EQ(searches_.TakeLog(), "a.Start b.Start c.Start a.Frame*6 b.Frame*3 c.Frame*2");
  EXPECT_FALSE(composite_.IsFinished());
  // The step is still 6 frames long, but "a" is skipped.
  composite_.ProcessFrame();
  EXPECT_EQ(searches_.TakeLog(), "b.Frame*3 c.Frame*2") << "the first one has ended";

  composite_.Stop();
  EXPECT_TRUE(composite_.IsStopped());
  for (const CompositeDecoder::Part& part : composite_.parts()) {
    EXPECT_FALSE(part.decoder->IsStopped());
  }
  composite_.Finish();
  composite_.ReleaseSearchData();
  // Starting again clears the stop and reaches "a" as well, though it had finished.
  composite_.Start(0);
  EXPECT_FALSE(composite_.IsStopped());
  EXPECT_EQ(searches_.TakeLog(),
            "a.Finish b.Finish c.Finish a.Release b.Release c.Release a.Start b.Start c.Start");
}

Ref<NBestResult> ResultOf(std::initializer_list<std::pair<const char*, std::uint32_t>> sentences) {
  // Has room for exactly the sentences given, so that none is refused.
  const auto result = NewRef<NBestResult>(sentences.size(), Ref<ICtx>());
  for (const auto& [text, score] : sentences) {
    NBestHypothesis hypothesis;
    hypothesis.score = score;
    hypothesis.items.emplace_back().text = text;
    EXPECT_TRUE(result->AddHypothesis(std::move(hypothesis)));
  }
  return result;
}

TEST(PartResultsTest, AreMergedByTheirScores) {
  const auto context = NewRef<CtxDouble>();
  const auto merge = [&](std::initializer_list<Ref<IResult>> results) {
    return MergeNBestResults(std::vector<Ref<IResult>>(results), *context);
  };
  EXPECT_EQ(merge({}), nullptr);
  const Ref<NBestResult> first = ResultOf({{"a", 10}, {"b", 30}, {"c", 30}});
  // A single result is handed back itself, not as a copy.
  EXPECT_EQ(merge({first}).get(), first.get());

  // By rising score this gives a and d at 10, e at 20, b and c at 30, f at 40. On a tie the
  // earlier result goes first, sentences of one result keep their order, and the empty result adds
  // nothing.
  const Ref<IResult> merged =
      merge({first, ResultOf({}), ResultOf({{"d", 10}, {"e", 20}, {"f", 40}})});
  const auto& words = dynamic_cast<const NBestResult&>(*merged);
  std::string text;
  for (std::size_t i = 0; i < words.GetNbrHypotheses(); ++i) text += *words.FetchHypothesisText(i);
  EXPECT_EQ(text, "adebcf");
}

}  // namespace
}  // namespace tessal

#include "tessal/result/n_best_result.h"

#include <gtest/gtest.h>

#include "tessal/platform/error.h"
#include "tessal/result/tag_result.h"
#include "tessal/result/time_mapper.h"
#include "tessal/testing/ctx_double.h"

namespace tessal {
namespace {

NBestItem Word(std::optional<std::string> text, CtxUserId id = {}) {
  NBestItem item;
  item.text = std::move(text);
  item.userId = id;
  return item;
}

NBestItem Marker(std::optional<std::string> name, CtxUserId id = {}) {
  NBestItem item = Word(std::move(name), id);
  item.kind = ItemKind::Tag;
  return item;
}

Ref<NBestResult> MakeResult(std::vector<NBestItem> items) {
  Ref<NBestResult> result = NewRef<NBestResult>(1u, nullptr);
  NBestHypothesis hypothesis;
  hypothesis.items = std::move(items);
  EXPECT_TRUE(result->AddHypothesis(std::move(hypothesis)));
  return result;
}

using Words = std::vector<std::string_view>;

TEST(NBestResultTest, TellsWordsAndTags) {
  const CtxUserId id{0, 7};
  // call <name> Ann <place> Bonn </place> </name> <name> now </name>
  const Ref<NBestResult> result =
      MakeResult({Word("call"), Marker("name"), Word("Ann", id), Marker("place", id), Word("Bonn"),
                  Marker("place", id), Word(""), Marker("name"), Marker("name"), Word("now"),
                  Marker("name"), Word(std::nullopt, {1, 2}), Marker("end"), Marker("end")});
  EXPECT_EQ(result->FetchHypothesisText(0), "call Ann Bonn now");
  EXPECT_EQ(result->FetchHypothesisSubText(0, 1, 4), "Ann Bonn");
  EXPECT_EQ(result->FetchHypothesisSubText(0, 4, 99), "Bonn now");
  EXPECT_EQ(result->FetchHypothesisSubText(0, 5, 8), std::nullopt);
  EXPECT_EQ(result->GetNbrWords(0), 6u);
  EXPECT_EQ(result->GetWords(0), (Words{"call", "Ann", "Bonn", "now"}));
  EXPECT_EQ(result->GetWordUserIds(0), (std::vector<CtxUserId>{id, {1, 2}}));

  using Tag = NBestResult::Tag;
  EXPECT_EQ(result->GetTags(0),
            (std::vector<Tag>{{"name", {}}, {"place", id}, {"name", {}}, {"end", {}}}));
  EXPECT_EQ(result->FindTagWords(0, {"name", {}}), (Words{"Ann", "Bonn"}));
  EXPECT_EQ(result->FindTagUserIds(0, {"name", {}}), std::vector<CtxUserId>{id});
  EXPECT_EQ(result->FetchTagText(0, {"name", {}}), (Words{"Ann", "Bonn", "now"}));
  EXPECT_EQ(result->FindTagWords(0, {"place", id}), Words{"Bonn"});
  EXPECT_EQ(result->FindTagWords(0, {"place", {}}), Words{});
  EXPECT_EQ(result->FindTagWords(0, {"end", {}}), Words{});

  EXPECT_EQ(MakeResult({Marker("a"), Marker("a")})->FetchHypothesisText(0), std::nullopt);
  EXPECT_EQ(MakeResult({Marker("a"), Marker("a")})->GetTimesMs().endMs, 0u);
  EXPECT_THROW(result->GetWords(1), ArgError);
  EXPECT_FALSE(result->AddHypothesis({})) << "one more than it may have";
}

TEST(NBestResultTest, Verdicts) {
  using Result = NBestResult;
  const Ref<Result> empty = NewRef<Result>(0u, nullptr);
  EXPECT_EQ(empty->GetIsInGrammar(), Result::IsInGrammar::No);
  empty->UpdateIsSpeech(0);
  EXPECT_EQ(empty->GetIsSpeech(), Result::IsSpeech::Yes);

  const Ref<Result> result = NewRef<Result>(2u, nullptr);
  NBestHypothesis hypothesis;
  hypothesis.conf = 5000;
  hypothesis.score = 300;
  ASSERT_TRUE(result->AddHypothesis(hypothesis));
  EXPECT_EQ(result->GetIsInGrammar(), Result::IsInGrammar::Yes);
  result->UpdateIsSpeech(299);
  EXPECT_EQ(result->GetIsSpeech(), Result::IsSpeech::No);
  EXPECT_EQ(result->GetStatus(), Result::Status::NotSpeech);
  result->UpdateIsSpeech(300);
  EXPECT_EQ(result->GetIsSpeech(), Result::IsSpeech::Yes);
  EXPECT_EQ(result->GetStatus(), Result::Status::Normal);
  result->SetTimeoutState(Result::TimeoutState::Stopped);
  result->UpdateIsSpeech(300);
  EXPECT_EQ(result->GetStatus(), Result::Status::Stopped);
  EXPECT_EQ(result->GetIsInGrammar(), Result::IsInGrammar::Timeout);
  EXPECT_EQ(result->GetIsSpeech(), Result::IsSpeech::Yes);
  result->SetTimeoutState(Result::TimeoutState::NoSpeech);
  EXPECT_EQ(result->GetIsSpeech(), Result::IsSpeech::Timeout);
}

// Between the two thresholds of the context nobody is sure.
TEST(NBestResultTest, TheContextSaysWhatIsInItsGrammar) {
  using enum NBestResult::IsInGrammar;
  const Ref<CtxDouble> context = NewRef<CtxDouble>();
  context->Config().SetParam(ZR_CTX_PARAM_INGRAMMAR_THRESHOLD, 7000);
  context->Config().SetParam(ZR_CTX_PARAM_LOWCONF_THRESHOLD, 3000);
  for (const auto& [conf, verdict] : {std::pair{7000u, Yes}, std::pair{6999u, LowConfidence},
                                      std::pair{3001u, LowConfidence}, std::pair{3000u, No}}) {
    const Ref<NBestResult> result = NewRef<NBestResult>(1u, context);
    NBestHypothesis hypothesis;
    hypothesis.conf = conf;
    ASSERT_TRUE(result->AddHypothesis(hypothesis));
    EXPECT_EQ(result->GetIsInGrammar(), verdict) << conf;
  }
}

TEST(NBestResultTest, EmptyResultTellsHowTheSearchEnded) {
  using Status = NBestResult::Status;
  EXPECT_EQ(MakeEmptyNBestResult(nullptr, false, false)->GetStatus(), Status::Normal);
  EXPECT_EQ(MakeEmptyNBestResult(nullptr, true, false)->GetStatus(), Status::LimitExceeded);
  const Ref<NBestResult> stopped = MakeEmptyNBestResult(nullptr, true, true);
  EXPECT_EQ(stopped->GetStatus(), Status::Stopped);
  EXPECT_EQ(stopped->GetTimeoutState(), NBestResult::TimeoutState::Stopped);
}

TEST(NBestResultTest, TimesComeFromFrames) {
  ResultTimeMapper mapper;
  mapper.SetTiming({8000, 80});
  mapper.SetFrameOffset(90);
  mapper.AddFrameOffset(10);

  std::vector<NBestItem> items = {Marker("a"), Word("one"), Word("two"), Marker("a")};
  for (std::uint32_t i = 0; i < items.size(); ++i) {
    items[i].beginFrame = 10 * i;
    items[i].endFrame = 10 * i + 8;
  }
  items[3].endFrame = kNoFrame;
  items[3].endTimeMs = 77;
  NBestHypothesis hypothesis;
  hypothesis.beginFrame = 3;
  hypothesis.endFrame = 33;
  hypothesis.items = std::move(items);
  const Ref<NBestResult> result = NewRef<NBestResult>(1u, nullptr);
  ASSERT_TRUE(result->AddHypothesis(std::move(hypothesis)));
  result->SetFxFrames({5, 30});
  result->MapFrames(mapper);
  EXPECT_EQ(result->BorrowHypothesis(0).beginTimeMs, 1030u);
  EXPECT_EQ(result->BorrowHypothesis(0).endTimeMs, 1330u);
  EXPECT_EQ(result->GetTimesMs().beginMs, 1100u);
  EXPECT_EQ(result->GetTimesMs().endMs, 1280u);
  EXPECT_EQ(result->BorrowHypothesis(0).items[3].beginTimeMs, 1300u);
  EXPECT_EQ(result->BorrowHypothesis(0).items[3].endTimeMs, 77u);
  EXPECT_EQ(result->GetFxFrameIndices().beginOfSpeech, 105u);
  EXPECT_EQ(result->GetFxFrameIndices().endOfSpeech, 130u);
  EXPECT_EQ(result->GetFxEOSTimeMs(), 1300u);

  // Speech that goes on, and a sentence without words.
  const Ref<NBestResult> unended = NewRef<NBestResult>(1u, nullptr);
  NBestHypothesis wordless;
  wordless.beginFrame = 3;
  wordless.endFrame = 33;
  ASSERT_TRUE(unended->AddHypothesis(wordless));
  unended->SetFxFrames({5, kNoFrame});
  unended->MapFrames(mapper);
  EXPECT_EQ(unended->GetFxFrameIndices().beginOfSpeech, 105u);
  EXPECT_EQ(unended->GetFxFrameIndices().endOfSpeech, kNoFrame);
  EXPECT_EQ(unended->GetFxEOSTimeMs(), kNoFrame);
  EXPECT_EQ(unended->GetTimesMs().beginMs, 1030u);
  EXPECT_EQ(unended->GetTimesMs().endMs, 1330u);

  struct Clock final : EventLogger {
    void Log(std::string_view) override {}
    std::optional<std::uint32_t> GetTimeMs() const override { return now; }
    std::optional<std::uint32_t> now;
  } clock;
  result->ComputeLatencyMs(1000);
  EXPECT_EQ(result->GetLatencyMs(), 0u) << "no logger";
  result->SetLogger(&clock);
  const struct {
    std::optional<std::uint32_t> now;
    std::uint32_t start, latency;
  } kCases[] = {
      {2500, 1000, 200}, {2200, 1000, 0}, {900, 1000, 0}, {{}, 1000, 0}, {2500, kNoFrame, 0}};
  for (const auto& c : kCases) {
    clock.now = c.now;
    result->ComputeLatencyMs(c.start);
    EXPECT_EQ(result->GetLatencyMs(), c.latency) << c.start;
  }
}

TEST(NBestResultTest, CarriesFrameScoresAndOtherResults) {
  const Ref<NBestResult> result = MakeResult({});
  const std::uint32_t scores[] = {3, 4, 5};
  result->AddFrameScores(RESULT_FRAMESCORES_SILENCE, 2, scores);
  EXPECT_THROW(result->AddFrameScores(RESULT_FRAMESCORES_SILENCE, 2, scores), InternalError);
  ASSERT_NE(result->FindFrameScores(RESULT_FRAMESCORES_SILENCE), nullptr);
  EXPECT_EQ(result->FindFrameScores(RESULT_FRAMESCORES_SILENCE)->scores.size(), 3u);
  EXPECT_EQ(result->FindFrameScores(RESULT_FRAMESCORES_GARBAGE), nullptr);

  EXPECT_EQ(result->As<ITagResult>(), nullptr);
  const Ref<TagResult> tags = NewRef<TagResult>(1u, std::vector<std::uint32_t>{}, nullptr);
  result->AddCompanion(tags);
  IResult& any = *result;
  EXPECT_EQ(any.As<ITagResult>(), tags.get());
  EXPECT_EQ(any.As<NBestResult>(), result.get());
  EXPECT_TRUE(tags->AddHypothesis({{}}));
  EXPECT_FALSE(tags->AddHypothesis({{}}));
  EXPECT_THROW(tags->BorrowHypothesis(1), ArgError);
  EXPECT_THROW(tags->GetTimesMs(), NotSupportedError);
}

}  // namespace
}  // namespace tessal

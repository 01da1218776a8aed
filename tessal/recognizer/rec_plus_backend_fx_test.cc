#include "tessal/recognizer/rec_plus_backend_fx.h"

#include <gtest/gtest.h>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/platform/timing_events.h"
#include "tessal/recognizer/record_playback_tap.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/phrase_task.h"
#include "tessal/testing/result_recorder.h"
#include "tessal/testing/scripted_searches.h"

namespace tessal {
namespace {

// Knows how often a back end worked on a second run of frames.
class Logger final : public EventLogger {
 public:
  int nbrReplayed = 0;
  void Log(std::string_view) override {}
  void LogEvent(std::string_view publisher, EventId, EventId event,
                std::span<const std::uint64_t>) override {
    if (publisher == "BackendFeatureExtractor" && event == RECEVENT_RUNNING2_ENTER) ++nbrReplayed;
  }
};

class RecPlusBackendFXTest : public ::testing::Test {
 protected:
  // What is heard in the phrase, by a front end that leaves the rest of the features, or nothing,
  // to the back end.
  std::string Hear(ParamValue stage, bool hasTwoPasses) {
    const Ref<AcMod> model = task_.MakeModel();
    const auto grammar = task_.MakeGrammar(model, hasTwoPasses);
    RecPlusBackendFX recognizer(searches_, task_.tables);
    recognizer.SetLogger(&logger_);
    recognizer.SetResultConsumer(results_);
    recognizer.AddCtx(grammar);
    task_.Listen(recognizer, stage, *model);
    EXPECT_EQ(recognizer.GetState(), RECSTATE_CTXLOADED);
    recognizer.RemoveCtx(*grammar);
    recognizer.ReleaseResultConsumer();
    return results_.Take();
  }

  testing::PhraseTask task_;
  SearchFactory searches_;
  testing::ResultRecorder results_;
  Logger logger_;
};

TEST_F(RecPlusBackendFXTest, HearsTheSameWithAndWithoutItsBackEnd) {
  const std::string expected = Hear(0, false);
  EXPECT_NE(expected.find("one"), std::string::npos) << expected;
  EXPECT_EQ(Hear(1, false), expected);
  EXPECT_EQ(logger_.nbrReplayed, 0);
}

// The back end has learnt the voice by then, so the second search gets better features.
TEST_F(RecPlusBackendFXTest, RepeatsTheFramesForTheSecondSearch) {
  const std::string first = Hear(0, true);
  EXPECT_EQ(logger_.nbrReplayed, 0);
  const std::string second = Hear(1, true);
  EXPECT_GT(logger_.nbrReplayed, 50);
  EXPECT_NE(second.find(":"), std::string::npos) << second;
  EXPECT_NE(second, first);
}

// Others, who hear the same audio, may have decided that it is over. The second search needs all
// frames nevertheless.
TEST_F(RecPlusBackendFXTest, EndsWhenItIsToldSoAmongRepeatedFrames) {
  const std::string expected = Hear(1, true);
  RecordedAudio features;
  authoring::ChainRecorder nobody;
  RecordPlaybackTap tap;
  tap.SetRecording(features);
  tap.SetConsumer(nobody);
  task_.Listen(tap, 1, *task_.MakeModel());
  tap.ReleaseConsumer();

  RecPlusBackendFX recognizer(searches_, task_.tables);
  recognizer.SetLogger(&logger_);
  recognizer.SetResultConsumer(results_);
  recognizer.AddCtx(task_.MakeGrammar(task_.MakeModel(), true));
  tap.SetConsumer(recognizer);
  tap.StartPlayback();
  logger_.nbrReplayed = 0;
  bool isTold = false, hasEnded = false;
  for (int i = 0; i < 5000 && !hasEnded; ++i) {
    hasEnded = tap.PlaybackStep().ended.has_value();
    if (!isTold && logger_.nbrReplayed == 20) {
      recognizer.Notify(Notice::Ended, 0);
      isTold = true;
    }
  }
  EXPECT_TRUE(isTold && hasEnded);
  EXPECT_EQ(results_.Take(), expected);
  if (!hasEnded) tap.StopPlayback();
  tap.ReleaseConsumer();
  recognizer.ReleaseResultConsumer();
}

// Whether or not anybody had said by then that it is over.
TEST_F(RecPlusBackendFXTest, KeepsNothingOfARepetitionThatWasStopped) {
  RecordedAudio features;
  authoring::ChainRecorder nobody;
  RecordPlaybackTap tap;
  tap.SetRecording(features);
  tap.SetConsumer(nobody);
  task_.Listen(tap, 1, *task_.MakeModel());
  tap.ReleaseConsumer();
  const auto hearAfter = [&](int nbrReplayed, bool isTold) {
    RecPlusBackendFX recognizer(searches_, task_.tables);
    recognizer.SetLogger(&logger_);
    recognizer.SetResultConsumer(results_);
    recognizer.AddCtx(task_.MakeGrammar(task_.MakeModel(), true));
    tap.SetConsumer(recognizer);
    tap.StartPlayback();
    logger_.nbrReplayed = 0;
    while (logger_.nbrReplayed < nbrReplayed) EXPECT_FALSE(tap.PlaybackStep().ended);
    if (isTold) recognizer.Notify(Notice::SourceTimeout, 0);
    tap.StopPlayback();
    results_.Take();
    tap.StartPlayback();
    while (!tap.PlaybackStep().ended) {
    }
    tap.ReleaseConsumer();
    recognizer.ReleaseResultConsumer();
    return results_.Take();
  };
  const std::string expected = hearAfter(1, false);
  EXPECT_NE(expected.find(":"), std::string::npos) << expected;
  for (const int nbrReplayed : {1, 20, 50}) {
    EXPECT_EQ(hearAfter(nbrReplayed, false), expected) << nbrReplayed;
    EXPECT_EQ(hearAfter(nbrReplayed, true), expected) << nbrReplayed;
  }
}

// A host has its answer in the middle of a call, and stops the chain. It may leave with an exception.
TEST_F(RecPlusBackendFXTest, EndsWhenItsHostLeaves) {
  struct Left {};
  std::string heard[2];
  for (const bool leaves : {false, true}) {
    const Ref<AcMod> model = task_.MakeModel();
    RecPlusBackendFX recognizer(searches_, task_.tables);
    recognizer.AddCtx(task_.MakeGrammar(model, false));
    recognizer.SetResultConsumer(results_);
    Fx frontEnd(task_.tables);
    frontEnd.SetFxConfig(model->BorrowFxNNSections());
    frontEnd.SetParam(kFxEndpointing, 1);
    frontEnd.SetParam(kFxFeatureStage, 1);
    frontEnd.SetConsumer(recognizer);
    frontEnd.Open();
    frontEnd.SetAudioType(task_.type);
    bool hasLeft = false;
    results_.onResult = [&] {
      frontEnd.Stop();
      if (leaves) throw Left();
    };
    frontEnd.Start();
    try {
      authoring::PushAll(frontEnd, task_.type, task_.samples);
    } catch (const Left&) {
      hasLeft = true;
    }
    EXPECT_EQ(hasLeft, leaves);
    results_.onResult = [] {};
    results_.Take();
    frontEnd.Start();
    authoring::PushAll(frontEnd, task_.type, task_.samples);
    heard[leaves] = results_.Take();
    frontEnd.Close();
    frontEnd.ReleaseConsumer();
    recognizer.ReleaseResultConsumer();
  }
  EXPECT_NE(heard[0].find(":"), std::string::npos) << heard[0];
  EXPECT_EQ(heard[1], heard[0]);
}

TEST(RecPlusBackendFXFrames, GoAroundTheBackEndOnceItsModelIsGone) {
  const testing::PhraseTask task;
  for (const bool isPluginFirst : {false, true}) {
    testing::ScriptedSearches searches;
    RecPlusBackendFX recognizer(searches, task.tables);
    const auto grammar = testing::PhraseTask::MakeGrammar(task.MakeModel(), false);
    const auto plugin = NewRef<CtxDouble>();
    searches.scripts[plugin.get()] = {"a", {.finishesAt = 1}};
    if (isPluginFirst) recognizer.AddCtx(plugin);
    recognizer.AddCtx(grammar);
    recognizer.Open();
    recognizer.SetAudioType(task.type);  // samples: that model needs a back end
    recognizer.RemoveCtx(*grammar);
    if (!isPluginFirst) recognizer.AddCtx(plugin);
    recognizer.Start();
    EXPECT_EQ(recognizer.GetState(), RECSTATE_RUNNING);
    recognizer.Stop();
    recognizer.Close();
    recognizer.Open();
    EXPECT_THROW(recognizer.Start(), InternalError) << "a new chain must say what it brings";
  }
}

TEST(RecPlusBackendFXFrames, StayWhatTheyWereWhenOthersAreRefused) {
  const testing::PhraseTask task;
  testing::ScriptedSearches searches;
  RecPlusBackendFX recognizer(searches, task.tables);
  recognizer.AddCtx(testing::PhraseTask::MakeGrammar(task.MakeModel(), false));
  recognizer.Open();
  recognizer.SetAudioType(task.type);
  AudioTypeRecord record = task.type.record();
  record.components[1] = {kDetectorInput, 1, 1, 0};  // nothing that a back end knows
  AudioType strange;
  strange.SetRecord(record);
  EXPECT_THROW(recognizer.SetAudioType(strange), InternalError);
  EXPECT_EQ(recognizer.BorrowFeatureBuffer()->itemSize(), task.type.GetFrameSizeBytes());
}

// Of an endless stream only the running utterance is kept, frame by frame as it came.
TEST(RecPlusBackendFXFrames, AreThoseOfTheUtterance) {
  testing::ScriptedSearches searches;
  const auto grammar = NewRef<CtxDouble>();
  searches.scripts[grammar.get()] = {"a", {.finishesAt = 150}};
  const authoring::FxConfigSpec specs[] = {{.rate = FxRate::Hz16000}};
  RecPlusBackendFX recognizer(searches, fst::MakeBufferReader(authoring::BuildFxConfig(specs)));
  recognizer.KeepInputFrames();
  recognizer.Config().SetParam(REC_PARAM_AUTORESTART, 1);
  recognizer.AddCtx(grammar);
  recognizer.Open();
  AudioType type;
  type.SetPCM16(8000, 10);
  recognizer.SetAudioType(type);
  recognizer.Start();
  recognizer.SetFrameOffset(0xFFFFFFFF / 10 - 500);  // after 49 days, times begin anew
  std::vector<std::byte> frame(160);
  for (std::uint32_t i = 0; i < 1000; ++i) {
    frame[0] = static_cast<std::byte>(i);
    PushResult answer = recognizer.PushData(frame);
    while (answer.more) {
      EXPECT_EQ(answer.event.bits & kEventAutoRestarted, 0u);
      answer = recognizer.PushData({});
    }
    const FrameArray& frames = *recognizer.BorrowFeatureBuffer();
    const std::uint32_t first = (i + 1) / 150 * 150;
    ASSERT_EQ(frames.size(), i + 1 - first);
    if (frames.size() != 0) {
      ASSERT_EQ(frames.ItemN(0)[0], static_cast<std::byte>(first));
    }
  }
  recognizer.Notify(Notice::Withdrawn, 0);
  EXPECT_EQ(recognizer.BorrowFeatureBuffer()->size(), 0u);
  recognizer.PushData(frame);
  EXPECT_EQ(recognizer.BorrowFeatureBuffer()->size(), 1u);
}

}  // namespace
}  // namespace tessal

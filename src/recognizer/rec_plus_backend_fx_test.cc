/*
 * Checks that the recogniser hears the same whether its back end finishes the features or gets
 * them finished, that it goes through the frames again for a second search, and that it keeps no
 * input frames of an utterance that is over. The fixture fits the model to its sound: the
 * constructor runs the sound through the front end once and takes the means from the recorded
 * features. Hear then loads a model and builds a grammar and a recogniser for each run, while
 * results_ and logger_ are shared by the runs of a test.
 */
#include "recognizer/rec_plus_backend_fx.h"

#include <gtest/gtest.h>

#include <random>

#include "audio/frontend/fx.h"
#include "audio/timing_events.h"
#include "context/fst_context.h"
#include "fst/stored_reader.h"
#include "search/search_factory.h"
#include "testing/chain_recorder.h"
#include "testing/ctx_double.h"
#include "testing/fx_config_builder.h"
#include "testing/grammar_builder.h"
#include "testing/model_builder.h"
#include "testing/result_recorder.h"
#include "testing/scripted_searches.h"
#include "testing/test_sound.h"

namespace tessal {
namespace {

constexpr std::uint16_t kDims = 24;

// Knows how often a back end worked on a second run of frames.
class Logger final : public EventLogger {
 public:
  int nbrReplayed = 0;
  void Log(std::string_view) override {}
  void LogEvent(std::string_view publisher, EventId event,
                std::span<const std::uint64_t>) override {
    if (publisher == "BackendFeatureExtractor" && event == kEventPass2Begins) ++nbrReplayed;
  }
};

class RecPlusBackendFXTest : public ::testing::Test {
 protected:
  RecPlusBackendFXTest() : tables_(fst::MakeBufferReader(testing::BuildFxConfig(kSpecs))) {
    // The fixed seed gives the same weights in each run of the test.
    std::mt19937 random(1);
    spec_.phones = {"a", "e", "k", "l", "n", "o", "s", "t", "#"};
    mixtures_.FillIn(spec_);
    spec_.frontEnd.frameShift = 192;
    spec_.frontEnd.lda.emplace();
    spec_.frontEnd.lda->nbrOutputs = kDims;
    spec_.frontEnd.lda->firstShift = 8;
    for (int i = 0; i < kDims * 103; ++i) {
      spec_.frontEnd.lda->weights.push_back(static_cast<std::int16_t>(random() % 121 - 60));
    }
    // 12 ms at 16000 Hz are 192 samples, the frame shift set above.
    type_.SetPCM16(16000, 12);
    testing::TestSound sound(16000, 2);
    sound.Pause(500);
    sound.Phrase(17);
    sound.Pause(300);
    samples_.assign(sound.samples().begin(), sound.samples().end());
    // Each phone sounds like another frame of the phrase.
    testing::ChainRecorder features;
    // The temporary model lives until this statement ends, so it outlasts the front end inside
    // Listen that borrows its sections.
    Listen(features, 0, *testing::LoadModel(spec_));
    for (std::size_t i = 0; i < mixtures_.means.size(); ++i) {
      // Each mean takes the frame 7 after that of the mean before, starting at frame 20 and
      // wrapping at the end: i = 50 is dimension 2 of mean 2, from frame 34. There must be at
      // least one frame, or the remainder would divide by zero.
      const auto& frame = features.frames[(i / kDims * 7 + 20) % features.frames.size()];
      mixtures_.means[i] = std::to_integer<std::uint8_t>(frame[i % kDims]);
    }
  }

  void Listen(AudioConsumer& consumer, ParamValue stage, AcMod& model) {
    Fx fx(tables_);
    fx.SetFxConfig(model.BorrowFxNNSections());
    fx.SetParam(kFxEndpointing, 1);
    fx.SetParam(kFxFeatureStage, stage);
    fx.SetConsumer(consumer);
    fx.Open();
    fx.SetAudioType(type_);
    fx.Start();
    testing::PushAll(fx, type_, samples_);
    fx.Close();
    fx.ReleaseConsumer();
  }

  // What is heard in the sound, by a front end that leaves the rest of the features, or nothing, to
  // the back end. The model is fresh: it learns.
  std::string Hear(ParamValue stage, bool hasTwoPasses) {
    const Ref<AcMod> model = testing::LoadModel(spec_);
    const auto grammar = testing::MakeGrammar(model, {.words = {{"one", {"on"}}, {"cat", {"kat"}}},
                                                      .phrases = {"one cat", "cat one", "one"}});
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, hasTwoPasses ? 0 : 1);
    RecPlusBackendFX recognizer(searches_, tables_);
    recognizer.SetLogger(&logger_);
    recognizer.SetResultConsumer(results_);
    recognizer.AddCtx(grammar);
    Listen(recognizer, stage, *model);
    EXPECT_EQ(recognizer.GetState(), RECSTATE_CTXLOADED);
    recognizer.RemoveCtx(*grammar);
    recognizer.ReleaseResultConsumer();
    return results_.Take();
  }

  static inline const testing::FxConfigSpec kSpecs[] = {{.rate = FxRate::Hz16000}};
  Ref<RandomReader> tables_;
  testing::RandomMixtures mixtures_{1, 9, 2, kDims};
  testing::ModelSpec spec_;
  AudioType type_;
  std::vector<std::int16_t> samples_;
  SearchFactory searches_;
  testing::ResultRecorder results_;
  Logger logger_;
};

TEST_F(RecPlusBackendFXTest, HearsTheSameWithAndWithoutItsBackEnd) {
  const std::string expected = Hear(0, false);
  // Without this, two runs that hear nothing would also count as equal.
  EXPECT_NE(expected.find("one["), std::string::npos) << expected;
  EXPECT_EQ(Hear(1, false), expected);
  EXPECT_EQ(logger_.nbrReplayed, 0);
}

// The back end has learnt the voice by then, so the second search gets better features.
TEST_F(RecPlusBackendFXTest, RepeatsTheFramesForTheSecondSearch) {
  const std::string first = Hear(0, true);
  EXPECT_EQ(logger_.nbrReplayed, 0);
  const std::string second = Hear(1, true);
  // The count is not reset between runs. It was still 0 after the first one, so all of it comes
  // from the run at stage 1; both runs search twice and differ in the stage alone.
  EXPECT_GT(logger_.nbrReplayed, 50);
  EXPECT_NE(second.find(":"), std::string::npos) << second;
  EXPECT_NE(second, first);
}

// Of an endless stream only the running utterance is kept, frame by frame as it came.
TEST(RecPlusBackendFXFrames, AreThoseOfTheUtterance) {
  testing::ScriptedSearches searches;
  const auto grammar = MakeRef<CtxDouble>(std::pmr::new_delete_resource());
  searches.scripts[grammar.get()] = {"a", {.finishesAt = 150}};
  const testing::FxConfigSpec specs[] = {{.rate = FxRate::Hz16000}};
  RecPlusBackendFX recognizer(searches, fst::MakeBufferReader(testing::BuildFxConfig(specs)));
  recognizer.KeepInputFrames();
  recognizer.Config().SetParam(REC_PARAM_AUTORESTART, 1);
  recognizer.AddCtx(grammar);
  recognizer.Open();
  AudioType type;
  type.SetPCM16(8000, 10);
  recognizer.SetAudioType(type);
  recognizer.Start();
  // The offset must not show in the kept frames: below, their number and first item are expected
  // as if counting began at 0.
  recognizer.SetFrameOffset(1000);
  std::vector<std::byte> frame(160);
  for (std::uint32_t i = 0; i < 1000; ++i) {
    frame[0] = static_cast<std::byte>(i);
    PushResult answer = recognizer.PushData(frame);
    // One push can have several answers. Empty pushes fetch the rest without adding a frame, and
    // no answer with more to follow may report the restart.
    while (answer.more) {
      EXPECT_EQ(answer.event.bits & kEventAutoRestarted, 0u);
      answer = recognizer.PushData({});
    }
    const FrameArray& frames = *recognizer.BorrowFeatureBuffer();
    // The number of the first frame of the running utterance. After i = 148 there are 149 frames
    // from 0 on; i = 149 completes the utterance and leaves none; i = 150 is alone, with 150 in
    // its first byte. Both sides of the byte comparison are cut to 8 bits, so 300 appears as 44.
    const std::uint32_t first = (i + 1) / 150 * 150;
    ASSERT_EQ(frames.size(), i + 1 - first);
    if (frames.size() != 0) {
      ASSERT_EQ(frames.ItemN(0)[0], static_cast<std::byte>(first));
    }
  }
}

}  // namespace
}  // namespace tessal

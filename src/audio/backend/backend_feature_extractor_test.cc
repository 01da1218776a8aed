#include "audio/backend/backend_feature_extractor.h"

#include <gtest/gtest.h>

#include <random>

#include "audio/frontend/fx.h"
#include "fst/stored_reader.h"
#include "platform/error.h"
#include "testing/chain_recorder.h"
#include "testing/fx_config_builder.h"
#include "testing/model_builder.h"
#include "testing/test_sound.h"

namespace tessal {
namespace {

using testing::ChainRecorder;

Ref<AcMod> MakeModel() {
  std::mt19937 random(1);
  testing::ModelSpec spec;
  spec.featureDim = 12;
  spec.frontEnd.frameShift = 192;
  spec.frontEnd.lda.emplace();
  spec.frontEnd.lda->nbrOutputs = 12;
  spec.frontEnd.lda->firstShift = 8;
  for (int i = 0; i < 12 * 103; ++i) {
    spec.frontEnd.lda->weights.push_back(static_cast<std::int16_t>(random() % 121 - 60));
  }
  return testing::LoadModel(spec);
}

class BackendFeatureExtractorTest : public ::testing::Test {
 protected:
  BackendFeatureExtractorTest()
      : tables_(fst::MakeBufferReader(testing::BuildFxConfig(kSpecs))), model_(MakeModel()) {
    type_.SetPCM16(16000, 12);
    testing::TestSound sound(16000, 2);
    sound.Pause(500);
    sound.Phrase(17);
    sound.Pause(300);
    samples_.assign(sound.samples().begin(), sound.samples().end());
  }

  // Makes features of the sound with a front end that leaves the rest to `consumer`, if told so.
  void Listen(AudioConsumer& consumer, ParamValue stage) {
    Fx fx(tables_);
    fx.SetFxConfig(model_->BorrowFxNNSections());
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

  static inline const testing::FxConfigSpec kSpecs[] = {{.rate = FxRate::Hz16000}};
  Ref<RandomReader> tables_;
  Ref<AcMod> model_;
  AudioType type_;
  std::vector<std::int16_t> samples_;
};

// Wherever the way from samples to features is cut: the consumer gets the same frames, and hears
// the same at the same places.
TEST_F(BackendFeatureExtractorTest, FinishesWhatTheFrontEndLeaves) {
  ChainRecorder expected;
  Listen(expected, 0);
  ASSERT_GT(expected.frames.size(), 50u);

  BackendFeatureExtractor backEnd(tables_);
  ChainRecorder consumer;
  backEnd.AttachAcMod(model_);
  backEnd.SetConsumer(consumer);
  Listen(backEnd, 1);
  EXPECT_EQ(consumer.frames, expected.frames);
  EXPECT_EQ(consumer.log, expected.log);
  EXPECT_EQ(backEnd.GetState(), 5u);

  // What was learnt of the speaker is in the model, for the next user too.
  EXPECT_FALSE(model_->FetchFrontEndState().data.empty());
  backEnd.ReleaseConsumer();
  backEnd.DetachAcMod();
  EXPECT_EQ(backEnd.GetState(), 0u);
}

TEST_F(BackendFeatureExtractorTest, SaysAtTheStartWhatItCannotDo) {
  BackendFeatureExtractor backEnd(tables_);
  ChainRecorder consumer;
  backEnd.SetConsumer(consumer);
  backEnd.Open();
  EXPECT_THROW(backEnd.Start(), StateError);
  backEnd.AttachAcMod(model_);
  EXPECT_THROW(backEnd.Start(), InternalError);
  const auto problem = [&](std::uint32_t hz, std::uint32_t ms, std::uint16_t kind) -> std::string {
    AudioTypeRecord record = AudioType().record();
    record.samplingFrequency = hz;
    record.frameShift = hz / 1000 * ms;
    record.components[0] = {kind, 1, 102, 0};
    AudioType type;
    type.SetRecord(record);
    backEnd.SetAudioType(type);
    try {
      backEnd.Start();
      backEnd.Stop();
      return "";
    } catch (const InconsistentError& error) {
      return error.what();
    }
  };
  EXPECT_EQ(problem(16000, 12, 3), "");
  EXPECT_EQ(problem(8000, 12, 3),
            "The input sampling frequency does not match the acoustic model sampling frequency.");
  EXPECT_EQ(problem(16000, 10, 3),
            "The input frame shift does not match the acoustic model frame shift.");
  EXPECT_EQ(problem(16000, 12, 1), "The input features cannot be used with this block.");
  EXPECT_EQ(consumer.type.HasFormat(), false);
  EXPECT_EQ(problem(16000, 12, 3), "");
  EXPECT_EQ(consumer.type.GetFrameSizeBytes(), 12u);
  EXPECT_THROW(problem(16000, 12, 17), InternalError);
}

}  // namespace
}  // namespace tessal

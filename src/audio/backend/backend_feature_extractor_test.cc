#include "tessal/audio/backend/backend_feature_extractor.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "tessal/audio/frontend/fx.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"
#include "tessal/testing/test_sound.h"

namespace tessal {
namespace {

using authoring::ChainRecorder;

Ref<AcMod> MakeModel() {
  std::mt19937 random(testing::Seed(1));
  authoring::ModelSpec spec;
  spec.featureDim = 12;
  spec.frontEnd.frameShift = 192;
  spec.frontEnd.lda.emplace();
  spec.frontEnd.lda->nbrOutputs = 12;
  spec.frontEnd.lda->firstShift = 8;
  for (int i = 0; i < 12 * 103; ++i) {
    spec.frontEnd.lda->weights.push_back(static_cast<std::int16_t>(random() % 121 - 60));
  }
  return authoring::LoadModel(spec);
}

class BackendFeatureExtractorTest : public ::testing::Test {
 protected:
  BackendFeatureExtractorTest()
      : tables_(fst::MakeBufferReader(authoring::BuildFxConfig(kSpecs))), model_(MakeModel()) {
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
    authoring::PushAll(fx, type_, samples_);
    fx.Close();
    fx.ReleaseConsumer();
  }

  static inline const authoring::FxConfigSpec kSpecs[] = {{.rate = FxRate::Hz16000}};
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

// By the ids of its refusals hosts know which call came at the wrong time.
TEST_F(BackendFeatureExtractorTest, RefusesCallsAtTheWrongTime) {
  BackendFeatureExtractor backEnd(tables_);
  ChainRecorder consumer;
  using Call = std::pair<std::uint32_t, std::function<void()>>;
  const auto expectRefusals = [](const std::vector<Call>& calls) {
    for (const auto& [id, call] : calls) {
      try {
        call();
        ADD_FAILURE() << std::hex << id;
      } catch (const InternalError& error) {
        EXPECT_EQ(error.code(), id) << error.what();
      }
    }
  };
  const Call close{0x7de6505e, [&] { backEnd.Close(); }};
  const Call release{0x7de6505f, [&] { backEnd.ReleaseConsumer(); }};
  const Call start{0x7de65064, [&] { backEnd.Start(); }};
  const Call detach{0x7de65069, [&] { backEnd.DetachAcMod(); }};
  expectRefusals({close,
                  release,
                  start,
                  detach,
                  {0x7de65057, [&] { backEnd.PushData({}); }},
                  {0x7de65062, [&] { backEnd.SetFrameOffset(0); }},
                  {0x7de65066, [&] { backEnd.PollRestart(); }},
                  {0x7de65067, [&] { backEnd.Notify(Notice::Ended, 0); }},
                  {0x949a7ae0, [&] { backEnd.ReportEvent(Observation::SpeechConfirmed, 0, 0); }},
                  {0x8ddc2705, [&] { backEnd.PassParam(kFxContinuous, 0); }}});
  backEnd.SetConsumer(consumer);
  backEnd.Open();
  backEnd.AttachAcMod(model_);
  AudioTypeRecord record = type_.record();
  record.components[0] = {kNormalisedFeatures, 1, 102, 0};
  AudioType features;
  features.SetRecord(record);
  backEnd.SetAudioType(features);
  backEnd.Start();
  expectRefusals({close,
                  release,
                  start,
                  detach,
                  {0x7de6505a, [&] { backEnd.AttachAcMod(model_); }},
                  {0x7de6505d, [&] { backEnd.Open(); }},
                  {0x7de65060, [&] { backEnd.SetAudioType(type_); }},
                  {0x7de65061, [&] { backEnd.SetConsumer(consumer); }},
                  {0x7de6506a, [&] { backEnd.PushData(std::vector<std::byte>(2)); }}});
  backEnd.Stop();
  backEnd.Close();
  backEnd.ReleaseConsumer();
}

TEST_F(BackendFeatureExtractorTest, SaysAtTheStartWhatItCannotDo) {
  BackendFeatureExtractor backEnd(tables_);
  ChainRecorder consumer;
  backEnd.SetConsumer(consumer);
  backEnd.Open();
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
      if ((backEnd.GetState() & 4) == 0) return "";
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
  // What is refused at once changes nothing.
  EXPECT_THROW(problem(16000, 12, 17), InternalError);
  EXPECT_EQ(consumer.type.GetFrameSizeBytes(), 12u);
  backEnd.Start();
  backEnd.Stop();
  backEnd.DetachAcMod();
  EXPECT_EQ(problem(16000, 12, 17), "");
  EXPECT_THROW(backEnd.AttachAcMod(model_), InternalError);
  EXPECT_EQ(backEnd.GetState(), 3u) << "it has a model";
}

// Models ask for features in many ways, and hosts may want the front end to do more or less of the
// work. Either somebody says why it can't be done, or frames come out, and the model takes them.
class AnyModelTest : public BackendFeatureExtractorTest {
 protected:
  struct Kind {
    std::uint32_t features;
    bool hasLda, hasFmmi, hasNetwork;
    std::uint32_t extra;
  };

  // Null: models can't be like that.
  Ref<AcMod> Make(const Kind& kind) {
    constexpr std::uint16_t kOutputs = 12;
    authoring::ModelSpec spec;
    authoring::FrontEndSpec& frontEnd = spec.frontEnd;
    frontEnd.frameShift = 192;
    frontEnd.featureKinds = kind.features;
    frontEnd.extraOutput = kind.extra;
    std::uint16_t size = 102;
    NNLayer layer;
    if (kind.hasNetwork) {
      size = 20;
      const std::uint32_t values = kind.extra == 2 ? 41 : 39;  // of a frame
      layer.inputs = 5 * values;
      layer.outputs = size;
      layer.shift = 8;
      weights_.assign(5 * values * std::size_t{size}, 1);
      biases_.assign(size, 20000);
      layer.weights = weights_;
      layer.biases = biases_;
      authoring::FrontEndNetworkSpec& network = frontEnd.network.emplace();
      network.valuesPerFrame = values;
      network.leftContext = network.rightContext = 2;
      network.nbrOutputs = size;
      network.format = kind.extra == 2 ? 2 : 0;
      network.info.batchSize = 3;
      network.info.outputType = NNType::U8;
      network.layers = {layer};
    }
    if (kind.hasLda) {
      frontEnd.lda.emplace();
      frontEnd.lda->nbrOutputs = kOutputs;
      frontEnd.lda->firstShift = 8;
      frontEnd.lda->weights.assign(kOutputs * (size + 1u), 10);
      size = kOutputs;
    }
    if (kind.hasFmmi) {
      authoring::FmmiSpec& fmmi = frontEnd.fmmi.emplace();
      fmmi.valuesPerFrame = size;
      fmmi.nbrGaussians = 1;
      fmmi.means.assign(size, 100);
      fmmi.precisions.assign(size, 1);
      fmmi.scales.assign(size, 1);
      fmmi.constants = {0};
      fmmi.levels.assign(2u * size, 0);
      fmmi.elements.assign(size * (size + 1u), 0);
      fmmi.timeWeights.assign(17u * size, 0);
    }
    spec.featureDim = size;
    try {
      return authoring::LoadModel(spec);
    } catch (const DataError&) {
      return nullptr;
    }
  }

  // As a recogniser asks at its start.
  static bool IsTakenBy(AcMod& model, const AudioType& type) {
    try {
      return type.CheckAgainstAcMod(model.BorrowFxNNSections().BorrowDescriptor()) == nullptr;
    } catch (const InternalError&) {
      return false;  // nobody can make these features
    }
  }

  std::vector<std::int16_t> weights_;
  std::vector<std::int32_t> biases_;
};

// Such features are as if they weren't there, whether cepstra stand beside them or not.
TEST_F(AnyModelTest, DoesNotTakeWhatAMatrixOfAnotherModelMade) {
  static constexpr AudioComponent kCepstrumPart{kCepstrum, 2, 34, 0};
  // What the model gets from frames of these features; nothing when they can't be used.
  const auto hear = [this](const Ref<AcMod>& model, const std::vector<AudioComponent>& components) {
    BackendFeatureExtractor backEnd(tables_);
    ChainRecorder consumer;
    backEnd.SetConsumer(consumer);
    backEnd.Open();
    backEnd.AttachAcMod(model);
    AudioTypeRecord record = type_.record();
    record.ldaIdentity = 54;
    std::ranges::copy(components, record.components);
    AudioType type;
    type.SetRecord(record);
    backEnd.SetAudioType(type);
    try {
      backEnd.Start();
    } catch (const InconsistentError&) {
      return consumer.frames;
    }
    std::mt19937 random(testing::Seed(1));
    for (int i = 0; i < 40; ++i) {
      std::vector<std::byte> frame(type.GetFrameSizeBytes(), std::byte{77});
      for (std::size_t k = 0; k < kCepstrumPart.Bytes(); k += 2) {
        StoreLe(&frame[frame.size() - kCepstrumPart.Bytes() + k],
                static_cast<std::int16_t>(random() % 2000));
      }
      PushResult answer = backEnd.PushData(frame);
      while (answer.more && !answer.ended) answer = backEnd.PushData({});
    }
    backEnd.Stop();
    return consumer.frames;
  };
  for (const std::uint32_t features : {1u, 2u}) {
    const auto kind = static_cast<std::uint16_t>(
        features == kPlainFeatures ? kTransformedFeatures : kRangedTransformedFeatures);
    const Ref<AcMod> plain = Make({features, false, false, false, 0});
    ASSERT_TRUE(plain);
    EXPECT_TRUE(hear(plain, {{kind, 1, 102, 0}}).empty());
    EXPECT_TRUE(hear(plain, {{kind, 1, 102, 0}, kCepstrumPart}).empty());
    const auto transforming = [&] { return Make({features, true, false, false, 0}); };
    const auto expected = hear(transforming(), {kCepstrumPart});
    EXPECT_GT(expected.size(), 30u);
    for (const std::uint16_t size : {12, 30}) {
      EXPECT_EQ(hear(transforming(), {{kind, 1, size, 0}, kCepstrumPart}), expected) << size;
    }
  }
}

TEST_F(AnyModelTest, GetsItsFeaturesOrAReason) {
  testing::TestSound sound(16000, 1);
  sound.Vowel(720, 120);
  int nbrServed = 0, nbrRefused = 0;
  for (int i = 0; i < 3 * 8 * 3; ++i) {
    const Kind kind{1u << i % 3, (i / 3 & 1) != 0, (i / 6 & 1) != 0, (i / 12 & 1) != 0,
                    static_cast<std::uint32_t>(i / 24)};
    for (int k = 0; k < 6; ++k) {
      const auto stage = static_cast<ParamValue>(k % 3);
      const ParamValue bandClass = k < 3 ? 1 : 6;
      SCOPED_TRACE(::testing::Message()
                   << "features " << kind.features << ", LDA " << kind.hasLda << ", FMMI "
                   << kind.hasFmmi << ", network " << kind.hasNetwork << ", extra " << kind.extra
                   << ", stage " << stage << ", bands " << bandClass);
      const Ref<AcMod> model = Make(kind);
      if (!model) continue;
      BackendFeatureExtractor backEnd(tables_);
      try {
        backEnd.AttachAcMod(model);
      } catch (const InternalError&) {
        continue;  // a kind of features that doesn't go with the rest
      }
      ChainRecorder consumer;
      Fx fx(tables_);
      backEnd.SetConsumer(consumer);
      fx.SetConsumer(backEnd);
      fx.Open();
      fx.SetAudioType(type_);
      bool isServed = false;
      try {
        fx.SetParam(kFxFeatureStage, stage);
        fx.SetParam(kFxBandClass, bandClass);
        fx.SetFxConfig(model->BorrowFxNNSections());
        fx.Start();
        isServed = true;
      } catch (const InternalError& error) {
        ADD_FAILURE() << std::hex << error.code();
      } catch (const Error&) {
      }
      if (isServed && IsTakenBy(*model, consumer.type)) {
        ++nbrServed;
        authoring::PushAll(fx, type_, sound.samples());
        EXPECT_EQ(consumer.frames.size(), 60u);
        for (const auto& frame : consumer.frames) {
          ASSERT_EQ(frame.size(), consumer.type.GetFrameSizeBytes());
        }
      } else {
        ++nbrRefused;
        if (isServed) fx.Stop();
      }
      fx.Close();
      fx.ReleaseConsumer();
      backEnd.DetachAcMod();
      backEnd.ReleaseConsumer();
    }
  }
  EXPECT_GT(nbrServed, 100);
}

}  // namespace
}  // namespace tessal

#include "tessal/audio/backend/backend_feature_extractor.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <random>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/audio/frontend/fx.h"
#include "tessal/audio/frontend/output_features.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/testing/call_writer.h"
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

  // What a front end leaves to the back end.
  struct Input {
    AudioType type;
    std::vector<std::vector<std::byte>> frames;
  };
  Input MakeInput() {
    Input input;
    ChainRecorder consumer;
    consumer.onCall = [&] { input.type = consumer.type; };
    Listen(consumer, 1);
    input.frames = consumer.frames;
    return input;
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

// Each letter of `calls` is a call, and each utterance is as if there had been no other before.
TEST_F(BackendFeatureExtractorTest, TellsEverythingBehindTheLastFrame) {
  struct Row {
    const char* name;
    std::string_view calls;
    // +: the back end wants another call; poll: whether the frames should come again.
    const char* expected;
    std::vector<PushResult> answers = {};  // of the consumer; then it has nothing to say
  };
  constexpr PushResult kMore{.more = true}, kFound{.event = {kEventUtteranceEnd, 0, nullptr}},
      kEnded{.ended = EndCode::EndOfSpeech};
  const Row rows[] = {
      {"frames come late", "oFFFFFFFFe------",
       "Start Offset1000 - - - F F F F F F+ F+ F Notice3/7+ -+ -+ -+"},
      {"none behind the end of speech", "oFFFFFFFFs------",
       "Start Offset1000 - - - F F F F F F Notice0/1006+ -+ -+ -+ -+ -+"},
      {"nothing said", "e--", "Start - Notice3/7+ -+"},
      {"stopped before its end was told", "FFFFFFFFex", "Start - - - F F F F F Stop"},
      {"stopped while its consumer was busy", "FFFFx", "Start - - - F+ Stop", {{}, {}, {}, kMore}},
      {"withdrawn", "oFFFFewoFFFFFFFFe------",
       "Start Offset1000 - - - F Notice2/8 Offset1000 - - - F F F F F F+ F+ F Notice3/7+ -+ -+ -+"},
      {"notices that mean nothing here", "FFtcrn", "Start - - Notice1/9 Notice7/0 Notice13/0"},
      {"a busy consumer",
       "FFFFF---FFe-----",
       "Start - - - F F+ -+ - - F F F+ F+ F Notice3/7+ -+ -+",
       {{}, {}, {}, {}, kMore, kMore, {}}},
      {"one that has found the end",
       "FFFFFF---",
       "Start - - - F F F+ -+ -",
       {{}, {}, {}, {}, {}, kFound, kMore, kEnded}},
  };
  BackendFeatureExtractor backEnd(tables_);
  testing::CallWriter consumer;
  backEnd.SetConsumer(consumer);
  backEnd.Open();
  backEnd.AttachAcMod(model_);
  AudioTypeRecord record = type_.record();
  record.components[0] = {kCepstrum, 2, 34, 0};
  AudioType type;
  type.SetRecord(record);
  backEnd.SetAudioType(type);
  const std::vector<std::byte> frame(type.GetFrameSizeBytes(), std::byte{1});
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    consumer.TakeLog();
    consumer.answer = [&, next = std::size_t{0}](auto) mutable {
      return next < row.answers.size() ? row.answers[next++] : PushResult();
    };
    backEnd.Start();
    for (const char call : row.calls) {
      if (call == 'F' || call == '-') {
        const PushResult answer =
            backEnd.PushData(call == 'F' ? std::span(frame) : std::span<const std::byte>());
        if (answer.more) consumer.log += "+";
        if (answer.ended) break;
      }
      if (call == 'o') backEnd.SetFrameOffset(1000);
      if (call == 's') backEnd.Notify(Notice::EndOfSpeech, 1006);
      if (call == 'e') backEnd.Notify(Notice::Ended, 7);
      if (call == 'w') backEnd.Notify(Notice::Withdrawn, 8);
      if (call == 't') backEnd.Notify(Notice::Restarted, 9);
      if (call == 'c') backEnd.Notify(Notice::CountAllFrames, 0);
      if (call == 'r') backEnd.Notify(Notice::Reset, 0);
      if (call == 'n') backEnd.Notify(Notice::AllSearchesDone, 0);
      if (call == 'x') backEnd.Stop();
    }
    EXPECT_EQ(consumer.log, row.expected);
    backEnd.Stop();
  }
  backEnd.Close();
  backEnd.ReleaseConsumer();
}

// The features of an utterance whose speaker wasn't known are better when its frames come again.
TEST_F(BackendFeatureExtractorTest, HearsAnUtteranceAgain) {
  const Input input = MakeInput();
  BackendFeatureExtractor backEnd(tables_);
  backEnd.SetParam(kBackEndIsPrompt, 1);
  testing::CallWriter consumer;
  std::vector<std::vector<std::byte>> got;
  consumer.name = [&](std::span<const std::byte> frame) {
    got.emplace_back(frame.begin(), frame.end());
    return "F";
  };
  consumer.answer = [](auto) { return PushResult(); };
  backEnd.SetConsumer(consumer);
  backEnd.Open();
  backEnd.AttachAcMod(model_);
  const auto nbrFrames = static_cast<std::uint32_t>(input.frames.size());
  const auto push = [&] {
    got.clear();
    for (const std::vector<std::byte>& frame : input.frames) {
      PushResult answer = backEnd.PushData(frame);
      EXPECT_FALSE(answer.more);
    }
  };
  const auto drain = [&] {
    for (int i = 0; i < 50; ++i) backEnd.PushData({});
  };
  AudioTypeRecord record = input.type.record();
  record.upperBandLimit = 7000;
  record.flags = 1;
  record.largerFrameShiftAccepted = 1;
  AudioType type;
  type.SetRecord(record);
  for (const ParamValue stage : {1, 0, 1}) {
    for (const bool isEndKnown : {true, false}) {
      SCOPED_TRACE(::testing::Message() << stage << isEndKnown);
      model_->StoreFrontEndState({}, 0);  // nothing is known of the speaker
      backEnd.SetAudioType(type);
      EXPECT_EQ(consumer.type.GetUpperBandLimit(), 7000u);
      EXPECT_TRUE(consumer.type.HasFlag());
      EXPECT_EQ(consumer.type.record().largerFrameShiftAccepted, 1u);
      backEnd.Start();
      if (stage != 1) backEnd.PassParam(kFxFeatureStage, stage);  // 1 is what holds else
      EXPECT_FALSE(backEnd.PollRestart());
      push();
      if (isEndKnown) {
        backEnd.Notify(Notice::EndOfSpeech, nbrFrames - 2);
        drain();
        EXPECT_EQ(got.size(), nbrFrames - 2);
      }
      const auto first = got;
      consumer.TakeLog();
      ASSERT_EQ(backEnd.PollRestart(), stage == 1);
      if (stage == 1) {
        while (backEnd.PushData({}).more) {
        }
        push();
        backEnd.Notify(isEndKnown ? Notice::EndOfSpeech : Notice::Ended, nbrFrames - 2);
        drain();
        EXPECT_EQ(got.size(), nbrFrames - (isEndKnown ? 2 : 3));
        EXPECT_NE(got, first);
        EXPECT_EQ(consumer.log.find("Notice"), std::string::npos) << "it was told already";
        // Unless it goes on.
        consumer.TakeLog();
        if (!isEndKnown) backEnd.Notify(Notice::Ended, 7);
        drain();
        EXPECT_EQ(consumer.log.find("Notice3/7") != std::string::npos, !isEndKnown);
      }
      backEnd.Stop();
    }
  }
  backEnd.Close();
  backEnd.ReleaseConsumer();
}

// One after the other, models of all rates get the features that a new back end makes for them.
TEST_F(BackendFeatureExtractorTest, WorksForModelsOfOtherRates) {
  const authoring::FxConfigSpec allRates[] = {{.rate = FxRate::Hz8000}, {.rate = FxRate::Hz16000}};
  const Ref<RandomReader> tables = fst::MakeBufferReader(authoring::BuildFxConfig(allRates));
  const auto hear = [](BackendFeatureExtractor& backEnd, std::uint32_t hz) {
    const std::uint32_t nbrCepstra = FactsOf(*RateOf(hz)).nbrCepstra;
    authoring::ModelSpec spec;
    spec.featureDim = 12;
    spec.frontEnd.samplingFrequency = hz;
    spec.frontEnd.frameShift = hz / 1000 * 12;
    spec.frontEnd.lda.emplace();
    spec.frontEnd.lda->nbrOutputs = 12;
    spec.frontEnd.lda->firstShift = 8;
    for (std::uint32_t i = 0; i < 12 * (3 * nbrCepstra + 1); ++i) {
      spec.frontEnd.lda->weights.push_back(static_cast<std::int16_t>(i * i % 121) - 60);
    }
    const Ref<AcMod> model = authoring::LoadModel(spec);
    ChainRecorder consumer;
    backEnd.SetConsumer(consumer);
    backEnd.Open();
    backEnd.AttachAcMod(model);
    AudioTypeRecord record = AudioType().record();
    record.samplingFrequency = hz;
    record.frameShift = hz / 1000 * 12;
    record.components[0] = {kCepstrum, 2, static_cast<std::uint16_t>(nbrCepstra), 0};
    AudioType type;
    type.SetRecord(record);
    backEnd.SetAudioType(type);
    backEnd.Start();
    std::mt19937 random(testing::Seed(4));
    for (int i = 0; i < 60; ++i) {
      std::vector<std::byte> frame(type.GetFrameSizeBytes());
      for (std::size_t k = 0; k < frame.size(); k += 2) {
        StoreLe(&frame[k], static_cast<std::int16_t>(random() % 2000));
      }
      PushResult answer = backEnd.PushData(frame);
      while (answer.more && !answer.ended) answer = backEnd.PushData({});
    }
    backEnd.Stop();
    backEnd.Close();
    backEnd.ReleaseConsumer();
    backEnd.DetachAcMod();
    EXPECT_GT(consumer.frames.size(), 40u);
    return consumer.frames;
  };
  BackendFeatureExtractor used(tables);
  for (const std::uint32_t hz : {16000u, 8000u, 8000u, 16000u}) {
    BackendFeatureExtractor fresh(tables);
    EXPECT_EQ(hear(used, hz), hear(fresh, hz)) << hz;
  }
}

// What is learnt of a speaker goes from utterance to utterance with the model, whoever works for it.
TEST_F(BackendFeatureExtractorTest, LearnsForItsModel) {
  const Input input = MakeInput();
  // Each letter is an utterance: ended, stopped, of another speaker (r), or one that failed.
  const auto listen = [&](std::string_view utterances, bool isAlwaysNew) {
    const Ref<AcMod> model = MakeModel();
    std::optional<BackendFeatureExtractor> backEnd;
    ChainRecorder consumer;
    for (const char how : utterances) {
      if (!backEnd || isAlwaysNew) {
        backEnd.emplace(tables_);
        backEnd->SetConsumer(consumer);
        backEnd->Open();
        backEnd->AttachAcMod(model);
        backEnd->SetAudioType(input.type);
      }
      consumer.frames.clear();
      if (how == 'f') {
        consumer.nbrCallsLeft = 0;
        EXPECT_THROW(backEnd->Start(), ChainRecorder::Failure);
        consumer.nbrCallsLeft = SIZE_MAX;
      } else {
        backEnd->Start();
        if (how == 'r') backEnd->Notify(Notice::Reset, 0);
        for (const std::vector<std::byte>& frame : input.frames) backEnd->PushData(frame);
        if (how == 's') {
          backEnd->Stop();
        } else {
          backEnd->Notify(Notice::Ended, 0);
          while (!backEnd->PushData({}).ended) {
          }
        }
      }
      if (!isAlwaysNew) continue;
      backEnd->Close();
      backEnd->ReleaseConsumer();
      backEnd->DetachAcMod();
    }
    if (!isAlwaysNew) {
      backEnd->Close();
      backEnd->ReleaseConsumer();
    }
    return consumer.frames;
  };
  const auto first = listen("e", false);
  EXPECT_NE(listen("ee", false), first);
  EXPECT_NE(listen("se", false), first);
  for (const std::string_view utterances : {"ee", "se", "fe", "fefse"}) {
    SCOPED_TRACE(utterances);
    EXPECT_EQ(listen(utterances, true), listen(utterances, false));
  }
  EXPECT_EQ(listen("fe", true), first);
  EXPECT_EQ(listen("fee", true), listen("ee", true));
  EXPECT_NE(listen("er", true), listen("ee", true));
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
    frontEnd.acceptsLargerFrameShift = true;
    std::uint16_t size = 102;
    NNLayer layer;
    if (kind.hasNetwork) {
      size = 20;
      const std::uint32_t values = kind.extra == 2 ? 41 : 39;  // of a frame
      layer.inputs = 5 * values;
      layer.outputs = size;
      layer.shift = 8;
      std::mt19937 random(testing::Seed(3));
      weights_.resize(5 * values * std::size_t{size});
      for (std::int16_t& weight : weights_) weight = static_cast<std::int16_t>(random() % 41 - 20);
      biases_.assign(size, 20000);
      layer.weights = weights_;
      layer.biases = biases_;
      authoring::FrontEndNetworkSpec& network = frontEnd.network.emplace();
      network.valuesPerFrame = values;
      network.leftContext = network.rightContext = 2;
      network.nbrOutputs = size;
      network.format = kind.extra == 2 ? 2 : 0;
      network.info.identity = 7;
      network.info.batchSize = 3;
      network.info.hasFrameStep = true;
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

// In the bits of FrontEndGraph::FeatureBit.
TEST_F(AnyModelTest, SaysWhatTheFrontEndMakes) {
  struct Row {
    Kind model;  // features, LDA, FMMI, network, extra
    OutputWishes wishes;
    std::uint32_t mask;
  };
  const Row rows[] = {
      {{1, false, false, false, 0}, {}, 0x50840},
      {{1, true, false, false, 0}, {}, 0x12},
      {{1, true, false, false, 1}, {}, 0x13},
      {{1, true, false, false, 2}, {}, 0x80012},
      {{1, false, false, false, 1}, {}, 0x150840},
      {{1, true, false, false, 2}, {.stage = 1}, 0x250840},
      {{1, true, false, false, 0}, {.keepsStates = true, .keepsSamples = true}, 0x30012},
      {{1, true, false, false, 0}, {.stage = 1, .bandClass = 6, .bandClassesInUse = 15}, 0x12F80},
      {{2, true, false, false, 0}, {}, 0x12},
      {{2, true, false, false, 0}, {.stage = 1}, 0x50840},
      {{2, true, false, false, 2}, {}, 0x80012},
      {{2, true, false, true, 0}, {}, 0x50840},
      {{2, true, false, true, 1}, {.stage = 1, .bandClass = 6, .bandClassesInUse = 15}, 0x50840},
      {{2, true, false, true, 2}, {.stage = 2, .bandClass = 6, .bandClassesInUse = 8}, 0x212C00},
      {{4, false, false, false, 0}, {}, 0x18},
      {{4, false, false, false, 1}, {}, 0x18},
      {{4, false, false, false, 2}, {}, 0x80018},
      {{4, false, false, false, 0}, {.stage = 2}, 0x50840},
      {{4, false, false, false, 2}, {.stage = 2}, 0x250840},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(&row - rows);
    const Ref<AcMod> model = Make(row.model);
    ASSERT_TRUE(model);
    const OutputMask mask =
        ComputeOutputMask(model->BorrowFxNNSections().BorrowDescriptor(), row.wishes);
    EXPECT_EQ(mask.bits, row.mask) << std::hex << mask.bits;
    EXPECT_EQ(mask.problem, nullptr);
  }
}

// Whoever does which part of the work, and with any settings of the network.
TEST_F(AnyModelTest, GetsTheSameFeaturesOnEveryWay) {
  // With the number of ways that there are.
  const std::pair<Kind, std::size_t> kinds[] = {
      {{1, true, false, false, 0}, 5}, {{1, true, false, false, 1}, 5},
      {{1, true, false, false, 2}, 5}, {{2, true, false, false, 0}, 5},
      {{2, true, true, false, 2}, 6},  {{4, true, false, false, 0}, 4},
      {{4, true, false, false, 2}, 4}, {{2, false, false, true, 0}, 5},
      {{2, true, false, true, 0}, 6},  {{2, true, true, true, 0}, 7},
      {{2, true, true, true, 2}, 7}};
  constexpr ParamValue kFlag = 1 << 4, kExtra[] = {0, 1 << 0, 1 << 19};
  // How far the front end goes: as it likes, or up to a certain step.
  struct Way {
    ParamValue stage, feature = 0;
  };
  constexpr Way kWays[] = {{0},         {1},          {2},          {0, 1 << 1}, {0, 1 << 2},
                           {0, 1 << 3}, {0, 1 << 22}, {0, 1 << 23}, {0, 1 << 24}};
  using Settings = std::vector<std::pair<ParamId, ParamValue>>;
  const Settings allSettings[] = {
      {}, {{kFxFrameStep, 1}}, {{kFxAdaptiveStep, 0}}, {{kFxStepThreshold, 1000000}}};
  std::size_t nbrDifferent = 0;
  for (std::size_t number = 0; number < std::size(kinds); ++number) {
    const auto& [kind, nbrWays] = kinds[number];
    const Ref<AcMod> model = Make(kind);
    ASSERT_TRUE(model);
    std::set<std::vector<std::vector<std::byte>>> all;
    for (const Settings& settings : allSettings) {
      if (!kind.hasNetwork && !settings.empty()) continue;
      std::set<std::vector<std::vector<std::byte>>> heard;
      std::size_t nbrServed = 0;
      for (const auto& [stage, feature] : kWays) {
        SCOPED_TRACE(::testing::Message() << number << " " << &settings - allSettings << " "
                                          << stage << " " << std::hex << feature);
        BackendFeatureExtractor backEnd(tables_);
        model->StoreFrontEndState({}, 0);
        backEnd.AttachAcMod(model);
        ChainRecorder consumer;
        Fx fx(tables_);
        backEnd.SetConsumer(consumer);
        fx.SetConsumer(backEnd);
        fx.Open();
        fx.SetAudioType(type_);
        for (const auto& [id, value] : settings) fx.SetParam(id, value);
        fx.SetParam(kFxFeatureStage, stage);
        if (feature != 0) fx.SetParam(kFxOutputMask, feature | kFlag | kExtra[kind.extra]);
        fx.SetFxConfig(model->BorrowFxNNSections());
        try {
          fx.Start();
          EXPECT_TRUE(IsTakenBy(*model, consumer.type));
          EXPECT_EQ(consumer.type.record().largerFrameShiftAccepted, 1u);
          authoring::PushAll(fx, type_, samples_);
          heard.insert(consumer.frames);
          ++nbrServed;
        } catch (const InconsistentError&) {
          EXPECT_NE(feature, 0u);  // this model doesn't have it, or needs more
        }
        fx.Close();
        fx.ReleaseConsumer();
        backEnd.DetachAcMod();
        backEnd.ReleaseConsumer();
      }
      EXPECT_EQ(nbrServed, nbrWays) << number;
      EXPECT_EQ(heard.size(), 1u) << number << " " << &settings - allSettings;
      nbrDifferent += all.insert(*heard.begin()).second;
    }
  }
  // Of 23. To a random network one of the settings may not matter, but to all of them it does.
  EXPECT_GT(nbrDifferent, 19u);
}

// Its network looks at three frames at a time, `spacing` frames apart, unless it needn't wait.
TEST_F(AnyModelTest, WaitsForItsNetworkAsItIsTold) {
  constexpr std::size_t kWaiting = 2;        // frames of a batch behind the first
  constexpr std::size_t kPromptFrames = 35;  // of 40: the others are ahead of what is computed
  const struct {
    ParamValue isPrompt;
    std::vector<std::pair<ParamId, ParamValue>> settings;
    std::size_t spacing;
  } kRows[] = {{0, {}, 4},
               {1, {}, 0},
               {0, {{kFxBatches, 0}}, 0},
               {0, {{kFxAdaptiveStep, 0}}, 2},
               {0, {{kFxAdaptiveStep, 0}, {kFxFrameStep, 1}}, 1},
               {0, {{kFxFrameStep, 1}}, 2},
               {0, {}, 4}};
  BackendFeatureExtractor backEnd(tables_);
  backEnd.AttachAcMod(Make({2, false, false, true, 0}));
  ChainRecorder consumer;
  backEnd.SetConsumer(consumer);
  backEnd.Open();
  AudioTypeRecord record = type_.record();
  record.components[0] = {kCepstrum, 2, 34, 0};
  AudioType type;
  type.SetRecord(record);
  backEnd.SetAudioType(type);
  const std::vector<std::byte> frame(type.GetFrameSizeBytes(), std::byte{1});
  for (const auto& row : kRows) {
    backEnd.SetParam(kBackEndIsPrompt, row.isPrompt);
    consumer.frames.clear();
    backEnd.Start();
    for (const auto& [id, value] : row.settings) backEnd.PassParam(id, value);
    for (int i = 0; i < 40; ++i) backEnd.PushData(frame);
    backEnd.Stop();
    EXPECT_EQ(consumer.frames.size(), kPromptFrames - kWaiting * row.spacing) << &row - kRows;
  }
  backEnd.Close();
  backEnd.ReleaseConsumer();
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

// A spoken phrase with a model and a grammar that hear something in it: not what was said, but
// always the same, and with a score that tells any two streams of features apart.
#pragma once

#include <random>
#include <string>
#include <vector>

#include "tessal/audio/frontend/fx.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/context/fst_context.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/testing/seed.h"
#include "tessal/testing/test_sound.h"

namespace tessal::testing {

class PhraseTask {
 public:
  static constexpr std::uint16_t kDims = 24;

  PhraseTask() {
    const authoring::FxConfigSpec specs[] = {{.rate = FxRate::Hz16000}};
    tables = fst::MakeBufferReader(authoring::BuildFxConfig(specs));
    std::mt19937 random(testing::Seed(1));
    spec_.phones = {"a", "e", "k", "l", "n", "o", "s", "t", "#"};
    mixtures_.FillIn(spec_);
    spec_.frontEnd.frameShift = 192;
    spec_.frontEnd.lda.emplace();
    spec_.frontEnd.lda->nbrOutputs = kDims;
    spec_.frontEnd.lda->firstShift = 8;
    for (int i = 0; i < kDims * 103; ++i) {
      spec_.frontEnd.lda->weights.push_back(static_cast<std::int16_t>(random() % 121 - 60));
    }
    type.SetPCM16(16000, 12);
    TestSound sound(16000, 2);
    sound.Pause(500);
    sound.Phrase(17);
    sound.Pause(300);
    samples.assign(sound.samples().begin(), sound.samples().end());
    // Each phone sounds like another frame of the phrase.
    authoring::ChainRecorder features;
    Listen(features, 0, *MakeModel());
    for (std::size_t i = 0; i < mixtures_.means.size(); ++i) {
      const auto& frame = features.frames[(i / kDims * 7 + 20) % features.frames.size()];
      mixtures_.means[i] = std::to_integer<std::uint8_t>(frame[i % kDims]);
    }
  }

  // A fresh one: models learn.
  Ref<AcMod> MakeModel() const { return authoring::LoadModel(spec_); }
  static Ref<SimpleFstContext> MakeGrammar(Ref<AcMod> model, bool hasTwoPasses) {
    const auto grammar = authoring::MakeGrammar(
        std::move(model),
        {.words = {{"one", {"on"}}, {"cat", {"kat"}}}, .phrases = {"one cat", "cat one", "one"}});
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, hasTwoPasses ? 0 : 1);
    return grammar;
  }

  // Makes features of the sound; `stage` as kFxFeatureStage: 0 leaves nothing to a back end.
  void Listen(AudioConsumer& consumer, ParamValue stage, AcMod& model) const {
    Fx fx(tables);
    fx.SetFxConfig(model.BorrowFxNNSections());
    fx.SetParam(kFxEndpointing, 1);
    fx.SetParam(kFxFeatureStage, stage);
    fx.SetConsumer(consumer);
    fx.Open();
    fx.SetAudioType(type);
    fx.Start();
    authoring::PushAll(fx, type, samples);
    fx.Close();
    fx.ReleaseConsumer();
  }

  Ref<RandomReader> tables;
  AudioType type;
  std::vector<std::int16_t> samples;

 private:
  authoring::RandomMixtures mixtures_{1, 9, 2, kDims};
  authoring::ModelSpec spec_;
};

}  // namespace tessal::testing

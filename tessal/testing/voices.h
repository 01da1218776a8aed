// Synthetic voices, and a model that has learnt them from digits.
#pragma once

#include <map>
#include <memory_resource>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/authoring/ear.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/phone_trainer.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/testing/test_sound.h"

namespace tessal::testing {

// Each character of a pronunciation is one phone: Train gathers its set of phones from them.
// Phrases whose text isn't a key here are left out of the training.
inline const std::map<std::string_view, std::string_view> kDigits = {
    {"zero", "ziro"}, {"one", "wun"},  {"two", "tU"},      {"three", "Tri"}, {"four", "fOr"},
    {"five", "fAv"},  {"six", "sIks"}, {"seven", "sevun"}, {"eight", "et"},  {"nine", "nAn"}};

// The features of a phrase, and their type.
struct Utterance {
  std::vector<std::vector<std::byte>> frames;
  AudioType type;
};

class Voices {
 public:
  static constexpr std::uint32_t kHz = 8000;
  static constexpr std::uint32_t kFrameMs = 12;

  // Each has a model of its own, since models learn; all of them were trained alike.
  Voices() {
    // The order matters: Train listens through `tables`, so they must be set before it runs. Both
    // statics are made by the first object only; later ones read a model of their own from the
    // same bytes.
    static const Ref<RandomReader> measured = MeasureTables();
    tables = measured;
    static const std::vector<std::byte> trained = Train();
    model = AcMod::FromReader(OpenMemoryReader(trained, std::pmr::new_delete_resource()),
                              std::pmr::new_delete_resource());
  }

  // The number of a text in the recordings of a voice.
  static std::size_t Find(std::string_view text, std::size_t voice) {
    const auto all = GetSpokenPhrases();
    for (std::size_t i = 0; i < all.size(); ++i) {
      // `voice` is counted down only where the text matches. With 1, the first match lowers it to
      // 0 and the second is returned, which is the second voice, as the phrases of a voice stand
      // together.
      if (all[i].text == text && voice-- == 0) return i;
    }
    throw std::runtime_error("nobody says that");
  }

  static TestSound Say(std::size_t phrase) {
    // The phrase number is the seed, so a phrase sounds the same each time it is said.
    TestSound sound(kHz, static_cast<std::uint32_t>(phrase));
    sound.Pause(300);
    sound.Phrase(phrase);
    sound.Pause(300);
    return sound;
  }

  static TestSound SayNothing() {
    TestSound sound(kHz, 1);
    sound.Pause(1000);
    return sound;
  }

  Utterance Listen(std::size_t phrase) const {
    // A new Ear for each call keeps earlier phrases from colouring this one.
    authoring::Ear ear(authoring::LoadModel(untrained_), tables);
    std::vector<std::vector<std::byte>> frames = ear.Listen(Say(phrase).samples());
    return {std::move(frames), ear.type()};
  }

  Ref<AcMod> model;
  Ref<RandomReader> tables;

 private:
  static Ref<RandomReader> MeasureTables() {
    authoring::PriorEstimator statistics(FxRate::Hz8000);
    for (std::size_t i = 0; i < GetSpokenPhrases().size(); ++i) {
      statistics.Add(Say(i).samples());
    }
    return fst::MakeBufferReader(
        authoring::BuildFxConfig({{{.rate = FxRate::Hz8000, .priors = statistics.Finish()}}}));
  }

  // The model also knows how speech sounds to a front end that has heard some already.
  std::vector<std::byte> Train() const {
    std::set<char> phones;
    for (const auto& [word, way] : kDigits) phones.insert(way.begin(), way.end());
    authoring::PhoneTrainer trainer(phones);
    const auto all = GetSpokenPhrases();
    authoring::Ear used(authoring::LoadModel(untrained_), tables);
    // The first round hears each phrase with a new Ear, the second with `used`, which goes on from
    // phrase to phrase. With 20 phrases, n = 25 is phrase 5 in the second round.
    for (std::size_t n = 0; n < 2 * all.size(); ++n) {
      const std::size_t i = n % all.size();
      const auto digit = kDigits.find(all[i].text);
      if (digit == kDigits.end()) continue;
      trainer.Add(std::string(all[i].text),
                  n < all.size() ? Listen(i).frames : used.Listen(Say(i).samples()), {},
                  {{std::string(digit->second)}});
    }
    trainer.Train(8);
    authoring::ModelSpec trained = untrained_;
    trainer.FillIn(trained);
    return authoring::BuildModel(trained);
  }

  // Initialized before the body of the constructor runs, which needs it: Train listens with it and
  // fills in a copy.
  const authoring::ModelSpec untrained_ = authoring::MakeUntrainedModel(kHz);
};

}  // namespace tessal::testing

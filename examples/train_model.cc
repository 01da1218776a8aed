// Trains an acoustic model from recordings.
//
//     train_model MODEL WORDS RECORDINGS
//
// WORDS says how words are pronounced, RECORDINGS what is said in which file (recordings.h), one
// speaker after the other. Writes MODEL, and MODEL.fx with the tables of the front end.
//
// Devices hear people whom nobody recorded, in rooms where nobody did. So each recording is heard as
// from five speakers, in silence and in noise.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <exception>
#include <functional>
#include <iterator>
#include <map>
#include <random>
#include <stdexcept>
#include <string_view>

#include "examples/recordings.h"
#include "testing/ear.h"
#include "testing/fx_config_builder.h"
#include "testing/in_parallel.h"
#include "testing/phone_trainer.h"

namespace {

using tessal::testing::InParallel;
using tessal::testing::PhoneTrainer;
using Samples = std::vector<std::int16_t>;
using Features = std::vector<std::uint8_t>;  // of an utterance, frame by frame

constexpr std::uint32_t kFrameMs = 12;
constexpr std::uint16_t kDims = 39;  // 12 cepstra, how they change, how that changes; energies

// Played slower, a voice is that of a larger speaker.
constexpr double kSpeeds[] = {1, 0.86, 1.16, 0.93, 1.08};
// Recordings that a front end hears before it is a new one.
constexpr std::size_t kRun = 80;

// A front end whose matrix passes on the values that the model uses.
tessal::testing::FrontEndSpec FrontEnd(std::uint32_t hz) {
  tessal::testing::FrontEndSpec spec;
  spec.samplingFrequency = hz;
  spec.frameShift = hz * kFrameMs / 1000;
  tessal::testing::LdaSpec& matrix = spec.lda.emplace();
  matrix.nbrOutputs = kDims;
  matrix.weights.assign(kDims * (kDims + 1), 0);
  for (std::size_t i = 0; i < kDims; ++i) matrix.weights[i * (kDims + 1) + i] = 1;
  return spec;
}

// Front ends get used to what they hear, and it makes a difference whether that is one word again
// and again, as in most lists, or many. A model should know both. This is an order in which speakers
// stay together and their words are mixed: the recordings of each word are spread over the list
// evenly.
std::vector<std::size_t> MixWords(const std::vector<Transcript>& transcripts) {
  struct Count {
    double all = 0, seen = 0;
  };
  std::map<std::vector<std::string>, Count> counts;
  for (const Transcript& transcript : transcripts) ++counts[transcript.words].all;
  std::vector<std::pair<double, std::size_t>> places;
  for (std::size_t i = 0; i < transcripts.size(); ++i) {
    Count& count = counts[transcripts[i].words];
    places.emplace_back((count.seen++ + 0.5) / count.all, i);
  }
  std::ranges::sort(places);
  std::vector<std::size_t> order;
  for (const auto& [place, i] : places) order.push_back(i);
  return order;
}

Samples ChangeSpeed(const Samples& samples, double speed) {
  Samples changed;
  for (double at = 0; at + 1 < static_cast<double>(samples.size()); at += speed) {
    const auto i = static_cast<std::size_t>(at);
    changed.push_back(static_cast<std::int16_t>(
        std::lround(std::lerp(samples[i], samples[i + 1], at - std::floor(at)))));
  }
  return changed;
}

// What is common to all recordings.
struct Setup {
  std::uint32_t hz;
  tessal::testing::ModelSpec model;  // without what is learnt: enough to make features
  std::vector<std::byte> tables;     // of the front end
};

// What a front end makes of them that has heard nothing before.
std::vector<Features> Listen(const Setup& setup, const std::vector<Samples>& recordings) {
  tessal::testing::Ear ear(tessal::testing::LoadModel(setup.model),
                           tessal::OpenMemoryReader(setup.tables, std::pmr::new_delete_resource()));
  ear.frontEnd().SetParam(tessal::kFxSensitivity, kSensitivity);
  std::vector<Features> all;
  for (const Samples& recording : recordings) {
    Features& features = all.emplace_back();
    for (const std::vector<std::byte>& frame : ear.Listen(recording)) {
      for (std::size_t i = 0; i < kDims; ++i) {
        features.push_back(std::to_integer<std::uint8_t>(frame.at(i)));
      }
    }
  }
  return all;
}

// The same in a noisy room. It takes a front end a while to get used to that, so it hears all of
// them before it counts.
std::vector<Features> ListenInNoise(const Setup& setup, std::vector<Samples> recordings,
                                    std::mt19937& random) {
  const auto choose = [&random](double least, double most) {
    return std::lerp(least, most, static_cast<double>(random()) / 4294967296.0);
  };
  const double decibels = choose(8, 35);
  const double dullness = choose(0, 0.5);
  for (Samples& recording : recordings) AddNoise(recording, decibels, dullness, random);
  std::vector<Samples> twice = recordings;
  std::ranges::move(recordings, std::back_inserter(twice));
  std::vector<Features> all = Listen(setup, twice);
  all.erase(all.begin(), all.begin() + static_cast<std::ptrdiff_t>(all.size() / 2));
  return all;
}

struct Heard {
  Features clean, noisy;
};

// All recordings at all speeds: in turn with mixed words and in the order of the list.
std::vector<std::vector<Heard>> ListenToAll(const Setup& setup,
                                            const std::vector<Samples>& recordings,
                                            const std::vector<std::size_t>& mixed) {
  std::vector<std::vector<Heard>> all(std::size(kSpeeds), std::vector<Heard>(recordings.size()));
  const std::size_t nbrRuns = (recordings.size() + kRun - 1) / kRun;
  InParallel(all.size() * nbrRuns, [&](std::size_t run) {
    const std::size_t speed = run / nbrRuns;
    std::vector<std::size_t> numbers;
    std::vector<Samples> sounds;
    for (std::size_t i = run % nbrRuns * kRun; i < recordings.size() && numbers.size() < kRun;
         ++i) {
      numbers.push_back(speed % 2 == 0 ? mixed[i] : i);
      const Samples& recording = recordings[numbers.back()];
      sounds.push_back(AddQuiet(setup.hz, ChangeSpeed(recording, kSpeeds[speed])));
    }
    std::mt19937 random(static_cast<unsigned>(run));
    std::vector<Features> clean = Listen(setup, sounds);
    std::vector<Features> noisy = ListenInNoise(setup, std::move(sounds), random);
    for (std::size_t i = 0; i < clean.size(); ++i) {
      all[speed][numbers[i]] = {std::move(clean[i]), std::move(noisy[i])};
    }
  });
  return all;
}

std::string PhonesOf(const Pronunciations& words) {
  std::string phones;
  for (const auto& [word, ways] : words) {
    for (const std::string& way : ways) phones += way;
  }
  std::ranges::sort(phones);
  phones.erase(std::ranges::unique(phones).begin(), phones.end());
  return phones;
}

// The words of each recording, as the trainer wants them.
std::vector<std::vector<PhoneTrainer::Word>> Pronounce(const std::vector<Transcript>& transcripts,
                                                       const Pronunciations& words,
                                                       const std::string& phones) {
  std::string unheard = phones;
  std::vector<std::vector<PhoneTrainer::Word>> all;
  for (const Transcript& transcript : transcripts) {
    std::vector<PhoneTrainer::Word>& said = all.emplace_back();
    for (const std::string& word : transcript.words) {
      const auto known = words.find(word);
      if (known == words.end()) throw std::runtime_error("nobody says how to pronounce " + word);
      for (auto& ways = said.emplace_back(); const std::string& way : known->second) {
        for (auto& numbers = ways.emplace_back(); const char phone : way) {
          numbers.push_back(phones.find(phone));
          std::erase(unheard, phone);
        }
      }
    }
    if (said.empty()) std::printf("%s: the list has no words for it\n", transcript.path.c_str());
  }
  if (!unheard.empty()) std::printf("No recording has the phones %s\n", unheard.c_str());
  return all;
}

// Higher frequencies tell more, where all recordings have them.
Setup MakeSetup(const std::vector<Recording>& recordings, const std::string& phones) {
  const bool isWide = std::ranges::all_of(
      recordings, [](const Recording& recording) { return recording.samplingFrequency >= 16000; });
  Setup setup{.hz = isWide ? 16000U : 8000U, .model = {}, .tables = {}};
  setup.model.identity = "trained from recordings";
  setup.model.phones.clear();
  for (const char phone : phones) setup.model.phones.emplace_back(1, phone);
  setup.model.featureDim = kDims;
  setup.model.frontEnd = FrontEnd(setup.hz);
  return setup;
}

// A few hundred recordings tell enough about the features of speech.
std::vector<std::byte> MeasureTables(std::uint32_t hz, const std::vector<Samples>& recordings) {
  const tessal::FxRate rate = hz == 16000 ? tessal::FxRate::Hz16000 : tessal::FxRate::Hz8000;
  tessal::testing::PriorEstimator statistics(rate);
  for (std::size_t i = 0; i < recordings.size(); i += 1 + recordings.size() / 500) {
    statistics.Add(AddQuiet(hz, recordings[i]));
  }
  return tessal::testing::BuildFxConfig({{{.rate = rate, .priors = statistics.Finish()}}});
}

void Train(const std::string& modelPath, const std::string& wordsPath,
           const std::string& recordingsPath) {
  const Pronunciations words = ReadPronunciations(wordsPath);
  const std::vector<Transcript> transcripts = ReadTranscripts(recordingsPath);
  const std::string phones = PhonesOf(words);
  const std::vector<std::vector<PhoneTrainer::Word>> said = Pronounce(transcripts, words, phones);

  std::vector<Recording> originals;
  for (const Transcript& transcript : transcripts) {
    originals.push_back(ReadRecording(transcript.path));
  }
  Setup setup = MakeSetup(originals, phones);
  std::vector<Samples> recordings(originals.size());
  std::size_t nbrSamples = 0;
  for (std::size_t i = 0; i < originals.size(); ++i) {
    recordings[i] = ConvertTo(setup.hz, originals[i]);
    nbrSamples += recordings[i].size();
  }
  setup.tables = MeasureTables(setup.hz, recordings);
  WriteFile(modelPath + ".fx", setup.tables);

  PhoneTrainer trainer(phones.size(), kDims);
  for (std::vector<Heard>& heard : ListenToAll(setup, recordings, MixWords(transcripts))) {
    for (std::size_t i = 0; i < heard.size(); ++i) {
      if (said[i].empty() || heard[i].clean.empty()) continue;
      trainer.Add(transcripts[i].path, std::move(heard[i].clean), said[i]);
      trainer.AddNoisy(std::move(heard[i].noisy));
    }
  }
  trainer.Train(16);
  for (const std::string& path : trainer.GetRefused()) {
    std::printf("%s: too short for its words\n", path.c_str());
  }
  tessal::testing::ModelSpec& model = setup.model;
  trainer.FillIn(model);
  // Grammars name the model for which they were made, so each needs a name of its own.
  const std::vector<std::byte> content = tessal::testing::BuildModel(model);
  const std::string_view bytes(reinterpret_cast<const char*>(content.data()), content.size());
  model.identity += " " + std::to_string(std::hash<std::string_view>()(bytes));
  WriteFile(modelPath, tessal::testing::BuildModel(model));
  std::printf("Trained %zu phones from %zu recordings, %.1f minutes.\n", phones.size(),
              recordings.size(), static_cast<double>(nbrSamples) / setup.hz / 60);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 4) {
    std::fprintf(stderr, "usage: train_model MODEL WORDS RECORDINGS\n");
    return 1;
  }
  try {
    Train(argv[1], argv[2], argv[3]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "train_model: %s\n", error.what());
    return 1;
  }
  return 0;
}

// Trains an acoustic model from recordings.
//
//     train_model MODEL WORDS RECORDINGS
//
// WORDS says how words are pronounced, RECORDINGS what is said in which file (recordings.h). Writes
// MODEL, and MODEL.fx with the tables of the front end.
//
// To the model, a phone is the same wherever it stands. Where some words end as others begin, write
// the two with different letters, as in "nine nAN": else both words claim the sound between them.
#include <algorithm>
#include <cstdio>
#include <exception>
#include <functional>
#include <stdexcept>
#include <string_view>

#include "audio/backend/backend_feature_extractor.h"
#include "audio/frontend/fx.h"
#include "examples/recordings.h"
#include "testing/chain_recorder.h"
#include "testing/fx_config_builder.h"
#include "testing/phone_trainer.h"

namespace {

constexpr std::uint32_t kHz = 8000;
constexpr std::uint32_t kFrameMs = 12;
constexpr std::uint16_t kDims = 39;  // 12 cepstra, how they change, how that changes; energies

// A front end whose matrix passes on the values that the model uses.
tessal::testing::FrontEndSpec FrontEnd() {
  tessal::testing::FrontEndSpec spec;
  spec.samplingFrequency = kHz;
  spec.frameShift = kHz * kFrameMs / 1000;
  tessal::testing::LdaSpec& matrix = spec.lda.emplace();
  matrix.nbrOutputs = kDims;
  matrix.weights.assign(kDims * (kDims + 1), 0);
  for (std::size_t i = 0; i < kDims; ++i) matrix.weights[i * (kDims + 1) + i] = 1;
  return spec;
}

// The features of a speaker who was never heard before.
std::vector<std::uint8_t> GetFeatures(const std::vector<std::int16_t>& samples,
                                      const tessal::testing::ModelSpec& spec,
                                      const tessal::Ref<tessal::RandomReader>& tables) {
  const tessal::Ref<tessal::AcMod> model = tessal::testing::LoadModel(spec);
  tessal::testing::ChainRecorder recorder;
  tessal::BackendFeatureExtractor backEnd(tables);
  tessal::Fx frontEnd(tables);
  backEnd.SetConsumer(recorder);
  backEnd.AttachAcMod(model);
  frontEnd.SetFxConfig(model->BorrowFxNNSections());
  frontEnd.SetParam(tessal::kFxEndpointing, 1);
  frontEnd.SetConsumer(backEnd);
  frontEnd.Open();
  tessal::AudioType type;
  type.SetPCM16(kHz, kFrameMs);
  frontEnd.SetAudioType(type);
  frontEnd.Start();
  tessal::testing::PushAll(frontEnd, type, samples);
  frontEnd.Close();
  frontEnd.ReleaseConsumer();
  backEnd.DetachAcMod();
  backEnd.ReleaseConsumer();
  std::vector<std::uint8_t> features;
  for (const std::vector<std::byte>& frame : recorder.frames) {
    for (std::size_t i = 0; i < kDims; ++i) {
      features.push_back(std::to_integer<std::uint8_t>(frame.at(i)));
    }
  }
  return features;
}

void Train(const std::string& modelPath, const std::string& wordsPath,
           const std::string& recordingsPath) {
  const Pronunciations words = ReadPronunciations(wordsPath);
  const std::vector<Transcript> transcripts = ReadTranscripts(recordingsPath);
  std::string phones;
  for (const auto& [word, ways] : words) {
    for (const std::string& way : ways) phones += way;
  }
  std::ranges::sort(phones);
  phones.erase(std::ranges::unique(phones).begin(), phones.end());

  tessal::testing::PriorEstimator statistics(tessal::FxRate::Hz8000);
  std::vector<std::vector<std::int16_t>> recordings;
  for (const Transcript& transcript : transcripts) {
    recordings.push_back(AddQuiet(kHz, ConvertTo(kHz, ReadRecording(transcript.path))));
    statistics.Add(recordings.back());
  }
  const std::vector<std::byte> tables = tessal::testing::BuildFxConfig(
      {{{.rate = tessal::FxRate::Hz8000, .priors = statistics.Finish()}}});
  WriteFile(modelPath + ".fx", tables);

  tessal::testing::ModelSpec model;
  model.identity = "trained from recordings";
  model.phones.clear();
  for (const char phone : phones) model.phones.emplace_back(1, phone);
  model.featureDim = kDims;
  model.frontEnd = FrontEnd();
  tessal::testing::PhoneTrainer trainer(phones.size(), kDims);
  const tessal::Ref<tessal::RandomReader> reader =
      tessal::OpenMemoryReader(tables, std::pmr::new_delete_resource());
  std::size_t nbrSamples = 0;
  std::string unheard = phones;
  for (std::size_t i = 0; i < recordings.size(); ++i) {
    const std::string& path = transcripts[i].path;
    std::vector<tessal::testing::PhoneTrainer::Word> said;
    for (const std::string& word : transcripts[i].words) {
      const auto known = words.find(word);
      if (known == words.end()) throw std::runtime_error("nobody says how to pronounce " + word);
      for (auto& ways = said.emplace_back(); const std::string& way : known->second) {
        for (auto& numbers = ways.emplace_back(); const char phone : way) {
          numbers.push_back(phones.find(phone));
          std::erase(unheard, phone);
        }
      }
    }
    std::vector<std::uint8_t> features = GetFeatures(recordings[i], model, reader);
    if (said.empty() || features.empty()) {
      std::printf("%s: %s\n", path.c_str(),
                  said.empty() ? "the list has no words for it" : "no speech found");
      continue;
    }
    nbrSamples += recordings[i].size();
    trainer.Add(path, std::move(features), std::move(said));
  }
  if (!unheard.empty()) std::printf("No recording has the phones %s\n", unheard.c_str());
  trainer.Train(8);
  for (const std::string& path : trainer.GetRefused()) {
    std::printf("%s: too short for its words\n", path.c_str());
  }
  trainer.FillIn(model);
  // Grammars name the model for which they were made, so each needs a name of its own.
  const std::vector<std::byte> content = tessal::testing::BuildModel(model);
  const std::string_view bytes(reinterpret_cast<const char*>(content.data()), content.size());
  model.identity += " " + std::to_string(std::hash<std::string_view>()(bytes));
  WriteFile(modelPath, tessal::testing::BuildModel(model));
  std::printf("Trained %zu phones from %zu recordings, %.1f minutes.\n", phones.size(),
              recordings.size(), static_cast<double>(nbrSamples) / kHz / 60);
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

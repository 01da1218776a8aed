// Recognises what is said in nine phones, by a model that knows them from nothing but chance.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <random>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "tessal/authoring/model_builder.h"
#include "tessal/recognizer/recognizer.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/seed.h"

namespace tessal::testing {

class SpokenPhones {
 public:
  static constexpr std::uint32_t kDims = 24;

  SpokenPhones() {
    spec_.phones = {"#", "a", "e", "k", "l", "n", "o", "s", "t"};  // silence is the first state
    spec_.adaptedStates = {0, 9};
    spec_.groups = {{1, 2, 3, 4, 5, 6, 7, 8, 9}};
    spec_.groupStates = {{{.group = 0, .offset = 80}}};  // words must beat any speech by so much
    random_.FillIn(spec_);
    model_ = authoring::LoadModel(spec_);
    type_ = authoring::FeatureTypeOf(*model_);
  }

 protected:
  // Gives the model a state for speech in which words are heard.
  void AddAnySpeech() {
    for (std::uint16_t& state : spec_.groups[0]) ++state;
    spec_.groupStates.push_back(spec_.groupStates[0]);
    spec_.anySpeechState = 1;
    spec_.AddWakeUpSymbols();
    model_ = authoring::LoadModel(spec_);
  }

  // From now on, the model is a neural network in which the same is heard. Its only layer measures
  // how far a frame is from the mean of each phone, but for what is the same for all phones.
  void BecomeNetwork() {
    constexpr int kMiddle = 128;
    constexpr int kShift = 10;
    constexpr int kScale = 110;
    for (std::size_t phone = 0; phone != spec_.nbrDirectStates; ++phone) {
      int bias = 0;
      for (std::size_t k = 0; k != kDims; ++k) {
        const int mean = random_.means[2 * phone * kDims + k] - kMiddle;
        const int weight = -2 * mean * (1 << kShift) / kScale;
        weights_.push_back(static_cast<std::int16_t>(weight));
        bias += mean * mean * (1 << kShift) / kScale - weight * kMiddle;
      }
      biases_.push_back(bias);
    }
    spec_.type = 2;
    spec_.networkInfo = NNInfo{.batchSize = 4};
    spec_.networkLayers = {
        {kDims, spec_.nbrDirectStates, NNActivation::Linear, kShift, weights_, biases_}};
    spec_.nnMap.assign(spec_.nbrDirectStates, 500);  // so that no score is negative
    model_ = authoring::LoadModel(spec_);
    type_ = authoring::FeatureTypeOf(*model_);
  }

  using Frames = std::vector<std::vector<std::byte>>;
  // Noise round the means of the model: of three frames each for the phones, or of any three.
  Frames MakeFrames(std::uint32_t seed, const std::string& phones, int nbrFrames,
                    std::uint32_t noise = 30) const {
    std::mt19937 random(testing::Seed(seed));
    Frames frames;
    std::vector<std::byte> frame(kDims + 1);
    std::size_t state = 0;
    for (int i = 0; i < nbrFrames; ++i) {
      if (i % 3 == 0) state = random() % 9;
      if (!phones.empty()) {
        const std::string phone(1, phones[static_cast<std::size_t>(i) / 3 % phones.size()]);
        state =
            static_cast<std::size_t>(std::ranges::find(spec_.phones, phone) - spec_.phones.begin());
      }
      for (std::uint32_t k = 0; k < kDims; ++k) {
        const int value = random_.means[2 * state * kDims + k] +
                          static_cast<int>(random() % (2 * noise + 1)) - static_cast<int>(noise);
        frame[k] = std::byte(std::clamp(value, 0, 255));
      }
      frames.push_back(frame);
    }
    return frames;
  }
  // All of it.
  Frames Say(const std::string& phones) const {
    return MakeFrames(1, phones, 3 * static_cast<int>(phones.size()));
  }

  // Frame by frame, with a calculator of its own, which gets the settings (DISTCALCPROXY_PARAM_...).
  MatrixScores::Matrix ScoresOf(
      const Frames& frames, const std::vector<std::pair<std::uint8_t, ParamValue>>& settings = {}) {
    FrameArray input(kDims + 1, std::pmr::new_delete_resource());
    DistCalcProxy proxy(false, &input, std::pmr::new_delete_resource());
    proxy.AttachAcMod(model_);
    proxy.SetParam(DISTCALCPROXY_PARAM_WINDOW, 1);
    proxy.SetSpeakerTransform(0);
    for (const auto& [id, value] : settings) proxy.SetParam(id, value);
    proxy.BeginUse();
    ScoreSource& source = proxy.GetScoreCallbacks();
    MatrixScores::Matrix matrix;
    for (const std::vector<std::byte>& bytes : frames) {
      std::ranges::copy(bytes, input.Append());
      const auto* const vector = reinterpret_cast<const std::uint8_t*>(bytes.data());
      const auto frame = static_cast<std::uint32_t>(matrix.size());
      source.SetFrameFeatures({.vectors = {&vector, 1},
                               .frameIndex = frame,
                               .flags = kFrameRecording | (frame == 0 ? kFrameRestart : 0)});
      std::vector<Score> row;
      for (std::uint32_t state = 0; state < source.GetStateCount(); ++state) {
        row.push_back(source.GetStateScore(frame, state));
      }
      matrix.push_back(std::move(row));
    }
    proxy.EndUse();
    return matrix;
  }

  // `onFrame` is called before each frame, `onResult` when there is a result, `onCall` before each
  // call of PushData, with a frame or without.
  Ref<NBestResult> Recognise(
      Recognizer& recognizer, const Frames& frames, const std::function<void()>& onFrame = [] {},
      const std::function<void(NBestResult&)>& onResult = [](NBestResult&) {},
      const std::function<void()>& onCall = [] {}) {
    Ref<NBestResult> result;
    const auto call = [&](std::span<const std::byte> frame) {
      onCall();
      return recognizer.PushData(frame);
    };
    const auto push = [&](std::span<const std::byte> frame) {
      PushResult answer = call(frame);
      while (!answer.ended) {
        if ((answer.event.bits & kEventResultReady) != 0) {
          result_ = recognizer.FetchResult();
          result = Ref<NBestResult>(result_->As<NBestResult>());
          if (result) onResult(*result);
        }
        if (!answer.more) return;
        answer = call({});
      }
    };
    recognizer.Start();
    for (const std::vector<std::byte>& frame : frames) {
      onFrame();
      push(frame);
    }
    recognizer.Notify(Notice::Ended, 0);
    push({});
    if (recognizer.GetState() != RECSTATE_READY) throw std::runtime_error("It still listens");
    return result;
  }

  authoring::ModelSpec spec_;
  authoring::RandomMixtures random_{1, 9, 2, kDims};
  std::vector<std::int16_t> weights_;
  std::vector<std::int32_t> biases_;
  Ref<AcMod> model_;
  AudioType type_;
  SearchFactory searches_;
  Ref<IResult> result_;  // the last one, of whatever kind
};

}  // namespace tessal::testing

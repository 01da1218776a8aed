// Turns sound into the features that a model is trained with.
#pragma once

#include <span>
#include <utility>
#include <vector>

#include "tessal/audio/backend/backend_feature_extractor.h"
#include "tessal/audio/frontend/fx.h"
#include "tessal/authoring/chain_recorder.h"

namespace tessal::authoring {

// A front end and a back end that hear one utterance after the other, and get used to voice and
// room, as those of a device do.
class Ear {
 public:
  // `tables`: as FxConfigData reads them.
  Ear(Ref<AcMod> model, const Ref<RandomReader>& tables)
      : model_(std::move(model)), backEnd_(tables), frontEnd_(tables) {
    const AcModFeatureInfo features = model_->BorrowFeatureInfo();
    backEnd_.SetConsumer(recorder_);
    backEnd_.AttachAcMod(model_);
    frontEnd_.SetFxConfig(model_->BorrowFxNNSections());
    frontEnd_.SetParam(kFxEndpointing, 1);
    frontEnd_.SetConsumer(backEnd_);
    frontEnd_.Open();
    samples_.SetPCM16(features.samplingFrequency, features.frameShiftMs);
    frontEnd_.SetAudioType(samples_);
  }

  // Frames of features; none: no speech was found.
  std::vector<std::vector<std::byte>> Listen(std::span<const std::int16_t> samples) {
    recorder_.frames.clear();
    frontEnd_.Start();
    PushAll(frontEnd_, samples_, samples);
    return std::move(recorder_.frames);
  }
  // Of the frames.
  const AudioType& type() const noexcept { return recorder_.type; }
  Fx& frontEnd() noexcept { return frontEnd_; }

 private:
  const Ref<AcMod> model_;
  ChainRecorder recorder_;
  BackendFeatureExtractor backEnd_;
  Fx frontEnd_;
  AudioType samples_;
};

}  // namespace tessal::authoring

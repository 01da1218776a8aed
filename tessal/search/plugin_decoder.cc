/*
 * Passes frames to a plugin context, one per step: the first one sent opens the audio, and Finish
 * closes it. Start comes before each utterance, since it resets the position and the flags.
 */
#include "tessal/search/plugin_decoder.h"

#include <string>

namespace tessal {

PluginDP::PluginDP(const DecoderSetup& setup)
    : context_(setup.context),
      plugin_(*context_->QueryInterface<IPluginCtx>()),
      audioType_(setup.audioType),
      frames_(*setup.frames) {}

void PluginDP::Start(std::uint32_t firstFrame) {
  nextFrame_ = firstFrame;
  hasBegun_ = hasEnded_ = isStopped_ = false;
}

void PluginDP::ProcessFrame() {
  const std::optional<AudioType::Place> samples = audioType_.FindComponent(kSamples);
  if (!samples || nextFrame_ >= frames_.size()) return;
  if (!hasBegun_) {
    const std::string type =
        "audio/L16;rate=" + std::to_string(audioType_.GetNominalSamplingFrequency());
    plugin_.BeginAudio(type.c_str());
    hasBegun_ = true;
  }
  plugin_.SendAudio({frames_.ItemN(nextFrame_) + samples->offset, samples->Bytes()});
  // Reached only if SendAudio returned; when it throws, the position still names the unsent frame.
  ++nextFrame_;
}

void PluginDP::Finish() {
  if (!hasBegun_ || hasEnded_) return;
  plugin_.EndAudio();
  hasEnded_ = true;
}

}  // namespace tessal

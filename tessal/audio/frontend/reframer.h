// Cuts audio into frames of another length. What comes beside the samples is summarised anew.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/audio/frame_layout.h"

namespace tessal {

class Reframer {
 public:
  // For frames of so many samples; 0: they are good as they come.
  void SetTypes(const AudioType& received, std::uint32_t frameShift);
  bool isActive() const noexcept { return isActive_; }
  const AudioType& outputType() const noexcept { return outputType_; }

  void Clear() noexcept;
  void Push(std::span<const std::byte> frame);
  bool HasFrame() const noexcept { return isActive_ && samples_.size() >= outputShift_; }
  // REQUIRES: HasFrame(). Good until the next call.
  std::span<const std::byte> Take();

 private:
  bool isActive_ = false;
  FrameLayout input_, output_;
  AudioType outputType_;
  std::uint32_t outputShift_ = 0;
  std::vector<std::int16_t> samples_;
  // One for each sample.
  std::vector<std::int32_t> speechProbs_;
  std::vector<std::uint8_t> frameInfos_;
  std::vector<std::byte> frame_;
};

}  // namespace tessal

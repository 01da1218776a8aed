// From frames of an utterance's search to times of the stream.
#pragma once

#include "tessal/platform/frame_timing.h"
#include "tessal/result/hypothesis.h"

namespace tessal {

// Sets the times of a hypothesis and its items. A frame that isn't known keeps its time.
void SetTimesFromFrames(NBestHypothesis& hypothesis, const IFrameMapper& mapper);

// Decoders count frames from the start of their search; the offset is where that lies in the
// stream.
class ResultTimeMapper final : public IHypothesisTransform, public IFrameMapper {
 public:
  void SetTiming(const FrameTiming& timing) noexcept { timing_ = timing; }
  void SetFrameOffset(std::uint32_t offset) noexcept { offset_ = offset; }
  void AddFrameOffset(std::uint32_t frames) noexcept { offset_ += frames; }

  std::uint32_t FrameToMs(std::uint32_t frame) const override {
    return timing_.FramesToMs(frame + offset_);
  }
  std::uint32_t MapFrame(std::uint32_t frame) const override { return frame + offset_; }
  void Transform(NBestHypothesis& hypothesis) override { SetTimesFromFrames(hypothesis, *this); }

 private:
  FrameTiming timing_;
  std::uint32_t offset_ = 0;
};

}  // namespace tessal

// Cuts overlapping segments out of the audio, one around each frame, and tapers them.
//
// Coefficient j of the window multiplies sample j of the segment; the products are added up modulo
// the size of the transform that follows. A segment shorter than that is filled up with zeros, a
// longer one folded, which gives the transform of the whole at fewer frequencies:
//
//     segment      [ H | frame, N | H ]        H = (segment - N) / 2 samples of each neighbour
//     output       product j is added to value j % K
//
// The output for a frame comes when the next frame is there.
#pragma once

#include <cstdint>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/sliding_window.h"

namespace tessal {

// Inputs: 0 samples, 1 u8 flags. Outputs: 0 i32 values, 1 u8 flags of the frame and its neighbours.
class FxAnalysisWindow final : public FxModule {
 public:
  // `window` holds the coefficients. SetFrameShift comes before the first frame.
  FxAnalysisWindow(FxRate rate, Ref<const AnalysisWindowSection> window);

  // In samples. Restarts. Throws an ArgError when the segments around such frames don't fit: the
  // frame is longer, it is too short to be all that the next one needs of it, or coefficients lack.
  void SetFrameShift(std::uint32_t samples);
  // The next frame is the first.
  void Restart() noexcept { isStarted_ = hasEnded_ = false; }

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void Begin(std::span<const std::int16_t> frame, std::uint8_t flags) noexcept;
  // Puts out the last frame; this one is its right neighbour.
  void Apply(std::span<const std::int16_t> next, std::uint8_t flags);

  const Ref<const AnalysisWindowSection> window_;
  const std::uint32_t segment_;
  std::uint32_t frameShift_;
  std::uint32_t context_ = 0;
  // The end of the frame before the last, the last one, and the next.
  SlidingWindow<std::int16_t> samples_;
  std::uint8_t flagsBefore_ = 0;
  std::uint8_t flags_ = 0;
  bool isStarted_ = false;
  bool hasEnded_ = false;
};

}  // namespace tessal

// The first module: looks at the samples as they came in, and takes their constant part away.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"

namespace tessal {

enum class AudioWarning : std::uint32_t {
  Saturated = 0,  // two frames had samples near full scale; a single one may be a knock
  NoSignal = 1,   // since the start there was nothing but a constant
};
struct AudioReport {
  AudioWarning warning;
  std::uint32_t frame;
  bool operator==(const AudioReport&) const = default;
};

inline constexpr std::uint8_t kFrameHasRun = 1;  // of equal samples; see equal_samples.h
// What a frame shows of a muted microphone. Some give a constant, some a little noise of their own;
// but the latter may also be a quiet room, heard with little gain.
inline constexpr std::uint8_t kFrameIsConstant = 2;
inline constexpr std::uint8_t kFrameIsNearlyConstant = 4;  // or constant

// Input: samples. Outputs: 0 the filtered samples, 1 u8: the flags above.
class FxAudioFrame final : public FxModule {
 public:
  explicit FxAudioFrame(FxRate rate);

  // In samples.
  void SetFrameShift(std::uint32_t samples);
  void ClearFilter() noexcept { filter_ = {}; }
  // A stream begins: both warnings are due again.
  void Restart() noexcept;

  void SaveState(ByteWriter& out) const;
  void LoadState(ByteReader& in);

  // What the last pass found.
  std::span<const AudioReport> reports() const noexcept { return reports_; }

 private:
  // y[n] = x[n] - x[n - 1] + pole * y[n - 1]. Sessions have room for a filter of the second order:
  // x2 and y2 are kept only for them.
  struct Filter {
    std::int16_t x1 = 0, x2 = 0, y1 = 0, y2 = 0;
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  std::uint8_t Check(std::span<const std::int16_t> samples, std::uint32_t frame);
  void RunFilter(std::span<std::int16_t> samples) noexcept;

  std::int32_t pole_;
  std::uint32_t silenceWindow_;  // samples
  std::uint32_t frameLength_ = 0;
  Filter filter_;
  std::vector<std::int32_t> changes_;
  std::uint32_t nbrSaturated_ = 0;
  std::uint32_t nbrFrames_ = 0;
  bool hasSignal_ = false;
  std::vector<AudioReport> reports_;
};

}  // namespace tessal

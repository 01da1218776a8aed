// How periodic the last 27.5 ms of the audio are: a voice is, noise isn't.
//
// A linear predictor takes the shape of the vocal tract out of the window, which leaves the pulses
// of the voice. Their distance shows as the highest peak of the autocorrelation; how far it stands
// out from all other lags is the voicing value. Both are smoothed over three frames.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "fxnet/graph/fx_params.h"
#include "fxnet/modules/half_band_decimator.h"
#include "fxnet/modules/last_three.h"
#include "fxnet/modules/sliding_window.h"

namespace tessal {

struct VoicingSettings {
  // Periods to look for, in samples; at 16000 Hz in those of 8000 Hz. The last one is excluded.
  std::uint16_t minLag = 22;
  std::uint16_t maxLag = 115;
  std::uint32_t floor = 6554;  // of 32768: a peak that is lower counts for nothing
};

class FxVoicing {
 public:
  static constexpr std::uint32_t kMaxValue = 250;

  // Throws an InternalError for lags that don't fit the window.
  FxVoicing(FxRate rate, const VoicingSettings& settings);

  // Samples of a frame. Resets. Throws an ArgError for frames longer than the window.
  void SetFrameSize(std::uint32_t nbrSamples);
  void Reset() noexcept;
  // Forgets the values of earlier frames, but not the audio.
  void ClearHistory() noexcept;

  // REQUIRES: as many samples as SetFrameSize said.
  void PushFrame(std::span<const std::int16_t> samples) noexcept;
  // From 0 to kMaxValue, for the frame pushed last. Costs much more than pushing.
  std::uint32_t Analyse() noexcept;

 private:
  // At 16000 Hz the audio is halved first.
  struct Shape {
    std::uint32_t window;  // samples
    std::uint32_t energyDivisor;
  };

  VoicingSettings settings_;
  bool isHalved_;
  Shape shape_;
  std::size_t frameSize_ = 0;  // after halving
  FxHalfbandDecimator decimator_;
  SlidingWindow<std::int16_t> window_;
  LastThree peaks_{0};
  LastThree ratios_{0};
};

}  // namespace tessal

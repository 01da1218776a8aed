// How periodic the last 27.5 ms of the audio are: a voice is, noise isn't.
//
// A linear predictor takes the shape of the vocal tract out of the window, which leaves the pulses
// of the voice. Their distance shows as the highest peak of the autocorrelation; how far it stands
// out from all other lags is the voicing value. Both are smoothed over three frames.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "tessal/fxnet/graph/fx_rate.h"
#include "tessal/fxnet/modules/half_band_decimator.h"
#include "tessal/fxnet/modules/last_three.h"
#include "tessal/fxnet/modules/sliding_window.h"

namespace tessal {

// Samples; at 16000 Hz those of 8000 Hz, since the audio is halved first.
struct VoicingSettings {
  FxRate rate;
  std::uint32_t window = ByRate(rate, 220u, 303u, 220u);
  // Periods to look for. The last one is excluded.
  std::uint32_t minLag = ByRate(rate, 22u, 30u, 22u);
  std::uint32_t maxLag = ByRate(rate, 115u, 159u, 115u);
  std::uint32_t energyDivisor = ByRate(rate, 170u, 234u, 170u);
  std::uint32_t floor = 6554;  // of 32768: a peak that is lower counts for nothing
};

class FxVoicing {
 public:
  static constexpr std::uint32_t kMaxValue = 250;

  explicit FxVoicing(FxRate rate);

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
  VoicingSettings settings_;
  bool isHalved_;
  std::size_t frameSize_ = 0;  // after halving
  FxHalfbandDecimator decimator_;
  SlidingWindow<std::int16_t> window_;
  LastThree peaks_{0};
  LastThree ratios_{0};
};

}  // namespace tessal

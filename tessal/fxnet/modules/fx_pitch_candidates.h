// Finds periods that the pitch of a frame may have.
//
// They are the peaks of the autocorrelation of the latest samples, normalised by the energy of both
// windows. Every second product is enough, since the samples have far more than twice the rate that
// voices need.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/pitch_lattice.h"
#include "tessal/fxnet/modules/sliding_window.h"

namespace tessal {

struct PitchCandidatesSettings {
  FxRate rate;
  std::uint32_t windowSize = ByRate(rate, 88u, 110u, 88u);  // samples that are compared
  // The longest periods for the contour; those for the tracker are shorter.
  std::uint32_t longestForContour = ByRate(rate, 134u, 184u, 134u);
  std::uint32_t energyFloor = 10000;  // without it, the faintest noise could look periodic
};

// Inputs: 0 samples, 1 u8 how likely the frame is speech. Output: a frame of candidates.
class FxPitchCandidates final : public FxModule {
 public:
  // Which module reads the candidates decides how long periods may be.
  enum class Reader : std::uint8_t { Tracker, Contour };

  explicit FxPitchCandidates(FxRate rate);

  // In samples, before the rate was reduced. Restarts. Throws an ArgError when nothing is left.
  void SetFrameShift(std::uint32_t samples);
  // Without readers no frame has candidates. Both restart.
  void AddReader(Reader reader);
  void RemoveReaders();
  void Restart() noexcept;

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void UseLags(std::uint32_t maxLag, std::uint8_t minSpeech);
  void Push(std::span<const std::int16_t> samples) noexcept;
  void Compute(std::uint32_t* output) noexcept;
  void FindEnergies() noexcept;
  void FindScores() noexcept;
  // Where a sample stands among the scaled ones, with every second one from there on behind it.
  std::int16_t* PlaceOf(std::size_t sample) noexcept {
    return scaled_.data() + sample % 2 * ((scaled_.size() + 1) / 2) + sample / 2;
  }

  const PitchCandidatesSettings settings_;
  const PitchFacts facts_;
  const std::uint32_t divisor_;  // of the sampling rate

  std::uint32_t frameSize_;
  std::uint32_t maxLag_ = 0;  // 0: nobody reads
  std::uint8_t minSpeech_;
  SlidingWindow<std::int16_t> samples_;
  std::size_t nbrFilled_ = 0;

  // Working memory: the samples without the bits that sums have no room for, first those with even
  // numbers, then the others; and one value a lag.
  std::uint32_t shift_ = 0;
  std::vector<std::int16_t> scaled_;
  std::vector<std::uint32_t> energies_;
  std::vector<std::int32_t> scores_;
};

}  // namespace tessal

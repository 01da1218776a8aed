// Turns candidates for the pitch period into a smooth pitch and its slope.
//
// Each frame has a state for every good candidate, and one for "no pitch". A path through the
// frames costs what its states cost, and what it jumps. The best path is known with certainty only
// some frames later, so the output lags behind:
//
//     cost[t][i] = own[t][i] + min over j (cost[t - 1][j] + jump(j, i))
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/pitch_lattice.h"
#include "tessal/fxnet/modules/speech_detection.h"

namespace tessal {

struct PitchTrackerSettings {
  std::uint32_t mostStates = 10;      // of a frame
  std::uint32_t delay = 7;            // frames until the path is taken as certain
  std::uint32_t voicingJump = 16384;  // what a path costs between pitch and "no pitch"
};

// Inputs: 0 candidates, 1 i16 signal to noise (hundredths of a decibel), 2 u8 how likely the frame
// is speech. Output: u8 pitch in units of 2 Hz, u8 slope, 128 when it stays.
class FxPitchTracker final : public FxModule {
 public:
  explicit FxPitchTracker(FxRate rate);

  void Restart() noexcept;
  // No output for this frame and those after it.
  void EndBefore(std::uint32_t frame) noexcept { endFrame_ = frame; }
  // Puts out {255, 255} for the first frames, instead of output for the last ones. Then the output
  // doesn't lag behind.
  void SetPlaceholders(bool on) noexcept { hasPlaceholders_ = on; }

 private:
  struct State {
    std::uint32_t lag;     // 0: no pitch
    std::uint32_t before;  // the state from which the path comes
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void FindStates(std::span<const PitchCandidate> candidates, std::int32_t clearness);
  void Step() noexcept;
  void TracePath() noexcept;
  void Emit();
  std::uint32_t Smooth(std::uint32_t pitch) noexcept;
  std::uint32_t PitchOf(std::uint32_t lag) const noexcept {
    return lag == 0 ? 0 : facts_.hz * 64 / lag;
  }

  const PitchTrackerSettings settings_;
  const PitchFacts facts_;
  const std::vector<std::int32_t> logPeriods_;
  bool hasPlaceholders_ = false;

  // The last frames, as many as the delay and one, in a ring.
  std::vector<std::vector<State>> frames_;
  std::vector<std::uint32_t> costs_, costsBefore_;
  std::vector<std::uint32_t> path_;  // lags, newest first
  std::uint32_t nbrIn_ = 0, nbrOut_ = 0;
  std::uint32_t nbrPending_ = 0;
  std::uint32_t firstFrame_ = 0;
  std::uint32_t endFrame_ = kNever;

  std::uint32_t nbrSmoothed_ = 0;  // frames, since the pitch jumped
  std::uint32_t pitch_ = 0;        // in 1/64 Hz, as all pitches
  std::uint32_t pitchBefore_ = 0, pitchBeforeThat_ = 0;
};

}  // namespace tessal

// Turns candidates for the pitch period into a pitch contour that leaves out what isn't certain.
//
// Every few frames in a row make a block. Through each block the best path of periods is searched,
// and a parabola fitted to it; blocks that don't follow it well don't count. A frame is covered by
// as many blocks as these have frames, and has a pitch when two of them agree.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/pitch_lattice.h"
#include "tessal/fxnet/modules/speech_detection.h"

namespace tessal {

// What it puts out for a frame.
struct PitchContourFrame {
  std::uint32_t pitch;      // in 1/64 Hz; 0: none
  std::uint32_t slope;      // 0 to 255, 128 when it stays
  std::uint32_t isCentral;  // 1 when it comes from the block around the frame

  // Of frames that don't get a pitch because the block isn't full yet.
  static constexpr std::uint32_t kPlaceholder = 0xffffffff;
  bool isPlaceholder() const noexcept { return pitch == kPlaceholder && slope == kPlaceholder; }
};

// Logarithms in Q25. Periods that are compared are told in thousandths of a sample.
struct PitchContourSettings {
  FxRate rate;
  std::uint32_t mostStates = 14;        // of a frame
  std::int32_t leastValue = -77261935;  // of a candidate: 0.1
  std::int32_t leastPath = -231785805;  // of all in a block together: 0.001
  // Twice a period, or half of it, may be off by the larger one of these, the second for each
  // sample of the period. With it, a state costs less.
  std::int32_t doubleTolerance = ByRate(rate, 1250, 1719, 1250);
  std::int32_t halfTolerance = ByRate(rate, 2500, 3438, 2500);
  std::int32_t tolerancePerSample = 15;
  std::int32_t harmonicBonus = 6554;
  // How badly a parabola may fit: e^-7, and e^-5 when all periods have their double or their half.
  std::int32_t mostError = -7 << 25, mostHarmonicError = -5 << 25;
  std::int32_t slopeFactor = 1594;
};

// Input: candidates. Output: a PitchContourFrame, one block minus one frame later.
class FxPitchContour final : public FxModule {
 public:
  explicit FxPitchContour(FxRate rate);

  void Restart() noexcept;
  // No output for this frame and those after it.
  void EndBefore(std::uint32_t frame) noexcept { endFrame_ = frame; }
  // Puts out placeholders for the first frames, instead of output for the last ones. Then the
  // output doesn't lag behind.
  void SetPlaceholders(bool on) noexcept { hasPlaceholders_ = on; }

 private:
  static constexpr std::size_t kBlock = 7;  // frames

  struct State {
    std::uint32_t lag;
    std::int32_t value;
    std::int32_t cost;
    bool hasHalf;    // half of the period is a candidate too
    bool hasDouble;  // twice the period is
    // Of the best path to here.
    std::int32_t pathCost;
    std::uint32_t before;
  };
  struct Fit {
    std::uint32_t lag = 0;
    std::int32_t fitted = 0;
    std::int32_t slope = 0;
  };
  struct Frame {
    std::vector<State> states;
    std::uint32_t nbrFits = 0;
    std::array<Fit, kBlock> fits;  // by the block
  };
  using Path = std::array<const State*, kBlock>;

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void FillFrame(std::span<const PitchCandidate> candidates);
  void AnalyseBlock() noexcept;
  bool FindBestPath(Path& path) noexcept;
  std::int32_t FitPath(const Path& path, std::array<Fit, kBlock>& fits) const noexcept;
  PitchContourFrame Decide() noexcept;
  PitchContourFrame MakeOutput(const Fit& fit, bool isCentral) const noexcept;
  // Frame `i` of the block that ends with the last one.
  Frame& FrameAt(std::size_t i) noexcept { return frames_[(nbrIn_ + i) % kBlock]; }

  const PitchContourSettings settings_;
  const PitchFacts facts_;
  const std::vector<std::int32_t> logPeriods_;
  bool hasPlaceholders_ = false;

  std::array<Frame, kBlock> frames_;
  std::uint32_t nbrIn_ = 0, nbrOut_ = 0;
  std::uint32_t firstFrame_ = 0;
  std::uint32_t endFrame_ = kNever;
};

}  // namespace tessal

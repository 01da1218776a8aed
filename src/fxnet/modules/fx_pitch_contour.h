// Turns candidates for the pitch period into a pitch contour that leaves out what isn't certain.
//
// Every few frames in a row make a block. Through each block the best path of periods is searched,
// and a parabola fitted to it; blocks that don't follow it well don't count. A frame is covered by
// as many blocks as these have frames, and has a pitch when two of them agree.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "fxnet/graph/fx_module.h"
#include "fxnet/modules/pitch_lattice.h"
#include "fxnet/modules/speech_detection.h"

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

// Input: candidates. Output: a PitchContourFrame, one block minus one frame later.
class FxPitchContour final : public FxModule {
 public:
  explicit FxPitchContour(const FxParams& params);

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

  const std::uint32_t maxStates_, maxLag_;
  const std::uint32_t samplingFrequency_;
  const std::int32_t lowestValue_, margin_;
  const PitchCost cost_;
  const std::int32_t lagScale_, tolerancePerLag_, halfTolerance_, doubleTolerance_;
  const std::int32_t harmonicBonus_;
  const std::int32_t lowestPathValue_;
  const std::uint32_t fitShift_;
  const std::int32_t harmonicErrorLimit_, errorLimit_;
  const std::int32_t slopeFactor_, slopeCentre_;
  const std::vector<std::int32_t> logPeriods_;
  bool hasPlaceholders_ = false;

  std::array<Frame, kBlock> frames_;
  std::uint32_t nbrIn_ = 0, nbrOut_ = 0;
  std::uint32_t firstFrame_ = 0;
  std::uint32_t endFrame_ = kNever;
};

}  // namespace tessal

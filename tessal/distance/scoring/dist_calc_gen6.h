// The calculator for models of type 2: a neural network scores the frames.
//
// The first direct states are the outputs of the network: score = clamp(offset + output, 0, 1020),
// with an offset for each state. Each of the others takes the best of a list of outputs, without
// their offsets, plus its own.
//
// Input frames don't come with the features but from the user's frame array, by frame index. They
// are evaluated in batches that begin at multiples of the batch size, and one evaluation may serve
// several frames, which then share a row of the ring:
//
//     frame step 2, 4 inputs at a time, no repetition      rows of frames 0-1, 2-3, 4-5, 6-7
//     the same with repetition, frames 0 and 2 are equal   rows of frames 0-3, 4-7, 8-11, 12-15
//
// With one frame at a time, a frame that equals the one before costs nothing. The best scores of
// all groups are kept for each step of frames, so that later passes over an utterance need not
// compute them again. A new utterance begins with kFrameRecording and kFrameRestart, which forgets
// them.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/distance/scoring/dist_calc.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/platform/neural_net.h"

namespace tessal {

class DistCalcGen6 final : public DistCalc {
 public:
  // `frames` must outlive the calculator. Throws a NotSupportedError for a model without a network,
  // and when there are no frames of the size that it takes.
  DistCalcGen6(Ref<AcMod> model, const FrameArray* frames, MemoryResource* resource);

  void SetParam(ParamId id, ParamValue value) override;
  // The vectors are not read. Throws an ArgError when the frame array has no such frame. Allocates
  // when the frames pass a multiple of 1024 steps for the first time.
  bool SetFrameFeatures(const FrameFeatures& frame) override;
  void ComputeStateScore(std::uint32_t stateId) noexcept override;
  std::uint32_t GetBatchSize() const noexcept override { return BatchSize(settings_); }

 protected:
  void SetBatchSize(std::uint32_t frames) override;

 private:
  struct Settings {
    std::uint32_t frameStep = 1;
    std::uint32_t repeatFactor = 1;
    bool batching = true;
    bool singleFrames = false;
  };
  static constexpr std::uint32_t kMaxRows = 2 * kNNMaxBatch;

  const NeuralNet& network() const noexcept { return *header().network; }
  std::uint32_t FramesPerEvaluation(const Settings& settings) const noexcept {
    return settings.batching && !settings.singleFrames ? network().GetBatchSize() : 1;
  }
  std::uint32_t BatchSize(const Settings& settings) const noexcept;
  void GrowRing(std::uint32_t rows);

  bool IsInput(std::uint32_t frame, const std::byte* input) const noexcept;
  bool IsServed(std::uint32_t frame) const noexcept;
  void StartBatch(std::uint32_t batch, std::uint32_t frameValue);
  // `bests` are the history rows of the batch.
  void ScoreInputs(Score* bests, std::uint32_t frameValue) noexcept;
  void ComputeGroupStates(Score* bests) noexcept;

  // The group bests of a step of frames and of the `count` - 1 behind it.
  Score* HistoryRows(std::uint32_t step, std::uint32_t count);
  void ForgetHistory() noexcept;

  // Stores the scores of one output, or of all.
  void EvaluateUnit(std::uint32_t unit) noexcept;
  void EvaluateLayer() noexcept;
  void StoreOutput(std::uint32_t unit, std::uint32_t row, const std::byte* output) noexcept;
  bool IsMissing(std::uint32_t unit) const noexcept;

  const FrameArray& frames_;
  NeuralNetRun run_;
  Settings settings_;

  // --- the batch ---
  std::uint32_t batchStart_ = kNoFrame;  // kNoFrame: the next frame starts one anew
  std::uint32_t repeat_ = 1;             // steps of frames that share a row
  bool layerEvaluated_ = false;
  const std::byte* inputs_[kMaxRows] = {};  // one for each row; null: the ring is new

  std::pmr::vector<Score> history_;  // a row of nbrGroups for each step of frames
};

}  // namespace tessal

// Acoustic scores from a table, for tests of searches.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <utility>
#include <vector>

#include "tessal/distance/scoring/score_source.h"
#include "tessal/distance/utterance/frame_array.h"

namespace tessal::testing {

// One row for each frame, one score for each state. Scores appear when somebody asks for them, for
// a whole window of frames; without a window, all are there from the start. Frames of a step share
// a row. The frames themselves are empty: nobody looks into them.
class MatrixScores final : public ScoreSource {
 public:
  using Matrix = std::vector<std::vector<Score>>;

  explicit MatrixScores(Matrix matrix, std::uint32_t window = 1, std::uint32_t scoreShift = 0)
      : matrix_(std::move(matrix)), window_(window), scoreShift_(scoreShift) {
    block_.rows = GetBatchSize();
    block_.stride = GetStateCount();
    ring_.assign(std::size_t{block_.rows} * block_.stride, SCORE_NOT_COMPUTED);
    block_.ring = ring_.data();
    for (std::uint32_t i = 0; i < nbrFrames(); ++i) *frames_.Append() = std::byte{0};
  }

  std::uint32_t nbrFrames() const noexcept { return static_cast<std::uint32_t>(matrix_.size()); }
  FrameArray& frames() noexcept { return frames_; }

  // As with mixtures: frames of a step have rows of their own, and the first states, those of
  // groups, only a score in the current frame.
  void ScoreGroups(std::uint32_t nbrGroupStates) noexcept { nbrGroupStates_ = nbrGroupStates; }

  bool SetFrameFeatures(const FrameFeatures& frame) override {
    frame_ = frame.frameIndex;
    frameValue_ = frame.frameValue;
    hasFrame_ = true;
    isBackward_ = (frame.flags & kFrameBackward) != 0;
    block_.frameDivisor = nbrGroupStates_ != 0 ? 1 : frame.framesPerStep;
    block_.backward = isBackward_ && block_.frameDivisor == 1;
    block_.anchorFrame = frame_;
    block_.currentRow = block_.Row(frame_);
    if (window_ == 0) {
      std::ranges::copy(matrix_[frame_], block_.currentRow);
    } else {
      std::ranges::fill(ring_, SCORE_NOT_COMPUTED);
    }
    return true;
  }
  void ComputeStateScore(std::uint32_t stateId) noexcept override {
    const bool isGroup = StateIndex(stateId) < nbrGroupStates_;
    for (std::uint32_t i = 0; i < (isGroup ? 1 : window_); ++i) {
      const std::uint32_t ahead = i * block_.frameDivisor;
      const std::uint32_t frame = isBackward_ ? frame_ - ahead : frame_ + ahead;
      if (frame >= matrix_.size()) continue;
      block_.Row(frame)[StateIndex(stateId)] = matrix_[frame][StateIndex(stateId)];
    }
  }
  void ResetFrame() noexcept override { hasFrame_ = false; }
  bool HasFrame() const noexcept override { return hasFrame_; }
  std::uint32_t GetStateCount() const noexcept override {
    return static_cast<std::uint32_t>(matrix_.front().size());
  }
  std::uint32_t GetFrameValue() const noexcept override { return frameValue_; }
  std::uint32_t GetFrameIndex() const noexcept override { return frame_; }
  std::uint32_t GetScoreShift() const noexcept override { return scoreShift_; }
  std::uint16_t GetScoringMode() const noexcept override { return 0; }
  std::span<const std::uint32_t> FetchProfileTransform() noexcept override { return {}; }
  void SetFeatureMatrix(std::span<const std::uint16_t>) override {}
  void RegisterFixedBatchSize(std::uint32_t) override {}
  std::uint32_t GetBatchSize() const noexcept override { return std::max(window_, 1u); }

 private:
  Matrix matrix_;
  FrameArray frames_{1, std::pmr::new_delete_resource()};
  std::uint32_t window_;
  std::uint32_t scoreShift_;
  std::uint32_t nbrGroupStates_ = 0;
  std::vector<Score> ring_;
  std::uint32_t frame_ = 0;
  std::uint32_t frameValue_ = 0;  // taken off the scores already
  bool hasFrame_ = false;
  bool isBackward_ = false;
};

// Calls `step` for each step of frames, with the frame set, in the order of the search.
template <class Step>
void ForEachStep(MatrixScores& scores, std::uint32_t framesPerStep, bool isBackward, Step step) {
  const std::uint32_t nbrSteps = scores.nbrFrames() / framesPerStep;
  for (std::uint32_t i = 0; i < nbrSteps; ++i) {
    FrameFeatures frame;
    frame.frameIndex = framesPerStep * (isBackward ? nbrSteps - 1 - i : i);
    frame.framesPerStep = framesPerStep;
    frame.flags = isBackward ? kFrameBackward : 0;
    scores.SetFrameFeatures(frame);
    step(frame.frameIndex / framesPerStep);
    scores.ResetFrame();
  }
}

// A whole utterance, up to the end of the search.
template <class Decoder>
void Decode(Decoder& decoder, MatrixScores& scores, bool isBackward = false) {
  decoder.Start(0);
  ForEachStep(scores, decoder.GetNbrFramesPerStep(), isBackward,
              [&](std::uint32_t) { decoder.ProcessFrame(); });
  decoder.Finish();
}

}  // namespace tessal::testing

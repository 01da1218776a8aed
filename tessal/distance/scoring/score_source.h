// Acoustic scores, as decoders read them.
//
// A decoder sets a frame and then asks for the scores of the states that its hypotheses need. They
// are computed lazily, each for a whole window of frames at once, so that the model's tables are
// read once for several frames.
#pragma once

#include <cstdint>
#include <span>

namespace tessal {

// Lower is better: 0 to 1020 for direct states.
using Score = std::uint16_t;
inline constexpr Score SCORE_NOT_COMPUTED = 0x7FFF;

// Flags of a frame.
inline constexpr std::uint32_t kFrameRecording = 0x1;  // the pass that records and adapts
inline constexpr std::uint32_t kFrameBackward = 0x4;   // frames arrive in descending order
inline constexpr std::uint32_t kFrameRestart = 0x8;    // the first frame after a restart

// Flags in a state id; the rest of it, masked, is the state's place in a row.
inline constexpr std::uint32_t kStateIdFlags = 0x18000;
inline constexpr std::uint32_t kStateFullKernel = 0x10000;  // evaluate all components

constexpr std::uint32_t StateIndex(std::uint32_t stateId) noexcept {
  return stateId & ~kStateIdFlags;
}

struct FrameFeatures {
  // The vector of the frame, then those of the frames that follow in the direction of processing,
  // as many as GetBatchSize() says. No vector: nothing is set.
  std::span<const std::uint8_t* const> vectors;
  std::uint32_t nbrMissing = 0;  // of these, the last ones: there are no such frames
  std::uint32_t frameIndex = 0;
  std::uint32_t flags = 0;
  std::uint32_t framesPerStep = 1;
  std::uint32_t frameValue = 0;  // subtracted from every score
  bool noAdapt = false;
};

// Rows of scores, one for each frame (or each few frames) of the window.
struct FrameScoreBlock {
  std::uint32_t rows = 0;
  std::uint32_t currentRowIndex = 0;
  std::uint32_t stride = 0;        // entries from one row to the next
  std::uint32_t frameDivisor = 1;  // frames that share a row
  Score* ring = nullptr;
  Score* currentRow = nullptr;
  // Backward, rows are counted from this frame down.
  bool backward = false;
  std::uint32_t anchorFrame = 0;

  // The row of a frame of the window, in both directions.
  // REQUIRES: a frame was set, and `frame` lies in its window.
  Score* Row(std::uint32_t frame) const noexcept {
    const std::uint32_t position = backward ? anchorFrame - frame : frame / frameDivisor;
    return ring + std::size_t{stride} * (position % rows);
  }
};

class ScoreSource {
 public:
  virtual ~ScoreSource() = default;

  // Sets the frame whose scores are asked for next. False when no vector was given.
  virtual bool SetFrameFeatures(const FrameFeatures& frame) = 0;

  // Computes and stores the score of a direct state, for every frame of the window.
  // REQUIRES: a frame was set; the state exists.
  virtual void ComputeStateScore(std::uint32_t stateId) noexcept = 0;

  // The score of a state in `frame`, computed if nobody has asked for it yet. Group states have one
  // in the current frame; in frames ahead they may still be SCORE_NOT_COMPUTED.
  Score GetStateScore(std::uint32_t frame, std::uint32_t stateId) {
    const Score* const row = block_.Row(frame);
    if (row[StateIndex(stateId)] == SCORE_NOT_COMPUTED) ComputeStateScore(stateId);
    return row[StateIndex(stateId)];
  }

  const FrameScoreBlock& FetchFrameScores() const noexcept { return block_; }

  // Forgets that a frame was set: HasFrame() answers no.
  virtual void ResetFrame() noexcept = 0;
  virtual bool HasFrame() const noexcept = 0;

  virtual std::uint32_t GetStateCount() const noexcept = 0;
  virtual std::uint32_t GetFrameValue() const noexcept = 0;
  virtual std::uint32_t GetFrameIndex() const noexcept = 0;
  virtual std::uint32_t GetScoreShift() const noexcept = 0;
  virtual std::uint16_t GetScoringMode() const noexcept = 0;

  // The factors of the speaker profile in use; empty while they are switched off. Good until the
  // next call, or frame.
  virtual std::span<const std::uint32_t> FetchProfileTransform() noexcept = 0;

  // Factors (16384 = 1.0) to use in their place: at first one for each of the profile's, later also
  // fewer, which replace the first ones. A null span: the profile's again.
  virtual void SetFeatureMatrix(std::span<const std::uint16_t> factors) = 0;

  // For a decoder that works on a fixed number of frames at a time; 0 gives it free again.
  virtual void RegisterFixedBatchSize(std::uint32_t size) = 0;
  // Frames in a window.
  virtual std::uint32_t GetBatchSize() const noexcept = 0;

 protected:
  FrameScoreBlock block_;
};

}  // namespace tessal

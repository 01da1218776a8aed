// How the window of a calculator moves from frame to frame.
//
// Position p of the window holds one frame as long as it is among the next n frames, so moving on
// by e frames replaces e positions and keeps the rest, with all scores computed for them:
//
//     n = 4, frame 5 after 3    positions  0 1 2 3   before: 4 5 6 3   after: 8 5 6 7
//
// Nothing is kept when the frame does not follow the last one.
#include <algorithm>
#include <utility>

#include "tessal/distance/scoring/dist_calc.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// Flags that only callers know; they don't tell frames apart.
constexpr std::uint32_t kCallersFlags = 0x2 | kFrameRestart;

}  // namespace

bool DistCalc::IsInLastBatch(std::uint32_t flags, std::uint32_t f) const noexcept {
  constexpr std::uint32_t kFirstOfRecording = kFrameRecording | kFrameRestart;
  const std::uint32_t n = GetBatchSize();
  if (!windowLoaded_ || lastFrameIndex_ == kNoFrame || windowSize_ != n ||
      (flags & kFirstOfRecording) == kFirstOfRecording || (flags & ~kCallersFlags) != lastFlags_) {
    return false;
  }
  return ((flags & kFrameBackward) != 0 ? lastFrameIndex_ - f : f - lastFrameIndex_) <= n;
}

void DistCalc::RememberFrame(std::uint32_t f, std::uint32_t flags) noexcept {
  lastFrameIndex_ = f;
  lastFlags_ = flags & ~kCallersFlags;
  windowLoaded_ = true;
  frameSet_ = true;
}

bool DistCalc::SetFrameFeatures(const FrameFeatures& frame) {
  if (frame.vectors.empty()) return false;
  const std::uint32_t n = GetBatchSize();
  if (frame.vectors.size() < n) throw ArgError("Too few feature vectors");
  SetBatchSize(n);  // a user that did not register may come without a window

  const std::uint32_t f = frame.frameIndex;
  const std::uint32_t flags = frame.flags & ~kCallersFlags;
  const bool reuse = Follows(frame, flags, n);
  const std::uint32_t lastWindowSize = windowSize_;
  const FrameWindow window = LocateFrame(f, flags, n, reuse);
  const std::uint32_t batch = window.BatchStart(f, n);
  const std::uint32_t lastBatch = window.BatchStart(lastFrameIndex_, lastWindowSize);

  if (!reuse) {
    LoadFeatures(frame, block_.currentRowIndex, n);
    ClearRing();
  } else if (f != lastFrameIndex_) {
    const std::uint32_t entered = window.backward ? lastFrameIndex_ - f : f - lastFrameIndex_;
    LoadFeatures(frame, block_.currentRowIndex, entered);
    ClearRowsThatLeft(entered, frame.framesPerStep);
  }
  if (frame.framesPerStep > 1) RequestScoresOfStep(frame.framesPerStep);
  if (!reuse || batch != lastBatch) {
    const bool adjacent = reuse || (lastFrameIndex_ != kNoFrame &&
                                    (batch == lastBatch + n || lastBatch == batch + n));
    StartBatch(frame, flags, adjacent);
  }
  RememberFrame(f, flags);
  return true;
}

// Whether the window can move on to this frame: it must reach that far, and those of the vectors
// that it holds already must be the same. A caller may give others under the same frame index, for
// example in the next utterance.
bool DistCalc::Follows(const FrameFeatures& frame, std::uint32_t flags,
                       std::uint32_t n) const noexcept {
  if (!IsInLastBatch(flags, frame.frameIndex)) return false;
  const bool backward = (flags & kFrameBackward) != 0;
  const FrameWindow window{n, backward, anchorFrame_};
  const std::uint32_t position = window.Position(frame.frameIndex);
  const std::uint32_t entered =
      backward ? lastFrameIndex_ - frame.frameIndex : frame.frameIndex - lastFrameIndex_;
  for (std::uint32_t i = 0; i < n - entered; i++) {
    if (!features_.Holds((position + i) % n, frame.vectors[i])) return false;
  }
  return true;
}

// Makes the row of frame `f` the current one. Keeps the anchor of backward windows, and how far the
// recording pass has come.
FrameWindow DistCalc::LocateFrame(std::uint32_t f, std::uint32_t flags, std::uint32_t n,
                                  bool reuse) {
  const bool backward = (flags & kFrameBackward) != 0;
  if ((flags & kFrameRecording) != 0) {
    // Other passes may have gone through earlier frames in between.
    const bool goesOn =
        reuse || (flags == recordingFlags_ && (backward ? f < lastRecorded_ : f > lastRecorded_));
    if (!goesOn) history_.Forget();
    lastRecorded_ = f;
    recordingFlags_ = flags;
    replayEnd_ = kNoFrame;
    anchorFrame_ = anchorFrame_ == kNoFrame ? f : std::max(anchorFrame_, f);
  } else {
    if (replayEnd_ == kNoFrame) replayEnd_ = anchorFrame_ + 1;  // 0 when nothing was recorded
    if (!backward) {
      anchorFrame_ = kNoFrame;
    } else if (!reuse) {
      anchorFrame_ = f;
    }
  }
  const FrameWindow window{n, backward, anchorFrame_};
  windowSize_ = n;
  block_.rows = n;
  block_.backward = backward;
  block_.anchorFrame = anchorFrame_;
  block_.currentRowIndex = window.Position(f);
  block_.currentRow = block_.ring + std::size_t{block_.currentRowIndex} * block_.stride;
  return window;
}

// Loads the last `entered` vectors of the list, whose first one belongs to `position`.
void DistCalc::LoadFeatures(const FrameFeatures& frame, std::uint32_t position,
                            std::uint32_t entered) {
  std::span<const std::uint32_t> factors = FetchProfileTransform();
  if (transformOn_ && !featureMatrix_.empty()) factors = featureMatrix_;
  windowTransformed_ = !factors.empty();
  for (std::uint32_t i = windowSize_ - entered; i < windowSize_; i++) {
    const std::uint32_t row = (position + i) % windowSize_;
    features_.Load(row, frame.vectors[i]);
    if (windowTransformed_) features_.Transform(row, factors);
  }
}

// The rows before the current one belonged to the frames that left the window. Users who take
// several frames at a step get at least these computed again, but keep their group states, which
// are computed only once for each batch.
void DistCalc::ClearRowsThatLeft(std::uint32_t left, std::uint32_t framesPerStep) noexcept {
  const std::uint32_t n = block_.rows;
  for (std::uint32_t i = 1; i <= std::min(n, std::max(left, framesPerStep)); i++) {
    Score* const row = block_.ring + std::size_t{RowOf(n - i)} * block_.stride;
    std::fill(row + (i <= left ? 0 : header_.nbrGroupStates), row + block_.stride,
              SCORE_NOT_COMPUTED);
  }
}

// Users look for missing scores in the current row only. Where the last frame of their step has
// none, the current one must not show one either.
void DistCalc::RequestScoresOfStep(std::uint32_t framesPerStep) noexcept {
  const Score* const last = block_.ring + std::size_t{RowOf(framesPerStep - 1)} * block_.stride;
  for (std::uint32_t s = header_.nbrGroupStates; s < GetStateCount(); s++) {
    if (last[s] == SCORE_NOT_COMPUTED) block_.currentRow[s] = SCORE_NOT_COMPUTED;
  }
}

void DistCalc::StartBatch(const FrameFeatures& frame, std::uint32_t flags, bool adjacent) noexcept {
  if (frame.frameValue != frameValue_) ClearRing();
  frameValue_ = frame.frameValue;
  if (family_ == ModelFamily::Mixtures) {
    const bool recording = (flags & kFrameRecording) != 0;
    if (changes_.Check(frame.vectors[0], recording, adjacent)) selections_.Clear();
    if (recording && adaptationOn_ && !frame.noAdapt) {
      // What stands for missing frames teaches nothing.
      const std::uint32_t nbrFrames = windowSize_ - std::min(frame.nbrMissing, windowSize_);
      for (std::uint32_t k = 0; k < windowSize_; k++) {
        const std::uint32_t ahead = (k + windowSize_ - block_.currentRowIndex) % windowSize_;
        if (ahead < nbrFrames) mean_.Update(features_.Plain() + k * features_.stride());
      }
    }
  }
  ComputeGroupStates(frame.frameIndex, flags);
}

}  // namespace tessal

/*
 * Scores states with a neural network that reads its input by frame index from the user's frame
 * array. A new frame finds its batch in the ring, takes over the scores of the input evaluated
 * last, or starts a batch, which clears the ring and fills the group states from history_. Direct
 * states are evaluated when they are asked for, for all rows of the batch. A changed setting, a
 * larger ring or a new utterance sets batchStart_ to kNoFrame, and the next frame then starts a
 * batch.
 */
#include "tessal/distance/scoring/dist_calc_gen6.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint32_t kHistoryGrowth = 1024;  // steps of frames

// What a state scores for which no output stands.
constexpr std::int32_t kNoOutput = 0x1000000;

// Runs before the base class is constructed, so a null `frames` or network is refused before the
// constructor dereferences it. Outputs must be I16 because StoreOutput reads them as such, and
// items must hold at least the bytes that IsInput compares.
Ref<AcMod> Checked(Ref<AcMod> model, const FrameArray* frames) {
  const NeuralNet* const network = model->GetHeader().network;
  if (network == nullptr || network->GetOutputType() != NNType::I16) {
    throw NotSupportedError("Acoustic model not supported");
  }
  if (frames == nullptr || frames->itemSize() < network->GetInputBytes()) {
    throw NotSupportedError("Network models need input frames");
  }
  return model;
}

bool BeginsUtterance(std::uint32_t flags) {
  constexpr std::uint32_t kBoth = kFrameRecording | kFrameRestart;
  return (flags & kBoth) == kBoth;
}

}  // namespace

DistCalcGen6::DistCalcGen6(Ref<AcMod> acMod, const FrameArray* frames, MemoryResource* memory)
    : DistCalc(Checked(std::move(acMod), frames), ModelFamily::Network, memory),
      frames_(*frames),
      run_(network(), memory),
      history_(std::size_t{kHistoryGrowth} * header().nbrGroups, SCORE_NOT_COMPUTED, memory) {
  transformOn_ = 0;
  SetBatchSize(GetBatchSize());
}

// --- parameters ---

std::uint32_t DistCalcGen6::BatchSize(const Settings& settings) const noexcept {
  // One input per evaluation makes a batch of one frame, whatever the step and the repetition.
  // Otherwise a step of 2, a repeat factor of 2 and 4 inputs give 16 frames.
  const std::uint32_t frames = FramesPerEvaluation(settings);
  return frames == 1 ? 1 : settings.repeatFactor * settings.frameStep * frames;
}

void DistCalcGen6::SetParam(ParamId id, ParamValue value) {
  // Changes go to a copy that replaces settings_ after everything that may throw, so a refused
  // value leaves the old settings in force.
  Settings changed = settings_;
  switch (id) {
    case DISTCALC_PARAM_FRAMESTEP:
      changed.frameStep = value & 0xFFFF;
      if (changed.frameStep == 0) throw ArgError("A frame step of 0");
      break;
    case DISTCALC_PARAM_REPEATFACTOR:
      changed.repeatFactor = value == 1 ? 2 : 1;
      break;
    case DISTCALC_PARAM_NETWORKBATCHING:
      changed.batching = value != 0;
      break;
    case DISTCALC_PARAM_BATCHSIZE:
      changed.singleFrames = value == 1;
      break;
    default:
      DistCalc::SetParam(id, value);
  }
  const std::uint32_t batchSize = BatchSize(changed);
  GrowRing(batchSize > 1 ? batchSize / changed.frameStep : 1);
  // History rows are indexed by frame / frameStep, so with another step the old rows would stand
  // for the wrong frames.
  if (changed.frameStep != settings_.frameStep) ForgetHistory();
  settings_ = changed;
  batchStart_ = kNoFrame;
}

void DistCalcGen6::SetBatchSize(std::uint32_t frames) {
  GrowRing(frames > 1 ? frames / settings_.frameStep : frames);
}

// A ring that is large enough stays. A new one has no scores yet, so the next frame must start a
// batch, and the null input keeps ComputeStateScore from evaluating before that.
void DistCalcGen6::GrowRing(std::uint32_t rows) {
  if (rows <= allocatedWindow_) return;
  AllocateRing(rows);
  allocatedWindow_ = rows;
  batchStart_ = kNoFrame;
  inputs_[0] = nullptr;
}

// --- frames ---

bool DistCalcGen6::IsInput(std::uint32_t frame, const std::byte* input) const noexcept {
  return frame < frames_.size() &&
         std::memcmp(frames_.ItemN(frame), input, network().GetInputBytes()) == 0;
}

// For single frames: whether the scores in the ring serve this frame too. It is compared with the
// frame that was evaluated: the last one may have had another input, and only shared its step.
bool DistCalcGen6::IsServed(std::uint32_t f) const noexcept {
  if (f == 0 || batchStart_ == kNoFrame) return false;
  // With a step of 2, frame 5 after frame 4 is served whatever its input; frame 6 is served if its
  // bytes equal those evaluated.
  return f / settings_.frameStep == lastFrameIndex_ / settings_.frameStep || IsInput(f, inputs_[0]);
}

bool DistCalcGen6::SetFrameFeatures(const FrameFeatures& frame) {
  if (frame.vectors.empty()) return false;
  const std::uint32_t f = frame.frameIndex;
  if (f >= frames_.size()) throw ArgError("No such input frame");
  const std::uint32_t n = GetBatchSize();
  const std::uint32_t batch = f / n * n;
  // Must be decided before windowSize_ is set, since IsInLastBatch compares the window of the last
  // frame with the batch size.
  const bool reuse = IsInLastBatch(frame.flags, f) && batch == batchStart_;
  if (lastFrameIndex_ == kNoFrame || BeginsUtterance(frame.flags)) {
    ForgetHistory();
    // Without this, a frame with an equal input would count as served and copy its group scores
    // from a history row that was just emptied.
    batchStart_ = kNoFrame;
  }
  windowSize_ = n;
  if (!reuse) {
    if (n == 1 && IsServed(f)) {
      Score* const bests = HistoryRows(f / settings_.frameStep, 1);
      if (bests[0] == SCORE_NOT_COMPUTED) {
        // The row of the last step exists already, so this call can't resize history_ and leave
        // `bests` dangling. If frame 7 repeats frame 6 at a step of 1, row 7 becomes a copy of row
        // 6.
        std::copy_n(HistoryRows(lastFrameIndex_ / settings_.frameStep, 1), header().nbrGroups,
                    bests);
      }
      batchStart_ = batch;
      if (frame.frameValue != frameValue_) ScoreInputs(bests, frame.frameValue);
    } else {
      StartBatch(batch, frame.frameValue);
    }
  }
  // With 8 rows of 2 frames, frame 21 belongs to the batch from 16 and gets row 21 / 2 % 8 = 2,
  // that of frames 20 and 21.
  block_.currentRowIndex = f / block_.frameDivisor % block_.rows;
  block_.currentRow = block_.ring + std::size_t{block_.currentRowIndex} * block_.stride;
  RememberFrame(f, frame.flags);
  return true;
}

// Where the utterance ends within the batch, its first frame stands for those that are missing.
void DistCalcGen6::StartBatch(std::uint32_t batch, std::uint32_t frameValue) {
  const std::uint32_t steps = windowSize_ > 1 ? windowSize_ / settings_.frameStep : 1;
  Score* const bests = HistoryRows(batch / settings_.frameStep, steps);

  // The first two steps decide for the whole batch. If their inputs are equal, 16 frames at a step
  // of 2 take 4 rows of 4 frames instead of 8 rows of 2.
  const bool repeats = windowSize_ > 1 && settings_.repeatFactor > 1 &&
                       IsInput(batch + settings_.frameStep, frames_.ItemN(batch));
  repeat_ = repeats ? settings_.repeatFactor : 1;
  block_.rows = steps / repeat_;
  block_.frameDivisor = windowSize_ / block_.rows;
  for (std::uint32_t row = 0; row < block_.rows; row++) {
    const std::uint32_t frame = batch + row * block_.frameDivisor;
    inputs_[row] = frames_.ItemN(frame < frames_.size() ? frame : batch);
  }
  run_.Reset();  // the frame array may have been filled anew
  batchStart_ = batch;
  ScoreInputs(bests, frameValue);
}

void DistCalcGen6::ScoreInputs(Score* bests, std::uint32_t frameValue) noexcept {
  // Must fall together with the ring, or ComputeStateScore would take the cleared outputs for
  // evaluated ones. Clearing has to come before ComputeGroupStates, which stores into the ring.
  layerEvaluated_ = false;
  ClearRing();
  frameValue_ = frameValue;
  ComputeGroupStates(bests);
}

// --- groups ---

void DistCalcGen6::ForgetHistory() noexcept { std::ranges::fill(history_, SCORE_NOT_COMPUTED); }

Score* DistCalcGen6::HistoryRows(std::uint32_t step, std::uint32_t count) {
  const std::size_t nbrGroups = header().nbrGroups;
  // Step 1024 is the first that doesn't fit and brings the history to 2048 rows, the new ones
  // marked as not computed. Growth may move the rows, which ends the use of pointers from earlier
  // calls.
  if ((step + std::size_t{count}) * nbrGroups > history_.size()) {
    history_.resize((step + std::size_t{kHistoryGrowth}) * nbrGroups, SCORE_NOT_COMPUTED);
  }
  return history_.data() + step * nbrGroups;
}

// `bests` are the history rows of the batch, filled unless an earlier pass has done that.
void DistCalcGen6::ComputeGroupStates(Score* bests) noexcept {
  const std::size_t nbrGroups = header().nbrGroups;
  bool known = true;
  for (std::uint32_t step = 0; step < block_.rows * repeat_; step++) {
    known = known && bests[step * nbrGroups] != SCORE_NOT_COMPUTED;
  }
  if (!known) {
    // Fills one history row for each ring row, side by side. With repetition they are then spread
    // over the steps: for 4 rows, steps 7 and 6 take row 3, and so on down to step 1, which takes
    // row 0.
    ComputeGroupBests(0, block_.rows, bests);
    // From the back, so that no row is overwritten before it is copied.
    for (std::uint32_t step = block_.rows * repeat_ - 1; repeat_ > 1 && step > 0; step--) {
      std::copy_n(bests + step / repeat_ * nbrGroups, nbrGroups, bests + step * nbrGroups);
    }
  }
  for (std::uint32_t row = 0; row < block_.rows; row++) {
    const Score* const rowBests = bests + row * repeat_ * nbrGroups;
    for (std::uint32_t s = 0; s < header().nbrGroupStates; s++) {
      StoreScore(s, row, std::min(GroupStateScore(s, rowBests), kWorstScore));
    }
  }
}

// --- states ---

void DistCalcGen6::StoreOutput(std::uint32_t unit, std::uint32_t row,
                               const std::byte* output) noexcept {
  std::int16_t value;
  std::memcpy(&value, output, sizeof value);
  StoreScore(header().nbrGroupStates + unit, row,
             std::clamp(header().nnMap[unit] + value, 0, kWorstScore));
}

void DistCalcGen6::EvaluateUnit(std::uint32_t unit) noexcept {
  const std::uint32_t most = FramesPerEvaluation(settings_);
  const std::byte* outputs[kNNMaxBatch];
  // Without a repetition found, 8 rows at 4 inputs a time take two calls, for rows 0-3 and 4-7.
  for (std::uint32_t first = 0; first < block_.rows; first += most) {
    const std::uint32_t count = std::min(most, block_.rows - first);
    run_.ForwardOne(unit, {inputs_ + first, count}, {outputs, count});
    for (std::uint32_t i = 0; i < count; i++) StoreOutput(unit, first + i, outputs[i]);
  }
}

void DistCalcGen6::EvaluateLayer() noexcept {
  const std::uint32_t most = FramesPerEvaluation(settings_);
  const std::uint32_t nbrOutputs = network().GetOutputDim();
  const std::byte* outputs[kNNMaxBatch];
  for (std::uint32_t first = 0; first < block_.rows; first += most) {
    const std::uint32_t count = std::min(most, block_.rows - first);
    run_.Forward({inputs_ + first, count}, {outputs, count});
    for (std::uint32_t i = 0; i < count; i++) {
      for (std::uint32_t unit = 0; unit < nbrOutputs; unit++) {
        StoreOutput(unit, first + i, outputs[i] + unit * sizeof(std::int16_t));
      }
    }
  }
  layerEvaluated_ = true;
}

bool DistCalcGen6::IsMissing(std::uint32_t unit) const noexcept {
  const Score* const scores = block_.ring + header().nbrGroupStates + unit;
  for (std::uint32_t row = 0; row < block_.rows; row++) {
    if (scores[std::size_t{row} * block_.stride] == SCORE_NOT_COMPUTED) return true;
  }
  return false;
}

void DistCalcGen6::ComputeStateScore(std::uint32_t stateId) noexcept {
  const std::uint32_t j = DirectState(stateId);
  if (j >= header().nbrDirectStates || inputs_[0] == nullptr) return;
  const std::uint32_t nbrOutputs = network().GetOutputDim();
  const bool singleOutputs = network().ScoresSingleOutputs();
  if (!singleOutputs && !layerEvaluated_) EvaluateLayer();
  if (j < nbrOutputs) {
    if (singleOutputs) EvaluateUnit(j);
    return;
  }

  std::int32_t best[kMaxRows];
  // An empty list leaves kNoOutput, which stays far above the upper limit with any 16-bit offset,
  // so its state scores kWorstScore.
  std::fill_n(best, block_.rows, kNoOutput);
  for (const std::uint16_t unit : header().nnLists[j - nbrOutputs]) {
    if (singleOutputs && IsMissing(unit)) EvaluateUnit(unit);
    const Score* const scores = block_.ring + header().nbrGroupStates + unit;
    for (std::uint32_t row = 0; row < block_.rows; row++) {
      // The frame value goes back on before the unit's offset comes off. What was clamped stays
      // clamped: a score of 200 with an offset of 307 counts as -107.
      const auto score = static_cast<Score>(scores[std::size_t{row} * block_.stride] + frameValue_);
      best[row] = std::min(best[row], score - header().nnMap[unit]);
    }
  }
  for (std::uint32_t row = 0; row < block_.rows; row++) {
    StoreScore(stateId, row, std::clamp(header().nnMap[j] + best[row], 0, kWorstScore));
  }
}

}  // namespace tessal

/*
 * Keeps the hypotheses of an alignment, up to the limit given at construction, and lends them by
 * index. Times and feature frames of the whole result are refused with an error.
 */
#include "tessal/result/tag_result.h"

#include "tessal/platform/error.h"

namespace tessal {

bool TagResult::AddHypothesis(std::vector<TagRecord> records) {
  if (hypotheses_.size() >= maxHypotheses_) return false;
  hypotheses_.push_back(std::move(records));
  return true;
}

std::span<const TagRecord> TagResult::BorrowHypothesis(std::size_t n) const {
  // Indices begin at 0, so an empty result refuses every n.
  if (n >= hypotheses_.size()) throw ArgError("n");
  return hypotheses_[n];
}

IResult::Times TagResult::GetTimesMs() const {
  throw NotSupportedError("This functionanlity is not supported for Tag result");
}

IResult::FxFrames TagResult::GetFxFrameIndices() const {
  throw NotSupportedError("This functionality is not supported for TagResult");
}

}  // namespace tessal

// The scores of the frame that is set, for searches that ask for many.
#pragma once

#include <cstdint>

#include "distance/scoring/score_source.h"

namespace tessal {

class FrameScores {
 public:
  // At each step: rows move.
  void Fetch(ScoreSource& source) noexcept {
    source_ = &source;
    row_ = source.FetchFrameScores().currentRow;
  }
  std::int32_t Of(std::uint32_t state) const {
    const Score score = row_[StateIndex(state)];
    if (score != SCORE_NOT_COMPUTED) return static_cast<std::int16_t>(score);
    source_->ComputeStateScore(state);
    return static_cast<std::int16_t>(row_[StateIndex(state)]);
  }

 private:
  ScoreSource* source_ = nullptr;
  const Score* row_ = nullptr;
};

}  // namespace tessal

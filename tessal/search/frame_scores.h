// The scores of the frame that is set, for searches that ask for many.
#pragma once

#include <cstdint>

#include "tessal/distance/phones/phonetic_tree.h"
#include "tessal/distance/scoring/score_source.h"

namespace tessal {

// Four numbers that are computed together.
using Lanes [[gnu::vector_size(16)]] = std::int32_t;
constexpr std::uint32_t kNbrLanes = 4;

inline bool IsAny(Lanes isTrue) noexcept {
  using Halves [[gnu::vector_size(16)]] = std::int64_t;
  const auto halves = reinterpret_cast<Halves>(isTrue);
  return (halves[0] | halves[1]) != 0;
}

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

  // Of four states at once, or of those from `First` on. Those that aren't wanted may come out as
  // anything.
  template <int First = 0>
  Lanes Of(const UnitId* states, Lanes isWanted) const {
    Lanes scores = Read<First>(states);
    if (IsAny((scores == SCORE_NOT_COMPUTED) & isWanted)) [[unlikely]] {
      for (std::uint32_t i = 0; i < kNbrLanes; ++i) {
        if (isWanted[i] != 0) Of(states[i]);
      }
      scores = Read<First>(states);
    }
    return scores;
  }

 private:
  template <int First>
  Lanes Read(const UnitId* states) const noexcept {
    const auto read = [&](int i) {
      return i < First ? 0 : std::int32_t{static_cast<std::int16_t>(row_[StateIndex(states[i])])};
    };
    return Lanes{read(0), read(1), read(2), read(3)};
  }

  ScoreSource* source_ = nullptr;
  const Score* row_ = nullptr;
};

}  // namespace tessal

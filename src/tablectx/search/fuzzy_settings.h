// How rows are searched.
#pragma once

#include <cstdint>

#include "platform/param_db.h"

namespace tessal {

// Private parameters of the context.
inline constexpr ParamId kRowPenalty = 0x82286379;
inline constexpr ParamId kFuzzyBeam = 0x7e3e416d;
inline constexpr ParamId kMaxFuzzyCandidates = 0x6474c232;
inline constexpr ParamId kFuzzyFrameBonus = 0x6474d2b3;

struct FuzzySettings {
  // What gaps and disorder in the cells of a row cost; 0: cells aren't looked at.
  std::int32_t penalty = 200;
  // Candidates and groups that are worse than the best one by more than this are dropped; 0: none.
  std::int64_t beam = 1000;
  std::uint32_t maxCandidates = 1000;  // 0: no limit
  std::uint32_t maxNBest = 10;
};

}  // namespace tessal

// How rows are searched.
#pragma once

#include <cstdint>

#include "tessal/platform/param_db.h"

namespace tessal {

// Private parameters of the context.

// What a gap or disorder in the cells of a row costs at least, as does a word that isn't in it:
// 200. With more, the order of words counts for more, and how well they were heard for less. That
// suits rows that have the same words in many orders: of 150 numbers with a wrong digit in the
// table, 121 are found among 1,000; with 500 it is 137, and with 1000 139. But where words are
// misheard, as spelled letters in noise, fewer rows are found then. 0: cells aren't looked at.
inline constexpr ParamId kRowPenalty = 0x82286379;
inline constexpr ParamId kFuzzyBeam = 0x7e3e416d;
inline constexpr ParamId kMaxFuzzyCandidates = 0x6474c232;
inline constexpr ParamId kFuzzyFrameBonus = 0x6474d2b3;

struct FuzzySettings {
  std::int32_t penalty = 200;  // kRowPenalty
  // Candidates and groups that are worse than the best one by more than this are dropped; 0: none.
  std::int64_t beam = 1000;
  std::uint32_t maxCandidates = 1000;  // 0: no limit
  std::uint32_t maxNBest = 10;
};

}  // namespace tessal

// With which the search for rows is set. All are private parameters of a fuzzy-search context.
#pragma once

#include "platform/param_db.h"

namespace tessal {

inline constexpr ParamId kMaxFuzzyCandidates = 0x6474c232;  // 0: any number
inline constexpr ParamId kWordFrameBonus = 0x6474d2b3;  // a word's evidence gets it for each frame
inline constexpr ParamId kFuzzyBeam = 0x7e3e416d;       // 0: nothing is dropped
inline constexpr ParamId kRowPenalty = 0x82286379;      // 0: rows aren't scored one by one
// The word that stands in the index for an empty value; all ones: there is none.
inline constexpr ParamId kEmptyColumnWord = 0xc087b23a;

// Those that a table stores. The others, too, when `addsAll`.
void AddFuzzySearchParams(ParamDB& params, bool addsAll);

}  // namespace tessal

// The numbers in the JSON form of what was said to a table, in the order of the text.
#pragma once

#include "tessal/result/fm_interpretation.h"
#include "tessal/result/json/number_field.h"

namespace tessal {

inline constexpr NumberField<FMInterpretation> kFMInterpretationNumbers[] = {
    {"_score", &FMInterpretation::score},
    {"_beginTimeMs", &FMInterpretation::beginTimeMs},
    {"_endTimeMs", &FMInterpretation::endTimeMs},
    {"_nbr_rows", &FMInterpretation::nbrRows},
    {"_speechCoverage", &FMInterpretation::speechCoverage},
    {"_conf", &FMInterpretation::conf},
    {"_lmScore", &FMInterpretation::lmScore}};

inline constexpr NumberField<FMItem> kFMItemNumbers[] = {{"_score", &FMItem::score},
                                                         {"_beginTimeMs", &FMItem::beginTimeMs},
                                                         {"_endTimeMs", &FMItem::endTimeMs}};
// Behind the user id, and only those that are set.
inline constexpr NumberField<FMItem> kFMExtendedItemNumbers[] = {{"_FMscore", &FMItem::fmScore},
                                                                 {"_wordID", &FMItem::wordId},
                                                                 {"_lexID", &FMItem::lexId},
                                                                 {"_wordType", &FMItem::wordType}};

}  // namespace tessal

// The parameters of a fuzzy-search context. Most are those of its search (search/fuzzy_settings.h).
#pragma once

#include "tessal/platform/param_db.h"
#include "tessal/tablectx/search/fuzzy_settings.h"

namespace tessal {

// The word that stands in the index for an empty value; all ones: there is none.
inline constexpr ParamId kEmptyColumnWord = 0xc087b23a;

// Those that a table stores. The others, too, when `addsAll`.
void AddFuzzySearchParams(ParamDB& params, bool addsAll);

}  // namespace tessal

// What it costs that one word follows another one although they overlap in time.
#pragma once

#include <cstdint>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/fuzzy_records.h"

namespace tessal {

// 0 for words that don't overlap. Of words that do, each one loses what it has in the common
// frames; words that can't stand in this order cost far more than they bring.
std::int64_t OverlapCost(const FuzzySearchItem& first, const FuzzySearchItem& second,
                         const IFuzzySearchCtx& table);
// Words cost nothing if the last frame of the first one comes before the first frame of the second
// one. Both count what wasn't heard of a word.
std::int64_t FindLastFrame(const FuzzySearchItem& item, const IFuzzySearchCtx& table);
std::int64_t FindFirstFrame(const FuzzySearchItem& item, const IFuzzySearchCtx& table);

}  // namespace tessal

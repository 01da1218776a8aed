// Words of a grammar that stands inside a table: some are values of the table, the others belong to
// the grammar.
#pragma once

#include "tessal/result/n_best_result.h"
#include "tessal/tablectx/fuzzy_search_ctx.h"

namespace tessal {

// Registers both with the first pass of `rows`, as two results. A word is a value when its text has
// U+FFFD behind a text of the table, or when the table's own tree numbered it. Labels are those of
// the context that was searched, and frame totals are in the result already. `table`: the context
// of the table.
//
// InternalError when words should be known by user ids, and there are none.
void MatchFstResult(IFuzzySearchCtx& rows, const NBestResult& result, ICtx& table);

}  // namespace tessal

// Selects rows of a table by what stands in their columns, as in
//
//     town="New York" and open=1
//
// An expression is one or more clauses, joined by "and" or "AND"; each names a column and a value.
// A value ends at a space, unless it stands between double quotes. Integers are decimal, or
// hexadecimal behind 0x. It has fewer than 256 characters.
#pragma once

#include <string_view>

#include "tessal/tablectx/activation_groups.h"
#include "tessal/tablectx/columns.h"

namespace tessal {

// Replaces `to` by the rows that fit all clauses. Unless the answer is Done, `to` is empty.
// `keepsTextsApart` tells whether the table has texts of two kinds (table_strings.h).
ActivationStatus SelectRows(std::string_view expression, IColumnSet& table, ITableStrings& strings,
                            bool keepsTextsApart, RowRanges& to);

}  // namespace tessal

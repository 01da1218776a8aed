// Results of first searches that have found nothing for a second one. They are of the kind that the
// second one would have had.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

// Tells, too, whether the search was ended before it could find anything.
Ref<IResult> MakeEmptyWords(const IDecoder& search);
Ref<IResult> MakeEmptyLetters(const IDecoder& search);
// REQUIRES: the search of a table, or of a grammar that has one in its slots.
Ref<IResult> MakeEmptyRows(const IDecoder& search);

}  // namespace tessal

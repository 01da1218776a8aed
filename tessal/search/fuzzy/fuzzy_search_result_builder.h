// Reads rows out of a finished search in a table.
#pragma once

#include "tessal/result/fm_sem_result.h"
#include "tessal/search/decoder.h"
#include "tessal/tablectx/search/fuzzy_search.h"

namespace tessal {

// The decoder of a table: lends what it searches with.
class IFuzzySearchDecoder {
 public:
  virtual ~IFuzzySearchDecoder() = default;
  virtual const FuzzySearch& BorrowSearch() const = 0;
};

// Makes an FMSemResult. Of each candidate there is an interpretation with all of its rows, and one
// for each row alone, if the table asks for that.
class FuzzySearchResultBuilder final : public IResultBuilder {
 public:
  // REQUIRES: an IFuzzySearchDecoder whose search has run.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrCandidates,
                     std::uint32_t endOfSpeechFrame) override;
};

// The same. `confidenceScale` 0: that of the model. `search` has run, and its data isn't released.
Ref<FMSemResult> FillSemResult(const FuzzySearch& search, std::uint32_t nbrCandidates,
                               std::uint32_t endOfSpeechFrame, std::uint32_t confidenceScale = 0);

}  // namespace tessal

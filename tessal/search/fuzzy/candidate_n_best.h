// The candidates of a search for rows as sentences, for those who want words instead of rows.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "tessal/result/n_best_result.h"
#include "tessal/search/fuzzy/candidate_names.h"
#include "tessal/tablectx/search/fuzzy_search.h"

namespace tessal {

// A word or a marker of a candidate, with its names.
struct FuzzyCandidateDetails {
  std::optional<std::string> tableText;  // of a word in a row: the name of the field
  NBestItem item;
  std::uint8_t cellLength = FuzzySearchItem::kUnknown;
  std::uint8_t position = FuzzySearchItem::kUnknown;
};

FuzzyCandidateDetails FetchCandidateDetails(const CandidateNames& names,
                                            const FuzzySearchItem& item);

// A hypothesis for each candidate, in which words of one field stand in a tag with its name. The
// result has no context. `confidenceScale` 0: that of the model.
Ref<NBestResult> FillNBestResult(const FuzzySearch& search, std::uint32_t confidenceScale = 0);

}  // namespace tessal

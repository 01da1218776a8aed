// Reads the JSON form of n-best results (n_best_json.h).
#pragma once

#include "tessal/result/json/result_builder.h"

namespace tessal {

// The result has no context. It says what the text says, but for tags, whose opening marker ends
// where it begins and whose closing marker begins where it ends, and for labels: an item's label is
// the low word of its user id.
//
// Numbers from -2^31 to 2^32 - 1 are taken; a hypothesis must have an item.
class JSONNBestResultBuilder final : public JSONResultBuilder {
 public:
  std::string_view GetResultType() const override { return "NBest"; }
  Ref<IResult> Parse(std::string_view text) override;  // an NBestResult
};

}  // namespace tessal

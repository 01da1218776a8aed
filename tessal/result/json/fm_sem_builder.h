// Reads the JSON form of what was said to a table (fm_sem_result.h).
#pragma once

#include "tessal/result/json/result_builder.h"

namespace tessal {

// The result has no context and no frames: its times are those of the text, whoever maps them. A
// text must name a start rule; different lists of the rows of one column aren't read.
class JSONFMSemResultBuilder final : public JSONResultBuilder {
 public:
  std::string_view GetResultType() const override { return "Table"; }
  Ref<IResult> Parse(std::string_view text) override;  // an FMSemResult
};

}  // namespace tessal

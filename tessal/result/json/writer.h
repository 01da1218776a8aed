// Writes JSON text, without spaces.
#pragma once

#include <string>

#include "tessal/result/json/push_parser.h"

namespace tessal {

// Texts of grammars need not be UTF-8; what isn't is written as U+FFFD, so that the text as a whole
// can always be read.
class JSONWriter final : public JSONHandler {
 public:
  // REQUIRES: the tokens are those of one value, and of no text that is no JSON. Of the type Other
  // nothing is known but that; it is written as null.
  void OnToken(const JSONToken& token) override;

  std::string Take() && { return std::move(text_); }

 private:
  void WriteString(std::string_view string);

  std::string text_;
  bool needsComma_ = false;
};

}  // namespace tessal

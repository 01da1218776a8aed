// Makes results out of JSON texts.
#pragma once

#include <optional>
#include <string_view>

#include "tessal/platform/logger.h"
#include "tessal/result/json/push_parser.h"
#include "tessal/result/result.h"

namespace tessal {

// Texts come from outside. One that can't be read is no failure: it gives no result, and the
// logger, if there is one, hears what is wrong.
class JSONResultBuilder {
 public:
  virtual ~JSONResultBuilder() = default;

  // The "_resultType" of the texts that it reads; "*": it takes any.
  virtual std::string_view GetResultType() const = 0;
  // Null when the text is no such result.
  virtual Ref<IResult> Parse(std::string_view text) = 0;

  // The logger must outlive the builder or be replaced.
  virtual void SetLogger(EventLogger* logger) noexcept { logger_ = logger; }

 protected:
  // Logs a problem, and the text when it is about the whole of it. A line longer than 2000 bytes
  // becomes several.
  void ReportError(std::string_view message,
                   std::optional<std::string_view> text = std::nullopt) const;

 private:
  EventLogger* logger_ = nullptr;
};

}  // namespace tessal

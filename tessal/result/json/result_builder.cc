/*
 * Passes a builder's problems to its logger, if it has one, in pieces of limited length.
 */
#include "tessal/result/json/result_builder.h"

#include <string>

namespace tessal {
namespace {

constexpr EventId kJSONResultProblem = 0xac8088f6;
constexpr std::size_t kMaxLineBytes = 2000;

}  // namespace

void JSONResultBuilder::ReportError(std::string_view message,
                                    std::optional<std::string_view> text) const {
  if (logger_ == nullptr) return;
  std::string line(message);
  if (text) line.append("; JSON = ").append(*text);
  // 4500 bytes become pieces of 2000, 2000 and 500. The prefix of the later ones comes on top of
  // the limit.
  for (std::size_t begin = 0; begin < line.size(); begin += kMaxLineBytes) {
    const std::string piece = line.substr(begin, kMaxLineBytes);
    logger_->LogText(kJSONResultProblem,
                     begin == 0 ? piece : "Continuation of the previous log line : " + piece);
  }
}

}  // namespace tessal

/*
 * Appends each token to one growing text, so nothing is kept of the structure but whether a comma
 * is due. Keys and strings both go through WriteString, which first repairs their UTF-8 and then
 * lets Boost quote and escape them.
 */
#include "tessal/result/json/writer.h"

#include <algorithm>
#include <boost/json/serialize.hpp>

#include "tessal/platform/utf8.h"

namespace tessal {
namespace {

// A length of 0 marks a bad start: one byte is dropped for one U+FFFD, and reading resumes at the
// next byte, so the loop always advances.
std::string ReplaceInvalid(std::string_view text) {
  std::string valid;
  valid.reserve(text.size());
  while (!text.empty()) {
    const std::size_t length = Utf8CharacterLength(text);
    valid += length != 0 ? text.substr(0, length) : std::string_view("\xEF\xBF\xBD");
    text.remove_prefix(std::max<std::size_t>(length, 1));
  }
  return valid;
}

// Tokens have integers modulo 2^32. How well words fit a grammar is told by numbers that may be
// negative.
bool IsSigned(std::string_view key) { return key == "_lmScore" || key == "__lmScore"; }

}  // namespace

void JSONWriter::WriteString(std::string_view string) {
  text_ += boost::json::serialize(boost::json::string_view(ReplaceInvalid(string)));
}

void JSONWriter::OnToken(const JSONToken& token) {
  using enum JSONToken::Kind;
  const bool isEnd = token.kind == ObjectEnd || token.kind == ArrayEnd;
  if (needsComma_ && !isEnd) text_ += ',';
  // A pair may have an empty key, which must still be written as "". Elsewhere an empty key means
  // none.
  if (token.kind == Pair || !token.key.empty()) {
    WriteString(token.key);
    text_ += ':';
  }
  needsComma_ = token.kind != ObjectStart && token.kind != ArrayStart;
  switch (token.kind) {
    case ObjectStart:
      text_ += '{';
      break;
    case ObjectEnd:
      text_ += '}';
      break;
    case ArrayStart:
      text_ += '[';
      break;
    case ArrayEnd:
      text_ += ']';
      break;
    case Pair:
    case ArrayValue:
    case Value:
      if (token.type == JSONToken::Type::String) {
        WriteString(token.string);
      } else if (token.type == JSONToken::Type::Integer) {
        // 0xFFFFFFFF is written as -1 under "_lmScore", but as 4294967295 under "_conf".
        text_ += IsSigned(token.key) ? std::to_string(static_cast<std::int32_t>(token.integer))
                                     : std::to_string(token.integer);
      } else {
        text_ += "null";
      }
      break;
    case Error:
      break;
  }
}

}  // namespace tessal

#include "result/json/writer.h"

#include <algorithm>
#include <boost/json/serialize.hpp>

namespace tessal {
namespace {

// The bytes of the UTF-8 character with which `text` begins; 0: it begins with none.
std::size_t CharacterLength(std::string_view text) noexcept {
  const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
  const std::size_t length = byte(0) < 0x80 ? 1 : byte(0) < 0xE0 ? 2 : byte(0) < 0xF0 ? 3 : 4;
  if (length == 1) return 1;
  if (byte(0) < 0xC2 || byte(0) > 0xF4 || length > text.size()) return 0;
  for (std::size_t i = 1; i < length; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return 0;
  }
  // Longer than need be, surrogates, and what lies behind the last character.
  const bool isRefused =
      (byte(0) == 0xE0 && byte(1) < 0xA0) || (byte(0) == 0xED && byte(1) >= 0xA0) ||
      (byte(0) == 0xF0 && byte(1) < 0x90) || (byte(0) == 0xF4 && byte(1) >= 0x90);
  return isRefused ? 0 : length;
}

std::string ReplaceInvalid(std::string_view text) {
  std::string valid;
  valid.reserve(text.size());
  while (!text.empty()) {
    const std::size_t length = CharacterLength(text);
    valid += length != 0 ? text.substr(0, length) : std::string_view("\xEF\xBF\xBD");
    text.remove_prefix(std::max<std::size_t>(length, 1));
  }
  return valid;
}

}  // namespace

void JSONWriter::WriteString(std::string_view string) {
  text_ += boost::json::serialize(boost::json::string_view(ReplaceInvalid(string)));
}

void JSONWriter::OnToken(const JSONToken& token) {
  using enum JSONToken::Kind;
  const bool isEnd = token.kind == ObjectEnd || token.kind == ArrayEnd;
  if (needsComma_ && !isEnd) text_ += ',';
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
        text_ += std::to_string(token.integer);
      } else {
        text_ += "null";
      }
      break;
    case Error:
      break;
  }
}

}  // namespace tessal

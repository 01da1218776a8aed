// 64-bit integers of a table, which are kept as texts: hexadecimal, in small letters, without zeros
// in front.
#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tessal {

inline std::string Int64ToText(std::uint64_t value) {
  char text[16];
  return {text, std::to_chars(text, text + sizeof text, value, 16).ptr};
}

// Nothing when the text is no such number.
inline std::optional<std::uint64_t> TextToInt64(std::string_view text) noexcept {
  std::uint64_t value = 0;
  const char* const end = text.data() + text.size();
  const auto [behind, error] = std::from_chars(text.data(), end, value, 16);
  if (error != std::errc() || behind != end) return std::nullopt;
  return value;
}

}  // namespace tessal

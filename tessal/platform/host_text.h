// Texts that hosts hand in.
#pragma once

#include <concepts>
#include <string_view>

namespace tessal {

// A view that ends at the first zero, as stored texts do: a host may have given the size of a
// buffer for the length of the text in it.
class HostText : public std::string_view {
 public:
  constexpr HostText() = default;
  template <std::convertible_to<std::string_view> Text>
  constexpr HostText(const Text& text) : std::string_view(text) {
    *static_cast<std::string_view*>(this) = substr(0, find('\0'));
  }
};

}  // namespace tessal

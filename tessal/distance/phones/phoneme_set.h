// The phone alphabet of a model and the rules that rewrite texts, as they are stored.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace tessal {

struct AcModPhonemeSet {
  std::uint16_t nbrSymbols = 0;
  std::uint16_t nbrRules = 0;
  std::uint16_t symbolWidth = 0;
  std::uint16_t ruleWidth = 0;
  // Whether the model has such a section, be it an empty one.
  bool hasRules = false;
  bool hasSymbols = false;
  std::span<const char> rules;    // pattern, replacement, ...: ruleWidth bytes each, NUL-padded
  std::span<const char> symbols;  // symbolWidth bytes each, NUL-padded

  // The name of a phone. Empty when it has none: a model needn't tell any.
  std::string_view NameOf(std::size_t phone) const noexcept {
    if (!hasSymbols || phone >= nbrSymbols) return {};
    const std::string_view field(symbols.data() + phone * symbolWidth, symbolWidth);
    return field.substr(0, field.find('\0'));
  }
};

}  // namespace tessal

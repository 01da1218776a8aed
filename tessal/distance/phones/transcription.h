// Pronunciations as grammars describe them to the acoustic model.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <string_view>
#include <vector>

namespace tessal {

using PhoneId = std::uint16_t;

enum class TranscriptionType : std::uint32_t {
  Text = 1,    // phone symbols, stress marks, "#" between words and "_" between parts
  Units = 2,   // a list of units, passed on as it is
  Phones = 8,  // a list of phone ids
};

// One item of a pronunciation; it does not own what it points at.
struct TranscriptionItem {
  TranscriptionType type = TranscriptionType::Phones;
  std::string_view text;            // of Text
  std::span<const PhoneId> phones;  // of Units and Phones
};

// The phone lists of one text; each is a Phones item.
using TranscriptionUnits = std::pmr::vector<std::pmr::vector<PhoneId>>;

}  // namespace tessal

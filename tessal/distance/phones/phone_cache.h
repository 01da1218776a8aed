// The phones of texts that were converted lately.
//
// A table of slots of one size, allocated once. Each text has one slot, which its hash value
// chooses, and takes it from whatever was there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "tessal/distance/phones/transcription.h"
#include "tessal/platform/memory.h"

namespace tessal {

class PhoneCache {
 public:
  // A text with its NUL, and its phones, may each take up to `entrySize` bytes.
  // REQUIRES: slots and entrySize are not 0.
  PhoneCache(std::size_t slots, std::size_t entrySize, MemoryResource* resource);

  // Good until the next Add.
  std::optional<std::span<const PhoneId>> Find(std::string_view text) const noexcept;

  // Does nothing when the text or its phones are too long, or when there are no phones.
  void Add(std::string_view text, std::span<const PhoneId> phones) noexcept;

 private:
  std::size_t SlotOf(std::string_view text) const noexcept;

  std::size_t entrySize_;
  std::pmr::vector<std::uint16_t> counts_;  // phones in each slot; 0: the slot is free
  std::pmr::vector<char> texts_;
  std::pmr::vector<PhoneId> phones_;
};

}  // namespace tessal

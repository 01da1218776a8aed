// Remembers, for each state and parameter set, which mixture components were best when all of them
// were last evaluated.
//
// An entry holds two or four component indices within the set: one byte each, or half a byte where
// the set has no state with more than 16 components (then the first index is in the low half). All
// bytes 0 means empty: two different indices are never both 0.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "tessal/platform/memory.h"

namespace tessal {

class SelectionCache {
 public:
  explicit SelectionCache(MemoryResource* resource) : sets_(resource), bytes_(resource) {}

  // Adds the entries of the next set. `slots` is 2 or 4; `indexBits` are enough for each index.
  void AddSet(std::uint32_t nbrStates, std::uint32_t slots, std::uint32_t indexBits) {
    const bool packed = indexBits <= 4;
    const std::uint32_t entrySize = packed ? slots / 2 : slots;
    sets_.push_back({bytes_.size(), entrySize, packed});
    bytes_.resize(bytes_.size() + std::size_t{nbrStates} * entrySize);
  }

  // The components of a state; false when none are known. REQUIRES: Slots <= the set's slots.
  template <std::size_t Slots>
  bool Load(std::uint32_t set, std::uint32_t state,
            std::array<std::uint32_t, Slots>& components) const noexcept {
    const Set& place = sets_[set];
    const std::uint8_t* const entry = bytes_.data() + place.begin + state * place.entrySize;
    if (place.packed) {
      if (entry[0] == 0) return false;
      for (std::size_t i = 0; i < Slots; i++) components[i] = entry[i / 2] >> (i % 2 * 4) & 15u;
    } else {
      if (entry[0] == 0 && entry[1] == 0) return false;
      std::copy_n(entry, Slots, components.begin());
    }
    return true;
  }

  template <std::size_t Slots>
  void Store(std::uint32_t set, std::uint32_t state,
             const std::array<std::uint32_t, Slots>& components) noexcept {
    const Set& place = sets_[set];
    std::uint8_t* const entry = bytes_.data() + place.begin + state * place.entrySize;
    for (std::size_t i = 0; i < Slots; i++) {
      if (!place.packed) {
        entry[i] = static_cast<std::uint8_t>(components[i]);
      } else if (i % 2 == 0) {
        entry[i / 2] = static_cast<std::uint8_t>(components[i + 1] << 4 | components[i]);
      }
    }
  }

  void Clear() noexcept { std::fill(bytes_.begin(), bytes_.end(), std::uint8_t{0}); }

  std::span<std::uint8_t> bytes() noexcept { return bytes_; }
  std::span<const std::uint8_t> bytes() const noexcept { return bytes_; }

 private:
  struct Set {
    std::size_t begin;
    std::uint32_t entrySize;
    bool packed;
  };

  std::pmr::vector<Set> sets_;
  std::pmr::vector<std::uint8_t> bytes_;
};

}  // namespace tessal

/*
 * Keeps phones by the hash of their text, in three parallel tables indexed by slot. Find and Add
 * choose the slot alike, and since different texts can share one, Find also compares the stored
 * text.
 */
#include "tessal/distance/phones/phone_cache.h"

#include <algorithm>
#include <cstring>

namespace tessal {

PhoneCache::PhoneCache(std::size_t slots, std::size_t entrySize, MemoryResource* resource)
    : entrySize_(entrySize),
      counts_(slots, 0, resource),
      texts_(slots * entrySize, resource),
      phones_(slots * (entrySize / sizeof(PhoneId)), resource) {}

std::size_t PhoneCache::SlotOf(std::string_view text) const noexcept {
  std::uint32_t hash = 0;
  // The cast gives the same slot whether char is signed or not. "ab" gives 97 * 33 + 98 = 3299,
  // which is slot 4 of 5.
  for (const char c : text) hash = hash * 33 + static_cast<unsigned char>(c);
  return hash % counts_.size();
}

std::optional<std::span<const PhoneId>> PhoneCache::Find(std::string_view text) const noexcept {
  if (text.size() >= entrySize_) return std::nullopt;
  const std::size_t slot = SlotOf(text);
  const char* const stored = texts_.data() + slot * entrySize_;
  // An unused slot holds an empty string, which would match an empty text; the count rules that
  // out.
  if (counts_[slot] == 0 || text != stored) return std::nullopt;
  return std::span(phones_).subspan(slot * (entrySize_ / sizeof(PhoneId)), counts_[slot]);
}

void PhoneCache::Add(std::string_view text, std::span<const PhoneId> phones) noexcept {
  // The size tests come before any write, so a text that doesn't fit leaves the slot's former one
  // in place.
  if (phones.empty() || phones.size() > entrySize_ / sizeof(PhoneId)) return;
  if (text.size() >= entrySize_) return;
  const std::size_t slot = SlotOf(text);
  char* const stored = texts_.data() + slot * entrySize_;
  std::copy(text.begin(), text.end(), stored);
  stored[text.size()] = '\0';
  std::copy(phones.begin(), phones.end(),
            phones_.begin() + static_cast<std::ptrdiff_t>(slot * (entrySize_ / sizeof(PhoneId))));
  counts_[slot] = static_cast<std::uint16_t>(phones.size());
}

}  // namespace tessal

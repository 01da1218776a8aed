// A hash set that numbers its entries.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <stdexcept>
#include <utility>
#include <vector>

namespace tessal::fst {

// Where hashes start: another number in every run of the program. So nobody can make data whose
// entries all meet in one place of a table.
std::uint64_t MakeHashSeed() noexcept;
inline const std::uint64_t kHashSeed = MakeHashSeed();

// Mixes 32-bit words into a hash whose every bit depends on all words so far, in order.
template <class... Words>
constexpr std::uint64_t MixWords(std::uint64_t hash, Words... words) noexcept {
  ((hash = (hash ^ static_cast<std::uint32_t>(words)) * 0xD6E8FEB86659FD93, hash ^= hash >> 32),
   ...);
  return hash;
}
template <class... Words>
std::uint64_t HashWords(Words... words) noexcept {
  return MixWords(kHashSeed, words...);
}

// The n-th distinct entry has index n, for good: entries are never removed but all at once.
//
// Entries are found by anything that `Hash` and `Equal` understand: `hash(key)` gives 64 well mixed
// bits (see HashWords), equal for entries and keys that belong together, and `equal(entry, key)`
// compares. Both may hold state and may throw, which leaves the set as it was. Each entry is hashed
// once: half of its hash is kept, and most comparisons of unequal entries end there.
template <class Entry, class Hash, class Equal = std::equal_to<>>
class IndexedSet {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  explicit IndexedSet(Hash hash = Hash(), Equal equal = Equal())
      : hash_(std::move(hash)), equal_(std::move(equal)) {}

  std::uint32_t size() const noexcept { return static_cast<std::uint32_t>(entries_.size()); }
  bool empty() const noexcept { return entries_.empty(); }

  // REQUIRES: index < size(). References are good until an entry is added. What the hash and the
  // comparison look at must not be changed.
  const Entry& operator[](std::uint32_t index) const noexcept { return entries_[index]; }
  Entry& operator[](std::uint32_t index) noexcept { return entries_[index]; }

  // In the order of their indexes.
  auto begin() const noexcept { return entries_.begin(); }
  auto end() const noexcept { return entries_.end(); }

  // The index of the entry, or kNone.
  template <class Key>
  std::uint32_t Find(const Key& key) const {
    if (entries_.empty()) return kNone;
    return slots_[FindSlot(HashOf(key), key)].index;
  }

  // The index of the entry that equals `key`, which is made from `key` when there is none yet; and
  // whether it was made.
  template <class Key>
  std::pair<std::uint32_t, bool> FindOrAdd(Key&& key) {
    // At most two thirds of the slots are ever in use.
    if (entries_.size() >= slots_.size() / 3 * 2) Rehash(slots_.empty() ? 16 : 2 * slots_.size());
    const std::uint32_t hash = HashOf(std::as_const(key));
    Slot& slot = slots_[FindSlot(hash, std::as_const(key))];
    if (slot.index != kNone) return {slot.index, false};
    if (entries_.size() >= kNone) throw std::length_error("IndexedSet");
    entries_.emplace_back(std::forward<Key>(key));
    slot = {hash, size() - 1};
    return {slot.index, true};
  }

  // Begins to read the memory that a search for the key needs first, and doesn't wait for it.
  // Always inlined, since g++ takes a function that only prefetches for one that does nothing.
  template <class Key>
  [[gnu::always_inline]] void Prefetch(const Key& key) const {
    if (!slots_.empty()) __builtin_prefetch(&slots_[HashOf(key) & (slots_.size() - 1)]);
  }

  void Reserve(std::uint32_t count) {
    entries_.reserve(count);
    if (SlotsFor(count) > slots_.size()) Rehash(SlotsFor(count));
  }

  // Keeps the memory, but costs no more than the entries that are there: a set that was large once
  // is soon as quick again as a small one.
  void Clear() noexcept {
    slots_.resize(std::min(slots_.size(), SlotsFor(entries_.size())));
    std::ranges::fill(slots_, Slot{});
    entries_.clear();
  }

  std::size_t MemoryInUse() const noexcept {
    return entries_.capacity() * sizeof(Entry) + slots_.capacity() * sizeof(Slot);
  }

 private:
  struct Slot {
    std::uint32_t hash = 0;
    std::uint32_t index = kNone;
  };

  static constexpr std::size_t SlotsFor(std::size_t count) noexcept {
    return std::bit_ceil(count / 2 * 3 + 16);
  }

  template <class Key>
  std::uint32_t HashOf(const Key& key) const {
    const std::uint64_t hash = hash_(key);
    return static_cast<std::uint32_t>(hash ^ (hash >> 29));
  }

  // The slot of the entry, or the free one where it belongs.
  template <class Key>
  std::size_t FindSlot(std::uint32_t hash, const Key& key) const {
    const std::size_t mask = slots_.size() - 1;
    std::size_t at = hash & mask;
    while (slots_[at].index != kNone &&
           (slots_[at].hash != hash || !equal_(entries_[slots_[at].index], key))) {
      at = (at + 1) & mask;
    }
    return at;
  }

  void Rehash(std::size_t nbrSlots) {
    std::vector<Slot> slots(nbrSlots);
    const std::size_t mask = nbrSlots - 1;
    for (const Slot& slot : slots_) {
      if (slot.index == kNone) continue;
      std::size_t at = slot.hash & mask;
      while (slots[at].index != kNone) at = (at + 1) & mask;
      slots[at] = slot;
    }
    slots_ = std::move(slots);
  }

  std::vector<Entry> entries_;
  std::vector<Slot> slots_;  // a power of two
  [[no_unique_address]] Hash hash_;
  [[no_unique_address]] Equal equal_;
};

}  // namespace tessal::fst

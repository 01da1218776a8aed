// The unit sequences of which a grammar's network consists.
//
// A network says what it recognises by entry ids. Each entry is a short sequence of the acoustic
// model's units, made either from a phone in its context or from plain units. Equal ones share an
// entry, so that a decoder scores them once.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "tessal/distance/phones/context_units.h"
#include "tessal/distance/phones/phonetic_tree.h"
#include "tessal/platform/bytes.h"

namespace tessal {

class AcMod;  // ac_mod.h

// Type flags. They are stored; those without a name are kept and mean nothing here.
//
// How phones in context are remembered: by default the latest ones, with HMMDICT_FLAG_KEYTABLE all
// of them, and with HMMDICT_FLAG_CENTREONLY beside it only by centre and position: whatever context
// asks first decides for all others.
inline constexpr std::uint32_t HMMDICT_FLAG_CENTREONLY = 1;
inline constexpr std::uint32_t HMMDICT_FLAG_KEYTABLE = 2;
// Phones in context are entered with phone 0 as their centre.
inline constexpr std::uint32_t HMMDICT_FLAG_NOCENTRE = 8;
// The units of phones in context are kept in reverse order, for a search that runs backward.
inline constexpr std::uint32_t HMMDICT_FLAG_REVERSED = 16;
// Phones are stored with 16 bits instead of 8. Set by the dictionary itself where it is needed.
inline constexpr std::uint32_t HMMDICT_FLAG_WIDEUNITS = 32;

class HMMDictEntry {
 public:
  HMMDictEntry(PhoneId centre, std::span<const UnitId> units) noexcept
      : units_(units.data()), length_(static_cast<std::uint16_t>(units.size())), centre_(centre) {}

  std::span<const UnitId> units() const noexcept { return {units_, length_}; }
  // The phone that has these units; ContextUnits::kNoPhone for a plain sequence.
  PhoneId centre() const noexcept { return centre_; }

  friend bool operator==(const HMMDictEntry& a, const HMMDictEntry& b) noexcept;

 private:
  const UnitId* units_;
  std::uint16_t length_;
  PhoneId centre_;
};

// Entries are numbered from 0 in the order in which they were added, and never removed.
//
// Failures of all that adds entries: a LimitError when there are too many, an ArgError for units
// that the model doesn't have.
class HMMDict final : public ContextUnits {
 public:
  using EntryId = std::uint16_t;
  static constexpr std::size_t kMaxEntries = 65535;  // 0xFFFF is never an id
  static constexpr std::size_t kMaxUnits = 248;      // of an entry that is added

  // An empty dictionary. `model` may be null, which leaves only plain sequences, and must outlive
  // the dictionary. LimitError for a model of 1024 phones or more, DataError for unknown flags.
  explicit HMMDict(const AcMod* model, std::uint32_t typeFlags = 0);

  // Reads the body of a stored section. DataError when it is damaged.
  HMMDict(std::span<const std::byte> section, const AcMod* model);

  // A copy with the same ids and the source's flags, HMMDICT_FLAG_REVERSED excepted, and those
  // given. Where the copy differs from the source in that one, all units change their order.
  HMMDict(const HMMDict& source, std::uint32_t typeFlags);
  // A copy with only those entries for which `isKept` says so, in the same order.
  HMMDict(const HMMDict& source, const std::vector<bool>& isKept);
  // The ids that these entries have in the copy.
  static std::vector<EntryId> NumberKept(const std::vector<bool>& isKept);

  HMMDict(const HMMDict&) = delete;
  HMMDict& operator=(const HMMDict&) = delete;

  // Appends the body of a section to `out`.
  void WriteBuffer(ByteWriter& out) const;

  std::uint32_t GetTypeFlags() const noexcept { return typeFlags_; }
  // How many entries there may be from now on: some grammars can't store kMaxEntries.
  void SetMaxEntries(std::size_t count) noexcept { maxEntries_ = count; }

  // Entry units stay where they are as long as the dictionary; entries until one is added.
  std::size_t size() const noexcept { return entries_.size(); }
  // REQUIRES: entry < size().
  const HMMDictEntry& operator[](std::size_t entry) const noexcept { return entries_[entry]; }
  std::span<const HMMDictEntry> entries() const noexcept { return entries_; }

  // Finds or adds an entry of another dictionary that has its units in the same order.
  EntryId FindOrAdd(const HMMDictEntry& entry);

  // Finds or adds a plain sequence, in the order given whatever the flags say.
  EntryId AddUnitSequence(std::span<const UnitId> units);

  // Finds or adds a phone between two others. Costs a table look-up for a phone in context that is
  // remembered. InternalError 0x7de65153 without a model; failures of the phonetic tree.
  EntryId GetContextUnitEntry(PhoneId left, PhoneId centre, PhoneId right,
                              PhonePosition position) override;

  // The entry of the phone "#" among unknown neighbours; nothing when there is none.
  std::optional<EntryId> FindBoundaryEntry() const;

  PhoneId GetCentreUnit(std::uint32_t entry) const override {
    return entry < entries_.size() ? entries_[entry].centre() : kNoPhone;
  }
  std::vector<PhoneId> FetchCentreUnits(std::span<const EntryId> entries) const;

  // Adds what `other` has and this dictionary hasn't, all or nothing. Returns the id here of each
  // of its entries. From then on only the latest phones in context are remembered. REQUIRES: both
  // have their units in the same order.
  std::vector<EntryId> Merge(const HMMDict& other);

  // From now on, leave out the run of equal units with which a phone begins behind a word boundary
  // or ends before one, unless it has no others. Copies don't.
  void SetTrimAtWordStart() noexcept { SetTrim(trimAtWordStart_); }
  void SetTrimAtWordEnd() noexcept { SetTrim(trimAtWordEnd_); }

 private:
  struct ContextUnitKey {
    PhoneId left;
    PhoneId centre;
    PhoneId right;
    PhonePosition position;
  };
  struct Remembered {
    std::uint64_t key;
    EntryId entry;
  };
  struct HashEntry {
    std::size_t operator()(const HMMDictEntry& entry) const noexcept;
  };

  bool HasUnits(std::span<const UnitId> units) const noexcept;
  std::optional<EntryId> Find(const HMMDictEntry& entry) const;
  EntryId Append(const HMMDictEntry& entry);
  void RemoveFrom(std::size_t newSize) noexcept;

  std::pmr::vector<UnitId> BuildContextUnitSequence(const ContextUnitKey& key) const;
  HMMDictEntry ContextUnitEntry(PhoneId centre, std::span<const UnitId> units) const noexcept;

  std::uint64_t PackKey(const ContextUnitKey& key) const noexcept;
  std::optional<EntryId> Recall(const ContextUnitKey& key);
  void Remember(const ContextUnitKey& key, EntryId entry);
  void ForgetAll() noexcept;
  void SetTrim(bool& option) noexcept {
    option = true;
    ForgetAll();
  }

  const AcMod* model_;
  std::uint32_t typeFlags_;
  std::size_t maxEntries_ = kMaxEntries;
  bool trimAtWordStart_ = false;
  bool trimAtWordEnd_ = false;

  std::pmr::monotonic_buffer_resource units_;
  std::vector<HMMDictEntry> entries_;
  boost::unordered_flat_map<HMMDictEntry, EntryId, HashEntry> ids_;

  std::list<Remembered> remembered_;  // the latest first
  boost::unordered_flat_map<std::uint64_t, std::list<Remembered>::iterator> rememberedByKey_;
};

}  // namespace tessal

// The stored form, little-endian:
//
//     section = typeFlags:u32 count:u16 entry*
//     entry   = length:u8 centre:u8 unit:u16*              0xFF as centre: none
//     entry   = length:u8 0:u8 centre:u16 unit:u16*        with HMMDICT_FLAG_WIDEUNITS
//
// Two entries, the units 5 and 6 of phone 3 and the plain unit 7:
//
//     00 00 00 00  02 00  02 03 05 00 06 00  01 ff 07 00
#include "tessal/distance/lexicon/hmm_dict.h"

#include <algorithm>
#include <string_view>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/scoring/score_source.h"

namespace tessal {
namespace {

// Bits 7 to 11. Flags with one of them are refused, while other bits without a name are kept: 0x44
// passes and 0x80 doesn't.
constexpr std::uint32_t kUnknownFlags = 0xf80;
constexpr std::size_t kMaxStoredUnits = 253;
constexpr std::uint8_t kNarrowNoPhone = 0xFF;
constexpr std::size_t kMaxLatest = 1999;  // phones in context that are remembered by default

constexpr const char* kDamaged = "Corrupted HMMDICT section";
constexpr const char* kTooLarge = "HMMDICT entry too large";
constexpr const char* kTooMany = "Maximum number of HMM dict entries reached.";

// The phone of that name; phone 0 never counts.
std::optional<PhoneId> FindPhone(const AcModPhonemeSet& phones, std::string_view name) {
  // Counts down to phone 1, so the highest phone wins if a name occurs twice. With no symbols or
  // one, nothing is found.
  for (std::size_t phone = phones.nbrSymbols; phone-- > 1;) {
    if (phones.NameOf(phone) == name) return static_cast<PhoneId>(phone);
  }
  return std::nullopt;
}

}  // namespace

// Compares the units themselves and not where they are, so that an entry over a caller's temporary
// buffer finds its stored equal.
bool operator==(const HMMDictEntry& a, const HMMDictEntry& b) noexcept {
  return a.centre_ == b.centre_ && std::ranges::equal(a.units(), b.units());
}

std::size_t HMMDict::HashEntry::operator()(const HMMDictEntry& entry) const noexcept {
  const auto units = std::as_bytes(entry.units());
  const std::string_view text(reinterpret_cast<const char*>(units.data()), units.size());
  return std::hash<std::string_view>()(text) + entry.centre() * std::size_t{0x9E3779B9};
}

HMMDict::HMMDict(const AcMod* model, std::uint32_t typeFlags)
    : model_(model), typeFlags_(typeFlags) {
  if ((typeFlags & kUnknownFlags) != 0) {
    throw DataError("Unknown type flag in HMM Dictionary header");
  }
  const std::size_t phones = model == nullptr ? 0 : model->BorrowPhonemeSet().nbrSymbols;
  if (phones >= 1024) throw LimitError("Too many speech units.");
  // 255 phones are numbered 0 to 254 and fit into a byte; with 256 the last one would be
  // kNarrowNoPhone.
  if (phones > 255) typeFlags_ |= HMMDICT_FLAG_WIDEUNITS;
}

// The flags are read twice: first by a temporary reader, so that the other constructor checks them
// before any entry is read, then again to get past them.
HMMDict::HMMDict(std::span<const std::byte> section, const AcMod* model)
    : HMMDict(model, ByteReader(section, kDamaged).U32()) {
  ByteReader reader(section, kDamaged);
  // As it was stored: this dictionary may have become a wide one.
  const bool wide = (reader.U32() & HMMDICT_FLAG_WIDEUNITS) != 0;
  const std::size_t count = reader.U16();
  // The smallest entry has no units and takes 2 bytes, or 4 in the wide form. A count beyond that
  // is refused before memory is reserved for it.
  reader.Require(count, wide ? 4 : 2);
  entries_.reserve(count);
  ids_.reserve(count);
  std::vector<UnitId> units;
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t length = reader.U8();
    if (length > kMaxStoredUnits) throw DataError(kTooLarge);
    PhoneId centre = reader.U8();
    if (wide) {
      centre = reader.U16();
    } else if (centre == kNarrowNoPhone) {
      centre = kNoPhone;
    }
    reader.ReadArray<UnitId>(length, units);
    reader.Check(HasUnits(units));
    // Append and not FindOrAdd: a repeated entry must keep its own number, as ids are positions in
    // the section.
    Append({centre, units});
  }
}

HMMDict::HMMDict(const HMMDict& source, std::uint32_t typeFlags)
    : HMMDict(source.model_, (source.typeFlags_ & ~HMMDICT_FLAG_REVERSED) | typeFlags) {
  // Compares the flags before and after. A source with 16 | 4 and 0 given makes 4 here, so the
  // units turn; with 16 given they stay.
  const bool reverse = ((source.typeFlags_ ^ typeFlags_) & HMMDICT_FLAG_REVERSED) != 0;
  entries_.reserve(source.size());
  ids_.reserve(source.size());
  std::vector<UnitId> units;
  for (const HMMDictEntry& entry : source.entries_) {
    units.assign(entry.units().begin(), entry.units().end());
    if (reverse) std::ranges::reverse(units);
    Append({entry.centre(), units});
  }
}

// `isKept` needs an element for each entry of the source, since it is read without a range check.
HMMDict::HMMDict(const HMMDict& source, const std::vector<bool>& isKept)
    : HMMDict(source.model_, source.typeFlags_) {
  const auto count = static_cast<std::size_t>(std::ranges::count(isKept, true));
  entries_.reserve(count);
  ids_.reserve(count);
  for (std::size_t i = 0; i != source.size(); ++i) {
    if (isKept[i]) Append(source.entries_[i]);
  }
}

// Counts in the order in which the copy appends. An entry that isn't kept gets 0, like the first
// one that is: true, false, true gives 0, 0, 1. Only `isKept` tells them apart.
std::vector<HMMDict::EntryId> HMMDict::NumberKept(const std::vector<bool>& isKept) {
  std::vector<EntryId> ids(isKept.size());
  EntryId next = 0;
  for (std::size_t i = 0; i != isKept.size(); ++i) {
    if (isKept[i]) ids[i] = next++;
  }
  return ids;
}

void HMMDict::WriteBuffer(ByteWriter& out) const {
  const bool wide = (typeFlags_ & HMMDICT_FLAG_WIDEUNITS) != 0;
  out.U32(typeFlags_);
  out.U16(static_cast<std::uint16_t>(entries_.size()));
  for (const HMMDictEntry& entry : entries_) {
    out.U8(static_cast<std::uint8_t>(entry.units().size()));
    if (wide) {
      out.U8(0);
      out.U16(entry.centre());
    } else {
      // Turns kNoPhone into kNarrowNoPhone. No other centre is cut short, since Append sets the
      // wide flag for one of 255 or more.
      out.U8(static_cast<std::uint8_t>(entry.centre()));
    }
    out.Array(entry.units());
  }
}

HMMDict::EntryId HMMDict::AddUnitSequence(std::span<const UnitId> units) {
  if (units.size() > kMaxUnits) throw LimitError(kTooLarge);
  return FindOrAdd({kNoPhone, units});
}

// A key is remembered only after its entry was found or added, so a failure on the way leaves no
// key behind. A key table is full at 65535 keys, even if they share a few entries.
HMMDict::EntryId HMMDict::GetContextUnitEntry(PhoneId left, PhoneId centre, PhoneId right,
                                              PhonePosition position) {
  const ContextUnitKey key{left, centre, right, position};
  if (const auto entry = Recall(key)) return *entry;
  // Before an entry is added for a key that can't be kept.
  const bool keepsAll = (typeFlags_ & HMMDICT_FLAG_KEYTABLE) != 0;
  if (keepsAll && rememberedByKey_.size() >= kMaxEntries) throw LimitError(kTooMany);
  const auto units = BuildContextUnitSequence(key);
  const EntryId entry = FindOrAdd(ContextUnitEntry(centre, units));
  Remember(key, entry);
  return entry;
}

std::optional<HMMDict::EntryId> HMMDict::FindBoundaryEntry() const {
  if (model_ == nullptr) return std::nullopt;
  const auto boundary = FindPhone(model_->BorrowPhonemeSet(), "#");
  if (!boundary) return std::nullopt;
  const PhoneId anyPhone = model_->BorrowPhoneticTree().anyPhone;
  const ContextUnitKey key{anyPhone, *boundary, anyPhone, kStartsWord | kEndsWord};
  const auto units = BuildContextUnitSequence(key);
  return Find(ContextUnitEntry(*boundary, units));
}

std::vector<PhoneId> HMMDict::FetchCentreUnits(std::span<const EntryId> entries) const {
  std::vector<PhoneId> centres;
  centres.reserve(entries.size());
  for (const EntryId entry : entries) centres.push_back(GetCentreUnit(entry));
  return centres;
}

std::vector<HMMDict::EntryId> HMMDict::Merge(const HMMDict& other) {
  const std::size_t sizeBefore = size();
  const std::uint32_t flagsBefore = typeFlags_;
  const std::size_t count = other.size();  // `other` may be this one
  std::vector<EntryId> map;
  map.reserve(count);
  try {
    for (std::size_t i = 0; i < count; ++i) map.push_back(FindOrAdd(other.entries_[i]));
  } catch (...) {
    // The flags go back too, since a centre of 255 or more may have set the wide one. What is
    // remembered can stay: it names entries below sizeBefore.
    RemoveFrom(sizeBefore);
    typeFlags_ = flagsBefore;
    throw;
  }
  typeFlags_ &= HMMDICT_FLAG_REVERSED | HMMDICT_FLAG_WIDEUNITS;
  // With other flags a phone in context may have another entry.
  if (typeFlags_ != flagsBefore) ForgetAll();
  return map;
}

bool HMMDict::HasUnits(std::span<const UnitId> units) const noexcept {
  if (model_ == nullptr) return true;
  const std::uint32_t nbrStates = model_->GetHeader().NbrStates();
  // The upper bit of a unit doesn't count here: 0x8000 | 40 passes in a model of 41 states. An
  // empty sequence passes as well.
  return std::ranges::all_of(units, [&](UnitId unit) { return StateIndex(unit) < nbrStates; });
}

std::optional<HMMDict::EntryId> HMMDict::Find(const HMMDictEntry& entry) const {
  const auto found = ids_.find(entry);
  if (found == ids_.end()) return std::nullopt;
  return found->second;
}

HMMDict::EntryId HMMDict::FindOrAdd(const HMMDictEntry& entry) {
  if (const auto found = Find(entry)) return *found;
  // Decoders look up a unit's score without another check.
  if (!HasUnits(entry.units())) throw ArgError("No such unit in the acoustic model");
  return Append(entry);
}

// Stored dictionaries may have equal entries; the first of them is the one that is found.
HMMDict::EntryId HMMDict::Append(const HMMDictEntry& entry) {
  if (entries_.size() >= maxEntries_) throw LimitError(kTooMany);
  const auto id = static_cast<EntryId>(entries_.size());
  const auto from = entry.units();
  // The caller's units may be gone after the call. The entry and its key in ids_ view this copy,
  // which stays in place when entries_ grows.
  auto* const units = static_cast<UnitId*>(units_.allocate(from.size_bytes(), alignof(UnitId)));
  std::ranges::copy(from, units);
  const HMMDictEntry& added = entries_.emplace_back(entry.centre(), std::span(units, from.size()));
  try {
    ids_.try_emplace(added, id);
  } catch (...) {
    // Otherwise the entry would have a number but might never be found. Its units remain in units_
    // until the dictionary goes.
    entries_.pop_back();
    throw;
  }
  if (added.centre() >= kNarrowNoPhone && added.centre() != kNoPhone) {
    typeFlags_ |= HMMDICT_FLAG_WIDEUNITS;
  }
  return id;
}

// Erases ids by content, which is right only for entries that FindOrAdd made: erasing a second
// equal entry would take away the id of the first.
void HMMDict::RemoveFrom(std::size_t newSize) noexcept {
  while (entries_.size() > newSize) {
    ids_.erase(entries_.back());
    entries_.pop_back();
  }
}

std::pmr::vector<UnitId> HMMDict::BuildContextUnitSequence(const ContextUnitKey& key) const {
  if (model_ == nullptr) throw InternalError(0x7de65153, "No acoustic model");
  const PhoneticTree& tree = model_->BorrowPhoneticTree();
  const PhoneId phones[] = {key.left, key.centre, key.right};
  std::pmr::vector<UnitId> units;
  tree.MapPhonesToUnits(phones, 1, 1, static_cast<std::uint8_t>(key.position), units);

  const auto differsFrom = [](UnitId unit) { return [unit](UnitId u) { return u != unit; }; };
  const PhoneId pause = tree.pausePhone;
  if (trimAtWordStart_ && key.left == pause && !units.empty()) {
    // Removes the leading run, such as 10 10 from 10 10 12 14 14. A sequence of one unit
    // throughout, like 39 39 39, stays, so a trim never leaves an empty one.
    const auto rest = std::find_if(units.begin(), units.end(), differsFrom(units.front()));
    if (rest != units.end()) units.erase(units.begin(), rest);
  }
  if (trimAtWordEnd_ && key.right == pause && !units.empty()) {
    const auto rest = std::find_if(units.rbegin(), units.rend(), differsFrom(units.back()));
    // rest.base() is the place just behind the last unit that differs: in 12 14 14 that is the
    // first 14, and 12 remains.
    if (rest != units.rend()) units.erase(rest.base(), units.end());
  }
  // Comes after the trims, for which the front must be the phone's start and the back its end.
  if ((typeFlags_ & HMMDICT_FLAG_REVERSED) != 0) std::ranges::reverse(units);
  if (units.size() > kMaxUnits) throw LimitError(kTooLarge);
  return units;
}

// The result only views `units`, so the caller must keep them until the entry has been looked up
// or copied.
HMMDictEntry HMMDict::ContextUnitEntry(PhoneId centre,
                                       std::span<const UnitId> units) const noexcept {
  return {(typeFlags_ & HMMDICT_FLAG_NOCENTRE) != 0 ? PhoneId{0} : centre, units};
}

// From the top down: position, centre, left, right. Position 1, left 1, centre 2 and right 3 make
// 0x0001000200010003, or 0x10002 by centre only. HMMDICT_FLAG_CENTREONLY has no effect without
// HMMDICT_FLAG_KEYTABLE.
std::uint64_t HMMDict::PackKey(const ContextUnitKey& key) const noexcept {
  constexpr std::uint32_t kCentreOnly = HMMDICT_FLAG_KEYTABLE | HMMDICT_FLAG_CENTREONLY;
  const std::uint64_t core = std::uint64_t{key.position} << 16 | key.centre;
  if ((typeFlags_ & kCentreOnly) == kCentreOnly) return core;
  return core << 32 | std::uint64_t{key.left} << 16 | key.right;
}

std::optional<HMMDict::EntryId> HMMDict::Recall(const ContextUnitKey& key) {
  const auto found = rememberedByKey_.find(PackKey(key));
  if (found == rememberedByKey_.end()) return std::nullopt;
  // Moves the element to the front; the iterators in rememberedByKey_ stay valid.
  remembered_.splice(remembered_.begin(), remembered_, found->second);
  return found->second->entry;
}

// The key must not be remembered yet, as after a failed Recall: emplace would keep the old
// iterator and leave a second list element without one.
void HMMDict::Remember(const ContextUnitKey& key, EntryId entry) {
  const std::uint64_t packed = PackKey(key);
  if ((typeFlags_ & HMMDICT_FLAG_KEYTABLE) == 0 && remembered_.size() >= kMaxLatest) {
    rememberedByKey_.erase(remembered_.back().key);
    remembered_.pop_back();
  }
  remembered_.push_front({packed, entry});
  rememberedByKey_.emplace(packed, remembered_.begin());
}

void HMMDict::ForgetAll() noexcept {
  rememberedByKey_.clear();
  remembered_.clear();
}

}  // namespace tessal

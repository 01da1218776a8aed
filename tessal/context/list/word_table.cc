// The stored form, all numbers u32:
//
//     table = nbrWords nbrBuckets flags word*
//     word  = low [high] (text 0:u8) (0xAA:u8)*, up to a multiple of 4
//
// A word that isn't said any more has no text, and the user id of those without: all ones.
//
// Readers build hash tables of their own; the number of buckets is that of a table which began with
// 13 and grew with its words. The reserved word and "ab" with the user id 7, of 32 bits, are
//
//     02 00 00 00  0D 00 00 00  03 00 00 00
//     FF FF FF FF  "__RESERVE_SILENCE_WORD_ID__" 00
//     07 00 00 00  61 62 00 AA
#include "tessal/context/list/word_table.h"

#include <algorithm>

#include "tessal/fst/indexed_set.h"

namespace tessal {
namespace {

constexpr char kReserved[] = "__RESERVE_SILENCE_WORD_ID__";
constexpr std::uint8_t kFill = 0xAA;
constexpr std::size_t kLeastWordSize = 5;  // a short id, and the end of an empty text

// A table doubles before it gets a word when it has twice as many as buckets.
std::uint32_t NbrBuckets(std::uint32_t nbrWords) noexcept {
  std::uint64_t buckets = 13;
  while (nbrWords != 0 && 2 * buckets < nbrWords - 1) buckets = 2 * buckets + 1;
  return static_cast<std::uint32_t>(buckets);
}

}  // namespace

std::uint64_t ListWordTable::Hash::operator()(const Key& key) const noexcept {
  const std::uint64_t text = std::hash<std::string_view>()(key.spelling);
  return fst::HashWords(static_cast<std::uint32_t>(text), static_cast<std::uint32_t>(text >> 32),
                        key.userId.high, key.userId.low, key.number);
}

ListWordTable::ListWordTable() : byKey_(0, Hash{&words_}, IsSame{&words_}) {
  FindOrAdd(kReserved, {});
}

std::uint32_t ListWordTable::Find(const Key& key) const {
  const auto found = byKey_.find(key);
  return found != byKey_.end() ? *found : kNone;
}

std::uint32_t ListWordTable::FindOrAdd(std::string_view spelling, const CtxUserId& userId) {
  const Key key{spelling, userId, 0};
  if (const std::uint32_t known = Find(key); known != kNone) return known;
  const std::uint32_t place = freePlaces_.empty() ? size() : freePlaces_.back();
  if (place == size()) words_.emplace_back();
  Add(place, key);
  if (!freePlaces_.empty()) freePlaces_.pop_back();
  return place;
}

bool ListWordTable::Add(std::uint32_t place, const Key& key) {
  words_[place] = {std::string(key.spelling), key.userId, kNone, key.number};
  if (!byKey_.insert(place).second) return false;
  std::uint32_t last = place;
  try {
    last = lastWithId_.try_emplace(KeyOf(key.userId), place).first->second;
  } catch (...) {
    byKey_.erase(place);
    throw;
  }
  words_[place].nextWithId = last == place ? place : words_[last].nextWithId;
  words_[last].nextWithId = place;
  return true;
}

void ListWordTable::Write(ByteWriter& out, bool hasLongIds, std::uint32_t flags,
                          const std::vector<bool>& isSaid) const {
  out.U32(size());
  out.U32(NbrBuckets(size()));
  out.U32(flags);
  const Word none;
  for (std::uint32_t place = 0; place != size(); ++place) {
    const Word& word = place == 0 || isSaid[place] ? words_[place] : none;
    out.U32(word.userId.low);
    if (hasLongIds) out.U32(word.userId.high);
    out.Bytes(AsBytes(word.spelling.c_str(), word.spelling.size() + 1));
    out.AlignTo(4, kFill);
  }
}

std::uint32_t ListWordTable::Read(std::span<const std::byte> section, bool hasLongIds,
                                  const std::function<bool(std::uint32_t place)>& isFree) {
  ByteReader in(section, "Corrupted word table section");
  const std::uint32_t count = in.U32();
  in.Skip(4);
  const std::uint32_t flags = in.U32();
  byKey_.clear();
  lastWithId_.clear();
  words_.clear();
  freePlaces_.clear();
  in.Require(count, kLeastWordSize);
  words_.reserve(count);
  byKey_.reserve(count);
  for (std::uint32_t place = 0; place != count; ++place) {
    in.AlignTo(4);
    CtxUserId userId;
    userId.low = in.U32();
    if (hasLongIds) {
      userId.high = in.U32();
    } else {
      userId.high = userId.low == 0xFFFFFFFF ? 0xFFFFFFFF : 0;
    }
    const auto rest = section.subspan(in.position());
    const auto end = std::ranges::find(rest, std::byte{0});
    in.Check(end != rest.end());
    const auto text = in.Bytes(static_cast<std::size_t>(end - rest.begin()));
    in.Skip(1);
    words_.emplace_back();
    if (text.empty() && userId == CtxUserId() && isFree(place)) {
      freePlaces_.push_back(place);
      continue;
    }
    const std::string_view spelling(reinterpret_cast<const char*>(text.data()), text.size());
    // Words whose long ids were stored as short ones may have become equal.
    if (!Add(place, {spelling, userId, 0})) Add(place, {spelling, userId, place});
  }
  in.Check(count != 0);
  std::ranges::reverse(freePlaces_);
  return flags;
}

}  // namespace tessal

// The stored form, all numbers u32:
//
//     table = nbrWords nbrBuckets flags word*
//     word  = low [high] (text 0:u8) (0xAA:u8)*, up to a multiple of 4
//
// Readers build hash tables of their own; the number of buckets is that of a table which began with
// 13 and grew with its words. The reserved word and "ab" with the user id 7, of 32 bits, are
//
//     02 00 00 00  0D 00 00 00  03 00 00 00
//     FF FF FF FF  "__RESERVE_SILENCE_WORD_ID__" 00
//     07 00 00 00  61 62 00 AA
#include "context/list/word_table.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace tessal {
namespace {

constexpr char kReserved[] = "__RESERVE_SILENCE_WORD_ID__";
constexpr std::uint8_t kFill = 0xAA;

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

ListWordTable::ListWordTable() { FindOrAdd(kReserved, {}); }

std::uint32_t ListWordTable::FindOrAdd(const Key& key) {
  const auto [word, isNew] = words_.FindOrAdd(key);
  if (!isNew) return word;
  const auto [newest, isFirst] = newestWithId_.try_emplace(KeyOf(key.userId), word);
  if (!isFirst) words_[word].nextWithId = std::exchange(newest->second, word);
  return word;
}

void ListWordTable::Write(ByteWriter& out, bool hasLongIds, std::uint32_t flags) const {
  out.U32(size());
  out.U32(NbrBuckets(size()));
  out.U32(flags);
  for (const Word& word : words_) {
    out.U32(word.userId.low);
    if (hasLongIds) out.U32(word.userId.high);
    out.Bytes(AsBytes(word.spelling.c_str(), word.spelling.size() + 1));
    out.AlignTo(4, kFill);
  }
}

std::uint32_t ListWordTable::Read(std::span<const std::byte> section, bool hasLongIds) {
  ByteReader in(section, "Corrupted word table section");
  const std::uint32_t count = in.U32();
  in.Skip(4);
  const std::uint32_t flags = in.U32();
  words_.Clear();
  newestWithId_.clear();
  for (std::uint32_t i = 0; i < count; ++i) {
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
    // Words whose long ids were stored as short ones may have become equal.
    const std::string_view spelling(reinterpret_cast<const char*>(text.data()), text.size());
    if (FindOrAdd(spelling, userId) != i) FindOrAdd(Key{spelling, userId, i});
  }
  in.Check(count != 0);
  return flags;
}

}  // namespace tessal

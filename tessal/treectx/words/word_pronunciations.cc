// The stored form, little-endian:
//
//     list  = 0:u8[152] nbrPhones:u32 nbrWords:u32 nbrPronunciations:u32 0:u32
//             formatA:u32 formatB:u32 0:u8[8]  data 0:u8*  first:u32*  begin:u32*
//     data  = 3:u8 phone:u8*                   one pronunciation after the other
//           | (1:u16 phone:u16* | 2:u16 unit:u16*)*
//
// Zeros fill the data up to a multiple of 4. `first` has one entry more than there are words:
// where in both tables together the `begin` of the word's first pronunciation stands. `begin` has
// one more than there are pronunciations, and counts bytes of data or, in its second form, values.
// The phones 5 6 of one word, then a word without any:
//
//     ...  02 00 00 00  02 00 00 00  01 00 00 00  ...  03 05 06 00
//     03 00 00 00  04 00 00 00  04 00 00 00   01 00 00 00  03 00 00 00
#include "tessal/treectx/words/word_pronunciations.h"

#include <algorithm>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/scoring/score_source.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// The first byte of the data tells the two forms apart: in little-endian the 16-bit tags begin
// with 1 or 2, so a leading 3 means bytes.
constexpr std::uint8_t kBytes = 3;
constexpr std::uint16_t kStoredPhones = 1;
constexpr std::uint16_t kStoredUnits = 2;
constexpr const char* kTooMany = "Too many pronunciations";
constexpr const char* kDamaged = "Corrupted BINBLOCKTREECONTEXT_SECTIONID_PRONS section!";

}  // namespace

// The leading 0 of wordEnds_ makes entry `word` the start and the next one the end. With 0 2 2,
// word 0 gives {0, 2} and word 1 the empty {2, 2}; a word past the list gives an empty range too.
std::pair<std::uint32_t, std::uint32_t> WordPronunciations::GetRange(std::uint32_t word) const {
  if (word >= GetNbrWords()) return {0, 0};
  return {wordEnds_[word], wordEnds_[word + 1]};
}

// Checks nothing: `pronunciation` must lie in a range from GetRange. The type stands first and is
// returned; the rest replaces what `symbols` held.
TranscriptionType WordPronunciations::Fetch(std::uint32_t pronunciation,
                                            std::vector<std::uint16_t>& symbols) const {
  const auto begin = symbols_.begin() + ends_[pronunciation];
  symbols.assign(begin + 1, symbols_.begin() + ends_[pronunciation + 1]);
  return static_cast<TranscriptionType>(*begin);
}

// AddWord and Read take symbols without comparing them to a model; here units are held against its
// states and phones against treesPerPhone. An empty list fits.
bool WordPronunciations::Fit(const AcMod& model) const noexcept {
  const std::size_t nbrPhones = model.BorrowPhoneticTree().treesPerPhone.size();
  const std::uint32_t nbrStates = model.GetHeader().NbrStates();
  for (std::size_t p = 0; p + 1 < ends_.size(); ++p) {
    const auto stored = std::span(symbols_).subspan(ends_[p], ends_[p + 1] - ends_[p]);
    const bool isUnits = stored[0] == static_cast<std::uint16_t>(TranscriptionType::Units);
    const auto isKnown = [&](std::uint16_t symbol) {
      return isUnits ? StateIndex(symbol) < nbrStates : symbol < nbrPhones;
    };
    if (!std::ranges::all_of(stored.subspan(1), isKnown)) return false;
  }
  return true;
}

void WordPronunciations::AddWord(std::span<const TranscriptionItem> items) {
  const std::uint32_t nbrWords = GetNbrWords();
  try {
    wordEnds_.push_back(wordEnds_.back());
    for (const TranscriptionItem& item : items) {
      // Leaves room for the type as well, so that the new size still fits the 32 bits of ends_.
      if (symbols_.size() + item.phones.size() >= 0xFFFFFFFF) throw LimitError(kTooMany);
      symbols_.push_back(static_cast<std::uint16_t>(item.type));
      symbols_.insert(symbols_.end(), item.phones.begin(), item.phones.end());
      ends_.push_back(static_cast<std::uint32_t>(symbols_.size()));
      ++wordEnds_.back();
    }
  } catch (...) {
    // Drops what the failed word had stored, even symbols without an entry in ends_ yet, so that
    // the list is as it was before.
    Truncate(nbrWords);
    throw;
  }
}

void WordPronunciations::Append(const WordPronunciations& other) {
  if (symbols_.size() + other.symbols_.size() >= 0xFFFFFFFF) throw LimitError(kTooMany);
  const std::uint32_t nbrWords = GetNbrWords();
  const std::uint32_t nbrSymbols = ends_.back();
  const std::uint32_t nbrPronunciations = wordEnds_.back();
  try {
    symbols_.insert(symbols_.end(), other.symbols_.begin(), other.symbols_.end());
    // The other list's leading 0 is skipped, since this list's last end already marks that place.
    // Ends 0 3 behind a list with 5 values add only an 8.
    for (const std::uint32_t end : std::span(other.ends_).subspan(1)) {
      ends_.push_back(nbrSymbols + end);
    }
    for (const std::uint32_t end : std::span(other.wordEnds_).subspan(1)) {
      wordEnds_.push_back(nbrPronunciations + end);
    }
  } catch (...) {
    Truncate(nbrWords);
    throw;
  }
}

void WordPronunciations::PadTo(std::uint32_t nbrWords) {
  if (nbrWords > GetNbrWords()) wordEnds_.resize(nbrWords + std::size_t{1}, wordEnds_.back());
}

// The order matters: each table is cut to what the one before it says. Even when no word is
// dropped, this removes pronunciations and symbols that no word covers, and the rollbacks in
// AddWord and Append rely on that. It only shrinks, so nothing has to be allocated.
void WordPronunciations::Truncate(std::uint32_t nbrWords) noexcept {
  if (nbrWords < GetNbrWords()) wordEnds_.resize(nbrWords + 1U);
  ends_.resize(wordEnds_.back() + 1U);
  symbols_.resize(ends_.back());
}

// Whether all are phones that fit one byte.
bool WordPronunciations::FitsBytes() const noexcept {
  for (std::size_t p = 0; p + 1 < ends_.size(); ++p) {
    const auto stored = std::span(symbols_).subspan(ends_[p], ends_[p + 1] - ends_[p]);
    if (stored[0] != static_cast<std::uint16_t>(TranscriptionType::Phones)) return false;
    if (std::ranges::any_of(stored, [](std::uint16_t phone) { return phone > 0xFF; })) return false;
  }
  return true;
}

void WordPronunciations::Write(ByteWriter& out, std::uint32_t formatA,
                               std::uint32_t formatB) const {
  const std::uint32_t nbrPronunciations = wordEnds_.back();
  const bool isInBytes = FitsBytes();
  out.Fill(152);
  // Types are in symbols_ but not in this count: the phones 5 6 take three values, and 3 - 1 = 2
  // is written.
  out.U32(ends_.back() - nbrPronunciations);
  out.U32(GetNbrWords());
  out.U32(nbrPronunciations);
  out.U32(0);
  out.U32(formatA);
  out.U32(formatB);
  out.Fill(8);
  if (isInBytes) out.U8(kBytes);
  for (std::uint32_t p = 0; p < nbrPronunciations; ++p) {
    const auto stored = std::span(symbols_).subspan(ends_[p], ends_[p + 1] - ends_[p]);
    if (isInBytes) {
      for (const std::uint16_t phone : stored.subspan(1)) out.U8(static_cast<std::uint8_t>(phone));
    } else {
      const bool isUnits = stored[0] == static_cast<std::uint16_t>(TranscriptionType::Units);
      out.U16(isUnits ? kStoredUnits : kStoredPhones);
      out.Array(stored.subspan(1));
    }
  }
  out.AlignTo(4);
  for (const std::uint32_t end : wordEnds_) out.U32(GetNbrWords() + 1 + end);
  // In bytes, the first one says so, and pronunciations have nothing before them.
  for (std::uint32_t p = 0; p <= nbrPronunciations; ++p) {
    // The phones 5 6 and then 7 give ends_ 0 3 5, written in bytes as 1 3 4. In the other form the
    // tag takes one value just as the type does, and the ends stand unchanged.
    out.U32(isInBytes ? 1 + ends_[p] - p : ends_[p]);
  }
}

WordPronunciations WordPronunciations::Read(std::span<const std::byte> section,
                                            std::uint32_t& formatA, std::uint32_t& formatB) {
  ByteReader in(section, kDamaged);
  in.Skip(152);
  const std::uint32_t nbrPhones = in.U32();
  const std::uint32_t nbrWords = in.U32();
  const std::uint32_t nbrPronunciations = in.U32();
  in.Skip(4);
  formatA = in.U32();
  formatB = in.U32();
  in.Skip(8);
  // Each table has one entry more than its count, hence the 2; in 64 bits the sum can't wrap.
  const std::uint64_t tableSize = (std::uint64_t{nbrWords} + nbrPronunciations + 2) * 4;
  in.Require(tableSize);
  // Types count as values here. Two words without pronunciations have 2 + 1 = 3 as their first
  // table entry, which looks like kBytes; only bytes beyond the tables then show that there are
  // data.
  const std::uint64_t nbrValues = std::uint64_t{nbrPhones} + nbrPronunciations;
  // Without pronunciations there may be no data, and this byte is one of the table.
  const bool isInBytes = section[in.position()] == std::byte{kBytes} &&
                         (nbrValues != 0 || in.remaining() != tableSize);
  const std::span<const std::byte> data =
      in.Bytes(isInBytes ? std::uint64_t{nbrPhones} + 1 : nbrValues * 2);
  in.AlignTo(4);
  const std::size_t unitSize = isInBytes ? 1 : 2;

  WordPronunciations list;
  in.ReadArray<std::uint32_t>(nbrWords + std::uint64_t{1}, list.wordEnds_);
  // An entry that is too small wraps to a huge number, and the check below rejects it: entries
  // that start at 0, never fall and end at nbrPronunciations are all in range.
  for (std::uint32_t& end : list.wordEnds_) end -= nbrWords + 1;
  in.Check(list.wordEnds_.front() == 0 && list.wordEnds_.back() == nbrPronunciations &&
           std::ranges::is_sorted(list.wordEnds_));
  list.symbols_.reserve(nbrValues);
  list.ends_.reserve(nbrPronunciations + std::size_t{1});
  std::uint32_t begin = in.U32();
  for (std::uint32_t p = 0; p < nbrPronunciations; ++p) {
    const std::uint32_t end = in.U32();
    in.Check(begin <= end && end <= data.size() / unitSize);
    ByteReader values(data.subspan(begin * unitSize, (end - begin) * unitSize), kDamaged);
    const std::uint16_t kind = isInBytes ? kStoredPhones : values.U16();
    in.Check(kind == kStoredPhones || kind == kStoredUnits);
    list.symbols_.push_back(static_cast<std::uint16_t>(
        kind == kStoredUnits ? TranscriptionType::Units : TranscriptionType::Phones));
    while (!values.AtEnd()) list.symbols_.push_back(isInBytes ? values.U8() : values.U16());
    // Counted anew, not copied from `begin`, which in bytes starts at 1 and leaves out the types:
    // 1 3 becomes 0 3.
    list.ends_.push_back(static_cast<std::uint32_t>(list.symbols_.size()));
    begin = end;
  }
  return list;
}

}  // namespace tessal

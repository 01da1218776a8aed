// The stored form, little-endian:
//
//     buffer        = count:u32 nbrBuckets:u32 entry*
//     entry         = word:u32 nbrTranscriptions:u32 useCount:u32 transcription*
//     transcription = length:u16 symbol:u16*, and 0xFFF6 up to the next multiple of 4
//
// Word 9, used once, with the transcriptions (5, 6) and (7):
//
//     01 00 00 00  0d 00 00 00
//     09 00 00 00  02 00 00 00  01 00 00 00  02 00 05 00  06 00 f6 ff  01 00 07 00
#include "tessal/context/fst_transcription_table.h"

namespace tessal {
namespace {

constexpr std::uint16_t kPadding = 0xFFF6;

// Readers of the stored form make a hash table of this size: 13 buckets, and twice as many and one
// whenever an entry comes to more than two in each.
std::uint32_t NbrBuckets(std::uint32_t nbrEntries) {
  std::uint64_t buckets = 13;
  while (nbrEntries > 2 * buckets + 1) buckets = 2 * buckets + 1;
  return static_cast<std::uint32_t>(buckets);
}

}  // namespace

FstTranscriptionTable::FstTranscriptionTable(std::span<const std::byte> buffer) {
  ByteReader reader(buffer, "Corrupted Fst transcriptions section");
  const std::uint32_t count = reader.U32();
  reader.Check(reader.U32() != 0);
  reader.Require(count, 3 * sizeof(std::uint32_t));
  entries_.Reserve(count);
  std::vector<std::uint16_t> symbols;
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto [index, isNew] = entries_.FindOrAdd(reader.U32());
    reader.Check(isNew);
    Entry& entry = entries_[index];
    const std::uint32_t nbrTranscriptions = reader.U32();
    entry.useCount = reader.U32();
    reader.Check((entry.useCount == 0) == (nbrTranscriptions == 0));
    reader.Require(nbrTranscriptions, 2 * sizeof(std::uint16_t));
    entry.transcriptions.reserve(nbrTranscriptions);
    for (std::uint32_t k = 0; k < nbrTranscriptions; ++k) {
      reader.ReadArray<std::uint16_t>(reader.U16(), symbols);
      if (symbols.size() % 2 == 0) reader.Skip(sizeof kPadding);
      entry.transcriptions.push_back(store_.Keep(symbols));
      nbrSymbols_ += symbols.size();
    }
    if (nbrTranscriptions != 0) ++nbrInUse_;
  }
}

void FstTranscriptionTable::WriteBuffer(ByteWriter& out,
                                        std::span<const std::uint16_t> newSymbols) const {
  out.U32(size());
  out.U32(NbrBuckets(size()));
  for (const Entry& entry : entries_) {
    out.U32(entry.word);
    out.U32(static_cast<std::uint32_t>(entry.transcriptions.size()));
    out.U32(entry.useCount);
    for (const fst::Transcription transcription : entry.transcriptions) {
      out.U16(static_cast<std::uint16_t>(transcription.size()));
      if (newSymbols.empty()) {
        out.Array(transcription);
      } else {
        for (const std::uint16_t symbol : transcription) {
          out.U16(symbol < newSymbols.size() ? newSymbols[symbol] : symbol);
        }
      }
      if (transcription.size() % 2 == 0) out.U16(kPadding);
    }
  }
}

std::uint32_t FstTranscriptionTable::Add(std::uint32_t word, fst::Transcription symbols) {
  if (symbols.size() > kMaxTranscriptionSymbols) throw LimitError("Transcription too long");
  const fst::Transcription kept = store_.Keep(symbols);
  const std::uint32_t index = entries_.FindOrAdd(word).first;
  Entry& entry = entries_[index];
  entry.transcriptions.push_back(kept);
  nbrSymbols_ += kept.size();
  if (entry.useCount == 0) {
    entry.useCount = 1;
    ++nbrInUse_;
  }
  return index;
}

void FstTranscriptionTable::Release(std::uint32_t index) noexcept {
  if (index >= size() || entries_[index].useCount == 0) return;
  Entry& entry = entries_[index];
  if (--entry.useCount != 0) return;
  for (const fst::Transcription transcription : entry.transcriptions) {
    nbrSymbols_ -= transcription.size();
    store_.Free(transcription);
  }
  entry.transcriptions = {};
  --nbrInUse_;
}

void FstTranscriptionTable::RenumberSymbols(std::span<const std::uint16_t> newSymbols) noexcept {
  for (const Entry& entry : entries_) {
    for (const fst::Transcription transcription : entry.transcriptions) {
      for (std::uint16_t& symbol : TranscriptionStore::Edit(transcription)) {
        if (symbol < newSymbols.size()) symbol = newSymbols[symbol];
      }
    }
  }
}

std::optional<std::uint32_t> FstTranscriptionTable::Find(std::uint32_t word) const {
  const std::uint32_t index = entries_.Find(word);
  if (index == entries_.kNone) return std::nullopt;
  return index;
}

std::span<const fst::Transcription> FstTranscriptionTable::GetTranscriptions(
    fst::Label entry) const {
  if (entry >= size()) return {};
  return entries_[entry].transcriptions;
}

std::uint64_t FstTranscriptionTable::GetMemoryInUse() const {
  std::uint64_t bytes = entries_.MemoryInUse();
  for (const Entry& entry : entries_) {
    bytes += entry.transcriptions.capacity() * sizeof(fst::Transcription);
    for (const fst::Transcription transcription : entry.transcriptions) {
      bytes += transcription.size_bytes();
    }
  }
  return bytes;
}

}  // namespace tessal

// The stored form, little-endian:
//
//     buffer        = "TRNS" version:u32 0:u32 count:u32 transcription*
//     transcription = length:u16 symbol:u16*
//
// The low 28 bits of the version are 0. Two words, the second with the symbols 5 and 6:
//
//     54 52 4e 53  00 00 00 00  00 00 00 00  02 00 00 00  00 00  02 00 05 00 06 00
#include "tessal/context/fst_transcriptions.h"

namespace tessal {
namespace {

constexpr std::uint32_t kTag = 0x534e5254;  // "TRNS"
constexpr std::uint32_t kVersionBits = 0x0fffffff;
constexpr std::size_t kTranscriptionsHeaderSize = 16;

constexpr std::uint16_t kNoInput[] = {fst::kSymbolNoInput};
constexpr fst::Transcription kSilent[] = {kNoInput};

}  // namespace

FstTranscriptions::FstTranscriptions(std::span<const std::byte> buffer) {
  if (buffer.size() < kTranscriptionsHeaderSize) throw DataError("Wrong buffer type");
  ByteReader reader(buffer, "Corrupted Fst transcriptions section");
  if (reader.U32() != kTag) throw ArgError("No fst transcriptions buffer");
  if ((reader.U32() & kVersionBits) != 0) throw DataError("Wrong buffer version");
  if (reader.U32() != 0) throw DataError("Wrong buffer type");
  const std::uint32_t count = reader.U32();
  reader.Require(count, sizeof(std::uint16_t));
  transcriptions_.resize(count);
  std::vector<std::uint16_t> symbols;
  for (fst::Transcription& transcription : transcriptions_) {
    reader.ReadArray<std::uint16_t>(reader.U16(), symbols);
    transcription = store_.Keep(symbols);
  }
}

void FstTranscriptions::WriteBuffer(ByteWriter& out) const {
  out.U32(kTag);
  out.U32(0);
  out.U32(0);
  out.U32(size());
  for (const fst::Transcription transcription : transcriptions_) {
    out.U16(static_cast<std::uint16_t>(transcription.size()));
    out.Array(transcription);
  }
}

void FstTranscriptions::Set(std::uint32_t word, fst::Transcription symbols) {
  if (symbols.size() > kMaxTranscriptionSymbols) throw LimitError("Transcription too long");
  const fst::Transcription kept = store_.Keep(symbols);
  store_.Free(transcriptions_[word]);
  transcriptions_[word] = kept;
}

void FstTranscriptions::Resize(std::uint32_t count) {
  for (std::size_t word = count; word < transcriptions_.size(); ++word) {
    store_.Free(transcriptions_[word]);
  }
  transcriptions_.resize(count);
}

std::span<const fst::Transcription> FstTranscriptions::GetTranscriptions(fst::Label word) const {
  if (word >= transcriptions_.size() || transcriptions_[word].empty()) return kSilent;
  return {&transcriptions_[word], 1};
}

std::uint64_t FstTranscriptions::GetMemoryInUse() const {
  std::uint64_t bytes = transcriptions_.capacity() * sizeof(fst::Transcription);
  for (const fst::Transcription transcription : transcriptions_) {
    bytes += transcription.size_bytes();
  }
  return bytes;
}

}  // namespace tessal

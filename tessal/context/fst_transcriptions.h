// The pronunciations of the words of an FST grammar: one for each word label, as entries of the
// grammar's HMM dictionary.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/context/transcription_store.h"
#include "tessal/fst/grammar_services.h"
#include "tessal/platform/bytes.h"

namespace tessal {

class FstTranscriptions final : public fst::Transcriptions {
 public:
  // `count` words without transcription.
  explicit FstTranscriptions(std::uint32_t count = 0) : transcriptions_(count) {}

  // Reads a stored buffer. DataError when it is damaged, ArgError when it is something else.
  explicit FstTranscriptions(std::span<const std::byte> buffer);

  // Appends the stored form to `out`.
  void WriteBuffer(ByteWriter& out) const;

  std::uint32_t size() const noexcept { return static_cast<std::uint32_t>(transcriptions_.size()); }
  // Empty for a word without transcription. REQUIRES: word < size().
  fst::Transcription operator[](std::uint32_t word) const noexcept { return transcriptions_[word]; }

  // LimitError for more than kMaxTranscriptionSymbols. REQUIRES: word < size().
  void Set(std::uint32_t word, fst::Transcription symbols);

  // Drops the words from `count` on, or adds words without transcription.
  void Resize(std::uint32_t count);

  // A word without transcription stays in the network and consumes nothing.
  std::span<const fst::Transcription> GetTranscriptions(fst::Label word) const override;
  std::uint64_t GetMemoryInUse() const override;

 private:
  TranscriptionStore store_;
  std::vector<fst::Transcription> transcriptions_;
};

}  // namespace tessal

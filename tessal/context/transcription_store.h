// Keeps the symbols of transcriptions.
#pragma once

#include <algorithm>

#include "tessal/fst/grammar_services.h"
#include "tessal/platform/block_pool.h"

namespace tessal {

// A transcription's length is stored with 16 bits.
inline constexpr std::size_t kMaxTranscriptionSymbols = 65535;

// Transcriptions are many and short: they share blocks, and what is freed is used again.
class TranscriptionStore {
 public:
  // The copy is good until it is freed, at the latest as long as the store.
  fst::Transcription Keep(fst::Transcription symbols) {
    if (symbols.empty()) return {};
    auto* const copy =
        static_cast<std::uint16_t*>(pool_.allocate(symbols.size_bytes(), alignof(std::uint16_t)));
    std::ranges::copy(symbols, copy);
    return {copy, symbols.size()};
  }

  // REQUIRES: a store keeps it.
  static std::span<std::uint16_t> Edit(fst::Transcription kept) noexcept {
    return {const_cast<std::uint16_t*>(kept.data()), kept.size()};
  }

  void Free(fst::Transcription kept) noexcept {
    if (kept.empty()) return;
    pool_.deallocate(Edit(kept).data(), kept.size_bytes(), alignof(std::uint16_t));
  }

 private:
  BlockPool pool_;
};

}  // namespace tessal

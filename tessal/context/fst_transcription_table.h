// The pronunciations of the words of a phrase list, which change while the list is edited.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/context/transcription_store.h"
#include "tessal/fst/grammar_services.h"
#include "tessal/fst/indexed_set.h"
#include "tessal/platform/bytes.h"

namespace tessal {

// One entry for each word, with any number of transcriptions, made from entries of the list's HMM
// dictionary. The list's FST names words by the index of their entry: it never changes. An entry
// counts its uses; the last one takes the transcriptions with it and leaves the entry free, until
// somebody adds transcriptions to it again.
class FstTranscriptionTable final : public fst::Transcriptions {
 public:
  FstTranscriptionTable() = default;

  // Reads a stored buffer. DataError when it is damaged.
  explicit FstTranscriptionTable(std::span<const std::byte> buffer);

  // Appends the stored form to `out`. `newSymbols`: for another dictionary, in which every symbol
  // is newSymbols[symbol]. Those beyond stay, which no dictionary has.
  void WriteBuffer(ByteWriter& out, std::span<const std::uint16_t> newSymbols = {}) const;

  // Adds a transcription to the word's entry and returns its index. The first one also counts as
  // the entry's first use. LimitError for more than kMaxTranscriptionSymbols.
  std::uint32_t Add(std::uint32_t word, fst::Transcription symbols);
  // Counts another use. REQUIRES: the entry has transcriptions.
  void AddUse(std::uint32_t entry) noexcept { ++entries_[entry].useCount; }
  // Ends a use. Nothing happens to an entry that is free or doesn't exist.
  void Release(std::uint32_t entry) noexcept;

  // Takes over the symbols of another dictionary in the same way. REQUIRES: whoever has read
  // transcriptions reads them anew.
  void RenumberSymbols(std::span<const std::uint16_t> newSymbols) noexcept;

  // Also finds free entries.
  std::optional<std::uint32_t> Find(std::uint32_t word) const;

  std::uint32_t size() const noexcept { return entries_.size(); }
  std::uint32_t GetNbrInUse() const noexcept { return nbrInUse_; }
  // Of all transcriptions together.
  std::size_t GetNbrSymbols() const noexcept { return nbrSymbols_; }
  // REQUIRES: entry < size().
  std::uint32_t GetUseCount(std::uint32_t entry) const noexcept { return entries_[entry].useCount; }

  // The word goes by the index of its entry. One without transcriptions can't be spoken.
  std::span<const fst::Transcription> GetTranscriptions(fst::Label entry) const override;
  std::uint64_t GetMemoryInUse() const override;

 private:
  struct Entry {
    explicit Entry(std::uint32_t ofWord) : word(ofWord) {}
    std::uint32_t word;
    std::uint32_t useCount = 0;  // 0 without transcriptions, and only then
    std::vector<fst::Transcription> transcriptions;
  };
  struct HashWord {
    std::uint64_t operator()(std::uint32_t word) const noexcept { return fst::HashWords(word); }
  };
  struct IsOfWord {
    bool operator()(const Entry& entry, std::uint32_t word) const noexcept {
      return entry.word == word;
    }
  };

  TranscriptionStore store_;
  fst::IndexedSet<Entry, HashWord, IsOfWord> entries_;
  std::uint32_t nbrInUse_ = 0;
  std::size_t nbrSymbols_ = 0;
};

}  // namespace tessal

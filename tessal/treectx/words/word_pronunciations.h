// The pronunciations of a list's words, as they were given.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "tessal/distance/phones/transcription.h"
#include "tessal/platform/bytes.h"
#include "tessal/treectx/words/tree_ctx.h"

namespace tessal {

class AcMod;

class WordPronunciations final : public IWordPronunciations {
 public:
  std::uint32_t GetNbrWords() const override {
    return static_cast<std::uint32_t>(wordEnds_.size() - 1);
  }
  std::pair<std::uint32_t, std::uint32_t> GetRange(std::uint32_t word) const override;
  TranscriptionType Fetch(std::uint32_t pronunciation,
                          std::vector<std::uint16_t>& symbols) const override;
  // Whether the model has all phones and units. Searches rely on it.
  bool Fit(const AcMod& model) const noexcept;

  // The next word; its items may be none, but no texts.
  void AddWord(std::span<const TranscriptionItem> items);
  // All words of another list. REQUIRES: it isn't this one.
  void Append(const WordPronunciations& other);
  // Adds words without pronunciations, up to so many words.
  void PadTo(std::uint32_t nbrWords);
  // Forgets all words from `nbrWords` on.
  void Truncate(std::uint32_t nbrWords) noexcept;

  // --- the stored form; see word_pronunciations.cc ---
  // Two numbers for the owner of the list stand there, too.
  void Write(ByteWriter& out, std::uint32_t formatA, std::uint32_t formatB) const;
  // DataError for a damaged list.
  static WordPronunciations Read(std::span<const std::byte> section, std::uint32_t& formatA,
                                 std::uint32_t& formatB);

 private:
  bool FitsBytes() const noexcept;

  // Of each pronunciation its TranscriptionType and its symbols.
  std::vector<std::uint16_t> symbols_;
  // Where pronunciations end in symbols_, and words among the pronunciations; first stands a 0.
  std::vector<std::uint32_t> ends_ = {0};
  std::vector<std::uint32_t> wordEnds_ = {0};
};

}  // namespace tessal

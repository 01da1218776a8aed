// The first search of tables: it hears the words with which rows are found later.
#pragma once

#include "tessal/search/fuzzy/composite_decoder.h"

namespace tessal {

// Searches the context inside a table.
class FuzzyMatchGuestDP final : public CompositeDecoder {
 public:
  // DataError when the table has none.
  explicit FuzzyMatchGuestDP(const DecoderSetup& setup);

  void Start(std::uint32_t firstFrame) override;
  void ReleaseSearchData() override;

 private:
  void AddSpeechPart();

  const DecoderSetup setup_;
  Ref<RefCounted> lease_;  // from the start of a run to the end of its first utterance, and so on
};

// Searches a table in the slots of a grammar, then the grammar, in which any speech fits these
// slots. A table that has a grammar of its own hears all of it, and stays alone.
class FuzzyMatchHostDP final : public CompositeDecoder {
 public:
  // NotSupportedError when there is no table.
  explicit FuzzyMatchHostDP(const DecoderSetup& setup);

  void Start(std::uint32_t firstFrame) override;

  const Part& table() const noexcept { return parts()[0]; }
  // Null: the table heard it.
  const Part* grammar() const noexcept { return parts().size() > 1 ? &parts()[1] : nullptr; }
};

}  // namespace tessal

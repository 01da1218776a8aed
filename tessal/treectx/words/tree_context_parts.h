// What a word list consists of, besides the texts of its words and its parameters.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/platform/block_stream.h"
#include "tessal/treectx/words/word_pronunciations.h"
#include "tessal/treectx/words/word_tree.h"

namespace tessal {

inline constexpr StreamVersion kTreeCtxVersion = 0x20000;
inline constexpr SectionId kTreeIdMapSection = 0x15b86799;

struct TreeContextParts {
  static constexpr std::uint32_t kNoId = 0xFFFFFFFF;

  // From the sections of a stream. DataError for damaged ones, and where they don't fit each other.
  // `model` may be null.
  static TreeContextParts Read(const BlockStreamReader& stream, const AcMod* model);
  // Sets the type of a new stream and writes all sections but that of the user ids. LimitError for
  // a list that is too large for the stored form; nothing has been written then.
  void Write(BlockStreamWriter& writer) const;

  // Gives every word its place in all tables. Words of merged lists may come with an id alone.
  void Align();

  std::unique_ptr<HMMDict> dictionary;
  WordTree tree;
  WordPronunciations pronunciations;
  // By word; nothing: they have none.
  std::optional<std::vector<std::uint32_t>> userIds;
  std::uint32_t startWord = 0;
  std::uint32_t endWord = 0;
};

}  // namespace tessal

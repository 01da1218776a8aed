// A word list, as its searches see it.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/phones/transcription.h"
#include "tessal/treectx/words/word_tree.h"

namespace tessal {

// The private parameters with which searches of word trees are set. How they work together is told
// in the decoder.
//
// Made for tables: the root stands for any speech, it never dies, and the ends of words are
// collected all along, so that single words are heard within a sentence.
inline constexpr ParamId kTreeKeepsRoot = 0x63f0eb84;         // 0 or 1; factory setting 0
inline constexpr ParamId kTreeCollectsWordEnds = 0x63f0eb85;  // 0 or 1; factory setting 0
// How the search narrows while it collects word ends.
inline constexpr ParamId kTreeAdaptiveShare = 0x63f0eb86;    // percent; 95
inline constexpr ParamId kTreeAdaptiveDivisor = 0x63f0eb87;  // 100000
inline constexpr ParamId kTreeAdaptiveMinStep = 0x63f0eb88;  // a score; -50
inline constexpr ParamId kTreeAdaptiveCeiling = 0x63f0eb89;  // a score; 15000
inline constexpr ParamId kTreeReserved = 0x63f0eb8a;         // stored, and read by nobody; 0

// The pronunciations of words, numbered one after the other in the order of the words.
class IWordPronunciations {
 public:
  virtual ~IWordPronunciations() = default;

  virtual std::uint32_t GetNbrWords() const = 0;
  // The first pronunciation of a word and the end of them. Some words have none: they came with a
  // list that had lost them.
  virtual std::pair<std::uint32_t, std::uint32_t> GetRange(std::uint32_t word) const = 0;
  // Puts phones or units into `symbols`, and tells which.
  virtual TranscriptionType Fetch(std::uint32_t pronunciation,
                                  std::vector<std::uint16_t>& symbols) const = 0;
};

class ITreeCtx {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_TREE;
  virtual ~ITreeCtx() = default;

  // All of them stay as they are while a recogniser has the context.
  virtual const HMMDict& GetHmmDict() const = 0;
  virtual const WordTree& GetTree() const = 0;
  virtual const IWordPronunciations& GetPronunciations() const = 0;
  // Words that stand before and behind what is said, in lists that were compiled elsewhere. Equal
  // ones: there are none.
  virtual std::uint32_t GetStartWord() const = 0;
  virtual std::uint32_t GetEndWord() const = 0;
};

}  // namespace tessal

// The pronunciations that leave one state of a grammar, in the order of a dictionary.
//
// The grammar compiler reads a prefix tree from them: entries that begin alike stand next to each
// other, so every node of the tree is a range of entries and a level.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstddef>
#include <cstdint>
#include <list>
#include <vector>

#include "tessal/fst/fst.h"
#include "tessal/fst/grammar_services.h"

namespace tessal::fst {

// One arc of the grammar with one of its pronunciations.
struct PronunciationEntry {
  std::uint64_t firstSymbols;  // the first four, the first one on top; missing ones are 0
  const std::uint16_t* symbols;
  std::uint32_t nbrSymbols;
  StateId target;
  Label output;
  Weight weight;  // of the arc, with the word penalty

  // REQUIRES: level < nbrSymbols.
  std::uint16_t SymbolAt(std::uint32_t level) const noexcept {
    return level < 4 ? static_cast<std::uint16_t>(firstSymbols >> (48 - 16 * level))
                     : symbols[level];
  }
  // Whether the word penalty is due: not for epsilon and tag arcs.
  bool SaysWord() const noexcept {
    return IsWordLabel(output) && nbrSymbols != 0 && SymbolAt(0) != kSymbolNoInput;
  }
};

struct GrammarRecord : RefCounted {
  // Symbols compare as unsigned numbers; a transcription stands before its extensions.
  std::vector<PronunciationEntry> entries;
  FSTState grammarState;   // from whose arcs they come; none: the grammar hasn't got it
  Weight wordPenalty = 0;  // a part of the weight of each entry that says a word

  // The least weight of each kBlock entries: the first states of a list are fetched in every frame
  // and ask for the least of thousands.
  static constexpr std::uint32_t kBlock = 64;
  std::vector<Weight> leastOfBlocks;

  // REQUIRES: begin < end <= entries.size().
  Weight LeastWeight(std::uint32_t begin, std::uint32_t end) const noexcept;

  bool HasEpsilonArcs() const noexcept { return !entries.empty() && entries[0].nbrSymbols == 0; }
};

// What all records of a compiler have in common.
struct GrammarSource {
  Ref<FST> grammar;
  Ref<const Transcriptions> transcriptions;
  // Added once to every arc that says a word.
  Weight wordPenalty = 0;
};

// Throws a LimitError for ids that compiled networks can't name. A state that the grammar doesn't
// have gives an empty record.
Ref<GrammarRecord> BuildGrammarRecord(const GrammarSource& source, StateId state);

// Keeps the records used last. One that somebody holds stays. The transcriptions of a source must
// stay as they are until the cache is cleared; its grammar may change if Doubt is called then.
//
// Large records are kept apart. All first words of a list are in one, which takes long to sort, and
// each of them leads to a small one, which doesn't: these must not drive it out.
class GrammarRecordCache {
 public:
  // `limit` records of either size may lie idle; 0: any number.
  explicit GrammarRecordCache(std::uint32_t limit) noexcept : limit_(limit) {}

  Ref<GrammarRecord> Fetch(const GrammarSource& source, StateId state);
  // Before a record is used again, it is compared with the arcs that its state has now. That is
  // quick, where sorting a long list anew for each utterance isn't.
  void Doubt() noexcept { ++nbrDoubts_; }
  void Clear() noexcept {
    for (Records& records : bySize_) records.clear();
    places_.clear();
  }
  std::size_t size() const noexcept { return places_.size(); }
  std::uint64_t GetMemoryInUse() const noexcept;

 private:
  struct Kept {
    StateId state;
    Ref<GrammarRecord> record;
    std::uint32_t nbrDoubts;  // that it has withstood
  };
  using Records = std::list<Kept>;  // the one used last comes first
  Records& ListFor(const GrammarRecord& record) noexcept;
  void Trim(Records& records);

  std::uint32_t limit_;
  std::uint32_t nbrDoubts_ = 0;
  Records bySize_[2];  // the small ones, the large ones
  boost::unordered_flat_map<StateId, Records::iterator> places_;
};

}  // namespace tessal::fst

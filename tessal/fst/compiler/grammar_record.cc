#include "tessal/fst/compiler/grammar_record.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

constexpr StateId kMaxGrammarStates = 0x10000000;

constexpr std::uint16_t kNoInputSymbols[] = {kSymbolNoInput};
constexpr Transcription kNoInput(kNoInputSymbols);

std::uint64_t FirstSymbols(Transcription symbols) noexcept {
  std::uint64_t first = 0;
  for (std::size_t i = 0; i < 4; i++) first = first << 16 | (i < symbols.size() ? symbols[i] : 0);
  return first;
}

PronunciationEntry MakeEntry(const FSTArc& arc, Transcription symbols, Weight wordPenalty) {
  PronunciationEntry entry{FirstSymbols(symbols),
                           symbols.data(),
                           static_cast<std::uint32_t>(symbols.size()),
                           arc.target,
                           arc.output,
                           arc.weight};
  if (entry.SaysWord()) entry.weight = AddWeights(entry.weight, wordPenalty);
  return entry;
}

void AddEntries(const FSTArc& arc, const GrammarSource& source,
                std::vector<PronunciationEntry>& entries) {
  if (arc.IsEpsilon()) {
    entries.push_back(MakeEntry(arc, {}, source.wordPenalty));
  } else if (SignedLabel(arc.input) < 0) {
    entries.push_back(MakeEntry(arc, kNoInput, source.wordPenalty));
  } else {
    for (const Transcription symbols : source.transcriptions->GetTranscriptions(arc.input)) {
      entries.push_back(MakeEntry(arc, symbols, source.wordPenalty));
    }
  }
}

// A list has 100,000 entries to sort when its first state is fetched. So only small keys move, and
// most comparisons end at the first four symbols. Among equal transcriptions, equal entries stand
// next to each other, so that each gives one arc whatever other words sound the same.
void Sort(std::vector<PronunciationEntry>& entries) {
  struct Key {
    std::uint64_t firstSymbols;
    std::uint32_t index;
  };
  std::vector<Key> keys;
  keys.reserve(entries.size());
  for (const PronunciationEntry& entry : entries) {
    keys.push_back({entry.firstSymbols, static_cast<std::uint32_t>(keys.size())});
  }
  std::sort(keys.begin(), keys.end(), [&entries](const Key& a, const Key& b) {
    if (a.firstSymbols != b.firstSymbols) return a.firstSymbols < b.firstSymbols;
    const PronunciationEntry& first = entries[a.index];
    const PronunciationEntry& second = entries[b.index];
    const auto order =
        std::lexicographical_compare_three_way(first.symbols, first.symbols + first.nbrSymbols,
                                               second.symbols, second.symbols + second.nbrSymbols);
    if (order != 0) return order < 0;
    return std::tie(first.weight, first.target, first.output, a.index) <
           std::tie(second.weight, second.target, second.output, b.index);
  });
  std::vector<PronunciationEntry> sorted;
  sorted.reserve(entries.size());
  for (const Key& key : keys) sorted.push_back(entries[key.index]);
  entries = std::move(sorted);
}

bool HaveSameArcs(const FSTState& a, const FSTState& b) noexcept {
  if (!a || !b) return !a && !b;
  // An FST in memory hands out the same arcs each time.
  return (a.Arcs().data() == b.Arcs().data() && a.Arcs().size() == b.Arcs().size()) ||
         std::ranges::equal(a.Arcs(), b.Arcs());
}

}  // namespace

Ref<GrammarRecord> BuildGrammarRecord(const GrammarSource& source, StateId state) {
  if (state >= kMaxGrammarStates) {
    throw LimitError("FSTCompilerGrammarState: state ID too large");
  }
  Ref<GrammarRecord> record = NewRef<GrammarRecord>();
  record->wordPenalty = source.wordPenalty;
  const FSTState& grammarState = record->grammarState =
      source.grammar->FetchState(state, kQueryAny);
  if (!grammarState) return record;
  record->entries.reserve(grammarState.Arcs().size());
  for (const FSTArc& arc : grammarState.Arcs()) AddEntries(arc, source, record->entries);
  Sort(record->entries);
  for (std::uint32_t i = 0; i < record->entries.size(); i++) {
    const Weight weight = record->entries[i].weight;
    std::vector<Weight>& blocks = record->leastOfBlocks;
    if (i % GrammarRecord::kBlock == 0) blocks.push_back(weight);
    blocks.back() = std::min(blocks.back(), weight);
  }
  return record;
}

Weight GrammarRecord::LeastWeight(std::uint32_t begin, std::uint32_t end) const noexcept {
  Weight least = entries[begin].weight;
  while (begin < end) {
    if (begin % kBlock == 0 && end - begin >= kBlock) {
      least = std::min(least, leastOfBlocks[begin / kBlock]);
      begin += kBlock;
    } else {
      least = std::min(least, entries[begin++].weight);
    }
  }
  return least;
}

GrammarRecordCache::Records& GrammarRecordCache::ListFor(const GrammarRecord& record) noexcept {
  constexpr std::size_t kLarge = 1000;
  return bySize_[record.entries.size() > kLarge ? 1 : 0];
}

Ref<GrammarRecord> GrammarRecordCache::Fetch(const GrammarSource& source, StateId state) {
  const auto found = places_.find(state);
  if (found != places_.end()) {
    Kept& kept = *found->second;
    Records& records = ListFor(*kept.record);
    if (kept.nbrDoubts == nbrDoubts_ ||
        HaveSameArcs(kept.record->grammarState, source.grammar->FetchState(state, kQueryAny))) {
      kept.nbrDoubts = nbrDoubts_;
      records.splice(records.begin(), records, found->second);
      return kept.record;
    }
    records.erase(found->second);
    places_.erase(found);
  }
  Ref<GrammarRecord> record = BuildGrammarRecord(source, state);
  Records& records = ListFor(*record);
  records.push_front({state, record, nbrDoubts_});
  try {
    places_.emplace(state, records.begin());
  } catch (...) {
    records.pop_front();
    throw;
  }
  Trim(records);
  return record;
}

// Goes from the least recent record to the others.
void GrammarRecordCache::Trim(Records& records) {
  if (limit_ == 0) return;
  for (auto at = records.end(); records.size() > limit_ && at != records.begin();) {
    --at;
    if (at->record->GetRefCount() > 1) continue;
    places_.erase(at->state);
    at = records.erase(at);
  }
}

std::uint64_t GrammarRecordCache::GetMemoryInUse() const noexcept {
  std::uint64_t bytes = 0;
  for (const auto& [state, kept] : places_) {
    bytes += sizeof(Kept) + sizeof(GrammarRecord) +
             kept->record->entries.capacity() * sizeof(PronunciationEntry);
  }
  return bytes;
}

}  // namespace tessal::fst

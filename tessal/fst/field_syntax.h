// Reads FSTs in the field syntax, in which lists of phrases are kept: see field_syntax_builder.cc.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/fst/arc_set.h"
#include "tessal/fst/stored_reader.h"

namespace tessal::fst {

// What holds for the whole FST.
namespace FieldSyntaxTag {
inline constexpr std::uint32_t kInitialState = 1;
inline constexpr std::uint32_t kNbrStates = 2;
inline constexpr std::uint32_t kDefaultWeight = 3;  // of arcs in records without weights; else 0
inline constexpr std::uint32_t kCommonFlags = 4;    // of all states; else FSTFlagStateIsTagged
inline constexpr std::uint32_t kMaxArcs = 5;        // of one state
}  // namespace FieldSyntaxTag

// In a state's word, above the offset of its record.
inline constexpr std::uint32_t kFieldSyntaxImpliedTarget = 0x20000000;
inline constexpr std::uint32_t kFieldSyntaxLabelsSlot = 0x40000000;
inline constexpr std::uint32_t kFieldSyntaxFinal = 0x80000000;
inline constexpr std::uint32_t kFieldSyntaxNoRecord = 0x1FFFFFFF;  // there is no such state
// In a record's first byte.
inline constexpr std::uint32_t kFieldSyntaxOutputs = 0x20;
inline constexpr std::uint32_t kFieldSyntaxWeights = 0x10;

// How many arcs all states may have together in a buffer of this size. A word's arc takes no room
// of its own when its number follows that of the word before and both lead to the same state, so a
// few bytes can hold a loop over a whole vocabulary, or a list of single words. Beyond a generous
// number of these, arcs must lead to states, which take room.
constexpr std::uint64_t MaxFieldSyntaxArcs(std::uint64_t bufferSize) noexcept {
  return (1u << 23) + 16 * bufferSize;
}

// Whether a label grows from state to state when states share a record: words do, tags don't.
constexpr bool HasFieldSyntaxRaise(Label label) noexcept {
  return SignedLabel(label) >= 1 && (label & kLabelTagBit) == 0;
}

// Decodes states as they are fetched, from memory or from elsewhere. In memory is only the table of
// the states.
class FSTFieldSyntax final : public FSTStored {
 public:
  // Encodes all states of `source` that can be reached. Throws when the format can't hold it: see
  // FSTFieldSyntaxBuilder.
  static Ref<FSTFieldSyntax> FromFST(FST& source);

  FSTFieldSyntax(StoredFST stored, Ref<FSTStatePool> pool);

  StateId GetInitialStateId() override;
  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  // The format has no final weights.
  Weight GetFinalStateWeight(StateId) override { return 0; }
  StateId GetMaxStateId() override { return nbrStates_ - 1; }
  std::uint32_t GetMaxBranchFactor() override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  struct RecordHead {
    std::uint32_t nbrItems;  // of the first column
    std::uint32_t columns;   // kFieldSyntaxOutputs, kFieldSyntaxWeights
  };

  std::optional<std::uint32_t> FindTag(std::uint32_t tag) const noexcept;
  void FindExplicitTargets();
  // REQUIRES: id < nbrStates_.
  std::uint32_t EntryOf(StateId id) const noexcept;
  bool HasRecord(StateId id) const noexcept;
  RecordReader RecordOf(std::uint32_t entry) const;
  RecordHead ReadHead(RecordReader& record) const;
  // Reads the first column, which has the inputs, and returns the last one.
  Label SkipInputs(StateId id, const RecordHead& head, RecordReader& record);
  std::uint32_t NbrSharedBefore(StateId id) const noexcept;
  StateId ImpliedTargetOf(StateId id);
  bool HasEpsilonArcs(StateId id);

  StoredSection tags_;
  StoredSection states_;
  std::uint64_t recordsBegin_;
  std::uint64_t recordsEnd_;
  std::uint32_t nbrStates_;
  Weight defaultWeight_;
  std::uint32_t commonFlags_;
  std::uint32_t maxArcs_;
  // By id / kStatesPerBlock: the last state before the block whose record has targets.
  std::vector<StateId> explicitTargets_;
  // The first targets of long records, once they were read for another state: they stand behind all
  // inputs, and thousands of states may ask for them.
  boost::unordered_flat_map<StateId, StateId, StateIdHash> targetsOfLongRecords_;
  StoredArcCount arcCount_;
};

}  // namespace tessal::fst

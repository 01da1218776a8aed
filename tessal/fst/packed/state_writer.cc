/*
 * Writes the source's states in the given order, as records or as copies of chains written before,
 * then patches the arcs whose targets had no packed id yet. output_.stateMap ties the steps
 * together: it is indexed by source id and says kPackedUnwritten until a state is placed. The
 * target table is made at most once, between two states or chains.
 */
#include "tessal/fst/packed/state_writer.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal::fst {

void FSTPackedStateWriter::Write() {
  const std::vector<StateId> order = chains_.WriteOrder();
  packer_.Analyze(order, chains_.heads());
  output_.stateMap.assign(chains_.heads().size(), kPackedUnwritten);
  output_.targetIndex.assign(chains_.heads().size(), kNoState);
  representatives_.resize(chains_.nbrClasses());
  packer_.BeginStates();

  // Starts as true when the options forbid the table, so that it is never made.
  bool hasTargetTable = (output_.options & kPackedNoTargetTable) != 0;
  for (const StateId state : order) {
    const StateId head = chains_.heads()[state];
    if (head == kNoState) {
      WriteSingleState(state);
    } else if (head == state) {
      WriteChain(head);
    } else {
      continue;  // was written with its head
    }
    if (!hasTargetTable && maxRecordId_ > packer_.GetTargetThreshold()) {
      MakeTargetTable();
      hasTargetTable = true;
    }
  }
  packer_.EndStates();

  const std::uint32_t end = output_.builder.offset();
  // Has to wait for the last record, since the id of a copy counts from maxRecordId_: with 500,
  // the copy bit and 3 stand for 504.
  for (const FSTPackedOutput::Fixup& fixup : output_.fixups) {
    packer_.PatchTarget(fixup, PackedIdOf(fixup.target));
  }
  output_.builder.Seek(end);
}

void FSTPackedStateWriter::CountRecord(StateId packedId) {
  if (packedId >= kPackedIdMask) throw LimitError("FST state ID too large");
  // The newest id counts as the largest, so the packer must give out rising ids.
  maxRecordId_ = packedId;
  ++nbrRecords_;
}

void FSTPackedStateWriter::WriteSingleState(StateId id) {
  CountRecord(packer_.WriteSingleState(output_.source.FetchState(id, kQueryAny)));
}

void FSTPackedStateWriter::WriteChain(StateId head) {
  const std::uint32_t chainClass = chains_.Class(head);
  const bool hasClass = chainClass != chains_.kNoClass;
  // A representative of one record has no span and is never copied.
  if (hasClass && representatives_[chainClass].span != 0 &&
      WriteCopy(head, representatives_[chainClass])) {
    return;
  }
  StateId state = head;
  for (std::uint32_t left = chains_.Length(head); left != 0; --left) {
    CountRecord(packer_.WriteState(output_.source.FetchState(state, kQueryAny), left == 1));
    state = walk_.simpleArcs[state].target;
  }
  // For records at 40, 45 and 52 the span is 12.
  if (hasClass && representatives_[chainClass].span == 0) {
    representatives_[chainClass] = {head, maxRecordId_ - output_.stateMap[head]};
  }
}

// Returns false, and writes nothing, when the chain's own records are as short.
bool FSTPackedStateWriter::WriteCopy(StateId head, const Representative& representative) {
  const std::uint32_t length = chains_.Length(head);
  StateId behind = head;
  // Ends at the first state after the chain: 7, 8 and 9 leading to 12 give 12. Every state of the
  // chain must be simple, or the walk would run into kNoState.
  for (std::uint32_t i = 0; i < length; ++i) behind = walk_.simpleArcs[behind].target;
  const std::uint32_t written = output_.stateMap[behind];
  const StateId first = output_.stateMap[representative.head];
  // An unwritten target goes in by its source id, which the bit tells from a packed one.
  const FSTPacked3MstaBuilder::Copy copy{
      length, first, representative.span,
      written != kPackedUnwritten ? written : behind | kPackedSourceIdBit};
  if (copies_.Cost(copy) >= packer_.ChainCost(head, length, behind)) return false;

  const std::uint32_t copied = copies_.Add(copy);
  StateId source = head;
  StateId twin = representative.head;
  for (std::uint32_t i = 0; i < length; ++i) {
    // Keeps the distances of the representative: for its records at 40, 45 and 52 these are 0, 5
    // and 12 from the start.
    output_.stateMap[source] = copied + (output_.stateMap[twin] - first);
    source = walk_.simpleArcs[source].target;
    twin = walk_.simpleArcs[twin].target;
  }
  return true;
}

// The unwritten states with the most incoming arcs: a short number for each instead of a long id.
void FSTPackedStateWriter::MakeTargetTable() {
  for (const StateId state : walk_.finished) {
    if (output_.stateMap[state] == kPackedUnwritten &&
        walk_.nbrIncoming[state] > packer_.GetTargetMinIncoming()) {
      targets_.push_back(state);
    }
  }
  // Stable, so that equal counts stay in finishing order; the cut below then drops the least
  // frequent.
  std::ranges::stable_sort(targets_, std::greater(),
                           [this](StateId state) { return walk_.nbrIncoming[state]; });
  if (targets_.size() > packer_.GetTargetMaxEntries()) {
    targets_.resize(packer_.GetTargetMaxEntries());
  }
  for (std::uint32_t i = 0; i < targets_.size(); ++i) output_.targetIndex[targets_[i]] = i;
  output_.targetUses.assign(targets_.size(), 0);
}

}  // namespace tessal::fst

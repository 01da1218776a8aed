// Writing the states of a packed FST, through the encoder of its choice.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/fst/packed/chain_copies.h"
#include "tessal/fst/packed/chains.h"
#include "tessal/fst/packed/packer.h"

namespace tessal::fst {

// Writes chains as copies where that is shorter, gives frequent targets numbers of their own, and
// patches the arcs to states that were written later.
class FSTPackedStateWriter {
 public:
  // All must live as long as the writer.
  FSTPackedStateWriter(const FSTPacked3Dfs& walk, const FSTPacked3StateStats& chains,
                       FSTPackedOutput& output, FSTPacker& packer)
      : walk_(walk), chains_(chains), output_(output), packer_(packer) {}

  // Once. Leaves the output behind the last state.
  void Write();

  // After Write:

  const FSTPacked3MstaBuilder& copies() const noexcept { return copies_; }
  // Of a record, as opposed to a copy.
  StateId maxRecordId() const noexcept { return maxRecordId_; }
  // Records and copies.
  std::uint32_t nbrStates() const noexcept { return nbrRecords_ + copies_.nbrStates(); }
  // The source id of each entry of the target table.
  const std::vector<StateId>& targets() const noexcept { return targets_; }
  // The packed id of a state, copied or not. REQUIRES: it was written.
  StateId PackedIdOf(StateId source) const noexcept {
    const std::uint32_t id = output_.stateMap[source];
    return (id & kPackedCopyBit) != 0 ? (id & kPackedIdMask) + maxRecordId_ + 1 : id;
  }

 private:
  // The first chain of a class that was written with records: what the others copy.
  struct Representative {
    StateId head = kNoState;  // in the source
    std::uint32_t span = 0;   // from its first packed id to its last
  };

  void WriteSingleState(StateId id);
  void WriteChain(StateId head);
  bool WriteCopy(StateId head, const Representative& representative);
  void CountRecord(StateId packedId);
  void MakeTargetTable();

  const FSTPacked3Dfs& walk_;
  const FSTPacked3StateStats& chains_;
  FSTPackedOutput& output_;
  FSTPacker& packer_;
  FSTPacked3MstaBuilder copies_;
  std::vector<Representative> representatives_;  // by class
  std::vector<StateId> targets_;
  std::uint32_t nbrRecords_ = 0;
  StateId maxRecordId_ = 0;
};

}  // namespace tessal::fst

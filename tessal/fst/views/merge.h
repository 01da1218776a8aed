// Several FSTs as one.
#pragma once

#include <vector>

#include "tessal/fst/fst.h"
#include "tessal/fst/views/member_states.h"

namespace tessal::fst {

// Has the paths of all parts, with the labels of each changed as its map says. The parts are read
// as states are fetched; nothing is copied.
//
// States of the first part keep their ids. All others get theirs as they are met, which are good
// until the next Reset.
class FSTMerge final : public FST {
 public:
  struct Part {
    Ref<FST> fst;
    LabelMap labels;
  };
  // REQUIRES: there is a part.
  explicit FSTMerge(std::vector<Part> parts);

  // With several parts, a new state with an epsilon arc to the initial state of each.
  StateId GetInitialStateId() override;
  FSTState FetchState(StateId id, FSTQuery query) override;
  // Unknown when that of a part is.
  StateId GetMaxStateId() override;
  std::uint32_t GetMaxBranchFactor() override;
  void Reset() override;
  std::uint32_t GetMaxNbrComponentFsts() override;
  FST* BorrowComponentFst(std::uint32_t index) override;
  FSTMemoryInfo GetMemoryInfo() override;
  void SetStatePool(Ref<FSTStatePool> pool) override;

 private:
  FSTState FetchStart(StateId id, FSTQuery query);
  FSTState FetchFirst(StateId id, FSTQuery query);

  std::vector<Part> parts_;
  MemberStates states_;  // the member is the part; the start is state kNoState of part 0
};

}  // namespace tessal::fst

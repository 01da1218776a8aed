// Reads FSTs in the packed format, in which grammars are kept: a few bytes an arc.
#pragma once

#include <cstdint>
#include <memory>

#include "tessal/fst/packed/chain_copies.h"
#include "tessal/fst/packed/packer.h"
#include "tessal/fst/stored_reader.h"

namespace tessal::fst {

// Decodes states as they are fetched, from memory or from elsewhere. In memory are only the tables
// that the states refer to.
class FSTPacked3 final : public FSTStored {
 public:
  // Packs all states of `source` that can be reached. `options` as for FSTPacked3Builder;
  // kPackedFast saves time, kPackedOdl gives up some of the size for simpler states.
  static Ref<FSTPacked3> FromFST(FST& source, std::uint32_t options = 0);

  FSTPacked3(StoredFST stored, Ref<FSTStatePool> pool);

  StateId GetInitialStateId() override;
  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;
  StateId GetMaxStateId() override { return sections_.maxStateId; }
  std::uint32_t GetMaxBranchFactor() override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  void LoadSections();
  bool IsCopy(StateId id) const noexcept { return id >= sections_.firstCopyId; }
  // Makes the copy of the state the current one; false when there is no such state.
  bool FindCopy(StateId id);
  // Where the state's record is, or kNoState.
  StateId RecordOf(StateId id);

  FSTPackedSections sections_;
  FSTPackedCopies copies_;
  FSTPackedCopies::Copy currentCopy_;  // that of the last copied state
  std::unique_ptr<FSTPackedDecoder> decoder_;
};

}  // namespace tessal::fst

/*
 * Gives the base class its defaults, so that a new kind of FST need only supply its initial state
 * and FetchState. Flags and final weights then cost a whole fetch each. Storing copies the
 * reachable states into an FSTFlat first.
 */
#include "tessal/fst/fst.h"

#include "tessal/fst/depth_first.h"
#include "tessal/fst/flat.h"
#include "tessal/fst/stored.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

FST::FST(std::uint32_t kindId, Ref<FSTStatePool> pool)
    : pool_(pool ? std::move(pool) : FSTStatePool::Create()), kindId_(kindId) {}

std::uint32_t FST::GetStateFlags(StateId id) {
  const FSTState state = FetchState(id, kQueryAny);
  return state ? state.flags() : 0;
}

Weight FST::GetFinalStateWeight(StateId id) {
  const FSTState state = FetchState(id, kQueryAny);
  return state && state.IsFinal() ? state.finalWeight() : kWeightBlocked;
}

std::uint32_t FST::GetMaxBranchFactor() { return FSTCount(*this).maxBranchFactor; }

StateId FST::GetMappedStateId(StateId /*source*/) { return kNoState; }

FST* FST::BorrowComponentFst(std::uint32_t /*index*/) { return nullptr; }

std::string FST::FetchStateLabel(StateId id) { return std::to_string(id); }

FSTMemoryInfo FST::GetMemoryInfo() { return {}; }

std::vector<std::byte> FST::FillBuffer() {
  // The header describes this FST, not the copy, while the mode tells the reader that the flat
  // layout follows.
  return FSTFlat::FromFST(*this)->FillBufferAs(HeaderOf(*this, FSTFlat::kHeaderMode));
}

void FST::WriteBuffer(const FSTStreamCallbacks& callbacks) {
  const std::vector<std::byte> buffer = FillBuffer();
  // The buffer is passed as a single item, so any result but 1 means that it wasn't written whole.
  if (callbacks.pfwrite(buffer.data(), buffer.size(), 1, callbacks.user) != 1) {
    throw CallbackError("pfwrite");
  }
}

}  // namespace tessal::fst

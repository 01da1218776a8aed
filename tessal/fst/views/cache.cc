/*
 * Serves fetches from two generations of kept states and asks the source only for what neither
 * holds. A hit in the old generation moves to the young one, and a full young one takes the place
 * of the old, so recently used states stay. Reset and SetKeepsStates decide when both are emptied.
 */
#include "tessal/fst/views/cache.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/stored.h"

namespace tessal::fst {

FSTCache::FSTCache(Ref<FST> source, std::uint32_t size, bool keepsStates)
    : FSTUnaryOperator(FSTKIND_CACHE, std::move(source)), size_(size) {
  InheritProperties(0, 0, kPropertyStored, kStoredProperties);
  SetKeepsStates(keepsStates);
}

void FSTCache::BeginGeneration() noexcept {
  std::swap(young_, old_);
  young_.Clear();
}

void FSTCache::DropStates() noexcept {
  young_.Clear();
  old_.Clear();
}

void FSTCache::SetKeepsStates(bool keepsStates) {
  // The last one that reaches the source, which may have changed since the one before.
  if (keepsStates && !keepsStates_) Reset();
  keepsStates_ = keepsStates;
}

void FSTCache::Resize(std::uint32_t size) noexcept {
  size_ = size;
  if (young_.size() + old_.size() > size) DropStates();
}

void FSTCache::Keep(const FSTState& state) {
  // With size 5 a generation is full at 2 states, and with size 1 at 1, so two can be held.
  if (young_.size() >= std::max(size_ / 2, 1u)) BeginGeneration();
  young_[young_.FindOrAdd(state.id()).first].state = state;
}

FSTState FSTCache::FetchAny(StateId id) {
  const std::uint32_t young = young_.Find(id);
  if (young != young_.kNone) return young_[young].state;
  FSTState state;
  const std::uint32_t old = old_.Find(id);
  if (old != old_.kNone) state = std::move(old_[old].state);
  // No entry is looked at across this call, which can lead back here.
  if (!state) state = source().FetchState(id, kQueryAny);
  if (state) Keep(state);
  return state;
}

FSTState FSTCache::FetchState(StateId id, FSTQuery query) {
  if (size_ == 0) return source().FetchState(id, query);
  // Fetched and kept regardless of the query, which is only checked here, so one entry serves
  // later queries of other kinds.
  FSTState state = FetchAny(id);
  return state && CheckQuery(state.flags(), query) ? state : FSTState();
}

void FSTCache::Reset() {
  if (keepsStates_) return;
  DropStates();
  source().Reset();
}

FSTMemoryInfo FSTCache::GetMemoryInfo() {
  std::uint64_t own = young_.MemoryInUse() + old_.MemoryInUse();
  for (const Generation* generation : {&young_, &old_}) {
    for (const Entry& entry : *generation) {
      if (entry.state) own += entry.state.Arcs().size_bytes();
    }
  }
  return source().GetMemoryInfo() + FSTMemoryInfo{own, 0};
}

}  // namespace tessal::fst

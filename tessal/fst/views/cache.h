// Keeps states that were fetched, so that they need not be decoded or computed again.
#pragma once

#include <cstdint>

#include "tessal/fst/indexed_set.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// Shows the source as it is. The cache holds between half of `size` and `size` states: those that
// were fetched last. It has two generations. States are fetched into the young one; when that is
// full, it becomes the old one, and what nobody asked for in the meantime is dropped.
//
// Fetching from the source may lead back to this cache, and states stay good when they are dropped.
class FSTCache final : public FSTUnaryOperator {
 public:
  // 0: nothing is kept, and every state is fetched from the source. Otherwise room is made for at
  // least two states.
  FSTCache(Ref<FST> source, std::uint32_t size, bool keepsStates = false);

  // Drops the cached states when there are more than `size`.
  void Resize(std::uint32_t size) noexcept;
  std::uint32_t size() const noexcept { return size_; }

  // For searches that know which states they are going to need: fetches the state now. It survives
  // the next Purge.
  void Add(StateId id) { FetchState(id, kQueryAny); }
  // Drops what nobody has asked for since the last Purge.
  void Purge() noexcept { BeginGeneration(); }

  // Whether the states, and with them all ids, outlive a Reset. The source then isn't reset either,
  // so this is only for sources that don't change between utterances. To change one, switch it off
  // meanwhile: switching it on resets the source and drops the states of the time before.
  void SetKeepsStates(bool keepsStates);

  FSTState FetchState(StateId id, FSTQuery query) override;
  // Through the cache: whoever asks for this is about to fetch the state.
  Weight GetFinalStateWeight(StateId id) override { return FST::GetFinalStateWeight(id); }
  StateId GetMappedStateId(StateId state) override { return source().GetMappedStateId(state); }
  std::string FetchStateLabel(StateId id) override { return source().FetchStateLabel(id); }
  void Reset() override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  struct Entry {
    explicit Entry(StateId entryId) noexcept : id(entryId) {}
    StateId id;
    FSTState state;  // none in the old generation when it has moved to the young one
  };
  struct Hash {
    std::uint64_t operator()(const Entry& entry) const noexcept { return HashWords(entry.id); }
    std::uint64_t operator()(StateId id) const noexcept { return HashWords(id); }
  };
  struct SameId {
    bool operator()(const Entry& entry, StateId id) const noexcept { return entry.id == id; }
  };
  using Generation = IndexedSet<Entry, Hash, SameId>;

  FSTState FetchAny(StateId id);
  void Keep(const FSTState& state);
  void BeginGeneration() noexcept;
  void DropStates() noexcept;

  Generation young_;
  Generation old_;
  std::uint32_t size_;
  bool keepsStates_ = false;
};

}  // namespace tessal::fst

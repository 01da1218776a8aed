// An FST that is written by hand, state by state and arc by arc.
#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "tessal/fst/arc_set.h"
#include "tessal/fst/flat.h"

namespace tessal::fst {

// Can be read at any time between changes; states handed out before stay as they were. Adding an
// arc costs the same however many there are. After reading a state, the next arc that is added to
// it copies its arcs when somebody still holds it.
//
// To build an FST once and read it afterwards, FSTFlatBuilder needs less memory.
class FSTBuild final : public FST {
 public:
  explicit FSTBuild(Ref<FSTStatePool> pool = {});

  // A state that was added before gets the new flags and weight; its arcs stay. The last one added
  // with `isInitial` is the initial state.
  void AddState(StateId id, std::uint32_t flags, Weight finalWeight = 0, bool isInitial = false);
  // Adds the state with all it has, or puts it in the place of the former one.
  void PutState(FSTState state);
  // A source that isn't there becomes a state without flags. The target may come later.
  void AddArc(StateId source, const FSTArc& arc);

  StateId GetInitialStateId() override { return initial_; }
  FSTState FetchState(StateId id, FSTQuery query) override;
  StateId GetMaxStateId() override { return maxStateId_; }
  std::uint32_t GetMaxBranchFactor() override { return maxBranchFactor_; }
  // The stored form and the compact one, whose kind is that of FSTCompact2, have all states,
  // reachable or not. DataError when there is no initial state.
  std::vector<std::byte> FillBuffer() override;
  Ref<FSTFlat> Compact();
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  // A draft while arcs are added, a state as soon as somebody has read it.
  using Node = std::variant<FSTState, FSTStateDraft>;

  Node& FindOrAdd(StateId id);
  static FSTStateDraft& Open(Node& node);
  static FSTState& Close(Node& node);

  StateIdSet ids_;
  std::vector<Node> nodes_;  // in the order of ids_
  StateId initial_ = kNoState;
  StateId maxStateId_ = kNoState;
  std::uint32_t maxBranchFactor_ = 0;
};

}  // namespace tessal::fst

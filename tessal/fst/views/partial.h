// Switches parts of an FST on and off.
#pragma once

#include <functional>
#include <span>

#include "tessal/fst/arc_set.h"
#include "tessal/fst/indexed_set.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// The source with some states changed, and with other places to begin. Nothing is copied; states
// are changed as they are fetched, and changes cost the same however large the source is. They
// survive Reset.
class FSTPartial final : public FSTUnaryOperator {
 public:
  explicit FSTPartial(Ref<FST> source);

  // Clears the flags `cleared` of a state, then sets the flags `set`. A closed state has no arcs,
  // but for the pause on one that is final: there is silence behind the last word, too. This
  // replaces what was said of the state before. So
  //
  //   ModifyState(state, FSTFlagStateIsFinal, 0, true)   blocks it
  //   ModifyState(state, 0, FSTFlagStateIsFinal, true)   lets paths end there and go no further
  //   ModifyState(state, 0, 0, false)                    opens it again
  void ModifyState(StateId state, std::uint32_t cleared, std::uint32_t set, bool isClosed);
  // Whether the state was modified, with at least these flags cleared and set. `isClosed`: and is
  // closed. `isInitial`: and was added as an initial state; if nothing else is asked for, it need
  // not have been modified.
  bool CheckFlagsOfModifiedState(StateId state, std::uint32_t cleared, std::uint32_t set,
                                 bool isClosed, bool isInitial) const;
  void ClearModifiedStates() noexcept { records_.Clear(); }
  // Blocks the state where the source begins, whichever that is when somebody asks, or leaves it as
  // it is otherwise.
  void SetBlocksStart(bool blocks) noexcept { blocksStart_ = blocks; }

  // Adds states where paths begin. When there are several, the initial state is a virtual one, with
  // an id above all others and an epsilon arc to each. Finding that id costs a walk through the
  // source, once after each call and each Reset, unless the source announces its largest.
  void AddInitialStates(std::span<const StateId> states);
  void ClearInitialStates() noexcept { initialStates_.Clear(); }
  // Whether paths begin in the source's initial state, too. It takes effect while there are added
  // ones; without them they always do.
  void SetKeepsInitialState(bool keeps) noexcept { keepsInitialState_ = keeps; }

  // What takes back all that is switched from now on. Costs a copy of what was switched before.
  std::function<void()> MakeUndo();

  StateId GetInitialStateId() override;
  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;
  StateId GetMaxStateId() override;
  std::uint32_t GetMaxBranchFactor() override;
  void Reset() override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  struct Record {
    explicit Record(StateId id) noexcept : state(id) {}
    StateId state;
    std::uint32_t cleared = 0;
    std::uint32_t set = 0;
    bool isClosed = false;

    std::uint32_t Apply(std::uint32_t flags) const noexcept { return (flags & ~cleared) | set; }
  };
  struct Hash {
    std::uint64_t operator()(const Record& record) const noexcept {
      return HashWords(record.state);
    }
    std::uint64_t operator()(StateId id) const noexcept { return HashWords(id); }
  };
  struct SameState {
    bool operator()(const Record& record, StateId id) const noexcept { return record.state == id; }
  };

  const Record* FindRecord(StateId id) const noexcept;
  // Also for the start, if that is blocked.
  const Record* RecordOf(StateId id);
  // Calls `visit` with each state where paths begin now.
  template <class Visit>
  void ForEachInitialState(const Visit& visit);
  std::uint32_t NbrInitialStates();
  StateId VirtualStart();

  IndexedSet<Record, Hash, SameState> records_;
  StateIdSet initialStates_;
  bool keepsInitialState_ = false;
  bool blocksStart_ = false;
  StateId virtualStart_ = kNoState;  // until somebody needs it
};

}  // namespace tessal::fst

// Puts other FSTs into the slots of a grammar.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "tessal/fst/unary_operator.h"
#include "tessal/fst/views/member_states.h"

namespace tessal::fst {

// A group is a slot; its instances are the places in the host where the slot occurs, each with an
// entry and an exit state. The FST of the group, its guest, is shown at every instance:
//
//   entry --(the group's labels, the instance's weight)--> initial state of the guest
//   final state of the guest --(epsilon, its final weight)--> exit
//
// so that the result has the paths that come from writing the guest's in place of the slot. A group
// without guest has no path from entry to exit but those of the host itself.
//
// States of the host keep their ids. Those of guests get theirs as they are met; they are good
// until the next Reset, or until a group or a guest changes. Groups, instances and guests survive
// Reset.
//
// Failures: ArgError for a group or an instance that doesn't exist.
class FSTInject final : public FSTUnaryOperator {
 public:
  // `pauseUnit` is the unit that stands on both sides of a slot for what is put there: guests are
  // expanded with it as their neighbour.
  FSTInject(Ref<FST> host, std::uint32_t nbrGroups, std::uint16_t pauseUnit);
  std::uint16_t pauseUnit() const noexcept { return pauseUnit_; }

  // The labels of the arcs into the guest; `input` is FST_LABEL_EPSILON, and `output` the slot's
  // label where the search is to announce it. Drops the group's instances, not its guest.
  void InitializeGroup(std::uint32_t group, Label input, Label output, std::uint32_t nbrInstances);
  void InitializeGroupInstance(std::uint32_t group, std::uint32_t instance, StateId entry,
                               StateId exit, Weight weight);
  void UpdateGroupInstanceWeight(std::uint32_t group, std::uint32_t instance, Weight weight);

  // The guest is entered at `start`, which is its initial state unless given. A former guest goes.
  void SetGroupFst(std::uint32_t group, Ref<FST> guest, StateId start, LabelMap labels);
  void ClearGroupFst(std::uint32_t group);

  // What takes back all changes of guests from now on. Costs a copy of their labels.
  std::function<void()> MakeUndo();

  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;
  // Unknown when that of a guest is.
  StateId GetMaxStateId() override;
  std::uint32_t GetMaxBranchFactor() override;
  void Reset() override;
  // The host, then the guest of each group.
  std::uint32_t GetMaxNbrComponentFsts() override;
  FST* BorrowComponentFst(std::uint32_t index) override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  struct Group {
    Label input = FST_LABEL_EPSILON;
    Label output = FST_LABEL_EPSILON;
    std::vector<std::uint32_t> instances;  // in instances_
    Ref<FST> guest;
    StateId start = kNoState;
    LabelMap labels;
  };
  struct Instance {
    std::uint32_t group = 0;
    StateId entry = kNoState;
    StateId exit = kNoState;
    Weight weight = 0;
  };

  using Entries = std::multimap<StateId, std::uint32_t>;  // entry state to instance

  Group& GetGroup(std::uint32_t group);
  std::uint32_t GetInstance(std::uint32_t group, std::uint32_t instance);
  // Removes the instance from entries_, but for the place `except`.
  void ForgetEntry(std::uint32_t instance, Entries::const_iterator except);
  bool IsHostOnly(StateId id) const;
  FSTState FetchEntry(StateId id, FSTQuery query);
  FSTState FetchGuestState(MemberStates::State state, StateId id, FSTQuery query);

  std::uint16_t pauseUnit_;
  std::vector<Group> groups_;
  std::vector<Instance> instances_;
  std::vector<std::uint32_t> freeInstances_;
  Entries entries_;
  MemberStates guestStates_;  // the member is the instance
};

}  // namespace tessal::fst

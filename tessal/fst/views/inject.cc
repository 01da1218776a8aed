/*
 * Shows a host with guests spliced in by making the changed states at the moment they are fetched.
 * An entry state gets one more arc for each instance with a guest; the arc leads to an id from
 * guestStates_, and a fetch of such an id gives the guest's state with its targets renumbered and
 * its end led back to the exit. instances_ is shared by all groups, and entries_ finds instances
 * by host state. A group needs InitializeGroup before its instances can be set, and changes of
 * groups or guests make earlier guest ids void.
 */
#include "tessal/fst/views/inject.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "tessal/fst/stored.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

FSTInject::FSTInject(Ref<FST> host, std::uint32_t nbrGroups, std::uint16_t pauseUnit)
    : FSTUnaryOperator(FSTKIND_OPERATOR, std::move(host)),
      pauseUnit_(pauseUnit),
      groups_(nbrGroups),
      guestStates_(source()) {}

FSTInject::Group& FSTInject::GetGroup(std::uint32_t group) {
  if (group >= groups_.size()) throw ArgError("group : There is no such group");
  return groups_[group];
}

std::uint32_t FSTInject::GetInstance(std::uint32_t group, std::uint32_t instance) {
  const Group& owner = GetGroup(group);
  if (instance >= owner.instances.size())
    throw ArgError("instance : The group has no such instance");
  return owner.instances[instance];
}

void FSTInject::ForgetEntry(std::uint32_t instance, Entries::const_iterator except) {
  const auto [begin, end] = entries_.equal_range(instances_[instance].entry);
  for (auto entry = begin; entry != end; ++entry) {
    if (entry->second != instance || entry == except) continue;
    entries_.erase(entry);
    return;
  }
}

void FSTInject::InitializeGroup(std::uint32_t group, Label input, Label output,
                                std::uint32_t nbrInstances) {
  Group& changed = GetGroup(group);
  // A copy is edited, and the reserves come before any erasing, so that one that fails leaves the
  // group as it was.
  std::vector<std::uint32_t> instances = changed.instances;
  instances.reserve(nbrInstances);
  freeInstances_.reserve(freeInstances_.size() + instances.size());
  instances_.reserve(instances_.size() + nbrInstances);

  // Has to run while instances_ still tells the old entries, which the loop at the end overwrites.
  for (const std::uint32_t dropped : instances) ForgetEntry(dropped, entries_.end());
  while (instances.size() > nbrInstances) {
    freeInstances_.push_back(instances.back());
    instances.pop_back();
  }
  while (instances.size() < nbrInstances) {
    if (freeInstances_.empty()) {
      freeInstances_.push_back(static_cast<std::uint32_t>(instances_.size()));
      instances_.emplace_back();
    }
    instances.push_back(freeInstances_.back());
    freeInstances_.pop_back();
  }
  for (const std::uint32_t instance : instances) instances_[instance] = Instance{group};
  changed.instances = std::move(instances);
  changed.input = input;
  changed.output = output;
  // Guest ids are tied to instance numbers, which may now belong to another group.
  guestStates_.Clear();
}

void FSTInject::InitializeGroupInstance(std::uint32_t group, std::uint32_t instance, StateId entry,
                                        StateId exit, Weight weight) {
  const std::uint32_t index = GetInstance(group, instance);
  const auto added = entries_.emplace(entry, index);
  // The new place is added first, so a failed allocation loses nothing. When the entry state is
  // the same as before, both places match the instance, and `except` spares the new one.
  // instances_ must still hold the old entry here.
  ForgetEntry(index, added);
  instances_[index] = {group, entry, exit, weight};
}

void FSTInject::UpdateGroupInstanceWeight(std::uint32_t group, std::uint32_t instance,
                                          Weight weight) {
  instances_[GetInstance(group, instance)].weight = weight;
}

void FSTInject::SetGroupFst(std::uint32_t group, Ref<FST> guest, StateId start, LabelMap labels) {
  Group& changed = GetGroup(group);
  changed.guest = std::move(guest);
  changed.start = start;
  changed.labels = std::move(labels);
  guestStates_.Clear();
}

void FSTInject::ClearGroupFst(std::uint32_t group) { SetGroupFst(group, {}, kNoState, {}); }

std::function<void()> FSTInject::MakeUndo() {
  // Moves the saved groups back, so it is good for one call, and only while this object lives.
  return [this, kept = std::make_shared<std::vector<Group>>(groups_)] {
    groups_ = std::move(*kept);
    guestStates_.Clear();
  };
}

FSTState FSTInject::FetchState(StateId id, FSTQuery query) {
  if (const MemberStates::State* state = guestStates_.Find(id)) {
    return FetchGuestState(*state, id, query);
  }
  return entries_.contains(id) ? FetchEntry(id, query) : source().FetchState(id, query);
}

FSTState FSTInject::FetchEntry(StateId id, FSTQuery query) {
  // Fetched without the query, since the added arcs can make a state meet a query that the host's
  // own fails; Finish applies it.
  FSTState state = source().FetchState(id, kQueryAny);
  if (!state) return {};
  const auto [begin, end] = entries_.equal_range(id);
  FSTStateDraft draft(std::move(state), static_cast<std::size_t>(std::distance(begin, end)));
  for (auto it = begin; it != end; ++it) {
    const Instance& instance = instances_[it->second];
    const Group& group = groups_[instance.group];
    if (!group.guest) continue;
    const StateId start = group.start != kNoState ? group.start : group.guest->GetInitialStateId();
    if (start == kNoState) continue;
    // Numbers the guest's start without fetching it, so no guest state is fetched until a search
    // follows the arc.
    draft.AddArc(
        {guestStates_.IdOf({it->second, start}), group.input, group.output, instance.weight});
  }
  return std::move(draft).Finish(query);
}

FSTState FSTInject::FetchGuestState(MemberStates::State state, StateId id, FSTQuery query) {
  const Instance& instance = instances_[state.member];
  const Group& group = groups_[instance.group];
  if (!group.guest) return {};
  FSTState fetched = group.guest->FetchState(state.id, kQueryAny);
  if (!fetched) return {};
  FSTStateDraft draft(std::move(fetched), 1);
  draft.SetId(id);
  group.labels.Apply(draft);
  guestStates_.Renumber(draft, state.member);
  if ((draft.flags() & FSTFlagStateIsFinal) != 0) {
    // Added last, so that labels.Apply and Renumber don't treat its epsilons and its host id as
    // the guest's. A state that is final with weight 7 gets an arc of weight 7 and is final no
    // more, since the path has to go on in the host.
    draft.AddArc({instance.exit, FST_LABEL_EPSILON, FST_LABEL_EPSILON, draft.finalWeight()});
    draft.SetFlags(draft.flags() & ~FSTFlagStateIsFinal);
    draft.SetFinalWeight(0);
  }
  return std::move(draft).Finish(query);
}

bool FSTInject::IsHostOnly(StateId id) const {
  return guestStates_.Find(id) == nullptr && !entries_.contains(id);
}

std::uint32_t FSTInject::GetStateFlags(StateId id) {
  return IsHostOnly(id) ? source().GetStateFlags(id) : FST::GetStateFlags(id);
}

Weight FSTInject::GetFinalStateWeight(StateId id) {
  return guestStates_.Find(id) == nullptr ? source().GetFinalStateWeight(id) : kWeightBlocked;
}

StateId FSTInject::GetMaxStateId() {
  const StateId maxId = source().GetMaxStateId();
  StateId nbrStates = 0;
  for (const Group& group : groups_) {
    if (!group.guest || group.instances.empty()) continue;
    const StateId maxIdOfGuest = group.guest->GetMaxStateId();
    for (std::size_t i = 0; i < group.instances.size(); ++i) {
      nbrStates = MemberStates::AddMember(nbrStates, maxIdOfGuest);
    }
  }
  return MemberStates::AddStates(maxId, nbrStates);
}

std::uint32_t FSTInject::GetMaxBranchFactor() {
  // All instances may share one entry state: 2 arcs there and 3 instances make 5. A guest state
  // can gain one arc, to the exit.
  std::uint32_t result =
      source().GetMaxBranchFactor() + static_cast<std::uint32_t>(entries_.size());
  for (const Group& group : groups_) {
    if (group.guest) result = std::max(result, group.guest->GetMaxBranchFactor() + 1);
  }
  return result;
}

void FSTInject::Reset() {
  // A guest may number its states anew after Reset, so ids made from its old ones must go.
  guestStates_.Clear();
  source().Reset();
  for (const Group& group : groups_) {
    if (group.guest) group.guest->Reset();
  }
}

std::uint32_t FSTInject::GetMaxNbrComponentFsts() {
  return 1 + static_cast<std::uint32_t>(groups_.size());
}

FST* FSTInject::BorrowComponentFst(std::uint32_t index) {
  if (index == 0) return &source();
  return index <= groups_.size() ? groups_[index - 1].guest.get() : nullptr;
}

FSTMemoryInfo FSTInject::GetMemoryInfo() {
  FSTMemoryInfo info = source().GetMemoryInfo();
  info.own += groups_.capacity() * sizeof(Group) + instances_.capacity() * sizeof(Instance) +
              guestStates_.MemoryInUse();
  for (const Group& group : groups_) {
    info.own += group.labels.units.capacity() * sizeof(Label);
    if (!group.guest) continue;
    const FSTMemoryInfo guest = group.guest->GetMemoryInfo();
    info.shared += guest.own + guest.shared;
  }
  return info;
}

}  // namespace tessal::fst

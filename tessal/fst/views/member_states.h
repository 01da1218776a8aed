// What FSTs need that show several others as one: labels and state ids that don't collide.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/fst/indexed_set.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// How the labels of one FST are written in another one that takes it in. The special labels 0,
// FST_LABEL_EPSILON and kLabelNoInput stay what they are.
struct LabelMap {
  std::vector<Label> units;       // the new input label of each; empty when they stay
  std::uint32_t wordOffset = 0;   // for output labels without kLabelTagBit
  std::uint32_t labelOffset = 0;  // for those with it

  bool ChangesNothing() const noexcept {
    return units.empty() && wordOffset == 0 && labelOffset == 0;
  }
  // InconsistentError for an input label that has no new one.
  Label Input(Label label) const;
  Label Output(Label label) const noexcept {
    return ShiftLabel(label, (label & kLabelTagBit) != 0 ? labelOffset : wordOffset);
  }
  void Apply(FSTStateDraft& draft) const;
};

// Numbers the states of the members of a combined FST, above those of its first one, the host,
// which keep their ids. A state gets its id when an arc that leads to it is fetched: members may be
// huge, need not know their largest id, and may number their own states as they are fetched. The
// host should announce its own: else the first state of a member costs a walk through the host.
class MemberStates {
 public:
  struct State {
    std::uint32_t member;
    StateId id;  // within the member
    friend bool operator==(const State&, const State&) = default;
  };

  // `host` must outlive this.
  explicit MemberStates(FST& host) noexcept : host_(host) {}

  // LimitError when no ids are left.
  StateId IdOf(const State& state);
  // Null for states of the host. Good until IdOf is called.
  const State* Find(StateId id) const noexcept {
    return id >= first_ && id - first_ < states_.size() ? &states_[id - first_] : nullptr;
  }
  // Makes the arcs of a member's state lead to the ids here; those that lead nowhere still do.
  void Renumber(FSTStateDraft& draft, std::uint32_t member);

  // How many states members have, when another one comes in. Those of a phone book in hundreds of
  // places are more than there are ids, but only what is met gets one. kNoState when it isn't known
  // without a walk.
  static StateId AddMember(StateId nbrStates, StateId maxIdOfMember) noexcept {
    if (nbrStates == kNoState || maxIdOfMember == kNoState) return kNoState;
    return maxIdOfMember < kMostStates - nbrStates ? nbrStates + maxIdOfMember + 1 : kMostStates;
  }
  // The largest id behind those of a host. kNoState as above.
  static StateId AddStates(StateId maxId, StateId nbrStates) noexcept {
    if (maxId == kNoState || nbrStates == kNoState) return kNoState;
    return nbrStates < kNoState - maxId ? maxId + nbrStates : kNoState;
  }

  std::size_t MemoryInUse() const noexcept { return states_.MemoryInUse(); }
  // All ids are forgotten.
  void Clear() noexcept;

 private:
  // More than any memory holds.
  static constexpr StateId kMostStates = 1 << 28;

  struct Hash {
    std::uint64_t operator()(const State& state) const noexcept {
      return HashWords(state.member, state.id);
    }
  };

  FST& host_;
  StateId first_ = kNoState;  // until a member's state is met
  IndexedSet<State, Hash> states_;
};

}  // namespace tessal::fst

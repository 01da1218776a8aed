// Lets paths enter many tags at once.
//
// In a phone book, each name stands in a tag of its own, with an id by which the host knows whom to
// call. Thousands of tags begin at one state, each with a state and a name behind it:
//
//   0 --<1>--> 1 --Ann--> 2 --<1>--> 7       0 --<any>--> {1,3,5} --Ann--> {2,6} --<1>--> 7
//     --<2>--> 3 --Bob--> 4 --<2>--> 7                                           --<3>--> 7
//     --<3>--> 5 --Ann--> 6 --<3>--> 7                            --Bob--> 4 --<2>--> 7
//
// A search that enters them all has little else to do, and drops most of them. On the right, what
// this view shows, it enters one state, and names that begin alike are one path until they part.
// The end of the tag tells which one it was.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <functional>
#include <optional>
#include <ranges>
#include <string_view>
#include <vector>

#include "tessal/fst/indexed_set.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// Has the paths of the source, but where several tags of the same name begin in a state,
// kLabelAnyTag stands for their labels. A joined state stands for all states to which the same
// labels lead, and has an id above those of the source; it is made when somebody fetches it, and
// stays. Where only one state is left, paths go on in the source.
//
// Words may be said later than in the source, but not behind the next word boundary: those that
// begin alike can only be joined until they are told.
//
// REQUIRES: tags don't stand within each other, and the source keeps its ids when it is reset.
class FSTJoinTags final : public FSTUnaryOperator {
 public:
  // The name of the tag that has this label; none: it is no tag's.
  using TagNames = std::function<std::optional<std::string_view>(Label)>;
  // More than any memory holds.
  static constexpr std::uint32_t kMostJoinedStates = 1 << 24;

  FSTJoinTags(Ref<FST> source, TagNames names);

  FSTState FetchState(StateId id, FSTQuery query) override;
  Weight GetFinalStateWeight(StateId id) override { return FST::GetFinalStateWeight(id); }
  StateId GetMaxStateId() override;
  FSTMemoryInfo GetMemoryInfo() override;
  // The states of the source for which a state stands.
  std::vector<StateId> FetchMembers(StateId id) const;

 private:
  // A state of the source, and the word that is still to be told there.
  struct Member {
    StateId state;
    Label word;
    friend auto operator<=>(const Member&, const Member&) = default;
  };
  using Members = std::vector<Member>;  // sorted
  struct JoinedState {
    explicit JoinedState(Members&& joined) noexcept : members(std::move(joined)) {}
    Members members;
    FSTState state;  // once somebody has fetched it
  };
  struct Hash {
    std::uint64_t operator()(const Members& members) const noexcept;
  };
  struct SameMembers {
    bool operator()(const JoinedState& state, const Members& members) const noexcept {
      return state.members == members;
    }
  };
  // Those with the same labels and weight can be taken together.
  struct Way {
    Label input;
    Weight weight;
    std::uint32_t flags;  // of the state to which it leads
    Label output;
    Member to;
  };

  // Of the tag that begins or ends here; none: there is no tag.
  std::optional<std::string_view> NameOf(const FSTArc& arc) const;
  StateId IdOf(Members&& members);
  Way MakeWay(const FSTArc& arc, Label word);
  void AddArcs(std::vector<Way>& ways, FSTStateDraft& draft);
  FSTState MakeEntrance(FSTState&& state);
  FSTState MakeJoinedState(StateId id, const Members& members);

  TagNames names_;
  StateId first_;
  IndexedSet<JoinedState, Hash, SameMembers> joined_;
  boost::unordered_flat_map<StateId, FSTState> entrances_;  // where several tags may begin
};

// Gives kLabelAnyTag its meaning. `labels`: references to those of all tags on a path, in the order
// of the search.
template <class Labels>
void NameJoinedTags(Labels&& labels) {
  Label next = kLabelAnyTag;
  for (Label& label : labels | std::views::reverse) {
    if (label == kLabelAnyTag) label = next;
    next = label;
  }
}

}  // namespace tessal::fst

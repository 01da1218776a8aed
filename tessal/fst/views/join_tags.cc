/*
 * Shows a source in which tags of one name that begin at the same state are entered by a single
 * arc. FetchState makes entrances and joined states when they are first asked for and keeps them;
 * other states pass through from the source. MakeEntrance and MakeJoinedState collect arcs as
 * ways, which AddArcs groups, taking ids for new joined states from IdOf. A word not yet told
 * travels in Member::word until MakeWay or AddArcs puts it on an arc. Reset isn't overridden here,
 * so what was made outlives it.
 */
#include "tessal/fst/views/join_tags.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/stored.h"
#include "tessal/fst/views/member_states.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// Targets must agree in these flags to be joined. Epsilon arcs are left out, so a state where a
// tag can end may join one where it can't.
constexpr std::uint32_t kInherentFlags = kStateFlags & ~FSTFlagStateHasEpsilonArcs;

}  // namespace

FSTJoinTags::FSTJoinTags(Ref<FST> source, TagNames names)
    : FSTUnaryOperator(FSTKIND_OPERATOR, std::move(source)),
      names_(std::move(names)),
      first_(FirstFreeStateId(this->source())) {}

std::optional<std::string_view> FSTJoinTags::NameOf(const FSTArc& arc) const {
  return arc.IsEpsilon() && IsWordLabel(arc.output) ? names_(arc.output) : std::nullopt;
}

std::uint64_t FSTJoinTags::Hash::operator()(const Members& members) const noexcept {
  std::uint64_t hash = kHashSeed;
  for (const Member& member : members) hash = MixWords(hash, member.state, member.word);
  return hash;
}

StateId FSTJoinTags::GetMaxStateId() {
  return MemberStates::AddStates(source().GetMaxStateId(), kMostJoinedStates);
}

std::vector<StateId> FSTJoinTags::FetchMembers(StateId id) const {
  if (id < first_ || id - first_ >= joined_.size()) return {id};
  std::vector<StateId> states;
  // Members are sorted by state first, so {2,7}, {2,8}, {5,0} gives 2, 5.
  for (const Member& member : joined_[id - first_].members) {
    if (states.empty() || states.back() != member.state) states.push_back(member.state);
  }
  return states;
}

FSTState FSTJoinTags::FetchState(StateId id, FSTQuery query) {
  FSTState state;
  if (id >= first_ && id - first_ < joined_.size()) {
    state = joined_[id - first_].state;
    if (!state) {
      // Works on a copy and looks the entry up again afterwards: IdOf may add to joined_
      // meanwhile, which can move its entries.
      state = MakeJoinedState(id, Members(joined_[id - first_].members));
      joined_[id - first_].state = state;
    }
  } else if (const auto known = entrances_.find(id); known != entrances_.end()) {
    state = known->second;
  } else {
    state = source().FetchState(id, query);
    // With fewer than two epsilon arcs, no two tags can begin here, so the source's state is
    // returned as it is and not kept.
    if (!state || state.EpsilonArcs().size() < 2) return state;
    state = MakeEntrance(std::move(state));
    entrances_.emplace(id, state);
  }
  return state && CheckQuery(state.flags(), query) ? state : FSTState();
}

StateId FSTJoinTags::IdOf(Members&& members) {
  const std::uint32_t index = joined_.FindOrAdd(std::move(members)).first;
  if (index >= std::min(kMostJoinedStates, kNoState - first_)) {
    throw LimitError("Too many FST states");
  }
  return first_ + index;
}

// Words are told as late as possible: at a word boundary, or where something else could be said.
FSTJoinTags::Way FSTJoinTags::MakeWay(const FSTArc& arc, Label word) {
  constexpr std::uint32_t kTells =
      FSTFlagStateIsTagged | FSTFlagStateIsFinal | FSTFlagStateHasEpsilonArcs;
  const std::uint32_t flags = source().GetStateFlags(arc.target);
  Way way{arc.input, arc.weight, flags & kInherentFlags, arc.output, {arc.target, 0}};
  // With word 7 pending, an arc without a word into a state with none of kTells keeps 7 in way.to;
  // into a tagged state it has 7 as its output, and nothing is pending behind it.
  if (!IsWordLabel(arc.output) && word != 0) way.output = word;
  if ((flags & kTells) == 0 && IsWordLabel(way.output)) {
    way.to.word = std::exchange(way.output, FST_LABEL_EPSILON);
  }
  return way;
}

void FSTJoinTags::AddArcs(std::vector<Way>& ways, FSTStateDraft& draft) {
  const auto labels = [](const Way& way) {
    return std::tie(way.input, way.weight, way.flags, way.output);
  };
  std::ranges::sort(ways, [&](const Way& a, const Way& b) {
    return std::tuple_cat(labels(a), std::tie(a.to)) < std::tuple_cat(labels(b), std::tie(b.to));
  });
  for (auto begin = ways.begin(), end = begin; begin != ways.end(); begin = end) {
    Members members;
    bool isTold = true;
    for (; end != ways.end() && labels(*end) == labels(*begin); ++end) {
      // Equal targets are neighbours after the sort, so this leaves each member once and in order,
      // as lookup in joined_ needs.
      if (members.empty() || members.back() != end->to) members.push_back(end->to);
      isTold &= end->to.word == begin->to.word;
    }
    FSTArc arc{begin->to.state, begin->input, begin->output, begin->weight};
    if (isTold && begin->to.word != 0) {
      arc.output = begin->to.word;
      // All members had the same word, so their states differ, and they stay sorted and distinct
      // without it.
      for (Member& member : members) member.word = 0;
    }
    // A single member has no word pending by now, so the arc can lead straight into the source.
    if (members.size() > 1) arc.target = IdOf(std::move(members));
    draft.AddArc(arc);
  }
}

FSTState FSTJoinTags::MakeEntrance(FSTState&& state) {
  FSTStateDraft draft(*statePool(), state.id());
  draft.SetFlags(state.flags());
  draft.SetFinalWeight(state.finalWeight());
  std::map<std::string_view, std::vector<Way>> waysByName;
  for (const FSTArc& arc : state.Arcs()) {
    if (const auto name = NameOf(arc)) {
      const std::uint32_t flags = source().GetStateFlags(arc.target) & kInherentFlags;
      waysByName[*name].push_back({arc.input, arc.weight, flags, arc.output, {arc.target, 0}});
    } else {
      draft.AddArc(arc);
    }
  }
  for (auto& [name, ways] : waysByName) {
    if (ways.size() > 1) {
      // Labels would keep the ways apart in AddArcs. A tag that is alone with its name keeps its
      // own.
      for (Way& way : ways) way.output = kLabelAnyTag;
    }
    AddArcs(ways, draft);
  }
  return std::move(draft).Finish();
}

FSTState FSTJoinTags::MakeJoinedState(StateId id, const Members& members) {
  FSTStateDraft draft(*statePool(), id);
  std::vector<Way> ways;
  ways.reserve(members.size());
  for (const Member& member : members) {
    const FSTState state = source().FetchState(member.state, kQueryAny);
    if (!state) continue;
    draft.SetFlags(state.flags());
    draft.SetFinalWeight(state.finalWeight());
    for (const FSTArc& arc : state.Arcs()) {
      if (NameOf(arc)) {
        // The end of a tag keeps its label and leads back into the source; this is what tells
        // which tag was entered.
        draft.AddArc(arc);
      } else {
        ways.push_back(MakeWay(arc, member.word));
      }
    }
  }
  AddArcs(ways, draft);
  return std::move(draft).Finish();
}

FSTMemoryInfo FSTJoinTags::GetMemoryInfo() {
  std::uint64_t own = joined_.MemoryInUse();
  const auto add = [&](const FSTState& state) { own += state ? state.Arcs().size_bytes() : 0; };
  for (const JoinedState& joined : joined_) {
    own += joined.members.capacity() * sizeof(Member);
    add(joined.state);
  }
  for (const auto& [id, state] : entrances_) add(state);
  return source().GetMemoryInfo() + FSTMemoryInfo{own, 0};
}

}  // namespace tessal::fst

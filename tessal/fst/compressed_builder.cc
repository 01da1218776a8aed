// Brings the states of any FST into an order in which their records are short.
#include <algorithm>
#include <functional>
#include <optional>
#include <ranges>
#include <utility>
#include <vector>

#include "tessal/fst/compressed.h"
#include "tessal/fst/compressed_writer.h"
#include "tessal/fst/depth_first.h"
#include "tessal/fst/flat.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t kMaxArcs = 1023;

// Finds the chain states and puts them into groups, each of which is written in one piece.
class ChainGroups {
 public:
  // `states` are all states of `fst`, and no arc leads elsewhere.
  ChainGroups(FST& fst, const std::vector<StateId>& states) : links_(fst.GetMaxStateId() + 1) {
    std::vector<StateId> chainStates;
    for (const StateId state : states) {
      links_[state] = MakeLink(fst.FetchState(state, kQueryAny));
      if (links_[state].IsChain()) chainStates.push_back(state);
    }
    for (const StateId state : chainStates) Measure(state);
    // The longest chains first, so that no group begins in the middle of one.
    std::ranges::sort(chainStates, std::greater<>(),
                      [this](StateId state) { return std::pair(links_[state].length, state); });
    for (const StateId state : chainStates) {
      if (links_[state].length >= 2) MakeGroup(state);
    }
  }

  // The first state of the group, or kNoState for a state in none.
  StateId HeadOf(StateId state) const { return links_[state].head; }
  // REQUIRES for both: the state is in a group.
  StateId Next(StateId state) const { return links_[state].next; }
  bool IsLast(StateId state) const { return HeadOf(Next(state)) != HeadOf(state); }

 private:
  static constexpr std::uint32_t kUnknown = 0xFFFFFFFF;
  static constexpr std::uint32_t kOnWalk = 0xFFFFFFFE;
  struct Link {
    StateId next = kNoState;   // of a chain state
    std::uint32_t length = 0;  // how many chain states follow
    StateId head = kNoState;
    bool IsChain() const noexcept { return next != kNoState; }
  };

  static Link MakeLink(const FSTState& state) {
    if (state.flags() != 0 || state.Arcs().size() != 1) return {};
    const FSTArc& arc = state.Arcs()[0];
    const bool isPlain = arc.output == FST_LABEL_EPSILON && arc.weight == 0 && arc.input <= 0xFFFF;
    if (!isPlain || arc.target == state.id()) return {};
    return {.next = arc.target, .length = kUnknown};
  }

  void Measure(StateId state) {
    std::vector<StateId> walk;
    while (links_[state].length == kUnknown) {
      links_[state].length = kOnWalk;
      walk.push_back(state);
      state = links_[state].next;
    }
    // A cycle of chain states is cut where the walk meets itself.
    const Link& end = links_[state];
    std::uint32_t length = end.IsChain() && end.length != kOnWalk ? end.length + 1 : 0;
    for (const StateId met : walk | std::views::reverse) links_[met].length = length++;
  }

  void MakeGroup(StateId head) {
    StateId state = head;
    for (std::uint32_t left = links_[head].length; left != 0; --left) {
      if (links_[state].head != kNoState) return;
      links_[state].head = head;
      state = links_[state].next;
    }
  }

  std::vector<Link> links_;  // by state id
};

class Builder final : public FSTBufferBuilder {
 public:
  void Build(FST& source) override;
  std::vector<StateId> ReleaseStateMap() { return std::move(offsets_); }

 private:
  void CheckArcs(const std::vector<StateId>& states) const;
  void ClampWeights(const std::vector<StateId>& states);
  void ChooseOrder(const std::vector<StateId>& finished, const ChainGroups& groups);
  void CountArcs(const ChainGroups& groups);

  bool WriteRecords(const ChainGroups& groups);

  Ref<FSTFlat> flat_;
  bool isCyclic_ = false;
  std::vector<StateId> order_;    // in which the states are written
  std::vector<StateId> offsets_;  // where their records begin, by state id
  std::optional<FSTCompressedWriter> writer_;
};

void Builder::Build(FST& source) {
  // All that follows goes through the states several times.
  flat_ = FSTFlat::FromFST(source);
  if (flat_->GetInitialStateId() == kNoState) {
    throw DataError("Cannot store FST without initial state");
  }
  const FSTTopoSort states = SortTopologically(*flat_);
  isCyclic_ = states.isCyclic;
  CheckArcs(states.finished);
  const ChainGroups groups(*flat_, states.finished);
  ChooseOrder(states.finished, groups);
  if (!isCyclic_) ClampWeights(states.finished);
  flat_->SortArcs();
  CountArcs(groups);

  offsets_.assign(std::size_t{flat_->GetMaxStateId()} + 1, kNoState);
  while (WriteRecords(groups) && isCyclic_) {
  }

  WriteItem(writer_->MakeHead(HeaderOf(source, 0), offsets_[flat_->GetInitialStateId()],
                              flat_->GetMaxBranchFactor()));
  WriteBytes(writer_->records());
}

void Builder::CheckArcs(const std::vector<StateId>& states) const {
  if (flat_->GetMaxBranchFactor() > kMaxArcs) {
    throw LimitError(
        "Can't construct compressed FST. Compression doesn't support more than 1024 arcs at a "
        "state.");
  }
  for (const StateId id : states) {
    for (const FSTArc& arc : flat_->FetchState(id, kQueryAny).Arcs()) {
      if (flat_->GetMappedStateId(arc.target) == kNoState) {
        throw DataError("Can't construct compressed FST. An arc leads to a missing state.");
      }
    }
  }
}

void Builder::ClampWeights(const std::vector<StateId>& states) {
  for (const StateId id : states) {
    for (FSTArc& arc : flat_->EditArcs(id)) arc.weight = std::clamp(arc.weight, 0, 127);
  }
}

void Builder::ChooseOrder(const std::vector<StateId>& finished, const ChainGroups& groups) {
  std::vector<bool> isPlaced(std::size_t{flat_->GetMaxStateId()} + 1);
  order_.reserve(finished.size());
  const auto place = [&](StateId state) {
    order_.push_back(state);
    isPlaced[state] = true;
  };
  for (const StateId state : finished) {
    if (isPlaced[state]) continue;
    StateId member = groups.HeadOf(state);
    if (member == kNoState) {
      place(state);
      continue;
    }
    for (; !groups.IsLast(member); member = groups.Next(member)) place(member);
    place(member);
  }
}

void Builder::CountArcs(const ChainGroups& groups) {
  writer_.emplace(isCyclic_);
  for (const StateId id : order_) {
    const bool isInChain = groups.HeadOf(id) != kNoState;
    for (const FSTArc& arc : flat_->FetchState(id, kQueryAny).Arcs()) {
      writer_->CountArc(arc, isInChain);
    }
  }
  writer_->ChooseTables();
}

// Whether a record stands elsewhere than in the pass before.
bool Builder::WriteRecords(const ChainGroups& groups) {
  bool hasMoved = false;
  std::vector<FSTArc> arcs;
  writer_->ClearRecords();
  for (const StateId id : order_) {
    hasMoved |= offsets_[id] != writer_->size();
    offsets_[id] = writer_->size();
    const FSTState state = flat_->FetchState(id, kQueryAny);
    arcs.assign(state.Arcs().begin(), state.Arcs().end());
    for (FSTArc& arc : arcs) arc.target = offsets_[arc.target];
    if (groups.HeadOf(id) != kNoState) {
      writer_->WriteChainRecord(arcs[0], groups.IsLast(id));
    } else {
      writer_->WriteRecord(state.flags(), state.finalWeight(), arcs);
    }
  }
  return hasMoved;
}

}  // namespace

Ref<FSTCompressed> FSTCompressed::FromFST(FST& source) {
  Builder builder;
  builder.Build(source);
  auto compressed = NewRef<FSTCompressed>(StoredFST(MakeBufferReader(builder.ReleaseBuffer())),
                                          source.statePool());
  compressed->SetStateMap(builder.ReleaseStateMap());
  InheritStoredProperties(*compressed, source);
  return compressed;
}

}  // namespace tessal::fst

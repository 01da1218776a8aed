/*
 * Keeps each state as a node that is either a draft taking arcs or a finished state. An id set
 * gives each id its index in the node vector. Adding flags or arcs opens a node, reading closes
 * it, so FetchState, Compact and GetMemoryInfo change nodes too, though not what they contain.
 */
#include "tessal/fst/views/build.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/stored.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

FSTBuild::FSTBuild(Ref<FSTStatePool> pool) : FST(FSTKIND_BUILD, std::move(pool)) {}

// The reference is good only until another node is added, which may move the vector's storage.
FSTBuild::Node& FSTBuild::FindOrAdd(StateId id) {
  const std::uint32_t found = ids_.Find(id);
  if (found != ids_.kNone) return nodes_[found];
  if (id == kNoState) throw ArgError("state : No state can have this id");
  nodes_.emplace_back(FSTStateDraft(*statePool(), id));
  // An index from ids_ is used in nodes_, so both must stay equally long. If the set throws, the
  // new node is taken back.
  try {
    ids_.FindOrAdd(id);
  } catch (...) {
    nodes_.pop_back();
    throw;
  }
  maxStateId_ = maxStateId_ == kNoState ? id : std::max(maxStateId_, id);
  return nodes_.back();
}

FSTStateDraft& FSTBuild::Open(Node& node) {
  if (auto* draft = std::get_if<FSTStateDraft>(&node)) return *draft;
  // The node's own hold on the arcs goes over to the draft, so that it need not copy them.
  FSTStateDraft draft(std::move(std::get<FSTState>(node)), 1);
  // The draft is complete before this call because emplace destroys the old content first.
  return node.emplace<FSTStateDraft>(std::move(draft));
}

FSTState& FSTBuild::Close(Node& node) {
  if (auto* state = std::get_if<FSTState>(&node)) return *state;
  FSTState state = std::move(std::get<FSTStateDraft>(node)).Finish();
  return node.emplace<FSTState>(std::move(state));
}

void FSTBuild::AddState(StateId id, std::uint32_t flags, Weight finalWeight, bool isInitial) {
  FSTStateDraft& draft = Open(FindOrAdd(id));
  draft.SetFlags(flags);
  draft.SetFinalWeight(finalWeight);
  if (isInitial) initial_ = id;
}

void FSTBuild::PutState(FSTState state) {
  // Read before the state is moved away. The maximum never goes down, even when a state with fewer
  // arcs replaces a larger one.
  maxBranchFactor_ = std::max(maxBranchFactor_, static_cast<std::uint32_t>(state.Arcs().size()));
  FindOrAdd(state.id()).emplace<FSTState>(std::move(state));
}

void FSTBuild::AddArc(StateId source, const FSTArc& arc) {
  FSTStateDraft& draft = Open(FindOrAdd(source));
  draft.AddArc(arc);
  maxBranchFactor_ = std::max(maxBranchFactor_, static_cast<std::uint32_t>(draft.Arcs().size()));
}

FSTState FSTBuild::FetchState(StateId id, FSTQuery query) {
  const std::uint32_t index = ids_.Find(id);
  if (index == ids_.kNone) return {};
  const FSTState& state = Close(nodes_[index]);
  return CheckQuery(state.flags(), query) ? state : FSTState();
}

Ref<FSTFlat> FSTBuild::Compact() {
  FSTFlatBuilder builder(statePool());
  for (Node& node : nodes_) builder.AddState(Close(node));
  builder.SetInitialState(initial_);
  return builder.Finish(FSTKIND_COMPACT2);
}

std::vector<std::byte> FSTBuild::FillBuffer() {
  // The states come from the compact form, the header from this FST.
  return Compact()->FillBufferAs(HeaderOf(*this, FSTFlat::kHeaderMode));
}

FSTMemoryInfo FSTBuild::GetMemoryInfo() {
  std::uint64_t own = sizeof *this + ids_.MemoryInUse() + nodes_.capacity() * sizeof(Node);
  // Drafts are closed to count their arcs; the next AddArc has to open them again.
  for (Node& node : nodes_) own += Close(node).Arcs().size_bytes();
  return {own, 0};
}

}  // namespace tessal::fst

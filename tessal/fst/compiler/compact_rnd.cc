#include "tessal/fst/compiler/compact_rnd.h"

#include <deque>
#include <utility>
#include <vector>

#include "tessal/fst/compiler/compiler.h"
#include "tessal/fst/depth_first.h"

namespace tessal::fst {
namespace {

// Fetches every state of the network once. For each state of the grammar, the tree of its
// pronunciations comes first, level by level, so that its record is at hand.
class NetworkCopy {
 public:
  NetworkCopy(FST& grammar, FSTCompiler& network)
      : grammar_(grammar), network_(network), nextId_(FirstFreeStateId(grammar)) {}

  Ref<FSTFlat> Run(StateId initial) {
    if (initial != kNoState) {
      builder_.SetInitialState(Number(initial));
      while (!grammarStates_.empty() || !treeStates_.empty()) CopyNext();
    }
    return builder_.Finish();
  }

 private:
  void CopyNext() {
    const StateId id = TakeNext();
    const FSTState state = network_.FetchState(id, kQueryAny);
    if (!state) return;
    builder_.AddState(ids_[id], state.flags(), state.IsFinal() ? state.finalWeight() : 0);
    for (FSTArc arc : state.Arcs()) {
      arc.target = Number(arc.target);
      builder_.AddArc(ids_[id], arc);
    }
  }

  StateId TakeNext() {
    StateId id;
    if (treeStates_.empty()) {
      id = grammarStates_.back();
      grammarStates_.pop_back();
    } else {
      id = treeStates_.front();
      treeStates_.pop_front();
    }
    return id;
  }

  // The id in the copy. A state that is new is copied later. One that the grammar doesn't have gets
  // none: its own may be that of a state of the tree.
  StateId Number(StateId id) {
    if (id >= ids_.size()) ids_.resize(id + 1, kNoState);
    if (ids_[id] == kNoState) {
      const std::optional<StateId> grammarState = network_.GrammarStateOf(id);
      if (grammarState && !grammar_.FetchState(*grammarState, kQueryAny)) return kNoState;
      ids_[id] = grammarState ? *grammarState : nextId_++;
      (grammarState ? grammarStates_ : treeStates_).push_back(id);
    }
    return ids_[id];
  }

  FST& grammar_;
  FSTCompiler& network_;
  StateId nextId_;
  std::vector<StateId> ids_;  // by the network's
  std::deque<StateId> grammarStates_;
  std::deque<StateId> treeStates_;
  FSTFlatBuilder builder_;
};

}  // namespace

Ref<FSTFlat> FSTCompactRnd_CreateFromFST(Ref<FST> source, Ref<const Transcriptions> transcriptions,
                                         Weight wordPenalty, bool tagArcs) {
  const Ref<FSTCompiler> network =
      NewRef<FSTCompiler>(source, std::move(transcriptions), wordPenalty);
  if (!tagArcs) network->LeaveOutTagArcs();
  const Ref<FSTFlat> copy = NetworkCopy(*source, *network).Run(network->GetInitialStateId());

  constexpr std::uint32_t kForgotten = 0x374FF;
  constexpr std::uint32_t kInherited = 0xA00;
  copy->properties().Forget(kForgotten);
  copy->properties().Inherit(source->properties(), kInherited);
  copy->properties().Set(kPropertyStored, false);
  return copy;
}

}  // namespace tessal::fst

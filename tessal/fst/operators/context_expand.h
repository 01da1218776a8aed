// Makes the neighbours of every unit in a search network explicit.
//
// The input labels of a search network are entries of a dictionary, and an entry can name a phone
// between two given others. Inside words the neighbours are known when the network is made; at word
// boundaries they depend on the words that meet there. This operator walks the network, asks for
// the entry of each combination that really occurs, and splits states where their context matters:
//
//   context state = (source state, unit that must come next, unit that came before, flags)
//
// For example word "ab" before the words "cd" and "ed":
//
//   --a--> 1 --b--> 2 (tagged) --c--> 3 --d-->        --a--> 1 --(a)b(c)--> (2,c,b) --(b)c(d)--> ..
//                              --e--> 4 --d-->                 --(a)b(e)--> (2,e,b) --(b)e(d)--> ..
//
// The first arc that reaches a source state decides with which unit before it the state is used
// under its own id; only other units need context states. So ids depend on the order in which
// states are fetched, and the paths don't. Compare paths, and walk through the FST only once where
// ids matter.
//
// Where CTXEXPAND_MODE_BOUNDARYUNIT is set, two words can also meet in silence: the last unit of
// the first and the first of the second then have the pause as their neighbour, and there
// is a null arc (input label 0) between them. It takes the place of the null arc from a word
// boundary to itself. With CTXEXPAND_MODE_NULLARCS, null arcs between words are looked through.
//
// Context states are as final as their source states. So where a path may end while others go on,
// it can also end in the expectation of one of their units.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <optional>

#include "tessal/fst/arc_set.h"
#include "tessal/fst/operators/right_contexts.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

class FSTContextExpand final : public FSTUnaryOperator {
 public:
  // `units` must outlive the operator; it gets new entries while states are fetched.
  FSTContextExpand(Ref<FST> source, ContextUnits& units, NeutralUnits neutral, std::uint32_t mode);

  // REQUIRES: `id` is the initial state, or an arc led to it since the last Reset. Failures of the
  // dictionary leave the operator usable. LimitError when the state ids have run out.
  FSTState FetchState(StateId id, FSTQuery query) override;
  Weight GetFinalStateWeight(StateId id) override;
  StateId GetMaxStateId() override { return kNoState; }
  std::uint32_t GetMaxBranchFactor() override { return FST::GetMaxBranchFactor(); }
  // Drops all context states. From then on source states keep their own ids only behind the
  // pause.
  void Reset() override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  struct FSTContextTuple {
    StateId sourceState;
    std::uint16_t expectedUnit;
    std::uint16_t leftUnit;
    std::uint16_t flags;  // CTXUNIT_...
  };
  struct TupleHash {
    std::uint64_t operator()(const FSTContextTuple& tuple) const noexcept;
  };
  struct SameTuple {
    bool operator()(const FSTContextTuple& a, const FSTContextTuple& b) const noexcept;
  };
  // The state whose arcs are expanded.
  struct Origin {
    StateId id;
    const FSTState& source;
    std::optional<FSTContextTuple> context;
    bool isTagged;
  };

  std::optional<std::uint16_t> LeftUnitOf(StateId sourceState) const;
  std::uint16_t LeftUnitOf(const Origin& from) const;
  std::uint16_t UnitOf(const Origin& from, Label label) const;
  bool UnitMatches(std::uint16_t unit, const FSTContextTuple& context) const noexcept;
  bool LabelMatches(Label label, const FSTContextTuple& context) const;

  StateId ContextStateId(const FSTContextTuple& tuple);
  bool NeedsCopy(StateId target, const FSTState* state, std::uint16_t unit) const;
  StateId ReachBehind(std::uint16_t unit, StateId target, const FSTState* state);
  StateId ReachInContext(std::uint16_t unit, StateId target, const FSTState& state,
                         const FSTContextUnit& next, bool viaEpsilon);

  void AddArc(StateId target, Label input, const FSTArc& arc);
  void ExpandArc(const Origin& from, FSTArc arc);
  void ExpandLoop(const Origin& from, const FSTArc& arc);
  void ExpandUnit(const Origin& from, const FSTArc& arc);
  void ExpandAtBoundary(const Origin& from, const FSTArc& arc, const FSTState& target);

  ContextUnits& units_;
  NeutralUnits neutral_;
  std::uint32_t mode_;
  StateId nbrSourceStates_;  // context states are numbered from here on

  using ContextStates = IndexedSet<FSTContextTuple, TupleHash, SameTuple>;
  ContextStates contextStates_;
  // The unit before each source state that was reached under its own id.
  boost::unordered_flat_map<StateId, std::uint16_t, StateIdHash> leftUnits_;
  bool allReached_ = false;

  // Of the state that is being made.
  RightContexts rightContexts_;
  ArcSet arcs_;
};

}  // namespace tessal::fst

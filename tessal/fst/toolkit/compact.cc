/*
 * Copies the states that a depth-first walk meets into a flat FST. Each gets the next free number
 * when it is discovered, and its arcs keep the source's ids for now. Once all numbers are known, a
 * second pass leads the arcs to them.
 */
#include "tessal/fst/toolkit/compact.h"

#include "tessal/fst/depth_first.h"
#include "tessal/fst/state_table.h"

namespace tessal::fst {
namespace {

class NumberedCopy : public FSTDfsContext {
 public:
  using FSTDfsContext::FSTDfsContext;

  Ref<FSTFlat> Run() {
    Dfs();
    if (nbrStates_ != 0) builder_.SetInitialState(0);
    Ref<FSTFlat> copy = builder_.Finish();
    for (StateId id = 0; id < nbrStates_; ++id) {
      // No target can be looked up earlier, for it may be discovered after the state that leads to
      // it.
      for (FSTArc& arc : copy->EditArcs(id)) arc.target = numbers_[arc.target];
    }
    return copy;
  }

 private:
  void DiscoverState(const FSTState& state) override {
    numbers_.Set(state.id(), nbrStates_);
    FSTState numbered = state;
    numbered.SetId(nbrStates_++);
    builder_.AddState(numbered);
  }

  FSTFlatBuilder builder_{fst().statePool()};
  FSTStateTable<StateId> numbers_{kNoState};  // by the source's ids
  StateId nbrStates_ = 0;
};

}  // namespace

Ref<FSTFlat> FSTCompact(FST& source) {
  Ref<FSTFlat> copy = NumberedCopy(source).Run();
  copy->SetKindVersion(source.kindVersion());
  // Arcs that differ only in their targets may stand in another order under the new numbers.
  copy->properties().Inherit(source.properties(),
                             kStoredProperties & ~(kPropertyStored | kPropertyArcsSorted));
  return copy;
}

}  // namespace tessal::fst

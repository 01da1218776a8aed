/*
 * Copies an FST so that its states are numbered 0, 1, 2 and so on in the order in which a
 * depth-first search discovers them. During the search the arcs keep their old targets, because a
 * target may not have its number yet; a second pass over the finished copy translates them. States
 * that the search doesn't discover are left out.
 */
#include "fst/toolkit/compact.h"

#include <algorithm>
#include <cstddef>
#include <vector>

#include "fst/depth_first.h"

namespace tessal::fst {
namespace {

class NumberedCopy : public FSTDfsContext {
 public:
  using FSTDfsContext::FSTDfsContext;

  Ref<FSTFlat> Run() {
    Dfs();
    // The state discovered first has number 0. An empty copy gets no initial state.
    if (nbrStates_ != 0) builder_.SetInitialState(0);
    Ref<FSTFlat> copy = builder_.Finish();
    for (StateId id = 0; id < nbrStates_; ++id) {
      for (FSTArc& arc : copy->EditArcs(id)) {
        // A target that was never discovered has no number and becomes kNoState.
        arc.target = arc.target < numbers_.size() ? numbers_[arc.target] : kNoState;
      }
    }
    return copy;
  }

 private:
  void DiscoverState(const FSTState& state) override {
    if (state.id() >= numbers_.size()) {
      // Grows at least twofold, so that rising ids don't cause a reallocation each: id 5 with 4
      // entries gives max(6, 8) = 8.
      numbers_.resize(std::max<std::size_t>(std::size_t{state.id()} + 1, 2 * numbers_.size()),
                      kNoState);
    }
    numbers_[state.id()] = nbrStates_;
    FSTState numbered = state;
    numbered.SetId(nbrStates_++);
    builder_.AddState(numbered);
  }

  FSTFlatBuilder builder_{fst().statePool()};
  std::vector<StateId> numbers_;  // by the source's ids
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

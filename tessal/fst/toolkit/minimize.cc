/*
 * Builds an FST with one state for each class of states that the bisimulation can't tell apart. A
 * first pass over the compact copy numbers the classes as they turn up; a second copies one member
 * of each and leads its arcs to class numbers. Arcs may lead to classes that turn up later, so all
 * numbers must be known before the second pass.
 */
#include "tessal/fst/toolkit/minimize.h"

#include <algorithm>
#include <vector>

#include "tessal/fst/toolkit/bisimulation.h"
#include "tessal/fst/toolkit/compact.h"

namespace tessal::fst {

Ref<FSTFlat> FSTMinimize(FST& source) {
  const Ref<FSTFlat> fst = FSTCompact(source);
  const Bisimulation classes(*fst);

  // The first state of a class stands for all.
  std::vector<StateId> numberOfClass(fst->NbrStates(), kNoState);
  std::vector<StateId> kept;
  for (StateId id = 0; id < fst->NbrStates(); ++id) {
    StateId& number = numberOfClass[classes.ClassOf(id)];
    if (number != kNoState) continue;
    number = static_cast<StateId>(kept.size());
    kept.push_back(id);
  }

  FSTFlatBuilder builder(fst->statePool());
  // A compact FST begins at state 0, which is looked at first, so its class gets number 0.
  if (!kept.empty()) builder.SetInitialState(0);
  std::vector<FSTArc> arcs;
  for (StateId number = 0; number < kept.size(); ++number) {
    const FSTState state = fst->FetchState(kept[number], kQueryAny);
    builder.AddState(number, state.flags(), state.finalWeight());
    arcs.assign(state.Arcs().begin(), state.Arcs().end());
    for (FSTArc& arc : arcs) {
      if (arc.target != kNoState) arc.target = numberOfClass[classes.ClassOf(arc.target)];
    }
    // Arcs to different members of one class have become equal only now, and std::unique drops
    // none but neighbours.
    std::sort(arcs.begin(), arcs.end(), ArcOrder());
    arcs.erase(std::unique(arcs.begin(), arcs.end()), arcs.end());
    for (const FSTArc& arc : arcs) builder.AddArc(number, arc);
  }
  Ref<FSTFlat> minimal = builder.Finish();
  minimal->SetKindVersion(source.kindVersion());
  minimal->properties().Inherit(source.properties(), kStoredProperties & ~kPropertyStored);
  minimal->properties().Set(kPropertyArcsSorted, true);
  return minimal;
}

}  // namespace tessal::fst

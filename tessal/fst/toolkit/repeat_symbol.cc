/*
 * Copies an FST but holds back the arcs that consume the symbol without output, grouped by target.
 * When the search is over, each such target gets a loop of two new states, shared by all arcs held
 * back for it. Their weights go on the epsilon arcs into the loop, so each counts once however
 * often the symbol repeats.
 */
#include "tessal/fst/toolkit/repeat_symbol.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/grammar_services.h"

namespace tessal::fst {
namespace {

class RepeatingCopy final : public FSTDfsContext {
 public:
  RepeatingCopy(FST& source, std::uint16_t symbol)
      : FSTDfsContext(source), symbol_(SymbolLabel(symbol)), builder_(source.statePool()) {}

  Ref<FSTFlat> Make() {
    Dfs();
    builder_.SetInitialState(fst().GetInitialStateId());
    for (const auto& [target, entrances] : repeated_) {
      // New ids must lie above all those found, so they wait for the end of the search. With 7 as
      // the largest, the first loop gets 8 and 9.
      const StateId before = ++maxId_;
      const StateId behind = ++maxId_;
      for (const auto& [from, weight] : entrances) {
        builder_.AddArc(from, {before, FST_LABEL_EPSILON, FST_LABEL_EPSILON, weight});
      }
      builder_.AddArc(before, {behind, symbol_, FST_LABEL_EPSILON, 0});
      builder_.AddArc(behind, {before, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
      builder_.AddArc(behind, {target, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
    }
    return builder_.Finish();
  }

 private:
  void DiscoverState(const FSTState& state) override {
    maxId_ = std::max(maxId_, state.id());
    builder_.AddState(state.id(), state.flags(), state.finalWeight());
    for (const FSTArc& arc : state.Arcs()) {
      // An arc with an output stays as it is: in a loop it would say its label again each time.
      if (arc.input == symbol_ && arc.output == FST_LABEL_EPSILON) {
        repeated_[arc.target].emplace_back(state.id(), arc.weight);
      } else {
        builder_.AddArc(state.id(), arc);
      }
    }
  }

  const Label symbol_;
  FSTFlatBuilder builder_;
  StateId maxId_ = 0;
  std::map<StateId, std::vector<std::pair<StateId, Weight>>> repeated_;  // by target
};

}  // namespace

Ref<FSTFlat> FSTRepeatSymbol(FST& source, std::uint16_t symbol) {
  return RepeatingCopy(source, symbol).Make();
}

}  // namespace tessal::fst

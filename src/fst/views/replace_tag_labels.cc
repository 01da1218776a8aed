/*
 * Walks the source depth-first and copies it under its own state ids, but sets the arcs with a
 * listed tag aside, grouped by target. After the walk each such target gets one pair of new states
 * with the symbol between them, which all its entrances share. The pairs must wait for the end of
 * the walk, since only then is the highest id known.
 */
#include "fst/views/replace_tag_labels.h"

#include <algorithm>
#include <map>
#include <utility>

#include "fst/depth_first.h"
#include "fst/grammar_services.h"
#include "fst/stored.h"

namespace tessal::fst {
namespace {

class Copy final : public FSTDfsContext {
 public:
  Copy(FST& source, std::uint16_t symbol, std::vector<Label> tags)
      : FSTDfsContext(source),
        symbol_(SymbolLabel(symbol)),
        tags_(std::move(tags)),
        builder_(source.statePool()) {
    // IsReplaced searches the list by bisection, which needs it sorted.
    std::ranges::sort(tags_);
  }

  Ref<FSTFlat> Make() {
    Dfs();
    builder_.SetInitialState(fst().GetInitialStateId());
    for (const auto& [target, entrances] : replaced_) {
      // If the highest id is 7, the first target gets states 8 and 9, the next one 10 and 11.
      const StateId before = ++maxId_;
      const StateId behind = ++maxId_;
      for (const auto& [from, weight] : entrances) {
        // The weight of the replaced arc stays on its own entrance. The shared arcs weigh 0, so
        // each path costs what it did before, however often the symbol repeats.
        builder_.AddArc(from, {before, FST_LABEL_EPSILON, FST_LABEL_EPSILON, weight});
      }
      builder_.AddArc(before, {behind, symbol_, FST_LABEL_EPSILON, 0});
      builder_.AddArc(behind, {before, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
      builder_.AddArc(behind, {target, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
    }
    return builder_.Finish();
  }

 private:
  bool IsReplaced(const FSTArc& arc) const {
    // Being in the list isn't enough: the arc must consume nothing and its output must have the
    // tag bit.
    return arc.input == kLabelNoInput && (arc.output & kLabelTagBit) != 0 &&
           std::ranges::binary_search(tags_, arc.output);
  }
  void DiscoverState(const FSTState& state) override {
    maxId_ = std::max(maxId_, state.id());
    builder_.AddState(state.id(), state.flags(), state.finalWeight());
    for (const FSTArc& arc : state.Arcs()) {
      if (IsReplaced(arc)) {
        replaced_[arc.target].emplace_back(state.id(), arc.weight);
      } else {
        builder_.AddArc(state.id(), arc);
      }
    }
  }

  const Label symbol_;
  std::vector<Label> tags_;
  FSTFlatBuilder builder_;
  StateId maxId_ = 0;
  // Being ordered, it makes the new ids follow from the target ids and not from the order of the
  // walk.
  std::map<StateId, std::vector<std::pair<StateId, Weight>>> replaced_;  // by target
};

}  // namespace

Ref<FSTFlat> ReplaceTagLabels(FST& source, std::uint16_t symbol, std::vector<Label> tags) {
  return Copy(source, symbol, std::move(tags)).Make();
}

}  // namespace tessal::fst

/*
 * Turns chosen tag arcs into arcs that read a symbol. The base class fetches a state and asks
 * Concerns whether an arc in it matches; Rewrite then changes a private copy. Both go by
 * IsReplaced, so they agree on which arcs are meant.
 */
#include "tessal/fst/views/replace_tag_labels.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/stored.h"

namespace tessal::fst {

FSTReplaceTagLabels::FSTReplaceTagLabels(Ref<FST> source, std::uint16_t newSymbol,
                                         std::vector<Label> tagLabels)
    : FSTRewriteOperator(FSTKIND_OPERATOR, std::move(source)),
      newLabel_(SymbolLabel(newSymbol)),
      tagLabels_(std::move(tagLabels)) {
  std::sort(tagLabels_.begin(), tagLabels_.end());
}

bool FSTReplaceTagLabels::IsReplaced(const FSTArc& arc) const noexcept {
  // The tag bit is tested as well as the list: a listed label without it doesn't match.
  return arc.input == kLabelNoInput && (arc.output & kLabelTagBit) != 0 &&
         std::binary_search(tagLabels_.begin(), tagLabels_.end(), arc.output);
}

bool FSTReplaceTagLabels::Concerns(const FSTState& state) const {
  const auto arcs = state.OtherArcs();
  return std::any_of(arcs.begin(), arcs.end(),
                     [this](const FSTArc& arc) { return IsReplaced(arc); });
}

void FSTReplaceTagLabels::Rewrite(FSTStateDraft& draft) const {
  for (FSTArc& arc : draft.Arcs()) {
    if (!IsReplaced(arc)) continue;
    arc.input = newLabel_;
    arc.output = FST_LABEL_EPSILON;
  }
}

}  // namespace tessal::fst

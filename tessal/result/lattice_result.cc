/*
 * Copies the lattice of a search into a list of states with their arcs, so that nothing refers to
 * the search afterwards. The constructor sorts the states, numbers them all and then fills them in
 * the same order; for each arc NameWord finds the word or tag and AddUnits the phone and acoustic
 * states. A lattice that contradicts itself or the dictionary ends in a DataError.
 */
#include "tessal/result/lattice_result.h"

#include <algorithm>
#include <unordered_map>

#include "tessal/context/grammarinfo/ext_info_interfaces.h"
#include "tessal/fst/depth_first.h"

namespace tessal {
namespace {

constexpr std::uint32_t kShownFlags =
    fst::FSTFlagStateIsFinal | fst::FSTFlagStateIsTagged | fst::FSTFlagStateLabelsSlot;
// Has no meaning to a host.
constexpr fst::Label kHiddenTagBit = 0x20000000;

// Labels that are no words keep their number and get neither text nor user id. Words are told by
// the context, tags by the grammar's lookup, where there is one.
void NameWord(LatticeResult::Arc& arc, fst::Label label, ICtx& context) {
  arc.word = label;
  if (!fst::IsWordLabel(label)) return;
  if ((label & fst::kLabelTagBit) == 0) {
    if (context.HasStrings()) arc.text = context.FetchString(label);
    arc.userId = context.GetUserId(label);
    arc.word = arc.userId.low;
    return;
  }
  // The bit must go before the lookup, which is asked for the label without it.
  arc.word = label & ~kHiddenTagBit;
  arc.userId = {0, arc.word};
  const auto* const grammar = context.QueryInterface<ICtxFstView>();
  // Knows the labels of grammars inside, too, and names them all, not only rules.
  const auto* const lookup = grammar != nullptr ? grammar->BorrowExtInfoLookup() : nullptr;
  if (lookup != nullptr) arc.text = lookup->LookupRule(arc.word).rule;
}

void AddUnits(LatticeResult::Arc& arc, ISearchLattice::Arc&& source, const HMMDict& dict) {
  if (source.entry == fst::FST_LABEL_EPSILON || source.entry == fst::kLabelNoInput) {
    arc.phone = fst::SignedLabel(source.entry);
    return;
  }
  if (source.entry >= dict.size()) throw DataError("The lattice has an unknown dictionary entry");
  const HMMDictEntry& entry = dict[source.entry];
  arc.phone = entry.centre();
  arc.states = std::move(source.alignment);
  // An alignment from the search wins, with one state for each frame. Without it the entry's units
  // stand in, each once.
  if (!arc.states.empty()) return;
  arc.states.assign(entry.units().begin(), entry.units().end());
  // The dictionary of a search that runs backward has the last unit first.
  if ((dict.GetTypeFlags() & HMMDICT_FLAG_REVERSED) != 0) std::ranges::reverse(arc.states);
}

}  // namespace

LatticeResult::LatticeResult(ISearchLattice& lattice, const HMMDict& dict, Ref<ICtx> context)
    : context_(std::move(context)) {
  fst::FST& fst = lattice.BorrowFst();
  // A state finishes after those it leads to, so the list is read from its end: a chain A, B, C
  // finishes as C, B, A and is numbered 0, 1, 2.
  const std::vector<fst::StateId> finished = fst::SortTopologically(fst).finished;
  // All numbers must exist before the first arc is copied, because arcs lead to states that come
  // later.
  std::unordered_map<fst::StateId, std::uint32_t> numbers;
  for (auto state = finished.rbegin(); state != finished.rend(); ++state) {
    numbers.emplace(*state, static_cast<std::uint32_t>(numbers.size()));
  }
  states_.reserve(finished.size());
  for (auto id = finished.rbegin(); id != finished.rend(); ++id) {
    State& state = states_.emplace_back();
    state.flags = fst.GetStateFlags(*id) & kShownFlags;
    state.frame = lattice.GetFrame(*id);
    for (ISearchLattice::Arc& source : lattice.FetchArcs(*id)) {
      Arc& arc = state.arcs.emplace_back();
      const auto target = numbers.find(source.target);
      // The sort didn't reach the target, so it has no number.
      if (target == numbers.end()) throw DataError("The lattice has an arc to nowhere");
      arc.target = target->second;
      arc.weight = source.weight;
      arc.grammarWeight = source.grammarWeight;
      NameWord(arc, source.label, *context_);
      AddUnits(arc, std::move(source), dict);
    }
  }
}

const LatticeResult::State& LatticeResult::BorrowState(std::size_t index) const {
  if (index >= states_.size()) throw ArgError("index : The lattice has no such state");
  return states_[index];
}

IResult::Times LatticeResult::GetTimesMs() const {
  throw NotSupportedError("This functionanlity is not supported for Lattice result");
}

IResult::FxFrames LatticeResult::GetFxFrameIndices() const {
  throw NotSupportedError("This functionanlity is not supported for LatticeResult");
}

}  // namespace tessal

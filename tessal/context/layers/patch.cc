#include "tessal/context/layers/patch.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/stored_reader.h"

namespace tessal {
namespace {

// New states must not have the ids of others, and what is named must last: a network that is
// compiled on the way keeps only some of its ids over an utterance.
void CheckStates(const FstUpdate& update, const CtxView& grammar) {
  const auto check = [&](fst::StateId state) {
    const bool isKept = state >= update.firstState() || state < grammar.nbrKeptStates;
    if (!isKept) throw DataError(fst::kWrongFSTBuffer);
  };
  if (update.firstState() < fst::FirstFreeStateId(*grammar.fst)) {
    throw DataError(fst::kWrongFSTBuffer);
  }
  if (grammar.nbrKeptStates == fst::kNoState) return;
  for (const auto& entry : update.map()) check(entry.state);
  const auto checkAll = [&](const auto& info) {
    if (info) std::ranges::for_each(info->FetchStateIds(), check);
  };
  checkAll(update.extInfo());
  checkAll(update.fieldInfo());
  const fst::StateId end = fst::FirstFreeStateId(*update.fst());
  for (fst::StateId id = 0; id < end; ++id) {
    const fst::FSTState state = update.fst()->FetchState(id, fst::kQueryAny);
    if (!state) continue;
    for (const fst::FSTArc& arc : state.Arcs()) check(arc.target);
  }
}

}  // namespace

void* CtxLayerPatch::QueryInterface(InterfaceId id) {
  if (id == IPatchable::kInterfaceId) return static_cast<IPatchable*>(this);
  return CtxLayer::QueryInterface(id);
}

std::optional<std::uint32_t> CtxLayerPatch::FirstWord() const noexcept {
  if (!update_ || update_->words() == nullptr) return std::nullopt;
  return NbrWords(inner().view());
}

void CtxLayerPatch::SetParam(ParamId id, ParamValue value) {
  CtxLayer::SetParam(id, value);
  if (scaled_) scaled_->factor = owner_.ComputeScoreFactor();
}

CtxChanges CtxLayerPatch::Rebuild(CtxChanges changes, CtxView& view) {
  if ((changes & kFstChanged) != 0) {
    patched_ = nullptr;
    if (update_ && view.fst) {
      scaled_ = NewRef<fst::FSTScaleWeights>(update_->fst(), owner_.ComputeScoreFactor());
      patched_ = NewRef<fst::FSTPatched>(view.fst, scaled_, update_->firstState(), update_->map());
    }
  }
  if (!patched_) return changes;
  view.fst = patched_;
  if (update_->hmmDict()) view.hmmDict = update_->hmmDict();
  if (update_->fieldInfo()) view.fieldInfo = update_->fieldInfo();
  if (update_->extInfo()) {
    view.extInfo = update_->extInfo();
    view.lookup = update_->extInfo();
    view.ruleIdLimit = update_->extInfo()->GetMaxId();
  }
  if (const auto first = FirstWord()) {
    view.nbrIds = view.nbrStrings = *first + update_->words()->size();
  }
  return changes;
}

void CtxLayerPatch::ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) {
  owner_.CheckCanChangeGrammar();
  const CtxView& grammar = inner().view();
  if (!grammar.fst) throw DataError("the provided patch cannot be merged");
  auto opened = FstUpdate::Open(std::move(update), identity_, owner_.AsCtx().BorrowAcMod(),
                                grammar.fst->statePool(), onDemand_, refusal);
  if (!opened) return;
  CheckStates(*opened, grammar);

  constexpr CtxChanges kPatched =
      kFstChanged | kExtInfoChanged | kLookupChanged | kFieldInfoChanged | kHmmDictChanged;
  std::swap(update_, opened);
  try {
    NotifyChange(kPatched);
  } catch (...) {
    std::swap(update_, opened);
    throw;
  }
}

std::optional<std::string> CtxLayerPatch::FetchString(std::uint32_t word) {
  const auto first = FirstWord();
  return first && word >= *first ? update_->words()->FetchString(word - *first)
                                 : CtxLayer::FetchString(word);
}

CtxUserId CtxLayerPatch::GetUserId(std::uint32_t word) {
  const auto first = FirstWord();
  return first && word >= *first ? update_->words()->GetUserId(word - *first)
                                 : CtxLayer::GetUserId(word);
}

}  // namespace tessal

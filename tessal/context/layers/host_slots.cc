#include "tessal/context/layers/host_slots.h"

#include <algorithm>
#include <utility>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

// What guests bring along: words, labels, units and perhaps another kind of search.
constexpr CtxChanges kGuestsChanged =
    kStateChanged | kHmmDictChanged | kKindChanged | kLookupChanged;

// How much the arc into a slot weighs under the score factor. It never blocks the slot.
fst::Weight ScaleWeight(std::uint32_t weight, std::int32_t factor) noexcept {
  const std::int64_t scaled = (std::int64_t{static_cast<std::int32_t>(weight)} * factor) >> 7;
  return std::min(Saturate<fst::Weight>(scaled), fst::kWeightBlocked - 1);
}

}  // namespace

CtxLayerHostSlots::CtxLayerHostSlots(CtxLink& inner, ICtxLayerOwner& owner)
    : CtxLayerGuests(inner, owner,
                     {kSlotRefused, "hGuestCtx, can not embed itself.", kSlotGuestsFollow}) {}

void* CtxLayerHostSlots::QueryInterface(InterfaceId id) {
  if (id == ICtxHostSlots::kInterfaceId) return static_cast<ICtxHostSlots*>(this);
  return CtxLayerGuests::QueryInterface(id);
}

std::uint32_t CtxLayerHostSlots::GetNbrSlots() const {
  return inject_ ? view().extInfo->GetNbrSlots() : 0;
}

Ref<fst::FSTInject> CtxLayerHostSlots::MakeInject(const CtxView& view) const {
  const std::uint32_t nbrSlots = view.extInfo && view.fst ? view.extInfo->GetNbrSlots() : 0;
  if (nbrSlots == 0) return nullptr;
  const AcMod* const model = owner().AsCtx().BorrowAcMod();
  const std::uint16_t pause = model != nullptr ? model->BorrowPhoneticTree().pausePhone : 0;
  auto inject = NewRef<fst::FSTInject>(view.fst, nbrSlots, pause);

  // The grammar says at its first slot whether results are to have the labels of slots.
  const auto& first = view.extInfo->GetSlotByIndex(0).entries;
  const bool labelsSlots = !first.empty() && (view.fst->GetStateFlags(first[0].entry) &
                                              fst::FSTFlagStateLabelsSlot) != 0;
  const std::int32_t factor = owner().ComputeScoreFactor();
  for (std::uint32_t i = 0; i < nbrSlots; ++i) {
    const ExtInfo::Slot slot = view.extInfo->GetSlotByIndex(i);
    inject->InitializeGroup(i, fst::FST_LABEL_EPSILON,
                            labelsSlots ? slot.label : fst::FST_LABEL_EPSILON,
                            static_cast<std::uint32_t>(slot.entries.size()));
    for (std::uint32_t j = 0; j < slot.entries.size(); ++j) {
      const auto& [entry, exit, weight] = slot.entries[j];
      inject->InitializeGroupInstance(i, j, entry, exit, ScaleWeight(weight, factor));
    }
  }
  return inject;
}

void CtxLayerHostSlots::SetParam(ParamId id, ParamValue value) {
  const std::int32_t former = inject_ ? owner().ComputeScoreFactor() : 0;
  CtxLayerGuests::SetParam(id, value);
  const std::int32_t factor = inject_ ? owner().ComputeScoreFactor() : 0;
  if (factor == former) return;
  for (std::uint32_t i = 0; i < view().extInfo->GetNbrSlots(); ++i) {
    const auto& entries = view().extInfo->GetSlotByIndex(i).entries;
    for (std::uint32_t j = 0; j < entries.size(); ++j) {
      inject_->UpdateGroupInstanceWeight(i, j, ScaleWeight(entries[j].weight, factor));
    }
  }
}

void CtxLayerHostSlots::Fill() {
  std::vector<const Guest*> bySlot(inject_->GetMaxNbrComponentFsts() - 1);
  for (const Guest& guest : guests()) bySlot[guest.group] = &guest;
  for (std::uint32_t slot = 0; slot < bySlot.size(); ++slot) {
    if (const Guest* const guest = bySlot[slot]) {
      inject_->SetGroupFst(slot, guest->stay->view().fst, fst::kNoState, guest->Labels());
    } else if (inject_->BorrowComponentFst(slot + 1) != nullptr) {
      inject_->ClearGroupFst(slot);
    }
  }
}

std::function<void()> CtxLayerHostSlots::MakeUndo(CtxChanges changes) {
  auto restore = Restoring(inject_, hmmDict_, guests());
  if (!inject_ || (changes & kHmmDictChanged) == 0) return restore;
  return [restore = std::move(restore), refill = inject_->MakeUndo()] {
    restore();
    refill();
  };
}

CtxChanges CtxLayerHostSlots::Rebuild(CtxChanges changes, CtxView& view) {
  if ((changes & (kFstChanged | kExtInfoChanged)) != 0) {
    inject_ = MakeInject(view);
    if (!guests().empty()) changes |= kGuestsChanged;
    LetGuestsGo();
    hmmDict_ = nullptr;
  }
  if (!inject_) return changes;
  if ((changes & kHmmDictChanged) != 0) {
    hmmDict_ = guests().empty() ? nullptr : MergeDictionaries(guests(), view);
    Fill();
  }
  if (hmmDict_) view.hmmDict = hmmDict_;
  view.fst = inject_;
  view.lookup = MakeLookup(guests(), view, true);
  ShowGuests(guests(), view);
  return changes;
}

bool CtxLayerHostSlots::CheckGuest(ICtx& guest, std::optional<std::string_view> slot,
                                   OnProblem onProblem) const {
  using enum ErrorKind;
  if (!inject_) {
    return Report(Problem{"Host context doesn't have slots.", Arg, "szSlotName, no slots defined"},
                  onProblem);
  }
  if (slot) {
    const auto found = view().extInfo->FindSlotByName(*slot);
    if (!found) return Report(Problem{"Slot does not exist.", Arg, "szSlotName"}, onProblem);
    const Guest* const present = GuestIn(found->index);
    if (present != nullptr && present->isBlocked) {
      return Report(Problem{"Slot does not exist.", Arg, "szSlotName blocked"}, onProblem);
    }
  }
  return Report(FindProblem(guest, false), onProblem);
}

void CtxLayerHostSlots::AddGuest(std::string_view slot, Ref<ICtx> ctx, bool isBlocked) {
  CheckGuest(*ctx, slot, OnProblem::Throw);
  owner().CheckCanChangeGrammar();
  const std::uint32_t index = view().extInfo->FindSlotByName(slot)->index;
  Guest guest = Admit(std::move(ctx), index);
  guest.isBlocked = isBlocked;

  std::vector<Guest> changed = guests();
  std::erase_if(changed, [&](const Guest& other) { return other.group == index; });
  changed.push_back(std::move(guest));
  const CtxView& below = inner().view();
  const auto placeFrom = [&](std::size_t first) {
    for (std::size_t i = first; i < changed.size(); ++i) {
      Place(changed[i], i == 0 ? nullptr : &changed[i - 1], below);
    }
  };
  try {
    placeFrom(changed.size() - 1);
  } catch (const LimitError&) {
    // Those who left have taken their ranges with them, over time all that there are.
    placeFrom(0);
  }
  ChangeGuests(std::move(changed), kGuestsChanged);
}

void CtxLayerHostSlots::RemoveGuest(std::optional<std::string_view> slot) {
  if (!slot) throw ArgError("szSlotName");
  if (!inject_) throw ArgError("szSlotName, no slots defined");
  if (guests().empty()) return;
  const auto found = view().extInfo->FindSlotByName(*slot);
  if (!found) throw ArgError("szSlotName");
  if (GuestIn(found->index) == nullptr) return;
  owner().CheckCanChangeGrammar();
  std::vector<Guest> changed = guests();
  std::erase_if(changed, [&](const Guest& other) { return other.group == found->index; });
  ChangeGuests(std::move(changed), kGuestsChanged);
}

std::optional<std::string> CtxLayerHostSlots::FetchString(std::uint32_t word) {
  auto text = CtxLayerGuests::FetchString(word);
  if (!text && owner().AsCtx().HasStrings()) text = "";
  return text;
}

void CtxLayerHostSlots::BeginUse(CtxUse use) {
  CtxLayerGuests::BeginUse(use);
  if (use != CtxUse::Recognizer || !inject_) return;
  // The states of guests are numbered above those of the host grammar. Finding out where that is
  // can take a walk through the grammar, which must not come in the middle of an utterance.
  try {
    inject_->GetMaxStateId();
  } catch (...) {
    EndUse(use);
    throw;
  }
}

std::vector<std::string> CtxLayerHostSlots::FetchFreeSlots() const {
  std::vector<std::string> names;
  if (!view().extInfo) return names;
  for (const auto name : view().extInfo->FetchNames(kSlotNames)) {
    const auto slot = view().extInfo->FindSlotByName(name);
    const Guest* const guest = slot ? GuestIn(slot->index) : nullptr;
    if (guest == nullptr || !guest->isBlocked) names.emplace_back(name);
  }
  return names;
}

const Guest* CtxLayerHostSlots::GuestIn(std::uint32_t slot) const noexcept {
  const auto found = std::ranges::find(guests(), slot, &Guest::group);
  return found == guests().end() ? nullptr : &*found;
}

const Guest* CtxLayerHostSlots::FindGuest(fst::Label slot) const {
  const auto found = inject_ ? view().extInfo->FindSlot(slot) : std::nullopt;
  return found ? GuestIn(found->index) : nullptr;
}

ICtx* CtxLayerHostSlots::BorrowGuest(std::uint32_t slot) const {
  const Guest* const guest = GuestIn(slot);
  return guest != nullptr ? guest->stay->ctx().get() : nullptr;
}

std::vector<std::pair<std::string, Guest>> CtxLayerHostSlots::ListFilledSlots() const {
  std::vector<std::pair<std::string, Guest>> slots;
  for (const Guest& guest : guests()) {
    const fst::Label label = view().extInfo->GetSlotByIndex(guest.group).label;
    slots.emplace_back(view().extInfo->GetNameById(label).value_or(""), guest);
  }
  return slots;
}

}  // namespace tessal

#include "tessal/context/layers/guest_merge.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/fst/views/merge.h"

namespace tessal {
namespace {

constexpr CtxChanges kEverythingShown = kFstChanged | kExtInfoChanged | kLookupChanged |
                                        kFieldInfoChanged | kKindChanged | kHmmDictChanged;

}  // namespace

CtxLayerGuestMerge::CtxLayerGuestMerge(CtxLink& inner, ICtxLayerOwner& owner)
    : CtxLayerGuests(inner, owner,
                     {kMergeRefused, "hGuestCtx, can not merge itself.", kMergedGuestsFollow}) {}

void* CtxLayerGuestMerge::QueryInterface(InterfaceId id) {
  if (id == ICtxGuestMerge::kInterfaceId) return static_cast<ICtxGuestMerge*>(this);
  return CtxLayerGuests::QueryInterface(id);
}

CtxChanges CtxLayerGuestMerge::Rebuild(CtxChanges changes, CtxView& view) {
  if (guests().empty()) {
    merged_ = {};
    return changes;
  }
  // Switched rules change what is in the network, not the network. Whoever reads it and its
  // dictionary, in a search or as our host grammar, must find them where they were.
  const bool isSameNetwork = (changes & kHmmDictChanged) == 0 && merged_.fst != nullptr &&
                             merged_.fst->BorrowComponentFst(0) == view.fst.get();
  if ((changes & kEverythingShown) != 0 && !isSameNetwork) {
    CtxView merged = view;
    std::vector<Guest> placed = guests();
    merged.hmmDict = MergeDictionaries(placed, view);
    std::vector<fst::FSTMerge::Part> parts;
    if (view.fst) parts.push_back({view.fst, {}});
    const Guest* last = nullptr;
    for (Guest& guest : placed) {
      Place(guest, last, view);
      parts.push_back({guest.stay->view().fst, guest.Labels()});
      last = &guest;
    }
    merged.fst = NewRef<fst::FSTMerge>(std::move(parts));
    merged.lookup = MakeLookup(placed, view, false);
    merged.extInfo = nullptr;
    merged.fieldInfo = nullptr;
    ShowGuests(placed, merged);
    merged_ = std::move(merged);
    guests() = std::move(placed);
    changes |= kEverythingShown;
  }
  view = merged_;
  return changes;
}

void CtxLayerGuestMerge::AddGuests(std::span<const Ref<ICtx>> added, std::uint32_t group) {
  if (group >= kNbrGroups) throw ArgError("group : There are only 3");
  for (const Ref<ICtx>& ctx : added) CheckGuest(*ctx, OnProblem::Throw);
  TakeIn(added, group);
}

void CtxLayerGuestMerge::AddStoredGuests(std::span<const Ref<ICtx>> guests) {
  for (const Ref<ICtx>& ctx : guests) Report(FindProblem(*ctx, false), OnProblem::Throw);
  TakeIn(guests, kStoredGuests);
}

void CtxLayerGuestMerge::TakeIn(std::span<const Ref<ICtx>> added, std::uint32_t group) {
  if (added.empty()) return;
  owner().CheckCanChangeGrammar();
  std::vector<Guest> changed = guests();
  for (const Ref<ICtx>& ctx : added) changed.push_back(Admit(ctx, group));
  ChangeGuests(std::move(changed), kEverythingShown);
}

void CtxLayerGuestMerge::RemoveGroup(std::uint32_t group) {
  if (group >= kNbrGroups) throw ArgError("group : There are only 3");
  std::vector<Guest> changed = guests();
  if (std::erase_if(changed, [&](const Guest& guest) { return guest.group == group; }) == 0) return;
  owner().CheckCanChangeGrammar();
  ChangeGuests(std::move(changed), kEverythingShown);
}

ICtx* CtxLayerGuestMerge::BorrowGuest(std::uint32_t index) const {
  return index < guests().size() ? guests()[index].stay->ctx().get() : nullptr;
}

const Guest* CtxLayerGuestMerge::FindGuest(fst::Label label) const {
  const auto found =
      std::ranges::find_if(guests(), [&](const Guest& guest) { return guest.HasLabel(label); });
  return found != guests().end() ? &*found : nullptr;
}

std::vector<Guest> CtxLayerGuestMerge::ListGroup(std::uint32_t group) const {
  std::vector<Guest> found;
  std::ranges::copy_if(guests(), std::back_inserter(found),
                       [&](const Guest& guest) { return guest.group == group; });
  return found;
}

}  // namespace tessal

/*
 * Shows a flat copy of the network in which the tags of chosen slots have become the model's
 * speech unit. Rebuild makes the copy when the network or the state changes and otherwise shows
 * the one it has; SetSlotIds announces a changed network to have it made anew.
 */
#include "context/layers/unit_expansion.h"

#include <utility>

#include "fst/views/replace_tag_labels.h"
#include "platform/error.h"

namespace tessal {

HMMDict::EntryId CtxLayerUnitExpansion::GetSpeechUnitEntry(HMMDict& dict) const {
  const TranscriptionUnits units = model_.FetchTranscriptionUnits("#...#");
  if (units.size() != 1 || units[0].size() != 1) {
    throw DataError("FetchSpeechUnits returned invalid data");
  }
  const PhoneId pause = model_.BorrowPhoneticTree().pausePhone;
  return dict.GetContextUnitEntry(pause, units[0][0], pause, 0);
}

CtxChanges CtxLayerUnitExpansion::Rebuild(CtxChanges changes, CtxView& view) {
  if (!view.fst) {
    flat_ = nullptr;
    return changes;
  }
  // A copy doesn't follow the guests, either.
  if ((changes & (kFstChanged | kStateChanged)) != 0) {
    if (!view.hmmDict) throw DataError("FetchSpeechUnits returned invalid data");
    view.fst->Reset();
    const auto speech = GetSpeechUnitEntry(*view.hmmDict);
    const auto replaced = NewRef<fst::FSTReplaceTagLabels>(view.fst, speech, slots_);
    flat_ = fst::FSTFlat::FromFST(*replaced);
    // A change of state alone also yields a new copy, so it is passed on as a changed network.
    changes |= kFstChanged;
  }
  view.fst = flat_;
  return changes;
}

void CtxLayerUnitExpansion::SetSlotIds(std::vector<fst::Label> slots) {
  std::swap(slots_, slots);
  try {
    NotifyChange(kFstChanged);
  } catch (...) {
    std::swap(slots_, slots);
    throw;
  }
}

}  // namespace tessal

/*
 * Shows a copy of the inner network in which the tags of chosen slots are replaced by the entry
 * for speech, which may repeat. Rebuild() looks that entry up in the dictionary, and
 * RefreshGuests() uses it for the copy, which it makes again only when the count of changes has
 * moved.
 */
#include "tessal/context/layers/unit_expansion.h"

#include <utility>

#include "tessal/fst/toolkit/repeat_symbol.h"
#include "tessal/fst/views/replace_tag_labels.h"
#include "tessal/platform/error.h"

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
  if (!view.fst) return changes;
  if (!view.hmmDict) throw DataError("FetchSpeechUnits returned invalid data");
  speech_ = GetSpeechUnitEntry(*view.hmmDict);
  return changes;
}

void CtxLayerUnitExpansion::SetSlotIds(std::vector<fst::Label> slots) {
  if (slots_ == slots) return;
  slots_ = std::move(slots);
  // Forces a new copy at the next RefreshGuests(), even if nothing below has changed.
  copiedChange_.reset();
}

void CtxLayerUnitExpansion::RefreshGuests() {
  CtxLayer::RefreshGuests();
  const Ref<fst::FST>& network = inner().view().fst;
  if (!network || copiedChange_ == CountChanges()) return;
  network->Reset();
  view_.fst =
      fst::FSTRepeatSymbol(*NewRef<fst::FSTReplaceTagLabels>(network, speech_, slots_), speech_);
  TellOuter(kFstChanged);
  // Set last: if making the copy throws, the next call tries again.
  copiedChange_ = CountChanges();
}

}  // namespace tessal

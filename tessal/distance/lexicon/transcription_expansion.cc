/*
 * Flattens the usable items of the words into one list and notes where each word ends. Units and
 * phones go in as they are; a text goes through the model and adds one item per phone list. The
 * loop stops at the first unskipped record that adds nothing.
 */
#include "tessal/distance/lexicon/transcription_expansion.h"

#include "tessal/distance/model/ac_mod.h"

namespace tessal {

TranscriptionExpansion::TranscriptionExpansion(std::span<const PronunciationRecord> records,
                                               const AcMod& model, MemoryResource* resource)
    : items_(resource), ends_(resource), converted_(resource) {
  ends_.reserve(records.size());
  for (std::size_t r = 0; r < records.size(); r++) {
    if (records[r].skip) continue;
    const std::size_t begin = items_.size();
    for (std::size_t i = 0; i < records[r].items.size(); i++) {
      // AddItem stands first in the test, so that items after a reported failure are still added.
      if (AddItem(records[r].items[i], model) || status_.failedRecord) continue;
      status_.failedRecord = r;
      status_.failedItem = i;
    }
    if (items_.size() == begin) {
      status_.complete = false;
      // An earlier failure stays: bad item 0 in record 0, then an empty record 1, reports 0 and 0.
      if (!status_.failedRecord) status_.failedRecord = r;
      return;
    }
    ends_.push_back(items_.size());
  }
}

// False when the item can't be used.
bool TranscriptionExpansion::AddItem(const TranscriptionItem& item, const AcMod& model) {
  switch (item.type) {
    case TranscriptionType::Units:
    case TranscriptionType::Phones:
      items_.push_back(item);
      return true;
    case TranscriptionType::Text:
      converted_.push_back(model.FetchTranscriptionUnits(item.text));
      for (const auto& phones : converted_.back()) {
        items_.push_back({TranscriptionType::Phones, {}, phones});
      }
      return !converted_.back().empty();
  }
  return false;
}

}  // namespace tessal

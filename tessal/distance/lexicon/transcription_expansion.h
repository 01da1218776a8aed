// The pronunciations of words, with all texts converted to phones.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "tessal/distance/phones/transcription.h"
#include "tessal/platform/memory.h"

namespace tessal {

class AcMod;

// What a grammar says about the pronunciation of a word: any of the items will do.
struct PronunciationRecord {
  std::span<const TranscriptionItem> items;
  bool skip = false;  // not a word: passed over
};

// How far a list of records could be used. Numbers count records and the items of a record.
struct TranscriptionStatus {
  bool complete = true;
  std::optional<std::size_t> failedRecord;  // the first with something that can't be used
  std::optional<std::size_t> failedItem;    // the item in it; nothing when it has none

  friend bool operator==(const TranscriptionStatus&, const TranscriptionStatus&) = default;
};

// Takes records as far as they can be used: it ends before the first word that has no item left.
// A bad item beside a good one does no harm, but is reported too.
class TranscriptionExpansion {
 public:
  // Units and phones that `records` point at are not copied and must outlive this object. Throws
  // what the model throws when it can't convert texts at all.
  TranscriptionExpansion(std::span<const PronunciationRecord> records, const AcMod& model,
                         MemoryResource* resource);
  // Items point at phones in here.
  TranscriptionExpansion(const TranscriptionExpansion&) = delete;
  TranscriptionExpansion& operator=(const TranscriptionExpansion&) = delete;

  const TranscriptionStatus& status() const noexcept { return status_; }

  // The words, without skipped records.
  std::size_t size() const noexcept { return ends_.size(); }
  // The items of a word: Units or Phones, at least one.
  std::span<const TranscriptionItem> operator[](std::size_t word) const noexcept {
    const std::size_t begin = word == 0 ? 0 : ends_[word - 1];
    return std::span(items_).subspan(begin, ends_[word] - begin);
  }

 private:
  bool AddItem(const TranscriptionItem& item, const AcMod& model);

  TranscriptionStatus status_;
  std::pmr::vector<TranscriptionItem> items_;
  std::pmr::vector<std::size_t> ends_;  // of each word in items_
  std::pmr::vector<TranscriptionUnits> converted_;
};

}  // namespace tessal

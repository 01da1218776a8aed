// One reading of what was said to a table: the rows that are meant, and the words that tell so.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/context/ctx_user_id.h"
#include "tessal/result/fm_value_list_item.h"

namespace tessal {

// A recognised word.
struct FMItem {
  static constexpr std::uint32_t kUnset = 0xFFFFFFFF;

  std::optional<std::string> text;
  std::uint32_t score = 0;
  std::uint32_t beginFrame = 0;
  std::uint32_t endFrame = 0;
  std::uint32_t beginTimeMs = 0;
  std::uint32_t endTimeMs = 0;
  CtxUserId userId;  // all ones: none
  // Only where the table asks for extended items.
  std::uint32_t fmScore = kUnset;
  std::uint32_t wordId = kUnset;
  std::uint32_t lexId = kUnset;
  std::uint32_t wordType = kUnset;

  friend bool operator==(const FMItem&, const FMItem&) = default;
};

// A column of the table, or a place in the grammar around it: what the rows have there, and what
// was said for it.
struct FMSlot {
  std::string name;
  CtxUserId userId;  // all ones: none
  FMValue value;
  std::vector<FMItem> items;

  friend bool operator==(const FMSlot&, const FMSlot&) = default;
};

// In a result the likeliest comes first. `score` and `conf` judge the words that were heard, which
// rivals may share; `lmScore` is the lower, the better the rows fit these words; it may be
// negative, modulo 2^32.
struct FMInterpretation {
  std::uint32_t score = 0;
  std::uint32_t nbrRows = 0;
  std::uint32_t beginTimeMs = 0;
  std::uint32_t endTimeMs = 0;
  std::uint32_t endFrame = 0;
  std::uint32_t speechCoverage = 0;
  std::uint32_t conf = 0;
  std::uint32_t lmScore = 0;
  std::vector<FMSlot> slots;

  friend bool operator==(const FMInterpretation&, const FMInterpretation&) = default;
};

struct FMColumn {
  std::string name;
  std::uint32_t attributes = 0;  // see FMValueListItem
};

// Finds out what the slots of an interpretation have: first give it the rows and the words, in any
// order, then finish it.
class FMSlotBuilder {
 public:
  // Begins with a slot for each column. Both arguments must outlive the builder.
  FMSlotBuilder(std::span<const FMColumn> columns, const FMLookups& lookups);

  // REQUIRES: a cell for each column; an empty one where the row has nothing.
  void AddRow(std::span<const std::span<const std::uint32_t>> cells);
  // The same of rows behind those that were added: of them nothing is collected, but a value must
  // be theirs, too. False: there is none left, whatever other rows have.
  bool CompareRow(std::span<const std::span<const std::uint32_t>> cells);

  // The index of the slot of a column, by the id of its name. If there is no such column, it is a
  // slot of its own, like below.
  std::size_t FindColumnSlot(std::uint32_t nameId);
  // The index of a slot that belongs to `key`. It is made at the first call; then it gets the name,
  // or without one the text whose id is `key`.
  std::size_t FindOrAddSlot(std::uint32_t key, std::optional<std::string_view> name = std::nullopt,
                            CtxUserId userId = {});
  // REQUIRES: `slot` came from one of the calls above.
  void AddItem(std::size_t slot, FMItem item) { slots_[slot].items.push_back(std::move(item)); }

  // All slots but those of columns that have neither a value nor words. NotSupportedError when
  // rows differ in their lists of 64-bit ids.
  std::vector<FMSlot> Finish() &&;

 private:
  std::span<const FMColumn> columns_;
  const FMLookups& lookups_;
  std::vector<FMValueListItem> cells_;                           // by column
  std::vector<FMSlot> slots_;                                    // first those of the columns
  std::vector<std::pair<std::uint32_t, std::size_t>> keySlots_;  // the others, by key
};

}  // namespace tessal

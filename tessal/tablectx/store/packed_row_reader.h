// Reads packed rows (packed_rows.h).
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "tessal/tablectx/store/packed_rows.h"
#include "tessal/tablectx/store/stored_part.h"
#include "tessal/tablectx/store/stored_rows.h"

namespace tessal {

// Finds a row by arithmetic, as every block has 16 rows: row 37 is slot 5 of block 2, and places_
// says where that block begins.
class PackedRowReader final : public IStoredRows {
 public:
  PackedRowReader(const Ref<RandomReader>& section, std::uint32_t nbrColumns, IndexLoading mode);

  std::uint32_t GetNbrEntries() const override { return nbrRows_; }
  bool FetchEntry(std::uint32_t row, TableRow& to) override;

 private:
  struct Dictionary {
    PackedList list;
    StoredPart entries;
  };
  struct Column {
    PackedColumn packed;
    std::uint32_t idColumn = kNoColumn;
    // Empty lists need none, so a list of three elements belongs to dictionaries[2].
    std::vector<Dictionary> dictionaries;  // by length - 1
  };

  void ReadTables(const Ref<RandomReader>& section, std::uint64_t position, IndexLoading mode);
  void ReadDictionaries(const Ref<RandomReader>& section, std::uint64_t position,
                        IndexLoading mode);
  void CheckDictionary(const Column& column, const PackedList& list, std::uint32_t length,
                       std::uint32_t firstCode) const;
  // A block gives its largest value once and then how much less each row has: with a largest value
  // of 40 and a difference of 3, the row's value is 37.
  void ReadSpecialValue(std::uint32_t slot, BitReader& block, TableRow& to) const;
  void Decode(std::uint32_t column, std::uint32_t code, TableRow& to);

  std::uint32_t nbrRows_ = 0;
  // Its values stand before the rows of a block, so no pattern has a field for it.
  std::uint32_t specialColumn_ = kNoColumn;
  std::vector<Column> columns_;
  std::array<PatternLayout, kNbrPatterns> patterns_;
  StoredPart blocks_;
  StoredPart places_;
};

}  // namespace tessal

// The rows of a stored table.
#pragma once

#include <cstdint>
#include <memory>

#include "tessal/platform/random_reader.h"
#include "tessal/tablectx/columns.h"

namespace tessal {

// How much of a table stays in memory.
enum class IndexLoading : std::uint32_t {
  All = 0,
  OnDemand = 1,     // rows are read when they are fetched, and large dictionaries too
  LeastMemory = 2,  // so are the places of the rows, and all dictionaries
};

// Rows are stored in one of two forms, a simple one and a packed one that is several times smaller.
// Both begin with five words: rows, columns, two words of their own, and flags.
class IStoredRows {
 public:
  static constexpr std::uint32_t kPackedFlag = 4;

  virtual ~IStoredRows() = default;
  virtual std::uint32_t GetNbrEntries() const = 0;
  // Reads a row; false when there are not that many. Text ids are as stored.
  [[nodiscard]] virtual bool FetchEntry(std::uint32_t row, TableRow& to) = 0;
};

// Reads either form of a table with `nbrColumns` columns. Throws a DataError when the section is
// damaged; so may the fetching of rows, which are only looked at then.
std::unique_ptr<IStoredRows> OpenStoredRows(const Ref<RandomReader>& section,
                                            std::uint32_t nbrColumns, IndexLoading mode);

}  // namespace tessal

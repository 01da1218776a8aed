// The columns of field-syntax records: one field of all arcs of a state, as a few items.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "fst/stored_reader.h"
#include "platform/bytes.h"

namespace tessal::fst {

// Appends the values, at least one, and returns the number of items.
std::uint32_t EncodeFieldColumn(std::span<const std::uint32_t> values, ByteWriter& to);

// Reads the items of one column, each of which stands for `count` values: first, first + step, ...
class FieldColumnReader {
 public:
  explicit FieldColumnReader(RecordReader& record) noexcept : record_(record) {}

  struct Item {
    std::uint32_t count;
    std::uint32_t first;
    std::uint32_t step;

    std::uint32_t Last() const noexcept { return first + (count - 1) * step; }
  };
  // Throws when the item stands for nothing, or for a difference from a value that there isn't.
  Item Next();

 private:
  RecordReader& record_;
  bool hasLast_ = false;
  std::uint32_t last_ = 0;
};

}  // namespace tessal::fst

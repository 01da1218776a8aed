// The columns of field-syntax records: one field of all arcs of a state, as a few items.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"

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
  Item Next() {
    FieldReader fields = record_.LookAhead();
    const std::uint32_t head = fields.U8();
    Item item{1, 0, 0};
    if ((head & 0x80) != 0) {
      item = ReadSeries(head, fields);
    } else {
      // Literals and deltas follow each other without a pattern: no branch tells them apart.
      const std::uint32_t isDelta = head >> 6;
      CheckFSTBuffer(isDelta <= hasLast_);
      const std::uint32_t sign = 0 - (head >> 2 & 1);
      const std::uint32_t magnitude =
          fields.BigEndian((head & 3) + 1 - isDelta) << 3 | (head >> 3 & 7);
      item.first = (last_ & (0 - isDelta)) + ((magnitude ^ sign) - sign);
    }
    record_.Accept(fields);
    hasLast_ = 1;
    last_ = item.Last();
    return item;
  }

 private:
  static Item ReadSeries(std::uint32_t head, FieldReader& fields);

  RecordReader& record_;
  std::uint32_t hasLast_ = 0;
  std::uint32_t last_ = 0;
};

}  // namespace tessal::fst

/*
 * Turns label tuples into the fixed-size records of five table types and back. The type decides
 * which of input, output and weight a record holds and how wide they are. FitsPackedTable tells
 * whether a tuple survives that without loss, and Write asks it before cutting anything to 16
 * bits. ReadPackedTuple has to mirror the layouts of Write and fills in what a type leaves out.
 */
#include "fst/packed/label_table.h"

#include <vector>

#include "platform/bytes.h"
#include "platform/error.h"
#include "platform/wrap.h"

namespace tessal::fst {
namespace {

constexpr bool FitsShort(std::int32_t value) { return Saturate<std::int16_t>(value) == value; }

}  // namespace

bool FitsPackedTable(const FSTPackedTuple& tuple, std::uint32_t type) noexcept {
  const bool hasOutput = tuple.output != FST_LABEL_EPSILON;
  const bool isShort = FitsShort(SignedLabel(tuple.input));
  switch (type) {
    case 1:
      return true;
    case 2:
      return !hasOutput && tuple.weight == 0;
    case 3:
      return isShort && tuple.weight == 0;
    case 4:
      return isShort && !hasOutput && tuple.weight == 0;
    case 5:
      return isShort && FitsShort(tuple.weight);
    default:
      return false;
  }
}

// Doesn't check `index`: the caller must know the table's size, as TupleAt of the byte code
// decoder does.
FSTPackedTuple ReadPackedTuple(const std::uint8_t* table, std::uint32_t type,
                               std::uint32_t index) noexcept {
  const std::uint8_t* const record = table + std::size_t{index} * PackedTupleSize(type);
  // The sign extension restores negative labels: 0xFFFE in the record becomes 0xFFFFFFFE.
  const auto shortInput = [record] { return static_cast<Label>(LoadLe<std::int16_t>(record)); };
  switch (type) {
    case 1:
      return {LoadLe<Label>(record), LoadLe<Label>(record + 4), LoadLe<Weight>(record + 8)};
    case 2:
      return {LoadLe<Label>(record), FST_LABEL_EPSILON, 0};
    case 3:
      return {shortInput(), LoadLe<Label>(record + 2), 0};
    case 4:
      return {shortInput(), FST_LABEL_EPSILON, 0};
    default:
      return {shortInput(), LoadLe<Label>(record + 4), LoadLe<std::int16_t>(record + 2)};
  }
}

void FSTPackedLabelTable::Write(FSTBufferBuilder& to) const {
  // Only unused entries at the end can go, since entries are found by index: with uses 2, 0, 1, 0,
  // three are written.
  std::uint32_t count = tuples_.size();
  while (count != 0 && tuples_[count - 1].uses == 0) --count;
  ByteWriter bytes;
  for (std::uint32_t i = 0; i < count; ++i) {
    const FSTPackedTuple& tuple = tuples_[i].tuple;
    if (!FitsPackedTable(tuple, type_)) throw InternalError(0x7DE65116);
    const auto shortInput = static_cast<std::uint16_t>(tuple.input);
    switch (type_) {
      case 1:
        bytes.U32(tuple.input);
        bytes.U32(tuple.output);
        bytes.U32(static_cast<std::uint32_t>(tuple.weight));
        break;
      case 2:
        bytes.U32(tuple.input);
        break;
      case 3:
        bytes.U16(shortInput);
        bytes.U32(tuple.output);
        break;
      case 4:
        bytes.U16(shortInput);
        break;
      case 5:
        bytes.U16(shortInput);
        bytes.U16(static_cast<std::uint16_t>(tuple.weight));
        bytes.U32(tuple.output);
        break;
    }
  }
  to.WriteBytes(bytes.bytes());
}

}  // namespace tessal::fst

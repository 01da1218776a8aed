/*
 * Tells which tuples each table type can hold, and lays out the entries in bytes. Writing makes
 * the same check first, so cutting an input or a weight to two bytes loses nothing.
 */
#include "tessal/fst/packed/label_table.h"

#include "tessal/platform/error.h"
#include "tessal/platform/wrap.h"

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
      // An unknown type holds nothing, so WritePackedTuple throws for it.
      return false;
  }
}

void WritePackedTuple(const FSTPackedTuple& tuple, std::uint32_t type, RecordBytes& to) {
  if (!FitsPackedTable(tuple, type)) throw InternalError(0x7DE65116);
  const auto weight = static_cast<std::uint32_t>(tuple.weight);
  // An entry takes 12 bytes in type 1, 4 in type 2, 6 in type 3, 2 in type 4 and 8 in type 5,
  // where the weight comes before the output.
  to.LittleEndian(tuple.input, type <= 2 ? 4 : 2);
  if (type == 5) to.LittleEndian(weight, 2);
  if (type != 2 && type != 4) to.LittleEndian(tuple.output, 4);
  if (type == 1) to.LittleEndian(weight, 4);
}

void FSTPackedLabelTable::Write(FSTBufferBuilder& to) const {
  // Only unused entries at the end are dropped, since records refer to entries by index: uses of
  // 3, 0, 1, 0 leave three entries, the second still in place. So all uses must be counted before
  // this call.
  std::uint32_t count = tuples_.size();
  while (count != 0 && tuples_[count - 1].uses == 0) --count;
  RecordBytes bytes;
  for (std::uint32_t i = 0; i < count; ++i) WritePackedTuple(tuples_[i].tuple, type_, bytes);
  to.WriteBytes(bytes.bytes());
}

}  // namespace tessal::fst

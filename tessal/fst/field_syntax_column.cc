// Each item begins with a byte whose bits 6 and 7 say what it is. Numbers are big-endian and take
// as many bytes as they need.
//
//   0 literal      bits 0-1 number of bytes less 1, 2 sign, 3-5 low bits of the magnitude;
//                  then the rest of the magnitude
//   1 delta        bits 0-1 number of bytes (0 to 3), 2 sign, 3-5 low bits of the magnitude;
//                  then the rest of the magnitude: the difference from the value before
//   2 run          bits 0-1 bytes of the start less 1, 4-5 bytes of the count less 1;
//                  then count and start: start, start + 1, ...
//   3 progression  the same and bits 2-3 bytes of the step less 1;
//                  then count, step and start: start, start + step, ...
//
// The values 5, 6, 7, 20 are a run and a delta, 80 03 05 69 01; the value -2 is the literal 14 00;
// 10, 10, 10 are the progression C0 03 00 0A. All differences wrap.
#include "tessal/fst/field_syntax_column.h"

#include <bit>

namespace tessal::fst {
namespace {

enum ItemType : std::uint32_t { kLiteral, kDelta, kRun, kProgression };

// Deltas have up to 27 bits.
constexpr std::uint32_t kMaxDelta = 0x7FFFFFF;

constexpr std::uint32_t BytesOf(std::uint32_t value) {
  return value == 0 ? 1 : (static_cast<std::uint32_t>(std::bit_width(value)) + 7) / 8;
}

constexpr bool IsNegative(std::uint32_t value) { return value >> 31 != 0; }
constexpr std::uint32_t Magnitude(std::uint32_t value) {
  return IsNegative(value) ? -value : value;
}

void WriteHead(ByteWriter& to, ItemType type, std::uint32_t bits) {
  to.U8(static_cast<std::uint8_t>(type << 6 | bits));
}

void WriteNumber(ByteWriter& to, std::uint32_t value, std::uint32_t size) {
  while (size != 0) to.U8(static_cast<std::uint8_t>(value >> (8 * --size)));
}

// How many values from the first on have the same difference.
std::size_t MeasureProgression(std::span<const std::uint32_t> values) {
  std::size_t length = 2;
  while (length < values.size() && values[length] - values[length - 1] == values[1] - values[0]) {
    ++length;
  }
  return length;
}

void WriteProgression(ByteWriter& to, std::uint32_t count, std::uint32_t step,
                      std::uint32_t start) {
  const std::uint32_t sizes = (BytesOf(count) - 1) << 4 | (BytesOf(start) - 1);
  if (step == 1) {
    WriteHead(to, kRun, sizes);
    WriteNumber(to, count, BytesOf(count));
  } else {
    WriteHead(to, kProgression, sizes | (BytesOf(step) - 1) << 2);
    WriteNumber(to, count, BytesOf(count));
    WriteNumber(to, step, BytesOf(step));
  }
  WriteNumber(to, start, BytesOf(start));
}

void WriteSingle(ByteWriter& to, ItemType type, std::uint32_t value) {
  const std::uint32_t magnitude = Magnitude(value);
  const std::uint32_t rest = magnitude >> 3;
  const std::uint32_t size = type == kDelta && rest == 0 ? 0 : BytesOf(rest);
  const std::uint32_t sign = IsNegative(value) ? 4 : 0;
  WriteHead(to, type, (magnitude & 7) << 3 | sign | (type == kDelta ? size : size - 1));
  WriteNumber(to, rest, size);
}

}  // namespace

std::uint32_t EncodeFieldColumn(std::span<const std::uint32_t> values, ByteWriter& to) {
  std::uint32_t nbrItems = 0;
  for (std::size_t at = 0; at < values.size(); ++nbrItems) {
    const std::span<const std::uint32_t> rest = values.subspan(at);
    const std::size_t length = rest.size() < 3 ? 1 : MeasureProgression(rest);
    if (length >= 3) {
      WriteProgression(to, static_cast<std::uint32_t>(length), rest[1] - rest[0], rest[0]);
      at += length;
      continue;
    }
    const std::uint32_t delta = at == 0 ? 0 : rest[0] - values[at - 1];
    const bool isShorter = Magnitude(delta) <= kMaxDelta && Magnitude(delta) < Magnitude(rest[0]);
    if (at != 0 && isShorter) {
      WriteSingle(to, kDelta, delta);
    } else {
      WriteSingle(to, kLiteral, rest[0]);
    }
    ++at;
  }
  return nbrItems;
}

FieldColumnReader::Item FieldColumnReader::ReadSeries(std::uint32_t head, FieldReader& fields) {
  Item item;
  item.count = fields.BigEndian((head >> 4 & 3) + 1);
  item.step = head >> 6 == kRun ? 1 : fields.BigEndian((head >> 2 & 3) + 1);
  item.first = fields.BigEndian((head & 3) + 1);
  CheckFSTBuffer(item.count != 0);
  return item;
}

}  // namespace tessal::fst

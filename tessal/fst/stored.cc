/*
 * Turns headers, words and byte runs into calls of two callbacks, which are the caller's or a pair
 * that fills a vector inside the builder. All output passes through Write, which checks the size
 * limit, keeps offset_ in step and throws when the callback took less than it was given. Seek
 * moves offset_ and the output together, so that a header can be written over an earlier one.
 */
#include "tessal/fst/stored.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

FSTHeader HeaderOf(const FST& fst, std::uint32_t mode) {
  return {fst.kindId(), fst.kindVersion(), fst.properties(), mode};
}

void FillFSTHeader(const FSTHeader& header, std::span<std::byte, kFSTHeaderSize> to) {
  std::memcpy(to.data(), "TFST", 4);
  StoreLe<std::uint32_t>(&to[4], header.kindId);
  StoreLe<std::uint32_t>(&to[8], header.kindVersion);
  StoreLe<std::uint32_t>(&to[12], header.properties.bits);
  StoreLe<std::uint32_t>(&to[16], header.properties.mask);
  StoreLe<std::uint32_t>(&to[20], header.mode);
}

FSTBufferBuilder::FSTBufferBuilder() {
  callbacks_.pfwrite = [](const void* items, std::uint64_t size, std::uint64_t count, void* user) {
    Memory& memory = *static_cast<Memory*>(user);
    const auto* from = static_cast<const std::byte*>(items);
    const auto length = static_cast<std::size_t>(size * count);
    // What lies under the position is overwritten and the rest appended. With 30 bytes held,
    // position 20 and 24 bytes to write, 10 are overwritten and 14 appended, which leaves the
    // position at 44.
    const std::size_t over = std::min(length, memory.bytes.size() - memory.position);
    std::copy_n(from, over, memory.bytes.begin() + static_cast<std::ptrdiff_t>(memory.position));
    memory.bytes.insert(memory.bytes.end(), from + over, from + length);
    memory.position += length;
    return count;
  };
  callbacks_.pfseek = [](void* user, std::uint32_t offset, std::uint32_t) -> std::uint32_t {
    Memory& memory = *static_cast<Memory*>(user);
    // The position thus never passes the end, which keeps the subtraction in pfwrite from
    // wrapping.
    if (offset > memory.bytes.size()) return 1;
    memory.position = offset;
    return 0;
  };
  callbacks_.user = &memory_;
}

std::vector<std::byte> FSTBufferBuilder::ReleaseBuffer() {
  return std::exchange(memory_.bytes, {});
}

void FSTBufferBuilder::Write(std::span<const std::byte> bytes, std::uint64_t size,
                             std::uint64_t count) {
  // Compared by subtraction, since the sum could wrap. The size is tested first so that the
  // difference can't wrap either.
  if (bytes.size() > kMaxOffset || offset_ > kMaxOffset - bytes.size()) {
    throw CallbackError("pfwrite: buffer too big");
  }
  offset_ += static_cast<std::uint32_t>(bytes.size());
  // The result is in items: 1 for WriteItem, the number of bytes for WriteBytes. An empty run
  // expects 0 and so succeeds.
  if (callbacks_.pfwrite(bytes.data(), size, count, callbacks_.user) != count) {
    throw CallbackError("pfwrite");
  }
}

void FSTBufferBuilder::WriteU8(std::uint8_t value) { WriteItem(AsBytes(&value, 1)); }

void FSTBufferBuilder::WriteU32(std::uint32_t value) { WriteItem(AsBytes(&value, sizeof value)); }

void FSTBufferBuilder::WriteBigEndian(std::uint32_t value, std::size_t size) {
  std::array<std::byte, 4> bytes;
  for (std::size_t i = 0; i < size; ++i) {
    // The highest of the bytes kept comes first: 0x1234 with size 3 gives 00 12 34.
    bytes[i] = static_cast<std::byte>(value >> (8 * (size - 1 - i)));
  }
  WriteBytes({bytes.data(), size});
}

void FSTBufferBuilder::Pad() {
  while (offset_ % 4 != 0) WriteU8(0xAB);
}

void FSTBufferBuilder::Seek(std::uint32_t offset) {
  offset_ = offset;
  if (callbacks_.pfseek(callbacks_.user, offset, 0) != 0) throw CallbackError("pfseek");
}

void FSTBufferBuilder::WriteHeader(const FSTHeader& header) {
  std::array<std::byte, kFSTHeaderSize> bytes;
  FillFSTHeader(header, bytes);
  Seek(0);
  WriteItem(bytes);
}

void InheritStoredProperties(FST& stored, const FST& source) {
  stored.properties().Inherit(source.properties(), kStoredProperties);
  stored.properties().Set(kPropertyStored, true);
}

}  // namespace tessal::fst

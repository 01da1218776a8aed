// Reading and writing little-endian data in memory.
//
// Stored data is never trusted. ByteReader compares every access with what is left and throws a
// DataError of the caller's words when it would go beyond the end, so a parser needs no checks of
// its own for that. What a count announces must be taken with ReadArray or checked with Require
// before memory is allocated for it.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory_resource>
#include <span>
#include <type_traits>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/platform/memory.h"

namespace tessal {

static_assert(std::endian::native == std::endian::little);

// Unaligned access. REQUIRES: sizeof(T) bytes at `from` or `to`.
template <class T>
T LoadLe(const void* from) noexcept {
  static_assert(std::is_trivially_copyable_v<T>);
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}
template <class T>
void StoreLe(void* to, T value) noexcept {
  static_assert(std::is_trivially_copyable_v<T>);
  std::memcpy(to, &value, sizeof value);
}

inline std::span<const std::byte> AsBytes(const void* data, std::size_t size) noexcept {
  return {static_cast<const std::byte*>(data), size};
}

// Walks through bytes that stay where they are; they must outlive the reader and all spans that it
// hands out.
class ByteReader {
 public:
  // `message` is what the DataError says; it must live as long as the program.
  ByteReader(std::span<const std::byte> bytes, const char* message) noexcept
      : bytes_(bytes), message_(message) {}

  std::size_t position() const noexcept { return position_; }
  std::size_t remaining() const noexcept { return bytes_.size() - position_; }
  bool AtEnd() const noexcept { return remaining() == 0; }

  // Throws the reader's DataError.
  [[noreturn]] void Fail() const { throw DataError(message_); }
  // Fails unless `condition` holds; for what the format demands.
  void Check(bool condition) const {
    if (!condition) Fail();
  }
  // Fails unless `count` items of `size` bytes are left. Never overflows.
  void Require(std::uint64_t count, std::size_t size = 1) const {
    Check(size == 0 || count <= remaining() / size);
  }

  template <class T>
  T Read() {
    static_assert(std::is_arithmetic_v<T> || std::is_enum_v<T>);
    Require(1, sizeof(T));
    const T value = LoadLe<T>(bytes_.data() + position_);
    position_ += sizeof(T);
    return value;
  }
  std::uint8_t U8() { return Read<std::uint8_t>(); }
  std::uint16_t U16() { return Read<std::uint16_t>(); }
  std::uint32_t U32() { return Read<std::uint32_t>(); }
  std::uint64_t U64() { return Read<std::uint64_t>(); }
  std::int16_t I16() { return Read<std::int16_t>(); }
  std::int32_t I32() { return Read<std::int32_t>(); }

  std::span<const std::byte> Bytes(std::uint64_t count) {
    Require(count);
    const auto part = bytes_.subspan(position_, static_cast<std::size_t>(count));
    position_ += part.size();
    return part;
  }

  // Copies `count` values into `to`, which is resized.
  template <class T, class Vector>
  void ReadArray(std::uint64_t count, Vector& to) {
    Require(count, sizeof(T));
    to.resize(static_cast<std::size_t>(count));
    if (count != 0) std::memcpy(to.data(), Bytes(count * sizeof(T)).data(), count * sizeof(T));
  }

  // `count` values in place. REQUIRES: the bytes read so far end at an address aligned for T; the
  // reader fails otherwise, since only damaged data can cause it.
  template <class T>
  std::span<const T> Array(std::uint64_t count) {
    Require(count, sizeof(T));
    const auto part = Bytes(count * sizeof(T));
    Check(reinterpret_cast<std::uintptr_t>(part.data()) % alignof(T) == 0);
    return {reinterpret_cast<const T*>(part.data()), static_cast<std::size_t>(count)};
  }

  void Skip(std::uint64_t count) { Bytes(count); }
  void Seek(std::uint64_t position) {
    Check(position <= bytes_.size());
    position_ = static_cast<std::size_t>(position);
  }
  // Moves on to the next multiple of `unit`, counted from the first byte.
  void AlignTo(std::size_t unit) { Skip((unit - position_ % unit) % unit); }

 private:
  std::span<const std::byte> bytes_;
  std::size_t position_ = 0;
  const char* message_;
};

// Builds little-endian data in memory.
class ByteWriter {
 public:
  explicit ByteWriter(MemoryResource* resource = std::pmr::get_default_resource())
      : bytes_(resource) {}

  std::size_t size() const noexcept { return bytes_.size(); }
  std::span<const std::byte> bytes() const noexcept { return bytes_; }
  std::span<std::byte> bytes() noexcept { return bytes_; }
  void Reserve(std::size_t size) { bytes_.reserve(size); }
  void Clear() noexcept { bytes_.clear(); }

  // The type is always named, so that the width of what is stored can be seen.
  template <class T>
  void Write(std::type_identity_t<T> value) {
    const auto raw = AsBytes(&value, sizeof value);
    bytes_.insert(bytes_.end(), raw.begin(), raw.end());
  }
  void U8(std::uint8_t value) { Write<std::uint8_t>(value); }
  void U16(std::uint16_t value) { Write<std::uint16_t>(value); }
  void I16(std::int16_t value) { Write<std::int16_t>(value); }
  void U32(std::uint32_t value) { Write<std::uint32_t>(value); }
  void I32(std::int32_t value) { Write<std::int32_t>(value); }
  void U64(std::uint64_t value) { Write<std::uint64_t>(value); }

  void Bytes(std::span<const std::byte> bytes) {
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
  }
  template <class T>
  void Array(std::span<const T> values) {
    Bytes(std::as_bytes(values));
  }
  void Fill(std::size_t count, std::uint8_t value = 0) {
    bytes_.insert(bytes_.end(), count, std::byte{value});
  }
  // Fills up to the next multiple of `unit`.
  void AlignTo(std::size_t unit, std::uint8_t value = 0) {
    Fill((unit - size() % unit) % unit, value);
  }
  // Overwrites what was written at `position`.
  template <class T>
  void Patch(std::size_t position, std::type_identity_t<T> value) {
    StoreLe<T>(bytes_.data() + position, value);
  }

 private:
  std::pmr::vector<std::byte> bytes_;
};

}  // namespace tessal

// Fields of any width in a row of bits.
//
// Bit p is bit p % 8 of byte p / 8, counted from the least significant one, and a field begins with
// its own least significant bit.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "tessal/platform/bytes.h"

namespace tessal {

// The largest value of a field. Where a field may be empty, it stands for "no value".
constexpr std::uint32_t AllOnes(unsigned width) noexcept {
  return static_cast<std::uint32_t>((std::uint64_t{1} << width) - 1);
}

// Appends fields to bytes of its own.
class BitWriter {
 public:
  // The number of bits written so far.
  std::uint64_t position() const noexcept { return std::uint64_t{bytes_.size()} * 8 + pending_; }

  // REQUIRES: width <= 32, and `value` has no more bits than that.
  void Put(std::uint32_t value, unsigned width) {
    bits_ |= std::uint64_t{value} << pending_;
    pending_ += width;
    for (; pending_ >= 8; pending_ -= 8, bits_ >>= 8) {
      bytes_.push_back(static_cast<std::byte>(bits_));
    }
  }
  // Writes zeros up to a multiple of `unit` bytes.
  void AlignTo(std::size_t unit) {
    if (pending_ != 0) Put(0, 8 - pending_);
    bytes_.resize((bytes_.size() + unit - 1) / unit * unit);
  }

  // REQUIRES for both: the last thing written was an AlignTo.
  std::span<const std::byte> bytes() const noexcept { return bytes_; }
  void Clear() noexcept { bytes_.clear(); }

 private:
  std::vector<std::byte> bytes_;
  std::uint64_t bits_ = 0;  // those that don't fill a byte yet
  unsigned pending_ = 0;    // how many these are
};

// Reads fields, one after the other or anywhere. Going beyond the end gives a DataError.
class BitReader {
 public:
  // `bytes` must stay where they are. `message` is what the DataError says; it must live as long as
  // the program.
  BitReader(std::span<const std::byte> bytes, const char* message) noexcept
      : bytes_(bytes), message_(message) {}

  std::uint64_t position() const noexcept { return position_; }
  std::uint64_t remaining() const noexcept { return bytes_.size() * std::uint64_t{8} - position_; }
  void Seek(std::uint64_t position) {
    Check(position <= bytes_.size() * std::uint64_t{8});
    position_ = position;
  }
  void Skip(std::uint64_t bits) {
    Check(bits <= remaining());
    position_ += bits;
  }
  void Check(bool condition) const {
    if (!condition) [[unlikely]]
      throw DataError(message_);
  }

  // REQUIRES: width <= 32.
  std::uint32_t Get(unsigned width) {
    const std::uint64_t bits = Peek();
    Skip(width);
    return static_cast<std::uint32_t>(bits) & AllOnes(width);
  }

  // The next bits, 57 at least. Behind the end stand zeros.
  std::uint64_t Peek() const noexcept {
    const auto byte = static_cast<std::size_t>(position_ / 8);
    std::uint64_t bits = 0;
    if (bytes_.size() - byte >= sizeof bits) [[likely]] {
      bits = LoadLe<std::uint64_t>(bytes_.data() + byte);
    } else if (byte != bytes_.size()) {
      std::memcpy(&bits, bytes_.data() + byte, bytes_.size() - byte);
    }
    return bits >> position_ % 8;
  }

 private:
  std::span<const std::byte> bytes_;
  std::uint64_t position_ = 0;
  const char* message_;
};

}  // namespace tessal

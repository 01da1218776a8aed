// Where the writers of stored formats put their records together.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tessal::fst {

// Numbers of 0 to 4 bytes in memory. Higher bytes of a value are left out.
class RecordBytes {
 public:
  std::uint32_t size() const noexcept { return static_cast<std::uint32_t>(bytes_.size()); }
  std::span<const std::byte> bytes() const noexcept { return bytes_; }
  void Clear() noexcept { bytes_.clear(); }

  void U8(std::uint32_t value) { bytes_.push_back(static_cast<std::byte>(value)); }
  void BigEndian(std::uint32_t value, std::uint32_t size) {
    while (size != 0) U8(value >> (8 * --size));
  }
  void LittleEndian(std::uint32_t value, std::uint32_t size) {
    for (; size != 0; --size, value >>= 8) U8(value);
  }

 private:
  std::vector<std::byte> bytes_;
};

}  // namespace tessal::fst

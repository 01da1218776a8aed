// A piece of a stored table that is in memory, or read when it is needed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/platform/random_reader.h"
#include "tessal/tablectx/bits.h"

namespace tessal {

inline constexpr char kDamagedTable[] = "Damaged table";

// Throws a DataError unless `condition` holds, for what a stored table promises.
void CheckTable(bool condition);

// Everything outside the piece is a DataError.
class StoredPart {
 public:
  StoredPart() = default;
  // `size` bytes of the section from `position` on. Unless they are read on demand they are copied,
  // if they don't lie in memory anyway.
  StoredPart(const Ref<RandomReader>& section, std::uint64_t position, std::uint64_t size,
             bool isOnDemand);
  // The whole section, on demand.
  explicit StoredPart(const Ref<RandomReader>& section)
      : StoredPart(section, 0, section->Size(), true) {}
  StoredPart(StoredPart&&) = default;
  StoredPart& operator=(StoredPart&&) = default;

  std::uint64_t size() const noexcept { return size_; }

  // Good until something else is read.
  std::span<const std::byte> Read(std::uint64_t position, std::uint64_t size) {
    CheckTable(position <= size_ && size <= size_ - position);
    if (size == 0) return {};
    return memory_ != nullptr ? std::span(memory_ + position, static_cast<std::size_t>(size))
                              : ReadFromSection(position, size);
  }
  std::uint32_t ReadWord(std::uint64_t position) {
    return LoadLe<std::uint32_t>(Read(position, sizeof(std::uint32_t)).data());
  }
  // A reader that stands in front of `size` bits. Good until something else is read.
  BitReader ReadBits(std::uint64_t position, std::uint64_t size);

 private:
  std::span<const std::byte> ReadFromSection(std::uint64_t position, std::uint64_t size);

  Ref<RandomReader> section_;
  std::uint64_t position_ = 0;
  std::uint64_t size_ = 0;
  const std::byte* memory_ = nullptr;  // null: on demand
  std::vector<std::byte> buffer_;      // the copy, or what was read last
};

}  // namespace tessal

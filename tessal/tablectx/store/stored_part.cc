/*
 * Gives bounds-checked access to one stretch of a section, either through a pointer into memory or
 * by reading into a single buffer that later reads reuse. The constructor settles which way is
 * taken.
 */
#include "tessal/tablectx/store/stored_part.h"

#include "tessal/platform/error.h"

namespace tessal {

void CheckTable(bool condition) {
  if (!condition) [[unlikely]]
    throw DataError(kDamagedTable);
}

StoredPart::StoredPart(const Ref<RandomReader>& section, std::uint64_t position, std::uint64_t size,
                       bool isOnDemand)
    : section_(section), position_(position), size_(size) {
  // The second test subtracts only after the first has held, so neither side can wrap as position
  // + size could.
  CheckTable(position <= section->Size() && size <= section->Size() - position);
  if (const auto all = section->InMemory(); !all.empty()) {
    memory_ = all.data() + position;
  } else if (!isOnDemand) {
    // memory_ then points into buffer_, whose storage goes along when the part is moved.
    memory_ = ReadFromSection(0, size).data();
  }
}

BitReader StoredPart::ReadBits(std::uint64_t position, std::uint64_t size) {
  if (memory_ != nullptr) {
    BitReader reader({memory_, static_cast<std::size_t>(size_)}, kDamagedTable);
    reader.Seek(position);
    return reader;
  }
  // For 6 bits from bit 13 on, bytes 1 and 2 are read, as (13 + 6 + 7) / 8 is 3, and the reader
  // starts at bit 5.
  const std::uint64_t first = position / 8;
  BitReader reader(Read(first, (position + size + 7) / 8 - first), kDamagedTable);
  reader.Seek(position % 8);
  return reader;
}

std::span<const std::byte> StoredPart::ReadFromSection(std::uint64_t position, std::uint64_t size) {
  buffer_.resize(static_cast<std::size_t>(size));
  section_->ReadAt(position_ + position, buffer_);
  return buffer_;
}

}  // namespace tessal

/*
 * Gives access to stored FSTs that lie in memory or behind a RandomReader. StoredFST checks and
 * takes apart the header, then hands out sections after testing their bounds. RecordReader goes
 * through records by a window that moves along the section, and FSTStored makes an FST of it all
 * with the kind, version and properties of the header.
 */
#include "tessal/fst/stored_reader.h"

#include <algorithm>
#include <cstring>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// Over a vector or a Buffer.
template <class Bytes>
class BufferReader final : public RandomReader {
 public:
  explicit BufferReader(Bytes buffer) noexcept : buffer_(std::move(buffer)) {}

  std::uint64_t Size() const noexcept override { return buffer_.size(); }
  void ReadAt(std::uint64_t position, std::span<std::byte> to) override {
    ByteReader reader(InMemory(), kWrongFSTBuffer);
    reader.Seek(position);
    std::ranges::copy(reader.Bytes(to.size()), to.begin());
  }
  std::span<const std::byte> InMemory() const noexcept override {
    return {buffer_.data(), buffer_.size()};
  }

 private:
  Bytes buffer_;
};

}  // namespace

void ThrowWrongFSTBuffer() { throw DataError(kWrongFSTBuffer); }

void StoredArcCount::Count(StateId id, std::uint64_t nbrArcs) {
  // Tested before the subtraction below, so left_ can't wrap.
  CheckFSTBuffer(nbrArcs <= left_);
  if (id / 64 >= counted_.size()) counted_.resize(std::size_t{id} / 64 + 1);
  // One bit for each id: 130 is bit 2 of word 2, for which the vector grows to three words.
  counted_[id / 64] |= std::uint64_t{1} << id % 64;
  left_ -= nbrArcs;
}

Ref<RandomReader> MakeBufferReader(std::vector<std::byte> buffer) {
  return NewRef<BufferReader<std::vector<std::byte>>>(std::move(buffer));
}
Ref<RandomReader> MakeBufferReader(Buffer buffer) {
  return NewRef<BufferReader<Buffer>>(std::move(buffer));
}

StoredFST::StoredFST(Ref<RandomReader> reader)
    : reader_(std::move(reader)), size_(reader_->Size()) {
  const auto memory = reader_->InMemory();
  // Where memory_ stays null, the bytes have to be fetched through the reader.
  if (!memory.empty()) memory_ = reinterpret_cast<const std::uint8_t*>(memory.data());
  CheckFSTBuffer(size_ >= kFSTHeaderSize);
  std::array<std::byte, kFSTHeaderSize> bytes;
  reader_->ReadAt(0, bytes);
  CheckFSTBuffer(std::memcmp(bytes.data(), "TFST", 4) == 0);
  header_.kindId = LoadLe<std::uint32_t>(&bytes[4]);
  header_.kindVersion = LoadLe<std::uint32_t>(&bytes[8]);
  header_.properties.bits = LoadLe<std::uint32_t>(&bytes[12]);
  header_.properties.mask = LoadLe<std::uint32_t>(&bytes[16]);
  header_.mode = LoadLe<std::uint32_t>(&bytes[20]);
}

StoredSection StoredFST::Load(std::uint64_t position, std::uint64_t length) const {
  // The sum of both could wrap, the difference can't once the position is tested. Of 100 bytes, 20
  // from position 90 are refused as 20 > 10.
  CheckFSTBuffer(position <= size_ && length <= size_ - position);
  const auto size = static_cast<std::size_t>(length);
  if (memory_ != nullptr) return StoredSection(AsBytes(memory_ + position, size));
  std::vector<std::byte> copy(size);
  reader_->ReadAt(position, copy);
  return StoredSection(std::move(copy));
}

void RecordReader::Refill(std::size_t size) {
  FillWindow();
  // Still too few means that the section ends within the record.
  CheckFSTBuffer(static_cast<std::size_t>(last_ - next_) >= size);
}

void RecordReader::FillWindow() {
  // The unread bytes move to the front and new ones follow: after 10 left over, at most kWindow -
  // 10, or fewer if the section ends before.
  const auto rest = static_cast<std::size_t>(last_ - next_);
  std::memmove(window_.data(), next_, rest);
  // Nothing when the FST is in memory: then all up to the end was at hand before.
  const auto more =
      static_cast<std::size_t>(std::min<std::uint64_t>(kWindow - rest, sectionEnd_ - behind_));
  if (more != 0) {
    stored_.ReadAt(behind_, std::as_writable_bytes(std::span(window_).subspan(rest, more)));
  }
  // Whatever looks beyond the end of the section finds zeros, not bytes of an earlier filling.
  std::fill(window_.begin() + rest + more, window_.end(), std::uint8_t{0});
  next_ = window_.data();
  last_ = next_ + rest + more;
  behind_ += more;
}

void RecordReader::SkipFar(std::uint64_t count) {
  CheckFSTBuffer(count <= sectionEnd_ - position());
  // Sets where the next filling starts. Nothing is read for the bytes skipped, and the window is
  // left empty so that the next read has to fill it.
  behind_ = position() + count;
  next_ = last_ = window_.data();
}

FSTStored::FSTStored(StoredFST stored, Ref<FSTStatePool> pool)
    : FST(stored.header().kindId, std::move(pool)), stored_(std::move(stored)) {
  SetKindVersion(stored_.header().kindVersion);
  properties().Inherit(stored_.header().properties, kStoredProperties);
}

std::vector<std::byte> FSTStored::FillBuffer() {
  std::vector<std::byte> buffer(static_cast<std::size_t>(stored_.size()));
  stored_.ReadAt(0, buffer);
  return buffer;
}

FSTMemoryInfo FSTStored::GetMemoryInfo() {
  // The stored bytes count only when they are held in memory.
  return {sizeof *this + stateMap_.size() * sizeof(StateId) +
              (stored_.memory() != nullptr ? stored_.size() : 0),
          0};
}

}  // namespace tessal::fst

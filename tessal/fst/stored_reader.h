// Reading stored FSTs, from memory or piece by piece from elsewhere, with the same decoders.
//
// Stored FSTs are used in place: a state is decoded when it is fetched. A format's reader loads its
// tables once with StoredFST::Load and checks them there; then it decodes records with a
// RecordReader, which looks after the bounds and, when the FST isn't in memory, fetches a few bytes
// at a time. Every fault in the data is the DataError "Wrong FST Buffer".
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "tessal/fst/fst.h"
#include "tessal/fst/stored.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/random_reader.h"

namespace tessal::fst {

inline constexpr char kWrongFSTBuffer[] = "Wrong FST Buffer";
[[noreturn]] void ThrowWrongFSTBuffer();
inline void CheckFSTBuffer(bool condition) {
  if (!condition) [[unlikely]]
    ThrowWrongFSTBuffer();
}

// No state of a stored FST may have more arcs than the buffer announces, nor more than this. See
// also StoredArcCount.
inline constexpr std::uint32_t kMaxStoredArcs = 1u << 24;

// Notices records that lie inside each other, or that all say much more than their bytes can: a few
// bytes would stand for billions of arcs, and a walk through the FST would never end.
class StoredArcCount {
 public:
  // `limit`: no sound FST of this size has more arcs.
  explicit StoredArcCount(std::uint64_t limit) noexcept : left_(limit) {}

  // For every state that is read, before its arcs take memory. Counts each state once; throws when
  // they have too many arcs together.
  void Add(StateId id, std::uint64_t nbrArcs) {
    // Single arcs can't be more than there are ids.
    if (nbrArcs > 1 && !IsCounted(id)) Count(id, nbrArcs);
  }
  std::size_t OwnBytes() const noexcept { return counted_.capacity() * sizeof(std::uint64_t); }

 private:
  bool IsCounted(StateId id) const noexcept {
    return id / 64 < counted_.size() && (counted_[id / 64] >> id % 64 & 1) != 0;
  }
  void Count(StateId id, std::uint64_t nbrArcs);

  std::uint64_t left_;
  std::vector<std::uint64_t> counted_;  // a bit for each id
};

// Lends the buffer to whoever holds the reader.
Ref<RandomReader> MakeBufferReader(std::vector<std::byte> buffer);
Ref<RandomReader> MakeBufferReader(Buffer buffer);

// A table of a stored FST that is always at hand: in place when the FST is in memory, else in
// memory of its own.
class StoredSection {
 public:
  StoredSection() = default;
  // `bytes` must live as long as the section.
  explicit StoredSection(std::span<const std::byte> bytes) noexcept : bytes_(bytes) {}
  explicit StoredSection(std::vector<std::byte> copy) noexcept
      : copy_(std::move(copy)), bytes_(copy_) {}
  // Moving a vector leaves its bytes where they are.
  StoredSection(StoredSection&&) = default;
  StoredSection& operator=(StoredSection&&) = default;

  std::span<const std::byte> bytes() const noexcept { return bytes_; }
  std::size_t size() const noexcept { return bytes_.size(); }
  const std::uint8_t* data() const noexcept {
    return reinterpret_cast<const std::uint8_t*>(bytes_.data());
  }
  // Bytes that are here and nowhere else.
  std::size_t OwnBytes() const noexcept { return copy_.size(); }

 private:
  std::vector<std::byte> copy_;
  std::span<const std::byte> bytes_;
};

// The bytes of one stored FST and its header. All positions count from the start of the header.
class StoredFST {
 public:
  // Reads the header.
  explicit StoredFST(Ref<RandomReader> reader);

  const FSTHeader& header() const noexcept { return header_; }
  std::uint64_t size() const noexcept { return size_; }

  // Null when the FST isn't in memory.
  const std::uint8_t* memory() const noexcept { return memory_; }

  // Throws when the section isn't inside the buffer.
  StoredSection Load(std::uint64_t position, std::uint64_t length) const;

  // Copies bytes into memory of the caller's.
  void ReadAt(std::uint64_t position, std::span<std::byte> to) const {
    reader_->ReadAt(position, to);
  }

 private:
  Ref<RandomReader> reader_;
  std::uint64_t size_;
  const std::uint8_t* memory_ = nullptr;
  FSTHeader header_;
};

// Reads the fields of one piece of a record without checks: see RecordReader::LookAhead. Fields of
// changing sizes cost no branch that the processor would have to foresee.
class FieldReader {
 public:
  explicit FieldReader(const std::uint8_t* next) noexcept : next_(next) {}
  const std::uint8_t* next() const noexcept { return next_; }

  std::uint8_t U8() noexcept { return *next_++; }
  // The next four bytes, without going on.
  std::uint32_t PeekBigEndian() const noexcept {
    return __builtin_bswap32(LoadLe<std::uint32_t>(next_));
  }
  void Skip(std::size_t size) noexcept { next_ += size; }
  // An unsigned number of `size` bytes. REQUIRES: size is at most 4.
  std::uint32_t BigEndian(std::size_t size) noexcept {
    const std::uint64_t word = PeekBigEndian();
    Skip(size);
    return static_cast<std::uint32_t>(word >> (32 - 8 * size));
  }
  std::uint32_t LittleEndian(std::size_t size) noexcept {
    const std::uint64_t word = LoadLe<std::uint32_t>(next_);
    Skip(size);
    return static_cast<std::uint32_t>(word & ((std::uint64_t{1} << (8 * size)) - 1));
  }

 private:
  const std::uint8_t* next_;
};

// Reads one record from front to back. A byte costs a comparison and an increment.
class RecordReader {
 public:
  // Starts at `position` and never goes beyond `end`, the end of the section.
  RecordReader(const StoredFST& stored, std::uint64_t position, std::uint64_t end)
      : stored_(stored), sectionEnd_(end) {
    CheckFSTBuffer(position <= end && end <= stored.size());
    if (stored.memory() != nullptr) {
      next_ = stored.memory() + position;
      last_ = stored.memory() + end;
      behind_ = end;
    } else {
      next_ = last_ = window_.data();
      behind_ = position;
    }
  }
  // It may point into itself.
  RecordReader(const RecordReader&) = delete;
  RecordReader& operator=(const RecordReader&) = delete;

  // Where the next byte stands.
  std::uint64_t position() const noexcept {
    return behind_ - static_cast<std::uint64_t>(last_ - next_);
  }

  std::uint8_t U8() {
    Need(1);
    return *next_++;
  }
  // An unsigned number of `size` bytes. REQUIRES: size is at most 4.
  std::uint32_t BigEndian(std::size_t size) {
    Need(size);
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < size; ++i) value = value << 8 | *next_++;
    return value;
  }
  std::uint32_t LittleEndian(std::size_t size) {
    Need(size);
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < size; ++i) value |= std::uint32_t{*next_++} << (8 * i);
    return value;
  }

  // For records that are read in pieces of up to kMaxPiece bytes, which need no checks:
  //
  //   FieldReader fields = reader.LookAhead();
  //   ... one piece, then for every further one:
  //   reader.LookAhead(fields);
  //   ...
  //   reader.Accept(fields);
  //
  // Behind the end of the section stand zeros; the next call fails when they were read.
  static constexpr std::size_t kMaxPiece = 20;
  FieldReader LookAhead() {
    FieldReader fields(next_);
    LookAhead(fields);
    return fields;
  }
  void LookAhead(FieldReader& fields) {
    // Reading a field touches four bytes, however short it is.
    if (last_ - fields.next() >= static_cast<std::ptrdiff_t>(kMaxPiece + 3)) [[likely]]
      return;
    Accept(fields);
    FillWindow();
    fields = FieldReader(next_);
  }
  void Accept(const FieldReader& fields) {
    CheckFSTBuffer(fields.next() <= last_);
    next_ = fields.next();
  }
  std::uint64_t PositionOf(const FieldReader& fields) const noexcept {
    return behind_ - static_cast<std::uint64_t>(last_ - fields.next());
  }

  void Skip(std::uint64_t count) {
    if (count <= static_cast<std::uint64_t>(last_ - next_)) {
      next_ += count;
    } else {
      SkipFar(count);
    }
  }

 private:
  static constexpr std::size_t kWindow = 32;

  // Makes sure that `size` bytes are at next_.
  void Need(std::size_t size) {
    if (static_cast<std::size_t>(last_ - next_) < size) [[unlikely]]
      Refill(size);
  }
  void Refill(std::size_t size);
  void FillWindow();
  void SkipFar(std::uint64_t count);

  const StoredFST& stored_;
  std::uint64_t sectionEnd_;
  const std::uint8_t* next_;
  const std::uint8_t* last_;  // behind the bytes at hand
  std::uint64_t behind_;      // the position of *last_
  // Used when the FST isn't in memory, and to look ahead at the end of the section.
  std::array<std::uint8_t, kWindow> window_;
};

// The base of the readers of all stored formats.
class FSTStored : public FST {
 public:
  // By the map of the writer; kNoState for all states when the FST was read from a buffer.
  StateId GetMappedStateId(StateId source) override {
    return source < stateMap_.size() ? stateMap_[source] : kNoState;
  }
  // For whoever has just encoded an FST: the stored id of each of its states, by their old ids.
  void SetStateMap(std::vector<StateId> stateMap) noexcept { stateMap_ = std::move(stateMap); }

  // A copy of the buffer, wherever it is.
  std::vector<std::byte> FillBuffer() override;
  // Buffer and state map. Subclasses add their sections.
  FSTMemoryInfo GetMemoryInfo() override;

 protected:
  // Takes kind, version and properties from the header.
  FSTStored(StoredFST stored, Ref<FSTStatePool> pool);

  const StoredFST& stored() const noexcept { return stored_; }

 private:
  StoredFST stored_;
  std::vector<StateId> stateMap_;
};

// Makes the reader that the buffer's kind asks for. `pool` may be empty.
Ref<FST> FSTCreateFromRandomReader(Ref<RandomReader> reader, Ref<FSTStatePool> pool);
Ref<FST> FSTCreateFromBuffer(std::vector<std::byte> buffer, Ref<FSTStatePool> pool);

}  // namespace tessal::fst

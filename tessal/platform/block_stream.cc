/*
 * Writes and reads a container of sections: a 16-byte header, sections that start at multiples of
 * 16, a directory of 24-byte entries and a 16-byte trailer. The writer only appends and keeps the
 * entries in memory until Close, so its output needs no seeking. BlockStreamReader goes the other
 * way: it checks header, trailer and directory when constructed, then gets sections on demand
 * through a RandomReader. Lookups take an id and an occurrence number and go through Find. A
 * stream within a section is read by the same class through a PartReader.
 */
#include "tessal/platform/block_stream.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

constexpr std::uint32_t kMagic = 0x31425354;  // "TSB1"
constexpr std::size_t kAlignment = 16;
constexpr std::size_t kHeaderSize = 16;
constexpr std::size_t kEntrySize = 24;
constexpr std::size_t kTrailerSize = 16;
constexpr const char* kDamagedStream = "Not a block stream";

// Subtracts rather than adds, because position + count could wrap around. With size 16 and
// position 10, up to 6 bytes pass; reading 0 bytes at the very end passes too.
void CheckRange(std::uint64_t position, std::uint64_t count, std::uint64_t size) {
  if (position > size || count > size - position) throw DataError("Read beyond the end");
}

DataError MissingSection(std::string_view name) {
  return DataError("Buffer is missing section " + std::string(name) +
                   " or section occurs more than once");
}

// Only refers to the bytes, so the caller must keep them as long as the reader or any part of it
// is in use.
class MemoryReader final : public RandomReader {
 public:
  explicit MemoryReader(std::span<const std::byte> bytes) : bytes_(bytes) {}
  std::uint64_t Size() const noexcept override { return bytes_.size(); }
  void ReadAt(std::uint64_t position, std::span<std::byte> to) override {
    CheckRange(position, to.size(), bytes_.size());
    // An empty span may have a null pointer, which memcpy must not get even for 0 bytes.
    if (!to.empty()) std::memcpy(to.data(), bytes_.data() + position, to.size());
  }
  std::span<const std::byte> InMemory() const noexcept override { return bytes_; }

 private:
  std::span<const std::byte> bytes_;
};

// Owns a file of the host from the moment that it is constructed.
class CallbackReader final : public RandomReader {
 public:
  CallbackReader(const StreamCallbacks& callbacks, void* user)
      : callbacks_(callbacks), user_(user) {}
  ~CallbackReader() override {
    if (callbacks_.close != nullptr) callbacks_.close(user_);
  }

  std::uint64_t Size() const noexcept override { return size_; }

  // The callbacks can't tell a position, so the size comes from the end of the stream itself.
  void FindSize() {
    // Must run before ReadAt, since size_ is 0 until then and any read of some bytes would be out
    // of range. The 2 means from the end, as for fseek. position_ stays unknown, so the first
    // ReadAt seeks.
    std::byte trailer[kTrailerSize];
    if (callbacks_.seek(user_, -static_cast<std::int64_t>(kTrailerSize), 2) != 0 ||
        callbacks_.read(trailer, 1, kTrailerSize, user_) != kTrailerSize) {
      Fail();
    }
    if (LoadLe<std::uint32_t>(trailer + 12) != kMagic) throw DataError(kDamagedStream);
    size_ = LoadLe<std::uint64_t>(trailer);
  }

  void ReadAt(std::uint64_t position, std::span<std::byte> to) override {
    CheckRange(position, to.size(), size_);
    if (to.empty()) return;
    // Reads that follow each other need no seek: after 16 bytes at 0, one at 16 goes on directly.
    // The position is marked unknown before the read, so that after a failure the next read seeks
    // again.
    const bool isThere = std::exchange(position_, kUnknown) == position ||
                         callbacks_.seek(user_, static_cast<std::int64_t>(position), 0) == 0;
    if (!isThere || callbacks_.read(to.data(), 1, to.size(), user_) != to.size()) Fail();
    position_ = position + to.size();
  }

 private:
  static constexpr std::uint64_t kUnknown = ~std::uint64_t{0};

  // The host's file can't be read, or it is shorter than it says.
  [[noreturn]] void Fail() const {
    // Asks the host first: an error of its own is a CallbackError, while a stream that merely ends
    // too early counts as damaged data.
    if (callbacks_.error(user_) != 0) throw CallbackError("read");
    throw DataError(kDamagedStream);
  }

  StreamCallbacks callbacks_;
  void* user_;
  std::uint64_t size_ = 0;
  std::uint64_t position_ = kUnknown;
};

// A part of another reader, which it keeps alive.
class PartReader final : public RandomReader {
 public:
  PartReader(Ref<RandomReader> whole, std::uint64_t offset, std::uint64_t size)
      : whole_(std::move(whole)), offset_(offset), size_(size) {}
  std::uint64_t Size() const noexcept override { return size_; }
  void ReadAt(std::uint64_t position, std::span<std::byte> to) override {
    CheckRange(position, to.size(), size_);
    whole_->ReadAt(offset_ + position, to);
  }
  std::span<const std::byte> InMemory() const noexcept override {
    // An empty span means that the bytes aren't in memory, and is passed on as it is.
    const auto all = whole_->InMemory();
    return all.empty() ? all : all.subspan(offset_, size_);
  }

 private:
  Ref<RandomReader> whole_;
  std::uint64_t offset_;
  std::uint64_t size_;
};

}  // namespace

Ref<RandomReader> OpenCallbackReader(const StreamCallbacks& callbacks, void* user,
                                     MemoryResource* resource) {
  Ref<CallbackReader> reader;
  // Whatever fails, the host's file is closed once. Until the reader exists that is done here,
  // afterwards by its destructor. FindSize therefore stays outside the try block; inside, its
  // failure would close the file twice.
  try {
    reader = MakeRef<CallbackReader>(resource, callbacks, user);
  } catch (...) {
    if (callbacks.close != nullptr) callbacks.close(user);
    throw;
  }
  reader->FindSize();
  return reader;
}

Ref<RandomReader> OpenMemoryReader(std::span<const std::byte> bytes, MemoryResource* resource) {
  return MakeRef<MemoryReader>(resource, bytes);
}

BlockStreamReader::BlockStreamReader(Ref<RandomReader> source, MemoryResource* resource)
    : source_(std::move(source)), resource_(resource), entries_(resource), byId_(resource) {
  const std::uint64_t size = source_->Size();
  // Also keeps the subtractions below from wrapping around.
  if (size < kHeaderSize + kTrailerSize) throw DataError(kDamagedStream);
  std::byte header[kHeaderSize];
  source_->ReadAt(0, header);
  std::byte trailer[kTrailerSize];
  source_->ReadAt(size - kTrailerSize, trailer);
  // The count is limited by the room between header and trailer before anything is allocated for
  // it: a stream of 128 bytes can have at most (128 - 32) / 24 = 4 entries.
  const std::uint64_t count = LoadLe<std::uint32_t>(trailer + 8);
  if (LoadLe<std::uint32_t>(header) != kMagic || LoadLe<std::uint32_t>(trailer + 12) != kMagic ||
      LoadLe<std::uint64_t>(trailer) != size ||
      count > (size - kHeaderSize - kTrailerSize) / kEntrySize) {
    throw DataError(kDamagedStream);
  }
  type_ = LoadLe<StreamType>(header + 4);
  version_ = LoadLe<StreamVersion>(header + 8);

  // The directory ends where the trailer starts: with 128 bytes and 2 entries it is at 128 - 16 -
  // 48 = 64.
  const std::uint64_t directory = size - kTrailerSize - count * kEntrySize;
  Buffer bytes(resource_, static_cast<std::size_t>(count * kEntrySize));
  source_->ReadAt(directory, bytes.bytes());
  ByteReader in(bytes.bytes(), kDamagedStream);
  entries_.resize(static_cast<std::size_t>(count));
  std::uint64_t end = kHeaderSize;  // of the sections so far
  for (Entry& entry : entries_) {
    entry.id = in.U32();
    entry.version = in.U32();
    entry.offset = in.U64();
    entry.size = in.U64();
    // Sections must come in the order of the directory, without overlap, and end before it; gaps
    // from padding are fine. The offset is compared with the directory first, so that the
    // difference can't wrap around.
    in.Check(entry.offset >= end && entry.offset <= directory &&
             entry.size <= directory - entry.offset);
    end = entry.offset + entry.size;
  }
  byId_.resize(entries_.size());
  std::iota(byId_.begin(), byId_.end(), 0u);
  // The position is the second key, so sections with the same id stay in stream order. That makes
  // the index given to Find the number of the occurrence.
  std::ranges::sort(byId_, {}, [this](std::uint32_t i) { return std::pair(entries_[i].id, i); });
}

// The binary search by id relies on byId_ being sorted by id first. An id that doesn't occur gives
// an empty span.
std::span<const std::uint32_t> BlockStreamReader::PositionsOf(SectionId id) const noexcept {
  const auto idAt = [this](std::uint32_t i) { return entries_[i].id; };
  return std::ranges::equal_range(byId_, id, {}, idAt);
}

void BlockStreamReader::CheckType(StreamType type, StreamVersion accepted,
                                  const char* message) const {
  if (type_ != type) throw DataError(message);
  if (!IsVersionAccepted(version_, accepted)) throw VersionError(accepted, version_);
}

const BlockStreamReader::Entry* BlockStreamReader::Find(SectionId id,
                                                        std::uint32_t index) const noexcept {
  const std::span<const std::uint32_t> positions = PositionsOf(id);
  return index < positions.size() ? &entries_[positions[index]] : nullptr;
}

// The constructor has checked the size against the stream, so a damaged entry can't ask for more
// memory than the stream is long.
Buffer BlockStreamReader::Read(const Entry& entry) const {
  Buffer bytes(resource_, static_cast<std::size_t>(entry.size));
  source_->ReadAt(entry.offset, bytes.bytes());
  return bytes;
}

std::optional<StreamVersion> BlockStreamReader::GetSectionVersion(
    SectionId id, std::uint32_t index) const noexcept {
  const Entry* entry = Find(id, index);
  if (entry == nullptr) return std::nullopt;
  return entry->version;
}

// A missing section gives nullopt, but one with an unaccepted version throws, so callers can tell
// optional data from data they can't read.
std::optional<Buffer> BlockStreamReader::FetchSection(SectionId id, std::uint32_t index,
                                                      StreamVersion accepted) const {
  const Entry* entry = Find(id, index);
  if (entry == nullptr) return std::nullopt;
  if (!IsVersionAccepted(entry->version, accepted)) throw VersionError(accepted, entry->version);
  return Read(*entry);
}

void BlockStreamReader::RequireOne(SectionId id, std::string_view name) const {
  if (NbrSections(id) != 1) throw MissingSection(name);
}

Buffer BlockStreamReader::FetchOnly(SectionId id, StreamVersion accepted,
                                    std::string_view name) const {
  RequireOne(id, name);
  // RequireOne has ruled out none and several, so the optional holds a value here.
  return std::move(*FetchSection(id, 0, accepted));
}

Buffer BlockStreamReader::FetchFilled(SectionId id, StreamVersion accepted,
                                      std::string_view name) const {
  Buffer section = FetchOnly(id, accepted, name);
  if (section.empty()) throw MissingSection(name);
  return section;
}

// With the stream in memory, the section gets a view of its bytes and nothing is read through the
// source. The version isn't checked here but handed on with the section.
Section BlockStreamReader::Open(const Entry& entry) const {
  const auto all = source_->InMemory();
  if (all.empty()) return Section(Read(entry), entry.version);
  return Section(
      all.subspan(static_cast<std::size_t>(entry.offset), static_cast<std::size_t>(entry.size)),
      entry.version);
}

std::optional<Section> BlockStreamReader::OpenSection(SectionId id, std::uint32_t index) const {
  const Entry* entry = Find(id, index);
  if (entry == nullptr) return std::nullopt;
  return Open(*entry);
}

// Reads nothing yet. The part shares ownership of source_, so it can be used after this reader is
// gone.
Ref<RandomReader> BlockStreamReader::OpenRandomReader(SectionId id, std::uint32_t index,
                                                      StreamVersion accepted) const {
  const Entry* entry = Find(id, index);
  if (entry == nullptr) return nullptr;
  if (!IsVersionAccepted(entry->version, accepted)) throw VersionError(accepted, entry->version);
  return MakeRef<PartReader>(resource_, source_, entry->offset, entry->size);
}

std::optional<BlockStreamReader> BlockStreamReader::OpenSubStream(SectionId id,
                                                                  std::uint32_t index) const {
  const Entry* entry = Find(id, index);
  if (entry == nullptr) return std::nullopt;
  // The inner stream counts its offsets from its own header, and its trailer must give exactly the
  // size of this section; the part reader makes both fit.
  return BlockStreamReader(MakeRef<PartReader>(resource_, source_, entry->offset, entry->size),
                           resource_);
}

// There may be several dependencies of one type; a single one with the same identity is enough.
// The loop ends at the first index without a section.
void BlockStreamReader::CheckDependency(StreamType type, std::string_view identity) const {
  for (std::uint32_t i = 0; const auto section = OpenSection(kDependencySection, i); i++) {
    ByteReader in(section->bytes(), kDamagedStream);
    if (in.U32() != type) continue;
    const auto stored = in.Bytes(in.remaining());
    if (std::ranges::equal(stored, AsBytes(identity.data(), identity.size()))) return;
  }
  throw InconsistentError("The stream depends on another object");
}

// Returns the first dependency of the type, even if others follow.
std::optional<std::pmr::string> BlockStreamReader::FetchDependency(StreamType type) const {
  for (std::uint32_t i = 0; const auto section = OpenSection(kDependencySection, i); i++) {
    ByteReader in(section->bytes(), kDamagedStream);
    if (in.U32() != type) continue;
    const auto stored = in.Bytes(in.remaining());
    return std::pmr::string(reinterpret_cast<const char*>(stored.data()), stored.size(), resource_);
  }
  return std::nullopt;
}

BlockStreamWriter::BlockStreamWriter(OutputStream& out, MemoryResource* resource)
    : out_(out), entries_(resource) {}

// position_ counts what has been written, and section offsets come from it, so all output must
// pass through here.
void BlockStreamWriter::Put(std::span<const std::byte> bytes) {
  out_.Write(bytes);
  position_ += bytes.size();
}

void BlockStreamWriter::Align() {
  constexpr std::byte kZeros[kAlignment] = {};
  // At position 37 this writes 16 - 5 = 11 zeros, up to 48. The outer remainder turns 16 into 0
  // where the position is aligned already.
  Put(std::span(kZeros).first((kAlignment - position_ % kAlignment) % kAlignment));
}

// Has to come before any section, since the header must be at offset 0. Its last 4 bytes stay 0.
void BlockStreamWriter::SetStreamType(StreamType type, StreamVersion version) {
  if (typeSet_) throw InternalError(0x7d100001, "The stream has begun already");
  std::byte header[kHeaderSize] = {};
  StoreLe<std::uint32_t>(header, kMagic);
  StoreLe<StreamType>(header + 4, type);
  StoreLe<StreamVersion>(header + 8, version);
  Put(header);
  typeSet_ = true;
}

// Each dependency gets its own section: the type, then the identity. The identity needs no length,
// because it ends with the section.
void BlockStreamWriter::WriteDependencies(std::span<const Dependency> dependencies) {
  for (const Dependency& dependency : dependencies) {
    BeginSection(kDependencySection, 0x10000);
    Write(AsBytes(&dependency.type, sizeof dependency.type));
    Write(AsBytes(dependency.identity.data(), dependency.identity.size()));
    EndSection();
  }
}

void BlockStreamWriter::BeginSection(SectionId id, StreamVersion version) {
  if (!typeSet_ || inSection_) throw InternalError(0x7d100002, "No section can begin here");
  // Pads before the offset is recorded, so that the padding belongs to no section.
  Align();
  entries_.push_back({id, version, position_, 0});
  inSection_ = true;
}

void BlockStreamWriter::Write(std::span<const std::byte> bytes) {
  if (!inSection_) throw InternalError(0x7d100003, "No section is open");
  Put(bytes);
  // The size grows with each piece, so it needn't be known when the section begins.
  entries_.back().size += bytes.size();
}

void BlockStreamWriter::EndSection() {
  if (!inSection_) throw InternalError(0x7d100004, "No section is open");
  inSection_ = false;
}

// This is an ordinary section, so EndSection is still needed after the inner stream has been
// closed.
OutputStream& BlockStreamWriter::BeginSubStream(SectionId id, StreamVersion version) {
  BeginSection(id, version);
  return sectionOutput_;
}

// Without this there is no directory or trailer, and the reader rejects the stream. For sections
// of 10 and 20 bytes, the offsets are 16 and 32, the data end at 52, the directory runs from 64 to
// 112 and the trailer to 128.
void BlockStreamWriter::Close() {
  if (!typeSet_ || inSection_) throw InternalError(0x7d100005, "The stream can't end here");
  Align();
  for (const Entry& entry : entries_) {
    std::byte stored[kEntrySize];
    StoreLe<std::uint32_t>(stored, entry.id);
    StoreLe<std::uint32_t>(stored + 4, entry.version);
    StoreLe<std::uint64_t>(stored + 8, entry.offset);
    StoreLe<std::uint64_t>(stored + 16, entry.size);
    Put(stored);
  }
  std::byte trailer[kTrailerSize];
  // The size includes the trailer itself, as the reader compares it with that of the whole stream.
  StoreLe<std::uint64_t>(trailer, position_ + kTrailerSize);
  StoreLe<std::uint32_t>(trailer + 8, static_cast<std::uint32_t>(entries_.size()));
  StoreLe<std::uint32_t>(trailer + 12, kMagic);
  Put(trailer);
  typeSet_ = false;
}

}  // namespace tessal

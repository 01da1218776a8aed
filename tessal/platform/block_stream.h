// Stored objects: streams made of sections.
//
// A block stream has a type and a version. Its sections are identified by an id and an index among
// the sections of the same id, and each carries a version of its own. A section's size is exact: it
// is stored without padding. A section may hold a whole stream. Dependencies name what else must be
// there for the stream to make sense; each is a section too.
//
// REQUIRES, of a host's functions that read or write streams: they don't change the object that is
// being loaded or stored.
//
// The stored form, little-endian:
//
//     stream    = magic:u32 type:u32 version:u32 0:u32  section*  directory
//     section   = bytes, from the next multiple of 16 on (counted from the start of the stream)
//     directory = entry* streamSize:u64 count:u32 magic:u32, from the next multiple of 16 on
//     entry     = id:u32 version:u32 offset:u64 size:u64
//
// Sections stand in the order of their entries and never overlap, so that a stream holds no more
// than its size. A writer needs no seek, and a reader finds everything from the end. A stream of
// type 0x11223344 and version 0x10000 with the one section (id 7, version 0x10000, bytes "ab"):
//
//     54 53 42 31  44 33 22 11  00 00 01 00  00 00 00 00
//     61 62 00 00  00 00 00 00  00 00 00 00  00 00 00 00
//     07 00 00 00  00 00 01 00  10 00 00 00  00 00 00 00  02 00 00 00  00 00 00 00
//     48 00 00 00  00 00 00 00  01 00 00 00  54 53 42 31
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/platform/memory.h"
#include "tessal/platform/random_reader.h"
#include "tessal/platform/ref.h"

namespace tessal {

using StreamType = std::uint32_t;
using StreamVersion = std::uint32_t;
using SectionId = std::uint32_t;

// A version is accepted when its upper 16 bits equal those of `accepted` and it is not newer.
constexpr bool IsVersionAccepted(StreamVersion found, StreamVersion accepted) noexcept {
  return (found >> 16) == (accepted >> 16) && found <= accepted;
}

// The section under which dependencies are stored: u32 type, then the identity without its NUL.
inline constexpr SectionId kDependencySection = 0xffffffffu;

// A section's end may lie up to this many bytes behind its last field (exclusive).
inline constexpr std::size_t kSectionAlignmentUnit = 4;

// How the engine reads a file of the host. `user` is passed to every function.
struct StreamCallbacks {
  // As fread: the number of whole items read.
  std::size_t (*read)(void* buffer, std::size_t itemSize, std::size_t itemCount, void* user);
  // As fseek, with origin 0 (start), 1 (current position) or 2 (end): 0 on success.
  int (*seek)(void* user, std::int64_t offset, int origin);
  // Non-zero after a read error.
  int (*error)(void* user);
  // 0 on success. May be null.
  int (*close)(void* user);
};

// Opens a file of the host that holds a block stream. The callbacks are copied. The file is closed
// exactly once: when the last reference goes, or before an exception leaves this function.
Ref<RandomReader> OpenCallbackReader(const StreamCallbacks& callbacks, void* user,
                                     MemoryResource* resource);

// Reads `bytes`, which are not copied and must outlive every reader made from this one.
Ref<RandomReader> OpenMemoryReader(std::span<const std::byte> bytes, MemoryResource* resource);

// A section's bytes, either in memory of their own or in place, and its stored version.
class Section {
 public:
  Section(Buffer owned, StreamVersion version)
      : owned_(std::move(owned)), bytes_(owned_.bytes()), version_(version) {}
  Section(std::span<const std::byte> inPlace, StreamVersion version)
      : bytes_(inPlace), version_(version) {}

  std::span<const std::byte> bytes() const noexcept { return bytes_; }
  std::size_t size() const noexcept { return bytes_.size(); }
  StreamVersion version() const noexcept { return version_; }

 private:
  Buffer owned_;
  std::span<const std::byte> bytes_;
  StreamVersion version_;
};

// Reads one stream. The directory is read and checked by the constructor; sections are read when
// they are asked for.
class BlockStreamReader {
 public:
  // Throws a DataError when `source` holds no whole stream. Memory, also of everything fetched,
  // comes from `resource`.
  BlockStreamReader(Ref<RandomReader> source, MemoryResource* resource);

  StreamType Type() const noexcept { return type_; }
  StreamVersion Version() const noexcept { return version_; }
  // All sections, dependencies included.
  std::uint32_t NbrSections() const noexcept { return static_cast<std::uint32_t>(entries_.size()); }
  std::uint32_t NbrSections(SectionId id) const noexcept {
    return static_cast<std::uint32_t>(PositionsOf(id).size());
  }
  bool HasSection(SectionId id) const noexcept { return NbrSections(id) != 0; }
  // The stored version of section `index` of `id`, if there is one.
  std::optional<StreamVersion> GetSectionVersion(SectionId id, std::uint32_t index) const noexcept;

  // Throws a DataError of `message` unless the type is `type`, then a VersionError unless the
  // version is accepted.
  void CheckType(StreamType type, StreamVersion accepted, const char* message) const;

  // Section `index` of `id`, read into new memory. Nothing when there is none; a VersionError when
  // its version is not accepted.
  std::optional<Buffer> FetchSection(SectionId id, std::uint32_t index,
                                     StreamVersion accepted) const;

  // The only section of `id`. Throws a DataError that tells `name` when there is none or more.
  Buffer FetchOnly(SectionId id, StreamVersion accepted, std::string_view name) const;
  // The same, and an empty one counts as none.
  Buffer FetchFilled(SectionId id, StreamVersion accepted, std::string_view name) const;
  void RequireOne(SectionId id, std::string_view name) const;

  // Section `index` of whatever version, in place when the stream lies in memory. What it hands
  // out is good as long as both the section and the source.
  std::optional<Section> OpenSection(SectionId id, std::uint32_t index) const;

  // All sections in the order in which they were written. REQUIRES: position < NbrSections().
  SectionId GetSectionId(std::uint32_t position) const noexcept { return entries_[position].id; }
  Section OpenSectionAt(std::uint32_t position) const { return Open(entries_[position]); }

  // Reads the section piece by piece; independent of this object's life.
  Ref<RandomReader> OpenRandomReader(SectionId id, std::uint32_t index,
                                     StreamVersion accepted) const;

  // The stream inside a section. Nothing when there is no such section.
  std::optional<BlockStreamReader> OpenSubStream(SectionId id, std::uint32_t index) const;

  // Throws an InconsistentError unless the stream depends on (type, identity).
  void CheckDependency(StreamType type, std::string_view identity) const;
  // The identity that was stored with the first dependency of `type`.
  std::optional<std::pmr::string> FetchDependency(StreamType type) const;

 private:
  struct Entry {
    SectionId id;
    StreamVersion version;
    std::uint64_t offset;
    std::uint64_t size;
  };
  // Where the sections of `id` stand in entries_.
  std::span<const std::uint32_t> PositionsOf(SectionId id) const noexcept;
  const Entry* Find(SectionId id, std::uint32_t index) const noexcept;
  Buffer Read(const Entry& entry) const;
  Section Open(const Entry& entry) const;

  Ref<RandomReader> source_;
  MemoryResource* resource_;
  StreamType type_ = 0;
  StreamVersion version_ = 0;
  std::pmr::vector<Entry> entries_;
  std::pmr::vector<std::uint32_t> byId_;  // positions in entries_, by id and then ascending
};

// Where a stream is written to.
class OutputStream {
 public:
  virtual ~OutputStream() = default;
  // Throws a CallbackError when the bytes can't be taken.
  virtual void Write(std::span<const std::byte> bytes) = 0;
};

// Collects what is written.
class MemoryOutputStream final : public OutputStream {
 public:
  explicit MemoryOutputStream(MemoryResource* resource = std::pmr::get_default_resource())
      : bytes_(resource) {}
  void Write(std::span<const std::byte> bytes) override {
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
  }
  std::span<const std::byte> bytes() const noexcept { return bytes_; }

 private:
  std::pmr::vector<std::byte> bytes_;
};

struct Dependency {
  StreamType type;
  std::string_view identity;
};

// Writes one stream, section by section. An object that archives itself into a stream which may
// already have begun calls SetStreamType only when IsTypeSet() answers no.
//
// REQUIRES: `out` outlives the writer; between BeginSection and EndSection, and between
// BeginSubStream and its end, only that section is written to. Breaking this is an InternalError.
class BlockStreamWriter {
 public:
  BlockStreamWriter(OutputStream& out, MemoryResource* resource);
  BlockStreamWriter(OutputStream& out, MemoryResource* resource, StreamType type,
                    StreamVersion version)
      : BlockStreamWriter(out, resource) {
    SetStreamType(type, version);
  }
  BlockStreamWriter(const BlockStreamWriter&) = delete;
  BlockStreamWriter& operator=(const BlockStreamWriter&) = delete;

  bool IsTypeSet() const noexcept { return typeSet_; }
  void SetStreamType(StreamType type, StreamVersion version);

  void WriteDependencies(std::span<const Dependency> dependencies);

  void BeginSection(SectionId id, StreamVersion version);
  void Write(std::span<const std::byte> bytes);
  void EndSection();
  void WriteSection(SectionId id, StreamVersion version, std::span<const std::byte> bytes) {
    BeginSection(id, version);
    Write(bytes);
    EndSection();
  }

  // A stream inside a section: write it through an OutputStream that this returns, with a
  // BlockStreamWriter of its own, Close that one, then call EndSection.
  OutputStream& BeginSubStream(SectionId id, StreamVersion version);

  // Completes the stream. Without it the stream has no directory and can't be read. Sections are
  // counted here: nothing needs to be announced.
  void Close();

 private:
  class SectionOutput final : public OutputStream {
   public:
    explicit SectionOutput(BlockStreamWriter& writer) : writer_(writer) {}
    void Write(std::span<const std::byte> bytes) override { writer_.Write(bytes); }

   private:
    BlockStreamWriter& writer_;
  };
  struct Entry {
    SectionId id;
    StreamVersion version;
    std::uint64_t offset;
    std::uint64_t size;
  };
  void Put(std::span<const std::byte> bytes);
  void Align();

  OutputStream& out_;
  std::uint64_t position_ = 0;
  bool typeSet_ = false;
  bool inSection_ = false;
  std::pmr::vector<Entry> entries_;
  SectionOutput sectionOutput_{*this};
};

}  // namespace tessal

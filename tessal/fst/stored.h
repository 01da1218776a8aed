// What all stored FSTs have in common: kinds, header, sections, and how their bytes are written.
//
// A stored FST begins with a header of kFSTHeaderSize bytes, followed by the section table of its
// format. Words are little-endian unless the format says otherwise; sections are padded with bytes
// 0xAB. The writer first puts down a provisional header and table, then the sections, and at last
// goes back and writes the final ones over them. So a buffer whose writing was cut short never
// looks complete.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/fst.h"

namespace tessal::fst {

// Kind ids: which class wrote the FST, and so how it is read.
inline constexpr std::uint32_t FSTKIND_FLAT = 1;
inline constexpr std::uint32_t FSTKIND_OPERATOR = 2;  // an operator without a kind of its own
inline constexpr std::uint32_t FSTKIND_COMPILER = 9;
// As written before FSTKIND_INCREMENTALMINIMIZATION, which is read the same way.
inline constexpr std::uint32_t kKindEarlyIncrementalMinimization = 10;
inline constexpr std::uint32_t FSTKIND_COMPRESSED = 16;
inline constexpr std::uint32_t FSTKIND_CONTEXTEXPAND = 24;
inline constexpr std::uint32_t FSTKIND_PACKED3 = 25;
inline constexpr std::uint32_t FSTKIND_BUILD = 30;
inline constexpr std::uint32_t FSTKIND_FIELDSYNTAX = 32;
inline constexpr std::uint32_t FSTKIND_INCREMENTALMINIMIZATION = 33;
inline constexpr std::uint32_t FSTKIND_CACHE = 39;
inline constexpr std::uint32_t FSTKIND_COMPACT2 = 40;
inline constexpr std::uint32_t FSTKIND_SCALEWEIGHTS = 45;

// The header, all words little-endian:
//
//   0  "TFST"
//   4  kind id
//   8  kind version
//  12  property bits
//  16  property mask
//  20  mode: what the format makes of it, such as which of its layouts follows
inline constexpr std::size_t kFSTHeaderSize = 24;

struct FSTHeader {
  std::uint32_t kindId = 0;
  std::uint32_t kindVersion = kKindVersion;
  FSTProperties properties;
  std::uint32_t mode = 0;

  friend bool operator==(const FSTHeader&, const FSTHeader&) = default;
};
// The header of `fst` as it stands.
FSTHeader HeaderOf(const FST& fst, std::uint32_t mode);
void FillFSTHeader(const FSTHeader& header, std::span<std::byte, kFSTHeaderSize> to);

// The output of every writer, with the arguments and results of the standard fwrite and fseek.
struct FSTStreamCallbacks {
  // Returns the number of items written.
  std::uint64_t (*pfwrite)(const void* items, std::uint64_t size, std::uint64_t count, void* user);
  // `origin` is always 0, the start of the output. Returns 0 when it worked.
  std::uint32_t (*pfseek)(void* user, std::uint32_t offset, std::uint32_t origin);
  void* user;
};

// The base of all writers: bounded writes through the callbacks, or into memory without them.
// After a failure the output is incomplete and the builder is good for nothing but destruction.
class FSTBufferBuilder {
 public:
  // No output grows beyond this offset.
  static constexpr std::uint32_t kMaxOffset = 0x7FFFFFFF;

  // Collects the output in memory.
  FSTBufferBuilder();
  // `callbacks.user` must live as long as the builder.
  explicit FSTBufferBuilder(const FSTStreamCallbacks& callbacks) : callbacks_(callbacks) {}
  // The callbacks of an output in memory lead back to this object.
  FSTBufferBuilder(const FSTBufferBuilder&) = delete;
  FSTBufferBuilder& operator=(const FSTBufferBuilder&) = delete;
  virtual ~FSTBufferBuilder() = default;

  // Writes all of `source`. Once.
  virtual void Build(FST& source) = 0;

  // The finished output in memory; REQUIRES: no callbacks were given.
  std::vector<std::byte> ReleaseBuffer();

  // What follows is for the subclass and its helpers.

  // Where the next byte goes.
  std::uint32_t offset() const noexcept { return offset_; }

  // One item of a fixed size, such as a table.
  void WriteItem(std::span<const std::byte> item) { Write(item, item.size(), 1); }
  // A run of bytes, such as a record.
  void WriteBytes(std::span<const std::byte> bytes) { Write(bytes, 1, bytes.size()); }
  void WriteU8(std::uint8_t value);
  void WriteU32(std::uint32_t value);
  // The low `size` bytes of the value. REQUIRES: size is at most 4.
  void WriteBigEndian(std::uint32_t value, std::size_t size);
  // Bytes 0xAB up to the next multiple of 4.
  void Pad();

  void Seek(std::uint32_t offset);

  // Writes the header at the start of the output and goes on behind it.
  void WriteHeader(const FSTHeader& header);

 private:
  struct Memory {
    std::vector<std::byte> bytes;
    std::size_t position = 0;
  };
  void Write(std::span<const std::byte> bytes, std::uint64_t size, std::uint64_t count);

  Memory memory_;
  FSTStreamCallbacks callbacks_;
  std::uint32_t offset_ = 0;
};

// Sets the properties of an FST that was encoded from `source`: those that pass to stored forms,
// and kPropertyStored.
void InheritStoredProperties(FST& stored, const FST& source);

}  // namespace tessal::fst

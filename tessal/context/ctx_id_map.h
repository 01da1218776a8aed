// What the words of a stored grammar are called: their texts and the numbers by which a host knows
// them, word by word.
//
// They may come from several sections, and stay in the file until somebody asks. See ctx_id_map.cc
// for the stored forms.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "tessal/context/ctx_user_id.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/memory.h"

namespace tessal {

inline constexpr SectionId kCtxIdMapSection = 0x487a9106;
inline constexpr SectionId kCtxStringMapSection = 0x50eeb9bb;

// Bytes that lie in memory or are read when they are needed.
class LazyBytes {
 public:
  explicit LazyBytes(std::vector<std::byte> bytes) : bytes_(std::move(bytes)) {}
  explicit LazyBytes(Ref<RandomReader> reader) : reader_(std::move(reader)) {}

  bool IsOnDemand() const noexcept { return reader_ != nullptr; }
  std::uint64_t size() const noexcept { return reader_ ? reader_->Size() : bytes_.size(); }
  // Throws a DataError when they go beyond the end. Good until the next call.
  std::span<const std::byte> Read(std::uint64_t position, std::size_t size);
  void Archive(BlockStreamWriter& writer, SectionId id);

 private:
  std::vector<std::byte> bytes_;  // on demand: what was read last
  std::uint64_t position_ = 0;    // where that lies
  Ref<RandomReader> reader_;
};

class CtxIdMap {
 public:
  // Null when the stream has neither of the two sections.
  static std::unique_ptr<CtxIdMap> FromStream(const BlockStreamReader& stream, bool onDemand);

  std::uint32_t size() const noexcept { return count_; }
  bool HasUserIds() const noexcept { return hasUserIds_; }
  bool HasStrings() const noexcept { return hasStrings_; }
  // Whether it took over the stream's list of texts, or its table of ids.
  bool HasFlatList() const noexcept { return flatList_.has_value(); }
  bool HasIdTable() const noexcept { return idTable_.has_value(); }
  CtxUserId GetUserId(std::uint32_t word);
  std::optional<std::string> FetchString(std::uint32_t word);

  // Appends the words of another map. NotSupportedError when one of them is on demand, or has its
  // texts or ids in other sections than kCtxIdMapSection and the flat list.
  void Merge(CtxIdMap& other);

  // Writes all sections from which it was read.
  void Archive(BlockStreamWriter& writer);

 private:
  // One entry of the map.
  struct Entry {
    CtxUserId userId;
    std::optional<std::string> text;
  };
  // The section of entries.
  struct Entries {
    explicit Entries(LazyBytes section);
    // Good until the next call. Whoever asks for the id of a word asks for its text next, so the
    // latest entry is kept.
    const Entry& Get(std::uint32_t word);
    Entry Read(std::uint32_t word);

    LazyBytes bytes;
    std::uint32_t count = 0;
    std::uint32_t nbrOffsets = 0;
    std::uint8_t flags = 0;
    std::uint32_t latestWord = 0xFFFFFFFF;
    Entry latest;
  };
  // The section of texts.
  struct Texts {
    explicit Texts(LazyBytes section);
    std::string Get(std::uint32_t word);

    LazyBytes bytes;
    std::uint32_t count = 0;
  };

  CtxIdMap() = default;
  void Summarise();

  std::optional<Entries> entries_;
  std::optional<Texts> texts_;
  std::optional<std::vector<std::optional<std::string>>> flatList_;
  std::optional<std::vector<std::uint32_t>> idTable_;
  std::uint32_t count_ = 0;
  bool hasUserIds_ = false;
  bool hasStrings_ = false;
};

}  // namespace tessal

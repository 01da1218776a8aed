// Collects the texts of one string table while a table is compiled.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "tessal/fst/indexed_set.h"

namespace tessal {

// Texts get provisional ids as they come, 0 for the first one. Only when all are there can they be
// sorted, and their places are their ids for good: Finish() tells which provisional id became
// which.
class TableStringBuilder {
 public:
  TableStringBuilder() : texts_(HashOf{&bytes_}, IsEqual{&bytes_}) {}
  // It points into itself.
  TableStringBuilder(const TableStringBuilder&) = delete;
  TableStringBuilder& operator=(const TableStringBuilder&) = delete;

  struct Added {
    std::uint32_t id;
    bool isNew;
  };
  // REQUIRES: the text has 1 to ITableStrings::kMaxTextSize bytes and no NUL; Finish() wasn't
  // called. Throws a LimitError when all texts together are too long.
  Added AddString(std::string_view text);

  std::uint32_t GetNbrStrings() const noexcept { return texts_.size(); }
  // Good until a text is added. REQUIRES: a provisional id.
  std::string_view GetString(std::uint32_t id) const noexcept { return TextOf(texts_[id], bytes_); }

  // Sorts the texts and makes the stored table. Does nothing the second time.
  void Finish();
  // After Finish(): the final ids by provisional ones, and the stored table.
  std::span<const std::uint32_t> GetRenumbering() const noexcept { return finalIds_; }
  std::span<const std::byte> GetBuffer() const noexcept { return stored_; }

 private:
  struct Text {
    std::uint32_t begin;  // in bytes_
    std::uint32_t size;
  };
  using Bytes = std::vector<char>;
  static std::string_view TextOf(const Text& text, const Bytes& bytes) noexcept {
    return {bytes.data() + text.begin, text.size};
  }
  struct HashOf {
    const Bytes* bytes;
    std::uint64_t operator()(const Text& text) const noexcept;
  };
  struct IsEqual {
    const Bytes* bytes;
    bool operator()(const Text& a, const Text& b) const noexcept {
      return TextOf(a, *bytes) == TextOf(b, *bytes);
    }
  };

  Bytes bytes_;  // all texts, one after the other
  fst::IndexedSet<Text, HashOf, IsEqual> texts_;
  std::vector<std::uint32_t> finalIds_;
  std::vector<std::byte> stored_;
};

}  // namespace tessal

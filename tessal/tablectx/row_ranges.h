// Lists of rows in which neighbours are one range.
//
// A list is a sequence of words that name ascending rows. A word with bit 31 clear is one row; with
// bit 31 set it begins a range: its other bits are the first row, and the next word is the last
// one. The rows 3, 4, 5 and 9 are
//
//     3 | kRangeStart, 5, 9
//
// The same form is used in memory and in stored tables, for rows and for entries. Whoever owns the
// words, RowRangeView walks through them. RowRanges builds lists and owns them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tessal {

inline constexpr std::uint32_t kRangeStart = 0x80000000;
inline constexpr std::uint32_t kMaxRow = 0x7FFFFFFF;

// Both rows belong to it.
struct RowRange {
  std::uint32_t first;
  std::uint32_t last;
  friend bool operator==(const RowRange&, const RowRange&) = default;
};

// Whether `words` are a list of ascending rows below `nbrRows`. What comes from a stream is asked
// this once; everything else here relies on it.
bool AreRowRanges(std::span<const std::uint32_t> words, std::uint32_t nbrRows) noexcept;

// Walks through a list range by range:
//
//     for (const RowRange range : RowRangeView(words)) ...
//
// The words must stay where they are meanwhile.
class RowRangeView {
 public:
  class Iterator {
   public:
    explicit Iterator(const std::uint32_t* word) noexcept : word_(word) {}
    RowRange operator*() const noexcept {
      return IsRange() ? RowRange{word_[0] & kMaxRow, word_[1]} : RowRange{word_[0], word_[0]};
    }
    Iterator& operator++() noexcept {
      word_ += IsRange() ? 2 : 1;
      return *this;
    }
    friend bool operator==(const Iterator&, const Iterator&) = default;

   private:
    bool IsRange() const noexcept { return (*word_ & kRangeStart) != 0; }
    const std::uint32_t* word_;
  };

  // REQUIRES: AreRowRanges(words).
  explicit RowRangeView(std::span<const std::uint32_t> words) noexcept : words_(words) {}

  Iterator begin() const noexcept { return Iterator(words_.data()); }
  Iterator end() const noexcept { return Iterator(words_.data() + words_.size()); }

  // How many rows these are, each one counted.
  std::uint64_t NbrRows() const noexcept {
    std::uint64_t rows = 0;
    for (const RowRange range : *this) rows += std::uint64_t{range.last} - range.first + 1;
    return rows;
  }

 private:
  std::span<const std::uint32_t> words_;
};

// A list of one's own. Its memory is kept for the next list.
class RowRanges {
 public:
  bool empty() const noexcept { return words_.empty(); }
  // Good until the list changes.
  std::span<const std::uint32_t> words() const noexcept { return words_; }
  RowRangeView View() const noexcept { return RowRangeView(words_); }

  void Clear() noexcept { words_.clear(); }

  // Adds rows at the end. Those that overlap the last range or follow it directly are joined with
  // it. REQUIRES: the first one isn't below the first row of the last range.
  void Append(const RowRange& range);
  void Append(std::uint32_t row) { Append(RowRange{row, row}); }

  // Replaces the list by `count` words, which the caller writes and then checks with AreRowRanges.
  std::span<std::uint32_t> Overwrite(std::size_t count) {
    words_.resize(count);
    return words_;
  }

  // Writes every range of two rows as two rows, unless both are below `from`. The word index stores
  // its lists so: domains come first in them, and stay ranges.
  void SplitPairs(std::uint32_t from = 0) noexcept;

  friend bool operator==(const RowRanges&, const RowRanges&) = default;

 private:
  std::vector<std::uint32_t> words_;
};

// Replaces `to` by the rows that are in both lists. REQUIRES: neither lies in `to`.
void IntersectRows(RowRangeView a, RowRangeView b, RowRanges& to);

// Replaces `to` by the list `words`, in which ranges may touch or share a row. Throws a DataError
// for anything else that isn't in order. REQUIRES: `words` don't lie in `to`.
void NormaliseRows(std::span<const std::uint32_t> words, RowRanges& to);

// Adds `distance` to all rows, in place. REQUIRES: none becomes larger than kMaxRow.
inline void ShiftRows(std::span<std::uint32_t> words, std::uint32_t distance) noexcept {
  for (std::uint32_t& word : words) word += distance;
}

}  // namespace tessal

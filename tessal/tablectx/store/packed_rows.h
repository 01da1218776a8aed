// How packed rows are stored, for those who write and read them.
//
// Three things make them small. Each column has a dictionary of the value lists that occur in it,
// and a row only says which one it has. Rows that have values in the same columns share a pattern,
// and say nothing of other columns. A row that equals the one before except in one column, the one
// with most different values, only gives that.
//
// All words are little-endian, bits are counted as in bits.h, and a field whose bits are all 1 says
// that there is no value.
//
//   header      u32 rows, u32 columns, u32 D, u32 T, u32 4, u32 s
//               s: the special column, whose values are single and different in all rows; or none
//   blocks      D bytes; a block has 16 rows
//   places      T bytes: u32 for each block, where it begins, and u32 where the last one ends
//   patterns    u32 size; 16 times: u32 rows, then a bit for each column in whole words
//   links       for each column u32 text column, then for each column u32 id column; or none
//   columns     u32 20; for each column a PackedColumn
//   lists       for each column with a dictionary: u32 24; for each length a PackedList with its
//               dictionary behind it
//
// Linked columns are a column of texts, X, and one of single integers, "X_id" or "X_id64". The
// texts' lists then begin with the integer, and the integers have no codes of their own.
//
// A block, all in bits:
//
//   16 * 4          the pattern of each row; 0: like the row before, except in the column of
//                   pattern 0
//   if there is s   the largest value (in the column's width), 5 bits w, and for each row w bits:
//                   how much less its value is
//   rows            for each column of the row's pattern its code, in the column's width
//   zeros           up to a whole byte
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tessal {

inline constexpr std::uint32_t kNoColumn = 0xFFFFFFFF;
inline constexpr std::uint32_t kMaxPackedColumns = 128;
inline constexpr std::uint32_t kPackedHeaderSize = 24;
inline constexpr std::uint32_t kRowsPerBlock = 16;
inline constexpr std::uint32_t kNbrPatterns = 16;

// The columns in which rows have values. Stored are only as many words as needed.
class ColumnMask {
 public:
  static constexpr std::size_t StoredWords(std::uint32_t nbrColumns) noexcept {
    return (nbrColumns + 31) / 32;
  }
  void Add(std::uint32_t column) noexcept { words_[column / 32] |= 1u << column % 32; }
  void Add(const ColumnMask& other) noexcept {
    for (std::size_t i = 0; i < words_.size(); ++i) words_[i] |= other.words_[i];
  }
  bool Has(std::uint32_t column) const noexcept {
    return (words_[column / 32] >> column % 32 & 1) != 0;
  }
  std::span<std::uint32_t> words() noexcept { return words_; }
  std::span<const std::uint32_t> words() const noexcept { return words_; }
  friend auto operator<=>(const ColumnMask&, const ColumnMask&) = default;

 private:
  std::array<std::uint32_t, kMaxPackedColumns / 32> words_{};
};

struct PackedColumn {
  std::uint32_t codeWidth = 0;   // in bits
  std::uint32_t isDirect = 0;    // 1: codes are the values themselves
  std::uint32_t nbrLists = 0;    // different ones
  std::uint32_t owner = 0;       // the column whose codes say what is in this one
  std::uint32_t nbrLengths = 0;  // the lists have fewer elements than this
};

// The lists of one length. They are numbered from firstCode on, and stored in this order.
struct PackedList {
  std::uint32_t size = 0;        // of the dictionary, in bytes
  std::uint32_t entryWidth = 0;  // in bits, like the others
  std::uint32_t idWidth = 0;
  std::uint32_t valueWidth = 0;
  std::uint32_t firstCode = 0;
  std::uint32_t endCode = 0;
};

// What a row of one pattern looks like.
struct PatternLayout {
  struct Field {
    std::uint32_t column;
    std::uint32_t width;
  };
  std::vector<Field> fields;  // in the order in which they stand
  std::uint32_t size = 0;     // in bits
};
PatternLayout MakePatternLayout(const ColumnMask& mask, std::span<const PackedColumn> columns,
                                std::uint32_t specialColumn);

}  // namespace tessal

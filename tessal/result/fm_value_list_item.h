// What the rows of a table have in one column, as one value.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace tessal {

using FMText = std::optional<std::string>;  // nothing: the table doesn't have the text

inline constexpr std::uint64_t kNoId64 = 0xFFFFFFFFFFFFFFFF;

// Nothing at all; one value; one list; or several different lists.
using FMValue = std::variant<std::monostate,                                          //
                             std::uint32_t, std::uint64_t, FMText,                    //
                             std::vector<std::uint32_t>, std::vector<std::uint64_t>,  //
                             std::vector<FMText>,                                     //
                             std::vector<std::vector<std::uint32_t>>,                 //
                             std::vector<std::vector<FMText>>>;

// From what stands in cells to texts and 64-bit ids. Nothing: there is none.
struct FMLookups {
  std::function<std::optional<std::string>(std::uint32_t id)> findText;
  std::function<std::optional<std::uint64_t>(std::uint32_t id)> findId64;
};

// Attributes of columns. Without Number and Id64 the cells hold ids of texts.
inline constexpr std::uint32_t kFMNumber = 0x04;
inline constexpr std::uint32_t kFMList = 0x08;  // a cell may hold several values
// The rows need not agree: all their different values are the value.
inline constexpr std::uint32_t kFMCollects = 0x10;
inline constexpr std::uint32_t kFMId64 = 0x20;  // ids of 64-bit ids; with Number, too: numbers

// Collects the cells of one column, row by row.
class FMValueListItem {
 public:
  explicit FMValueListItem(std::uint32_t attributes) : attributes_(attributes) {}

  // REQUIRES: one value at most, without kFMList.
  void AddRow(std::span<const std::uint32_t> cell);
  // Forgets the value of all rows if this row has another one. Whether there still is one.
  bool CompareRow(std::span<const std::uint32_t> cell);

  // Of what isn't found, a text is nothing, a single id is kNoId64, and an id in a list is left
  // out. NotSupportedError for several lists of 64-bit ids.
  FMValue MakeValue(const FMLookups& lookups) const;

 private:
  using Cell = std::vector<std::uint32_t>;

  bool Has(std::uint32_t attribute) const noexcept { return (attributes_ & attribute) != 0; }
  FMValue MakeSingle(std::uint32_t value, const FMLookups& lookups) const;
  FMValue MakeList(const Cell& values, const FMLookups& lookups) const;
  FMValue MakeLists(const FMLookups& lookups) const;

  std::uint32_t attributes_;
  bool hasRows_ = false;
  // Different ones, none of them empty, in the order in which they came. Without kFMCollects one
  // at most: that of all rows.
  std::vector<Cell> cells_;
  std::set<Cell> known_;  // of kFMCollects: those in cells_
};

}  // namespace tessal

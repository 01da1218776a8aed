/*
 * Turns a column into one code per row and the dictionaries that these codes refer to. Rows are
 * grouped by the length of their value lists, the different lists of each length are numbered in
 * sorted order, and each dictionary is then written with widths that fit its largest id and value.
 * A column of single values goes without a dictionary if that takes fewer bits, and its codes are
 * then the values themselves. A row with neither a value nor a linked integer keeps kNoCode.
 */
#include "tessal/tablectx/store/column_packer.h"

#include <algorithm>
#include <bit>
#include <optional>
#include <span>

#include "tessal/tablectx/bits.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNoValue = 0xFFFFFFFF;
// Larger values don't fit into the differences of the special column.
constexpr std::uint32_t kMaxSpecialValue = 0x7FFFFFFF;

std::uint32_t BitLength(std::uint64_t value) noexcept {
  return static_cast<std::uint32_t>(std::bit_width(value));
}

// The value lists of one length.
class ListsOfLength {
 public:
  explicit ListsOfLength(std::size_t length) noexcept : length_(length) {}

  std::size_t NbrRows() const noexcept { return rows_.size(); }
  std::size_t NbrDifferent() const noexcept { return different_.size(); }

  // The caller writes the list.
  std::span<std::uint32_t> Add(std::uint32_t row) {
    // List i belongs to rows_[i], so both grow together. The span returned holds only until the
    // next Add(), which may move words_.
    rows_.push_back(row);
    words_.resize(words_.size() + length_);
    return std::span(words_).last(length_);
  }

  // Numbers the different lists from `firstCode` on, in their order, and tells each row its number.
  void Number(std::uint32_t firstCode, std::span<std::uint32_t> codes);

  // The different lists, one after the other.
  template <class Use>
  void ForEachDifferent(Use use) const {
    for (const std::uint32_t index : different_) use(ListAt(index));
  }
  // Meant for lists of one word, as only the first is copied. Rows that aren't in rows_ keep the
  // code they have.
  void CopyValuesTo(std::span<std::uint32_t> codes) const {
    for (std::size_t i = 0; i < rows_.size(); ++i) codes[rows_[i]] = ListAt(i)[0];
  }

 private:
  std::span<const std::uint32_t> ListAt(std::size_t index) const noexcept {
    return std::span(words_).subspan(index * length_, length_);
  }

  std::size_t length_;
  std::vector<std::uint32_t> words_;
  std::vector<std::uint32_t> rows_;
  // Stays empty until Number() has run, which must come after the last Add().
  std::vector<std::uint32_t> different_;  // the first of each kind
};

void ListsOfLength::Number(std::uint32_t firstCode, std::span<std::uint32_t> codes) {
  // Lists are ordered by their last word, then by the one before it. The last one is at hand, since
  // it decides most comparisons.
  struct Entry {
    std::uint32_t last;
    std::uint32_t index;
  };
  // For example, {3, 1}, {1, 2} and {2, 1} are sorted as {2, 1}, {3, 1}, {1, 2}, so with firstCode
  // 10 they get the codes 11, 12 and 10.
  std::vector<Entry> order(rows_.size());
  for (std::uint32_t i = 0; i < order.size(); ++i) order[i] = {ListAt(i).back(), i};
  const auto compare = [this](const Entry& a, const Entry& b) {
    if (a.last != b.last || length_ == 1) return a.last <=> b.last;
    const std::span listA = ListAt(a.index);
    const std::span listB = ListAt(b.index);
    return std::lexicographical_compare_three_way(listA.rbegin(), listA.rend(), listB.rbegin(),
                                                  listB.rend());
  };
  std::ranges::sort(order, [&](const Entry& a, const Entry& b) { return compare(a, b) < 0; });

  const Entry* previous = nullptr;
  for (const Entry& entry : order) {
    // Equal lists are neighbours now, so a look at the previous one tells whether a list is new.
    // If it isn't, it shares that one's code.
    if (previous == nullptr || compare(*previous, entry) != 0) different_.push_back(entry.index);
    previous = &entry;
    codes[rows_[entry.index]] = firstCode + static_cast<std::uint32_t>(different_.size()) - 1;
  }
}

// By length - 1. The integer of a linked column comes first. If only it has a value, then a text
// stands behind it that is none.
std::vector<ListsOfLength> CollectLists(const ColumnRowStore& rows, std::uint32_t column,
                                        std::uint32_t idColumn) {
  std::vector<ListsOfLength> lists;
  CellCursor cells(rows, column);
  std::optional<CellCursor> ids;
  if (idColumn != kNoColumn) ids.emplace(rows, idColumn);
  const auto extend = [&](std::size_t length) {
    while (lists.size() < length) lists.emplace_back(lists.size() + 1);
  };
  for (std::uint32_t row = 0; row < rows.GetNbrRows(); ++row) {
    const std::span values = cells.Next();
    // The ids must move on even for rows that are skipped below, or later ids would go to the
    // wrong rows.
    const auto id = ids ? ids->Next() : std::span<const std::uint32_t>();
    if (values.empty() && id.empty()) continue;
    // In a linked column, the id 7 without values becomes {7, kNoValue}, and the values {4, 5}
    // without an id become {kNoValue, 4, 5}.
    const std::size_t length = std::max<std::size_t>(values.size(), 1) + (ids ? 1 : 0);
    extend(length);
    const std::span list = lists[length - 1].Add(row);
    std::ranges::fill(list, kNoValue);
    std::ranges::copy(id, list.begin());
    std::ranges::copy(values, list.begin() + (ids ? 1 : 0));
  }
  // Without an integer in front, stored dictionaries have one length more than there is.
  extend(ids ? 1 : lists.size() + 1);
  return lists;
}

PackedCells::Dictionary MakeDictionary(const ListsOfLength& lists, std::uint32_t firstCode,
                                       std::size_t length, bool hasId) {
  const std::size_t nbrOwn = length - (hasId ? 1 : 0);
  // One more than the largest, so that no value is all ones; 0: there is none.
  std::uint64_t idEnd = 0;
  std::uint64_t valueEnd = 0;
  const auto raise = [](std::uint64_t& end, std::uint32_t value) {
    if (value != kNoValue) end = std::max(end, std::uint64_t{value} + 1);
  };
  lists.ForEachDifferent([&](std::span<const std::uint32_t> list) {
    if (hasId) raise(idEnd, list[0]);
    for (const std::uint32_t value : list.last(nbrOwn)) raise(valueEnd, value);
  });

  PackedCells::Dictionary dictionary;
  PackedList& packed = dictionary.list;
  const auto nbrLists = static_cast<std::uint32_t>(lists.NbrDifferent());
  packed.firstCode = firstCode;
  packed.endCode = firstCode + nbrLists;
  // A largest id of 6 gives the end 7 and 3 bits, in which all ones is 7 and so stays free. A
  // largest id of 7 gives 8 and 4 bits.
  packed.idWidth = BitLength(idEnd);
  // Lists whose values are all missing still need one bit for each, since a missing value is
  // written as all ones.
  packed.valueWidth = nbrLists == 0 ? 0 : std::max(BitLength(valueEnd), 1u);
  packed.entryWidth = packed.idWidth + packed.valueWidth * static_cast<std::uint32_t>(nbrOwn);

  BitWriter entries;
  lists.ForEachDifferent([&](std::span<const std::uint32_t> list) {
    if (hasId) entries.Put(list[0] & AllOnes(packed.idWidth), packed.idWidth);
    for (const std::uint32_t value : list.last(nbrOwn)) {
      entries.Put(value & AllOnes(packed.valueWidth), packed.valueWidth);
    }
  });
  while (entries.position() % 32 != 0) entries.Put(1, 1);
  // The ones put in above fill up the last 32 bits, so the size is a multiple of 4 bytes.
  packed.size = StoredOffset(entries.bytes().size());
  dictionary.entries.assign(entries.bytes().begin(), entries.bytes().end());
  return dictionary;
}

}  // namespace

PackedCells PackCells(const ColumnRowStore& rows, std::uint32_t column, std::uint32_t idColumn) {
  PackedCells cells;
  cells.codes.assign(rows.GetNbrRows(), PackedCells::kNoCode);
  cells.packed.owner = column;

  std::vector<ListsOfLength> lists = CollectLists(rows, column, idColumn);
  const bool hasId = idColumn != kNoColumn;
  cells.packed.nbrLengths = static_cast<std::uint32_t>(lists.size()) + 1;
  std::vector<std::uint32_t> firstCodes;
  for (ListsOfLength& ofLength : lists) {
    firstCodes.push_back(cells.packed.nbrLists);
    // Codes run on from one length to the next, so a code alone tells which dictionary it belongs
    // to.
    ofLength.Number(cells.packed.nbrLists, cells.codes);
    cells.packed.nbrLists += static_cast<std::uint32_t>(ofLength.NbrDifferent());
  }

  // CollectLists() adds an empty length behind the longest, so two lengths without ids mean that
  // no row has more than one value. At least one row has one, which max() below needs.
  const bool isSingle = lists.size() == 2 && !hasId;
  if (isSingle) {
    const std::span values = rows.GetValues(column);
    const std::uint32_t largest = std::ranges::max(values);
    const std::uint64_t valueWidth = BitLength(largest);
    const std::uint64_t nbrLists = cells.packed.nbrLists;
    // Weighs the bits of plain values against those of a dictionary and its codes. For 100 values
    // of up to 10 bits, 90 different ones make 1000 < 900 + 700, so the values are stored
    // directly; with 10 different ones, 1000 < 100 + 400 fails.
    if (valueWidth * values.size() < valueWidth * nbrLists + BitLength(nbrLists) * values.size()) {
      cells.packed.isDirect = 1;
      cells.packed.codeWidth = BitLength(std::uint64_t{largest} + 1);
      // As many different values as rows means that each row has a value and no two rows share
      // one.
      cells.isSpecial = nbrLists == rows.GetNbrRows() && largest <= kMaxSpecialValue;
      lists[0].CopyValuesTo(cells.codes);
      return cells;
    }
  }
  // This leaves the code of all ones free: 3 lists take 2 bits, 4 lists take 3.
  cells.packed.codeWidth = BitLength(cells.packed.nbrLists);
  for (std::size_t i = 0; i < lists.size(); ++i) {
    cells.dictionaries.push_back(MakeDictionary(lists[i], firstCodes[i], i + 1, hasId));
  }
  return cells;
}

}  // namespace tessal

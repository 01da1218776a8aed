// Random tables for tests, as plain vectors. They answer every question by looking at each row.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "tessal/tablectx/columns.h"
#include "tessal/testing/random_fst.h"

namespace tessal {

struct PlainTable {
  struct Column {
    std::string name;
    std::uint32_t attributes;
  };
  // Every value is a text: integers are decimal, 64-bit ones hexadecimal without leading zeros.
  using Cell = std::vector<std::string>;
  using Row = std::vector<Cell>;

  std::vector<Column> columns;
  std::vector<Row> rows;

  std::set<std::uint32_t> RowsWith(std::size_t column, const std::string& value) const {
    std::set<std::uint32_t> found;
    for (std::uint32_t row = 0; row < rows.size(); ++row) {
      for (const std::string& text : rows[row][column]) {
        if (text == value) found.insert(row);
      }
    }
    return found;
  }
  std::set<std::string> ValuesOf(std::size_t column) const {
    std::set<std::string> values;
    for (const Row& row : rows) values.insert(row[column].begin(), row[column].end());
    return values;
  }
};

struct PlainTableOptions {
  std::uint32_t nbrRows = 100;
  std::uint32_t nbrDomains = 3;  // 0: no column "domain"
  std::uint32_t nbrWords = 30;   // that streets are made of
  // Texts with any bytes but NUL, instead of UTF-8.
  bool hasAnyBytes = false;
};

// An address book: words of streets are said, and everything else is there once for each kind of
// column.
inline std::vector<PlainTable::Column> PlainColumns(bool hasDomains) {
  constexpr std::uint32_t kActivatable = ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE;
  constexpr std::uint32_t kInteger = ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER;
  constexpr std::uint32_t kArray = ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY;
  constexpr std::uint32_t kSpeakable = ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE;
  constexpr std::uint32_t kUnique = ZR_FUZZYMATCHCTXCPL_COLUMN_UNIQUE;
  std::vector<PlainTable::Column> columns = {
      {"domain", kActivatable},
      {"street", kSpeakable | kArray},
      {"nickname", kSpeakable | kActivatable},
      {"town", kActivatable},
      {"town_id", kInteger | kActivatable},
      {"labels", kActivatable | kArray},
      {"open", kInteger | kActivatable},
      {"rank", kInteger | kActivatable | kUnique},
      {"key", ZR_FUZZYMATCHCTXCPL_COLUMN_INT64 | kActivatable | kUnique}};
  if (!hasDomains) columns.erase(columns.begin());
  return columns;
}

// The text of word `number`.
inline std::string PlainText(std::uint32_t number, bool hasAnyBytes) {
  if (!hasAnyBytes) return (number % 3 == 0 ? "wörd" : "word") + std::to_string(number);
  std::string text;
  for (fst::TestRandom bytes(number); text.empty() || bytes.Percent(70);) {
    text.push_back(static_cast<char>(bytes.Between(1, 255)));
  }
  return text;
}

// As 64-bit integers are stored.
inline std::string Hexadecimal(std::uint64_t value) {
  std::string digits;
  do {
    digits.insert(digits.begin(), "0123456789abcdef"[value % 16]);
  } while ((value /= 16) != 0);
  return digits;
}

// Some words are much more frequent than others; many cells are empty; towns come in runs of rows,
// and their integers stand beside them.
inline PlainTable MakePlainTable(fst::TestRandom& random, const PlainTableOptions& options = {}) {
  const auto textOf = [&](std::uint32_t number) { return PlainText(number, options.hasAnyBytes); };
  const auto drawWord = [&] {
    const std::uint32_t end = random() % options.nbrWords + 1;
    return textOf(random() % end);
  };
  const auto unless = [&](std::uint32_t percent, const std::string& text) {
    return random.Percent(percent) ? PlainTable::Cell{} : PlainTable::Cell{text};
  };

  PlainTable table;
  table.columns = PlainColumns(options.nbrDomains != 0);
  std::uint32_t town = 0;
  for (std::uint32_t row = 0; row < options.nbrRows; ++row) {
    if (random.Percent(20)) town = random() % 20;
    PlainTable::Cell street;
    for (std::uint32_t i = 1 + random() % 3; i != 0; --i) street.push_back(drawWord());
    PlainTable::Cell labels;
    for (std::uint32_t i = random() % 4; i != 0; --i) labels.push_back(textOf(random() % 9));

    PlainTable::Row cells;
    if (options.nbrDomains != 0) {
      cells.push_back({textOf(1000 + row * options.nbrDomains / options.nbrRows)});
    }
    cells.push_back(street);
    cells.push_back(unless(80, drawWord()));
    cells.push_back(unless(10, textOf(100 + town)));
    cells.push_back(unless(20, std::to_string(town * 7)));
    cells.push_back(labels);
    cells.push_back(unless(30, std::to_string(random() % 2)));
    cells.push_back({std::to_string(row * 3 + random() % 3)});
    cells.push_back(unless(5, Hexadecimal(std::uint64_t{random()} << 32 | row)));
    table.rows.push_back(std::move(cells));
  }
  return table;
}

}  // namespace tessal

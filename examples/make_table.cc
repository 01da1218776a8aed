// Compiles a table of rows that can be named by what stands in them.
//
//     make_table TABLE MODEL WORDS ROWS
//
// ROWS is a text with a row a line, and commas between the values. The first line names the
// columns, each with what it is:
//
//     name, town: choose, floor: choose integer, number: say
//     Ada Young, New York, 2, five five one zero
//
//     say       its words are heard; WORDS says how (recordings.h)
//     choose    rows can be selected by its values. In a column that is said, too, each word is a
//               value of its own: to select "New York", add a second column of it that isn't said
//     integer   it has integers up to 32 bits
//     int64     the same up to 64 bits
//     unique    no two rows have the same value
//
// The rows of a column "domain" with the same value stand together, and are ranked together.
#include <charconv>
#include <cstdio>
#include <exception>
#include <sstream>
#include <stdexcept>

#include "examples/recordings.h"
#include "tessal/tablectx/compiler/fuzzy_match_ctx_cpl.h"

namespace {

struct Column {
  std::string name;
  std::uint32_t attributes = 0;
};

std::vector<std::string> Split(const std::string& line) {
  std::vector<std::string> fields;
  std::istringstream in(line);
  for (std::string field; std::getline(in, field, ',');) {
    const std::size_t begin = field.find_first_not_of(" \t");
    const std::size_t end = field.find_last_not_of(" \t");
    fields.push_back(begin == field.npos ? "" : field.substr(begin, end + 1 - begin));
  }
  return fields;
}

Column ReadColumn(const std::string& field) {
  const std::size_t colon = field.find(':');
  Column column{field.substr(0, colon)};
  const std::string kinds = colon == field.npos ? "" : field.substr(colon + 1);
  for (const std::string& kind : SplitIntoWords(kinds)) {
    const std::pair<const char*, std::uint32_t> known[] = {
        {"say",
         tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE | tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY},
        {"choose", tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE},
        {"integer", tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER},
        {"int64", tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_INT64},
        {"unique", tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_UNIQUE}};
    std::uint32_t attribute = 0;
    for (const auto& [name, bits] : known) {
      if (kind == name) attribute = bits;
    }
    if (attribute == 0) throw std::runtime_error("no kind of column: " + kind);
    column.attributes |= attribute;
  }
  return column;
}

template <class Number>
Number ReadNumber(const std::string& text) {
  Number number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) {
    throw std::runtime_error("no number: " + text);
  }
  return number;
}

// Each word is a value of its own.
void Say(tessal::FuzzyMatchCtxCpl& compiler, std::uint32_t column, const std::string& value,
         const Pronunciations& pronunciations) {
  const std::vector<std::string> words = SplitIntoWords(value);
  std::vector<std::vector<tessal::TranscriptionItem>> ways(words.size());
  std::vector<tessal::SpeakableData> said;
  for (std::size_t i = 0; i < words.size(); ++i) {
    const auto known = pronunciations.find(words[i]);
    if (known == pronunciations.end()) throw std::runtime_error("unknown word: " + words[i]);
    for (const std::string& way : known->second) {
      ways[i].push_back({tessal::TranscriptionType::Text, way, {}});
    }
    said.push_back({words[i], ways[i]});
  }
  compiler.SetColumnSpeakableData(column, said);
}

void SetCell(tessal::FuzzyMatchCtxCpl& compiler, const Column& column, std::uint32_t index,
             const std::string& value, const Pronunciations& pronunciations) {
  if ((column.attributes & tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE) != 0) {
    Say(compiler, index, value, pronunciations);
  } else if ((column.attributes & tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER) != 0) {
    const auto number = ReadNumber<std::uint32_t>(value);
    compiler.SetColumnInt(index, std::span(&number, 1));
  } else if ((column.attributes & tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_INT64) != 0) {
    const auto number = ReadNumber<std::uint64_t>(value);
    compiler.SetColumnInt64(index, std::span(&number, 1));
  } else {
    const std::string_view text = value;
    compiler.SetColumnStrings(index, std::span(&text, 1));
  }
}

void AddRow(tessal::FuzzyMatchCtxCpl& compiler, const std::vector<Column>& columns,
            const std::vector<std::string>& values, const Pronunciations& pronunciations) {
  if (values.size() > columns.size()) throw std::runtime_error("too many values");
  for (std::uint32_t i = 0; i < values.size(); ++i) {
    if (!values[i].empty()) SetCell(compiler, columns[i], i, values[i], pronunciations);
  }
  compiler.AddRow();
}

void Make(const std::string& tablePath, const std::string& modelPath, const std::string& wordsPath,
          const std::string& rowsPath) {
  const tessal::Ref<tessal::AcMod> model = LoadModel(modelPath);
  const Pronunciations pronunciations = ReadPronunciations(wordsPath);
  const std::vector<std::string> rows = ReadLines(rowsPath);
  if (rows.empty()) throw std::runtime_error("no columns in " + rowsPath);

  tessal::MemoryOutputStream out;
  tessal::FuzzyMatchCtxCpl compiler(model, &out);
  std::string place;  // of the row that is being read
  compiler.SetMessageCallback([&place](const std::string& text) {
    std::fprintf(stderr, "make_table: %s%s\n", place.c_str(), text.c_str());
  });
  compiler.SetStartRuleName("table");
  compiler.CreateTable(tessal::FuzzyMatchTable::Main);
  std::vector<Column> columns;
  for (const std::string& field : Split(rows[0])) {
    const Column& column = columns.emplace_back(ReadColumn(field));
    compiler.AddColumn(column.name, column.attributes);
  }
  compiler.AddRow();
  for (std::size_t i = 1; i < rows.size(); ++i) {
    const std::vector<std::string> values = Split(rows[i]);
    if (values.empty()) continue;
    place = rowsPath + ", line " + std::to_string(i + 1) + ": ";
    try {
      AddRow(compiler, columns, values, pronunciations);
    } catch (const std::exception& error) {
      throw std::runtime_error(place + error.what());
    }
  }
  place.clear();
  compiler.EndTable();
  compiler.Compile();
  if (out.bytes().empty()) throw std::runtime_error("no table was made");
  WriteFile(tablePath, {out.bytes().begin(), out.bytes().end()});
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 5) {
    std::fprintf(stderr, "usage: make_table TABLE MODEL WORDS ROWS\n");
    return 1;
  }
  try {
    Make(argv[1], argv[2], argv[3], argv[4]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "make_table: %s\n", error.what());
    return 1;
  }
  return 0;
}

// Shows the rows of a table, or those that an expression selects.
//
//     show_table TABLE [EXPRESSION]
//
// An expression names columns and values: 'town="New York" and floor=2'.
#include <algorithm>
#include <cstdio>
#include <exception>
#include <stdexcept>

#include "examples/engine.h"
#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/tablectx/int64_text.h"
#include "tessal/tablectx/row_selection.h"
#include "tessal/tablectx/table.h"

namespace {

using Lines = std::vector<std::vector<std::string>>;

tessal::RowRanges Select(tessal::Table& table, const char* expression) {
  tessal::RowRanges rows;
  if (expression == nullptr) {
    rows.Append(tessal::RowRange{0, table.main().GetNbrEntries() - 1});
    return rows;
  }
  const char* const answers[] = {nullptr, "no such row", "not an expression", "no such column",
                                 "no such value"};
  const tessal::ActivationStatus status = tessal::SelectRows(
      expression, table.main(), table.strings(), table.strings().GetNbrParts() > 1, rows);
  const char* const answer = answers[static_cast<std::size_t>(status)];
  if (answer != nullptr) throw std::runtime_error(std::string(answer) + ": " + expression);
  return rows;
}

// As expressions take it.
std::string TextOf(tessal::Table& table, std::uint32_t attributes, std::uint32_t value) {
  if (!tessal::HoldsTexts(attributes)) return std::to_string(value);
  std::string text;
  table.strings().FetchString(value, text);
  if ((attributes & tessal::ZR_FUZZYMATCHCTXCPL_COLUMN_INT64) != 0) {
    if (const auto number = tessal::TextToInt64(text)) return std::to_string(*number);
  }
  return text;
}

std::vector<std::string> ReadRow(tessal::Table& table, std::uint32_t row) {
  tessal::TableRow cells;
  if (!table.main().FetchEntry(row, cells)) throw std::runtime_error("a row is missing");
  std::vector<std::string> line;
  for (std::uint32_t column = 0; column < cells.NbrColumns(); ++column) {
    std::string& cell = line.emplace_back();
    for (const std::uint32_t value : cells[column]) {
      cell += (cell.empty() ? "" : " ") +
              TextOf(table, table.main().GetColumnAttributes(column), value);
    }
  }
  return line;
}

void Print(const Lines& lines) {
  std::vector<std::size_t> widths;
  for (const auto& line : lines) {
    widths.resize(line.size());
    for (std::size_t i = 0; i < line.size(); ++i) widths[i] = std::max(widths[i], line[i].size());
  }
  for (const auto& line : lines) {
    std::string text;
    for (std::size_t i = 0; i < line.size(); ++i) {
      text += line[i] + std::string(widths[i] + 2 - line[i].size(), ' ');
    }
    std::printf("%s\n", text.substr(0, text.find_last_not_of(' ') + 1).c_str());
  }
}

void Show(const std::string& path, const char* expression) {
  const tessal::BlockStreamReader stream(Engine::Open(path), std::pmr::new_delete_resource());
  if (stream.Type() != tessal::BINBLOCKTABLECONTEXT_TYPE) {
    throw std::runtime_error(path + " is no table");
  }
  tessal::Table table(stream, false, tessal::IndexLoading::LeastMemory);
  const tessal::RowRanges rows = Select(table, expression);
  Lines lines;
  for (const tessal::RowRange range : rows.View()) {
    for (std::uint32_t row = range.first; row <= range.last; ++row) {
      lines.push_back(ReadRow(table, row));
    }
  }
  Print(lines);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2 && argc != 3) {
    std::fprintf(stderr, "usage: show_table TABLE [EXPRESSION]\n");
    return 1;
  }
  try {
    Show(argv[1], argc == 3 ? argv[2] : nullptr);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "show_table: %s\n", error.what());
    return 1;
  }
  return 0;
}

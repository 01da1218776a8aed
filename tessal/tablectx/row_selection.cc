/*
 * Turns an expression into the rows that fit it. The whole text is first cut into clauses, so a
 * malformed clause is reported before any column is looked up. Each clause then goes from column
 * name to attributes, from value text to the 32-bit value stored in the column, and from there
 * through the column's row finder to a list of rows. These lists are intersected one by one, and
 * the first status other than Done ends the work.
 */
#include "tessal/tablectx/row_selection.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <limits>
#include <string>
#include <vector>

#include "tessal/tablectx/int64_text.h"

namespace tessal {
namespace {

constexpr std::size_t kMaxExpression = 255;

// Both are views into the expression, whose text must outlive the clauses.
struct Clause {
  std::string_view column;
  std::string_view value;
};

// Takes clauses from the front of an expression.
class ExpressionReader {
 public:
  explicit ExpressionReader(std::string_view text) : rest_(text) {}

  // Skipping the spaces first lets an expression end in spaces. It also brings ReadConnector,
  // which skips none itself, to the start of the next word.
  bool AtEnd() {
    SkipSpaces();
    return rest_.empty();
  }
  // These are false when something else stands there.
  bool ReadClause(Clause& to) {
    SkipSpaces();
    // Without a space or "=" this takes all that is left, and the check for "=" then fails.
    to.column = ReadUntil(rest_.find_first_of(" ="));
    SkipSpaces();
    if (!rest_.starts_with('=')) return false;
    rest_.remove_prefix(1);
    SkipSpaces();
    if (!rest_.starts_with('"')) {
      // An unquoted value may be empty, as in "open=", and a numeric column reads that as 0.
      to.value = ReadUntil(rest_.find(' '));
      return true;
    }
    rest_.remove_prefix(1);
    // There is no escape, so a quoted value can hold spaces but no double quote.
    const std::size_t end = rest_.find('"');
    if (end == rest_.npos) return false;
    to.value = ReadUntil(end);
    rest_.remove_prefix(1);
    return true;
  }
  bool ReadConnector() {
    if (rest_.size() <= 3 || !(rest_.starts_with("and") || rest_.starts_with("AND"))) return false;
    rest_.remove_prefix(3);
    return true;
  }

 private:
  // If only spaces are left the search gives npos, and removing more than the size would be
  // undefined, hence the minimum.
  void SkipSpaces() { rest_.remove_prefix(std::min(rest_.find_first_not_of(' '), rest_.size())); }
  // `end` may be npos; substr cuts it to what is there, so the size of `text` is removed and not
  // `end`.
  std::string_view ReadUntil(std::size_t end) {
    const std::string_view text = rest_.substr(0, end);
    rest_.remove_prefix(text.size());
    return text;
  }

  std::string_view rest_;
};

bool ParseExpression(std::string_view expression, std::vector<Clause>& clauses) {
  if (expression.size() > kMaxExpression) return false;
  ExpressionReader reader(expression);
  // The body runs before the end is tested, so an empty expression fails for want of a clause.
  do {
    if (!clauses.empty() && !reader.ReadConnector()) return false;
    if (!reader.ReadClause(clauses.emplace_back())) return false;
  } while (!reader.AtEnd());
  return true;
}

// The digits of a number and their base.
struct Number {
  explicit Number(std::string_view text) : digits(text) {
    // At least one character must follow the prefix. A bare "0x" stays decimal and fails at the
    // "x".
    if (text.size() >= 3 && text[0] == '0' && (text[1] == 'x' || text[1] == 'X')) {
      digits.remove_prefix(2);
      base = 16;
    }
  }
  // Nothing there is 0. `value` stays when the answer isn't Done.
  ActivationStatus Parse(std::uint64_t& value) const {
    if (digits.empty()) return value = 0, ActivationStatus::Done;
    const char* const end = digits.data() + digits.size();
    const auto [behind, error] = std::from_chars(digits.data(), end, value, base);
    // This comes before the check for size: from_chars passes over all digits of a number that is
    // too large, so 99999999999999999999 gives NoRow, but with a letter behind it a SyntaxError.
    if (behind != end || error == std::errc::invalid_argument) return ActivationStatus::SyntaxError;
    return error == std::errc() ? ActivationStatus::Done : ActivationStatus::NoRow;
  }

  std::string_view digits;
  int base = 10;
};

ActivationStatus ParseInteger(std::string_view text, std::uint32_t& to) {
  Number number(text);
  const bool isNegative = number.digits.starts_with('-');
  if (isNegative || number.digits.starts_with('+')) {
    number.digits.remove_prefix(1);
    // A lone sign is an error, though an empty value counts as 0.
    if (number.digits.empty()) return ActivationStatus::SyntaxError;
  }
  std::uint64_t value = 0;
  const ActivationStatus status = number.Parse(value);
  if (status != ActivationStatus::Done) return status;
  // Hosts may have stored negative numbers. What is too large stands in no row.
  const std::uint64_t limit = isNegative ? 0x80000000u : std::numeric_limits<std::uint32_t>::max();
  if (value > limit) return ActivationStatus::NoRow;
  // Negative numbers are stored as two's complement: -1 becomes 0xFFFFFFFF, and so finds the same
  // rows as 4294967295.
  to = static_cast<std::uint32_t>(isNegative ? 0 - value : value);
  return ActivationStatus::Done;
}

// The text under which a 64-bit integer is kept.
ActivationStatus ParseInt64(std::string_view text, std::string& to) {
  const Number number(text);
  // 16 hexadecimal digits always fit into 64 bits, and the largest 64-bit number has 20 decimal
  // ones. Leading zeros count, too.
  if (number.digits.size() > (number.base == 16 ? 16 : 20)) return ActivationStatus::UnknownValue;
  std::uint64_t value = 0;
  // With at most 20 digits, only a decimal number can be too large, and that is none then.
  if (number.Parse(value) != ActivationStatus::Done) return ActivationStatus::SyntaxError;
  // Writing the number anew gives 10 and 0xA the same text, so either spelling finds it.
  to = Int64ToText(value);
  return ActivationStatus::Done;
}

// The value as it is stored in the column.
ActivationStatus ResolveValue(std::string_view text, std::uint32_t attributes,
                              ITableStrings& strings, bool keepsTextsApart, std::uint32_t& to) {
  if (!HoldsTexts(attributes)) return ParseInteger(text, to);
  // It is declared out here because `text` may point into it until FindString has returned.
  std::string number;
  const bool isInt64 = (attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_INT64) != 0;
  if (isInt64) {
    const ActivationStatus status = ParseInt64(text, number);
    if (status != ActivationStatus::Done) return status;
    if (!keepsTextsApart) return ActivationStatus::UnknownValue;
    text = number;
  }
  const auto id = strings.FindString(text, TextKindOf(attributes));
  // A well-formed 64-bit number that isn't among the strings merely fits no row, while an unknown
  // text is reported as such.
  if (!id) return isInt64 ? ActivationStatus::NoRow : ActivationStatus::UnknownValue;
  to = *id;
  return ActivationStatus::Done;
}

}  // namespace

ActivationStatus SelectRows(std::string_view expression, IColumnSet& table, ITableStrings& strings,
                            bool keepsTextsApart, RowRanges& to) {
  to.Clear();
  std::vector<Clause> clauses;
  if (!ParseExpression(expression, clauses)) return ActivationStatus::SyntaxError;
  RowRanges selected;
  RowRanges found;
  RowRanges both;
  for (const Clause& clause : clauses) {
    const auto column = table.FindColumn(clause.column);
    // A column that isn't there gets no attributes, so the check below refuses it like one that
    // can't be used for activation.
    const std::uint32_t attributes = column ? table.GetColumnAttributes(*column) : 0;
    if ((attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE) == 0) {
      return ActivationStatus::UnknownColumn;
    }
    std::uint32_t value = 0;
    const ActivationStatus status =
        ResolveValue(clause.value, attributes, strings, keepsTextsApart, value);
    if (status != ActivationStatus::Done) return status;

    IRowFinder* const finder = table.GetRowFinder(*column);
    if (finder == nullptr) return ActivationStatus::NoRow;  // no row has a value there
    finder->Lookup(value, found);
    // The first clause has nothing to be intersected with; an empty `selected` would leave no rows
    // at all.
    if (&clause == &clauses.front()) {
      std::swap(selected, found);
    } else {
      // The result goes to a third list, so neither input is overwritten while it is read; the
      // swaps pass the lists on without copying them.
      IntersectRows(selected.View(), found.View(), both);
      std::swap(selected, both);
    }
    // Later clauses aren't looked at then: if no row has open=7, an unknown column behind it still
    // gives NoRow.
    if (selected.empty()) return ActivationStatus::NoRow;
  }
  std::swap(to, selected);
  return ActivationStatus::Done;
}

}  // namespace tessal

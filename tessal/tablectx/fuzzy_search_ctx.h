// What the search for rows asks of a table.
//
// Numbers: a *row* is a row of the table, from 0. An *entry* is what lists of words name: first one
// entry for each domain, then the rows, so entry = number of domains + row. Lists of both are lists
// of numbers and ranges, as in row_ranges.h.
//
// Every span is good until ResetWordCache(), or until the table changes.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "tessal/context/ctx.h"
#include "tessal/tablectx/row_ranges.h"

namespace tessal {

class FuzzyFirstPass;  // tablectx/search/first_pass.h

// A part of the places where a word stands: those in one field, and there in values of one length
// and at one position. In an index that doesn't know lengths and positions, both are kUnknown.
struct WordGroup {
  static constexpr std::uint32_t kMaxLength = 16;  // of values in which places are told
  static constexpr std::uint8_t kUnknown = 15;     // also in longer ones

  std::uint32_t key = 0;  // keyWord, length and position as they are stored; equal ones may follow
  std::uint32_t keyWord = 0;  // the word that names the field
  std::uint8_t length = kUnknown;
  std::uint8_t position = kUnknown;
  std::span<const std::uint32_t> entries;

  bool HasPlace() const noexcept { return length != kUnknown || position != kUnknown; }
};

// Rows that were given a weight, the latest weight last.
struct ActivationGroup {
  std::int32_t score = 0;  // IFuzzySearchCtx::kExcluded: none of the rows may be found
  std::span<const std::uint32_t> rows;
};

class IFuzzySearchCtx {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_FUZZYSEARCH;
  static constexpr std::int32_t kExcluded = INT32_MIN;

  virtual ~IFuzzySearchCtx() = default;

  // --- words, by the ids of their texts ---
  virtual std::uint32_t GetNbrWords() const = 0;
  // In the order of the index; empty for a word that stands nowhere.
  virtual std::span<const WordGroup> GetWordGroups(std::uint32_t word) = 0;
  // Words of which this one is a part: the id in the low 24 bits, an offset above them.
  virtual std::span<const std::uint32_t> GetSuperWords(std::uint32_t word) const = 0;
  // 0 behind the end of the table.
  virtual std::uint8_t GetWordLength(std::uint32_t word) const = 0;
  // Whether groups tell lengths and positions.
  virtual bool HasPackedKeys() const = 0;
  // Lists of words that were asked for may go.
  virtual void ResetWordCache() = 0;
  // The id of a text among the table's strings; nothing: the table doesn't have it.
  virtual std::optional<std::uint32_t> FindWord(std::string_view text) const = 0;

  // --- rows ---
  // The rows, without the domains.
  virtual std::uint32_t GetNbrEntries() const = 0;
  virtual std::uint32_t GetNbrDomains() const = 0;
  // Only these rows may be found; nothing: all.
  virtual std::optional<std::span<const std::uint32_t>> GetRestriction(std::uint32_t table) = 0;
  // Tables that answer as one have a restriction each, or none.
  virtual std::uint32_t GetNbrTables() const = 0;
  virtual std::uint32_t GetNbrActivationGroups() const = 0;
  virtual ActivationGroup GetActivationGroup(std::uint32_t group) = 0;
  // The score of rows that are in no group.
  virtual std::int32_t GetDefaultScore() const = 0;

  // --- domains ---
  // Of the domain that is entry `domain` in lists of words.
  virtual RowRange GetDomainRows(std::uint32_t domain) const = 0;
  // What a row has in the column of domains; nothing: there is no such column.
  virtual std::optional<std::uint32_t> GetDomainValue(std::uint32_t row) = 0;
  // Domains with the same value count as one.
  virtual std::uint32_t GetNbrDomainValues() = 0;
  virtual std::span<const std::uint32_t> GetDomainValueRows(std::uint32_t domainValue) = 0;

  // --- cells ---
  virtual std::uint32_t GetNbrColumns() const = 0;
  // The column that a key word names; nothing: none.
  virtual std::optional<std::uint32_t> FindColumn(std::uint32_t keyWord) const = 0;
  // The values of one cell: ids of texts, or numbers. Good until the next call.
  virtual std::span<const std::uint32_t> FetchCell(std::uint32_t row, std::uint32_t column) = 0;

  // --- what was heard ---
  // The results of first passes, and the grammar into which the table was taken.
  virtual FuzzyFirstPass& BorrowFirstPass() = 0;
  // The words that the table's own first pass hears have ids of the table's texts as user ids.
  virtual bool HasCompiledTree() const = 0;
};

}  // namespace tessal

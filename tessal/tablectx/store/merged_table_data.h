// The texts of merged tables, as if they were those of one.
#pragma once

#include <array>
#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/tablectx/table_strings.h"

namespace tessal {

// A text in one of several merged tables, with its id there.
struct TableOccurrence {
  std::uint32_t part;
  std::uint32_t id;
  friend bool operator==(const TableOccurrence&, const TableOccurrence&) = default;
};

// Each part keeps its ids, but they count from a start of its own: the merged id is the sum of
// both. A text that several parts have is always meant by its id in the first of them, so that
// equal texts have equal ids. MapToGlobal says which that is.
//
// Merging costs nothing, and a look-up as many searches as there are parts, unless their texts were
// put into one index.
class MergedTableData final : public ITableStrings {
 public:
  // `part` must outlive this object. Throws a LimitError when there are no ids left for it.
  void AddPart(ITableStrings& part);
  // REQUIRES: there is one.
  void RemoveLastPart() noexcept;
  // For those who look up more than a few texts. Reads all texts of the parts that were added
  // since; when there are only some parts, it does nothing.
  void IndexTexts();

  std::uint32_t GetNbrParts() const noexcept { return static_cast<std::uint32_t>(parts_.size()); }
  // REQUIRES: part < GetNbrParts().
  std::uint32_t GetPartStart(std::uint32_t part) const noexcept { return parts_[part].start; }
  // Where the merged id comes from.
  std::uint32_t GetPartOfId(std::uint32_t id) const noexcept;

  std::uint32_t GetNbrStrings() override;
  std::optional<std::uint32_t> FindString(std::string_view text, TextKind kind) override;
  bool FetchString(std::uint32_t id, std::string& to) override;

  // The merged id of the text that `part` knows as `id`, which is of `kind` there. Nothing when the
  // part has no such text.
  std::optional<std::uint32_t> MapToGlobal(std::uint32_t part, std::uint32_t id, TextKind kind);

  // Replaces `to` by all places of the text with the merged id `id`, in the order of the parts.
  void FindOccurrences(std::uint32_t id, TextKind kind, std::vector<TableOccurrence>& to);

 private:
  struct Part {
    ITableStrings* strings;
    std::uint32_t start;
    // What MapToGlobal found, by kind: a result that many rows share asks for all their texts.
    std::array<boost::unordered_flat_map<std::uint32_t, std::uint32_t>, 2> globalIds{};
  };
  // The first id of each text, by its hash; where another text has taken that, by the next number.
  using Index = boost::unordered_flat_map<std::uint64_t, std::uint32_t>;

  // The id in the first part that has the text; at least `nbrParts` of them are asked.
  std::optional<std::uint32_t> FindInParts(std::uint32_t nbrParts, std::string_view text,
                                           TextKind kind);
  void AddToIndex(TextKind kind, std::string_view text, std::uint32_t id);
  bool IsText(std::uint32_t id, std::string_view text);

  std::vector<Part> parts_;
  std::array<Index, 2> indexes_;  // by kind
  std::uint32_t nbrIndexed_ = 0;  // parts
  std::string text_, known_;      // kept for their memory
};

}  // namespace tessal

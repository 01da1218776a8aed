// Which rows may be found, and what is added to their scores.
//
// A host selects rows and gives them a weight from 0 to 10000. Full weight makes a restriction:
// nothing but these rows may be found, and of those only what later restrictions leave. Weight 0
// excludes rows. Everything between becomes a score, 0 for the weight 5000.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/row_ranges.h"

namespace tessal {

enum class ActivationStatus : std::uint32_t {
  Done = 0,
  NoRow = 1,          // the expression is valid, but selects nothing
  SyntaxError = 2,    // nothing has changed, as in all cases below
  UnknownColumn = 3,  // or one by which rows can't be selected
  UnknownValue = 4,   // or a weight above the largest one
};

class ActivationGroups {
 public:
  static constexpr std::uint32_t kMaxWeight = 10000;

  // The weight as a score: the logarithm of its odds, but linear where it is neither small nor
  // large. 0 becomes kExcluded, kMaxWeight the largest number. REQUIRES: weight <= kMaxWeight.
  static std::int32_t ConfidenceToScore(std::uint32_t weight) noexcept;

  // Forgets all groups. Every row gets `weight`. REQUIRES: weight <= kMaxWeight.
  void Reset(std::uint32_t weight) noexcept;

  // Gives `weight` to some rows; they may touch each other. NoRow: nothing is left that may be
  // found. Throws a DataError and changes nothing when they aren't in order.
  // REQUIRES: weight <= kMaxWeight.
  ActivationStatus Add(std::uint32_t weight, std::span<const std::uint32_t> rows) {
    return Commit(Prepare(weight, rows));
  }

  // The same in two steps, for tables that change together or not at all: all that can fail does so
  // in the first one, which changes nothing.
  class Addition {
    friend class ActivationGroups;
    std::uint32_t weight;
    RowRanges rows;
    RowRanges left;  // of the restriction, if there is one
  };
  Addition Prepare(std::uint32_t weight, std::span<const std::uint32_t> rows);
  // REQUIRES: nothing has changed since Prepare().
  ActivationStatus Commit(Addition addition) noexcept;

  std::optional<std::span<const std::uint32_t>> GetRestriction() const noexcept;
  std::uint32_t GetNbrGroups() const noexcept { return static_cast<std::uint32_t>(groups_.size()); }
  // REQUIRES: group < GetNbrGroups().
  ActivationGroup GetGroup(std::uint32_t group) const noexcept {
    return {groups_[group].score, groups_[group].rows.words()};
  }
  // Of rows that are in no group.
  std::int32_t GetDefaultScore() const noexcept { return defaultScore_; }

 private:
  struct Group {
    std::int32_t score;
    RowRanges rows;
  };
  std::optional<RowRanges> restriction_;
  std::vector<Group> groups_;
  std::int32_t defaultScore_ = 0;
};

}  // namespace tessal

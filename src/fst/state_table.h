// Values by state id.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "fst/state.h"

namespace tessal::fst {

// Holds a value for every id, at first the same for all. Ids may lie far apart: only those near the
// ones that were set take memory.
template <class Value>
class FSTStateTable {
 public:
  explicit FSTStateTable(Value initial = Value()) : initial_(std::move(initial)) {}

  const Value& operator[](StateId id) const noexcept {
    const std::size_t page = id / kPageSize;
    return page < pages_.size() && !pages_[page].empty() ? pages_[page][id % kPageSize] : initial_;
  }

  void Set(StateId id, Value value) {
    const std::size_t page = id / kPageSize;
    if (page >= pages_.size()) pages_.resize(page + 1);
    if (pages_[page].empty()) pages_[page].assign(kPageSize, initial_);
    pages_[page][id % kPageSize] = std::move(value);
  }

 private:
  static constexpr std::size_t kPageSize = 1 << 14;

  Value initial_;
  std::vector<std::vector<Value>> pages_;
};

}  // namespace tessal::fst

// Values by state id.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/fst/arc_set.h"

namespace tessal::fst {

// Holds a value for every id, at first the same for all. Takes memory in proportion to the values
// that were set, however far apart their ids are.
//
// The ids of most FSTs begin near 0 and leave small gaps, so their values lie in an array. Those of
// ids far beyond the number of values are looked up, until the array reaches them.
template <class Value>
class FSTStateTable {
 public:
  explicit FSTStateTable(Value initial = Value()) : initial_(std::move(initial)) {}

  const Value& operator[](StateId id) const noexcept {
    if (id < near_.size()) return near_[id];
    const std::uint32_t index = far_.Find(id);
    return index != far_.kNone ? far_[index].value : initial_;
  }

  void Set(StateId id, Value value) {
    ++nbrSets_;
    if (id >= near_.size() && id / kSpread < nbrSets_ + kFewIds) Extend(id);
    (id < near_.size() ? near_[id] : far_[far_.FindOrAdd(id).first].value) = std::move(value);
  }

 private:
  // Ids up to this many times the number of values are near.
  static constexpr std::size_t kSpread = std::max<std::size_t>(64 / sizeof(Value), 1);
  static constexpr std::size_t kFewIds = 1024;

  struct Far {
    explicit Far(StateId state) : id(state) {}
    StateId id;
    Value value{};
  };
  struct SameId {
    bool operator()(const Far& far, StateId id) const noexcept { return far.id == id; }
  };

  // At least doubles the array, so that the far values are looked through only a few times.
  void Extend(StateId id) {
    const std::size_t before = near_.size();
    near_.resize(std::bit_ceil(std::size_t{id} + 1), initial_);
    for (const Far& far : far_) {
      if (far.id >= before && far.id < near_.size()) near_[far.id] = far.value;
    }
  }

  Value initial_;
  std::vector<Value> near_;
  IndexedSet<Far, StateIdHash, SameId> far_;  // and some that are near by now
  std::size_t nbrSets_ = 0;
};

}  // namespace tessal::fst

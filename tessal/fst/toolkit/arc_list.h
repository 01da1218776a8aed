// The arcs of a state that is edited while others read it.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "tessal/fst/state.h"

namespace tessal::fst {

// What an arc says, wherever it leads.
struct FSTLabels {
  Label input;
  Label output;
  Weight weight;

  friend bool operator==(const FSTLabels&, const FSTLabels&) = default;
};
constexpr FSTLabels LabelsOf(const FSTArc& arc) noexcept {
  return {arc.input, arc.output, arc.weight};
}

// Arcs in no particular order but that epsilon arcs come first; no two have the same labels.
// Adding, removing and finding one takes the same time however many there are: the first state of a
// list of phrases can have 100,000.
//
// The arcs lie in a block that is lent to fetched states and shared with copies of the list. It is
// copied before a change if somebody else holds it, so what was lent never changes.
class ArcList {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  // Good for nothing but assignment.
  ArcList() = default;
  explicit ArcList(FSTStatePool& pool) : block_(pool.Take(1)) {}
  // Without the index.
  ArcList(const ArcList& other) noexcept
      : block_(other.block_),
        nbrArcs_(other.nbrArcs_),
        nbrEpsilonArcs_(other.nbrEpsilonArcs_),
        hash_(other.hash_) {}
  ArcList(ArcList&&) = default;
  ArcList& operator=(ArcList&&) = default;

  std::span<const FSTArc> Arcs() const noexcept { return {block_.Arcs(), nbrArcs_}; }
  // The same for lists with the same arcs, in whatever order.
  std::uint32_t hash() const noexcept { return hash_; }
  // Whether the lists have the same arcs, in whatever order.
  friend bool HaveSameArcs(ArcList& a, ArcList& b);

  // The place of the arc in Arcs(), or kNone.
  std::uint32_t Find(const FSTLabels& labels) noexcept;

  // Takes the memory for `nbrNewArcs` calls of Add, and for any of the changes below. They can't
  // fail then, unless the list is lent or copied before.
  void PrepareChanges(std::uint32_t nbrNewArcs) { Prepare(nbrArcs_ + nbrNewArcs); }

  // REQUIRES: no arc has these labels.
  void Add(const FSTArc& arc);
  // Other arcs may change places.
  void Remove(std::uint32_t place);
  void SetTarget(std::uint32_t place, StateId target);

  std::uint64_t MemoryInUse() const noexcept {
    return (std::uint64_t{block_.capacity()} + 1) * sizeof(FSTArc) +
           (index_ != nullptr ? index_->bucket_count() * (sizeof(FSTLabels) + 4) : 0);
  }

  FSTState Lend(StateId id, std::uint32_t flags) const noexcept {
    return FSTState(block_, block_.Arcs(), FSTStateHead::Make(nbrArcs_, nbrEpsilonArcs_, flags, 0),
                    id);
  }

 private:
  struct HashLabels {
    std::size_t operator()(const FSTLabels& labels) const noexcept;
  };
  using Index = boost::unordered_flat_map<FSTLabels, std::uint32_t, HashLabels>;

  // Makes sure that nobody else sees the arcs change, and that there is room for so many.
  void Prepare(std::uint32_t nbrArcs);
  void MakeIndex() noexcept;
  void Put(const FSTArc& arc, std::uint32_t place) noexcept;

  FSTArcBlock block_;
  std::uint32_t nbrArcs_ = 0;
  std::uint32_t nbrEpsilonArcs_ = 0;
  std::uint32_t hash_ = 0;  // the sum of the arcs' hashes
  std::uint32_t nbrSearches_ = 0;
  // Made when a long list is searched often. Without memory for it, searches just take longer.
  std::unique_ptr<Index> index_;
};

}  // namespace tessal::fst

/*
 * Edits the arcs of one state in a block that others may hold too. Add, Remove and SetTarget first
 * call Prepare and keep the hash up to date; arcs that come in or change places go through Put,
 * which also corrects the index. Find walks through the list until a long one has been searched
 * often, then asks the index, and HaveSameArcs uses it for lists in different order.
 */
#include "tessal/fst/toolkit/arc_list.h"

#include <algorithm>
#include <new>

#include "tessal/fst/indexed_set.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// Making the index costs about as much as this many searches through the list.
constexpr std::uint32_t kSearchesWithoutIndex = 16;
constexpr std::uint32_t kLongList = 32;

// Added up in hash_ with wrap-around, so the order of arcs doesn't matter and subtracting an arc's
// hash undoes its addition.
std::uint32_t HashArc(const FSTArc& arc) noexcept {
  return HashWords(arc.input, arc.output, arc.weight, arc.target);
}

}  // namespace

std::size_t ArcList::HashLabels::operator()(const FSTLabels& labels) const noexcept {
  return HashWords(labels.input, labels.output, labels.weight);
}

bool HaveSameArcs(ArcList& a, ArcList& b) {
  if (a.hash_ != b.hash_ || a.nbrArcs_ != b.nbrArcs_) return false;
  if (a.Arcs().data() == b.Arcs().data() || std::ranges::equal(a.Arcs(), b.Arcs())) return true;
  // Labels are unique within a list and both lists have as many arcs, so finding each arc of `a`
  // in `b` is enough.
  return std::ranges::all_of(a.Arcs(), [&b](const FSTArc& arc) {
    const std::uint32_t place = b.Find(LabelsOf(arc));
    return place != ArcList::kNone && b.Arcs()[place].target == arc.target;
  });
}

void ArcList::MakeIndex() noexcept {
  try {
    auto index = std::make_unique<Index>(nbrArcs_);
    for (std::uint32_t place = 0; place < nbrArcs_; ++place) {
      index->emplace(LabelsOf(Arcs()[place]), place);
    }
    index_ = std::move(index);
  } catch (const std::bad_alloc&) {
    // Sixteen more searches go through the list before the index is tried again.
    nbrSearches_ = 0;
  }
}

std::uint32_t ArcList::Find(const FSTLabels& labels) noexcept {
  if (index_ == nullptr && nbrArcs_ >= kLongList && ++nbrSearches_ > kSearchesWithoutIndex) {
    MakeIndex();
  }
  if (index_ != nullptr) {
    const auto found = index_->find(labels);
    return found != index_->end() ? found->second : kNone;
  }
  for (std::uint32_t place = 0; place < nbrArcs_; ++place) {
    if (LabelsOf(block_.Arcs()[place]) == labels) return place;
  }
  return kNone;
}

void ArcList::Prepare(std::uint32_t nbrArcs) {
  if (nbrArcs > FSTStateHead::kMaxEpsilons) throw LimitError("Too many arcs in state");
  if (!block_.IsShared() && nbrArcs <= block_.capacity()) return;
  // Twice the room, so that adding many arcs copies each only a few times.
  const std::size_t room =
      nbrArcs <= block_.capacity() ? nbrArcs : std::size_t{2} * block_.capacity();
  // Arcs keep their places in the new block, so the index stays valid.
  FSTArcBlock own = block_.pool().Take(room);
  std::copy_n(block_.Arcs(), nbrArcs_, own.Arcs());
  block_ = std::move(own);
}

void ArcList::Put(const FSTArc& arc, std::uint32_t place) noexcept {
  block_.Arcs()[place] = arc;
  if (index_ == nullptr) return;
  try {
    (*index_)[LabelsOf(arc)] = place;
  } catch (const std::bad_alloc&) {
    // An index that lacks an arc would make Find answer kNone for it, so the whole index goes.
    index_.reset();
  }
}

void ArcList::Add(const FSTArc& arc) {
  Prepare(nbrArcs_ + 1);
  std::uint32_t place = nbrArcs_;
  if (arc.IsEpsilon()) {
    // With 2 epsilon arcs among 5, the new one takes place 2, and the arc that stood there moves
    // to place 5.
    place = nbrEpsilonArcs_++;
    if (place != nbrArcs_) Put(block_.Arcs()[place], nbrArcs_);
  }
  Put(arc, place);
  ++nbrArcs_;
  hash_ += HashArc(arc);
}

void ArcList::Remove(std::uint32_t place) {
  Prepare(nbrArcs_);
  FSTArc* const arcs = block_.Arcs();
  hash_ -= HashArc(arcs[place]);
  if (index_ != nullptr) index_->erase(LabelsOf(arcs[place]));
  // The gap moves to the end, past the last epsilon arc if need be.
  if (place < nbrEpsilonArcs_) {
    // With 2 epsilon arcs among 5, removing place 0 moves arc 1 to place 0 and then arc 4 to place
    // 1.
    const std::uint32_t lastEpsilon = --nbrEpsilonArcs_;
    // If the removed arc is itself the last epsilon arc, Put must not run: it would bring the
    // erased labels back into the index.
    if (place != lastEpsilon) Put(arcs[lastEpsilon], place);
    place = lastEpsilon;
  }
  --nbrArcs_;
  if (place != nbrArcs_) Put(arcs[nbrArcs_], place);
}

void ArcList::SetTarget(std::uint32_t place, StateId target) {
  Prepare(nbrArcs_);
  FSTArc& arc = block_.Arcs()[place];
  // The index knows labels and places but no targets, so only the hash changes.
  hash_ -= HashArc(arc);
  arc.target = target;
  hash_ += HashArc(arc);
}

}  // namespace tessal::fst

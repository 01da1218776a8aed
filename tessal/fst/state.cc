/*
 * Manages the memory behind states. The pool hands out blocks of arcs, and the last holder of a
 * block puts it on the idle list for its size or frees it. A draft takes over or copies a state's
 * block and grows it as arcs arrive; Finish puts the epsilon arcs first and passes the block on to
 * a new state.
 */
#include "tessal/fst/state.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>

#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// The head is as large as an arc.
constexpr std::size_t BlockBytes(std::size_t arcs) { return (1 + arcs) * sizeof(FSTArc); }

}  // namespace

Ref<FSTStatePool> FSTStatePool::Create(std::uint32_t sizeLimit) {
  return NewRef<FSTStatePool>(sizeLimit);
}

FSTStatePool::~FSTStatePool() {
  for (Idle& idle : idle_) {
    while (idle.first != nullptr)
      ::operator delete(std::exchange(idle.first, idle.first->nextIdle));
  }
}

FSTArcBlock FSTStatePool::TakeExactly(std::size_t arcs) {
  static_assert(sizeof(FSTArcBlock::Head) == sizeof(FSTArc));
  if (arcs >= std::numeric_limits<std::uint32_t>::max()) throw LimitError("Too many FST arcs");
  void* memory = ::operator new(BlockBytes(arcs));
  // Only after the allocation, so that a throw leaves no reference behind.
  IncRefCount();
  return FSTArcBlock(new (memory) FSTArcBlock::Head{1, static_cast<std::uint32_t>(arcs), {this}});
}

// The last holder is gone.
void FSTArcBlock::GiveBack(Head* head) noexcept {
  // Read first, since nextIdle shares its memory.
  FSTStatePool* const pool = head->pool;
  const std::uint32_t kind = FSTStatePool::KindFor(head->capacity);
  // Blocks of another size were made for one FST and would not be found again.
  const bool reusable = kind < FSTStatePool::kKinds && head->capacity == std::uint32_t{4} << kind;
  // With a limit of 1000, up to 1000 blocks of 4 arcs are kept, 125 of 32 and 2 of 2048.
  if (reusable && pool->idle_[kind].count < std::max(pool->sizeLimit_ >> kind, 2u)) {
    head->nextIdle = std::exchange(pool->idle_[kind].first, head);
    ++pool->idle_[kind].count;
  } else {
    ::operator delete(head);
  }
  // Comes last, since it may destroy the pool and with it the idle blocks, this one among them.
  pool->DecRefCount();
}

std::uint64_t FSTStatePool::IdleBytes() const noexcept {
  std::uint64_t bytes = 0;
  for (std::uint32_t kind = 0; kind < kKinds; ++kind) {
    bytes += idle_[kind].count * std::uint64_t{BlockBytes(std::size_t{4} << kind)};
  }
  return bytes;
}

FSTStateDraft::FSTStateDraft(FSTState&& state, std::size_t moreArcs)
    : nbrArcs_(state.head_.nbrArcs),
      id_(state.id_),
      flags_(state.flags()),
      finalWeight_(state.finalWeight()) {
  const std::size_t room = nbrArcs_ + moreArcs;
  const FSTArcBlock& block = state.block_;
  // A block can hold the arcs of many states, but those of a draft must start at its beginning.
  if (!block.IsShared() && state.arcs_ == block.Arcs() && room <= block.capacity()) {
    block_ = std::move(state.block_);
    return;
  }
  // If this throws, the state is still unchanged.
  block_ = block.pool().Take(room);
  std::copy_n(state.arcs_, nbrArcs_, block_.Arcs());
  state = FSTState();
}

void FSTStateDraft::Grow(std::size_t arcs) {
  // Doubling keeps the copying in proportion to the arcs added: a full block of 4 that needs room
  // for 5 becomes one of 8.
  FSTArcBlock grown = block_.pool().Take(std::max(arcs, std::size_t{2} * block_.capacity()));
  std::copy_n(block_.Arcs(), nbrArcs_, grown.Arcs());
  block_ = std::move(grown);
}

void FSTStateDraft::AddArcs(std::span<const FSTArc> arcs) {
  // May give the old block back, so `arcs` must not lie in this draft.
  Reserve(nbrArcs_ + arcs.size());
  std::copy(arcs.begin(), arcs.end(), block_.Arcs() + nbrArcs_);
  nbrArcs_ += static_cast<std::uint32_t>(arcs.size());
}

FSTState FSTStateDraft::Finish(FSTQuery query) && {
  const auto isEpsilon = [](const FSTArc& arc) { return arc.IsEpsilon(); };
  const auto isOther = [](const FSTArc& arc) { return !arc.IsEpsilon(); };
  const std::span<FSTArc> arcs = Arcs();
  auto others = std::ranges::find_if(arcs, isOther);
  auto nbrEpsilonArcs = static_cast<std::uint32_t>(others - arcs.begin());
  // Most decoders write the epsilon arcs first, and most states have none.
  if (std::find_if(others, arcs.end(), isEpsilon) != arcs.end()) {
    // Into another block of the pool: what the standard library does would allocate memory.
    FSTArcBlock ordered = block_.pool().Take(nbrArcs_);
    // Two passes keep the order within both groups: other A, epsilon 1, other B, epsilon 2 become
    // 1, 2, A, B.
    FSTArc* const next = std::ranges::copy_if(arcs, ordered.Arcs(), isEpsilon).out;
    std::ranges::copy_if(arcs, next, isOther);
    nbrEpsilonArcs = static_cast<std::uint32_t>(next - ordered.Arcs());
    block_ = std::move(ordered);
  }
  // The count shares a word with the flags and would run into them.
  if (nbrEpsilonArcs > FSTStateHead::kMaxEpsilons) throw LimitError("Too many arcs in state");
  const FSTStateHead head = FSTStateHead::Make(nbrArcs_, nbrEpsilonArcs, flags_, finalWeight_);
  if (!CheckQuery(head.flags(), query)) return {};
  // Taken before the move, which empties block_.
  const FSTArc* const first = block_.Arcs();
  return FSTState(std::move(block_), first, head, id_);
}

}  // namespace tessal::fst

/*
 * Arcs live in blocks, each a header with the arcs right behind it, which a pool hands out and
 * takes back. A draft owns one block, fills it and moves to a larger one when it runs out of room.
 * Finish puts the epsilon arcs first, packs the head and passes the block on to the state it
 * returns. Blocks that come back are kept for reuse if they have one of the pool's standard sizes,
 * up to a limit for each size.
 */
#include "fst/state.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>

#include "platform/error.h"

namespace tessal::fst {
namespace {

static_assert(sizeof(ArcBlock) == 16 && sizeof(FSTArc) == 16);

// Four arcs take 16 + 4 * 16 = 80 bytes.
constexpr std::size_t BlockBytes(std::size_t arcs) {
  return sizeof(ArcBlock) + arcs * sizeof(FSTArc);
}

}  // namespace

Ref<FSTStatePool> FSTStatePool::Create(std::uint32_t sizeLimit) {
  return MakeRef<FSTStatePool>(std::pmr::new_delete_resource(), sizeLimit);
}

FSTStatePool::~FSTStatePool() {
  for (Idle& idle : idle_) {
    while (idle.first != nullptr)
      ::operator delete(std::exchange(idle.first, idle.first->nextIdle));
  }
}

ArcBlock* FSTStatePool::TakeExactly(std::size_t arcs) {
  // The capacity is stored in 32 bits, so larger numbers must be refused before the cast below
  // would cut them.
  if (arcs >= std::numeric_limits<std::uint32_t>::max()) throw LimitError("Too many FST arcs");
  void* memory = ::operator new(BlockBytes(arcs));
  // A block handed out keeps its pool alive until GiveBack. Counted only after the allocation, so
  // that a failed one leaves the count as it was.
  IncRefCount();
  return new (memory) ArcBlock{1, static_cast<std::uint32_t>(arcs), {this}};
}

void FSTStatePool::GiveBack(ArcBlock* block) noexcept {
  // Read first: the block may be deleted or linked into the idle list before the pool is needed
  // for the last time.
  FSTStatePool* pool = block->pool;
  const std::uint32_t kind = KindFor(block->capacity);
  // Blocks of another size were made for one FST and would not be found again.
  const bool reusable = kind < kKinds && block->capacity == std::uint32_t{4} << kind;
  // The limit halves as the size doubles, so each kind may hold about the same memory: with a
  // limit of 64, 64 blocks of 4 arcs, 32 of 8, 16 of 16, but never fewer than 2.
  if (reusable && pool->idle_[kind].count < std::max(pool->sizeLimit_ >> kind, 2u)) {
    block->nextIdle = std::exchange(pool->idle_[kind].first, block);
    ++pool->idle_[kind].count;
  } else {
    ::operator delete(block);
  }
  // Must come last, as it may destroy the pool together with its idle blocks.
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
    : block_(nullptr),
      nbrArcs_(state.head_.nbrArcs),
      id_(state.id_),
      flags_(state.flags()),
      finalWeight_(state.finalWeight()) {
  const std::size_t room = nbrArcs_ + moreArcs;
  ArcBlock* block = state.block_;
  // The block is taken over only if nobody else holds it, the arcs begin at its start and the new
  // ones fit. Otherwise the arcs are copied, and other holders notice nothing.
  if (block->holders == 1 && state.arcs_ == block->Arcs() && room <= block->capacity) {
    block_ = std::exchange(state.block_, nullptr);
    return;
  }
  block_ = block->pool->Take(room);
  std::copy_n(state.arcs_, nbrArcs_, block_->Arcs());
  state = FSTState();
}

void FSTStateDraft::Grow(std::size_t arcs) {
  // Doubling keeps repeated adding cheap: a full block of 4 asked for 5 arcs becomes one of at
  // least 8. If Take throws, the draft still has its old block.
  ArcBlock* grown = block_->pool->Take(std::max(arcs, std::size_t{2} * block_->capacity));
  std::copy_n(block_->Arcs(), nbrArcs_, grown->Arcs());
  FSTStatePool::GiveBack(std::exchange(block_, grown));
}

void FSTStateDraft::AddArcs(std::span<const FSTArc> arcs) {
  Reserve(nbrArcs_ + arcs.size());
  std::copy(arcs.begin(), arcs.end(), block_->Arcs() + nbrArcs_);
  nbrArcs_ += static_cast<std::uint32_t>(arcs.size());
}

FSTState FSTStateDraft::Finish(FSTQuery query) && {
  const auto isEpsilon = [](const FSTArc& arc) { return arc.IsEpsilon(); };
  const auto isOther = [](const FSTArc& arc) { return !arc.IsEpsilon(); };
  const std::span<FSTArc> arcs = Arcs();
  // If no epsilon arc follows the first other arc, the order is right already and the distance to
  // that arc is the number of epsilons.
  auto others = std::ranges::find_if(arcs, isOther);
  auto nbrEpsilonArcs = static_cast<std::uint32_t>(others - arcs.begin());
  // Most decoders write the epsilon arcs first, and most states have none.
  if (std::find_if(others, arcs.end(), isEpsilon) != arcs.end()) {
    // Into another block of the pool: what the standard library does would allocate memory.
    ArcBlock* const ordered = block_->pool->Take(nbrArcs_);
    // Two passes keep the order within each group: a, eps1, b, eps2 becomes eps1, eps2, a, b.
    FSTArc* const next = std::ranges::copy_if(arcs, ordered->Arcs(), isEpsilon).out;
    std::ranges::copy_if(arcs, next, isOther);
    nbrEpsilonArcs = static_cast<std::uint32_t>(next - ordered->Arcs());
    FSTStatePool::GiveBack(std::exchange(block_, ordered));
  }
  if (nbrEpsilonArcs > FSTStateHead::kMaxEpsilons) throw LimitError("Too many arcs in state");
  const FSTStateHead head = FSTStateHead::Make(nbrArcs_, nbrEpsilonArcs, flags_, finalWeight_);
  // Until the exchange below the draft owns the block, so neither this return nor the throw above
  // loses it.
  if (!CheckQuery(head.flags(), query)) return {};
  FSTState state;
  state.block_ = std::exchange(block_, nullptr);
  state.arcs_ = state.block_->Arcs();
  state.head_ = head;
  state.id_ = id_;
  return state;
}

}  // namespace tessal::fst

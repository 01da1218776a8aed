// States as FSTs hand them out.
//
// A state is a small value: id, flags, final weight and a view of its arcs. The arcs lie in a block
// of memory that counts its holders, so copying a state, keeping it in a cache or fetching it from
// an FST that has its arcs in memory copies no arc, even when there are 100,000 of them. Nobody
// changes the arcs of a state that was handed out: whoever wants other arcs makes an FSTStateDraft,
// which takes over the block when it is the only holder and copies it otherwise.
//
// Blocks come from an FSTStatePool and go back there, so that fetching state after state allocates
// nothing once the pool has warmed up. States, drafts and pools stay on one thread.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

#include "tessal/fst/arc.h"
#include "tessal/platform/ref.h"

namespace tessal::fst {

class FSTStatePool;

// A block of arcs that is held together with others, or none. Whoever wants to change the arcs
// makes sure first that it isn't shared.
class FSTArcBlock {
 public:
  FSTArcBlock() = default;
  FSTArcBlock(const FSTArcBlock& other) noexcept : head_(other.head_) {
    if (head_ != nullptr) ++head_->holders;
  }
  FSTArcBlock(FSTArcBlock&& other) noexcept : head_(std::exchange(other.head_, nullptr)) {}
  FSTArcBlock& operator=(FSTArcBlock other) noexcept {
    std::swap(head_, other.head_);
    return *this;
  }
  ~FSTArcBlock() {
    if (head_ != nullptr && --head_->holders == 0) GiveBack(head_);
  }

  explicit operator bool() const noexcept { return head_ != nullptr; }

  // REQUIRES for all below: there is a block.

  FSTArc* Arcs() const noexcept { return reinterpret_cast<FSTArc*>(head_ + 1); }
  std::uint32_t capacity() const noexcept { return head_->capacity; }
  bool IsShared() const noexcept { return head_->holders != 1; }
  FSTStatePool& pool() const noexcept { return *head_->pool; }

 private:
  friend class FSTStatePool;

  // The arcs follow the head, which is as large as one, so that no arc lies across two cache lines.
  struct Head {
    std::uint32_t holders;
    std::uint32_t capacity;
    union {
      FSTStatePool* pool;  // while in use; the block then holds one reference to it
      Head* nextIdle;
    };
  };
  explicit FSTArcBlock(Head* head) noexcept : head_(head) {}
  static void GiveBack(Head* head) noexcept;

  Head* head_ = nullptr;
};

// Keeps blocks of arcs for reuse. It lives as long as an FST or a state needs it.
class FSTStatePool : public RefCounted {
 public:
  // Keeps about `sizeLimit` small states that nobody uses, and fewer of larger ones.
  static Ref<FSTStatePool> Create(std::uint32_t sizeLimit = 1000);
  explicit FSTStatePool(std::uint32_t sizeLimit) noexcept : sizeLimit_(sizeLimit) {}
  ~FSTStatePool() override;

  // A block with room for at least `arcs` arcs.
  FSTArcBlock Take(std::size_t arcs) {
    const std::uint32_t kind = KindFor(arcs);
    if (kind >= kKinds) return TakeExactly(arcs);
    if (idle_[kind].first == nullptr) return TakeExactly(std::size_t{4} << kind);
    FSTArcBlock::Head* const head = idle_[kind].first;
    idle_[kind].first = head->nextIdle;
    --idle_[kind].count;
    head->holders = 1;
    head->pool = this;
    IncRefCount();
    return FSTArcBlock(head);
  }

  // A block for exactly that many arcs, for FSTs that keep all their arcs in one.
  FSTArcBlock TakeExactly(std::size_t arcs);

  // Bytes of the blocks that lie idle.
  std::uint64_t IdleBytes() const noexcept;

 private:
  friend class FSTArcBlock;

  // Blocks of kind k hold 4 << k arcs.
  static constexpr std::uint32_t kKinds = 16;
  static std::uint32_t KindFor(std::size_t arcs) noexcept {
    return arcs <= 4 ? 0 : static_cast<std::uint32_t>(std::bit_width(arcs - 1)) - 2;
  }

  struct Idle {
    FSTArcBlock::Head* first = nullptr;
    std::uint32_t count = 0;
  };
  Idle idle_[kKinds];
  std::uint32_t sizeLimit_;
};

// What a state is apart from its id and its arcs.
struct FSTStateHead {
  std::uint32_t nbrArcs = 0;
  // The flags in the top four bits, and below them the number of epsilon arcs.
  std::uint32_t flagsAndEpsilons = 0;
  Weight finalWeight = 0;

  static constexpr std::uint32_t kMaxEpsilons = ~kStateFlags;

  // REQUIRES: nbrEpsilonArcs <= kMaxEpsilons. FSTFlagStateHasEpsilonArcs is derived.
  static FSTStateHead Make(std::uint32_t nbrArcs, std::uint32_t nbrEpsilonArcs, std::uint32_t flags,
                           Weight finalWeight) noexcept {
    flags &= kStateFlags & ~FSTFlagStateHasEpsilonArcs;
    if (nbrEpsilonArcs != 0) flags |= FSTFlagStateHasEpsilonArcs;
    return {nbrArcs, flags | nbrEpsilonArcs, finalWeight};
  }
  std::uint32_t flags() const noexcept { return flagsAndEpsilons & kStateFlags; }
  std::uint32_t nbrEpsilonArcs() const noexcept { return flagsAndEpsilons & ~kStateFlags; }
};

// One state, or none.
class FSTState {
 public:
  // No state: the FST has none of this id, or the query refuses it.
  FSTState() = default;

  // For FSTs that keep their arcs in blocks; others use a draft. The arcs lie in `block`, the
  // epsilon arcs first.
  FSTState(FSTArcBlock block, const FSTArc* arcs, const FSTStateHead& head, StateId id) noexcept
      : block_(std::move(block)), arcs_(arcs), head_(head), id_(id) {}

  explicit operator bool() const noexcept { return static_cast<bool>(block_); }

  // REQUIRES for all below: there is a state.

  StateId id() const noexcept { return id_; }
  // FSTFlagState...; the other bits are 0.
  std::uint32_t flags() const noexcept { return head_.flags(); }
  bool IsFinal() const noexcept { return (flags() & FSTFlagStateIsFinal) != 0; }
  bool IsTagged() const noexcept { return (flags() & FSTFlagStateIsTagged) != 0; }
  bool HasEpsilonArcs() const noexcept { return head_.nbrEpsilonArcs() != 0; }
  // Says something only when the state is final.
  Weight finalWeight() const noexcept { return head_.finalWeight; }

  // The epsilon arcs, then all others. The spans are good as long as this state or a copy of it.
  std::span<const FSTArc> Arcs() const noexcept { return {arcs_, head_.nbrArcs}; }
  std::span<const FSTArc> EpsilonArcs() const noexcept { return {arcs_, head_.nbrEpsilonArcs()}; }
  std::span<const FSTArc> OtherArcs() const noexcept {
    return Arcs().subspan(head_.nbrEpsilonArcs());
  }

  // These change only this value, not what others hold.
  void SetId(StateId id) noexcept { id_ = id; }
  void SetFinalWeight(Weight weight) noexcept { head_.finalWeight = weight; }
  // FSTFlagStateHasEpsilonArcs stays what the arcs say.
  void SetFlags(std::uint32_t flags) noexcept {
    head_ = FSTStateHead::Make(head_.nbrArcs, head_.nbrEpsilonArcs(), flags, head_.finalWeight);
  }

 private:
  friend class FSTStateDraft;

  FSTArcBlock block_;
  const FSTArc* arcs_ = nullptr;
  FSTStateHead head_;
  StateId id_ = kNoState;
};

// A state in the making, whose arcs may be written in any order.
//
//   FSTStateDraft draft(pool, id, 2);
//   draft.AddArc({target, input, output, weight});
//   return std::move(draft).Finish(query);
//
// An operator that rewrites arcs fetches the source's state with kQueryAny, rewrites it in a draft
// and lets Finish test the caller's query, since the rewriting can change the answer.
class FSTStateDraft {
 public:
  // A new state with no arcs, flags or final weight, and room for `arcs` arcs.
  FSTStateDraft(FSTStatePool& pool, StateId id, std::size_t arcs = 0)
      : block_(pool.Take(arcs)), id_(id) {}

  // Starts from `state`, with room for `moreArcs` arcs on top of its own. The state is used up,
  // unless there is no memory.
  // REQUIRES: there is a state.
  explicit FSTStateDraft(FSTState&& state, std::size_t moreArcs = 0);

  FSTStateDraft(FSTStateDraft&&) = default;

  StateId id() const noexcept { return id_; }
  void SetId(StateId id) noexcept { id_ = id; }
  // FSTFlagStateHasEpsilonArcs is ignored: Finish derives it.
  std::uint32_t flags() const noexcept { return flags_; }
  void SetFlags(std::uint32_t flags) noexcept { flags_ = flags; }
  Weight finalWeight() const noexcept { return finalWeight_; }
  void SetFinalWeight(Weight weight) noexcept { finalWeight_ = weight; }

  // All arcs in the order in which they were added. Good until an arc is added.
  std::span<FSTArc> Arcs() noexcept { return {block_.Arcs(), nbrArcs_}; }

  void AddArc(const FSTArc& arc) {
    if (nbrArcs_ == block_.capacity()) Grow(std::size_t{nbrArcs_} + 1);
    block_.Arcs()[nbrArcs_++] = arc;
  }
  void AddArcs(std::span<const FSTArc> arcs);
  // Adds arcs for the caller to write. The cheapest way when their number is known.
  std::span<FSTArc> AddArcs(std::size_t arcs) {
    Reserve(nbrArcs_ + arcs);
    nbrArcs_ += static_cast<std::uint32_t>(arcs);
    return Arcs().last(arcs);
  }
  void Reserve(std::size_t arcs) {
    if (arcs > block_.capacity()) Grow(arcs);
  }
  // Keeps the first `arcs` arcs. REQUIRES: there are that many.
  void Truncate(std::size_t arcs) noexcept { nbrArcs_ = static_cast<std::uint32_t>(arcs); }

  // The finished state, its epsilon arcs first and else in the order of Arcs(); none when the
  // query refuses it. The draft is used up.
  FSTState Finish(FSTQuery query = kQueryAny) &&;

 private:
  void Grow(std::size_t arcs);

  FSTArcBlock block_;
  std::uint32_t nbrArcs_ = 0;
  StateId id_;
  std::uint32_t flags_ = 0;
  Weight finalWeight_ = 0;
};

}  // namespace tessal::fst

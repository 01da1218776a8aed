// The search through a network of units, frame by frame.
//
// The simple loop first. Every arc of the network says a few units, one after the other, each for
// at least one frame. A slot stands for one unit of one arc; it holds the cost of the best path
// that is in this unit now:
//
//   for each arc, for each of its units k, from the last to the first:
//     slot[k] = min(slot[k], slot[k - 1]) + score(unit k)
//   for each arc whose last slot is good: enter the state behind it
//   for each state that was entered: its arcs get the state's cost before their first slot
//
// What makes it fast:
// - Costs are relative to the best one, and paths that are much worse than it are dropped (the
//   beam), as are the worst ones when there are too many: see path_limit.h.
// - Only arcs with a live slot are visited. They stand in one compact list.
// - States that nobody is in any more stay until they take much memory: most are entered again at
//   once.
// - Where a path has been is written down only when it goes on in another arc, in the lattice.
// - The innermost loop has no branches that depend on costs: a processor can't foresee them.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <memory>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/scoring/score_source.h"
#include "tessal/platform/block_pool.h"
#include "tessal/search/frame_scores.h"
#include "tessal/search/fst/lattice.h"
#include "tessal/search/fst/path_limit.h"
#include "tessal/search/fst/record_list.h"
#include "tessal/search/fst/slot_mover.h"

namespace tessal {

// All that a search reads of its context, at each start.
struct FstSearchSettings {
  SearchFst network;
  const HMMDict* dictionary = nullptr;
  std::int32_t beam = 2500;
  std::uint32_t maxActive = 10000;  // slots
  std::uint32_t latticeBeam = 2500;
  bool isBackward = false;
  // Also "#", not only the pause, counts as staying in a final state.
  bool countsBoundaryUnit = false;
  std::uint32_t boundaryEntry = 0;
  std::size_t maxLatticeBytes = SearchLattice::Options().maxBytes;
  bool keepsTimes = false;  // of words: see SearchLattice::Options
  // What only some spaces look at.
  std::uint32_t nbrSentences = 5;  // how many the result or a second pass is to have
  bool keepsAlignments = false;    // which unit each frame of a word was spent in
};

class IFstSearchSpace {
 public:
  virtual ~IFstSearchSpace() = default;

  virtual std::uint32_t framesPerStep() const noexcept = 0;
  // Forgets the last utterance.
  virtual void Reset() noexcept = 0;
  virtual void Start(FstSearchSettings settings, std::uint32_t step) = 0;
  virtual void Process(std::uint32_t step, ScoreSource& scores) = 0;
  // Ends the search: the lattice is closed. False when no path is complete. Once is enough; asked
  // again it gives the same answer.
  virtual bool Close() = 0;
  virtual const SearchLattice& lattice() const noexcept = 0;
  // How long the best path has been silent in a final state.
  virtual std::uint32_t GetSilentFrames() const noexcept = 0;
  // The lattice grew too large: the search has ended.
  virtual bool IsLimitExceeded() const noexcept = 0;
  // Places in the network in which a path was, added up over all steps: the work done.
  virtual std::uint64_t GetNbrSlotsVisited() const noexcept = 0;
  // Lets the network go, the lattice and all memory.
  virtual void Release() noexcept = 0;
};

// One frame a step, or two that share their scores.
template <std::uint32_t FramesPerStep>
class FstSearchSpace final : public IFstSearchSpace {
 public:
  FstSearchSpace();
  ~FstSearchSpace() override;

  std::uint32_t framesPerStep() const noexcept override { return FramesPerStep; }
  void Reset() noexcept override;
  void Start(FstSearchSettings settings, std::uint32_t step) override;
  void Process(std::uint32_t step, ScoreSource& scores) override;
  bool Close() override;
  const SearchLattice& lattice() const noexcept override { return lattice_; }
  std::uint32_t GetSilentFrames() const noexcept override {
    return FramesPerStep * nbrSilentSteps_;
  }
  bool IsLimitExceeded() const noexcept override { return isLimitExceeded_; }
  std::uint64_t GetNbrSlotsVisited() const noexcept override { return nbrSlotsVisited_; }
  void Release() noexcept override;

 private:
  using Cost = std::int32_t;
  static constexpr Cost kIdle = SlotMover<FramesPerStep>::kIdle;
  static constexpr std::size_t kAlignment = 64;  // a line of the cache

  static constexpr std::size_t RoundUp(std::size_t size) noexcept {
    return (size + kAlignment - 1) & ~(kAlignment - 1);
  }

  struct Node;
  // Its slots lie behind it. With up to three units, all of it is in one line of the cache.
  struct Arc {
    Node* target;  // null until somebody gets there
    fst::StateId targetState;
    fst::Label output;
    std::int32_t weight;
    std::uint16_t input;
    std::uint8_t nbrUnits;
    bool isLive : 1;
    bool leadsOn : 1;        // the target is simple
    std::uint8_t flags : 4;  // the highest ones of the state where it begins

    FourSlots* slots() noexcept { return reinterpret_cast<FourSlots*>(this + 1); }
    FourSlots& SlotsAround(std::uint32_t slot) noexcept {
      return slot < kNbrLanes ? *slots() : slots()[slot / kNbrLanes];
    }
    Cost& cost(std::uint32_t slot) noexcept { return SlotsAround(slot).costs[slot % kNbrLanes]; }
    std::uint32_t& back(std::uint32_t slot) noexcept {
      return SlotsAround(slot).backs[slot % kNbrLanes];
    }
    UnitId& unit(std::uint32_t slot) noexcept { return SlotsAround(slot).units[slot % kNbrLanes]; }
    Cost endCost() noexcept { return cost(nbrUnits); }
    bool IsEntered() noexcept { return cost(0) != kIdle; }
    static std::size_t SizeOf(std::uint32_t nbrUnits) noexcept {
      return RoundUp(sizeof(Arc) + FourSlots::NbrFor(nbrUnits) * sizeof(FourSlots));
    }
  };
  struct Epsilon {
    fst::StateId target;
    fst::Label output;
    std::int32_t weight;
  };
  // A state of the network that was entered. Its arcs and its epsilon arcs lie behind it.
  struct Node {
    fst::StateId state;
    std::uint32_t flags;
    std::uint32_t nbrArcs;
    std::uint32_t nbrEpsilons;
    bool isSimple;          // one arc, and no other way to go on or to end
    std::uint32_t arcSize;  // all are given as much as the largest needs
    std::size_t blockSize;
    Epsilon* epsilons;
    std::uint32_t step;     // when it was last entered
    Cost cost;              // with which it was entered then
    std::uint32_t lattice;  // its lattice state of then; kNone: nobody needs one. See LatticeBefore
    std::uint32_t order;    // among the nodes with epsilon arcs; others come behind them
    std::uint32_t nbrWaiting;
    Node* bestFrom;  // whose epsilon arc brought the cost; null: a word did

    Arc& arc(std::uint32_t i) noexcept {
      auto* const arcs = reinterpret_cast<std::byte*>(this) + RoundUp(sizeof(Node));
      return *reinterpret_cast<Arc*>(arcs + std::size_t{i} * arcSize);
    }
  };

  Node* FindOrExpand(fst::StateId state);
  Node* Expand(fst::StateId state);
  static bool IsDeadEnd(const Node& node) noexcept {
    return node.nbrArcs == 0 && node.nbrEpsilons == 0 &&
           (node.flags & fst::FSTFlagStateIsFinal) == 0;
  }
  void Free(Node* node) noexcept;
  void FreeIdle();

  void Enter(Node& node, Cost cost);
  // Where a good path goes on without a unit; null when the path isn't good enough there.
  Node* TargetOf(const Node& node, const Epsilon& epsilon) const;
  // Lets paths go on along epsilon arcs, and sorts the states that have some.
  void Settle();
  // The lattice state of a simple state. Only its arc knows it: paths go from arc to arc there,
  // without a look at the state between them.
  static std::uint32_t LatticeBefore(Arc& arc) noexcept {
    return arc.IsEntered() ? arc.back(0) : SearchLattice::kNone;
  }
  // Whether somebody who is there already is better than one who enters.
  bool IsTaken(Arc& arc, Cost cost) const noexcept;
  void EnterArcs(Node& node);
  // `from`: in the lattice. Whether somebody enters can't be foreseen either. REQUIRES: `live_` has
  // room.
  void EnterArc(Arc& arc, bool isEntered, Cost cost, std::uint32_t from) noexcept;
  void WriteEnd(Arc& arc, std::uint32_t to);
  // From the states that were entered, paths go on in their arcs; the lattice tells where they come
  // from.
  void GoOn(std::uint32_t frame);

  void Propagate();
  void ComputeThreshold();
  void LimitPaths();
  void EndWords();
  void SweepLattice();

  FstSearchSettings settings_;
  SearchLattice lattice_;
  BlockPool memory_{std::pmr::new_delete_resource(), kAlignment};
  boost::unordered_flat_map<fst::StateId, Node*> nodes_;
  std::size_t nodeBytes_ = 0;
  std::size_t mostNodeBytes_ = 0;           // then idle ones go
  RecordList<Arc*> live_;                   // those in which somebody is
  RecordList<Cost> costs_;                  // of all slots of live arcs
  std::size_t mostSlots_ = 0;               // of an arc
  RecordList<Arc*> wordEnds_;               // those whose end a good path reached in this step
  RecordList<Arc*> simpleEnds_, lateEnds_;  // see EndWords
  RecordList<Node*> entered_;               // in this step
  std::vector<Node*> branched_;             // of these, those with epsilon arcs
  std::vector<Node*> sorted_;

  FrameScores scores_;
  Cost best_ = 0;  // of this step, relative to the last one's
  std::uint32_t nbrLiveSlots_ = 0;
  Cost normaliser_ = 0;     // the best of the last step
  Cost threshold_ = 0;      // worse paths are dropped
  std::int64_t total_ = 0;  // the sum of all normalisers
  std::uint64_t nbrSlotsVisited_ = 0;
  std::uint32_t step_ = 0;  // the first one is 1
  std::uint32_t nbrSilentSteps_ = 0;
  bool isLimitExceeded_ = false;
  bool isClosed_ = false;
};

}  // namespace tessal

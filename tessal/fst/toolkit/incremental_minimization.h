// The smallest FST of a changing set of sequences.
//
// Adding or removing a sequence changes the states along its path and no others. When the set holds
// "ab" and "cb", the state behind a and that behind c are one:
//
//   0 -a-> 1 -b-> 2 (final)
//     -c-> 1
//
// To add "abb", a way that only "a" takes is needed. Copies of the states 1 and 2 are changed, from
// the end to the beginning, and each is looked up among all states: an equal one takes its place.
// Here nothing is equal:
//
//   0 -a-> 3 -b-> 4 (final) -b-> 2 (final)
//     -c-> 1 -b-> 2
//
// Removing works the same way. As soon as a state on the path stays the state that it was, those
// before it need no look.
//
// All memory is taken before the first change, so that a change which fails leaves everything as it
// was.
#pragma once

#include <boost/unordered/unordered_flat_set.hpp>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/fst.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/fst/toolkit/arc_list.h"

namespace tessal::fst {

// It can be read as any FST between two changes. Fetched states stay as they are; ids are good
// until the next change, but for that of the initial state, which is always 0. No state has a
// weight. All are FSTFlagStateIsTagged: sequences consist of words, between which a search expects
// pauses.
class FSTIncrementalMinimization final : public FST {
 public:
  explicit FSTIncrementalMinimization(Ref<FSTStatePool> pool = {});
  // Reads what FillBuffer wrote.
  static Ref<FSTIncrementalMinimization> FromStored(const StoredFST& stored,
                                                    Ref<FSTStatePool> pool);

  // Returns false, and changes nothing, when the sequence is there already.
  bool AddSequence(std::span<const FSTLabels> sequence);

  enum class Match {
    Whole,     // sequences of just the given length
    Beginning  // longer ones too, whatever follows
  };
  struct Removed {
    std::uint32_t nbrSequences = 0;
    // The input labels of all removed sequences, each as often as it stood there. So whoever counts
    // how many sequences use a label knows when none is left.
    std::vector<Label> labels;
  };
  // Removes every sequence that has one of the alternatives at each position: those of position p
  // end before alternatives[ends[p]], where those of the next begin. When memory runs out, some of
  // them may be gone.
  Removed RemoveSequences(std::span<const FSTLabels> alternatives,
                          std::span<const std::uint32_t> ends, Match match = Match::Whole);

  // Numbers the states anew when some ids are no longer in use. GetMaxStateId tells whether that
  // was so: it is smaller then.
  void GarbageCollection();

  StateId GetInitialStateId() override { return kInitial; }
  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;
  StateId GetMaxStateId() override { return static_cast<StateId>(nodes_.size() - 1); }
  std::vector<std::byte> FillBuffer() override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  static constexpr StateId kInitial = 0;

  struct Node {
    ArcList arcs;
    std::uint32_t nbrEntrances = 0;  // arcs that lead here
    bool isFinal = false;
    bool isInUse = true;
  };
  struct HashNode {
    const std::vector<Node>* nodes;
    std::size_t operator()(StateId id) const noexcept {
      return (*nodes)[id].arcs.hash() + ((*nodes)[id].isFinal ? 1 : 0);
    }
  };
  struct SameNode {
    std::vector<Node>* nodes;
    bool operator()(StateId a, StateId b) const {
      return a == b || ((*nodes)[a].isFinal == (*nodes)[b].isFinal &&
                        HaveSameArcs((*nodes)[a].arcs, (*nodes)[b].arcs));
    }
  };
  // A state on the path of a sequence, and the place of the arc that leads on.
  struct Step {
    StateId state;
    std::uint32_t arc;
  };

  bool Has(StateId id) const noexcept { return id < nodes_.size() && nodes_[id].isInUse; }
  StateId NewNode(ArcList arcs, bool isFinal);
  ArcList TakeNewArcs() noexcept;
  StateId Copy(StateId id);
  void Free(StateId id);
  StateId Register(StateId id) noexcept;
  StateId Settle(StateId id);
  void AddArc(StateId id, const FSTLabels& labels, StateId target);
  void Redirect(const Step& step, StateId target);

  std::size_t Follow(std::span<const FSTLabels> sequence);
  void PreparePath(std::size_t nbrNewLabels);
  template <class Change>
  void ChangePath(const Change& change);
  StateId AddRest(std::span<const FSTLabels> rest);
  std::vector<std::vector<FSTLabels>> FindSequences(std::span<const FSTLabels> alternatives,
                                                    std::span<const std::uint32_t> ends,
                                                    Match match);
  bool RemoveSequence(std::span<const FSTLabels> sequence);

  std::vector<Node> nodes_;
  std::vector<StateId> unused_;
  // Finds the state that is equal to another. All are here but the initial one, which has no equal.
  boost::unordered_flat_set<StateId, HashNode, SameNode> register_;

  // The states of the sequence that is added or removed, as far as they exist, from the initial one
  // on. Those from nbrOwnSteps_ on are also reached in other ways.
  std::vector<Step> path_;
  std::size_t nbrOwnSteps_ = 0;
  // For the states that the change makes, the first one last.
  std::vector<ArcList> newArcs_;
};

}  // namespace tessal::fst

// What a search remembers of its paths: a graph of the places where words meet.
//
// A state stands for a state of the search network at a frame; an arc says which word led there
// from where, and what it cost. Only arcs that can still become a part of a good path are kept:
// from time to time the search names the states in which its live paths began, and everything goes
// that doesn't lead there, or only at a much higher cost than the best way.
//
//   AddState  AddArc ...  BeginSweep Keep ... Sweep NewIdOf ...   (during the search)
//   BeginSweep Keep ... Close Sweep                               (at its end)
//   FindLatticePaths (lattice_paths.h)                            (then)
//
// A long utterance over thousands of words would fill any memory: in noise they all fit, and may
// all end in each frame. When the lattice has become large, sweeps keep less of it, step by step,
// and at last only the best way to each state. The best sentence always stays.
//
// Arcs hang on the state to which they lead. States are numbered in topological order: an arc never
// leads to an older state. Most of them are soon forgotten, so little is done for each: it is put
// behind the others, and a sweep moves together what it keeps, which gives it new numbers.
#pragma once

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "tessal/distance/phones/phonetic_tree.h"
#include "tessal/fst/arc.h"
#include "tessal/platform/select.h"
#include "tessal/search/fst/falling_set.h"
#include "tessal/search/fst/record_list.h"

namespace tessal {

class SearchLattice {
 public:
  using StateId = std::uint32_t;
  using ArcId = std::uint32_t;
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  static constexpr StateId kStart = 0;  // nothing leads there

  struct Options {
    std::uint32_t beam = 2500;  // how much worse than the best way an arc may be
    // With more, the search ends. From a quarter of it on, sweeps keep less.
    std::size_t maxBytes = 256 << 20;
    // A word that is said at another time is another word, so that the lattice keeps all times at
    // which it may have been said.
    bool keepsTimes = false;
  };
  struct State {
    std::int64_t cost = 0;      // of the best path that reaches it
    std::uint64_t history = 0;  // of the words that lead there
    std::uint32_t frame = 0;    // a boundary between frames
    std::uint32_t flags = 0;    // of the state of the network
    ArcId firstArc = kNone;     // into it
    std::uint32_t nbrArcs = 0;  // that were added
  };
  struct Arc {
    ArcId next = kNone;
    StateId from = kNone;
    fst::Label output = 0;
    fst::Label input = 0;     // an entry of the dictionary, or a special label
    std::int32_t cost = 0;    // what it adds to the cost of `from`
    std::int32_t weight = 0;  // the part of it that the grammar asks
  };

  void SetOptions(const Options& options) noexcept {
    options_ = options;
    beam_ = options.beam;
  }

  // From now on, states are added at this frame, and arcs lead only to these.
  void BeginStep(std::uint32_t frame) noexcept {
    byHistory_.clear();
    frame_ = frame;
    time_ = options_.keepsTimes ? std::uint64_t{frame} << 32 : 0;
    largestFrame_ = std::max(largestFrame_, frame);
  }
  StateId AddState(std::uint32_t flags);
  // AddState and AddArc at once: quicker, and most states get no other arc.
  StateId AddStateBehind(StateId from, std::uint32_t flags, fst::Label input, fst::Label output,
                         std::int32_t weight, std::int64_t cost) {
    const auto arc = static_cast<ArcId>(arcs_.size());
    const StateId id = nbrStates();
    arcs_.MakeRoom(1);
    arcs_.Add({.next = kNone,
               .from = from,
               .output = output,
               .input = input,
               .cost = static_cast<std::int32_t>(cost - states_[from].cost),
               .weight = weight});
    states_.MakeRoom(1);
    states_.Add({.cost = cost,
                 .history = KeyOf(from, output),
                 .frame = frame_,
                 .flags = flags,
                 .firstArc = arc,
                 .nbrArcs = 1});
    return id;
  }
  // The one that was added last, to which nothing leads yet.
  void TakeBackState() noexcept { states_.Resize(states_.size() - 1); }
  // Whether the search has to end.
  bool IsFull() const noexcept { return GetBytesInUse() > options_.maxBytes; }
  // An arc that tells the same words as one that is there replaces it when it is cheaper, or as
  // cheap but says a word that the other doesn't. `cost`: of the whole path. Returns kNone when the
  // arc isn't wanted. REQUIRES: `to` was added since the last BeginStep, and nothing is added to
  // `from` any more.
  ArcId AddArc(StateId to, StateId from, fst::Label input, fst::Label output, std::int32_t weight,
               std::int64_t cost);
  // The unit of each frame, if it is to be kept.
  void SetAlignment(ArcId id, std::vector<UnitId> alignment);

  // A sweep keeps what leads to the states named in between. Little changes where all live paths
  // have long been the same, so it looks only at the newest states: every second time at twice as
  // many, every fourth time at four times as many, and so on. The last one looks at all, and so
  // does one that keeps less than the one before.
  static constexpr std::uint32_t kStepsBetweenSweeps = 10;
  void BeginSweep(bool isLast = false);
  void Keep(StateId state) noexcept { kept_.Insert(state); }
  void Sweep();
  // The number that a state has got which the last sweep kept.
  StateId NewIdOf(StateId state) const noexcept {
    const StateId newId = newIds_[state];
    return state < firstSwept_ ? state : newId;
  }

  // Ends the search: paths may end in the states that were named since BeginSweep. Returns whether
  // there are any.
  bool Close();
  // Where paths end.
  const std::vector<StateId>& ends() const noexcept { return ends_; }

  const State& state(StateId id) const noexcept { return states_[id]; }
  const Arc& arc(ArcId id) const noexcept { return arcs_[id]; }
  // Empty when it wasn't kept.
  std::span<const UnitId> AlignmentOf(ArcId id) const noexcept {
    return id < alignments_.size() ? std::span(alignments_[id]) : std::span<const UnitId>();
  }
  std::uint32_t GetLargestFrame() const noexcept { return largestFrame_; }
  StateId nbrStates() const noexcept { return static_cast<StateId>(states_.size()); }

 private:
  static constexpr std::int64_t kOneWay = -1;
  static constexpr std::int64_t kFar = std::numeric_limits<std::int64_t>::max() / 4;

  struct WordsInto {
    StateId state;
    std::uint64_t history;
    friend bool operator==(const WordsInto&, const WordsInto&) = default;
    friend std::size_t hash_value(const WordsInto& words) noexcept {
      return static_cast<std::size_t>(words.history ^ words.state * 0x9E3779B97F4A7C15);
    }
  };

  // What a sweep finds out about a state.
  struct Mark {
    std::int64_t ahead = kFar;  // the best cost from here to a live path; kFar: it begins here
    std::int64_t best = kFar;   // of the best live path through here
  };

  // Returns whether it became narrower.
  bool AdaptBeam() noexcept;
  // How many arcs lead to older states than this one. REQUIRES: a sweep has looked at these.
  ArcId CountArcsBefore(StateId state) const noexcept;
  // Those into this state that the sweep doesn't keep. The others name the states to keep.
  void DropArcs(StateId id) noexcept;
  std::size_t GetBytesInUse() const noexcept;
  static constexpr std::uint64_t Mix(std::uint64_t hash, std::uint64_t value) noexcept {
    hash = (hash ^ value) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 32;
    return hash * 0xD6E8FEB86659FD93;
  }
  // Which words a path has said. An arc without a word says nothing new.
  std::uint64_t KeyOf(StateId from, fst::Label output) const noexcept {
    const std::uint64_t history = states_[from].history;
    return Select(fst::IsWordLabel(output), Mix(history, output | time_), history);
  }
  // The arc into the state that tells these words; kNone: none.
  ArcId FindArc(StateId to, std::uint64_t key) const noexcept;
  // Makes it possible to find the arc that is about to be added.
  void NoteArc(StateId to, std::uint64_t key, ArcId id);

  Options options_;
  RecordList<State> states_;
  RecordList<Arc> arcs_;
  std::vector<std::vector<UnitId>> alignments_;  // by arc; those behind the last one are empty
  // The arcs of this step into states that have many.
  boost::unordered_flat_map<WordsInto, ArcId> byHistory_;
  std::vector<StateId> ends_;
  std::uint32_t nbrSweeps_ = 0;
  StateId firstSwept_ = 0;  // older ones stay as they are
  // By n: the first state that was added after the last sweep whose number 2^n divides.
  StateId addedSince_[34] = {};
  // From the first swept state on.
  FallingSet kept_;
  std::vector<Mark> marks_;
  std::vector<StateId> newIds_;     // of those that were kept
  RecordList<StateId> keptStates_;  // from the newest to the oldest
  RecordList<Arc> keptArcs_;        // into these
  std::vector<std::vector<UnitId>> keptAlignments_;
  std::int64_t beam_ = 0;  // of sweeps now; kOneWay: only the best way to each state stays
  std::uint32_t frame_ = 0;
  std::uint64_t time_ = 0;  // what it adds to the words that end there
  std::uint32_t largestFrame_ = 0;
};

}  // namespace tessal

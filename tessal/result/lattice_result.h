// All that a search found likely, as a graph: states lie between words, arcs are words.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/fst/fst.h"
#include "tessal/result/result.h"

namespace tessal {

// What a finished search tells of its lattice. The lattice is an FST that reads forward in time,
// with entries of the dictionary as input labels, words and tags as output labels; an arc weighs
// more than an FST can say.
class ISearchLattice {
 public:
  struct Arc {
    fst::StateId target = fst::kNoState;
    fst::Label entry = fst::kLabelNoInput;  // of the dictionary, or one of the special labels
    fst::Label label = 0;
    fst::Weight weight = 0;         // of its frames and of the grammar
    fst::Weight grammarWeight = 0;  // of the grammar alone
    // One acoustic state for each frame, where the search knows it; else none.
    std::vector<std::uint16_t> alignment;
  };

  virtual ~ISearchLattice() = default;
  // Without an initial state: the search found no way to the end.
  virtual fst::FST& BorrowFst() = 0;
  virtual std::uint32_t GetFrame(fst::StateId state) const = 0;
  virtual std::vector<Arc> FetchArcs(fst::StateId state) const = 0;
};

// The result copies the lattice: search, dictionary and grammar may change afterwards.
class LatticeResult final : public IResult {
 public:
  struct Arc {
    std::uint32_t target = 0;  // the number of a state
    fst::Weight weight = 0;
    fst::Weight grammarWeight = 0;
    std::uint32_t word = 0;           // the low word of its user id; of a tag its label
    std::optional<std::string> text;  // how the word is written, or the tag's name
    CtxUserId userId{0, 0};
    std::int32_t phone = 0;             // in the middle of the arc's states; below 0: no states
    std::vector<std::uint16_t> states;  // one for each frame where that is known, else each once
  };
  struct State {
    std::uint32_t flags = 0;  // fst::FSTFlagState...
    std::uint32_t frame = 0;
    std::vector<Arc> arcs;
  };

  // `dict` is that of the search. `context` tells the words; it is the one that the host knows.
  LatticeResult(ISearchLattice& lattice, const HMMDict& dict, Ref<ICtx> context);

  // State 0 is the initial one. Arcs lead to later states, or back to their own.
  std::size_t GetNbrStates() const noexcept { return states_.size(); }
  // Throws an ArgError unless index < GetNbrStates().
  const State& BorrowState(std::size_t index) const;

  ICtx* BorrowCtx() const override { return context_.get(); }
  Times GetTimesMs() const override;
  FxFrames GetFxFrameIndices() const override;

 private:
  Ref<ICtx> context_;
  std::vector<State> states_;
};

}  // namespace tessal

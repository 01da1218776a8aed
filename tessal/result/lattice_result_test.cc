/*
 * These tests read an FST through a small lattice class and compare what LatticeResult makes of it
 * with the FST itself. State ids serve as frames, so the frame of a result state tells which
 * source state it came from. One test checks order and completeness on 100 random acyclic FSTs.
 * Another builds four arcs by hand and checks text, word, user id and HMM states, and the last one
 * takes an FST without states.
 */
#include "tessal/result/lattice_result.h"

#include <gtest/gtest.h>

#include <set>

#include "tessal/context/grammarinfo/ext_info.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/random_fst.h"

namespace tessal {
namespace {

// A lattice over any FST: a state's frame is its id, and grammar weights are twice the weights.
class FstLattice final : public ISearchLattice {
 public:
  explicit FstLattice(Ref<fst::FST> fst) : fst_(std::move(fst)) {}
  fst::FST& BorrowFst() override { return *fst_; }
  std::uint32_t GetFrame(fst::StateId state) const override { return state; }
  std::vector<Arc> FetchArcs(fst::StateId state) const override {
    std::vector<Arc> arcs;
    for (const fst::FSTArc& arc : fst_->FetchState(state, fst::kQueryAny).Arcs()) {
      // Twice the weight makes the two weights differ wherever the weight isn't 0, so a result
      // that mixed them up would be noticed.
      arcs.push_back({arc.target, arc.input, arc.output, arc.weight, 2 * arc.weight, alignment});
    }
    return arcs;
  }
  // Every fetched arc gets a copy of this. While it is empty, the states of an arc are expected
  // from the dictionary; once it is filled, they are expected from here.
  std::vector<std::uint16_t> alignment;

 private:
  Ref<fst::FST> fst_;
};

// A context whose grammar names one tag.
class GrammarDouble final : public CtxDouble, public ICtxFstView {
 public:
  // The tag's label is what the test expects in the user id of the arc, {0, 0x40000005}, and not
  // the pair {0, 9} given here.
  GrammarDouble() { info_.AddTag(0x40000005, "city", {0, 9}); }
  SearchFst FetchSearchFst() override { return {}; }
  const HMMDict* BorrowHmmDict() const override { return nullptr; }
  const IExtInfo* BorrowExtInfo() const override { return &info_; }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return &info_; }
  bool HasRules() const override { return false; }

 protected:
  // The cast has to come before the conversion to void*, because the ICtxFstView base may lie at
  // another address than the object. Other ids get null.
  void* QueryInterfaceById(InterfaceId id) override {
    return id == ICtxFstView::kInterfaceId ? static_cast<ICtxFstView*>(this) : nullptr;
  }

 private:
  ExtInfo info_;
};

TEST(LatticeResultTest, HoldsTheLatticeInTheOrderOfTime) {
  HMMDict dict(nullptr);
  for (std::uint16_t i = 0; i < 6; ++i) dict.AddUnitSequence(std::vector<std::uint16_t>{i, 7});
  for (std::uint32_t seed = 0; seed < 100; ++seed) {
    const Ref<fst::FSTFlat> fst = fst::MakeRandomFST(seed, fst::AcyclicFST());
    FstLattice lattice(fst);
    const LatticeResult result(lattice, dict, NewRef<CtxDouble>());
    ASSERT_EQ(result.GetNbrStates(), fst->NbrStates());
    // Result indexes are new numbers: index 0 belongs to the initial state, whatever its id is.
    ASSERT_EQ(result.BorrowState(0).frame, fst->GetInitialStateId());
    std::set<std::uint32_t> seen;
    for (std::uint32_t i = 0; i < result.GetNbrStates(); ++i) {
      const LatticeResult::State& state = result.BorrowState(i);
      // No frame twice and as many states as in the FST together mean that each source state is
      // there exactly once.
      ASSERT_TRUE(seen.insert(state.frame).second) << "twice in the result";
      const fst::FSTState source = fst->FetchState(state.frame, fst::kQueryAny);
      // The mask lets the bits 31, 30 and 28 through. A result state with other bits set would
      // fail here.
      ASSERT_EQ(state.flags, source.flags() & 0xD0000000);
      ASSERT_EQ(state.arcs.size(), source.Arcs().size());
      for (std::size_t k = 0; k < state.arcs.size(); ++k) {
        const LatticeResult::Arc& arc = state.arcs[k];
        // Arcs lead to higher indexes, so one pass from 0 upwards meets a state after all states
        // with arcs to it. This can be asked for because the FSTs have no cycles.
        ASSERT_GT(arc.target, i);
        ASSERT_EQ(result.BorrowState(arc.target).frame, source.Arcs()[k].target);
        ASSERT_EQ(arc.weight, source.Arcs()[k].weight);
        ASSERT_EQ(arc.grammarWeight, 2 * arc.weight);
      }
    }
  }
}

TEST(LatticeResultTest, TellsWhatArcsMean) {
  const Ref<GrammarDouble> ctx = NewRef<GrammarDouble>();
  ctx->words[3] = {"three", {1, 33}};
  Ref<fst::FSTFlat> fst;
  {
    fst::FSTFlatBuilder builder;
    // Starting at 1 makes ids and indexes differ: state 1 becomes index 0.
    builder.SetInitialState(1);
    builder.AddArc(1, {2, 1, 3, 5});
    builder.AddArc(1, {2, 0, fst::FST_LABEL_EPSILON, 6});
    // An arc without input that has the tag's label with the bit 0x20000000 set as well. The
    // result is expected to give the label without that bit.
    builder.AddArc(1, {2, fst::kLabelNoInput, 0x60000005, 7});
    // An arc from state 1 to itself, so its target in the result is index 0, that of the state it
    // leaves.
    builder.AddArc(1, {1, 1, 0, 0});
    builder.AddState(2, fst::FSTFlagStateIsFinal);
    fst = builder.Finish();
  }
  FstLattice lattice(fst);
  std::optional<HMMDict> dict(std::in_place, nullptr);
  dict->AddUnitSequence(std::vector<std::uint16_t>{4});
  dict->AddUnitSequence(std::vector<std::uint16_t>{5, 6});
  const LatticeResult result(lattice, *dict, ctx);
  // The reversed dictionary is a temporary that is gone after this statement, so the result can't
  // go back to it later.
  const LatticeResult backward(lattice, HMMDict(*dict, HMMDICT_FLAG_REVERSED), ctx);
  // Set after the first two results are made, so `aligned` alone is expected to show 5, 5, 6.
  lattice.alignment = {5, 5, 6};
  const LatticeResult aligned(lattice, *dict, ctx);
  dict.reset();  // the result needs neither dictionary nor words any more
  ctx->words.clear();

  ASSERT_EQ(result.GetNbrStates(), 2u);
  const std::vector<LatticeResult::Arc>& arcs = result.BorrowState(0).arcs;
  ASSERT_EQ(arcs.size(), 4u);
  EXPECT_EQ(arcs[0].text, "three");
  // The word is the 33 from the user id {1, 33}, not the label 3 on the arc.
  EXPECT_EQ(arcs[0].word, 33u);
  EXPECT_EQ(arcs[0].userId, (CtxUserId{1, 33}));
  EXPECT_EQ(arcs[0].states, (std::vector<std::uint16_t>{5, 6}));
  EXPECT_EQ(backward.BorrowState(0).arcs[0].states, arcs[0].states) << "the lattice reads forward";
  EXPECT_EQ(aligned.BorrowState(0).arcs[0].states, (std::vector<std::uint16_t>{5, 5, 6}));

  // An epsilon output gives no text at all, which is different from an empty one.
  EXPECT_EQ(arcs[1].text, std::nullopt);
  EXPECT_EQ(arcs[1].word, fst::FST_LABEL_EPSILON);
  EXPECT_EQ(arcs[1].userId, (CtxUserId{0, 0}));
  EXPECT_EQ(arcs[1].states, std::vector<std::uint16_t>{4});

  EXPECT_EQ(arcs[2].text, "city");
  EXPECT_EQ(arcs[2].word, 0x40000005u);
  EXPECT_EQ(arcs[2].userId, (CtxUserId{0, 0x40000005}));
  EXPECT_EQ(arcs[2].phone, -1);
  EXPECT_TRUE(arcs[2].states.empty());
  EXPECT_EQ(arcs[3].target, 0u);

  EXPECT_THROW(result.BorrowState(2), ArgError);
  EXPECT_THROW(result.GetTimesMs(), NotSupportedError);
}

TEST(LatticeResultTest, IsEmptyWhenTheSearchFoundNoWay) {
  // Nothing was added to the builder, so there is no initial state to begin with.
  FstLattice lattice(fst::FSTFlatBuilder().Finish());
  const LatticeResult result(lattice, HMMDict(nullptr), NewRef<CtxDouble>());
  EXPECT_EQ(result.GetNbrStates(), 0u);
}

}  // namespace
}  // namespace tessal

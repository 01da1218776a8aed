/*
 * Checks that FSTs put together by the builder are fetched, stored, read back and changed as
 * promised. Small ones made by hand pin down the order of arcs, the flags and the stored words.
 * Random ones, repeatable by their seed, cover shapes that nobody would write out. Stored forms
 * are read back through FSTCreateFromBuffer, so the choice of the reader is tested along with the
 * reader.
 */
#include "tessal/fst/flat.h"

#include <gtest/gtest.h>

#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

TEST(FSTFlatTest, BuilderTakesStatesAndArcsInAnyOrder) {
  FSTFlatBuilder builder;
  builder.AddArc(9, {7, 1, 1, 0});
  builder.AddArc(7, {9, 5, 6, 1});
  // Added after an ordinary arc of the same state, so Finish has to move it to the front.
  builder.AddArc(9, {9, FST_LABEL_EPSILON, 2, 3});
  builder.AddArc(7, {9, 4, 6, 1});
  // State 9 exists already through its arcs; this gives it flags and weight and must leave the
  // arcs alone. State 7 is never added and gets no flags.
  builder.AddState(9, FSTFlagStateIsFinal | FSTFlagStateHasEpsilonArcs, -3);
  builder.SetInitialState(7);
  const Ref<FSTFlat> flat = builder.Finish();

  const FSTState first = flat->FetchState(7, kQueryAny);
  ASSERT_EQ(first.Arcs().size(), 2u);
  // Label 5 stays before 4: the builder keeps the order of adding and doesn't sort.
  EXPECT_EQ(first.Arcs()[0].input, 5u);
  EXPECT_EQ(first.Arcs()[1].input, 4u);
  EXPECT_EQ(first.flags(), 0u);
  EXPECT_EQ(flat->GetStateFlags(9), FSTFlagStateIsFinal | FSTFlagStateHasEpsilonArcs);
  EXPECT_EQ(flat->GetFinalStateWeight(9), -3);
  EXPECT_EQ(flat->FetchState(9, kQueryHasEpsilonArcs).EpsilonArcs().size(), 1u);
  // A gap inside the dense table, which has the ids 0 to 9.
  EXPECT_FALSE(flat->FetchState(8, kQueryAny));
  EXPECT_FALSE(flat->FetchState(kNoState, kQueryAny));
  EXPECT_EQ(flat->GetMaxStateId(), 9u);
  EXPECT_EQ(flat->GetMaxBranchFactor(), 2u);

  // Finish has emptied the builder, the initial id included, so state 7 alone isn't enough.
  builder.AddState(7);  // no longer the initial one
  EXPECT_THROW(builder.Finish(), DataError);
  EXPECT_FALSE(FSTFlatBuilder().Finish()->FetchState(0, kQueryAny));
}

TEST(FSTFlatTest, StoredFormIsAsDocumented) {
  FSTFlatBuilder builder;
  builder.AddState(9, FSTFlagStateIsFinal, 3);
  builder.AddState(7);
  builder.AddArc(7, {9, 5, 6, 1});
  builder.SetInitialState(7);
  // State 7 comes first although 9 was added first, because a dense FST is written by id.
  const std::uint32_t expected[] = {7, 2, 1, 1, 7, 1, 0, 0, 9, 0, 0x80000000, 3, 9, 5, 6, 1};
  const std::vector<std::byte> buffer = builder.Finish()->FillBuffer();
  ASSERT_EQ(buffer.size(), kFSTHeaderSize + sizeof expected);
  EXPECT_EQ(std::memcmp(&buffer[kFSTHeaderSize], expected, sizeof expected), 0);
}

TEST(FSTFlatTest, AnyFSTIsStoredAndReadBack) {
  for (std::uint32_t seed = 0; seed < 60; ++seed) {
    RandomFSTOptions options = seed % 3 == 0 ? ChainFST() : CyclicFST();
    options.minFinalWeight = -5;
    options.flags = kStateFlags;
    const Ref<FSTFlat> source = MakeRandomFST(seed, options);
    // Storing the view goes through FST::FillBuffer, and so also tests the copy made by FromFST.
    CountingFST view(source);  // has no stored form of its own
    const Ref<FST> read = FSTCreateFromBuffer(view.FillBuffer(), nullptr);
    ASSERT_EQ(DifferenceOf(*source, *read), "") << seed;
    ASSERT_EQ(read->GetInitialStateId(), source->GetInitialStateId()) << seed;
  }
}

TEST(FSTFlatTest, IdsFarApartCostNoMemory) {
  FSTFlatBuilder builder;
  // 0xFFFFFFF0 / 8 is far above 2 + 128, so the ids are kept in sparseIds_; a table by id would
  // need over four billion records.
  builder.AddArc(0xFFFFFFF0, {3, 1, 1, 0});
  builder.AddArc(3, {0xFFFFFFF0, 2, 2, 0});
  builder.SetInitialState(0xFFFFFFF0);
  const Ref<FSTFlat> flat = builder.Finish();
  EXPECT_LT(flat->GetMemoryInfo().own, 2000u);
  EXPECT_EQ(flat->FetchState(0xFFFFFFF0, kQueryAny).id(), 0xFFFFFFF0u);
  EXPECT_FALSE(flat->FetchState(0, kQueryAny));
  EXPECT_FALSE(flat->FetchState(kNoState, kQueryAny));
  const Ref<FST> read = FSTCreateFromBuffer(flat->FillBuffer(), nullptr);
  EXPECT_EQ(DifferenceOf(*flat, *read), "");
}

TEST(FSTFlatTest, ChangingLeavesAloneWhatWasHandedOut) {
  const Ref<FSTFlat> flat = MakeRandomFST(4, WideFST());
  const StateId initial = flat->GetInitialStateId();
  // Holding this state keeps the arc block shared, so SortArcs has to work on a copy.
  const FSTState before = flat->FetchState(initial, kQueryAny);
  const std::vector<FSTArc> arcs(before.Arcs().begin(), before.Arcs().end());

  flat->SortArcs();
  EXPECT_TRUE(flat->properties().Has(kPropertyArcsSorted));
  EXPECT_TRUE(std::ranges::equal(before.Arcs(), arcs));
  EXPECT_TRUE(std::ranges::is_sorted(flat->FetchState(initial, kQueryAny).OtherArcs(), ArcOrder()));
  // The same seed builds the FST once more, as a twin that was never sorted.
  EXPECT_EQ(DifferenceOf(*MakeRandomFST(4, WideFST()), *flat), "");

  flat->EditArcs(initial)[0].weight = 12345;
  EXPECT_FALSE(flat->properties().Has(kPropertyArcsSorted));
  EXPECT_EQ(flat->FetchState(initial, kQueryAny).Arcs()[0].weight, 12345);
  EXPECT_TRUE(std::ranges::equal(before.Arcs(), arcs));
}

TEST(FSTFlatTest, DamagedBuffersGiveErrorsOrFSTs) {
  const std::vector<std::byte> buffer = MakeRandomFST(1, CyclicFST())->FillBuffer();
  EXPECT_GT(ReadDamagedFSTs(buffer, 1, 5000), 1000u);
}

}  // namespace
}  // namespace tessal::fst

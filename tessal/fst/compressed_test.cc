/*
 * Checks the compressed format from both sides: byte by byte for small FSTs worked out by hand,
 * and by comparing random FSTs with what is read back after encoding. Make builds the sources from
 * StateSpecs, and BytesFrom shows the buffer without its header. Further tests cover the limits of
 * the format, the cutting of chain cycles and the properties that outlast a round trip.
 */
#include "tessal/fst/compressed.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "tessal/fst/depth_first.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

using Bytes = std::vector<int>;

// What the buffer holds behind the header, from a word on.
Bytes BytesFrom(FST& fst, std::size_t position) {
  Bytes bytes;
  const std::vector<std::byte> buffer = fst.FillBuffer();
  for (std::size_t i = kFSTHeaderSize + position; i < buffer.size(); ++i) {
    bytes.push_back(std::to_integer<int>(buffer[i]));
  }
  return bytes;
}
// Of an FST without arc table and chain inputs.
constexpr std::size_t kRecordsAt = 28;

// The defaults describe a state that isn't final. An arc is given as target, input, output and
// weight.
struct StateSpec {
  std::uint32_t flags = 0;
  Weight finalWeight = 0;
  std::vector<FSTArc> arcs;
};
// States are numbered in order, and the first is the initial one.
Ref<FSTFlat> Make(const std::vector<StateSpec>& states) {
  FSTFlatBuilder builder;
  for (StateId id = 0; id < states.size(); ++id) {
    builder.AddState(id, states[id].flags, states[id].finalWeight);
    for (const FSTArc& arc : states[id].arcs) builder.AddArc(id, arc);
  }
  builder.SetInitialState(0);
  return builder.Finish();
}

constexpr Label kNone = FST_LABEL_EPSILON;
constexpr std::uint32_t kFinal = FSTFlagStateIsFinal;

TEST(FSTCompressedTest, ExampleIsAsDocumented) {
  const Ref<FSTFlat> source = Make({{0, 0, {{1, 5, 6, 1}}}, {kFinal, 3, {}}});
  const Ref<FSTCompressed> compressed = FSTCompressed::FromFST(*source);
  // The first word is the initial state; the 1 at offset 16 is the largest number of arcs, and two
  // empty table counts follow it. State 1 comes first: final, with a one-byte weight of 3. Then
  // state 0 has one arc of form 0x15: target 0, input 5, output 6 in three bytes, and weight 1.
  EXPECT_EQ(BytesFrom(*compressed, 0), (Bytes{3,    0, 0, 0, 0,    0, 0, 0, 0, 0, 0, 0, 0, 0,
                                              0,    0, 1, 0, 0,    0, 0, 0, 0, 0, 0, 0, 0, 0,  //
                                              0x40, 1, 3, 1, 0x15, 0, 5, 0, 0, 6, 1}));
  // The record of state 1 takes bytes 0 to 2, so state 0 begins at 3.
  EXPECT_EQ(compressed->GetInitialStateId(), 3u);
  EXPECT_EQ(compressed->GetMappedStateId(1), 0u);
  // The source has no state 2.
  EXPECT_EQ(compressed->GetMappedStateId(2), kNoState);
}

TEST(FSTCompressedTest, RecordsOfOneStateAreAsWorkedOutByHand) {
  struct Case {
    const char* name;
    StateSpec state;  // its arcs lead to state 1, which is written first and takes two bytes
    Bytes record;     // but for the target field 00 of each arc
  };
  // In the case of labels that go on, 0x1E stores input 300 and the output whole. 0x09 repeats the
  // input and adds 3 to the weight. 0x15 adds 255 to 300 for input 555, takes 8 from the last
  // output, skipping the epsilon between, and adds 124 to 3: the weight of 300 was clamped to 127.
  const Case cases[] = {
      {"weighs nothing", {kFinal, 0, {}}, {0x40, 0}},
      {"blocked", {kFinal, kWeightBlocked, {}}, {0x40, 5}},
      {"one byte", {kFinal, 127, {}}, {0x40, 1, 0x7F}},
      {"one byte, negative", {kFinal, -128, {}}, {0x40, 1, 0x80}},
      {"two bytes", {kFinal, 128, {}}, {0x40, 2, 0, 0x80}},
      {"three bytes", {kFinal, 32768, {}}, {0x40, 3, 0, 0x80, 0}},
      {"four bytes", {kFinal, -8388609, {}}, {0x40, 4, 0xFF, 0x7F, 0xFF, 0xFF}},
      {"all flags", {kStateFlags, 0, {{1, kNone, kNone, 0}}}, {0x79, 0, 0x00, 0}},
      {"no input", {0, 0, {{1, kLabelNoInput, 9, 0}}}, {1, 0x1C, 0, 0xFF, 0xFF, 0, 0, 9}},
      {"labels go on from the arc before",
       {0, 0, {{1, 300, 0x12345678, 0}, {1, 300, kNone, 3}, {1, 555, 0x12345670, 300}}},
       {3, 0x1E, 0, 1, 0x2C, 0x12, 0x34, 0x56, 0x78,  //
        0x09, 0, 3,                                   //
        0x15, 0, 0xFF, 0x80, 0, 8, 124}},
      {"four arcs",
       {0, 0, {{1, 1, kNone, 0}, {1, 2, kNone, 0}, {1, 3, kNone, 0}, {1, 4, kNone, 0}}},
       {4, 4, 0x10, 0, 1, 0x10, 0, 1, 0x10, 0, 1, 0x10, 0, 1}},
  };
  for (const Case& c : cases) {
    const Ref<FSTFlat> source = Make({c.state, {kFinal, 0, {}}});
    const Ref<FSTCompressed> compressed = FSTCompressed::FromFST(*source);
    Bytes expected = c.record;
    // Without arcs, state 1 can't be reached and isn't written, so the record stands alone.
    // Otherwise the two bytes of state 1 precede it.
    if (!c.state.arcs.empty()) expected.insert(expected.begin(), {0x40, 0});
    EXPECT_EQ(BytesFrom(*compressed, kRecordsAt), expected) << c.name;
    // The cases with flags are all final; a state without flags is no way out, whatever its spec
    // says.
    const Weight weight = c.state.flags == 0 ? kWeightBlocked : c.state.finalWeight;
    EXPECT_EQ(compressed->GetFinalStateWeight(compressed->GetInitialStateId()), weight) << c.name;
  }
}

// 0 -a-> 1 -b-> 2 -c-> 3: the last state of a chain is written like any other.
TEST(FSTCompressedTest, ChainsLeaveOutTheirTargets) {
  // With the arc from 3 back to 0 the FST has a cycle, and the same chain has to be written with a
  // target that lies ahead and a negative weight.
  const auto make = [](bool isCyclic) {
    std::vector<StateSpec> states = {{0, 0, {{1, 300, kNone, 0}}},
                                     {0, 0, {{2, 7, kNone, 0}}},
                                     {0, 0, {{3, 0, kNone, 0}}},
                                     {kFinal, 0, {}}};
    if (isCyclic) states[3].arcs = {{0, 1, 2, -3}};
    return Make(states);
  };
  const Ref<FSTCompressed> acyclic = FSTCompressed::FromFST(*make(false));
  // One of the two inputs of the group; the other one needs its label and a distance.
  EXPECT_EQ(BytesFrom(*acyclic, 24), (Bytes{2,    0,    0, 0, 0x2C, 1, 0, 0, 7, 0, 0, 0,  //
                                            0x40, 0,                                      // 3
                                            1,    0x08, 0,                                // 2
                                            0x80, 0xF1, 7, 6}));                          // 0, 1
  const Ref<FSTCompressed> cyclic = FSTCompressed::FromFST(*make(true));
  // State 3 now takes 10 bytes: its target 13 is the position of state 0, and 0xFF, 0xFD is the
  // weight -3. State 2 moves to 10, which the last chain record names in four bytes, as 0xFD asks
  // for.
  EXPECT_EQ(BytesFrom(*cyclic, 24),
            (Bytes{2,    0,    0,    0,  0x2C, 1, 0, 0, 7,    0,    0, 0,  //
                   0x41, 0,    0x15, 13, 1,    0, 0, 2, 0xFF, 0xFD,        // 3
                   1,    0x08, 0,                                          // 2
                   0x80, 0xFD, 7,    0,  0,    0, 10}));
  // The first byte of a chain record has its high bits set, and these must not be taken for flags.
  EXPECT_EQ(acyclic->GetStateFlags(acyclic->GetMappedStateId(0)), 0u);
  EXPECT_EQ(acyclic->GetFinalStateWeight(acyclic->GetMappedStateId(1)), kWeightBlocked);
}

// Applies to the arcs the same limits as the builder, so that -200 becomes 0 and 200 becomes 127.
// Final weights stay as they are.
Ref<FSTFlat> Clamped(FST& fst) {
  const Ref<FSTFlat> clamped = FSTFlat::FromFST(fst);
  for (const StateId id : SortTopologically(*clamped).finished) {
    for (FSTArc& arc : clamped->EditArcs(id)) arc.weight = std::clamp(arc.weight, 0, 127);
  }
  return clamped;
}

TEST(FSTCompressedTest, ClampsWeightsUnlessThereAreCycles) {
  for (std::uint32_t seed = 0; seed < 30; ++seed) {
    RandomFSTOptions options = seed % 2 == 0 ? AcyclicFST() : CyclicFST();
    options.minWeight = -200;
    options.maxWeight = 200;
    // Final weights aren't clamped, and 70000 needs three bytes.
    options.minFinalWeight = -70000;
    options.maxFinalWeight = 70000;
    // Outputs up to 20000000 can lie further apart than a three-byte difference reaches, which is
    // 8388607; the small ones stay within it.
    options.maxOutput = seed % 3 == 0 ? 20000000 : 9;
    options.percentTags = 10;
    const Ref<FSTFlat> source = MakeRandomFST(seed, options);
    // Asks the FST itself instead of the seed, because the cycle, not the options, decides whether
    // weights are clamped.
    const Ref<FSTFlat> expected = SortTopologically(*source).isCyclic ? source : Clamped(*source);
    ASSERT_EQ(DifferenceOf(*expected, *FSTCompressed::FromFST(*source)), "") << seed;
  }
}

// Long distances, long indexes of the arc table, and chain inputs that only it has.
TEST(FSTCompressedTest, LargeFSTsUseEveryForm) {
  for (const bool isCyclic : {false, true}) {
    RandomFSTOptions options = LargeFST();
    options.isCyclic = isCyclic;
    options.maxOutput = 40;
    // Weights this small survive without clamping, so the source itself can be compared in both
    // rounds.
    options.maxWeight = 1;
    const Ref<FSTFlat> source = MakeRandomFST(5, options);
    const Ref<FSTCompressed> compressed = FSTCompressed::FromFST(*source);
    ASSERT_EQ(DifferenceOf(*source, *compressed), "");

    const std::vector<std::byte> buffer = compressed->FillBuffer();
    // The count of the arc table stands behind the 16 fixed bytes and the word for the largest
    // number of arcs.
    const auto nbrTuples = LoadLe<std::uint32_t>(&buffer[kFSTHeaderSize + 20]);
    // An index above 15 doesn't fit into the form byte, so this many entries call for the longer
    // one.
    EXPECT_GT(nbrTuples, 100u);
    // Counts on all 32 chain inputs being in use; with fewer, the records would begin earlier and
    // the forms below would be read from wrong places.
    const std::size_t records = kFSTHeaderSize + 28 + 12 * nbrTuples + 4 * 32;
    // More than 65535, so that two bytes can't span all distances.
    EXPECT_GT(buffer.size() - records, 70000u);
    std::set<int> forms;
    for (const StateId id : SortTopologically(*source).finished) {
      // The high four bits tell the forms of chain records apart: 8 and 9 use the chain inputs,
      // 0xA the arc table, and 0xF carries a target.
      forms.insert(std::to_integer<int>(buffer[records + compressed->GetMappedStateId(id)]) >> 4);
    }
    for (const int chainForm : {8, 9, 0xA, 0xF})
      EXPECT_TRUE(forms.contains(chainForm)) << chainForm;

    std::uint64_t nbrArcs = FSTCount(*source).nbrArcs;
    // Measured against 16 bytes for an arc and 12 for a state: 1000 arcs and 500 states would make
    // 22000 bytes, and the buffer would have to stay below 8800.
    EXPECT_LT(buffer.size(), (nbrArcs * 16 + source->NbrStates() * 12) * 2 / 5);
  }
}

TEST(FSTCompressedTest, TuplesEnterTheArcTableFromTwelveUsesOn) {
  for (const std::uint32_t uses : {11u, 12u}) {
    std::vector<StateSpec> states(uses + 1);
    states[uses] = {kFinal, 0, {}};
    for (StateId id = 0; id < uses; ++id) {
      // The first arc has the same labels and weight at every state and so is used `uses` times.
      // The input of the second differs from state to state, so it never comes near the threshold.
      // Two arcs also keep the states out of chains.
      states[id].arcs = {{id + 1, 4, 5, 6}, {uses, id + 10, 5, 6}};
    }
    const Ref<FSTFlat> source = Make(states);
    const Ref<FSTCompressed> compressed = FSTCompressed::FromFST(*source);
    // The low byte of the arc table's count.
    EXPECT_EQ(BytesFrom(*compressed, 20)[0], uses == 12 ? 1 : 0);
    EXPECT_EQ(DifferenceOf(*source, *compressed), "");
  }
}

// States 1 to 4 are all chain states and none of them ends the chain, so following their targets
// would go on for ever unless the builder cuts the ring. The two ways in from state 0 lead to
// different places in it.
TEST(FSTCompressedTest, CyclesOfChainStatesEnd) {
  // 0 has two arcs into a ring of plain states.
  const Ref<FSTFlat> source = Make({{0, 0, {{1, 1, kNone, 0}, {3, 2, kNone, 0}}},
                                    {0, 0, {{2, 3, kNone, 0}}},
                                    {0, 0, {{3, 4, kNone, 0}}},
                                    {0, 0, {{4, 5, kNone, 0}}},
                                    {0, 0, {{1, 6, kNone, 0}}}});
  EXPECT_EQ(DifferenceOf(*source, *FSTCompressed::FromFST(*source)), "");
}

// The text of the error E that encoding throws, or an empty string if it succeeds. Errors of
// another type pass through and fail the test.
template <class E>
std::string MessageOf(const std::vector<StateSpec>& states) {
  try {
    FSTCompressed::FromFST(*Make(states));
  } catch (const E& error) {
    return error.what();
  }
  return "";
}

TEST(FSTCompressedTest, RefusesWhatItCannotStore) {
  std::vector<FSTArc> arcs;
  // The arcs lead back to their own state, so one state is enough. 1023 of them are accepted, and
  // the next one is refused.
  for (Label input = 0; input < 1023; ++input) arcs.push_back({0, input, kNone, 0});
  EXPECT_EQ(MessageOf<LimitError>({{0, 0, arcs}}), "");
  arcs.push_back({0, 2000, kNone, 0});
  EXPECT_EQ(MessageOf<LimitError>({{0, 0, arcs}}),
            "Can't construct compressed FST. Compression doesn't support more than 1024 arcs at a "
            "state.");

  // By default the arc is a loop, which makes the FST cyclic: weights are then checked against
  // their range, where an acyclic FST would have them clamped.
  const auto arc = [](Label input, Weight weight, StateId target = 0) {
    return MessageOf<DataError>({{0, 0, {{target, input, 1, weight}}}});
  };
  EXPECT_EQ(arc(65534, 32766), "");
  EXPECT_EQ(arc(kLabelNoInput, -32768), "");
  // 65535 would look like the two-byte mark for kLabelNoInput, so 65534 is the largest ordinary
  // label.
  for (const Label input : {65535u, 65536u, 0xFFFFFFFDu}) EXPECT_NE(arc(input, 0), "") << input;
  // Both lie just outside the accepted range, which goes from -32768 to 32766.
  for (const Weight weight : {32767, -32769}) EXPECT_NE(arc(1, weight), "") << weight;
  EXPECT_NE(arc(1, 0, 1), "");  // no such state
  // An FST without any state has no initial state either.
  EXPECT_THROW(FSTCompressed::FromFST(*FSTFlatBuilder().Finish()), DataError);
}

TEST(FSTCompressedTest, PassesPropertiesOnAndForgetsTheSource) {
  const Ref<FSTFlat> source = MakeRandomFST(1, ChainFST());
  source->SetKindVersion(7);
  source->SortArcs();
  const Ref<FSTCompressed> compressed = FSTCompressed::FromFST(*source);
  EXPECT_EQ(compressed->kindVersion(), 7u);
  EXPECT_TRUE(compressed->properties().Has(kPropertyArcsSorted | kPropertyStored));

  // Goes through the bytes, so version and properties must have come from the header.
  const Ref<FST> read = FSTCreateFromBuffer(compressed->FillBuffer(), nullptr);
  EXPECT_EQ(read->kindVersion(), 7u);
  EXPECT_TRUE(read->properties().Has(kPropertyArcsSorted | kPropertyStored));

  // Drops the map from source ids to records, while the records stay, so the FST still compares
  // equal afterwards.
  compressed->Reset();
  EXPECT_EQ(compressed->GetMappedStateId(source->GetInitialStateId()), kNoState);
  EXPECT_EQ(DifferenceOf(*source, *compressed), "");
}

}  // namespace
}  // namespace tessal::fst

/*
 * Tests for the packer and decoder of the byte codes CNC, VDE, SLM and GENERIC. One group writes
 * single records through a small harness that keeps the output in memory, and compares them byte
 * by byte with records worked out by hand. Where a test needs filled label tables, the harness
 * gets a source FST and the packer must analyse it before the first record is written. The other
 * group packs whole FSTs, reads them back and compares them with their source, or looks up table
 * sizes in the finished buffer. Random FSTs and labels at the borders of field sizes cover what
 * the hand-made records leave out.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

#include "tessal/fst/packed/byte_code_decoder.h"
#include "tessal/fst/packed/byte_code_packer.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

using Bytes = std::vector<int>;

// Stands for the empty label on either side of an arc. Its number is 0xFFFFFFFE, so in 32-bit
// arithmetic it acts as -2: from it to the input 10 the difference is 12.
constexpr Label kNone = FST_LABEL_EPSILON;
constexpr std::uint32_t kFinal = FSTFlagStateIsFinal;

// Writes single records. The tables are empty unless the source is analysed; state 1 has the id 0.
class Recorder {
 public:
  // The members are built in the order of their declaration, not of this list. The output needs
  // the source, the builder and the statistics, and the packer keeps a reference to the output, so
  // packer_ must stay last. The state maps have ten entries, which is why the arcs written here
  // lead to states below 10.
  explicit Recorder(const FSTPackedByteCode& code, FSTPacked3Stats stats = {},
                    Ref<FSTFlat> source = MakeSorted())
      : stats_(stats),
        source_(std::move(source)),
        output_{*source_,
                builder_,
                stats_,
                0,
                std::vector<std::uint32_t>(10, kPackedUnwritten),
                {},
                std::vector<std::uint32_t>(10, kNoState),
                std::vector<std::uint32_t>(1000)},
        packer_(code, output_) {
    output_.stateMap[1] = 0;
  }

  // Open to tests so that they can set state ids and target indexes by hand and read the fixups
  // that a record left behind.
  FSTPackedOutput& output() { return output_; }
  FSTByteCodePacker& packer() { return packer_; }

  // Makes the next record begin at `id`.
  void AdvanceTo(std::uint32_t id) {
    while (builder_.offset() < id) builder_.WriteU8(0);
  }

  // Builds a state outside of any FST, so a test can hand the packer flags, weights and arcs that
  // its source doesn't contain.
  static FSTState MakeState(std::uint32_t flags, Weight finalWeight,
                            const std::vector<FSTArc>& arcs) {
    FSTStateDraft draft(*FSTStatePool::Create(), 0, arcs.size());
    draft.SetFlags(flags);
    draft.SetFinalWeight(finalWeight);
    draft.AddArcs(arcs);
    return std::move(draft).Finish();
  }
  // The record of a state; 0 is its own source id.
  Bytes Write(const std::vector<FSTArc>& arcs, std::uint32_t flags = 0, Weight finalWeight = 0) {
    // The offset is taken before the record is written, so the result holds this record alone and
    // not those written earlier by the same recorder.
    const std::uint32_t begin = builder_.offset();
    packer_.WriteSingleState(MakeState(flags, finalWeight, arcs));
    return BytesFrom(begin);
  }
  // Unless the record is the last of its chain, it comes out without a target field, whatever
  // state the arc names.
  Bytes WriteChain(const FSTArc& arc, bool isLast) {
    const std::uint32_t begin = builder_.offset();
    packer_.WriteState(MakeState(0, 0, {arc}), isLast);
    return BytesFrom(begin);
  }
  // Reads up to the end of what was written, so bytes that were patched in the meantime show their
  // new value.
  Bytes BytesFrom(std::uint32_t begin) {
    Bytes bytes;
    for (std::size_t i = begin; i < written_.size(); ++i) bytes.push_back(written_[i]);
    return bytes;
  }

 private:
  class Builder : public FSTBufferBuilder {
   public:
    using FSTBufferBuilder::FSTBufferBuilder;
    // The base class wants this method, but the tests drive the builder through its single writes.
    void Build(FST&) override {}
  };

  static Ref<FSTFlat> MakeSorted() {
    auto source = NewRef<FSTFlat>(nullptr);
    // An FST marked as sorted has its arcs written in the order given. The expected records rely
    // on that, since some list their arcs in no sorted order.
    source->properties().Set(kPropertyArcsSorted, true);
    return source;
  }

  // Stands in for a file: position_ is where the next write goes, which lies before the end of
  // written_ while a target is being patched.
  Bytes written_;
  std::size_t position_ = 0;
  FSTStreamCallbacks callbacks_{
      [](const void* items, std::uint64_t size, std::uint64_t count, void* user) {
        Recorder& self = *static_cast<Recorder*>(user);
        const auto* bytes = static_cast<const std::uint8_t*>(items);
        // Grows only when the write reaches past the end. Writing over earlier bytes must leave
        // the rest in place, or patching a target would cut off the records behind it.
        self.written_.resize(std::max(self.written_.size(), self.position_ + size * count));
        std::copy_n(bytes, size * count, self.written_.begin() + self.position_);
        self.position_ += size * count;
        return count;
      },
      [](void* user, std::uint32_t offset, std::uint32_t) -> std::uint32_t {
        // Seeking moves the write position and touches no bytes; the result 0 reports success.
        static_cast<Recorder*>(user)->position_ = offset;
        return 0;
      },
      this};
  Builder builder_{callbacks_};
  FSTPacked3Stats stats_;
  Ref<FSTFlat> source_;
  FSTPackedOutput output_;
  FSTByteCodePacker packer_;
};

TEST(FSTByteCodeTest, RecordsAreAsWorkedOutByHand) {
  FSTPacked3Stats stats;
  // CNC and VDE store an output less one below this minimum, here less 4: the output 5 becomes 1,
  // and 1200 becomes 1196, which is 0x04AC.
  stats.minPositiveOutput = 5;
  // VDE holds no weights but 0 and this one, so a bit in the form byte is enough: the arc with the
  // weight 7 below has the form 0x08 and no weight field.
  stats.firstWeight = 7;
  stats.minWeight = stats.maxWeight = stats.minFinalWeight = stats.maxFinalWeight = 0;
  FSTPacked3Stats heavy = stats;
  // Makes GENERIC use three bytes for a weight, a sign bit followed by the magnitude: 40000 is 00
  // 9C 40, and a difference of -1 is 80 00 01.
  heavy.maxWeight = 40000;
  struct Case {
    const FSTPackedByteCode& code;
    const FSTPacked3Stats& stats;
    std::vector<FSTArc> arcs;  // state 1 has the id 0, and its target field is a zero
    Bytes record;
  };
  // Behind the arc count, an arc is a form byte, then input, output, weight and target as far as
  // they are present. SLM and GENERIC write inputs as the difference from the arc before, and
  // start from -2: the input 1 gives 3, and 70000 gives 70002, or 72 11 01 with the lowest byte
  // first. SLM weights are differences too: 500 after 0 is 81 F4, a second 500 is 0, and the
  // weight 0 drops the field and its bit 0x08, so the next 500 is written in full again.
  const Case cases[] = {
      {kPackedCnc, stats, {{1, 0, 0, 0}}, {1, 0x09, 0}},
      {kPackedCnc, stats, {{1, 200, kNone, 0}}, {1, 0x10, 200, 0}},
      {kPackedCnc, stats, {{1, 300, 5, 0}}, {1, 0x1D, 0x2C, 1, 0, 1, 0}},
      {kPackedCnc, stats, {{1, kNone, kLabelNoInput, 0}}, {1, 0x07, 0xFF, 0xFF, 0xFF, 0xFF, 0}},
      {kPackedCnc,
       stats,
       {{1, kNone, 1200, 0},
        {1, kLabelNoInput, 1000, 0},
        {1, 9, 900, 0},
        {1, 9, kNone, 0},
        {1, 9, 9, 0}},
       {5,    0x05, 0x04, 0xAC, 0,       // 1196
        0x15, 1,    0x03, 0xE4, 0,       // a difference would take as much
        0x12, 10,   0xE4, 0,             // 100 less
        0x08, 0,    0x0D, 0,    5, 0}},  // no difference to an arc without output
      {kPackedCnc, stats, {{1, 65533, kNone, 0}}, {1, 0x18, 0xFD, 0xFF, 0}},

      {kPackedVde, stats, {{1, 5, kNone, 0}, {1, 10, kNone, 7}}, {2, 0, 5, 0, 0x08, 5, 0}},
      {kPackedVde,
       stats,
       {{1, kNone, kNone, 0}, {1, kNone, 5, 0}},
       {2, 0x10, 0xFE, 0xFF, 0, 0x05, 0, 0, 1, 0}},

      {kPackedSlm, stats, {{1, kNone, kNone, 0}, {1, 10, kNone, 0}}, {2, 0, 0, 0, 0, 12, 0}},
      {kPackedSlm,
       stats,
       {{1, 1, kNone, 0},
        {1, 2, kNone, 500},
        {1, 3, kNone, 500},
        {1, 4, kNone, 0},
        {1, 5, kNone, 500}},
       {5, 0, 3, 0, 8, 1, 0x81, 0xF4, 0, 8, 1, 0, 0, 0, 1, 0, 8, 1, 0x81, 0xF4, 0}},

      {kPackedGeneric, stats, {{1, 5, 7, 0}}, {1, 0, 7, 9, 0}},
      {kPackedGeneric,
       heavy,
       {{1, 70000, 8000000, 40000}, {1, 80000, 8000001, 39999}},
       {2,    0x16, 0x72, 0x11, 1,    0x7A, 0x12, 0x02, 0x00, 0x9C, 0x40, 0,  //
        0x0C, 0x10, 0x27, 1,    0x80, 0,    1,    0}},
  };
  // A new recorder for each case makes its record begin at 0 and keeps the tables empty, so labels
  // are written out.
  for (const Case& c : cases) {
    EXPECT_EQ(Recorder(c.code, c.stats).Write(c.arcs), c.record)
        << c.code.weightOutOfRange << ' ' << c.arcs[0].input << ' ' << c.arcs[0].output;
  }
}

TEST(FSTByteCodeTest, ExampleIsAsDocumented) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddState(1, kFinal);
  builder.AddArc(0, {1, 200, kNone, 0});
  builder.AddArc(0, {1, 201, kNone, 0});
  const Ref<FSTFlat> source = builder.Finish();
  const std::vector<std::byte> buffer = FSTPacked3::FromFST(*source)->FillBuffer();
  const std::size_t states = kFSTHeaderSize + 52 + 16;
  // State 1 comes first and gets the id 0: 0x40 is a final state without arcs. State 0 follows
  // with two arcs, the first with the input 200 (0xC8), the second with 1, its difference from
  // 200. Both target fields are 0, the id of state 1.
  constexpr std::uint8_t kRecords[] = {0x40, 0x02, 0x10, 0xC8, 0x00, 0x10, 0x01, 0x00};
  EXPECT_TRUE(std::ranges::equal(std::span(buffer).subspan(states, std::size(kRecords)),
                                 std::as_bytes(std::span(kRecords))));
  // Its tables are empty, but they are there.
  const Ref<FST> elsewhere = FSTCreateFromRandomReader(NewRef<CountingReader>(buffer), nullptr);
  EXPECT_EQ(DifferenceOf(*source, *elsewhere), "");
}

TEST(FSTByteCodeTest, HeadsHoldFlagsCountAndFinalWeight) {
  FSTPacked3Stats stats;
  stats.minWeight = stats.maxWeight = stats.minFinalWeight = 0;
  stats.maxFinalWeight = 100000;
  // CNC has no field for a final weight, so the flags are the whole record although the statistics
  // allow weights up to 100000.
  EXPECT_EQ(Recorder(kPackedCnc, stats).Write({}, kStateFlags), Bytes{0x70});
  // In SLM 0x80 announces a second byte and 0x40 is the sign, which leaves 6 or 14 bits for the
  // magnitude: -5 is 0x45, 300 is 0x12C and becomes 81 2C, and -16383 fills both bytes. A final
  // state has the field even when its weight is 0.
  const std::pair<Weight, Bytes> kShort[] = {{0, {0x40, 0}},
                                             {5, {0x40, 5}},
                                             {-5, {0x40, 0x45}},
                                             {300, {0x40, 0x81, 0x2C}},
                                             {-16383, {0x40, 0xFF, 0xFF}}};
  for (const auto& [weight, record] : kShort) {
    EXPECT_EQ(Recorder(kPackedSlm, stats).Write({}, kFinal, weight), record) << weight;
  }
  // With final weights up to 100000, GENERIC takes three bytes for each of them: the sign bit
  // 0x80, then 300 as 01 2C.
  EXPECT_EQ(Recorder(kPackedGeneric, stats).Write({}, kFinal, -300), (Bytes{0x40, 0x80, 1, 0x2C}));

  struct Count {
    const FSTPackedByteCode& code;
    std::uint32_t nbrArcs;
    Bytes head;
  };
  // The head byte has three bits for the count, and its bit 8 says that more bytes follow. The
  // head then keeps the topmost bits: 1023 is 7 there and 0x7F behind it. From 1024 on one more
  // byte isn't enough. CNC puts 15 bits into two bytes, so 0x0400 becomes 84 00. GENERIC puts
  // seven into each, so 1024, which is 8 * 128, becomes 88 00.
  const Count counts[] = {{kPackedCnc, 7, {7}},
                          {kPackedCnc, 8, {8, 8}},
                          {kPackedCnc, 1023, {0xF, 0x7F}},
                          {kPackedCnc, 1024, {8, 0x84, 0}},
                          {kPackedCnc, 262142, {0xF, 0xFF, 0xFE}},
                          {kPackedGeneric, 1024, {8, 0x88, 0}},
                          {kPackedGeneric, 0x1FFFF, {0xF, 0xFF, 0x7F}},
                          {kPackedGeneric, 0x20000, {8, 0x88, 0x80, 0}},
                          {kPackedGeneric, 0x100000, {8, 0x80, 0xA0, 0x80, 0}}};
  for (const Count& c : counts) {
    Bytes record = Recorder(c.code, stats).Write(std::vector<FSTArc>(c.nbrArcs, {1, 1, kNone, 0}));
    // Cuts off the arcs, which are the same throughout and not what this test is about.
    record.resize(c.head.size());
    EXPECT_EQ(record, c.head) << c.nbrArcs;
  }
}

TEST(FSTByteCodeTest, TargetsTakeTheShortestWay) {
  Recorder recorder(kPackedCnc);
  recorder.AdvanceTo(5000);
  FSTPackedOutput& output = recorder.output();
  // Indexed by the source id of the target. An entry is the id of a written state, a mark for one
  // without an id, or an id with the copy bit set.
  output.stateMap = {kPackedUnwritten, 4990, 3, 2000, kPackedCopyBit | 70, kPackedUnwritten,
                     kPackedUnwritten, 4000};
  // Index of each state in the target table, or kNoState for a state that isn't in it.
  output.targetIndex = {kNoState, kNoState, kNoState, 9, kNoState, 700, kNoState, 999};
  // The top two bits of a target field tell its kind: 0x00 an id, 0x40 a distance back, 0x80 a
  // table index, 0xC0 a copy. The other six bits and up to three more bytes hold the value,
  // highest byte first. State 1 is at 4990, which would take two bytes as an id, but the distance
  // 10 from 5000 fits in one. The index 700 is 0x2BC and becomes 82 BC.
  const std::pair<StateId, Bytes> cases[] = {
      {1, {0x4A}},                    // ten back
      {2, {3}},                       // an id
      {3, {0x89}},                    // the table, although the state was written
      {4, {0xC0, 70}},                // a copy
      {5, {0x82, 0xBC}},              // the table, since the state has no id yet
      {6, {0x3F, 0xFF, 0xFF, 0xFF}},  // a placeholder
      {7, {0x83, 0xE7}}};             // shorter than a thousand back
  for (const auto& [target, field] : cases) {
    const Bytes record = recorder.Write({{target, 0, kNone, 0}});
    // Bits 5 and 6 of the form byte hold the number of bytes behind the first one of the target,
    // so a field of four bytes gives 0x68.
    EXPECT_EQ(record[1], 0x08 | static_cast<int>(field.size() - 1) << 5) << target;
    EXPECT_EQ(Bytes(record.begin() + 2, record.end()), field) << target;
  }
}

// Eight states with the same labels, and four chain states with the input 9.
Ref<FSTFlat> MakeRepetitive() {
  FSTFlatBuilder builder;
  builder.SetInitialState(2);
  for (StateId id = 2; id < 10; ++id) {
    builder.AddArc(id, {1, 300, 1000, 0});
    builder.AddArc(id, {1, 400, 2000, 0});
  }
  // Each state leads to the next one, with a single arc and no output, as the states of a chain
  // must.
  for (StateId id = 10; id < 14; ++id) builder.AddArc(id, {id + 1, 9, kNone, 0});
  return builder.Finish();
}

TEST(FSTByteCodeTest, RecordsReferToTables) {
  constexpr StateId kOpen = 5;
  std::vector<StateId> order(12);
  std::iota(order.begin(), order.end(), 2);
  // Gives the head of the chain by state id; kNoState marks a state outside of any chain. States
  // 10 to 13 belong to the chain that begins at 10.
  std::vector<StateId> heads(14, kNoState);
  std::fill(heads.begin() + 10, heads.end(), 10);

  struct Case {
    const FSTPackedByteCode& code;
    Bytes run;
    Bytes pair;
  };
  for (const Case& c :
       {Case{kPackedCnc, {2, 0xE8}, {1, 0x81, 0}}, Case{kPackedVde, {2, 0xE8, 0}, {1, 0x80, 1, 0}},
        Case{kPackedSlm, {2, 0xE8}, {1, 0x81, 0}}}) {
    Recorder recorder(c.code, {}, MakeRepetitive());
    // Fills the tables from the source, so it has to come before the first record that should
    // refer to them.
    recorder.packer().Analyze(order, heads);
    Bytes run = c.run;
    // State 5 has no id yet, so both targets are written as four-byte placeholders. That is the
    // longest field, so the id can be put in later without moving any byte.
    run.insert(run.end(), {0x38, 0x3F, 0xFF, 0xFF, 0xFF, 0x3F, 0xFF, 0xFF, 0xFF});
    EXPECT_EQ(recorder.Write({{kOpen, 300, 1000, 0}, {kOpen, 400, 2000, 0}}), run);
    // Writing the run left one fixup for each of the two arcs, and patching them changes the
    // target fields and nothing else.
    for (const FSTPackedOutput::Fixup& fixup : recorder.output().fixups) {
      recorder.packer().PatchTarget(fixup, 0x01020304);
    }
    run.resize(c.run.size());
    run.insert(run.end(), {0x38, 1, 2, 3, 4, 1, 2, 3, 4});
    EXPECT_EQ(recorder.BytesFrom(0), run);
    // Two of the 32 bits of a target field hold its kind, so an id must be below 0x40000000.
    EXPECT_THROW(recorder.packer().PatchTarget({0, kOpen, 1}, 0x40000000), DataError);

    // The first pair is the one that takes more bytes when written out.
    EXPECT_EQ(recorder.Write({{1, 400, 2000, 0}}), c.pair);
    // The input 9 is the first entry of the table for chain inputs, and 300 on the next line the
    // first of those in the pair table. 301 is in neither and is written out as 2D 01, and 0 takes
    // no bytes at all.
    EXPECT_EQ(recorder.WriteChain({3, 9, kNone, 0}, false), Bytes{0x80});
    EXPECT_EQ(recorder.WriteChain({3, 300, kNone, 0}, false), Bytes{0xA0});
    EXPECT_EQ(recorder.WriteChain({3, 301, kNone, 0}, false), (Bytes{0xE8, 0x2D, 1}));
    EXPECT_EQ(recorder.WriteChain({3, 0, kNone, 0}, false), (Bytes{0xE0}));
    // The last record of a chain spells its input out, even 9, which is in a table, and ends with
    // a target.
    EXPECT_EQ(recorder.WriteChain({1, 9, kNone, 0}, true), (Bytes{0xF4, 9, 0}));
  }
  Recorder generic(kPackedGeneric);
  EXPECT_EQ(generic.WriteChain({3, 70000, kNone, 0}, false), (Bytes{0xE8, 0x70, 0x11, 1}));
  EXPECT_EQ(generic.WriteChain({kOpen, 0, kNone, 0}, true),
            (Bytes{0xF3, 0, 0x3F, 0xFF, 0xFF, 0xFF}));
}

// Of labels that occur equally often, the largest inputs get the first indexes: 301 pairs with the
// inputs from 1000 on, and 25 inputs of chains from 500 on.
TEST(FSTByteCodeTest, LongIndexesAreAsWorkedOutByHand) {
  // Four states share each pair and three each chain input. Equal counts within a table leave the
  // order to the labels, which makes the indexes predictable.
  constexpr StateId kNbrSingle = 4 * 301;
  constexpr StateId kNbrStates = kNbrSingle + 3 * 25;
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  std::vector<StateId> order(kNbrStates);
  std::vector<StateId> heads(kNbrStates, kNoState);
  for (StateId id = 0; id < kNbrStates; ++id) {
    order[id] = id;
    if (id < kNbrSingle) {
      builder.AddArc(id, {0, 1000 + id / 4, 2000, 0});
    } else {
      heads[id] = kNbrSingle;
      builder.AddArc(id, {0, 500 + (id - kNbrSingle) / 3, kNone, 0});
    }
  }
  const Ref<FSTFlat> source = builder.Finish();
  const auto pair = [](std::uint32_t index, Weight weight = 0) {
    // Turns an index into its label: the inputs run from 1000 to 1300 and the largest has the
    // index 0, so the index 300 is the input 1000.
    return FSTArc{1, 1300 - index, 2000, weight};
  };
  const auto inChain = [](Label input) { return FSTArc{3, input, kNone, 0}; };

  Recorder cnc(kPackedCnc, {}, source);
  cnc.packer().Analyze(order, heads);
  // Up to 3 the index fits in the form byte. The index 4 takes a byte of its own, and 300, which
  // is 0x12C, has its upper part in the form byte 0x86 and 2C behind it.
  EXPECT_EQ(cnc.Write({pair(3)}), (Bytes{1, 0x83, 0}));
  EXPECT_EQ(cnc.Write({pair(4)}), (Bytes{1, 0x84, 4, 0}));
  EXPECT_EQ(cnc.Write({pair(300)}), (Bytes{1, 0x86, 0x2C, 0}));
  // The chain inputs run from 500 to 524, so 522 has the index 2 and fits in the record's first
  // byte, while 504 has the index 20 and needs a second one. Inputs from 1000 on are found through
  // the pairs instead, with the same kind of split: 300 becomes B1 2C.
  EXPECT_EQ(cnc.WriteChain(inChain(524 - 2), false), Bytes{0x82});
  EXPECT_EQ(cnc.WriteChain(inChain(524 - 20), false), (Bytes{0x90, 0x14}));
  EXPECT_EQ(cnc.WriteChain(inChain(1300 - 2), false), Bytes{0xA2});
  EXPECT_EQ(cnc.WriteChain(inChain(1300 - 300), false), (Bytes{0xB1, 0x2C}));

  FSTPacked3Stats stats;
  stats.firstWeight = 7;
  Recorder vde(kPackedVde, stats, source);
  vde.packer().Analyze(order, heads);
  EXPECT_EQ(vde.Write({pair(5)}), (Bytes{1, 0x80, 5, 0}));
  // VDE has no short index in the form byte: 5 takes one byte and 300 two, 01 2C. The weight 7
  // equals firstWeight and so costs only a bit of the form byte.
  EXPECT_EQ(vde.Write({pair(300, 7)}), (Bytes{1, 0x85, 1, 0x2C, 0}));
}

// What chains save with an input counts for one table only: here for the input labels, so that the
// one arc with an output isn't worth an entry.
TEST(FSTByteCodeTest, ChainsBringNoPairIntoTheTablesForNothing) {
  FSTFlatBuilder builder;
  builder.SetInitialState(2);
  builder.AddArc(2, {1, 300, kNone, 0});
  for (StateId id = 3; id < 6; ++id) builder.AddArc(id, {id + 1, 300, kNone, 0});
  const FSTArc withOutput{1, 300, 1000, 0};
  builder.AddArc(6, withOutput);
  FSTPacked3Stats stats;
  stats.minPositiveOutput = 1;
  Recorder recorder(kPackedCnc, stats, builder.Finish());
  const StateId order[] = {2, 3, 4, 5, 6};
  const StateId heads[] = {kNoState, kNoState, kNoState, 3, 3, 3, kNoState};
  recorder.packer().Analyze(order, heads);
  // The pair is written out: 300 as 2C 01, and 1000 as 03 E8, since a smallest output of 1 means
  // that nothing is taken off.
  EXPECT_EQ(recorder.Write({withOutput}), (Bytes{1, 0x1D, 0x2C, 1, 3, 0xE8, 0}));
  EXPECT_EQ(recorder.WriteChain({3, 300, kNone, 0}, false), Bytes{0x80});
}

TEST(FSTByteCodeTest, EveryCodeRefusesWhatItCannotHold) {
  FSTPacked3Stats stats;
  stats.firstWeight = 7;
  stats.maxWeight = 100;
  stats.minWeight = stats.minFinalWeight = stats.maxFinalWeight = 0;
  // Gives the text of the error, or an empty string when the state was written.
  const auto messageOf = [&](const FSTPackedByteCode& code, const FSTArc& arc, Weight finalWeight) {
    try {
      Recorder(code, stats).Write({arc}, kFinal, finalWeight);
    } catch (const DataError& error) {
      return std::string(error.what());
    }
    return std::string();
  };
  const FSTArc arc{1, 1, 1, 0};
  const auto withInput = [&](Label input) { return FSTArc{1, input, 1, 0}; };
  const auto withWeight = [&](Weight weight) { return FSTArc{1, 1, 1, weight}; };
  EXPECT_EQ(messageOf(kPackedCnc, withInput(65533), 0), "");
  // As two-byte inputs, 65534 and 65535 mean the two special labels, so 65533 is the largest
  // ordinary input that CNC can hold.
  for (const Label input : {65534u, 65535u, 0xFFFFFFFDu}) {
    EXPECT_EQ(messageOf(kPackedCnc, withInput(input), 0),
              "Cannot encode FST in format CNC (arc input out of range)");
  }
  EXPECT_EQ(messageOf(kPackedCnc, withWeight(7), 0), "Cannot encode FST in format CNC");
  EXPECT_EQ(messageOf(kPackedVde, withWeight(3), 0),
            "Cannot encode FST in format VDE (arc weight neither 0 nor WTP)");
  // An SLM weight has 14 bits for its magnitude, so 16383 is the limit on either side of 0; the
  // final weight -16384 below fails for the same reason.
  EXPECT_EQ(messageOf(kPackedSlm, withWeight(16384), 0),
            "Cannot encode FST in format SLM (arc weight out of range)");
  // With weights up to 100 a single byte is chosen, and beside the sign it has room for 127.
  EXPECT_EQ(messageOf(kPackedGeneric, withWeight(-128), 0),
            "Cannot encode FST in format GENERIC (arc weight out of range)");
  EXPECT_EQ(messageOf(kPackedVde, arc, 7),
            "Cannot encode FST in selected format: No final state weights supported");
  EXPECT_EQ(messageOf(kPackedSlm, arc, -16384),
            "Cannot encode FST in selected format: Final state weight out of range");

  // One arc more than 0x3FFFE, the largest count that the test of the heads writes.
  const std::vector<FSTArc> arcs(0x3FFFF, arc);
  EXPECT_THROW(Recorder(kPackedSlm).Write(arcs), DataError);
}

// What stands in the section table and the directory of tables.
class PackedBuffer {
 public:
  explicit PackedBuffer(FST& packed) : bytes_(packed.FillBuffer()) {}
  std::uint32_t Word(std::size_t at) const { return LoadLe<std::uint32_t>(&bytes_[at]); }
  FSTPackedFormat Format() const { return static_cast<FSTPackedFormat>(Word(kFSTHeaderSize)); }
  // In bytes; 0 when there is none.
  std::uint32_t TableSize(std::uint32_t type) const {
    // The directory begins with the number of tables, followed by three words for each: where the
    // table begins, counted from the directory, its type and its size.
    const std::uint32_t tables = Word(kFSTHeaderSize + 16);
    for (std::uint32_t i = 0; i < Word(tables); ++i) {
      if (Word(tables + 8 + 12 * i) == type) return Word(tables + 12 + 12 * i);
    }
    return 0;
  }

 private:
  std::vector<std::byte> bytes_;
};

// Machines without vector instructions must read the same.
TEST(FSTByteCodeTest, EveryMachineReadsTheSame) {
  using enum FSTPackedFormat;
  for (const FSTPackedFormat format : {Cnc, Vde, Slm, Generic}) {
    RandomFSTOptions options = CyclicFST();
    options.nbrStates = 500;
    options.maxOutput = 100000;
    options.maxWeight = format == Cnc ? 0 : format == Vde ? 1 : 300;
    const Ref<FSTFlat> source = MakeRandomFST(9, options);
    const Ref<FSTPacked3> packed =
        FSTPacked3::FromFST(*source, static_cast<std::uint32_t>(format) | kPackedNoEquivChains);

    const PackedBuffer buffer(*packed);
    const StoredFST stored(MakeBufferReader(packed->FillBuffer()));
    const std::uint32_t states = buffer.Word(kFSTHeaderSize + 28);
    const std::uint32_t tables = buffer.Word(kFSTHeaderSize + 16);
    const std::uint32_t params = buffer.Word(kFSTHeaderSize + 8);
    const StateId maxStateId = packed->GetMaxStateId();
    // Put together by hand from the section table, because the decoder is made directly here and
    // not by opening the FST.
    FSTPackedSections sections{stored,
                               states + 12,
                               states + buffer.Word(kFSTHeaderSize + 32),
                               {},
                               {},
                               maxStateId + 1,
                               maxStateId,
                               packed->GetMaxBranchFactor()};
    for (std::uint32_t at = tables + 4; at < tables + 4 + 12 * buffer.Word(tables); at += 12) {
      sections.tables.push_back(
          {buffer.Word(at + 4), stored.Load(tables + buffer.Word(at), buffer.Word(at + 8))});
    }
    // The parameters are a count followed by pairs of words, a key and its value.
    for (std::uint32_t at = params + 4; at < params + 4 + 8 * buffer.Word(params); at += 8) {
      sections.params.push_back({buffer.Word(at), buffer.Word(at + 4)});
    }

    // The last argument names no features of the processor, so this decoder works without vector
    // instructions, while packed may have chosen a faster one.
    const auto plain = MakeByteCodeDecoder(format, sections, 0);
    for (StateId id = 0; id <= source->GetMaxStateId(); ++id) {
      const StateId mapped = packed->GetMappedStateId(id);
      if (mapped == kNoState) continue;
      const FSTState expected = packed->FetchState(mapped, kQueryAny);
      const FSTState state = plain->FetchState(mapped, kQueryAny, *packed->statePool());
      ASSERT_TRUE(std::ranges::equal(state.Arcs(), expected.Arcs())) << id;
      ASSERT_EQ(plain->GetStateFlags(mapped), expected.flags()) << id;
    }
  }
}

TEST(FSTByteCodeTest, WeightsFarApartGoThroughTables) {
  struct Case {
    Label input;
    Weight weight;  // or less this, in turns
    FSTPackedFormat format;
    std::uint32_t nbrPairs;
  };
  // So many arcs that the longest indexes are needed.
  constexpr std::uint32_t kNbrArcs = 70000;
  // GENERIC keeps the second weights in one byte, which has no room for 240. Tables of SLM have no
  // room for the last inputs, so GENERIC must take the FST, in two bytes.
  for (const Case& c : {Case{100, 16383, FSTPackedFormat::Slm, kNbrArcs - 1},
                        Case{70000, 120, FSTPackedFormat::Generic, kNbrArcs - 1},
                        Case{40000, 16383, FSTPackedFormat::Generic, 0}}) {
    FSTFlatBuilder builder;
    builder.SetInitialState(0);
    builder.AddState(0, kFinal);
    for (Label i = 0; i < kNbrArcs; ++i) {
      // 70 arcs in a row share an input, and the sign of the weight changes from arc to arc.
      // Neighbours thus differ by twice the weight: 240 for the weight 120.
      builder.AddArc(0, {0, c.input + i / 70, i, i % 2 == 0 ? -c.weight : c.weight});
    }
    const Ref<FSTFlat> source = builder.Finish();
    // Keeps the arcs in this order.
    source->properties().Set(kPropertyArcsSorted, true);
    const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*source);
    EXPECT_EQ(DifferenceOf(*source, *packed), "") << c.input;
    const PackedBuffer buffer(*packed);
    EXPECT_EQ(buffer.Format(), c.format) << c.input;
    const std::uint32_t pairTable = c.format == FSTPackedFormat::Slm ? 5 : 1;
    EXPECT_EQ(buffer.TableSize(pairTable), c.nbrPairs * PackedTupleSize(pairTable)) << c.input;
    if (c.input != 40000) continue;
    // The inputs 40000 to 40999 are what SLM can't take here, so asking for that format must fail
    // instead of giving a wrong FST.
    EXPECT_THROW(FSTPacked3::FromFST(*source, static_cast<std::uint32_t>(FSTPackedFormat::Slm)),
                 DataError);
  }
}

TEST(FSTByteCodeTest, OptionsLeaveOutRunsAndTargets) {
  struct Case {
    FSTPackedFormat format;
    Weight maxWeight;
    std::uint32_t runTable;
  };
  for (const Case& c : {Case{FSTPackedFormat::Cnc, 0, 6}, Case{FSTPackedFormat::Vde, 1, 6},
                        Case{FSTPackedFormat::Slm, 1, 7}, Case{FSTPackedFormat::Generic, 1, 8}}) {
    RandomFSTOptions options = LargeFST();
    options.nbrStates = 12000;
    options.maxWeight = c.maxWeight;
    options.maxOutput = 30;
    options.maxInput = 20;
    const Ref<FSTFlat> source = MakeRandomFST(7, options);
    // Packs with the given options and makes sure that leaving tables out changes the size of the
    // FST but not its content.
    const auto pack = [&](std::uint32_t flags) {
      const auto packed =
          FSTPacked3::FromFST(*source, flags | static_cast<std::uint32_t>(c.format));
      EXPECT_EQ(DifferenceOf(*source, *packed), "");
      return PackedBuffer(*packed);
    };
    const PackedBuffer all = pack(0);
    EXPECT_GT(all.TableSize(c.runTable), 4u);
    EXPECT_GT(all.TableSize(kPackedTargetTable), 0u);
    const PackedBuffer none = pack(kPackedNoMultiArcs | kPackedNoTargetTable);
    EXPECT_EQ(none.TableSize(c.runTable), 4u);  // only where its first run would begin
    EXPECT_EQ(none.TableSize(kPackedTargetTable), 0u);
  }
}

TEST(FSTByteCodeTest, OptionsKeepTablesSmall) {
  // 5000 pairs of long labels, each in eight states.
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  for (StateId state = 0; state < 40; ++state) {
    // Starting at the state modulo 5 and going on in steps of 5 gives a state 1000 pairs, and a
    // pair 40 / 5 = 8 states.
    for (Label pair = state % 5; pair < 5000; pair += 5) {
      builder.AddArc(state,
                     {(state + 1) % 40, 300 * (pair % 100), 10000000 * (pair % 99 + 1) + pair, 0});
    }
  }
  // Labels are stored less the smallest one.
  builder.AddArc(0, {0, 1, 1, 0});
  const Ref<FSTFlat> source = builder.Finish();
  for (const auto& [flags, nbrPairs] : {std::pair(0u, 5000u), {kPackedNonChainLimit, 4096u}}) {
    // Runs are switched off in both cases so that the arcs have to use the pair table, whose size
    // is checked here.
    const auto packed = FSTPacked3::FromFST(*source, flags | kPackedNoMultiArcs);
    EXPECT_EQ(DifferenceOf(*source, *packed), "");
    EXPECT_EQ(PackedBuffer(*packed).TableSize(5), nbrPairs * PackedTupleSize(5));
  }
}

TEST(FSTByteCodeTest, EveryCodeIsSmallerThanThePlainOneFromAThousandArcsOn) {
  RandomFSTOptions options = CyclicFST();
  options.nbrStates = 700;
  options.maxInput = 300;
  options.maxOutput = 3000;
  for (std::uint32_t seed = 0; seed < 10; ++seed) {
    for (const FSTPackedFormat format : {FSTPackedFormat::Cnc, FSTPackedFormat::Vde,
                                         FSTPackedFormat::Slm, FSTPackedFormat::Generic}) {
      options.maxWeight = format == FSTPackedFormat::Cnc   ? 0
                          : format == FSTPackedFormat::Vde ? 1
                                                           : 50;
      const Ref<FSTFlat> source = MakeRandomFST(seed, options);
      // Guards the premise of the test: the tables and parameters have to be paid for, which a
      // small FST might not manage.
      ASSERT_GT(source->NbrArcs(), 900u);
      const auto sizeAs = [&](FSTPackedFormat as) {
        return FSTPacked3::FromFST(*source, static_cast<std::uint32_t>(as))->FillBuffer().size();
      };
      EXPECT_LT(sizeAs(format), sizeAs(FSTPackedFormat::Dummy) / 2) << seed;
    }
  }
}

// Labels and weights around every size that a field can have, in any order.
TEST(FSTByteCodeTest, FieldsHoldExtremeValues) {
  constexpr Label kLabels[] = {0,          1,          127,        128,       255,       256,
                               32767,      32768,      65533,      65534,     65535,     65536,
                               0x7FFFFE,   0x7FFFFF,   0x800000,   0xFFFFFF,  0x1000000, 0x7FFFFFFF,
                               0x80000000, 0xFFFFFFFD, 0xFFFFFFFE, 0xFFFFFFFF};
  constexpr Weight kWeights[] = {0,     1,     63,      64,      127,           128,
                                 16383, 32767, 8388607, 8388608, kWeightBlocked};
  for (std::uint32_t seed = 0; seed < 400; ++seed) {
    TestRandom random(seed);
    const bool isGeneric = seed % 2 == 0;
    const auto label = [&] {
      return random.Percent(50) ? random() % 300 : kLabels[random() % std::size(kLabels)];
    };
    // Without GENERIC the choice ends at the seventh weight, 16383, the largest magnitude that SLM
    // can write.
    const auto weight = [&] {
      const Weight magnitude = kWeights[random() % (isGeneric ? std::size(kWeights) : 7)];
      return random.Percent(50) ? magnitude : -magnitude;
    };
    FSTFlatBuilder builder;
    builder.SetInitialState(0);
    for (StateId id = 0; id < 20; ++id) {
      builder.AddState(id, random.Percent(30) ? kFinal : 0, weight());
      for (std::uint32_t i = random() % 9 + 1; i != 0; --i) {
        // The other codes hold fewer inputs, and even fewer where weights are far apart.
        const Label input = label();
        // Inputs that SLM might not hold are replaced by 5. The special labels pass, since the
        // comparison with epsilon also lets through the one above it.
        const bool isHeld = isGeneric || input <= 32767 || input >= FST_LABEL_EPSILON;
        builder.AddArc(
            id, {i == 1 ? (id + 1) % 20 : random() % 20, isHeld ? input : 5, label(), weight()});
      }
    }
    const Ref<FSTFlat> source = builder.Finish();
    const auto format = isGeneric ? FSTPackedFormat::Generic : FSTPackedFormat::Slm;
    const auto packed = FSTPacked3::FromFST(*source, static_cast<std::uint32_t>(format));
    ASSERT_EQ(DifferenceOf(*source, *packed), "") << seed;
  }
}

// No chain is written with them, but any reader takes them.
TEST(FSTByteCodeTest, LargestShortInputsOfChainsAreSpecialLabels) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {1, 65533, kNone, 0});
  builder.AddArc(1, {2, 7, kNone, 0});
  builder.AddState(2, kFinal);
  std::vector<std::byte> buffer = FSTPacked3::FromFST(*builder.Finish())->FillBuffer();
  constexpr std::uint8_t kFirstOfChain[] = {0xE8, 0xFD, 0xFF};
  // Finds the chain record of state 0, where 0xE8 is followed by the input 65533 with its low byte
  // first. Changing that low byte to FE or FF turns the input into 65534 or 65535.
  const auto record = std::ranges::search(buffer, std::as_bytes(std::span(kFirstOfChain)));
  ASSERT_FALSE(record.empty());
  for (const auto& [byte, input] :
       {std::pair(0xFD, 65533u), {0xFE, kNone}, {0xFF, kLabelNoInput}}) {
    record[1] = static_cast<std::byte>(byte);
    const Ref<FST> read = FSTCreateFromRandomReader(NewRef<CountingReader>(buffer), nullptr);
    // The two highest values of a two-byte input must come back as the full 32-bit labels for
    // epsilon and for no input.
    EXPECT_EQ(read->FetchState(read->GetInitialStateId(), kQueryAny).Arcs()[0].input, input);
  }
}

// Labels below the one of epsilon arcs sort before it.
TEST(FSTByteCodeTest, EpsilonArcsAreFoundBesideAnyLabel) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  // 0xFFFFFFFD lies just below epsilon, so a search that stops too early or takes in a neighbour
  // would be noticed.
  for (const Label input : {0x80000000u, 0xFFFFFFFDu, kNone, 3u})
    builder.AddArc(0, {0, input, 1, 0});
  const Ref<FSTFlat> source = builder.Finish();
  const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*source);
  EXPECT_EQ(DifferenceOf(*source, *packed), "");
  const FSTState state = packed->FetchState(packed->GetInitialStateId(), kQueryHasEpsilonArcs);
  ASSERT_TRUE(state);
  // Four arcs leave the state, and the one with the epsilon input alone may be reported.
  EXPECT_EQ(state.EpsilonArcs().size(), 1u);
}

}  // namespace
}  // namespace tessal::fst

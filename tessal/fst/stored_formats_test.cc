// What holds for every stored format: a new one needs only a line in the table below.
#include <gtest/gtest.h>

#include <algorithm>

#include "tessal/fst/compressed.h"
#include "tessal/fst/field_syntax.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// The tests reach a format only through these members, so they contain no case for a single one.
struct StoredFormat {
  const char* name;
  // Every `variant` is another way to store the same.
  Ref<FST> (*encode)(FST& source, std::uint32_t variant);
  // Leaves out what the format can't hold.
  void (*limit)(RandomFSTOptions& options);
  std::uint32_t bytesPerArc;  // no record has more for an arc; what is read ahead doesn't count

  // GoogleTest prints the parameter with this in its messages; otherwise it would show raw bytes.
  friend std::ostream& operator<<(std::ostream& to, const StoredFormat& format) {
    return to << format.name;
  }
};

template <FSTPackedFormat kFormat>
Ref<FST> Pack(FST& source, std::uint32_t variant) {
  // The variant goes around these flags: 7 % 5 is 2, which picks kPackedNoTargetTable.
  constexpr std::uint32_t kFlags[] = {0, kPackedNoEquivChains, kPackedNoTargetTable, kPackedFast,
                                      kPackedOdl};
  return FSTPacked3::FromFST(
      source, static_cast<std::uint32_t>(kFormat) | kFlags[variant % std::size(kFlags)]);
}

void HasNoFinalWeights(RandomFSTOptions& options) {
  options.minFinalWeight = options.maxFinalWeight = 0;
}

const StoredFormat kFormats[] = {
    {"FieldSyntax",
     [](FST& source, std::uint32_t) -> Ref<FST> { return FSTFieldSyntax::FromFST(source); },
     [](RandomFSTOptions& options) {
       HasNoFinalWeights(options);
       options.flags &= ~FSTFlagStateIsTagged;
     },
     20},
    {"Compressed",
     [](FST& source, std::uint32_t) -> Ref<FST> { return FSTCompressed::FromFST(source); },
     [](RandomFSTOptions& options) {
       // Replaces the -300 of MakeSource, so no weight is negative.
       options.minWeight = 0;
       // Lowers the limit of a shape that has more arcs, but doesn't raise that of one with fewer.
       options.maxArcs = std::min(options.maxArcs, 1000u);
     },
     13},
    {"PackedDummy", Pack<FSTPackedFormat::Dummy>, [](RandomFSTOptions&) {}, 8},
    {"PackedCnc", Pack<FSTPackedFormat::Cnc>,
     [](RandomFSTOptions& options) {
       HasNoFinalWeights(options);
       options.minWeight = options.maxWeight = 0;
     },
     11},
    {"PackedVde", Pack<FSTPackedFormat::Vde>,
     [](RandomFSTOptions& options) {
       HasNoFinalWeights(options);
       options.minWeight = 0;
       options.maxWeight = 1;
     },
     11},
    {"PackedSlm", Pack<FSTPackedFormat::Slm>, [](RandomFSTOptions&) {}, 13},
    {"PackedGeneric", Pack<FSTPackedFormat::Generic>, [](RandomFSTOptions&) {}, 17},
};

class StoredFormatsTest : public ::testing::TestWithParam<StoredFormat> {
 protected:
  // Starts with demanding options, which each format then narrows to what it can hold. The options
  // are a copy, so the caller's stay as they are.
  static Ref<FSTFlat> MakeSource(std::uint32_t seed, RandomFSTOptions options) {
    options.flags = kStateFlags;
    options.percentTags = 5;
    options.minWeight = -300;
    options.minFinalWeight = -5;
    options.maxFinalWeight = 70;
    // Must come after the settings above, which would otherwise undo the limits.
    GetParam().limit(options);
    return MakeRandomFST(seed, options);
  }
};

TEST_P(StoredFormatsTest, GiveEqualFSTsBack) {
  const RandomFSTOptions kShapes[] = {AcyclicFST(), CyclicFST(), ChainFST(), WideFST()};
  for (std::uint32_t seed = 0; seed < 40; ++seed) {
    // Four shapes and five packed variants have no common factor, so 40 seeds bring every pair of
    // them twice.
    const Ref<FSTFlat> source = MakeSource(seed, kShapes[seed % std::size(kShapes)]);
    const Ref<FST> encoded = GetParam().encode(*source, seed);
    ASSERT_EQ(DifferenceOf(*source, *encoded), "") << seed;
    // The encoded FST was compared as it came from the encoder; this one has gone through its
    // bytes and the choice of a reader by kind.
    const Ref<FST> read = FSTCreateFromBuffer(encoded->FillBuffer(), nullptr);
    ASSERT_EQ(DifferenceOf(*source, *read), "") << seed;
    ASSERT_TRUE(read->properties().Has(kPropertyStored));
    ASSERT_EQ(read->GetMaxBranchFactor(), source->GetMaxBranchFactor());
  }
}

TEST_P(StoredFormatsTest, AnswerQueriesByStateAsTheSourceDoes) {
  for (std::uint32_t seed = 0; seed < 40; ++seed) {
    const Ref<FSTFlat> source = MakeSource(seed, seed % 2 == 0 ? CyclicFST() : ChainFST());
    const Ref<FST> encoded = GetParam().encode(*source, seed);
    // One past the highest id belongs to no state, and fetching kNoState must give an empty state
    // rather than fail.
    EXPECT_EQ(encoded->GetMappedStateId(source->GetMaxStateId() + 1), kNoState);
    EXPECT_FALSE(encoded->FetchState(kNoState, kQueryAny));
    for (StateId id = 0; id <= source->GetMaxStateId(); ++id) {
      // A format may number its states in its own way, so ids of the source are mapped before they
      // are used on the encoded FST.
      const StateId mapped = encoded->GetMappedStateId(id);
      const FSTState state = source->FetchState(id, kQueryAny);
      // The ids of the source may have gaps, and the format must know none of them.
      ASSERT_EQ(mapped != kNoState, static_cast<bool>(state)) << seed << ' ' << id;
      if (!state) continue;
      ASSERT_LE(mapped, encoded->GetMaxStateId());
      ASSERT_EQ(encoded->GetStateFlags(mapped), state.flags()) << seed << ' ' << id;
      // Only final states are asked for a final weight.
      ASSERT_TRUE(!state.IsFinal() || encoded->GetFinalStateWeight(mapped) == state.finalWeight());
      // 0 to 15 are all combinations of the four lowest query bits. The flags of the source state
      // alone decide which answer is expected.
      for (FSTQuery query = 0; query < 16; ++query) {
        const FSTState answer = encoded->FetchState(mapped, query);
        ASSERT_EQ(static_cast<bool>(answer), CheckQuery(state.flags(), query)) << seed << ' ' << id;
        // The number of arcs is enough here, since GiveEqualFSTsBack compares whole FSTs.
        ASSERT_TRUE(!answer || answer.Arcs().size() == state.Arcs().size()) << seed << ' ' << id;
      }
    }
  }
}

// A search fetches millions of states, and most queries are refused.
TEST_P(StoredFormatsTest, FetchWithoutAllocatingMemory) {
  RandomFSTOptions options = LargeFST();
  options.nbrStates = 2000;
  const Ref<FSTFlat> source = MakeSource(4, options);
  const Ref<FST> encoded = GetParam().encode(*source, 0);
  std::size_t before = 0;
  // The first round fills the pool.
  for (int round = 0; round < 2; ++round) {
    // Taken anew in each round, so that the check at the end covers the second round only.
    before = testing::GlobalAllocations();
    for (StateId id = 0; id <= source->GetMaxStateId(); ++id) {
      const StateId mapped = encoded->GetMappedStateId(id);
      for (const FSTQuery query : {kQueryAny, kQueryHasEpsilonArcs, kQueryFinal}) {
        // The state is dropped at once, which lets the next fetch use its memory again.
        encoded->FetchState(mapped, query);
      }
    }
  }
  EXPECT_EQ(testing::GlobalAllocations(), before);
}

TEST_P(StoredFormatsTest, ReadOnlyWhatTheyNeed) {
  RandomFSTOptions options = LargeFST();
  options.nbrStates = 5000;
  const Ref<FSTFlat> source = MakeSource(3, options);
  const std::vector<std::byte> buffer = GetParam().encode(*source, 0)->FillBuffer();
  const auto reader = NewRef<CountingReader>(buffer);
  const Ref<FST> elsewhere = FSTCreateFromRandomReader(reader, nullptr);
  // Tables are loaded, records aren't.
  EXPECT_LT(reader->bytesRead, buffer.size() * 3 / 4);

  // Forgets what opening has read, so that the fetch is measured alone.
  reader->bytesRead = 0;
  constexpr std::uint32_t kReadAhead = 100;
  const FSTState initial = elsewhere->FetchState(elsewhere->GetInitialStateId(), kQueryAny);
  // For a state of 5 arcs in a format with 13 bytes per arc that allows 65 + 100 = 165 bytes.
  EXPECT_LE(reader->bytesRead, GetParam().bytesPerArc * initial.Arcs().size() + kReadAhead);
  // Comes last because it fetches every state, which would spoil the count.
  EXPECT_EQ(DifferenceOf(*source, *elsewhere), "");
}

// With all formats together that makes about a hundred thousand.
TEST_P(StoredFormatsTest, DamagedBuffersGiveErrorsOrFSTs) {
  constexpr std::uint32_t kRounds = 3000;
  std::uint32_t survivors = 0;
  for (std::uint32_t seed = 0; seed < 5; ++seed) {
    RandomFSTOptions options = seed % 2 == 0 ? CyclicFST() : ChainFST();
    if (seed == 3) options.nbrStates = 100;
    // The source is gone after this line, so the encoded FST must stand on its own.
    const Ref<FST> encoded = GetParam().encode(*MakeSource(seed, options), seed);
    survivors += ReadDamagedFSTs(encoded->FillBuffer(), seed, kRounds);
  }
  // Of 15000 damaged buffers more than 3000 must still open. If nearly all were refused at once,
  // the code behind the first checks would hardly be tried.
  EXPECT_GT(survivors, kRounds);
}

// Names each test after its format instead of its index; GoogleTest accepts only letters, digits
// and underscores there.
INSTANTIATE_TEST_SUITE_P(All, StoredFormatsTest, ::testing::ValuesIn(kFormats),
                         [](const auto& test) { return std::string(test.param.name); });

}  // namespace
}  // namespace tessal::fst

// What holds for every encoding of the packed format.
#include <gtest/gtest.h>

#include <functional>

#include "fst/packed/packed_builder.h"
#include "fst/packed/packed_fst.h"
#include "platform/bytes.h"
#include "testing/compare_fst.h"
#include "testing/fst_probes.h"
#include "testing/random_fst.h"

namespace tessal::fst {
namespace {

struct Encoding {
  const char* name;
  FSTPackedFormat format;
  // Runs last in MakeSource, so it can override the settings that all encodings share.
  std::function<void(RandomFSTOptions&)> limit;  // to what it can hold

  // Lets gtest print the name of the encoding when a test fails.
  friend std::ostream& operator<<(std::ostream& to, const Encoding& encoding) {
    return to << encoding.name;
  }
};

const Encoding kEncodings[] = {
    {"Dummy", FSTPackedFormat::Dummy, [](RandomFSTOptions&) {}},
};

class FSTPackedFormatsTest : public testing::TestWithParam<Encoding> {
 protected:
  Ref<FSTFlat> MakeSource(std::uint32_t seed, RandomFSTOptions options) const {
    options.flags = kStateFlags;
    options.percentTags = 5;
    options.minWeight = -300;
    // These bounds allow both signs and both lengths of the short weights in byte_code_decoder.cc:
    // a magnitude up to 63 fits one byte, 70 takes two.
    options.minFinalWeight = -5;
    options.maxFinalWeight = 70;
    GetParam().limit(options);
    return MakeRandomFST(seed, options);
  }
  // Format and flags share one word.
  std::uint32_t Options(std::uint32_t flags = 0) const {
    return flags | static_cast<std::uint32_t>(GetParam().format);
  }
};

// Counts the rare paths that an encoding has taken, by what stands in the buffer.
struct RarePaths {
  std::uint32_t nbrCopies = 0;
  std::uint32_t nbrContinuations = 0;
  std::uint32_t nbrTargets = 0;

  // Follows offsets that count from the beginning of the buffer, so it depends on the exact layout
  // of the header and the sections: when that changes, these numbers must change too.
  void Count(const std::vector<std::byte>& buffer) {
    const auto word = [&buffer](std::size_t at) { return LoadLe<std::uint32_t>(&buffer[at]); };
    const std::uint32_t copies = word(kFSTHeaderSize + 40);
    if (word(copies) != 0) {
      nbrCopies += word(copies + 12);
      const std::uint32_t width = std::to_integer<std::uint32_t>(buffer[copies + 25]);
      // A size in bytes, divided by the width of an entry, gives all entries; those beyond one per
      // copy are continuations. With 60 bytes, width 3 and 15 copies, that is 20 - 15 = 5.
      nbrContinuations += word(copies + 20) / width - word(copies + 12);
    }
    const std::uint32_t tables = word(kFSTHeaderSize + 16);
    // The directory begins with the number of tables. The type of table i stands at 8 + 12 * i,
    // and the word behind it is what gets added up.
    for (std::uint32_t i = 0; i < word(tables); ++i) {
      if (word(tables + 8 + 12 * i) == kPackedTargetTable) nbrTargets += word(tables + 12 + 12 * i);
    }
  }
};

// Four shapes and five sets of flags have no common divisor, so 80 seeds go through all 20
// combinations four times. Seed 7, for example, takes WideFST with kPackedNoTargetTable.
TEST_P(FSTPackedFormatsTest, StoresEqualFSTs) {
  constexpr std::uint32_t kFlags[] = {0, kPackedNoEquivChains, kPackedNoTargetTable, kPackedFast,
                                      kPackedOdl};
  const RandomFSTOptions kShapes[] = {AcyclicFST(), CyclicFST(), ChainFST(), WideFST()};
  RarePaths paths;
  for (std::uint32_t seed = 0; seed < 80; ++seed) {
    const Ref<FSTFlat> source = MakeSource(seed, kShapes[seed % std::size(kShapes)]);
    const std::uint32_t flags = kFlags[seed % std::size(kFlags)];
    const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*source, Options(flags));
    ASSERT_EQ(DifferenceOf(*source, *packed), "") << seed;
    const std::vector<std::byte> buffer = packed->FillBuffer();
    const Ref<FST> read = FSTCreateFromBuffer(buffer, nullptr);
    ASSERT_EQ(DifferenceOf(*source, *read), "") << seed;
    paths.Count(buffer);

    ASSERT_EQ(packed->GetMaxBranchFactor(), source->GetMaxBranchFactor());
    // Packing renumbers the states, so each question to `packed` needs the mapped id. Ids without
    // a state in the source must map to kNoState.
    for (StateId id = 0; id <= source->GetMaxStateId(); ++id) {
      const StateId mapped = packed->GetMappedStateId(id);
      const FSTState state = source->FetchState(id, kQueryAny);
      ASSERT_EQ(mapped != kNoState, static_cast<bool>(state)) << seed << ' ' << id;
      if (!state) continue;
      ASSERT_LE(mapped, packed->GetMaxStateId());
      ASSERT_EQ(packed->GetStateFlags(mapped), state.flags()) << seed << ' ' << id;
      if (state.IsFinal()) {
        ASSERT_EQ(packed->GetFinalStateWeight(mapped), state.finalWeight());
      }
      // Tries all combinations of the lowest four query bits. A state must come back exactly when
      // its flags satisfy the query; the arcs themselves were compared above, so their number is
      // enough here.
      for (FSTQuery query = 0; query < 16; ++query) {
        const FSTState answer = packed->FetchState(mapped, query);
        ASSERT_EQ(static_cast<bool>(answer), CheckQuery(state.flags(), query)) << seed << ' ' << id;
        ASSERT_TRUE(!answer || answer.Arcs().size() == state.Arcs().size());
      }
    }
  }
  // Without these bounds the test could pass although the random FSTs no longer reach the rare
  // paths.
  EXPECT_GT(paths.nbrCopies, 100u);
  EXPECT_GT(paths.nbrContinuations, 100u);
}

TEST_P(FSTPackedFormatsTest, StoresLargeFSTs) {
  RarePaths paths;
  for (const bool isCyclic : {false, true}) {
    RandomFSTOptions options = LargeFST();
    options.isCyclic = isCyclic;
    // `isCyclic` is the seed as well, 0 or 1.
    const Ref<FSTFlat> source = MakeSource(isCyclic, options);
    const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*source, Options());
    ASSERT_EQ(DifferenceOf(*source, *packed), "") << isCyclic;
    paths.Count(packed->FillBuffer());
  }
  EXPECT_GT(paths.nbrCopies, 100u);
  // Dummy is exempt from the count of targets; any other format must exceed 100.
  EXPECT_TRUE(GetParam().format == FSTPackedFormat::Dummy || paths.nbrTargets > 100);
}

TEST_P(FSTPackedFormatsTest, ReadsOnlyWhatItNeeds) {
  const Ref<FSTFlat> source = MakeSource(3, LargeFST());
  const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*source, Options());
  const std::vector<std::byte> buffer = packed->FillBuffer();
  const auto reader = MakeFST<CountingReader>(buffer);
  const Ref<FST> elsewhere = FSTCreateFromRandomReader(reader, nullptr);
  // The state data stay where they are.
  const auto statesLength = LoadLe<std::uint32_t>(&buffer[kFSTHeaderSize + 32]);
  EXPECT_LE(reader->bytesRead, buffer.size() - statesLength + 200);

  // From here on only the fetch of the initial state counts. The comparison of the whole FST reads
  // far more, so it has to come after the check.
  reader->bytesRead = 0;
  const FSTState initial = elsewhere->FetchState(elsewhere->GetInitialStateId(), kQueryAny);
  // A record and what was read ahead of it.
  EXPECT_LE(reader->bytesRead, 16 * initial.Arcs().size() + 64);
  EXPECT_EQ(DifferenceOf(*source, *elsewhere), "");
}

TEST_P(FSTPackedFormatsTest, DamagedBuffersGiveErrorsOrFSTs) {
  std::uint32_t survivors = 0;
  for (std::uint32_t seed = 0; seed < 4; ++seed) {
    RandomFSTOptions options = seed % 2 == 0 ? CyclicFST() : ChainFST();
    // Seeds 1 and 3 both take ChainFST; the number of states sets them apart.
    if (seed == 3) options.nbrStates = 100;
    const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*MakeSource(seed, options), Options());
    survivors += ReadDamagedFSTs(packed->FillBuffer(), seed, 2000);
  }
  // The sum over all four buffers has to be large, so a reader that refuses nearly everything
  // fails as well.
  EXPECT_GT(survivors, 1000u);
}

// The name becomes part of the test's name, so it must be unique and consist of letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(All, FSTPackedFormatsTest, testing::ValuesIn(kEncodings),
                         [](const auto& test) { return std::string(test.param.name); });

}  // namespace
}  // namespace tessal::fst

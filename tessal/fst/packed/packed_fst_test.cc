#include "tessal/fst/packed/packed_fst.h"

#include <gtest/gtest.h>

#include "tessal/fst/packed/packed_builder.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

constexpr auto kDummy = static_cast<std::uint32_t>(FSTPackedFormat::Dummy);

std::vector<std::uint32_t> WordsOf(FST& fst) {
  const std::vector<std::byte> buffer = fst.FillBuffer();
  std::vector<std::uint32_t> words((buffer.size() - kFSTHeaderSize) / 4);
  std::memcpy(words.data(), &buffer[kFSTHeaderSize], 4 * words.size());
  return words;
}

constexpr std::uint32_t Tag(const char (&tag)[5]) {
  std::uint32_t word = 0;
  for (int i = 3; i >= 0; --i) word = word << 8 | static_cast<unsigned char>(tag[i]);
  return word;
}

TEST(FSTPacked3Test, StoredFormIsAsDocumented) {
  FSTFlatBuilder builder;
  builder.AddState(0);
  builder.AddState(1, FSTFlagStateIsFinal);
  builder.AddArc(0, {1, 5, 6, 7});
  builder.SetInitialState(0);
  const Ref<FSTFlat> source = builder.Finish();
  source->SetKindVersion(7);
  const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*source, kDummy);
  const std::vector<std::uint32_t> expected = {
      1,           1, 156, 36, 124,        28, 16, 80, 32, 12, 116, 4, 4,  // section table
      Tag("DSTA"), 1, 12,  0,  0x80000000, 0,  1,  0,  0,                  // the states 0 and 2
      Tag("MSTA"), 0,                                                      //
      Tag("TBLS"), 1, 16,  1,  12,         5,  6,  7,                      //
      Tag("PARM"), 4, 1,   2,  3,          2,  2,  2,  7,  1};
  EXPECT_EQ(WordsOf(*packed), expected);
  EXPECT_EQ(StoredFST(MakeBufferReader(packed->FillBuffer())).header(),
            (FSTHeader{FSTKIND_PACKED3, 7, {}, 1}));
  EXPECT_EQ(packed->GetMappedStateId(0), 2u);
  EXPECT_EQ(packed->GetMappedStateId(2), kNoState);
  EXPECT_EQ(packed->GetMaxBranchFactor(), 1u);
}

TEST(FSTPacked3Test, ParametersBeginWithOptionsAndThoseOfTheEncoding) {
  FSTFlatBuilder builder;
  builder.AddState(1, FSTFlagStateIsFinal);
  builder.AddArc(0, {1, 5, 8, 0});
  builder.SetInitialState(0);
  const Ref<FSTFlat> source = builder.Finish();
  const std::vector<std::uint32_t> words = WordsOf(*FSTPacked3::FromFST(*source, kPackedFast));
  const std::vector<std::uint32_t> expected = {Tag("PARM"), 6, 8, 0x500, 4, 7, 1,
                                               1,           3, 1, 2,     2, 7, 1};
  EXPECT_EQ(words[0], 2u);   // CNC
  EXPECT_EQ(words[3], 52u);  // the length of the parameters
  EXPECT_TRUE(std::equal(expected.begin(), expected.end(), words.end() - 14, words.end()));
}

// A chain that repeats another is one entry of a few bytes.
TEST(FSTPacked3Test, EqualChainsAreStoredOnce) {
  FSTFlatBuilder builder;
  constexpr StateId kFinal = 1;
  builder.AddState(0);
  builder.AddState(kFinal, FSTFlagStateIsFinal);
  for (StateId chain = 0; chain < 3; ++chain) {
    const StateId first = 100 * (chain + 1);
    builder.AddArc(0, {first, 1, 1, 0});
    for (StateId i = 0; i < 21; ++i) {
      builder.AddArc(first + i, {i < 20 ? first + i + 1 : kFinal, 2 + i, FST_LABEL_EPSILON, 0});
    }
  }
  builder.SetInitialState(0);
  const Ref<FSTFlat> source = builder.Finish();
  const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*source, kDummy);
  ASSERT_EQ(DifferenceOf(*source, *packed), "");
  // The final state has the words 0 and 1, then each state of the first chain has three, and the
  // initial state seven. So the first id of the copies is 66: 65 = 2 + 3 * 21 is the initial state.
  const std::vector<std::uint32_t> words = WordsOf(*packed);
  const auto* section =
      reinterpret_cast<const std::uint8_t*>(words.data()) + words[10] - kFSTHeaderSize;
  constexpr std::uint8_t kExpected[] = {
      1, 0, 0, 0, 28, 0, 0, 0, 66, 0, 0, 0, 2, 0, 0, 0, 2, 0, 8, 0, 4, 0, 0, 0, 5, 1, 0, 0, 0, 4, 5,
      9,                  // where the entries of the four groups
                          // stand
      0, 60, 2, 0, 0x81,  // a copy of the 60 ids from 2 on that leads to state 0
      0, 60, 2, 0, 0x81};
  ASSERT_EQ(words[11], std::size(kExpected));
  EXPECT_EQ(words[12], 28u);
  EXPECT_TRUE(std::equal(std::begin(kExpected), std::end(kExpected), section));

  // The last states of the copies have the ids 66 + 60 and 66 + 64 + 60.
  EXPECT_EQ(packed->GetMaxStateId(), 190u);
  EXPECT_EQ(packed->FetchState(126, kQueryAny).Arcs()[0], (FSTArc{0, 22, FST_LABEL_EPSILON, 0}));
  EXPECT_FALSE(packed->FetchState(127, kQueryAny));
  EXPECT_FALSE(packed->FetchState(191, kQueryAny));
  EXPECT_EQ(packed->GetStateFlags(127), 0u);

  const Ref<FSTPacked3> plain = FSTPacked3::FromFST(*source, kDummy | kPackedNoEquivChains);
  EXPECT_EQ(DifferenceOf(*source, *plain), "");
  EXPECT_EQ(WordsOf(*plain)[12], 4u);
}

// What only large FSTs need, or those with long equal chains, by what stands in the buffer.
struct RarePaths {
  std::uint32_t nbrCopies = 0;
  std::uint32_t nbrContinuations = 0;
  std::uint32_t nbrTargets = 0;

  void Count(const std::vector<std::byte>& buffer) {
    const auto word = [&buffer](std::size_t at) { return LoadLe<std::uint32_t>(&buffer[at]); };
    const std::uint32_t copies = word(kFSTHeaderSize + 40);
    if (word(copies) != 0) {
      nbrCopies += word(copies + 12);
      const std::uint32_t width = std::to_integer<std::uint32_t>(buffer[copies + 25]);
      nbrContinuations += word(copies + 20) / width - word(copies + 12);
    }
    const std::uint32_t tables = word(kFSTHeaderSize + 16);
    for (std::uint32_t i = 0; i < word(tables); ++i) {
      if (word(tables + 8 + 12 * i) == kPackedTargetTable) {
        nbrTargets += word(tables + 12 + 12 * i) / 4;
      }
    }
  }
};

constexpr FSTPackedFormat kFormats[] = {FSTPackedFormat::Dummy, FSTPackedFormat::Cnc};

TEST(FSTPacked3Test, RarePathsAreTaken) {
  for (const FSTPackedFormat format : kFormats) {
    RarePaths paths;
    for (const bool isCyclic : {false, true}) {
      RandomFSTOptions options = LargeFST();
      options.isCyclic = isCyclic;
      options.maxWeight = 0;
      const Ref<FSTFlat> source = MakeRandomFST(isCyclic, options);
      const Ref<FSTPacked3> packed =
          FSTPacked3::FromFST(*source, static_cast<std::uint32_t>(format));
      ASSERT_EQ(DifferenceOf(*source, *packed), "") << isCyclic;
      paths.Count(packed->FillBuffer());
    }
    EXPECT_GT(paths.nbrCopies, 100u);
    EXPECT_GT(paths.nbrContinuations, 100u);
    // The plain encoding has no such table.
    EXPECT_TRUE(format == FSTPackedFormat::Dummy || paths.nbrTargets > 100);
  }
}

// Longer than a chain may be, and all in circles: the search for chains must end, and what it finds
// is one chain many times over.
TEST(FSTPacked3Test, EndlessChainsAreCutAndCopied) {
  constexpr StateId kNbrStates = 200000;
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  for (StateId id = 0; id < kNbrStates; ++id) {
    builder.AddArc(id, {(id + 1) % kNbrStates, 7, FST_LABEL_EPSILON, 0});
  }
  const Ref<FSTFlat> source = builder.Finish();
  const Ref<FSTPacked3> packed = FSTPacked3::FromFST(*source);
  EXPECT_EQ(DifferenceOf(*source, *packed), "");
  RarePaths paths;
  paths.Count(packed->FillBuffer());
  EXPECT_EQ(paths.nbrCopies, 2u);
  EXPECT_LT(packed->FillBuffer().size(), kNbrStates / 2);
}

// Else a small buffer could ask for any amount of memory when it is read piece by piece.
TEST(FSTPacked3Test, RefusesTablesThatShareBytes) {
  const Ref<FSTFlat> source = MakeRandomFST(1, ChainFST());
  std::vector<std::byte> buffer = FSTPacked3::FromFST(*source)->FillBuffer();
  const auto word = [&buffer](std::size_t at) { return LoadLe<std::uint32_t>(&buffer[at]); };
  const std::uint32_t tables = word(kFSTHeaderSize + 16);
  const std::uint32_t length = word(kFSTHeaderSize + 20);
  for (std::uint32_t i = 0; i < word(tables); ++i) {
    StoreLe<std::uint32_t>(&buffer[tables + 4 + 12 * i], 0);
    StoreLe<std::uint32_t>(&buffer[tables + 12 + 12 * i], length / 2);
  }
  EXPECT_THROW(FSTCreateFromBuffer(buffer, nullptr), DataError);
}

TEST(FSTPacked3Test, RefusesWhatItCannotStore) {
  FSTFlatBuilder builder;
  EXPECT_THROW(FSTPacked3::FromFST(*builder.Finish(), kDummy), DataError);
  builder.AddArc(0, {1, 1, 1, 0});
  builder.SetInitialState(0);
  const Ref<FSTFlat> leadsNowhere = builder.Finish();
  EXPECT_THROW(FSTPacked3::FromFST(*leadsNowhere, kDummy), DataError);
  // Nothing may be allocated for all the ids up to this one.
  FSTFlatBuilder far;
  far.AddArc(0, {kNoState - 1, 1, 1, 0});
  far.AddState(kNoState - 1, FSTFlagStateIsFinal);
  far.SetInitialState(0);
  EXPECT_THROW(FSTPacked3::FromFST(*far.Finish(), kDummy), LimitError);
}

}  // namespace
}  // namespace tessal::fst

#include "tessal/fst/field_syntax.h"

#include <gtest/gtest.h>

#include "tessal/fst/field_syntax_column.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

std::vector<std::byte> Bytes(std::initializer_list<int> values) {
  std::vector<std::byte> bytes;
  for (const int value : values) bytes.push_back(static_cast<std::byte>(value));
  return bytes;
}

// The values that the items stand for.
std::vector<std::uint32_t> Decode(std::span<const std::byte> column, std::uint32_t nbrItems) {
  std::vector<std::byte> buffer(kFSTHeaderSize);
  FillFSTHeader({}, std::span(buffer).first<kFSTHeaderSize>());
  buffer.insert(buffer.end(), column.begin(), column.end());
  const StoredFST stored(MakeBufferReader(buffer));
  RecordReader record(stored, kFSTHeaderSize, buffer.size());
  FieldColumnReader reader(record);
  std::vector<std::uint32_t> values;
  for (; nbrItems != 0; --nbrItems) {
    const FieldColumnReader::Item item = reader.Next();
    for (std::uint32_t i = 0; i < item.count; ++i) values.push_back(item.first + i * item.step);
    EXPECT_EQ(values.back(), item.Last());
  }
  EXPECT_EQ(record.position(), buffer.size());
  return values;
}

TEST(FieldColumnTest, StoresValuesInAsFewBytesAsDocumented) {
  const struct {
    std::vector<std::uint32_t> values;
    std::uint32_t nbrItems;
    std::vector<std::byte> bytes;
  } kCases[] = {
      {{5, 6, 7, 20}, 2, Bytes({0x80, 3, 5, 0x69, 1})},
      {{0xFFFFFFFE}, 1, Bytes({0x14, 0})},
      {{10, 10, 10}, 1, Bytes({0xC0, 3, 0, 10})},
      {{3, 103}, 2, Bytes({0x18, 0, 0x61, 12})},
      {{100, 90, 80, 70}, 1, Bytes({0xCC, 4, 0xFF, 0xFF, 0xFF, 0xF6, 100})},
      {{100, 101}, 2, Bytes({0x20, 12, 0x48})},
      {{0x80000000}, 1, Bytes({0x07, 0x10, 0, 0, 0})},
      // The difference is no smaller than the value.
      {{2, 1}, 2, Bytes({0x10, 0, 0x08, 0})},
      {{0x300, 0x200}, 2, Bytes({0x00, 0x60, 0x45, 0x20})},
  };
  for (const auto& test : kCases) {
    ByteWriter column;
    EXPECT_EQ(EncodeFieldColumn(test.values, column), test.nbrItems) << test.values[0];
    EXPECT_EQ(std::vector(column.bytes().begin(), column.bytes().end()), test.bytes)
        << test.values[0];
    EXPECT_EQ(Decode(column.bytes(), test.nbrItems), test.values);
  }
}

TEST(FieldColumnTest, StoresAnyValues) {
  TestRandom random(1);
  for (int round = 0; round < 3000; ++round) {
    std::vector<std::uint32_t> values;
    while (values.size() < 1 + random() % 10) {
      // Neighbours are near to each other, far from each other, or part of a series.
      const std::uint32_t first = random.Percent(50) || values.empty()
                                      ? random() >> random() % 32
                                      : values.back() + (random() >> random() % 32);
      const std::uint32_t step = random() >> random() % 32;
      for (std::uint32_t i = random() % 6 + 1; i != 0; --i) values.push_back(first + i * step);
    }
    ByteWriter column;
    const std::uint32_t nbrItems = EncodeFieldColumn(values, column);
    ASSERT_EQ(Decode(column.bytes(), nbrItems), values) << round;
  }
}

// The words of the state table.
std::vector<std::uint32_t> StatesOf(FST& fst) {
  const std::vector<std::byte> buffer = fst.FillBuffer();
  const auto offset = LoadLe<std::uint32_t>(&buffer[kFSTHeaderSize + 8]);
  std::vector<std::uint32_t> states(LoadLe<std::uint32_t>(&buffer[kFSTHeaderSize + 12]) / 4);
  std::memcpy(states.data(), &buffer[offset], 4 * states.size());
  return states;
}

// The final state is the most frequent target, then come the states with one incoming arc in the
// order of their words, and last the initial state.
TEST(FSTFieldSyntaxTest, StoredFormIsAsDocumented) {
  FSTFlatBuilder builder;
  builder.AddState(0, FSTFlagStateIsFinal);
  builder.SetInitialState(9);
  for (StateId word = 5; word <= 7; ++word) {
    builder.AddArc(9, {word, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
    builder.AddArc(word, {0, word, word, 0});
  }
  const Ref<FSTFlat> source = builder.Finish();
  const Ref<FSTFieldSyntax> encoded = FSTFieldSyntax::FromFST(*source);
  ASSERT_EQ(DifferenceOf(*source, *encoded), "");
  std::vector<std::byte> buffer = encoded->FillBuffer();
  buffer.erase(buffer.begin(), buffer.begin() + kFSTHeaderSize);
  EXPECT_EQ(buffer,
            Bytes({88,   0,    0,    0,    40,   0,    0,    0,                 // tag table
                   68,   0,    0,    0,    20,   0,    0,    0,                 // state table
                   48,   0,    0,    0,    17,   0,    0,    0,                 // records
                   0x00,                                                        // no arcs
                   0x01, 0x28, 0,    0,    0,                                   // 5, to state 0
                   0x01, 0xC3, 3,    0,    0xFF, 0xFF, 0xFF, 0xFE, 0x80, 3, 1,  // -2, to 1, 2 and 3
                   0xAB, 0xAB, 0xAB,                                            //
                   0,    0,    0,    0x80, 1,    0,    0,    0,    1,    0, 0,
                   0,    1,    0,    0,    0,    6,    0,    0,    0,  //
                   1,    0,    0,    0,    4,    0,    0,    0,    2,    0, 0,
                   0,    5,    0,    0,    0,    3,    0,    0,    0,  //
                   0,    0,    0,    0,    4,    0,    0,    0,    0,    0, 0,
                   0,    5,    0,    0,    0,    3,    0,    0,    0}));
  EXPECT_EQ(encoded->FetchState(3, kQueryAny).Arcs()[0], (FSTArc{0, 7, 7, 0}));
}

// 70,000 words in a row, each of which begins a phrase: one record for all, the last of which finds
// its label without walking back. And what follows them shares their target, but not their record.
TEST(FSTFieldSyntaxTest, LongRunsShareOneRecordAndOneTarget) {
  constexpr StateId kEnd = 0;
  constexpr StateId kWords = 70000;
  FSTFlatBuilder builder;
  builder.AddState(kEnd, FSTFlagStateIsFinal);
  builder.SetInitialState(kWords + 500);
  for (StateId id = 1; id < kWords + 500; ++id) {
    builder.AddArc(kWords + 500, {id, id, id, 0});
    const Label word = id <= kWords ? id : 3 * id;
    builder.AddArc(id, {kEnd, word, word, 0});
    // Beside a tag, which stays.
    if (id <= kWords) builder.AddArc(id, {kEnd, kLabelNoInput, kLabelTagBit | 5, 0});
  }
  const Ref<FSTFlat> source = builder.Finish();
  const Ref<FSTFieldSyntax> encoded = FSTFieldSyntax::FromFST(*source);
  EXPECT_EQ(DifferenceOf(*source, *encoded), "");
  const std::vector<std::uint32_t> states = StatesOf(*encoded);
  EXPECT_EQ(std::ranges::count(states, states[1]), kWords);
  EXPECT_EQ(std::ranges::count_if(states, [](auto entry) { return entry >> 29 == 1; }), 499);
}

// The list of all who can be called: "call", then a name of one or two words. The second words lead
// to the target that stands in the record of the state behind "call", after all first words.
TEST(FSTFieldSyntaxTest, LongRecordsAreNotReadAgainForEveryStateWithTheirTarget) {
  constexpr StateId kEnd = 0;
  constexpr StateId kCall = 1;
  constexpr StateId kNames = 2;
  constexpr StateId kNbrStates = 4000;
  FSTFlatBuilder builder;
  builder.AddState(kEnd, FSTFlagStateIsFinal);
  builder.SetInitialState(kCall);
  builder.AddArc(kCall, {kNames, 1, 1, 0});
  builder.AddArc(kNames, {kEnd, 2, 2, 0});
  for (StateId id = 3; id < kNbrStates; ++id) {
    builder.AddArc(kNames, {id, id * id, id * id, 0});
    builder.AddArc(id, {kEnd, 3 * id, 3 * id, 0});
  }
  const Ref<FSTFlat> source = builder.Finish();
  const auto reader = NewRef<CountingReader>(FSTFieldSyntax::FromFST(*source)->FillBuffer());
  EXPECT_EQ(DifferenceOf(*source, *FSTCreateFromRandomReader(reader, nullptr)), "");
  EXPECT_LT(reader->bytesRead, 500 * kNbrStates);
}

// Raising by the number of states before would turn words into tags.
TEST(FSTFieldSyntaxTest, RunsEndBelowTheTags) {
  FSTFlatBuilder builder;
  builder.AddState(0, FSTFlagStateIsFinal);
  builder.SetInitialState(1);
  constexpr Label kLast = kLabelTagBit - 1;
  constexpr Label kLabels[] = {kLast - 1, kLast, kLabelTagBit, kLabelTagBit, kLabelTagBit + 1};
  for (StateId i = 0; i < std::size(kLabels); ++i) {
    builder.AddArc(1, {2 + i, 1, 1, 0});
    builder.AddArc(2 + i, {0, i, kLabels[i], 0});
  }
  const Ref<FSTFlat> source = builder.Finish();
  EXPECT_EQ(DifferenceOf(*source, *FSTFieldSyntax::FromFST(*source)), "");
}

TEST(FSTFieldSyntaxTest, SaysWhatItCannotHold) {
  const auto messageFor = [](std::uint32_t flags, Weight finalWeight) -> std::string {
    FSTFlatBuilder builder;
    builder.AddState(0, flags, finalWeight);
    builder.AddState(1, FSTFlagStateIsFinal);
    builder.AddArc(1, {0, 1, 1, 0});
    builder.SetInitialState(1);
    try {
      FSTFieldSyntax::FromFST(*builder.Finish());
    } catch (const DataError& error) {
      return error.what();
    }
    return "";
  };
  EXPECT_EQ(messageFor(0, 5), "");
  EXPECT_EQ(messageFor(FSTFlagStateIsFinal, 5),
            "Cannot encode FST as FSTFieldSyntax - format does not support final state weights");
  EXPECT_EQ(messageFor(FSTFlagStateIsTagged, 0),
            "Cannot encode FST as FSTFieldSyntax - flag FSTFlagStateIsTagged not stored per-state");
  EXPECT_THROW(FSTFieldSyntax::FromFST(*FSTFlatBuilder().Finish()), DataError);
  // Nothing may be allocated for all the ids up to this one.
  FSTFlatBuilder far;
  far.AddArc(0, {kNoState - 1, 1, 1, 0});
  far.AddState(kNoState - 1, FSTFlagStateIsFinal);
  far.SetInitialState(0);
  EXPECT_THROW(FSTFieldSyntax::FromFST(*far.Finish()), LimitError);
  // In a few bytes, which no reader would believe.
  FSTFlatBuilder words;
  words.SetInitialState(0);
  for (Label word = 0; word < MaxFieldSyntaxArcs(1000); ++word) words.AddArc(0, {0, word, word, 0});
  EXPECT_THROW(FSTFieldSyntax::FromFST(*words.Finish()), LimitError);
}

}  // namespace
}  // namespace tessal::fst

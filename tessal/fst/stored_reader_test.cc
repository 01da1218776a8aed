// Files that would take gigabytes, or hours, if they were believed.
#include "tessal/fst/stored_reader.h"

#include <gtest/gtest.h>

#include "tessal/fst/compressed.h"
#include "tessal/fst/depth_first.h"
#include "tessal/fst/field_syntax.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

void Put(std::vector<std::byte>& to, std::initializer_list<std::uint32_t> words) {
  const auto bytes = std::as_bytes(std::span(words.begin(), words.size()));
  to.insert(to.end(), bytes.begin(), bytes.end());
}

std::vector<std::byte> Header(std::uint32_t kind, std::uint32_t mode) {
  std::vector<std::byte> buffer(kFSTHeaderSize);
  FillFSTHeader({kind, kKindVersion, {}, mode}, std::span(buffer).first<kFSTHeaderSize>());
  return buffer;
}

// A chain of states, each with `nbrArcs` arcs to the next one: the words 0, 1, 2, ... in 12 bytes.
std::vector<std::byte> Vocabularies(std::uint32_t nbrStates, std::uint32_t nbrArcs) {
  constexpr std::uint32_t kRecords = kFSTHeaderSize + 24;
  const std::uint32_t states = kRecords + 12 * nbrStates;
  const std::uint32_t tags = states + 4 * nbrStates;
  std::vector<std::byte> buffer = Header(FSTKIND_FIELDSYNTAX, 1);
  Put(buffer, {tags, 16, states, 4 * nbrStates, kRecords, 12 * nbrStates});
  for (std::uint32_t id = 0; id < nbrStates; ++id) {
    const std::uint32_t record[] = {1, 0xA0,  nbrArcs >> 16, nbrArcs >> 8, nbrArcs,
                                    0, 0xE0,  nbrArcs >> 16, nbrArcs >> 8, nbrArcs,
                                    0, id + 1};
    for (const std::uint32_t byte : record) buffer.push_back(static_cast<std::byte>(byte));
  }
  for (std::uint32_t id = 0; id < nbrStates; ++id) Put(buffer, {12 * id});
  Put(buffer, {FieldSyntaxTag::kInitialState, 0, FieldSyntaxTag::kNbrStates, nbrStates});
  return buffer;
}

std::vector<std::byte> FlatWithIdsFarApart() {
  constexpr std::uint32_t kNbrStates = 50000;
  constexpr std::uint32_t kStep = 80000;
  FSTFlatBuilder builder;
  for (std::uint32_t i = 0; i < kNbrStates; ++i) {
    builder.AddArc(i * kStep, {(i + 1) * kStep, 1, 1, 0});
  }
  builder.SetInitialState(0);
  return builder.Finish()->FillBuffer();
}

// In these two every position is the record of a state, which lies across thousands of others.
std::vector<std::byte> CompressedWithRecordsInsideEachOther() {
  std::vector<std::byte> buffer = Header(FSTKIND_COMPRESSED, kCompressedAcyclic);
  Put(buffer, {0, 0, 0, 0, 0, 0});
  buffer.insert(buffer.end(), {std::byte{7}, std::byte{127}});  // the first state has 895 arcs
  TestRandom random(1);
  for (int i = 0; i < 48000; ++i) buffer.push_back(static_cast<std::byte>(random() % 128));
  return buffer;
}
std::vector<std::byte> PackedWithRecordsInsideEachOther() {
  constexpr std::uint32_t kNbrLabels = 8000;
  FSTFlatBuilder builder;
  builder.AddState(1);
  builder.SetInitialState(0);
  for (Label label = 1; label <= kNbrLabels; ++label) {
    builder.AddArc(0, {1, label, label, 0});
    builder.AddArc(1, {0, label, label, 0});
  }
  std::vector<std::byte> buffer =
      FSTPacked3::FromFST(*builder.Finish(), static_cast<std::uint32_t>(FSTPackedFormat::Dummy))
          ->FillBuffer();
  // As number of arcs, label index and target alike.
  TestRandom random(1);
  const auto records = LoadLe<std::uint32_t>(&buffer[kFSTHeaderSize + 28]) + 12;
  for (std::uint32_t i = 0; i < 4 * kNbrLabels; ++i) {
    StoreLe(&buffer[records + 4 * i], random() % kNbrLabels);
  }
  return buffer;
}

TEST(HostileFSTTest, CostsNoMoreThanItsSizeAllows) {
  // What a vocabulary may take that stands in a few bytes, twice: in its state and in the walk.
  constexpr std::size_t kVocabulary = 32 * sizeof(FSTArc) << 20;
  // Where records overlap, the limit is 100 bytes for each one of the file.
  const struct {
    const char* name;
    std::vector<std::byte> buffer;
    std::size_t maxBytes;
    bool isSound;
  } kCases[] = {
      {"a million words", Vocabularies(1, 1000000), kVocabulary, true},
      {"16 million words", Vocabularies(1, 0xFFFFFF), 100000, false},
      {"a million words over and over", Vocabularies(40, 1000000), kVocabulary, false},
      {"ids far apart", FlatWithIdsFarApart(), 50000 * 1000, true},
      {"compressed, overlapping", CompressedWithRecordsInsideEachOther(), 48000 * 100, false},
      {"packed, overlapping", PackedWithRecordsInsideEachOther(), 224000 * 100, false},
  };
  for (const auto& test : kCases) {
    const std::size_t before = testing::GlobalBytes();
    const auto walk = [&] { return FSTCount(*FSTCreateFromBuffer(test.buffer, nullptr)); };
    if (test.isSound) {
      EXPECT_GT(walk().nbrArcs, 0u) << test.name;
    } else {
      EXPECT_THROW(walk(), DataError) << test.name;
    }
    EXPECT_LE(testing::GlobalBytes() - before, test.maxBytes) << test.name;
  }
}

}  // namespace
}  // namespace tessal::fst

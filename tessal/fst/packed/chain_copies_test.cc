/*
 * Checks that what the builder encodes is what the reader finds. Copies go through Add, which
 * hands out ids relative to the block, then through Encode, which resolves source ids by the state
 * map, and the resulting bytes and directory length open a reader whose Find is asked for single
 * ids. Cost and the reader's limit on the largest id are tested on small copies worked out by
 * hand.
 */
#include "tessal/fst/packed/chain_copies.h"

#include <gtest/gtest.h>

#include "tessal/platform/error.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

using Copy = FSTPacked3MstaBuilder::Copy;

// Spans from a few ids to a million, so that continuations take one, two and three bytes.
TEST(FSTPackedCopiesTest, EveryIdLeadsToItsCopy) {
  constexpr StateId kFirstId = 5000000;
  TestRandom random(1);
  FSTPacked3MstaBuilder builder;
  std::vector<std::pair<StateId, Copy>> copies;  // by first id
  std::vector<std::uint32_t> stateMap(100);
  for (std::uint32_t& id : stateMap) id = random() % kFirstId;
  for (int i = 0; i < 300; ++i) {
    // From 1 to 1 << 20; never 0, since the span is a divisor below.
    const std::uint32_t span = random() % (1u << random() % 21) + 1;
    const std::uint32_t next = i % 3 == 0   ? random() % kFirstId
                               : i % 3 == 1 ? kPackedSourceIdBit | random() % 100
                                            : kPackedCopyBit | random() % (1u << 20);
    // Keeps representative + span below kFirstId, or Find would throw.
    const Copy copy{2, random() % (kFirstId - span), span, next};
    const std::uint32_t first = builder.Add(copy);
    ASSERT_EQ(first & ~kPackedIdMask, kPackedCopyBit);
    copies.emplace_back(kFirstId + (first & kPackedIdMask), copy);
  }
  EXPECT_EQ(builder.nbrStates(), 600u);
  // Add counts ids from 0, so the largest is one less than nbrIds().
  const StateId maxId = kFirstId - 1 + builder.nbrIds();

  auto [bytes, directoryLength] = builder.Encode(kFirstId, stateMap);
  const FSTPackedCopies read(StoredSection(bytes), directoryLength, maxId);
  ASSERT_EQ(read.firstId(), kFirstId);
  for (std::size_t i = 0; i < copies.size(); ++i) {
    const auto& [first, copy] = copies[i];
    const StateId last = first + copy.span;
    for (const StateId id : {first, first + random() % copy.span, last}) {
      const auto found = read.Find(id);
      ASSERT_TRUE(found) << i;
      EXPECT_EQ(found->first, first) << i;
      EXPECT_EQ(found->last, last) << i;
      EXPECT_EQ(found->representative, copy.representative) << i;
      const StateId next = i % 3 == 0   ? copy.next
                           : i % 3 == 1 ? stateMap[copy.next & kPackedIdMask]
                                        : kFirstId + (copy.next & kPackedIdMask);
      EXPECT_EQ(found->next, next) << i;
    }
    // Between two copies are ids without states.
    if (i + 1 < copies.size() && copies[i + 1].first != last + 1) {
      // This id is still in the copy's last group, so Find reaches the copy's entry and only Holds
      // turns it down.
      EXPECT_FALSE(read.Find(last + 1)) << i;
    }
  }
}

// The estimate that decides whether a chain is copied: three bytes above the record, for the index.
TEST(FSTPackedCopiesTest, CostGrowsWithWidthsAndContinuations) {
  EXPECT_EQ(FSTPacked3MstaBuilder::Cost({1, 0, 31, 0}), 7u);
  EXPECT_EQ(FSTPacked3MstaBuilder::Cost({1, 0x100, 32, 0x10000}), 4 + 2 + 1 + 3 + 1u);
  // The packed id isn't known yet, so `next` counts with the full four bytes.
  EXPECT_EQ(FSTPacked3MstaBuilder::Cost({1, 0, 0, kPackedSourceIdBit}), 4 + 1 + 1 + 4u);
  // 1056 >> 5 gives 33 continuations: 1 to 31 take a byte each, 32 and 33 take two.
  EXPECT_EQ(FSTPacked3MstaBuilder::Cost({1, 0, 33 * 32, kPackedCopyBit | 5}),
            4 + 1 + 2 + 1 + 31 + 2 * 2u);
  EXPECT_EQ(FSTPacked3MstaBuilder::Cost({1, 0, 0x200000 * 32, 0}), FSTPacked3MstaBuilder::kTooLong);
}

TEST(FSTPackedCopiesTest, RefusesIdsThatNoGroupHolds) {
  FSTPacked3MstaBuilder builder;
  builder.Add({2, 0, 40, 0});
  auto [bytes, directoryLength] = builder.Encode(1000, {});
  // Span 40 fills two groups of 32, so the index covers ids 1000 to 1063.
  EXPECT_NO_THROW(FSTPackedCopies(StoredSection(bytes), directoryLength, 1063));
  EXPECT_THROW(FSTPackedCopies(StoredSection(bytes), directoryLength, 1064), DataError);
}

}  // namespace
}  // namespace tessal::fst

/*
 * Checks how lists of rows are written, intersected, shifted and put in order, against literal
 * words and against std::set as a model. In a list, a word with kRangeStart is the first row of a
 * range and the next word its last; a word without it is a single row. ListOf builds a list
 * through Append and RowsOf reads it back through a view, so that the random test can go from set
 * to list and back.
 */
#include "tessal/tablectx/row_ranges.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <set>

#include "tessal/platform/error.h"
#include "tessal/testing/random_fst.h"

namespace tessal {
namespace {

constexpr std::uint32_t R = kRangeStart;
using Words = std::vector<std::uint32_t>;
using Rows = std::set<std::uint32_t>;

Words WordsOf(const RowRanges& list) { return {list.words().begin(), list.words().end()}; }

Rows RowsOf(RowRangeView list) {
  Rows rows;
  for (const RowRange range : list) {
    for (std::uint32_t row = range.first; row <= range.last; ++row) rows.insert(row);
  }
  return rows;
}

// Rows below 60, in runs of all lengths.
Rows RandomRows(fst::TestRandom& random) {
  Rows rows;
  // One share holds for the whole set, so some sets are mostly single rows and others mostly long
  // runs.
  const std::uint32_t share = random() % 100;
  for (std::uint32_t row = 0; row < 60; ++row) {
    if (random.Percent(share)) rows.insert(row);
  }
  return rows;
}

RowRanges ListOf(const Rows& rows) {
  RowRanges list;
  for (const std::uint32_t row : rows) list.Append(row);
  return list;
}

// Append joins what touches or overlaps the last range: behind 1 to 4, the ranges 2 to 3, 4 to 6
// and 7 to 7 leave 1 to 7. Two neighbouring rows are a range until SplitPairs writes them as
// single rows, so 9 to 10 becomes 9, 10, while 1 to 7 stays.
TEST(RowRangesTest, WritesRunsAsRanges) {
  const struct {
    std::vector<RowRange> appended;
    Words words;
    Words withoutPairs;
  } kCases[] = {
      {{{3, 3}, {4, 4}, {5, 5}, {9, 9}}, {3 | R, 5, 9}, {3 | R, 5, 9}},
      {{{7, 7}, {8, 8}}, {7 | R, 8}, {7, 8}},
      {{{7, 7}, {7, 7}}, {7}, {7}},
      {{{1, 4}, {2, 3}, {4, 6}, {7, 7}, {9, 10}}, {1 | R, 7, 9 | R, 10}, {1 | R, 7, 9, 10}},
      {{{0, 0}, {kMaxRow, kMaxRow}}, {0, kMaxRow}, {0, kMaxRow}},
  };
  for (const auto& c : kCases) {
    RowRanges list;
    for (const RowRange& range : c.appended) list.Append(range);
    EXPECT_EQ(WordsOf(list), c.words);
    list.SplitPairs();
    EXPECT_EQ(WordsOf(list), c.withoutPairs);
  }
}

TEST(RowRangesTest, AgreesWithSets) {
  fst::TestRandom random(1);
  // Both calls below write here in every round, so each has to replace what the one before left.
  RowRanges both;
  for (int round = 0; round < 500; ++round) {
    const Rows a = RandomRows(random);
    const Rows b = RandomRows(random);
    RowRanges list = ListOf(a);
    ASSERT_EQ(RowsOf(list.View()), a);
    ASSERT_EQ(list.View().NbrRows(), a.size());
    ASSERT_TRUE(AreRowRanges(list.words(), 60));

    Rows expected;
    std::ranges::set_intersection(a, b, std::inserter(expected, expected.end()));
    IntersectRows(list.View(), ListOf(b).View(), both);
    ASSERT_EQ(both, ListOf(expected)) << "round " << round;

    list.SplitPairs();
    ASSERT_EQ(RowsOf(list.View()), a);
    Words shifted = WordsOf(list);
    ShiftRows(shifted, 100);
    // The pairs were split above, so there is something to join: 7, 8 was shifted to 107, 108 and
    // must become a range again.
    NormaliseRows(shifted, both);
    Rows moved;
    for (const std::uint32_t row : a) moved.insert(row + 100);
    ASSERT_EQ(both, ListOf(moved));
  }
}

// AreRowRanges is stricter than NormaliseRows: a repeated row or a range from 5 to 5 is no list,
// but can be put in order. Descending rows, or a range start without a last row behind it, can't.
// The bound of 10 only matters to AreRowRanges.
TEST(RowRangesTest, RefusesWhatIsNoList) {
  const struct {
    Words words;
    bool isList;            // of rows below 10
    const char* complaint;  // when it is put in order; null: that works
    Words normalised;
  } kCases[] = {
      {{}, true, nullptr, {}},
      {{1 | R, 9}, true, nullptr, {1 | R, 9}},
      {{1, 2, 5}, true, nullptr, {1 | R, 2, 5}},
      {{10}, false, nullptr, {10}},
      {{5, 5}, false, nullptr, {5}},
      {{5, 5 | R, 8}, false, nullptr, {5 | R, 8}},
      {{3 | R, 5, 5 | R, 8}, false, nullptr, {3 | R, 8}},
      {{5 | R, 5}, false, nullptr, {5}},
      {{6, 5}, false, "Activation list or indexer unsorted", {}},
      {{6 | R, 5}, false, "Activation list or indexer unsorted", {}},
      {{1 | R, 7, 6}, false, "Activation list or indexer unsorted", {}},
      {{5 | R, 5 | R, 8}, false, "Corrupted activation indexer", {}},
      {{1, 5 | R}, false, "Corrupted activation indexer", {}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(::testing::PrintToString(c.words));
    EXPECT_EQ(AreRowRanges(c.words, 10), c.isList);
    RowRanges list;
    const char* complaint = nullptr;
    std::string said;
    try {
      NormaliseRows(c.words, list);
      EXPECT_EQ(WordsOf(list), c.normalised);
    } catch (const DataError& error) {
      // The text is copied because the exception may be gone when `complaint` is compared behind
      // the handler.
      said = error.what();
      complaint = said.c_str();
    }
    // A null pointer equals only another one here, so both a missing and an unexpected error fail.
    EXPECT_STREQ(complaint, c.complaint);
  }
}

}  // namespace
}  // namespace tessal

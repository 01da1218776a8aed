/*
 * Checks the loop of units against a plain search for the least cost on random matrices, then with
 * fewer live nodes than units, and finally how a path is made into a word. CostOf prices the path
 * that the loop returns, while FindLeastCost finds the minimum without remembering any path. Both
 * repeat the loop's prices, 30 after a unit, 100 after a pause and 10 or 40 off a frame of pause,
 * so they must change together with those in unit_loop.cc.
 */
#include "tessal/search/userword/unit_loop.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "tessal/search/userword/user_word_result_builder.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;

constexpr std::uint32_t kPause = 0;

// Pauses cost less, and more so where nobody speaks.
std::int64_t PauseCost(const MatrixScores::Matrix& matrix, std::size_t frame, bool isSpeech) {
  return matrix[frame][kPause] - (isSpeech ? 10 : 40);
}

// What the path costs, with the pause behind it up to the end.
std::int64_t CostOf(const std::vector<UnitStretch>& path, const MatrixScores::Matrix& matrix,
                    bool isSpeech) {
  // The path lacks the closing pause, so the 30 for leaving the last unit is paid here in advance.
  // Frame 0 costs the full score of the pause, as in Step.
  std::int64_t cost = matrix[0][kPause] + 30;
  std::size_t frame = 1;
  for (std::size_t i = 0; i < path.size(); ++i) {
    // The price depends on what is left, not on what is entered: pause, unit, unit costs 100 and
    // then 30, with the 30 above 160 in all.
    if (i != 0) cost += path[i - 1].unit == kPause ? 100 : 30;
    for (; frame < path[i].end; ++frame) {
      cost +=
          path[i].unit == kPause ? PauseCost(matrix, frame, isSpeech) : matrix[frame][path[i].unit];
    }
  }
  for (; frame < matrix.size(); ++frame) cost += PauseCost(matrix, frame, isSpeech);
  return cost;
}

// The same for the best of all paths, by what each state costs at least after each frame.
std::int64_t FindLeastCost(const MatrixScores::Matrix& matrix, bool isSpeech) {
  constexpr std::int64_t kNever = 1'000'000'000;
  const std::size_t nbrStates = matrix[0].size();
  // The pauses before and behind the word are states of their own, so units[0] stays at kNever and
  // can't become the best unit.
  std::int64_t start = matrix[0][kPause], end = kNever;
  std::vector<std::int64_t> units(nbrStates, kNever);
  for (std::size_t frame = 1; frame < matrix.size(); ++frame) {
    const std::vector<std::int64_t> before = units;
    const std::int64_t best = *std::ranges::min_element(before);
    for (std::size_t unit = 1; unit < nbrStates; ++unit) {
      units[unit] =
          std::min({before[unit], best + 30, start + 100, end + 100}) + matrix[frame][unit];
    }
    // The pauses move on only after the units have read them, else a path could spend one frame in
    // two states. Nothing leads back into `start`, so it needs no minimum.
    const std::int64_t pause = PauseCost(matrix, frame, isSpeech);
    end = std::min(end, best + 30) + pause;
    start += pause;
  }
  return end;
}

TEST(UnitLoopTest, FindsTheBestPath) {
  for (std::uint32_t seed = 0; seed < 200; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const bool isSpeech = seed % 2 != 0;
    // There are at most 54 frames. Even at the highest score, 239, they add up to 12906, far below
    // the 32667 at which the loop clips.
    MatrixScores::Matrix matrix(5 + seed % 50, std::vector<Score>(8));
    // Some stretches belong to a unit clearly, others to none.
    std::size_t clear = 0;
    for (std::vector<Score>& row : matrix) {
      // The clear state changes in about every sixth frame. 0 is the pause, 1 to 7 are units, and
      // 8 and 9 lie outside the row, so that no state stands out.
      if (random() % 6 == 0) clear = random() % 10;
      for (Score& score : row) score = static_cast<Score>(40 + random() % 200);
      if (clear < row.size()) row[clear] = static_cast<Score>(random() % 60);
    }
    MatrixScores scores(matrix, 0);
    UnitLoop loop({1, 2, 3, 4, 5, 6, 7}, kPause);
    loop.Start();
    testing::ForEachStep(scores, 1, false, [&](std::uint32_t) { loop.Step(scores, isSpeech); });
    // Costs are compared, not paths, since several paths may cost the same.
    EXPECT_EQ(CostOf(loop.GetBestPath(), matrix, isSpeech), FindLeastCost(matrix, isSpeech));
  }
}

TEST(UnitLoopTest, HearsUnitsThatItDidNotFollow) {
  // The matrix has 25 frames: the last five are the closing pause, which the path leaves out. A
  // wrong frame costs 250 more than the right one and a passage 100 at most, so this path is the
  // cheapest.
  const std::vector<UnitStretch> said = {{kPause, 0, 5}, {7, 5, 9}, {2, 9, 12}, {5, 12, 20}};
  MatrixScores::Matrix matrix(25, std::vector<Score>(8, 300));
  for (std::vector<Score>& row : matrix) row[kPause] = 50;
  for (const UnitStretch& stretch : said) {
    for (std::uint32_t frame = stretch.begin; frame < stretch.end; ++frame) {
      // This order matters for the stretch that is a pause itself: it goes to 300 and then back to
      // 50.
      matrix[frame][kPause] = 300;
      matrix[frame][stretch.unit] = 50;
    }
  }
  MatrixScores scores(matrix);
  // Only two nodes are live, at first units 1 and 2. Units 7 and 5 can get into the path only by
  // taking a place from another.
  UnitLoop loop({1, 2, 3, 4, 5, 6, 7}, kPause, 2);
  loop.Start();
  testing::ForEachStep(scores, 1, false, [&](std::uint32_t) { loop.Step(scores, true); });
  EXPECT_EQ(loop.GetBestPath(), said);
}

using Status = UserWordResult::Status;

TEST(MakeUserWordTest, KeepsSpeechBetweenPauses) {
  constexpr std::uint32_t kP = 100;  // the pause
  struct Case {
    const char* name;
    std::vector<UnitStretch> path;
    std::vector<std::uint16_t> units;  // without the mark of user words
    std::uint32_t begin, end;
    Status status;
  };
  // A unit is repeated for half its frames, rounded up: 3 give 2, 11 give 6, and 20 still 6. The
  // word then loses its last copy, so 23 frames leave 5. A pause of 9 frames counts as speech, 15
  // + 9 + 4 = 28, where 19 would be too short; one of 10 doesn't, but 15 + 10 = 25 is enough.
  // Short sounds round the word give no units, yet its begin and end include them.
  for (const Case& c : std::vector<Case>{
           {"nothing", {}, {}, 0, 0, Status::NoSpeech},
           {"times by length, up to 6; the last one is left out",
            {{kP, 0, 5}, {1, 5, 6}, {2, 6, 8}, {3, 8, 11}, {4, 11, 22}, {5, 22, 42}, {6, 42, 43}},
            {1, 2, 3, 3, 4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 5, 5},
            5,
            43,
            Status::Valid},
           {"23 frames are too short",
            {{kP, 0, 1}, {1, 1, 24}},
            {1, 1, 1, 1, 1},
            1,
            24,
            Status::TooShort},
           {"24 are not", {{kP, 0, 1}, {1, 1, 25}}, {1, 1, 1, 1, 1}, 1, 25, Status::Valid},
           {"a short pause within the word",
            {{kP, 0, 5}, {1, 5, 20}, {kP, 20, 29}, {2, 29, 33}},
            {1, 1, 1, 1, 1, 1, 9, 2},
            5,
            33,
            Status::Valid},
           {"a long one doesn't count as speech",
            {{kP, 0, 5}, {1, 5, 20}, {kP, 20, 30}, {2, 30, 40}},
            {1, 1, 1, 1, 1, 1, 9, 2, 2, 2, 2},
            5,
            40,
            Status::Valid},
           {"short sounds before and behind the word",
            {{kP, 0, 5}, {1, 5, 14}, {kP, 14, 30}, {2, 30, 60}, {kP, 60, 80}, {3, 80, 85}},
            {2, 2, 2, 2, 2},
            5,
            85,
            Status::Valid},
           {"only a short sound", {{kP, 0, 5}, {1, 5, 14}}, {}, 5, 14, Status::NoSpeech},
       }) {
    SCOPED_TRACE(c.name);
    const UserWordResult::Word word = MakeUserWord(c.path, kP, 9, 24);
    std::vector<std::uint16_t> units = c.units;
    // The table leaves the top bit out, so that its numbers can be compared with those of the
    // path.
    for (std::uint16_t& unit : units) unit |= 0x8000;
    EXPECT_EQ(word.units, units);
    EXPECT_EQ(word.beginFrame, c.begin);
    EXPECT_EQ(word.endFrame, c.end);
    EXPECT_EQ(word.status, c.status);
  }
}

}  // namespace
}  // namespace tessal

// The searches against an exact one, on random networks.
#include "search/fst/search_space.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "search/fst/lattice_paths.h"
#include "testing/matrix_scores.h"
#include "testing/reference_search.h"

namespace tessal {
namespace {

using testing::MatrixScores;
using testing::ReferencePath;
using testing::ReferenceWord;

constexpr std::uint32_t kNbrUnits = 12;

struct Task {
  Ref<fst::FSTFlat> network;
  HMMDict dictionary{nullptr};
  MatrixScores::Matrix scores;
};

class Random {
 public:
  explicit Random(std::uint32_t seed) : generator_(seed) {}
  int Between(int low, int high) {
    return std::uniform_int_distribution<int>(low, high)(generator_);
  }
  bool Chance(int percent) { return Between(1, 100) <= percent; }

 private:
  std::mt19937 generator_;
};

// Every state is a word boundary. Weights may be negative, but no circle pays.
void MakeTask(std::uint32_t seed, std::uint32_t framesPerStep, Task& task) {
  Random random(seed);
  const int nbrEntries = random.Between(3, 8);
  for (int i = 0; i < nbrEntries; ++i) {
    int length = random.Between(1, 4);
    if (framesPerStep == 2 && length == 2) length = 3;
    std::vector<UnitId> units;
    for (int k = 0; k < length; ++k) {
      units.push_back(static_cast<UnitId>(random.Between(0, kNbrUnits - 1)));
    }
    task.dictionary.AddUnitSequence(units);
  }
  const int nbrStates = random.Between(2, 7);
  std::vector<int> height;
  for (int i = 0; i < nbrStates; ++i) height.push_back(random.Between(0, 40));
  fst::FSTFlatBuilder builder;
  for (int i = 0; i < nbrStates; ++i) {
    const bool isFinal = i == nbrStates - 1 || random.Chance(15);
    builder.AddState(i, fst::FSTFlagStateIsTagged | (isFinal ? fst::FSTFlagStateIsFinal : 0));
    const int nbrArcs = random.Between(1, 4);
    for (int k = 0; k < nbrArcs; ++k) {
      const int target = k == 0 ? std::min(i + 1, nbrStates - 1) : random.Between(0, nbrStates - 1);
      const bool isEpsilon = random.Chance(20) && target != i;
      const fst::Weight weight = random.Between(0, 30) + height[i] - height[target];
      const auto entry =
          static_cast<fst::Label>(random.Between(0, static_cast<int>(task.dictionary.size()) - 1));
      builder.AddArc(i,
                     {static_cast<fst::StateId>(target), isEpsilon ? fst::FST_LABEL_EPSILON : entry,
                      isEpsilon ? fst::FST_LABEL_EPSILON
                                : static_cast<fst::Label>(random.Chance(20) ? 0 : 1 + i * 10 + k),
                      weight});
    }
  }
  builder.SetInitialState(0);
  task.network = builder.Finish();
  const int nbrFrames = random.Between(3, 16) / 2 * 2;
  for (int frame = 0; frame < nbrFrames; frame += framesPerStep) {
    std::vector<Score> row;
    for (std::uint32_t unit = 0; unit < kNbrUnits; ++unit) {
      row.push_back(static_cast<Score>(random.Between(0, 1000)));
    }
    task.scores.insert(task.scores.end(), framesPerStep, row);
  }
}

template <std::uint32_t FramesPerStep>
void CompareWithReference(std::uint32_t seed, bool isBackward) {
  SCOPED_TRACE(std::to_string(seed) + (isBackward ? " backward" : ""));
  Task task;
  MakeTask(seed, FramesPerStep, task);
  ReferencePath best =
      testing::FindBestPath(*task.network, task.dictionary, task.scores, FramesPerStep);
  FstSearchSpace<FramesPerStep> space;
  FstSearchSettings settings;
  settings.network = SearchFst(task.network);
  settings.dictionary = &task.dictionary;
  settings.beam = 30000;
  settings.latticeBeam = 1 << 28;
  settings.isBackward = isBackward;
  // Backward, the search meets the frames in the order in which the exact one does.
  MatrixScores::Matrix frames = task.scores;
  if (isBackward) std::ranges::reverse(frames);
  const auto nbrFrames = static_cast<std::uint32_t>(frames.size());
  MatrixScores scores(std::move(frames), seed % 3 + 1);
  space.Start(std::move(settings), isBackward ? nbrFrames / FramesPerStep - 1 : 0);
  testing::ForEachStep(scores, FramesPerStep, isBackward,
                       [&](std::uint32_t step) { space.Process(step, scores); });
  const bool isComplete = space.Close();
  ASSERT_EQ(isComplete, best.cost >= 0);
  if (!isComplete) return;
  const auto paths = FindLatticePaths(
      space.lattice(), {.count = 5, .isBackward = isBackward, .keepsWordless = true});
  ASSERT_FALSE(paths.empty());
  EXPECT_EQ(paths[0].cost, best.cost);
  const auto costOf = [&](const std::vector<ReferenceWord>& words) {
    return testing::FindCostOf(*task.network, task.dictionary, task.scores, words, FramesPerStep);
  };
  for (const LatticePath& path : paths) {
    std::vector<ReferenceWord> words;
    for (const LatticeElement& element : path.elements) words.push_back({element.label});
    if (isBackward) std::ranges::reverse(words);
    const std::int64_t least = costOf(words);
    EXPECT_GE(least, 0);
    EXPECT_GE(path.cost, least);
  }
  std::vector<ReferenceWord> words;
  for (const LatticeElement& element : paths[0].elements) {
    if (isBackward) {
      words.push_back(
          {element.label, nbrFrames - element.endFrame, nbrFrames - element.beginFrame});
      continue;
    }
    words.push_back({element.label, element.beginFrame, element.endFrame});
    if (FramesPerStep == 1) continue;
    // Where two frames are taken at a time, words end a frame early.
    if (words.back().begin != 0) ++words.back().begin;
    ++words.back().end;
  }
  if (isBackward) std::ranges::reverse(words);
  EXPECT_EQ(costOf(words), best.cost);
}

TEST(FstSearchSpace, FindsWhatAnExactSearchFinds) {
  for (std::uint32_t seed = 0; seed < 1000; ++seed) {
    CompareWithReference<1>(seed, seed % 2 != 0);
    CompareWithReference<2>(seed, seed % 2 != 0);
    if (::testing::Test::HasFailure()) break;
  }
}

}  // namespace
}  // namespace tessal

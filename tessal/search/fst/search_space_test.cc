// The searches against an exact one, on random networks.
#include "tessal/search/fst/search_space.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <string>

#include "tessal/search/fst/cost_list.h"
#include "tessal/search/fst/hash_space.h"
#include "tessal/search/fst/lattice_paths.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/reference_search.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;
using testing::ReferencePath;
using testing::ReferenceWord;

// Random dictionaries draw their units from 0 to 11, and a random score row has one column for
// each. A test that needs further units has to add columns to its rows, as the noise test does for
// units 12 to 14.
constexpr std::uint32_t kNbrUnits = 12;

// One random problem, given alike to a search and to the exact one. The settings of a search hold
// a pointer to the dictionary, so the task must outlive the search.
struct Task {
  Ref<fst::FSTFlat> network;
  HMMDict dictionary{nullptr};
  MatrixScores::Matrix scores;
};

// Every draw advances the one generator, so a seed stands for a whole task. A draw that is added,
// removed or moved changes everything drawn after it, and so what each seed tests.
class Random {
 public:
  explicit Random(std::uint32_t seed) : generator_(testing::Seed(seed)) {}
  int Between(int low, int high) {
    return std::uniform_int_distribution<int>(low, high)(generator_);
  }
  bool Chance(int percent) { return Between(1, 100) <= percent; }

 private:
  std::mt19937 generator_;
};

// Every state is a word boundary. Weights may be negative, but no circle pays.
void MakeTask(std::uint32_t seed, std::uint32_t framesPerStep, bool isLong, Task& task) {
  // The steps draw in a fixed order: entries, heights, states with their arcs, and scores last.
  // The arcs need the finished dictionary and all heights, because they may lead to any state.
  Random random(seed);
  const int nbrEntries = random.Between(3, 8);
  for (int i = 0; i < nbrEntries; ++i) {
    int length = random.Chance(10) ? random.Between(5, 9) : random.Between(1, 4);
    // With two frames a step, the mover forgets who is in the second unit of a two-unit arc when
    // somebody enters it. That search is not exact for such arcs and could not be held to the
    // exact cost, so they get a third unit.
    if (framesPerStep == 2 && length == 2) length = 3;
    std::vector<UnitId> units;
    for (int k = 0; k < length; ++k) {
      units.push_back(static_cast<UnitId>(random.Between(0, kNbrUnits - 1)));
    }
    task.dictionary.AddUnitSequence(units);
  }
  const int nbrStates = random.Between(2, 7);
  std::vector<int> height;
  // Each state has a height, and an arc pays for the climb or is paid for the descent. Round a
  // circle the heights cancel out and only the random parts of 0 to 30 remain. From height 40 to 0
  // an arc costs 40 to 70, and the way back costs -40 to -10, so both together cost at least 0.
  for (int i = 0; i < nbrStates; ++i) height.push_back(random.Between(0, 40));
  fst::FSTFlatBuilder builder;
  for (int i = 0; i < nbrStates; ++i) {
    // The last state is final in every network, so there is somewhere to end even if no other
    // state is drawn as final.
    const bool isFinal = i == nbrStates - 1 || random.Chance(15);
    builder.AddState(i, fst::FSTFlagStateIsTagged | (isFinal ? fst::FSTFlagStateIsFinal : 0));
    const int nbrArcs = random.Between(1, 4);
    for (int k = 0; k < nbrArcs; ++k) {
      // The first arc leads to the next state, so the final last state can be reached from
      // everywhere. In the last state itself this arc is a loop.
      const int target = k == 0 ? std::min(i + 1, nbrStates - 1) : random.Between(0, nbrStates - 1);
      // An epsilon never leads straight back to its own state. Circles of epsilons through several
      // states can still arise, and by their heights they cost at least 0.
      const bool isEpsilon = random.Chance(20) && target != i;
      const fst::Weight weight = random.Between(0, 30) + height[i] - height[target];
      // The entry is drawn below the size the dictionary has now, not below nbrEntries, so the
      // label is valid whatever became of equal sequences.
      const auto entry =
          static_cast<fst::Label>(random.Between(0, static_cast<int>(task.dictionary.size()) - 1));
      // The output tells from which arc a word came: arc 3 of state 2 gives 1 + 20 + 3 = 24. One
      // word arc in five has output 0 instead, which is why the comparison below asks for paths
      // with keepsWordless.
      builder.AddArc(i,
                     {static_cast<fst::StateId>(target), isEpsilon ? fst::FST_LABEL_EPSILON : entry,
                      isEpsilon ? fst::FST_LABEL_EPSILON
                                : static_cast<fst::Label>(random.Chance(20) ? 0 : 1 + i * 10 + k),
                      weight});
    }
  }
  builder.SetInitialState(0);
  task.network = builder.Finish();
  // The count is always even, from 2 to 16 in short tasks, so that steps of two frames come out
  // without a rest. A draw of 3 becomes 3 / 2 * 2 = 2.
  const int nbrFrames = isLong ? 90 : random.Between(3, 16) / 2 * 2;
  for (int frame = 0; frame < nbrFrames; frame += framesPerStep) {
    std::vector<Score> row;
    for (std::uint32_t unit = 0; unit < kNbrUnits; ++unit) {
      row.push_back(static_cast<Score>(random.Between(0, 1000)));
    }
    // All frames of a step get the same row, because a search that takes two frames at a time
    // shares one set of scores between them. With different rows its costs could not equal the
    // exact ones.
    task.scores.insert(task.scores.end(), framesPerStep, row);
  }
}

// What each frame scores in its unit, and what the grammar asks, is all that a path costs.
void CheckAlignment(const SearchLattice& lattice, const LatticePath& path,
                    const MatrixScores::Matrix& scores) {
  // The cost is added up again from the lattice arcs alone, independently of what the search noted
  // for the path. An alignment longer than the utterance makes at() throw rather than read past
  // the scores.
  std::int64_t cost = 0;
  std::size_t frame = 0;
  for (const SearchLattice::ArcId arc : path.arcs) {
    cost += lattice.arc(arc).weight;
    for (const UnitId unit : lattice.AlignmentOf(arc)) cost += scores.at(frame++)[unit];
  }
  if (frame == 0) return;  // not all searches know it
  EXPECT_EQ(frame, scores.size());
  EXPECT_EQ(cost, path.cost);
}

void CompareWithReference(IFstSearchSpace& space, std::uint32_t seed, bool isBackward,
                          bool isLong) {
  // The caller passes the same space for every seed, so each search also shows whether Start
  // clears what an earlier task, perhaps in the other direction, has left behind.
  SCOPED_TRACE(std::to_string(seed) + (isBackward ? " backward" : ""));
  const std::uint32_t framesPerStep = space.framesPerStep();
  Task task;
  MakeTask(seed, framesPerStep, isLong, task);
  // The exact search always goes forward over the scores in their first order, also when the
  // tested one goes backward.
  ReferencePath best =
      testing::FindBestPath(*task.network, task.dictionary, task.scores, framesPerStep);
  // Backward, the search meets the frames in the order in which the exact one does.
  MatrixScores::Matrix frames = task.scores;
  // A backward search begins at the last step, and the last row of the turned matrix is the first
  // frame of the task. So the network need not be turned. With 8 frames and two per step it starts
  // at step 3, on rows 6 and 7, which are frames 1 and 0.
  if (isBackward) std::ranges::reverse(frames);
  const auto nbrFrames = static_cast<std::uint32_t>(frames.size());
  MatrixScores scores(std::move(frames), seed % 3 + 1);
  const auto search = [&](std::int32_t beam, std::uint32_t maxActive) {
    FstSearchSettings settings;
    settings.network = SearchFst(task.network);
    settings.dictionary = &task.dictionary;
    settings.beam = beam;
    settings.maxActive = maxActive;
    // Far more than any two paths can differ by here: 90 frames of at most 1000 make 90000. So the
    // lattice beam does not take away the alternatives that are compared below.
    settings.latticeBeam = 1 << 28;
    settings.isBackward = isBackward;
    // Without alignments CheckAlignment would find no frames and return before it compares
    // anything.
    settings.keepsAlignments = true;
    space.Start(std::move(settings), isBackward ? nbrFrames / framesPerStep - 1 : 0);
    testing::ForEachStep(scores, framesPerStep, isBackward,
                         [&](std::uint32_t step) { space.Process(step, scores); });
    return space.Close();
  };
  // A search that drops paths may miss the best one, but finds none that isn't there.
  if (search(400, 5)) {
    const auto paths = FindLatticePaths(space.lattice(), {.keepsWordless = true});
    ASSERT_FALSE(paths.empty());
    EXPECT_GE(paths[0].cost, best.cost);
  }
  const bool isComplete = search(30000, 10000);
  // There may be no way at all, for instance when each word has more units than there are frames,
  // as every unit takes at least one. The search has to say so exactly when the reference does.
  ASSERT_EQ(isComplete, best.cost != testing::kNoWay);
  if (!isComplete) return;
  const auto paths = FindLatticePaths(
      space.lattice(), {.count = 5, .isBackward = isBackward, .keepsWordless = true});
  ASSERT_FALSE(paths.empty());
  EXPECT_EQ(paths[0].cost, best.cost);
  // Words given by label alone may lie at any time, so this is the least that this sequence of
  // words can cost. With begin and end given as well, it is the cost for just those times.
  const auto costOf = [&](const std::vector<ReferenceWord>& words) {
    return testing::FindCostOf(*task.network, task.dictionary, task.scores, words, framesPerStep);
  };
  for (const LatticePath& path : paths) {
    std::vector<ReferenceWord> words;
    for (const LatticeElement& element : path.elements) words.push_back({element.label});
    // Elements of a backward search are turned, so the last word that the search met comes first.
    // The reference reads the network forward and needs them in the order of its arcs.
    if (isBackward) std::ranges::reverse(words);
    const std::int64_t least = costOf(words);
    EXPECT_NE(least, testing::kNoWay);
    // Only the first path has to be the cheapest of all. Further ones may keep a dearer way to say
    // their words, but never a cheaper one than exists.
    EXPECT_GE(path.cost, least);
    // The scores are passed unturned for both directions, because a backward search meets the
    // first frame of the task first.
    CheckAlignment(space.lattice(), path, task.scores);
  }
  // The times of the best path are checked too: the same words, tied to the frames the lattice
  // gives them, must still cost no more than the best.
  std::vector<ReferenceWord> words;
  for (const LatticeElement& element : paths[0].elements) {
    if (isBackward) {
      // Times are mirrored, and begin and end change places. Of 16 frames, a word from 10 to 16 in
      // the turned matrix lies from 0 to 6 in the task. The correction for two frames below is for
      // forward times only.
      words.push_back(
          {element.label, nbrFrames - element.endFrame, nbrFrames - element.beginFrame});
      continue;
    }
    words.push_back({element.label, element.beginFrame, element.endFrame});
    // Begin moves with the end of the word before, so that words still meet: 0 to 3 and 3 to 7
    // become 0 to 4 and 4 to 8. A begin of 0 is the start of the utterance and no word's end, so
    // it stays.
    if (framesPerStep == 1) continue;
    // Where two frames are taken at a time, words end a frame early.
    if (words.back().begin != 0) ++words.back().begin;
    ++words.back().end;
  }
  if (isBackward) std::ranges::reverse(words);
  EXPECT_EQ(costOf(words), best.cost);
}

TEST(FstSearchSpace, FindsWhatAnExactSearchFinds) {
  FstSearchSpace<1> oneFrame;
  FstSearchSpace<2> twoFrames;
  FstHashSearchSpace hash;
  // The loop stops after the first seed that fails, so its trace is not buried under others. Odd
  // seeds go backward. Seeds 0 and 1 of every 250 are long, which gives four long utterances in
  // each direction.
  for (std::uint32_t seed = 0; seed < 1000 && !::testing::Test::HasFailure(); ++seed) {
    for (IFstSearchSpace* const space :
         std::initializer_list<IFstSearchSpace*>{&oneFrame, &twoFrames, &hash}) {
      // In long utterances, parts of the lattice are left alone for a while.
      CompareWithReference(*space, seed, seed % 2 != 0, seed % 250 < 2);
    }
  }
}

// The only way is taken, however dear it is, unless it is blocked. On it lies a circle without units
// that pays; nobody goes round there. What pauses cost belongs to the word behind them.
TEST(FstSearchSpace, TakesWeightsOfAnySize) {
  HMMDict dictionary(nullptr);
  dictionary.AddUnitSequence(std::vector<UnitId>{0});
  fst::FSTFlatBuilder builder;
  for (fst::StateId id = 0; id < 6; ++id) {
    builder.AddState(id, fst::FSTFlagStateIsTagged | (id == 4 ? fst::FSTFlagStateIsFinal : 0));
  }
  const auto addEpsilon = [&](fst::StateId from, fst::StateId to, fst::Weight weight) {
    builder.AddArc(from, {to, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, weight});
  };
  // The way from 0 to 1 leads through state 5, so the numbers of the states do not follow the
  // order in which epsilons must be taken.
  addEpsilon(0, 5, 20000);
  addEpsilon(5, 1, 30000);
  builder.AddArc(1, {2, 0, 1, 40000});
  addEpsilon(2, 3, -100);
  // This closes the circle between 2 and 3, worth -200 a round. The expected cost has -100 just
  // once, for the direct way from 2 to 3.
  addEpsilon(3, 2, -100);
  builder.AddArc(3, {4, 0, 2, -35000});
  builder.AddArc(3, {4, 0, 3, 10 - 35000});
  builder.SetInitialState(0);
  const Ref<fst::FSTFlat> network = builder.Finish();
  // Finish leaves the builder free for a second network, whose states are numbered from 0 again.
  builder.AddState(0, fst::FSTFlagStateIsTagged);
  builder.AddState(1, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
  builder.SetInitialState(0);
  // Both ways out of state 0 are blocked, with and without units. State 1 is final and has a free
  // loop, so a search that let anyone through would find a sentence.
  addEpsilon(0, 1, fst::kWeightBlocked);
  builder.AddArc(0, {1, 0, 1, fst::kWeightBlocked});
  builder.AddArc(1, {1, 0, 2, 0});
  const Ref<fst::FSTFlat> blocked = builder.Finish();
  FstSearchSpace<1> oneFrame;
  FstSearchSpace<2> twoFrames;
  FstHashSearchSpace hash;
  for (IFstSearchSpace* const space :
       std::initializer_list<IFstSearchSpace*>{&oneFrame, &twoFrames, &hash}) {
    const auto search = [&](const Ref<fst::FSTFlat>& searched) {
      FstSearchSettings settings;
      settings.network = SearchFst(searched);
      settings.dictionary = &dictionary;
      space->Start(std::move(settings), 0);
      // Eight frames suit both step sizes, and one unit at 7 a frame adds 56 to any path.
      MatrixScores scores(MatrixScores::Matrix(8, {7}));
      testing::ForEachStep(scores, space->framesPerStep(), false,
                           [&](std::uint32_t step) { space->Process(step, scores); });
      return space->Close();
    };
    // The failing search comes first, so the next one also shows that nothing of it is left in the
    // space.
    EXPECT_FALSE(search(blocked));
    ASSERT_TRUE(search(network));
    const auto paths = FindLatticePaths(space->lattice(), {.count = 3});
    // Three paths are asked for and two exist, words 1 2 and 1 3, which differ by 10. A third
    // would mean that the circle was counted as another way.
    ASSERT_EQ(paths.size(), 2u);
    EXPECT_EQ(paths[0].cost, 50000 + 40000 - 100 - 35000 + 8 * 7);
    EXPECT_EQ(paths[1].cost, paths[0].cost + 10);
    ASSERT_EQ(paths[0].elements.size(), 2u);
    EXPECT_EQ(paths[0].elements[0].weight(), 50000 + 40000);
    EXPECT_EQ(paths[0].elements[1].weight(), -100 - 35000);
    // Turned, the second word comes first and keeps its own weight, while its entryWeight is the
    // weight of the whole path.
    const auto turned = FindLatticePaths(space->lattice(), {.isBackward = true});
    EXPECT_EQ(turned[0].elements[0].weight(), -100 - 35000);
    EXPECT_EQ(turned[0].elements[0].entryWeight, turned[0].weight);
  }
}

TEST(FstSearchSpace, EndsWhenItsLatticeIsFull) {
  HMMDict dictionary(nullptr);
  dictionary.AddUnitSequence(std::vector<UnitId>{0});
  fst::FSTFlatBuilder builder;
  builder.AddState(0, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
  builder.AddArc(0, {0, 0, 1, 0});
  builder.SetInitialState(0);
  const Ref<fst::FSTFlat> network = builder.Finish();
  FstSearchSpace<1> oneFrame;
  FstSearchSpace<2> twoFrames;
  FstHashSearchSpace hash;
  for (IFstSearchSpace* const space :
       std::initializer_list<IFstSearchSpace*>{&oneFrame, &twoFrames, &hash}) {
    // The full search stands between two that have room, so the last one shows that Start lifts
    // the state of having exceeded the limit. Process is still called for the steps after the
    // lattice is full and has to bear that.
    for (const bool isFull : {false, true, false}) {
      FstSearchSettings settings;
      settings.network = SearchFst(network);
      settings.dictionary = &dictionary;
      // A one-unit word can end in every one of the 50 frames, so the lattice grows all the time
      // and 700 bytes do not last. Close then reports failure although a path through the network
      // exists.
      if (isFull) settings.maxLatticeBytes = 700;
      MatrixScores scores(MatrixScores::Matrix(50, {7}));
      space->Start(std::move(settings), 0);
      testing::ForEachStep(scores, space->framesPerStep(), false,
                           [&](std::uint32_t step) { space->Process(step, scores); });
      EXPECT_EQ(space->IsLimitExceeded(), isFull);
      EXPECT_EQ(space->Close(), !isFull);
    }
  }
}

// Any of the words may end in each frame, so a lattice that remembers them all is soon full. The
// best sentence is still the one that would be found with all memory there is. Behind the noise the
// lattice remembers alternatives again: two last words, the second of which fits nearly as well.
TEST(FstSearchSpace, HearsTheSameInLongNoiseWithLittleMemory) {
  constexpr std::uint32_t kNbrFrames = 1500;
  constexpr std::uint32_t kEnd = 101;
  Random random(1);
  HMMDict dictionary(nullptr);
  fst::FSTFlatBuilder builder;
  builder.AddState(0, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
  for (fst::Label word = 1; word <= 100; ++word) {
    std::vector<UnitId> units(static_cast<std::size_t>(random.Between(1, 3)));
    for (UnitId& unit : units) unit = static_cast<UnitId>(random.Between(0, kNbrUnits - 1));
    const std::uint16_t entry = dictionary.AddUnitSequence(units);
    // Through a state of its own, as words of several phones have them.
    builder.AddState(word, 0);
    builder.AddArc(0, {word, entry, fst::FST_LABEL_EPSILON, 0});
    // A word goes through its units twice, on the way out and on the way back, and only the second
    // arc bears its label.
    builder.AddArc(word, {0, entry, word, 0});
  }
  constexpr UnitId kLast = kNbrUnits;
  builder.AddState(kEnd, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
  // Both last words begin with unit 12 and differ in the second, 13 or 14. Their labels are 102
  // and 103.
  for (const UnitId unit : {1, 2}) {
    const UnitId units[] = {kLast, static_cast<UnitId>(kLast + unit)};
    builder.AddArc(0, {kEnd, dictionary.AddUnitSequence(units), kEnd + unit, 0});
  }
  builder.SetInitialState(0);
  const Ref<fst::FSTFlat> network = builder.Finish();
  FstSearchSpace<1> oneFrame;
  FstSearchSpace<2> twoFrames;
  FstHashSearchSpace hash;
  for (const int noise : {0, 20}) {
    MatrixScores::Matrix matrix(kNbrFrames, std::vector<Score>(kNbrUnits));
    for (auto& row : matrix) {
      for (Score& score : row) score = static_cast<Score>(100 + random.Between(0, noise));
      // The three units of the last words are dear as long as the noise lasts, so that neither
      // word pays before its time.
      row.insert(row.end(), 3, Score{4000});
    }
    for (const int unit : {kLast + 0, kLast + 1}) {
      std::vector<Score> row(kNbrUnits + 3, 4000);
      row[static_cast<std::size_t>(unit)] = 100;
      // Unit 14 costs 1 more than unit 13 in each of 20 frames, so the second last word is only 20
      // dearer than the first and should stay in the lattice beside it.
      if (unit != kLast) row[kLast + 2] = 101;
      matrix.insert(matrix.end(), 20, row);
    }
    for (IFstSearchSpace* const space :
         std::initializer_list<IFstSearchSpace*>{&oneFrame, &twoFrames, &hash}) {
      SCOPED_TRACE(::testing::Message()
                   << noise << " " << (space == &hash) << space->framesPerStep());
      const auto hear = [&](std::size_t maxLatticeBytes) {
        FstSearchSettings settings;
        settings.network = SearchFst(network);
        settings.dictionary = &dictionary;
        settings.maxLatticeBytes = maxLatticeBytes;
        space->Start(std::move(settings), 0);
        MatrixScores scores(matrix);
        testing::ForEachStep(scores, space->framesPerStep(), false,
                             [&](std::uint32_t step) { space->Process(step, scores); });
        // Unlike the tiny limit in the test above, this one must not end the search: it has to go
        // on with less remembered.
        EXPECT_TRUE(space->Close());
        const SearchLattice& lattice = space->lattice();
        std::set<fst::Label> lastWords;
        for (const SearchLattice::StateId end : lattice.ends()) {
          // The arcs that lead into a state form a list, from firstArc along next to kNone. Those
          // of the end states bear the last words.
          for (auto arc = lattice.state(end).firstArc; arc != SearchLattice::kNone;
               arc = lattice.arc(arc).next) {
            lastWords.insert(lattice.arc(arc).output);
          }
        }
        // Of noise that is always the same, only one way is left, and takes no room.
        if (noise == 0) {
          EXPECT_EQ(lastWords, (std::set<fst::Label>{kEnd + 1, kEnd + 2}));
        }
        std::vector<std::int64_t> sentence;
        for (const LatticePath& path : FindLatticePaths(space->lattice(), {})) {
          // The cost goes in front of the labels, so that one comparison covers both.
          sentence.push_back(path.cost);
          for (const LatticeElement& element : path.elements) sentence.push_back(element.label);
        }
        return sentence;
      };
      const std::vector<std::int64_t> expected = hear(1 << 30);
      // Two empty or very short results would be equal as well and prove nothing.
      ASSERT_GT(expected.size(), 100u);
      EXPECT_EQ(hear(1 << 21), expected);
    }
  }
}

// A circle of so many states that those left behind are forgotten, and met again.
TEST(FstSearchSpace, GoesRoundALargeNetwork) {
  constexpr std::uint32_t kNbrStates = 10000;
  constexpr std::uint32_t kNbrFrames = 25000;
  HMMDict dictionary(nullptr);
  for (UnitId unit = 0; unit < kNbrUnits; ++unit) {
    dictionary.AddUnitSequence(std::vector<UnitId>{unit});
  }
  fst::FSTFlatBuilder builder;
  for (std::uint32_t i = 0; i < kNbrStates; ++i) {
    builder.AddState(i, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
    // Each state has one free way on, by its own unit and with its own label, so the path can be
    // told from its labels.
    builder.AddArc(i, {(i + 1) % kNbrStates, i % kNbrUnits, 1 + i, 0});
    builder.AddArc(i, {i, i % kNbrUnits, 1, 2000});  // soon nobody is there any more
  }
  builder.SetInitialState(0);
  MatrixScores::Matrix rows;
  for (std::uint32_t frame = 0; frame < kNbrFrames; ++frame) {
    // The cheap unit follows the state reached after so many frames, hence first the remainder by
    // the states. At the seam, state 9999 has unit 3 and state 0 has unit 0, while 10000 % 12
    // alone would give 4. So one state a frame costs nothing, for two and a half rounds.
    rows.emplace_back(kNbrUnits, Score{500})[frame % kNbrStates % kNbrUnits] = 0;
  }
  MatrixScores scores(std::move(rows));
  FstSearchSettings settings;
  settings.network = SearchFst(builder.Finish());
  settings.dictionary = &dictionary;
  FstSearchSpace<1> space;
  space.Start(std::move(settings), 0);
  testing::ForEachStep(scores, 1, false, [&](std::uint32_t step) { space.Process(step, scores); });
  ASSERT_TRUE(space.Close());
  const auto paths = FindLatticePaths(space.lattice(), {});
  ASSERT_EQ(paths.size(), 1u);
  EXPECT_EQ(paths[0].cost, 0);
  ASSERT_EQ(paths[0].elements.size(), kNbrFrames);
  // Frame 24999 is in state 4999 of the third round, whose label is 5000.
  EXPECT_EQ(paths[0].elements.back().label, (kNbrFrames - 1) % kNbrStates + 1);
}

// So the next utterance has to ask for all of it again.
TEST(FstSearchSpace, GivesItsMemoryBack) {
  FstSearchSpace<1> oneFrame;
  FstSearchSpace<2> twoFrames;
  FstHashSearchSpace hash;
  for (IFstSearchSpace* const space :
       std::initializer_list<IFstSearchSpace*>{&oneFrame, &twoFrames, &hash}) {
    SCOPED_TRACE(space == &hash ? 0 : space->framesPerStep());
    Task task;
    MakeTask(1, space->framesPerStep(), true, task);
    const auto search = [&] {
      const std::size_t before = testing::GlobalBytes();
      FstSearchSettings settings;
      settings.network = SearchFst(task.network);
      settings.dictionary = &task.dictionary;
      space->Start(std::move(settings), 0);
      MatrixScores scores(task.scores);
      // Taken after Start and after the scores are made, so the figure returned covers only the
      // steps, Close and Release.
      const std::size_t ofScores = testing::GlobalBytes() - before;
      testing::ForEachStep(scores, space->framesPerStep(), false,
                           [&](std::uint32_t step) { space->Process(step, scores); });
      space->Close();
      space->Release();
      return testing::GlobalBytes() - before - ofScores;
    };
    const std::size_t first = search();
    // Had the space kept any buffers, the second search would ask for less than the first.
    EXPECT_EQ(search(), first);
  }
}

// In sound that fits nothing all paths cost the same. A search keeps as many as it may, and among
// them those that wait: it hears what is said then.
TEST(FstSearchSpace, LimitsPathsThatCostTheSame) {
  constexpr std::uint32_t kMaxActive = 50;
  constexpr std::uint32_t kNbrFrames = 60;
  constexpr fst::Label kNbrWords = 1000;
  constexpr fst::Label kSaid = 700;
  HMMDict dictionary(nullptr);
  dictionary.AddUnitSequence(std::vector<UnitId>{0});
  dictionary.AddUnitSequence(std::vector<UnitId>{1, 2, 3});
  dictionary.AddUnitSequence(std::vector<UnitId>{4, 5, 6});
  // Silence, and then three words.
  fst::FSTFlatBuilder builder;
  builder.AddState(0, fst::FSTFlagStateIsTagged);
  builder.AddArc(0, {0, 0, 0, 0});
  for (fst::StateId state = 0; state < 3; ++state) {
    builder.AddState(state + 1, fst::FSTFlagStateIsTagged |
                                    (state == 2 ? std::uint32_t{fst::FSTFlagStateIsFinal} : 0));
    for (fst::Label word = 1; word <= kNbrWords; ++word) {
      // All words but one share the same units, so nothing but their labels tells them apart, and
      // in noise word 700 costs no less than they do.
      builder.AddArc(state, {state + 1, word == kSaid ? 2u : 1u, word, 0});
    }
  }
  builder.SetInitialState(0);
  const Ref<fst::FSTFlat> network = builder.Finish();
  const MatrixScores::Matrix noise(kNbrFrames, std::vector<Score>(7, 100));
  MatrixScores::Matrix speech = noise;
  for (int i = 0; i < 3; ++i) {
    // Each unit lasts two frames with equal scores, so that searches with one and with two frames
    // a step can both follow. The three words take 18 frames.
    for (const UnitId unit : {4, 4, 5, 5, 6, 6}) speech.emplace_back(7, Score{100})[unit] = 0;
  }
  FstSearchSpace<1> oneFrame;
  FstSearchSpace<2> twoFrames;
  FstHashSearchSpace hash;
  for (IFstSearchSpace* const space :
       std::initializer_list<IFstSearchSpace*>{&oneFrame, &twoFrames, &hash}) {
    SCOPED_TRACE(space == &hash ? 0 : space->framesPerStep());
    for (const MatrixScores::Matrix& matrix : {noise, speech}) {
      FstSearchSettings settings;
      settings.network = SearchFst(network);
      settings.dictionary = &dictionary;
      settings.maxActive = kMaxActive;
      space->Start(std::move(settings), 0);
      MatrixScores scores(matrix);
      std::uint64_t mostVisited = 0;
      testing::ForEachStep(scores, space->framesPerStep(), false, [&](std::uint32_t step) {
        // The space counts slots over all steps, so the difference is what this step alone
        // visited.
        const std::uint64_t before = space->GetNbrSlotsVisited();
        space->Process(step, scores);
        mostVisited = std::max(mostVisited, space->GetNbrSlotsVisited() - before);
      });
      // All words of the three states may be entered at once, and two units of them with two
      // frames.
      EXPECT_LE(mostVisited, 2 * 3 * kNbrWords + 4 * kMaxActive);
      EXPECT_LT(space->lattice().nbrStates(), 20 * kMaxActive);
      // In noise alone any sentence is as good as another, so only the limits are checked. That
      // search is not closed, and the next Start follows it directly.
      if (matrix == noise) continue;
      ASSERT_TRUE(space->Close());
      const auto paths = FindLatticePaths(space->lattice(), {});
      ASSERT_EQ(paths.size(), 1u);
      std::string words;
      for (const LatticeElement& element : paths[0].elements) {
        words += std::to_string(element.label) + " ";
      }
      EXPECT_EQ(words, "700 700 700 ");
    }
  }
}

// The words of a long list that ends in one frame, best first. They may begin with one of two
// pauses, also when a list was searched before.
TEST(FstSearchSpace, LimitsTheWordsThatEndAtOnce) {
  constexpr std::uint32_t kNbrWords = 400;
  HMMDict dictionary(nullptr);
  const std::vector<UnitId> units = {0};
  dictionary.AddUnitSequence(units);
  fst::FSTFlatBuilder builder;
  builder.AddState(0, fst::FSTFlagStateIsTagged);
  builder.AddState(1, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
  for (std::uint32_t i = 0; i < kNbrWords; ++i) {
    // The weights fall from 1600 for word 1 to 4 for word 400, in steps of 4, so the best words
    // are the last arcs of the list.
    builder.AddArc(0, {1, 0, i + 1, static_cast<fst::Weight>(4 * (kNbrWords - i))});
  }
  builder.AddState(2, fst::FSTFlagStateIsTagged);
  for (const fst::Weight weight : {0, 1200}) {
    const fst::Label label = 0x40000001u + (weight != 0);
    builder.AddArc(2, {0, fst::FST_LABEL_EPSILON, label, weight});
  }
  builder.SetInitialState(2);
  const Ref<fst::FSTFlat> network = builder.Finish();
  MatrixScores scores(MatrixScores::Matrix{{10}});
  FstHashSearchSpace space;
  for (const auto& [nbrSentences, nbrExpected] : {std::pair(5u, 100u), {5, 100}, {50, 250}}) {
    FstSearchSettings settings;
    settings.network = SearchFst(network);
    settings.dictionary = &dictionary;
    settings.nbrSentences = nbrSentences;
    space.Start(std::move(settings), 0);
    testing::ForEachStep(scores, 1, false,
                         [&](std::uint32_t step) { space.Process(step, scores); });
    ASSERT_TRUE(space.Close());
    // There are at most 800 paths, 400 words behind two pauses, so a count of 1600 leaves it to
    // the search how many come out.
    const auto paths = FindLatticePaths(space.lattice(), {.count = 4 * kNbrWords});
    EXPECT_GE(paths.size(), 2 * nbrExpected);
    // Words lie 4 apart, so a bin of width 32 holds 8 of them, and each comes with both pauses.
    EXPECT_LE(paths.size(), 2 * (nbrExpected + 8)) << "up to the end of a bin";
    EXPECT_EQ(paths[0].elements.back().label, kNbrWords);
  }
}

TEST(CostBinsTest, FindsFromWhereOnThereAreTooMany) {
  CostBins<5> bins;
  for (std::int32_t cost = 0; cost < 320; cost += 32) {
    for (int i = 0; i < 30; ++i) bins.Add(cost + i);
  }
  EXPECT_EQ(bins.count(), 300u);
  // Three bins hold 90 costs, so the hundredth is the tenth of 30 in the bin from 96 to 128.
  // Inside a bin costs are taken as evenly spread: 96 + 32 * 10 / 30 = 106.
  EXPECT_EQ(bins.Find(100).CostOf(100), 106);
  EXPECT_EQ(bins.Find(100).end(), 128);
  bins.Clear();
  for (const std::int32_t cost : {-500, 5, 1 << 20}) bins.Add(cost);
  // A negative cost counts in the first bin, beside the 5, so the first of two lies at 32 * 1 / 2
  // = 16. The huge cost goes into a bin that ends at 3008, far below it.
  EXPECT_EQ(bins.Find(1).CostOf(1), 16);
  EXPECT_EQ(bins.Find(3).end(), 94 * 32);
}

TEST(CostListTest, FindsTheSameAsBins) {
  Random random(1);
  for (int round = 0; round < 200; ++round) {
    CostBins<5> bins;
    std::vector<std::int32_t> costs;
    const int most = random.Between(1, 5000);
    // At least two costs, or the loop over wanted would compare nothing. They run from below 0 to
    // beyond 3008, so both ends of the bins are met too.
    for (int i = random.Between(2, 300); i > 0; --i) {
      costs.push_back(random.Between(-200, most));
      bins.Add(costs.back());
      // Idle slots are mixed in but not given to the bins, so the list has to pass over them.
      if (random.Chance(30)) costs.push_back(FourSlots::kIdle);
    }
    const auto count = static_cast<std::uint32_t>(bins.count());
    const CostList<5> list(costs, count);
    for (std::uint32_t wanted = 1; wanted < count; ++wanted) {
      const CostPlace<5> expected = bins.Find(wanted);
      const CostPlace<5> found = list.Find(wanted);
      ASSERT_EQ(found.bin, expected.bin);
      ASSERT_EQ(found.before, expected.before);
      ASSERT_EQ(found.inside, expected.inside);
    }
  }
}

TEST(AlignBitsTest, ExpandsPathsOfAnyLength) {
  const std::vector<UnitId> units = {7, 8, 9};
  for (std::uint32_t length = 1; length < 100; ++length) {
    AlignBits bits = AlignBits::OneFrame();
    std::vector<UnitId> expected = {7};
    for (std::uint32_t frame = 1; frame < length; ++frame) {
      // A path of 12 frames moves at frames 5 and 8, which gives 5, 3 and 4 frames in the units.
      // In very short paths a move falls behind the end, so paths that stop in the first or second
      // unit are covered as well.
      const bool moves = frame == length / 3 + 1 || frame == length / 2 + 2;
      // A set bit means that the path stays in its unit, a cleared one that it goes on to the
      // next.
      bits.Append(!moves);
      expected.push_back(static_cast<UnitId>(expected.back() + (moves ? 1 : 0)));
    }
    ASSERT_EQ(bits.ExpandToFrames(units), expected) << length;
  }
}

}  // namespace
}  // namespace tessal

/*
 * Checks the path searches against brute force. Small random lattices are built from a seed, every
 * way from an end back to the start is listed by recursion, and the costs found by the searches
 * must be the same in the same order. Two smaller tests build lattices by hand, to see which arcs
 * into a state remain and how units are shown after a sweep. Full enumeration is affordable only
 * because the random lattices have few steps and few arcs.
 */
#include "tessal/search/fst/lattice_paths.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "tessal/search/fst/lattice_fst.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using Labels = std::vector<fst::Label>;
constexpr std::uint32_t kNone = SearchLattice::kNone;

// The least cost of every sequence of words, from all ways back to the start.
void Enumerate(const SearchLattice& lattice, SearchLattice::StateId state, std::int64_t cost,
               const Labels& behind, std::map<Labels, std::int64_t>& least) {
  if (state == SearchLattice::kStart) {
    const auto known = least.try_emplace(behind, cost).first;
    // Several ways may say the same words; the map keeps the cheapest, since a search returns only
    // that one.
    known->second = std::min(known->second, cost);
    return;
  }
  for (std::uint32_t id = lattice.state(state).firstArc; id != kNone; id = lattice.arc(id).next) {
    const SearchLattice::Arc& arc = lattice.arc(id);
    Labels labels = behind;
    // The walk goes from the end to the start, so each word met goes in front. An arc without a
    // word changes nothing, so ways that differ only in such arcs share one key.
    if (fst::IsWordLabel(arc.output)) labels.insert(labels.begin(), arc.output);
    Enumerate(lattice, arc.from, cost + arc.cost, labels, least);
  }
}

// Words end in one or two states of each step.
SearchLattice MakeLattice(std::uint32_t seed, bool keepsTimes) {
  std::mt19937 random(testing::Seed(seed));
  SearchLattice lattice;
  lattice.SetOptions({.beam = 100000, .keepsTimes = keepsTimes});
  std::vector<SearchLattice::StateId> states = {lattice.AddState(fst::FSTFlagStateIsTagged)};
  const std::uint32_t nbrSteps = 2 + random() % 5;
  std::size_t firstOfStep = 0;
  for (std::uint32_t step = 1; step <= nbrSteps; ++step) {
    lattice.BeginStep(step);
    // Arcs start only at states before this index, so none joins two states of one step and the
    // recursions above come to an end. After the loop it marks the states of the last step, which
    // become the ends.
    firstOfStep = states.size();
    // The bound is drawn anew at each check. The first check passes for any draw, the second for
    // one of two, the third for none: one or two states. In the same way the loop below gives one
    // to four arcs.
    for (std::uint32_t i = 0; i <= random() % 2; ++i) {
      const auto state = lattice.AddState(fst::FSTFlagStateIsTagged);
      for (std::uint32_t k = 0; k <= random() % 4; ++k) {
        const auto from = states[random() % firstOfStep];
        // AddArc takes the cost of the whole way from the start, so the cost of `from` is
        // included. The arc itself adds 0 to 49.
        const std::int64_t cost = lattice.state(from).cost + static_cast<int>(random() % 50);
        lattice.AddArc(state, from, 1, random() % 4, 0, cost);
      }
      states.push_back(state);
    }
  }
  lattice.BeginSweep(true);
  for (std::size_t i = firstOfStep; i < states.size(); ++i) lattice.Keep(states[i]);
  EXPECT_TRUE(lattice.Close());
  lattice.Sweep();
  return lattice;
}

TEST(LatticePathsTest, FindTheBestOfAllSentences) {
  for (std::uint32_t seed = 0; seed < 300; ++seed) {
    SCOPED_TRACE(seed);
    const SearchLattice lattice = MakeLattice(seed, false);

    std::map<Labels, std::int64_t> least;
    for (const auto end : lattice.ends()) Enumerate(lattice, end, 0, {}, least);
    std::vector<std::int64_t> expected;
    for (const auto& [labels, cost] : least) expected.push_back(cost);
    std::ranges::sort(expected);
    // As many as the search is asked for below. A lattice with fewer sentences must give all of
    // them and nothing more.
    if (expected.size() > 6) expected.resize(6);

    std::vector<std::int64_t> found;
    for (const LatticePath& path : FindLatticePaths(lattice, {.count = 6, .keepsWordless = true})) {
      Labels labels;
      for (const LatticeElement& element : path.elements) labels.push_back(element.label);
      ASSERT_EQ(least[labels], path.cost);
      // No way costs less than 0, so a second path with these labels would fail the comparison
      // above.
      least[labels] = -1;  // each only once
      found.push_back(path.cost);
    }
    // Only costs are compared, as sentences of equal cost may come in either order.
    ASSERT_EQ(found, expected);
  }
}

// Two ways to say the same words. Where they cost the same, the last word lasts as long as it can.
// Times may make them different.
TEST(SearchLatticeTest, KeepsOneWayToSayTheSame) {
  constexpr std::uint32_t kFlags = fst::FSTFlagStateIsTagged;
  for (const bool keepsTimes : {false, true}) {
    SearchLattice lattice;
    lattice.SetOptions({.keepsTimes = keepsTimes});
    const auto start = lattice.AddState(kFlags);
    lattice.BeginStep(1);
    const auto early = lattice.AddState(kFlags);
    lattice.AddArc(early, start, 1, 7, 0, 10);
    lattice.BeginStep(2);
    const auto end = lattice.AddState(kFlags);
    lattice.AddArc(end, early, 0, 0, 0, 20);
    // Both ways cost 20 in all: the word either ends in step 1 with a wordless arc behind it, or
    // lasts until step 2.
    lattice.AddArc(end, start, 1, 7, 0, 20);
    Labels labels;
    for (auto id = lattice.state(end).firstArc; id != kNone; id = lattice.arc(id).next) {
      labels.push_back(lattice.arc(id).output);
    }
    EXPECT_EQ(labels, (keepsTimes ? Labels{7, 0} : Labels{7}));
  }
}

// Whichever way the search went, and whatever it gave up before.
TEST(SearchLatticeTest, ShowsTheUnitsOfAWordInTheOrderOfTime) {
  constexpr std::uint32_t kFlags = fst::FSTFlagStateIsTagged;
  for (const bool isBackward : {false, true}) {
    SearchLattice lattice;
    lattice.SetOptions({.beam = 1000});
    const auto start = lattice.AddState(kFlags);
    lattice.BeginStep(2);
    const auto lost = lattice.AddState(kFlags);
    // This state is not kept below, so its arc must be gone after the sweep, while the units of
    // the other word stay intact.
    lattice.SetAlignment(lattice.AddArc(lost, start, 1, 8, 0, 10), {9, 9});
    lattice.BeginStep(3);
    const auto end = lattice.AddState(kFlags);
    lattice.SetAlignment(lattice.AddArc(end, start, 1, 7, 0, 10), {5, 6, 6});
    lattice.BeginSweep(true);
    lattice.Keep(end);
    ASSERT_TRUE(lattice.Close());
    lattice.Sweep();
    const SearchLatticeView view(lattice, isBackward);
    using Units = std::vector<std::uint16_t>;
    std::vector<Units> found;
    // One more than the lattice has: the view's joint state has the id nbrStates(), and in a
    // backward view arcs leave from there.
    for (fst::StateId state = 0; state <= lattice.nbrStates(); ++state) {
      for (const ISearchLattice::Arc& arc : view.FetchArcs(state)) {
        if (fst::IsWordLabel(arc.label)) found.push_back(arc.alignment);
      }
    }
    EXPECT_EQ(found, (std::vector<Units>{isBackward ? Units{6, 6, 5} : Units{5, 6, 6}}));
  }
}

struct SaidWord {
  fst::Label label;
  std::uint32_t begin, end;
};

// All ways back to the start, with their costs.
void ListWays(const SearchLattice& lattice, SearchLattice::StateId state, std::int64_t cost,
              std::vector<SaidWord>& behind,
              std::vector<std::pair<std::int64_t, std::vector<SaidWord>>>& ways) {
  // No return is needed: no arc leads into the start, so the loop below does nothing there.
  if (state == SearchLattice::kStart) ways.emplace_back(cost, behind);
  for (std::uint32_t id = lattice.state(state).firstArc; id != kNone; id = lattice.arc(id).next) {
    const SearchLattice::Arc& arc = lattice.arc(id);
    behind.push_back({arc.output, lattice.state(arc.from).frame, lattice.state(state).frame});
    ListWays(lattice, arc.from, cost + arc.cost, behind, ways);
    behind.pop_back();
  }
}

// Each path is the best one of those with a word that none before has in the middle of its frames.
TEST(LatticeWordsTest, HaveTheBestSentenceAtEachPlace) {
  constexpr std::int64_t kBeam = 60;
  std::size_t nbrPaths = 0;
  for (std::uint32_t seed = 0; seed < 300; ++seed) {
    SCOPED_TRACE(seed);
    const SearchLattice lattice = MakeLattice(seed, true);
    std::vector<std::pair<std::int64_t, std::vector<SaidWord>>> ways;
    std::vector<SaidWord> behind;
    for (const auto end : lattice.ends()) ListWays(lattice, end, 0, behind, ways);

    std::vector<SaidWord> known;
    const auto isNew = [&](const SaidWord& word) {
      // Rounded down, as in the search: a word from 1 to 4 has its middle at 2, so the same label
      // known from 2 to 5 makes it old, but one known from 3 to 4 does not.
      const std::uint32_t middle = (word.begin + word.end) / 2;
      return word.label != 0 && std::ranges::none_of(known, [&](const SaidWord& other) {
               return other.label == word.label && other.begin <= middle && middle <= other.end;
             });
    };
    const auto findLeast = [&] {
      std::int64_t least = INT64_MAX;
      for (const auto& [cost, words] : ways) {
        if (std::ranges::any_of(words, isNew)) least = std::min(least, cost);
      }
      return least;
    };
    const std::int64_t best = findLeast();
    for (const LatticePath& path : FindLatticeWords(lattice, {.count = 100, .beam = kBeam})) {
      // Must come before the words of this path are added to `known`, as the expected cost depends
      // on the paths before it only.
      ASSERT_EQ(path.cost, findLeast());
      for (const LatticeElement& element : path.elements) {
        known.push_back({element.label, element.beginFrame, element.endFrame});
      }
      ++nbrPaths;
    }
    // The list may end only because no new word is left within the beam. Where no way has a word,
    // `best` is INT64_MAX, and the first condition keeps the beam from being added to it.
    ASSERT_TRUE(best == INT64_MAX || findLeast() > best + kBeam);
  }
  // More than two paths per lattice on average, so the test can't pass on lattices that offer
  // hardly any choice.
  EXPECT_GT(nbrPaths, 600u);
}

}  // namespace
}  // namespace tessal

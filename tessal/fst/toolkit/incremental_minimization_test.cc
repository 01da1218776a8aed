/*
 * Checks the FST against simple models of it. Spell turns a text into labels and Texts reads all
 * paths back, so that a std::set of strings can go through the same changes and be compared.
 * Random changes are tried with and without running out of memory, and smaller tests cover fetched
 * states, removal by alternatives and storing. Where the number of states matters,
 * CountDistinctStates tells how few are enough.
 */
#include "tessal/fst/toolkit/incremental_minimization.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <new>
#include <set>
#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// A sequence of arcs whose labels are letters.
std::vector<FSTLabels> Spell(const std::string& text) {
  std::vector<FSTLabels> labels;
  for (const char c : text) {
    // Capitals are words without input.
    const bool isEpsilon = 'A' <= c && c <= 'Z';
    // The weight follows from the letter, 97 % 3 = 1 for a, so that Texts can tell from the output
    // alone what a path must weigh.
    labels.push_back(
        {isEpsilon ? FST_LABEL_EPSILON : static_cast<Label>(c), static_cast<Label>(c), c % 3});
  }
  return labels;
}

// All that the FST accepts.
std::set<std::string> Texts(FST& fst) {
  std::set<std::string> texts;
  for (const FSTPath& path : ListPaths(fst, 100)) {
    std::string text;
    std::int64_t weight = 0;
    for (const Label label : path.output) {
      text += static_cast<char>(label);
      weight += label % 3;
    }
    EXPECT_EQ(path.weight, weight) << text;
    EXPECT_TRUE(texts.insert(text).second) << "twice: " << text;
  }
  return texts;
}

std::string RandomText(TestRandom& random, std::uint32_t maxLength, std::uint32_t nbrLetters) {
  std::string text;
  // Lengths go from 0 to maxLength, so the empty text comes up too. With 6 letters, A is the only
  // one without input.
  for (std::uint32_t length = random() % (maxLength + 1); length > 0; --length) {
    text += "abcdeABCDE"[random() % nbrLetters];
  }
  return text;
}

// The judge is a set of texts, and partition refinement for the number of states.
TEST(FSTIncrementalMinimizationTest, AgreesWithASet) {
  for (std::uint32_t seed = 0; seed < 30; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    TestRandom random(seed);
    // From 1 to 10 letters: with few, the same texts and shared endings come up often.
    const std::uint32_t nbrLetters = 1 + seed % 10;
    auto fst = NewRef<FSTIncrementalMinimization>();
    std::set<std::string> texts;
    for (std::uint32_t step = 0; step < 300; ++step) {
      const std::string text = RandomText(random, 7, nbrLetters);
      // First it grows, then it shrinks.
      if (random.Percent(step < 150 ? 75 : 25)) {
        ASSERT_EQ(fst->AddSequence(Spell(text)), texts.insert(text).second) << text;
      } else {
        // One that is there, if any.
        const auto found = texts.lower_bound(text);
        // This is the next text in order, or behind the last one the random text itself, for which
        // both sides then count 0.
        const std::string removed = found != texts.end() ? *found : text;
        std::vector<std::uint32_t> ends;
        for (std::uint32_t i = 0; i < removed.size(); ++i) ends.push_back(i + 1);
        ASSERT_EQ(fst->RemoveSequences(Spell(removed), ends).nbrSequences, texts.erase(removed))
            << removed;
      }
      if (step % 50 == 49) fst->GarbageCollection();
      if (step % 10 != 9) continue;
      ASSERT_EQ(Texts(*fst), texts);
      const std::size_t fewest = CountDistinctStates(*fst);
      std::size_t nbrStates = 0;
      for (StateId id = 0; id <= fst->GetMaxStateId(); ++id) {
        if (fst->FetchState(id, kQueryAny)) ++nbrStates;
      }
      ASSERT_EQ(nbrStates, fewest);
      if (step % 50 == 49) {
        // GarbageCollection has just closed the gaps, so the last id is one less than the number
        // of states.
        ASSERT_EQ(fst->GetMaxStateId(), fewest - 1);
      }
    }
  }
}

TEST(FSTIncrementalMinimizationTest, StaysAsItWasWhenMemoryRunsOut) {
  TestRandom random(1);
  auto fst = NewRef<FSTIncrementalMinimization>();
  std::set<std::string> texts;
  std::uint32_t nbrFailures = 0;
  for (int step = 0; step < 3000; ++step) {
    const std::string text = RandomText(random, 7, 5);
    const std::vector<FSTLabels> labels = Spell(text);
    std::vector<std::uint32_t> ends;
    for (std::uint32_t i = 0; i < text.size(); ++i) ends.push_back(i + 1);
    // Its arcs must be copied before they are changed.
    const FSTState held = fst->FetchState(random() % 30, kQueryAny);
    // 0 collects garbage, 1 to 3 remove and 4 to 7 add, so adding is a bit more likely than
    // removing.
    const std::uint32_t kind = random() % 8;
    // Between 0 and 15 allocations go through before one fails, so that it can fail at different
    // points of a change.
    testing::FailGlobalAfter(random() % 16);
    bool isDone = true;
    try {
      if (kind == 0) fst->GarbageCollection();
      if (kind > 3) fst->AddSequence(labels);
      if (kind > 0 && kind <= 3) fst->RemoveSequences(labels, ends);
    } catch (const std::bad_alloc&) {
      isDone = false;
    }
    testing::FailGlobalAfter(SIZE_MAX);
    if (!isDone) ++nbrFailures;
    // A failed call must have left the FST alone, so the set stays too. With one alternative at
    // each position at most one sequence is removed, and none can be half done.
    if (isDone && kind > 3) texts.insert(text);
    if (isDone && kind > 0 && kind <= 3) texts.erase(text);
    if (step % 10 == 0) {
      ASSERT_EQ(Texts(*fst), texts) << step;
    }
  }
  fst->GarbageCollection();
  EXPECT_EQ(fst->GetMaxStateId() + 1, CountDistinctStates(*fst));
#ifndef __SANITIZE_ADDRESS__
  EXPECT_GT(nbrFailures, 100u);
#endif
}

TEST(FSTIncrementalMinimizationTest, LeavesFetchedStatesAlone) {
  auto fst = NewRef<FSTIncrementalMinimization>();
  std::vector<FSTState> fetched;
  for (Label label = 1; label <= 300; ++label) {
    const FSTLabels labels[] = {{label, label, 0}};
    fst->AddSequence(labels);
    fetched.push_back(fst->FetchState(fst->GetInitialStateId(), kQueryAny));
  }
  const FSTLabels first[] = {{1, 1, 0}};
  const std::uint32_t ends[] = {1};
  fst->RemoveSequences(first, ends);
  // The state at i was fetched when the labels 1 to i + 1 were there. It must still have just
  // these, even after the first is removed.
  for (std::uint32_t i = 0; i < fetched.size(); ++i) {
    ASSERT_EQ(fetched[i].Arcs().size(), i + 1);
    ASSERT_EQ(fetched[i].Arcs()[i].input, i + 1);
  }
  // Among so many arcs, what is gone is found no more.
  EXPECT_EQ(fst->RemoveSequences(first, ends).nbrSequences, 0u);
  EXPECT_TRUE(fst->AddSequence(first));
}

TEST(FSTIncrementalMinimizationTest, RemovesAlternatives) {
  const char* const kTexts[] = {"ax", "ay", "axz", "bx", "cx", "Tx"};
  struct Case {
    const char* alternatives;
    std::vector<std::uint32_t> ends;
    FSTIncrementalMinimization::Match match;
    std::set<std::string> left;
    std::vector<Label> released;
  };
  using enum FSTIncrementalMinimization::Match;
  // With {2, 4}, "abxz" means a or b, then x or z, which takes ax and bx. "aaxx" finds ax four
  // times but removes it once, and so reports its labels once. Beginning takes axz along with ax.
  // T has no input, so an epsilon is reported for it. No text is just "a", and with {1, 1, 2} the
  // second position has no alternative, so these two remove nothing.
  const Case kCases[] = {
      {"ax", {1, 2}, Whole, {"ay", "axz", "bx", "cx", "Tx"}, {'a', 'x'}},
      {"abxz", {2, 4}, Whole, {"ay", "axz", "cx", "Tx"}, {'a', 'b', 'x', 'x'}},
      {"aaxx", {2, 4}, Whole, {"ay", "axz", "bx", "cx", "Tx"}, {'a', 'x'}},
      {"ax", {1, 2}, Beginning, {"ay", "bx", "cx", "Tx"}, {'a', 'a', 'x', 'x', 'z'}},
      {"Tx", {1, 2}, Whole, {"ax", "ay", "axz", "bx", "cx"}, {'x', FST_LABEL_EPSILON}},
      {"a", {1}, Whole, {"ax", "ay", "axz", "bx", "cx", "Tx"}, {}},
      {"ax", {1, 1, 2}, Whole, {"ax", "ay", "axz", "bx", "cx", "Tx"}, {}},
  };
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.alternatives);
    auto fst = NewRef<FSTIncrementalMinimization>();
    for (const char* text : kTexts) fst->AddSequence(Spell(text));
    auto removed = fst->RemoveSequences(Spell(c.alternatives), c.ends, c.match);
    EXPECT_EQ(removed.nbrSequences, std::size(kTexts) - c.left.size());
    std::ranges::sort(removed.labels);
    EXPECT_EQ(removed.labels, c.released);
    EXPECT_EQ(Texts(*fst), c.left);
  }
}

TEST(FSTIncrementalMinimizationTest, CanBeStoredAndEditedAgain) {
  TestRandom random(1);
  auto fst = NewRef<FSTIncrementalMinimization>();
  // Without sequences there is just the initial state, which must survive too.
  EXPECT_EQ(DifferenceOf(*fst, *FSTCreateFromBuffer(fst->FillBuffer(), {})), "");
  std::set<std::string> texts;
  for (int i = 0; i < 200; ++i) {
    const std::string text = RandomText(random, 9, 6);
    fst->AddSequence(Spell(text));
    texts.insert(text);
  }
  std::vector<std::byte> buffer = fst->FillBuffer();
  for (const std::uint32_t kind : {33, 10}) {
    buffer[4] = static_cast<std::byte>(kind);
    const Ref<FST> read = FSTCreateFromBuffer(buffer, {});
    ASSERT_EQ(DifferenceOf(*fst, *read), "");
    auto* editable = dynamic_cast<FSTIncrementalMinimization*>(read.get());
    ASSERT_NE(editable, nullptr);
    // No random text has an n or w, so this one can't be there yet. Each round reads the buffer
    // anew.
    ASSERT_TRUE(editable->AddSequence(Spell("new")));
    texts.insert("new");
    ASSERT_EQ(Texts(*editable), texts);
    ASSERT_EQ(CountDistinctStates(*editable), editable->GetMaxStateId() + 1);
  }
  EXPECT_GT(ReadDamagedFSTs(buffer, 1, 2000), 0u);
}

}  // namespace
}  // namespace tessal::fst

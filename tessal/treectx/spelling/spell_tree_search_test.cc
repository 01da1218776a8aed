/*
 * Compares the search with a slow but plain reckoning on random names and letters, and checks
 * states, error texts and how it goes on when memory runs out. For each spoken letter the fixture
 * makes a position for the search and a `Said` for DistanceTo(), so both sides work on the same
 * input. The penalties that SayNext() and DistanceTo() use must therefore agree with those the
 * test sets in the search.
 */
#include "tessal/treectx/spelling/spell_tree_search.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <memory_resource>
#include <random>
#include <set>
#include <tuple>

#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// Marks what can't be reached. Each cell is a minimum that starts with it, so sums stay far below
// the 64-bit limit, and a distance of kNever means that there is no way.
constexpr std::uint64_t kNever = 1'000'000'000;

struct Said {
  std::map<char, std::uint32_t> costs;
  std::uint32_t insertion;
};

// The ids are the places in the sorted set, so a test can work out the id that belongs to a text.
Ref<SpellTree> MakeTree(const std::set<std::string>& names) {
  const Ref<SpellTree> tree = NewRef<SpellTree>(32u);
  const std::vector<std::string_view> views(names.begin(), names.end());
  std::vector<CtxUserId> ids;
  for (std::uint32_t i = 0; i < views.size(); ++i) ids.push_back({0, i});
  tree->AddStrings(views, ids);
  return tree;
}

// The plain distance to one name. So many letters of a name must have been said that the first
// columns of its rows can't be used.
std::uint64_t DistanceTo(std::string_view name, const std::vector<Said>& said, std::size_t nbrFree,
                         const std::map<char, std::uint32_t>& deletions) {
  std::vector<std::vector<std::uint64_t>> table(
      name.size() + 1, std::vector<std::uint64_t>(said.size() + 1, kNever));
  for (std::size_t i = 0; i <= name.size(); ++i) {
    // Row i stands for letter i - 1, so this is the rule of MakeBand() one row later. With
    // `nbrFree` 4, a name of 14 letters has 9 further ones and needs 9 - 2 = 7 positions; with
    // fewer, its last row stays at kNever.
    const std::size_t further = i > nbrFree + 1 ? i - nbrFree - 1 : 0;
    for (std::size_t j = further - (further + 1) / 4; j <= said.size(); ++j) {
      std::uint64_t& cost = table[i][j];
      if (i == 0 && j == 0) cost = 0;
      // Three ways lead into a cell: a position that is no letter of the name, a letter that
      // wasn't said, or the two taken together.
      if (j > 0) cost = std::min(cost, table[i][j - 1] + said[j - 1].insertion);
      if (i > 0) cost = std::min(cost, table[i - 1][j] + deletions.at(name[i - 1]));
      if (i > 0 && j > 0) {
        const auto heard = said[j - 1].costs.find(name[i - 1]);
        const std::uint32_t match = heard != said[j - 1].costs.end() ? heard->second : 3000;
        cost = std::min(cost, table[i - 1][j - 1] + match);
      }
    }
  }
  return table[name.size()][said.size()];
}

class SpellTreeSearchTest : public ::testing::Test {
 protected:
  std::uint32_t Below(std::size_t limit) { return static_cast<std::uint32_t>(random_() % limit); }

  std::set<std::string> MakeNames() {
    std::set<std::string> names;
    for (std::uint32_t n = 1 + Below(40); n > 0; --n) {
      std::string name;
      // `i` counts down, so the last four letters are drawn from all four and those before only
      // from "a" and "b". That makes long names share their beginnings, and the tree gets
      // branches.
      for (std::uint32_t i = 1 + Below(14); i > 0; --i) name += letters_[Below(i < 5 ? 4 : 2)];
      names.insert(name);
    }
    return names;
  }

  void Spell() {
    said_.clear();
    positions_.clear();
    lost_ = 0;
    for (std::uint32_t n = Below(14); n > 0; --n) SayNext();
  }
  void SayNext() {
    Said& said = said_.emplace_back();
    std::uint32_t lowest = kNotHeard;
    char best = 0;
    positions_.emplace_back();
    // Must be a reference: the candidate's string_view points at the letter in `letters_`, and a
    // copy would be gone after the round.
    for (const char& letter : letters_) {
      if (Below(2) == 0) continue;
      const std::uint32_t cost = Below(2900);
      said.costs[letter] = cost;
      positions_.back().push_back({cost, {&letter, 1}});
      if (cost < lowest) best = letter;
      lowest = std::min(lowest, cost);
    }
    // The same as in the search: the first test sets 1500 for "a", and 2000 is the default of the
    // parameter.
    said.insertion = best == 'a' ? 1500 : 2000;
    // No letter was drawn, which happens about once in 16 positions. The "x" then tests a letter
    // that the alphabet lacks.
    if (best == 0) {
      positions_.back() = {{100, "x"}};  // no name has it
      said.insertion = 2000;
      lowest = 100;
    }
    lost_ += std::min(lowest, said.insertion);
  }

  static constexpr std::uint32_t kNotHeard = 3000;
  const std::string letters_ = "abcd";
  std::mt19937 random_{testing::Seed(1)};
  std::vector<Said> said_;
  std::vector<SpellTreeSearch::Position> positions_;
  std::int64_t lost_ = 0;  // with any name
};

// With room for everything, names and beginnings cost what they cost one by one, whether letters
// come one by one or at once, and whatever was spelled before.
TEST_F(SpellTreeSearchTest, FindsWhatALookAtEachNameFinds) {
  const std::map<char, std::uint32_t> deletions = {
      {'a', 2000}, {'b', 900}, {'c', 2000}, {'d', 2000}};
  SpellTreeSearch search;
  // The widest search, with 4 free letters in the band, which is why DistanceTo() gets 4 below.
  search.SetParam(kSpellSearchSize, 0);
  // There are two penalties for "a", and SayNext() counts on 1500, so the later one must win.
  search.SetInsertionPenalties("aax", std::vector<std::uint32_t>{7, 1500, 2000});
  search.SetDeletionPenalties("b", std::vector<std::uint32_t>{900});
  std::set<std::string> names;
  for (std::uint32_t round = 0; round < 600 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    // Two of three rounds only reset the search, so anything left from the letters before would
    // show.
    if (round % 3 == 0) {
      if (round != 0) search.ReleaseSpellTree();
      names = MakeNames();
      search.SetSpellTree(MakeTree(names));
    } else {
      search.Reset();
    }
    Spell();
    for (std::span rest(positions_); !rest.empty();) {
      const std::size_t count = std::min<std::size_t>(rest.size(), 1 + Below(5));
      search.AddLetterHypotheses(rest.first(count));
      rest = rest.subspan(count);
      if (Below(2) == 0) (void)search.FetchResults(Below(2) == 0, true, 3);
    }

    std::set<std::pair<std::uint64_t, std::string>> expected, found;
    for (const std::string& name : names) {
      const std::uint64_t cost = DistanceTo(name, said_, 4, deletions);
      if (cost < kNever) expected.emplace(cost, name);
    }
    std::uint32_t last = 0;
    for (const SpellTreeSearchResult& result : search.FetchResults(false, true, 1000)) {
      found.emplace(result.score, *result.text);
      EXPECT_EQ(result.id.low, std::distance(names.begin(), names.find(*result.text)));
      EXPECT_GE(result.score, last);
      last = result.score;
      const auto nbrSaid = static_cast<std::int64_t>(said_.size());
      EXPECT_EQ(result.normalizedScore,
                nbrSaid == 0 ? 0x7FFF : (std::int64_t{result.score} - lost_) / nbrSaid);
    }
    EXPECT_EQ(found, expected);

    // All beginnings, each as long as its names agree.
    using Beginning = std::tuple<std::uint64_t, std::uint32_t, bool>;
    std::map<std::string, Beginning> texts, foundTexts;
    for (const std::string& name : names) {
      for (std::size_t n = 1; n <= name.size(); ++n) {
        const std::string begin = name.substr(0, n);
        const std::uint64_t cost = DistanceTo(begin, said_, 4, deletions);
        if (cost >= kNever) continue;
        // Cut down to what the names with this beginning share. If only "abba" and "abbd" begin
        // with "a", then "a", "ab" and "abb" all give the text "abb" with 2 names, and the
        // cheapest of the three counts.
        std::string text = name;
        std::uint32_t nbrNames = 0;
        for (const std::string& other : names) {
          if (!other.starts_with(begin)) continue;
          text.erase(std::ranges::mismatch(text, other).in1, text.end());
          ++nbrNames;
        }
        const auto [known, isNew] = texts.try_emplace(text, cost, nbrNames, !names.contains(text));
        if (!isNew) std::get<0>(known->second) = std::min(std::get<0>(known->second), cost);
      }
    }
    // Up to 40 names of up to 14 letters have at most 560 beginnings, so a limit of 1000 cuts none
    // off.
    for (const SpellTreeSearchResult& result : search.FetchResults(true, true, 1000)) {
      foundTexts[*result.text] = {result.score, result.nbrNames, result.isCutShort};
      EXPECT_EQ(result.id == CtxUserId(), result.isCutShort);
    }
    EXPECT_EQ(foundTexts, texts);
  }
}

// It doesn't matter which of them is met first.
TEST(SpellHypothesesTest, KeepsTheBestInTheBeam) {
  std::mt19937 random(testing::Seed(2));
  for (int round = 0; round < 500; ++round) {
    const std::size_t capacity = 1 + random() % 8;
    const std::uint32_t beam = 1 + random() % 6;
    SpellHypotheses hypotheses(capacity, beam);
    std::vector<std::uint32_t> expected;
    for (std::uint32_t record = 0; record < 10; ++record) {
      expected.push_back(random() % 10);
      hypotheses.Offer(expected.back(), {record, 1});
    }
    std::ranges::sort(expected);
    // A score at the limit is out: with a best of 2 and a beam of 3, 4 stays and 5 goes.
    const std::uint32_t limit = expected.front() + beam;
    std::erase_if(expected, [&](std::uint32_t score) { return score >= limit; });
    // Of places with equal scores it is left open which one stays, so only the scores are
    // compared.
    if (expected.size() > capacity) expected.resize(capacity);
    std::vector<std::uint32_t> scores;
    std::uint32_t last = 0;
    for (const SpellHypothesis& one : hypotheses.Take()) {
      scores.push_back(one.score);
      EXPECT_GE(one.place.record, last);
      last = one.place.record;
    }
    std::ranges::sort(scores);
    ASSERT_EQ(scores, expected) << round;
  }
}

// Each letter for which memory was lacking is said again.
TEST_F(SpellTreeSearchTest, GoesOnAfterMemoryRanOut) {
  SpellTreeSearch search;
  search.SetParam(kSpellSearchSize, 0);  // finds names however badly they fit
  search.SetSpellTree(MakeTree(MakeNames()));
  while (positions_.size() < 10) SayNext();
  const auto fetch = [&] {
    std::map<std::string, std::pair<std::uint32_t, int>> names;
    for (const SpellTreeSearchResult& result : search.FetchResults(false, true, 100)) {
      names[*result.text] = {result.score, result.normalizedScore};
    }
    return names;
  };
  const std::size_t before = testing::GlobalAllocations();
  search.AddLetterHypotheses(positions_);
  if (testing::GlobalAllocations() == before) GTEST_SKIP() << "Allocations aren't counted here";
  const auto expected = fetch();
  EXPECT_FALSE(expected.empty());
  std::size_t nbrFailures = 0;
  for (std::size_t failsAfter = 0; failsAfter < 10; ++failsAfter) {
    SCOPED_TRACE(failsAfter);
    search.Reset();
    for (const SpellTreeSearch::Position& position : positions_) {
      // Set anew for each position and lifted before the position is said again. That second call
      // must work as if the first had not been made.
      testing::FailGlobalAfter(failsAfter);
      bool hasFailed = false;
      try {
        search.AddLetterHypotheses({&position, 1});
      } catch (const std::bad_alloc&) {
        hasFailed = true;
      }
      testing::FailGlobalAfter(SIZE_MAX);
      nbrFailures += hasFailed;
      if (hasFailed) search.AddLetterHypotheses({&position, 1});
    }
    EXPECT_EQ(fetch(), expected);
  }
  // The round that allows no allocation gives at most one failure for each position, so a greater
  // number shows that later allocations have failed too.
  EXPECT_GT(nbrFailures, positions_.size());
}

TEST_F(SpellTreeSearchTest, GoesOnBehindAPrefix) {
  SpellTreeSearch search;
  EXPECT_THROW(search.Reset(), StateError);
  EXPECT_THROW(search.StartFromPrefix("anna"), StateError);
  EXPECT_THROW(search.ReleaseSpellTree(), StateError);
  const Ref<SpellTree> tree = MakeTree({"anna", "annabel", "bert", "hannah"});
  search.SetSpellTree(tree);
  EXPECT_THROW(search.SetParam(kSpellSearchSize, 0), StateError);
  EXPECT_THROW(search.SetDeletionPenalties("", {}), StateError);
  EXPECT_THROW(search.SetInsertionPenalties("", {}), StateError);
  SpellTreeSearch other;
  // The refusal leaves `other` unbound, so it can still take the tree at the end, once `search`
  // has released it.
  EXPECT_THROW(other.SetSpellTree(tree), StateError);
  EXPECT_THROW(tree->BeginEdit(), StateError);

  // Throws before the state changes, so the next call still counts as the first.
  EXPECT_THROW(search.StartFromPrefix("x"), DataError);
  ASSERT_TRUE(search.StartFromPrefix("anna"));
  EXPECT_THROW(search.StartFromPrefix("anna"), StateError);
  const std::vector<SpellTreeSearch::Position> said = {{{0, "b"}}, {{0, "e"}}, {{0, "l"}}};
  search.AddLetterHypotheses(said);
  const auto results = search.FetchResults(false, true, 1);
  ASSERT_EQ(results.size(), 1u);
  EXPECT_EQ(results[0].text, "annabel");
  EXPECT_EQ(results[0].score, 0u);
  EXPECT_EQ(results[0].normalizedScore, 0);

  search.Reset();
  // The letters are known, and "anna" and "hannah" have them inside, but no name begins with them.
  EXPECT_FALSE(search.StartFromPrefix("nn"));
  EXPECT_THROW(search.FetchResults(true, false, 1), ArgError);
  search.ReleaseSpellTree();
  other.SetSpellTree(tree);
}

TEST_F(SpellTreeSearchTest, TellsWhichLetterIsNone) {
  SpellTreeSearch search;
  const auto refusalOf = [](const auto& call) -> std::string {
    try {
      call();
    } catch (const DataError& error) {
      return error.what();
    }
    return "";
  };
  const std::uint32_t penalties[] = {1, 2};
  // 0xC3 is 195 and begins a character of two bytes, whose second one is lacking here.
  EXPECT_EQ(refusalOf([&] { search.SetDeletionPenalties("a\xC3", penalties); }),
            "letters in penalty map: byte 195 at 1");
  search.SetSpellTree(MakeTree({"anna"}));
  const SpellTreeSearch::Position heard = {{10, "a"}, {20, "n"}, {30, "\xC3"}, {40, "b"}};
  // The 2 is the place of the candidate in its position, counted from 0.
  EXPECT_EQ(refusalOf([&] { search.AddLetterHypotheses({&heard, 1}); }),
            "spell letter: byte 195 at 2");
}

TEST(LetterCostTest, FollowsTheLogarithm) {
  for (std::uint32_t part = 0; part <= 10000; ++part) {
    const double share = part / 10000.0;
    // A tenth of the share costs about 2000 more. Up to part 10 a flat 6000 is expected, which
    // also keeps 0 away from the logarithm.
    const double expected = share > 0.00101 ? -868 * std::log(share) : 6000;
    ASSERT_NEAR(LetterCost(part, 10000), expected, 3) << part;
  }
}

}  // namespace
}  // namespace tessal

/*
 * Builds sentences from lists of boundaries and checks the places found, first in small cases with
 * exact results, then with many places that nearly coincide. The calls use a minimum of 12 frames,
 * which a letter has to exceed.
 */
#include "tessal/search/spelling/letter_places.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace tessal {
namespace {

// The words lie side by side, and silence before them.
LexTreeSentence Sentence(std::int64_t score, const std::vector<std::uint32_t>& boundaries) {
  LexTreeSentence sentence{score, {{0, 0, boundaries.front()}}};
  for (std::size_t i = 1; i != boundaries.size(); ++i) {
    sentence.words.push_back({1, boundaries[i - 1], boundaries[i]});
  }
  return sentence;
}

// Places are compared in order, so one that moved to the next letter is expected behind that
// letter's own. In the case of the short letter, 10 to 22 is exactly 12 frames and drops out,
// while 22 to 35 has 13.
TEST(LetterPlacesTest, AsksTheBestSentences) {
  const struct {
    const char* name;
    std::vector<LexTreeSentence> sentences;
    LetterPlaces places;
  } cases[] = {
      {"nothing", {}, {}},
      {"silence", {Sentence(1000, {50})}, {}},
      {"one that is too short", {Sentence(1000, {10, 22, 35})}, {{{22, 35}}}},
      {"as good, nearly as good, worse",
       {Sentence(1000, {10, 30, 60}), Sentence(1001, {10, 36, 60}), Sentence(1002, {10, 45, 60})},
       {{{10, 30}, {10, 36}}, {{30, 60}, {36, 60}}}},
      {"two letters or one",
       {Sentence(1000, {10, 60}), Sentence(1000, {10, 30, 60})},
       {{{10, 30}}, {{30, 60}, {10, 60}}}},
      {"one that ends a little before the second",
       {Sentence(1000, {10, 57}), Sentence(1000, {10, 30, 60})},
       {{{10, 30}}, {{30, 60}, {10, 57}}}},
      {"one that ends earlier",
       {Sentence(1000, {10, 56}), Sentence(1000, {10, 30, 60})},
       {{{10, 30}, {10, 56}}, {{30, 60}}}},
      {"a place within another",
       {Sentence(1000, {10, 40, 70}), Sentence(1000, {12, 30, 60})},
       {{{10, 40}, {12, 30}}, {{30, 60}, {40, 70}}}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const LetterPlaces places = FindLetterPlaces(c.sentences, 12);
    ASSERT_EQ(places.size(), c.places.size());
    for (std::size_t i = 0; i != places.size(); ++i) EXPECT_EQ(places[i], c.places[i]) << i;
  }
}

// With n letters in the best sentence, a few more places may stay. Those of the best one do.
TEST(LetterPlacesTest, DropsPlacesThatNearlyEqualOthers) {
  // The second number is the most places that may stay: 4 + 3, 8 + 4 and 20 + 6.
  for (const auto& [nbrLetters, most] : {std::pair{4u, 7u}, {8u, 12u}, {20u, 26u}}) {
    std::vector<LexTreeSentence> sentences;
    for (std::uint32_t i = 0; i != 10; ++i) {
      std::vector<std::uint32_t> boundaries;
      // Shifts each boundary by 0 to 6 frames. Sentence 0 isn't shifted, so its letters lie at 20
      // to 60, 60 to 100 and so on.
      for (std::uint32_t n = 0; n <= nbrLetters; ++n) boundaries.push_back(20 + 40 * n + i * n % 7);
      // With equal scores all ten count as good, and the order alone makes the first one the best.
      sentences.push_back(Sentence(1000, boundaries));
    }
    const LetterPlaces places = FindLetterPlaces(sentences, 12);
    ASSERT_EQ(places.size(), nbrLetters);
    std::size_t count = 0;
    for (std::uint32_t n = 0; n != nbrLetters; ++n) {
      count += places[n].size();
      // The place from the unshifted sentence, which has to survive the dropping.
      const LetterPlace best{20 + 40 * n, 60 + 40 * n};
      EXPECT_NE(std::ranges::count(places[n], best), 0) << n;
    }
    EXPECT_LE(count, most);
  }
}

}  // namespace
}  // namespace tessal

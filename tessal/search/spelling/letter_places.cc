/*
 * Turns the word boundaries of the best sentences into a list of places for each letter. The
 * sentences close in score are selected, their places sorted and freed of duplicates, and near
 * duplicates dropped with growing tolerance until few enough remain. A last pass from left to
 * right groups what overlaps. It relies on the order by beginning, which the dropping preserves.
 */
#include "tessal/search/spelling/letter_places.h"

#include <algorithm>
#include <compare>
#include <cstddef>
#include <iterator>

namespace tessal {
namespace {

constexpr std::size_t kMaxSentences = 10;

struct Opinion {
  std::uint32_t begin;
  std::uint32_t end;
  std::size_t sentence;  // the best one that has it

  friend auto operator<=>(const Opinion&, const Opinion&) = default;
};

// Sentences that are nearly as good as the best one.
std::span<const LexTreeSentence> TakeGoodOnes(std::span<const LexTreeSentence> sentences) {
  const std::int64_t best = sentences.front().score;
  // A five-hundredth of the best score, rounded, is the margin, and the limit itself is excluded.
  // For 1000 that is 1250 / 500 = 2, so 1001 is taken and 1002 isn't. Below 250 the margin is 0,
  // and the best sentence stays alone.
  const std::int64_t limit = best + (best + 250) / 500;
  std::size_t count = 1;
  while (count != std::min(sentences.size(), kMaxSentences) && sentences[count].score < limit) {
    ++count;
  }
  return sentences.first(count);
}

std::vector<Opinion> Collect(std::span<const LexTreeSentence> sentences, std::uint32_t minFrames) {
  std::vector<Opinion> opinions;
  for (std::size_t i = 0; i != sentences.size(); ++i) {
    // Skips the silence in front, so each sentence needs at least one word.
    for (const LexTreeSentence::Word& word : std::span(sentences[i].words).subspan(1)) {
      if (word.end - word.begin > minFrames) opinions.push_back({word.begin, word.end, i});
    }
  }
  // Equal places end up next to each other with the best sentence first, and that is the one
  // unique keeps.
  std::ranges::sort(opinions);
  const auto isSamePlace = [](const Opinion& a, const Opinion& b) {
    return a.begin == b.begin && a.end == b.end;
  };
  const auto rest = std::ranges::unique(opinions, isSamePlace);
  opinions.erase(rest.begin(), rest.end());
  return opinions;
}

// 5 letters allow 8 places, 8 allow 12, and 20 allow 26. It is at least 3, so the loop over the
// tolerance ends: a tolerance that is wide enough leaves a single place.
std::size_t GetMaxOpinions(std::size_t nbrLetters) noexcept {
  if (nbrLetters < 6) return nbrLetters + 3;
  return nbrLetters < 12 ? nbrLetters + nbrLetters / 2 : nbrLetters + 6;
}

constexpr std::uint32_t Distance(std::uint32_t a, std::uint32_t b) noexcept {
  return a < b ? b - a : a - b;
}

// Of each two that differ by no more than `tolerance`, that of the better sentence stays.
void DropNearOnes(std::vector<Opinion>& opinions, std::uint32_t tolerance) {
  for (std::size_t i = 0; i < opinions.size(); ++i) {
    for (std::size_t j = i + 1; j < opinions.size();) {
      const Opinion& a = opinions[i];
      const Opinion& b = opinions[j];
      if (Distance(a.begin, b.begin) > tolerance || Distance(a.end, b.end) > tolerance) {
        ++j;
      } else if (a.sentence > b.sentence) {
        opinions.erase(opinions.begin() + static_cast<std::ptrdiff_t>(i));
        // Another opinion has moved up to i, so the comparison starts over with those behind it.
        // If both are of the same sentence, the later one goes.
        j = i + 1;
      } else {
        opinions.erase(opinions.begin() + static_cast<std::ptrdiff_t>(j));
      }
    }
  }
}

// What belongs to the letter that begins now, though it overlaps with the one before.
void MoveLateOnes(std::vector<LetterPlace>& from, std::vector<LetterPlace>& to) {
  // Copied as numbers, because `to` grows below and may move its elements.
  const std::int64_t begin = to.front().begin;
  const std::int64_t end = to.front().end;
  const auto isLate = [&](const LetterPlace& place) {
    // The middle lies behind the new beginning, and the end at most 3 frames before the new end.
    // Against 30 to 60, a place from 10 to 57 moves (67 > 60, 60 - 57 = 3), but one from 10 to 56
    // stays.
    return std::int64_t{place.begin} + place.end > 2 * begin && end - place.end < 4;
  };
  std::ranges::copy_if(from, std::back_inserter(to), isLate);
  std::erase_if(from, isLate);
}

LetterPlaces Cluster(const std::vector<Opinion>& opinions) {
  LetterPlaces letters;
  // While it is 0 no place can begin before it, so the first opinion always opens a letter.
  std::uint32_t firstEnd = 0;  // of the places of the last letter
  for (const Opinion& opinion : opinions) {
    const LetterPlace place{opinion.begin, opinion.end};
    if (place.begin < firstEnd) {
      letters.back().push_back(place);
      firstEnd = std::min(firstEnd, place.end);
      continue;
    }
    letters.push_back({place});
    // Can't empty the letter before: its place that ends first ends no later than the new one
    // begins, so its middle isn't late.
    if (letters.size() > 1) MoveLateOnes(letters[letters.size() - 2], letters.back());
    firstEnd = std::ranges::min(letters.back(), {}, &LetterPlace::end).end;
  }
  return letters;
}

}  // namespace

LetterPlaces FindLetterPlaces(std::span<const LexTreeSentence> sentences, std::uint32_t minFrames) {
  if (sentences.empty()) return {};
  std::vector<Opinion> opinions = Collect(TakeGoodOnes(sentences), minFrames);
  const std::size_t maxOpinions = GetMaxOpinions(sentences.front().words.size() - 1);
  for (std::uint32_t tolerance = 2; opinions.size() > maxOpinions; ++tolerance) {
    DropNearOnes(opinions, tolerance);
  }
  return Cluster(opinions);
}

}  // namespace tessal

/*
 * Checks the confidence functions against slow, direct versions of the same rules. Utterance makes
 * random scores of single frames together with the running totals that the functions take, and its
 * Map repeats the averaging in 64 bits; Segments lays random segments over it. The random tests
 * add up frame by frame what the functions read from totals, and SlowMarkGap repeats the marking
 * step by step. Fixed cases cover the borders of the mapping, empty input and speech outside a
 * word.
 */
#include "tessal/distance/utterance/confidence.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// `limit` must not be 0. The numbers come straight from mt19937, whose sequence the C++ standard
// fixes, and not from a distribution, whose results may differ between libraries.
std::uint32_t Below(std::mt19937& random, std::uint32_t limit) {
  return static_cast<std::uint32_t>(random() % limit);
}

// The pairs sit on both sides of each border: -833 reads the first table entry, while -832 is
// still on the straight line. At the far ends the shift rounds down, so -2257 belongs to step -142
// and gives 10000, but 2287 is still step 142 and gives 1.
TEST(Confidence, MapsScoreDifferences) {
  const std::pair<std::int32_t, std::uint32_t> cases[] = {
      {-10000, 10000}, {-2272, 10000}, {-2257, 10000}, {-2256, 9999}, {-833, 9075}, {-832, 8998},
      {0, 4998},       {847, 927},     {848, 925},     {2287, 1},     {2288, 0}};
  for (const auto& [difference, confidence] : cases) {
    EXPECT_EQ(Confidence_FromScoreDiff(difference), confidence) << difference;
  }
  // The tails are those of a logistic curve.
  for (int step = 53; step <= 142; step++) {
    // step * 16 is the lowest difference of its step, and on the positive side the steps visit all
    // 90 entries of the table.
    const double curve = 10000 / (1 + std::exp(2.283 + 0.0854 * (step - 53)));
    EXPECT_NEAR(Confidence_FromScoreDiff(step * 16), curve, 0.7) << step;
    EXPECT_NEAR(Confidence_FromScoreDiff(-step * 16), 10000 - curve, 1.2) << step;
  }
}

// A random utterance, with everything that a slow loop needs: the scores of single frames instead
// of totals, and plain 64-bit sums.
struct Utterance {
  explicit Utterance(std::mt19937& random, bool backward = false) {
    n = 30 + Below(random, 100);
    flags.resize(n);
    perFrame.resize(n);
    silenceTotals.resize(n + 1);
    garbageTotals.resize(n + 1);
    for (std::uint32_t f = 0; f < n; f++) {
      silence.push_back(Below(random, 300));
      garbage.push_back(Below(random, 300));
      // Random marks, so the tests of the sums don't depend on Confidence_MarkFrames.
      flags[f] = Below(random, 2);
    }
    for (std::uint32_t f = 0; f < n; f++) {
      // Backwards, the totals start with 0 at boundary n and reach the full sum at boundary 0.
      // With n = 30 the first turn goes from 30 to 29 and adds frame 29, the lower of the two.
      const std::uint32_t from = backward ? n - f : f;
      const std::uint32_t to = backward ? from - 1 : from + 1;
      silenceTotals[to] =
          silenceTotals[from] + static_cast<std::uint32_t>(silence[std::min(from, to)]);
      garbageTotals[to] =
          garbageTotals[from] + static_cast<std::uint32_t>(garbage[std::min(from, to)]);
    }
    shift = static_cast<std::uint16_t>(Below(random, 3));
    scale = 500 + Below(random, 1000);
  }

  static std::int64_t Sum(const std::vector<std::int64_t>& scores, std::int64_t p, std::int64_t q) {
    std::int64_t sum = 0;
    for (std::int64_t f = p; f < q; f++) sum += scores[static_cast<std::size_t>(f)];
    return sum;
  }
  std::int64_t SumSilence(std::int64_t p, std::int64_t q) const { return Sum(silence, p, q); }
  std::int64_t SumGarbage(std::int64_t p, std::int64_t q) const { return Sum(garbage, p, q); }

  // Truncates in the same two places as the real code, at `frames` and at 1000, so results have to
  // be equal and not just close. The random scores are small enough for the 32-bit arithmetic
  // there to lose nothing.
  std::uint32_t Map(std::int64_t sum, std::int64_t frames) const {
    if (frames == 0) return 0;
    const std::int64_t average = sum * (std::int64_t{16} << shift) / frames;
    return Confidence_FromScoreDiff(static_cast<std::int32_t>(average * scale / 1000));
  }

  std::uint32_t n;
  std::vector<std::int64_t> silence;
  std::vector<std::int64_t> garbage;
  std::vector<std::uint32_t> silenceTotals;
  std::vector<std::uint32_t> garbageTotals;
  std::vector<std::uint32_t> flags;
  std::vector<std::int32_t> perFrame;
  std::uint16_t shift;
  std::uint32_t scale;
};

// Odd rounds use backward totals. The word may be empty, and its score is 0 to 950 better than
// silence.
TEST(Confidence, OfSegmentAndWordsAsDefined) {
  std::mt19937 random(testing::Seed(31));
  for (int round = 0; round < 4000; round++) {
    const bool backward = round % 2 != 0;
    const Utterance u(random, backward);
    const std::uint32_t first = Below(random, u.n);
    const std::uint32_t end = first + Below(random, u.n - first + 1);
    const std::int64_t own = u.SumSilence(first, end) - 50 * std::int64_t{Below(random, 20)};
    const auto score = static_cast<std::uint32_t>(own);

    if (!backward) {
      // Tried with forward totals alone, since the function has no case for backward ones.
      ASSERT_EQ(Confidence_OfSegment(u.shift, u.scale, u.silenceTotals, score, first, end),
                u.Map(own - u.SumSilence(first, end), end - first));
    }

    // The frames beside the word count too: 20 before it if there are more than 20, and up to 20
    // behind it.
    const std::uint32_t after = u.n - end;
    const std::int64_t contextBegin = first > 20 ? first - 20 : first;
    const std::int64_t contextEnd = end + std::min(after, 20u);
    const ConfidenceWord word{score,
                              first,
                              end,
                              end - first,
                              first,
                              after,
                              static_cast<std::uint32_t>(u.SumGarbage(first, end))};
    ASSERT_EQ(Confidence_OfWord(word, u.shift, u.scale, u.silenceTotals, u.garbageTotals),
              u.Map(u.SumSilence(contextBegin, first) + own + u.SumSilence(end, contextEnd) -
                        u.SumGarbage(contextBegin, contextEnd),
                    contextEnd - contextBegin))
        << "round " << round;

    // The same for all words together, whose score still has the silence round them in it.
    const auto outer = static_cast<std::uint32_t>(u.SumSilence(0, first) + u.SumSilence(end, u.n));
    // The silence round the word is in the score and in outerScore, so it has to cancel; what
    // remains must give the same as Confidence_OfWord.
    const ConfidenceWordInContext words{
        score + outer, u.n, static_cast<std::uint32_t>(u.SumGarbage(0, u.n)), first, after, outer};
    ASSERT_EQ(
        Confidence_OfWordInContext(words, u.shift, u.scale, u.silenceTotals, u.garbageTotals, u.n),
        u.Map(u.SumSilence(contextBegin, first) + own + u.SumSilence(end, contextEnd) -
                  u.SumGarbage(contextBegin, contextEnd),
              contextEnd - contextBegin))
        << "round " << round;
  }
}

// With 30 frames or more there is at least one segment, because the first start is below 10.
// Shorter utterances may get none.
struct Segments {
  // Segments in time order; some neighbours overlap.
  Segments(std::mt19937& random, const Utterance& u) {
    std::uint32_t start = Below(random, 10);
    // Starts stop at n - 13 and lengths at 10, so at least three frames stay free behind the last
    // segment.
    while (start + 12 < u.n) {
      const std::uint32_t end = start + 1 + Below(random, 10);
      starts.push_back(start);
      ends.push_back(end);
      // From 500 worse to 499 better than garbage, so that gains of either sign occur.
      vals.push_back(static_cast<std::uint32_t>(u.SumGarbage(start, end) + 500) -
                     Below(random, 1000));
      // Starts grow by at least 1, and the next segment begins between 2 frames before this end
      // and 9 behind it. After [10, 20) a draw of 0 gives 18, an overlap of 2.
      start = std::max(start + 3, end + Below(random, 12)) - 2;
    }
  }
  // The spans point into these vectors, so the result must not outlive this object.
  operator ConfidenceSegments() const { return {starts, ends, vals}; }
  std::vector<std::uint32_t> starts;
  std::vector<std::uint32_t> ends;
  std::vector<std::uint32_t> vals;
};

// One function is tried on a random range of segments, the other on all of them. Shared frames are
// corrected for in the second alone.
TEST(Confidence, OfSegmentsAndHypothesisAsDefined) {
  std::mt19937 random(testing::Seed(32));
  for (int round = 0; round < 4000; round++) {
    Utterance u(random);
    const Segments s(random, u);
    const std::uint32_t count = static_cast<std::uint32_t>(s.starts.size());
    const ConfidenceFrames marked{u.flags, u.perFrame};

    // Speech between p and q.
    std::int64_t gapSum = 0;
    std::int64_t gapFrames = 0;
    // Overlapping segments give p > q, and then nothing is added.
    const auto addGap = [&](std::uint32_t p, std::uint32_t q) {
      for (std::uint32_t f = p; f < q; f++) {
        if (u.flags[f] == 0) continue;
        gapSum += u.silence[f] - u.garbage[f];
        gapFrames++;
      }
    };

    const std::uint32_t first = Below(random, count);
    const std::uint32_t last = first + Below(random, count - first);
    std::int64_t sum = 0;
    std::int64_t frames = 0;
    for (std::uint32_t i = first; i <= last; i++) {
      sum += static_cast<std::int32_t>(s.vals[i]) - u.SumGarbage(s.starts[i], s.ends[i]);
      frames += s.ends[i] - s.starts[i];
    }
    if (first >= 2) addGap(s.ends[first - 1], s.starts[first]);
    for (std::uint32_t i = first; i < last; i++) addGap(s.ends[i], s.starts[i + 1]);
    if (last + 1 < count) addGap(s.ends[last], s.starts[last + 1]);
    // The gap between the first two segments only counts inside a range.
    ASSERT_EQ(Confidence_OfSegments(u.shift, u.scale, u.silenceTotals, u.garbageTotals, s, marked,
                                    first, last),
              u.Map(sum + gapSum, frames + gapFrames))
        << "round " << round;

    gapSum = gapFrames = sum = frames = 0;
    std::int64_t score = 0;
    for (std::uint32_t i = 0; i < count; i++) {
      const std::int64_t own = static_cast<std::int32_t>(s.vals[i]);
      sum += own - u.SumGarbage(s.starts[i], s.ends[i]);
      score += own - u.SumSilence(s.starts[i], s.ends[i]);
      frames += s.ends[i] - s.starts[i];
      if (i + 1 == count || s.starts[i + 1] >= s.ends[i]) continue;
      std::int64_t gain = 0;
      for (const std::uint32_t j : {i, i + 1}) {
        // Positive if the segment beat garbage. The maximum starts at 0, so a loss is never given
        // back, and the division truncates as in the real code.
        const std::int64_t all =
            u.SumGarbage(s.starts[j], s.ends[j]) - static_cast<std::int32_t>(s.vals[j]);
        gain = std::max(gain, all / (s.ends[j] - s.starts[j]));
      }
      const std::int64_t overlap = s.ends[i] - s.starts[i + 1];
      sum += gain * overlap;
      score += gain * overlap;
      frames -= overlap;
    }
    addGap(0, s.starts[0]);
    for (std::uint32_t i = 0; i + 1 < count; i++) addGap(s.ends[i], s.starts[i + 1]);
    addGap(s.ends[count - 1], u.n - 1);
    std::uint32_t gapFramesOut = 0;
    std::uint32_t scoreOut = 0;
    ASSERT_EQ(Confidence_OfHypothesis(u.shift, u.scale, u.silenceTotals, u.garbageTotals, s, marked,
                                      gapFramesOut, scoreOut),
              u.Map(sum + gapSum, frames + gapFrames))
        << "round " << round;
    ASSERT_EQ(gapFramesOut, gapFrames);
    // The score wraps below 0 when the segments beat silence; read as signed, it is the plain sum.
    ASSERT_EQ(static_cast<std::int32_t>(scoreOut), score);
  }
}

TEST(Confidence, NothingToJudge) {
  // All totals are equal, so the reference scores 0 over any range.
  const std::vector<std::uint32_t> totals(10, 7);
  EXPECT_EQ(Confidence_OfSegment(0, 1000, totals, 500, 3, 3), 0u);
  EXPECT_EQ(Confidence_OfSegment(0, 1000, totals, 0, 3, 5), 4998u);  // as good as the reference
  std::uint32_t gapFrames = 11;
  std::uint32_t score = 12;
  EXPECT_EQ(Confidence_OfHypothesis(0, 1000, totals, totals, {}, {}, gapFrames, score), 0u);
  EXPECT_EQ(gapFrames, 11u);
  EXPECT_EQ(score, 12u);

  // An empty segment inside another one has no average.
  std::vector<std::uint32_t> flags(9);
  std::vector<std::int32_t> perFrame(9);
  const std::vector<std::uint32_t> starts{0, 3}, ends{5, 3}, vals{10, 0};
  // The ends give an overlap of 5 - 3 = 2 frames. The first segment's gain is (0 - 10) / 5 = -2
  // and the empty one counts as 0, so nothing is given back.
  Confidence_OfHypothesis(0, 1000, totals, totals, {starts, ends, vals}, {flags, perFrame},
                          gapFrames, score);
  EXPECT_EQ(gapFrames, 0u);
}

// The steps of the definition over the differences of single frames.
void SlowMarkGap(int start, int end, const std::vector<std::int64_t>& d,
                 const std::vector<std::int64_t>& smooth, std::int64_t threshold, bool left,
                 bool right, std::vector<int>& flags) {
  // floor and trunc round like the shift and the integer division: a threshold of -7 gives -4 here
  // and -5 below.
  const double half = std::floor(static_cast<double>(threshold) / 2);
  const double high = std::trunc(static_cast<double>(4 * threshold) / 5);
  // D looks at one frame and S at an average, both on the scale of 20 frames, so the same bounds
  // serve for both.
  const auto D = [&](int f) { return static_cast<double>(20 * d[static_cast<std::size_t>(f)]); };
  const auto S = [&](int f) { return static_cast<double>(smooth[static_cast<std::size_t>(f)]); };
  const auto F = [&](int f) -> int& { return flags[static_cast<std::size_t>(f)]; };
  if (start == 0) F(start++) = 0;
  if (end <= start) return;
  if (end - start <= 2) {
    for (int g = start; g < end; g++) F(g) |= D(g) > half;
    return;
  }
  // This line and the next two add marks independently of each other; the spreading after them
  // needs all three done.
  for (int f = start; f < end; f++) F(f) |= S(f) > high;
  for (int f = start; left && f < std::min(end, start + 18); f++) F(f) |= S(f) > half;
  if (right) F(end - 1) |= S(end - 1) > half;
  // F(f - 1) may have been set one turn earlier, so a mark travels on as long as S stays above
  // half.
  for (int f = start + 1; f <= end - 1; f++) F(f) |= F(f - 1) && S(f) > half;
  for (int f = end - 2; f >= start + 1; f--) F(f) |= F(f + 1) && S(f) > half;
  // g may stop at start - 1. That is still a frame, because start is at least 1 by now.
  for (int f = start + 1; f <= end - 1; f++) {
    int g = f;
    if (!F(f - 1) && F(f)) {
      while (g >= start && D(g) > half) F(g--) = 1;
      while (g < end && D(g) < half) F(g++) = 0;
    } else if (F(f - 1) && !F(f)) {
      while (g >= start && D(g) < half) F(g--) = 0;
      while (g < end && D(g) > half) F(g++) = 1;
    }
  }
  for (int f = start + 1; f <= end - 1; f++) {
    if (F(f - 1) || !F(f)) continue;
    int stop = f;
    while (stop < end && F(stop)) stop++;
    // A run up to `end` stays. So does one that begins at `start`, since the loop doesn't see its
    // beginning.
    if (stop == end || stop - f >= 20) continue;
    while (f < stop) F(f++) = 0;
  }
}

TEST(Confidence, MarksFramesAsDefined) {
  std::mt19937 random(testing::Seed(33));
  for (int round = 0; round < 4000; round++) {
    Utterance u(random);
    // The totals keep their longer size; Confidence_MarkFrames takes the number of frames from the
    // flags, which get u.n entries below.
    if (round % 4 == 0) u.n = 13 + Below(random, 12);  // also utterances shorter than a window
    // Speech and silence alternate; in every third utterance silence scores far better.
    std::vector<std::int64_t> d(u.n);
    std::int64_t level = 0;
    for (std::uint32_t f = 0; f < u.n; f++) {
      if (Below(random, 12) == 0) level = std::int64_t{Below(random, 400)} - 100;
      d[f] = level + std::int64_t{Below(random, 100)} - (round % 3 == 0 ? 350 : 0);
      // Garbage is flat at 1000, so silence - garbage of frame f is exactly d[f]. d is at least
      // -450, which keeps the silence scores positive.
      u.silenceTotals[f + 1] = u.silenceTotals[f] + static_cast<std::uint32_t>(1000 + d[f]);
      u.garbageTotals[f + 1] = u.garbageTotals[f] + 1000;
    }
    // The vals still come from the constructor's garbage scores, but the marking doesn't read
    // them.
    const Segments s(random, u);
    if (s.starts.empty()) continue;
    // From n - 4 to n, so that the limit falls on both sides of n - 1, where it is capped.
    const std::uint32_t lastFrame = u.n - Below(random, 5);

    const auto sum = [&d](std::uint32_t p, std::uint32_t q) { return Utterance::Sum(d, p, q); };
    std::vector<std::int64_t> smooth(u.n);
    for (std::uint32_t f = 1; f < u.n; f++) {
      // One formula for three cases: no window below 20 frames, shorter windows towards the ends,
      // full ones between. For f = 3 the reach is 3, and the sum of frames 0 to 5 is multiplied by
      // 10 and divided by 3.
      const std::uint32_t reach = u.n < 20 ? 0 : std::min({10u, f, u.n - f});
      smooth[f] = reach == 0 ? 20 * d[f] : 10 * sum(f - reach, f + reach) / reach;
    }
    std::vector<int> flags(u.n);
    std::int64_t inside = 0;
    std::int64_t frames = 0;
    for (std::size_t i = 0; i < s.starts.size(); i++) {
      std::fill(flags.begin() + s.starts[i], flags.begin() + s.ends[i], 1);
      inside += sum(s.starts[i], s.ends[i]);
      frames += s.ends[i] - s.starts[i];
    }
    // Each segment has at least one frame, so `frames` isn't 0. Shared frames count twice in both
    // sums.
    const std::int64_t threshold = 20 * inside / frames;
    const auto mark = [&](std::uint32_t start, std::uint32_t end, bool left, bool right) {
      SlowMarkGap(static_cast<int>(start), static_cast<int>(end), d, smooth, threshold, left, right,
                  flags);
    };
    // Keeps the order of Confidence_MarkFrames, because moving an edge can touch the frame before
    // a gap.
    mark(0, s.starts.front(), false, true);
    mark(s.ends.back(), std::min(lastFrame, u.n - 1), true, false);
    for (std::size_t i = 1; i < s.starts.size(); i++) mark(s.ends[i - 1], s.starts[i], true, true);

    // Old contents that must not survive: the marking writes 0 and 1, so a 9 left over would show
    // a frame it missed.
    u.flags.assign(u.n, 9);
    u.perFrame.assign(u.n, -1);
    Confidence_MarkFrames(u.silenceTotals, u.garbageTotals, lastFrame, s, {u.flags, u.perFrame});
    ASSERT_EQ(std::vector<std::int64_t>(u.perFrame.begin(), u.perFrame.end()), smooth)
        << "round " << round;
    ASSERT_EQ(std::vector<int>(u.flags.begin(), u.flags.end()), flags) << "round " << round;
  }
}

TEST(Confidence, FindsSpeechOutsideTheWords) {
  // Frames 60 to 90 hold the word; 10 to 50 sound like it, and some from 110 on. In silence,
  // silence scores better than garbage.
  constexpr std::uint32_t n = 200;
  // 10 frames never reach half, as their best window holds 10 * 100 - 10 * 80 = 200. 19 frames
  // reach 19 * 100 - 80 = 1820 and are marked, but dropped later for their length. 20 frames stay.
  for (const std::uint32_t late : {10u, 19u, 20u}) {
    std::vector<std::uint32_t> silence(n + 1), garbage(n + 1), flags(n);
    std::vector<std::int32_t> perFrame(n);
    const auto isSpeech = [](std::uint32_t f, std::uint32_t length) {
      return (f >= 10 && f < 50) || (f >= 60 && f < 90) || (f >= 110 && f < 110 + length);
    };
    for (std::uint32_t f = 0; f < n; f++) {
      // Speech differs from garbage by 100 a frame and silence by -80. The word sets the threshold
      // to 20 * 100 = 2000, so the bounds are 1000 and 1600.
      silence[f + 1] = silence[f] + (isSpeech(f, late) ? 200 : 20);
      garbage[f + 1] = garbage[f] + 100;
    }
    const std::uint32_t start = 60, end = 90, score = 0;
    Confidence_MarkFrames(silence, garbage, n, {{&start, 1}, {&end, 1}, {&score, 1}},
                          {flags, perFrame});
    // Less than 20 frames are too short.
    for (std::uint32_t f = 0; f < n; f++) {
      // The edges must be exact. For 20 frames the averages mark 115 to 125, and the single frames
      // widen that to 110 to 129.
      EXPECT_EQ(flags[f] != 0, isSpeech(f, late < 20 ? 0 : late)) << "frame " << f << ", " << late;
    }
  }
}

}  // namespace
}  // namespace tessal

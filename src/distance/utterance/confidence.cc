/*
 * Turns score differences into confidences from 0 to 10000. The functions for a segment, a word or
 * a hypothesis each gather a score sum and a frame count; FromScoreSum makes an average of them,
 * and Confidence_FromScoreDiff maps it through a falling curve. Scores arrive as running totals,
 * so the score of a range is one unsigned subtraction. Confidence_MarkFrames finds speech in the
 * gaps between segments and fills the flags that Confidence_OfSegments and Confidence_OfHypothesis
 * read to decide which gap frames count.
 */
#include "distance/utterance/confidence.h"

#include <algorithm>

#include "platform/wrap.h"

namespace tessal {
namespace {

// The curve's tails fall off exponentially.
constexpr int kTailBegin = 53;
// Entry i serves the steps 53 + i and -53 - i; the lower tail subtracts it from 10000. Step -141
// reads entry 88, and step 142 reads the last one, 89.
constexpr std::uint16_t CONFIDENCE_TAIL_TABLE[90] = {
    925, 856, 792, 731, 676, 624, 576, 531, 490, 451, 416, 383, 353, 325, 299, 275, 253, 233,
    214, 197, 181, 167, 153, 141, 129, 119, 109, 101, 92,  85,  78,  72,  66,  60,  56,  51,
    47,  43,  40,  36,  33,  31,  28,  26,  24,  22,  20,  18,  17,  15,  14,  13,  12,  11,
    10,  9,   9,   8,   7,   7,   6,   6,   5,   5,   4,   4,   4,   3,   3,   3,   3,   2,
    2,   2,   2,   2,   2,   1,   1,   1,   1,   1,   1,   1,   1,   1,   1,   1,   1,   1};

// Frames beside a word that count as its context.
constexpr std::uint32_t kContext = 20;
// Speech in a gap is no shorter than this many frames.
constexpr std::uint32_t kShortestRun = 20;

// Sums are unsigned so that they may wrap, and are read as signed here. With shift 0, a sum of 50
// over 10 frames becomes 800, then 80 per frame; a scale of 1000 leaves it at 80, which the curve
// turns into 4614.
std::int32_t FromScoreSum(std::uint32_t sum, std::uint32_t frames, std::uint16_t shift,
                          std::uint32_t scale) noexcept {
  // Without frames there is nothing to average: the answer is the lowest confidence, and the
  // division below isn't reached.
  if (frames == 0) return 0;
  // 64 bits, because -2^31 / -1 has no 32-bit result.
  const std::int64_t shifted = static_cast<std::int32_t>(ShiftLeft(sum, shift + 4u));
  const auto average = static_cast<std::int32_t>(shifted / static_cast<std::int32_t>(frames));
  return Confidence_FromScoreDiff(WrapMul(average, static_cast<std::int32_t>(scale)) / 1000);
}

// The score of frames [p, q).
std::uint32_t Between(ScoreTotals totals, std::uint32_t p, std::uint32_t q) noexcept {
  return totals[q] - totals[p];
}

// a - b over frames [p, q).
std::uint32_t Difference(ScoreTotals a, ScoreTotals b, std::uint32_t p, std::uint32_t q) noexcept {
  return Between(a, p, q) - Between(b, p, q);
}

struct GapSums {
  std::uint32_t difference = 0;  // a - b
  std::uint32_t frames = 0;

  // Adds the speech in frames [p, q).
  void Add(ScoreTotals a, ScoreTotals b, const ConfidenceFrames& marked, std::uint32_t p,
           std::uint32_t q) noexcept {
    // A reversed range, as between two overlapping segments, adds nothing.
    for (std::uint32_t f = p; f < q; f++) {
      if (marked.flags[f] == 0) continue;
      difference += Difference(a, b, f, f + 1);
      frames++;
    }
  }
};

}  // namespace

// The lower the difference, the higher the confidence. The pieces nearly meet: -832 gives 8998 and
// -833 gives 9075, while 847 gives 927 and 848 gives 925. The shift rounds down, so -833 is step
// -53 and reads entry 0.
std::int32_t Confidence_FromScoreDiff(std::int32_t d) noexcept {
  const std::int32_t step = d >> 4;
  if (d < -832) return step <= -142 ? 10000 : 10000 - CONFIDENCE_TAIL_TABLE[-step - kTailBegin];
  if (d < 848) return ((1040 - d) * 2461) >> 9;
  return step >= 143 ? 0 : CONFIDENCE_TAIL_TABLE[step - kTailBegin];
}

std::int32_t Confidence_OfSegment(std::uint16_t shift, std::uint32_t scale, ScoreTotals totals,
                                  std::uint32_t score, std::uint32_t start,
                                  std::uint32_t end) noexcept {
  if (start == end) return 0;
  return FromScoreSum(score - Between(totals, start, end), end - start, shift, scale);
}

std::int32_t Confidence_OfWord(const ConfidenceWord& word, std::uint16_t shift, std::uint32_t scale,
                               ScoreTotals a, ScoreTotals b) noexcept {
  // Forward totals begin with 0. A first entry other than 0 means totals that run the other way,
  // where the score of a range is its earlier entry minus its later one.
  const bool backward = a[0] != 0;
  std::uint32_t frames = word.frames;
  std::uint32_t sum = word.sumA - word.sumB;
  const auto add = [&](std::uint32_t p, std::uint32_t q) {
    frames += q - p;
    sum += backward ? Difference(a, b, q, p) : Difference(a, b, p, q);
  };
  // Context before the word counts as 20 frames or not at all: 20 available frames add nothing, 21
  // add the nearest 20. After the word a shorter stretch counts too, so 5 frames add 5.
  if (word.before > kContext) add(word.first - kContext, word.first);
  add(word.end, word.end + std::min(word.after, kContext));
  return FromScoreSum(sum, frames, shift, scale);
}

std::int32_t Confidence_OfWordInContext(const ConfidenceWordInContext& word, std::uint16_t shift,
                                        std::uint32_t scale, ScoreTotals a, ScoreTotals b,
                                        std::uint32_t end) noexcept {
  const std::uint32_t before = word.before;
  const std::uint32_t after = word.after;
  std::uint32_t context = 0;
  std::uint32_t sumA = 0;
  std::uint32_t sumB = word.sumB;
  if (a[0] == 0) {
    if (before > kContext) {
      context = kContext;
      sumA = Between(a, before - kContext, before);
      // This works with a word.sumB that holds b's total at end: what remains is b's score from 20
      // frames before the words. The branch for a long stretch after them moves the other limit in
      // the same way.
      sumB -= b[before - kContext];
    } else {
      sumB -= b[before];
    }
    const std::uint32_t wordsEnd = end - after;
    if (after > kContext) {
      context += kContext;
      sumA += Between(a, wordsEnd, wordsEnd + kContext);
      sumB += b[wordsEnd + kContext] - b[end];
    } else {
      context += after;
      sumA += Between(a, wordsEnd, end);
    }
  } else {
    if (before > kContext) {
      context = kContext;
      sumA = a[before - kContext] - a[before];
      sumB += b[before - kContext] - b[0];
    } else {
      sumB += b[before] - b[0];
    }
    const std::uint32_t wordsEnd = end - after;
    if (after > kContext) {
      context += kContext;
      sumA += a[wordsEnd] - a[wordsEnd + kContext];
      sumB -= b[wordsEnd + kContext];
    } else {
      context += after;
      // Takes a[end] to be 0, so that a[wordsEnd] alone is the score of the frames after the
      // words.
      sumA += a[wordsEnd];
    }
  }
  // word.frames includes everything before and after the words, so both are taken out and the
  // counted context is put back. With 100 frames, 30 before and 5 after, 100 + 25 - 5 - 30 leaves
  // 90.
  return FromScoreSum(sumA + word.score - word.outerScore - sumB,
                      word.frames + context - after - before, shift, scale);
}

std::int32_t Confidence_OfSegments(std::uint16_t shift, std::uint32_t scale, ScoreTotals a,
                                   ScoreTotals b, const ConfidenceSegments& segments,
                                   const ConfidenceFrames& frames, std::uint32_t first,
                                   std::uint32_t last) noexcept {
  std::uint32_t sum = 0;
  std::uint32_t inside = 0;
  for (std::uint32_t i = first; i <= last; i++) {
    sum += segments.vals[i] - Between(b, segments.starts[i], segments.ends[i]);
    inside += segments.ends[i] - segments.starts[i];
  }
  GapSums gaps;
  const std::uint32_t lastGap = last + 1 < segments.count() ? last + 1 : last;
  // Here i stands for the gap before segment i, so 0 is no valid value. With first 2, last 3 and
  // at least five segments, i runs from 2 to 4: the gap before them, the one between and the one
  // after.
  for (std::uint32_t i = first <= 1 ? first + 1 : first; i <= lastGap; i++) {
    gaps.Add(a, b, frames, segments.ends[i - 1], segments.starts[i]);
  }
  return FromScoreSum(gaps.difference + sum, inside + gaps.frames, shift, scale);
}

std::int32_t Confidence_OfHypothesis(std::uint16_t shift, std::uint32_t scale, ScoreTotals a,
                                     ScoreTotals b, const ConfidenceSegments& segments,
                                     const ConfidenceFrames& frames, std::uint32_t& gapFrames,
                                     std::uint32_t& score) noexcept {
  const std::size_t count = segments.count();
  // The caller's gapFrames and score stay as they were in this case.
  if (count == 0) return 0;
  const auto& [starts, ends, vals] = segments;

  std::uint32_t sumV = 0;
  std::uint32_t sumA = 0;
  std::uint32_t sumB = 0;
  std::uint32_t inside = 0;
  for (std::size_t i = 0; i < count; i++) {
    sumV += vals[i];
    sumA += Between(a, starts[i], ends[i]);
    sumB += Between(b, starts[i], ends[i]);
    inside += ends[i] - starts[i];
  }

  // Frames in which two segments overlap were counted twice: take the gain of the better one back.
  const auto gainPerFrame = [&](std::size_t i) -> std::int32_t {
    const auto length = static_cast<std::int32_t>(ends[i] - starts[i]);
    if (length == 0) return 0;
    const std::int64_t gain = static_cast<std::int32_t>(Between(b, starts[i], ends[i]) - vals[i]);
    return static_cast<std::int32_t>(gain / length);
  };
  for (std::size_t i = 0; i + 1 < count; i++) {
    // Negative for a gap. Segments [0, 10) and [8, 20) overlap by 2, so inside drops from 22 to
    // 20; with gains per frame of 3 and 5, sumV grows by 5 * 2. Each segment is compared with its
    // direct successor alone.
    const auto overlap = static_cast<std::int32_t>(ends[i] - starts[i + 1]);
    if (overlap <= 0) continue;
    const std::int32_t gain = std::max(gainPerFrame(i), gainPerFrame(i + 1));
    if (gain > 0) sumV += static_cast<std::uint32_t>(WrapMul(gain, overlap));
    inside -= static_cast<std::uint32_t>(overlap);
  }
  score = sumV - sumA;

  GapSums gaps;
  gaps.Add(a, b, frames, 0, starts[0]);
  const auto n = static_cast<std::uint32_t>(frames.flags.size());
  // The range ends before the last flag, and max keeps n - 1 from wrapping when there are no
  // flags.
  gaps.Add(a, b, frames, ends[count - 1], std::max(n, 1u) - 1);
  for (std::size_t i = 0; i + 1 < count; i++) gaps.Add(a, b, frames, ends[i], starts[i + 1]);
  gapFrames = gaps.frames;
  return FromScoreSum(gaps.difference + sumV - sumB, inside + gaps.frames, shift, scale);
}

void Confidence_MarkFrames(ScoreTotals a, ScoreTotals b, std::uint32_t lastFrame,
                           const ConfidenceSegments& segments,
                           const ConfidenceFrames& frames) noexcept {
  const auto n = static_cast<std::uint32_t>(frames.flags.size());
  if (n == 0) return;
  const auto difference = [&](std::uint32_t p, std::uint32_t q) {
    return static_cast<std::int32_t>(Difference(a, b, p, q));
  };

  // Windows of 20 frames; towards the ends they get shorter and count for more.
  const std::span<std::int32_t> perFrame = frames.perFrame;
  // Windows are centred on the start of a frame, and frame 0 has nothing before it.
  perFrame[0] = 0;
  if (n >= 20) {
    for (std::uint32_t k = 1; k < 10; k++) {
      const auto half = static_cast<std::int32_t>(k);
      // The window [0, 2k) is scaled up to 20 frames: for k = 3, six frames that sum to 12 give 12
      // * 10 / 3 = 40. Leaving out a[0] and b[0] is right as long as the two are equal.
      perFrame[k] = WrapMul(static_cast<std::int32_t>(a[2 * k] - b[2 * k]), 10) / half;
      perFrame[n - k] = WrapMul(difference(n - 2 * k, n), 10) / half;
    }
    // At f = n - 10 this reads entry n of the totals, so they need one entry more than there are
    // flags.
    for (std::uint32_t f = 10; f <= n - 10; f++) perFrame[f] = difference(f - 10, f + 10);
  } else {
    for (std::uint32_t f = 1; f < n; f++) perFrame[f] = WrapMul(difference(f, f + 1), 20);
  }

  std::ranges::fill(frames.flags, 0);
  std::int32_t sum = 0;
  std::uint32_t inside = 0;
  for (std::size_t i = 0; i < segments.count(); i++) {
    const std::uint32_t start = segments.starts[i];
    const std::uint32_t end = segments.ends[i];
    for (std::uint32_t f = start; f < end; f++) frames.flags[f] = 1;
    sum = WrapAdd(sum, difference(start, end));
    inside += end - start;
  }
  // The average difference inside the segments, on the same scale of 20 frames as perFrame. With
  // max, segments without frames give a threshold of 0 instead of a division by zero.
  const std::int32_t threshold = WrapMul(sum, 20) / static_cast<std::int32_t>(std::max(inside, 1u));

  const auto mark = [&](std::uint32_t start, std::uint32_t end, bool leftRule, bool rightRule) {
    Confidence_MarkGapFrames(start, end, a, b, threshold, leftRule, rightRule, frames);
  };
  // Needs at least one segment. The outer gaps have a word on one side only, so the rule for the
  // other side is off.
  mark(0, segments.starts.front(), false, true);
  mark(segments.ends.back(), std::min(lastFrame, n - 1), true, false);
  for (std::size_t i = 1; i < segments.count(); i++) {
    mark(segments.ends[i - 1], segments.starts[i], true, true);
  }
}

void Confidence_MarkGapFrames(std::uint32_t start, std::uint32_t end, ScoreTotals a, ScoreTotals b,
                              std::int32_t threshold, bool leftRule, bool rightRule,
                              const ConfidenceFrames& frames) noexcept {
  const std::span<std::uint32_t> flags = frames.flags;
  const std::span<const std::int32_t> perFrame = frames.perFrame;
  // For a threshold of 100, half is 50 and high is 80. Both compare directly with perFrame and
  // with single, which scales one frame up to 20.
  const std::int32_t half = threshold >> 1;
  const std::int32_t high = WrapMul(4, threshold) / 5;
  const auto single = [&](std::uint32_t f) {
    return WrapMul(static_cast<std::int32_t>(Difference(a, b, f, f + 1)), 20);
  };

  // With start at least 1, the unsigned g in the walks below can fall to start - 1 and end its
  // loop; from 0 it would wrap round.
  if (start == 0) {
    flags[0] = 0;
    start = 1;
  }
  if (end <= start) return;
  // One or two frames are judged by their own scores, since their windows would mostly show the
  // neighbours.
  if (end - start <= 2) {
    for (std::uint32_t f = start; f < end; f++) {
      if (single(f) > half) flags[f] = 1;
    }
    return;
  }

  // Clear speech, and what is near a word or near clear speech and looks half like it.
  for (std::uint32_t f = start; f < end; f++) {
    const bool besideWord = leftRule && f - start < 18;
    if (perFrame[f] > high || (besideWord && perFrame[f] > half)) flags[f] = 1;
  }
  // One frame beside the next word is enough, as the pass from the right spreads it further.
  if (rightRule && perFrame[end - 1] > half) flags[end - 1] = 1;
  for (std::uint32_t f = start + 1; f < end; f++) {
    if (flags[f - 1] != 0 && perFrame[f] > half) flags[f] = 1;
  }
  for (std::uint32_t f = end - 2; f > start; f--) {
    if (flags[f + 1] != 0 && perFrame[f] > half) flags[f] = 1;
  }

  // Windows blur the edges of speech: single frames decide how far it really goes. Walking down may
  // end at start - 1, and from there up again.
  for (std::uint32_t f = start + 1; f < end; f++) {
    // Flags change during the scan, so later frames are compared with edges that have already
    // moved. At a rising edge, strong frames to the left join the speech, then weak ones from
    // there on are cleared; a falling edge clears first and then marks.
    const bool speech = flags[f] != 0;
    if (speech == (flags[f - 1] != 0)) continue;
    std::uint32_t g = f;
    if (speech) {
      for (; g >= start && single(g) > half; g--) flags[g] = 1;
      for (; g < end && single(g) < half; g++) flags[g] = 0;
    } else {
      for (; g >= start && single(g) < half; g--) flags[g] = 0;
      for (; g < end && single(g) > half; g++) flags[g] = 1;
    }
  }

  for (std::uint32_t f = start + 1; f < end; f++) {
    if (flags[f - 1] != 0 || flags[f] == 0) continue;
    std::uint32_t runEnd = f;
    while (runEnd < end && flags[runEnd] != 0) runEnd++;
    // A run of 19 frames is cleared, one of 20 stays. Runs that touch either end of the gap are
    // kept at any length, because they adjoin what lies outside it.
    if (runEnd < end && runEnd - f < kShortestRun) {
      std::fill(flags.begin() + f, flags.begin() + runEnd, 0u);
    }
  }
}

}  // namespace tessal

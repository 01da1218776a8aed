/*
 * Turns differences between path scores and reference scores into confidences, and decides which
 * frames outside the recognised segments are speech. The functions for segments, words and whole
 * hypotheses gather a score sum and a frame count; FromScoreSum averages, scales and maps them.
 * Confidence_MarkFrames fills the caller's flags and averages: the segments come first and give
 * the threshold, then GapMarker works through each gap. Confidence_OfSegments and
 * Confidence_OfHypothesis read these flags through GapSums, so they need them filled beforehand.
 * Nothing is kept between calls.
 */
#include "tessal/distance/utterance/confidence.h"

#include <algorithm>

#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

// The curve's tails fall off exponentially.
constexpr int kTailBegin = 53;
// Entry i belongs to step kTailBegin + i, where a step is 16 units of the score difference. The
// negative side takes entries from 10000 and stops at entry 88, since step -142 already gives
// 10000.
constexpr std::uint16_t CONFIDENCE_TAIL_TABLE[90] = {
    925, 856, 792, 731, 676, 624, 576, 531, 490, 451, 416, 383, 353, 325, 299, 275, 253, 233,
    214, 197, 181, 167, 153, 141, 129, 119, 109, 101, 92,  85,  78,  72,  66,  60,  56,  51,
    47,  43,  40,  36,  33,  31,  28,  26,  24,  22,  20,  18,  17,  15,  14,  13,  12,  11,
    10,  9,   9,   8,   7,   7,   6,   6,   5,   5,   4,   4,   4,   3,   3,   3,   3,   2,
    2,   2,   2,   2,   2,   1,   1,   1,   1,   1,   1,   1,   1,   1,   1,   1,   1,   1};

// Frames beside a word that count as its context.
constexpr std::uint32_t kContext = 20;
// The average round a frame is one of this many frames.
constexpr std::uint32_t kWindow = 20;
// Frames in a gap that are near the word before it.
constexpr std::uint32_t kNearWord = 18;
// Speech in a gap is no shorter than this many frames.
constexpr std::uint32_t kShortestRun = 20;

// The extra shift by 4 keeps four fractional bits through the division; the tails of the mapping
// drop them again. With shift 0 and scale 1000, a sum of -1060 over 20 frames becomes -16960, then
// -848 per frame, which is step -53 and a confidence of 10000 - 925 = 9075.
std::uint32_t FromScoreSum(std::uint32_t sum, std::uint32_t frames, std::uint16_t shift,
                           std::uint32_t scale) noexcept {
  if (frames == 0) return 0;
  // 64 bits, because -2^31 / -1 has no 32-bit result.
  const std::int64_t shifted = static_cast<std::int32_t>(ShiftLeft(sum, shift + 4u));
  const auto average = static_cast<std::int32_t>(shifted / static_cast<std::int32_t>(frames));
  // Multiplying first keeps precision, but the product wraps once it leaves 32 bits.
  return Confidence_FromScoreDiff(WrapMul(average, static_cast<std::int32_t>(scale)) / 1000);
}

// The score of frames [p, q).
std::uint32_t Between(ScoreTotals totals, std::uint32_t p, std::uint32_t q) noexcept {
  // Unsigned subtraction stays right when the totals wrapped between p and q.
  return totals[q] - totals[p];
}

// silence - garbage over frames [p, q).
std::uint32_t Difference(ScoreTotals silence, ScoreTotals garbage, std::uint32_t p,
                         std::uint32_t q) noexcept {
  // Lower scores are better, so a positive result means that garbage beat silence, as it does in
  // speech.
  return Between(silence, p, q) - Between(garbage, p, q);
}

struct GapSums {
  std::uint32_t difference = 0;  // silence - garbage
  std::uint32_t frames = 0;

  // Adds the speech in frames [p, q).
  void Add(ScoreTotals silence, ScoreTotals garbage, const ConfidenceFrames& marked,
           std::uint32_t p, std::uint32_t q) noexcept {
    // Where two segments overlap, p lies behind q and nothing is added.
    for (std::uint32_t f = p; f < q; f++) {
      if (marked.flags[f] == 0) continue;
      difference += Difference(silence, garbage, f, f + 1);
      frames++;
    }
  }
};

// Fills ConfidenceFrames::perFrame. Towards the ends the windows get shorter and count for more.
void AverageFrames(ScoreTotals silence, ScoreTotals garbage,
                   std::span<std::int32_t> perFrame) noexcept {
  // Each value is scaled as if its window had 20 frames, so that one threshold fits all. For frame
  // 3 the window is [0, 6), and a sum of 600 gives 600 * 10 / 3 = 2000, 20 times the average of
  // 100.
  constexpr std::uint32_t kReach = kWindow / 2;
  const auto n = static_cast<std::uint32_t>(perFrame.size());
  const auto difference = [&](std::uint32_t p, std::uint32_t q) {
    return static_cast<std::int32_t>(Difference(silence, garbage, p, q));
  };
  // Needs at least one frame. Frame 0 has nothing before it to average, and GapMarker::Mark leaves
  // it out.
  perFrame[0] = 0;
  if (n < kWindow) {
    for (std::uint32_t f = 1; f < n; f++) perFrame[f] = WrapMul(difference(f, f + 1), kWindow);
    return;
  }
  for (std::uint32_t k = 1; k < kReach; k++) {
    const auto reach = static_cast<std::int32_t>(k);
    // Reads the totals at 2 * k directly, which relies on both starting from 0.
    perFrame[k] =
        WrapMul(static_cast<std::int32_t>(silence[2 * k] - garbage[2 * k]), kReach) / reach;
    perFrame[n - k] = WrapMul(difference(n - 2 * k, n), kReach) / reach;
  }
  // Together with the loop above this leaves no hole: for n = 20 that one fills 1 to 9 and 11 to
  // 19, and this one fills 10.
  for (std::uint32_t f = kReach; f <= n - kReach; f++) {
    perFrame[f] = difference(f - kReach, f + kReach);
  }
}

// Marks the frames of the segments, and no others. Returns what speech scores like: the average
// over these frames, on the scale of ConfidenceFrames::perFrame.
std::int32_t MarkSegments(ScoreTotals silence, ScoreTotals garbage,
                          const ConfidenceSegments& segments,
                          std::span<std::uint32_t> flags) noexcept {
  // GapMarker doesn't clear a gap before it marks, so the caller's old values have to go here.
  std::ranges::fill(flags, 0);
  std::uint32_t sum = 0;
  std::uint32_t inside = 0;
  for (std::size_t i = 0; i < segments.count(); i++) {
    const std::uint32_t start = segments.starts[i];
    const std::uint32_t end = segments.ends[i];
    for (std::uint32_t f = start; f < end; f++) flags[f] = 1;
    sum += Difference(silence, garbage, start, end);
    inside += end - start;
  }
  // Frames shared by two segments count twice, in the sum and in the length. If all segments are
  // empty, the threshold is 0.
  return static_cast<std::int32_t>(sum * kWindow) / static_cast<std::int32_t>(std::max(inside, 1u));
}

// Marks the speech in the gaps between and beside the segments.
class GapMarker {
 public:
  // `threshold`: what the segments score like.
  GapMarker(ScoreTotals silence, ScoreTotals garbage, std::int32_t threshold,
            const ConfidenceFrames& frames) noexcept
      : silence_(silence),
        garbage_(garbage),
        half_(threshold >> 1),
        high_(WrapMul(4, threshold) / 5),
        flags_(frames.flags),
        perFrame_(frames.perFrame) {}

  // Marks speech in frames [start, end). `isBehindWord`: a word ends where they begin;
  // `isBeforeWord`: one begins where they end.
  void Mark(std::uint32_t start, std::uint32_t end, bool isBehindWord,
            bool isBeforeWord) const noexcept {
    // Starting at 1 also lets the later steps touch start - 1 without wrapping below 0.
    if (start == 0) flags_[start++] = 0;
    if (end <= start) return;
    if (end - start <= 2) {
      for (std::uint32_t f = start; f < end; f++) {
        if (Single(f) > half_) flags_[f] = 1;
      }
      return;
    }
    // The order matters: averages find the runs and grow them, single frames then correct the
    // edges, and lengths are tested last, on the corrected runs.
    MarkClearSpeech(start, end, isBehindWord, isBeforeWord);
    SpreadSpeech(start, end);
    MoveEdges(start, end);
    DropShortRuns(start, end);
  }

 private:
  // Of one frame, on the scale of perFrame.
  std::int32_t Single(std::uint32_t f) const noexcept {
    return WrapMul(static_cast<std::int32_t>(Difference(silence_, garbage_, f, f + 1)), kWindow);
  }

  // Near a word, half is enough.
  void MarkClearSpeech(std::uint32_t start, std::uint32_t end, bool isBehindWord,
                       bool isBeforeWord) const noexcept {
    for (std::uint32_t f = start; f < end; f++) {
      const bool isNearWord = isBehindWord && f - start < kNearWord;
      if (perFrame_[f] > high_ || (isNearWord && perFrame_[f] > half_)) flags_[f] = 1;
    }
    // Before a word, half is enough for the last frame alone; SpreadSpeech carries the mark down
    // from there.
    if (isBeforeWord && perFrame_[end - 1] > half_) flags_[end - 1] = 1;
  }

  // What looks half like speech is speech when it touches some.
  void SpreadSpeech(std::uint32_t start, std::uint32_t end) const noexcept {
    // Marks travel up in the first pass and down in the second. Take averages of 1200, 1700 and
    // 1100 with bounds 1000 and 1600: the middle frame is marked already, this pass adds the third
    // and the next one adds the first, unless that is `start`, which neither pass writes.
    for (std::uint32_t f = start + 1; f < end; f++) {
      if (flags_[f - 1] != 0 && perFrame_[f] > half_) flags_[f] = 1;
    }
    for (std::uint32_t f = end - 2; f > start; f--) {
      if (flags_[f + 1] != 0 && perFrame_[f] > half_) flags_[f] = 1;
    }
  }

  // Windows blur the edges of speech: single frames decide how far it really goes. Walking down may
  // end at start - 1, and from there up again.
  void MoveEdges(std::uint32_t start, std::uint32_t end) const noexcept {
    // Flags after f may change during a turn, and later turns go by the changed ones.
    for (std::uint32_t f = start + 1; f < end; f++) {
      const bool speech = flags_[f] != 0;
      if (speech == (flags_[f - 1] != 0)) continue;
      std::uint32_t g = f;
      if (speech) {
        // If the run's first frame is above half, the run grows down; if it is below, the second
        // loop cuts frames off until one is not. A frame at exactly half stops both loops.
        for (; g >= start && Single(g) > half_; g--) flags_[g] = 1;
        for (; g < end && Single(g) < half_; g++) flags_[g] = 0;
      } else {
        for (; g >= start && Single(g) < half_; g--) flags_[g] = 0;
        for (; g < end && Single(g) > half_; g++) flags_[g] = 1;
      }
    }
  }

  // A run that reaches the end may go on in the word behind the gap.
  void DropShortRuns(std::uint32_t start, std::uint32_t end) const noexcept {
    // A run is found where a marked frame follows an unmarked one of the same gap, so a run that
    // begins at `start` is kept however short it is.
    for (std::uint32_t f = start + 1; f < end; f++) {
      if (flags_[f - 1] != 0 || flags_[f] == 0) continue;
      std::uint32_t runEnd = f;
      while (runEnd < end && flags_[runEnd] != 0) runEnd++;
      if (runEnd < end && runEnd - f < kShortestRun) {
        std::fill(flags_.begin() + f, flags_.begin() + runEnd, 0u);
      }
    }
  }

  ScoreTotals silence_, garbage_;
  // Both are on the scale of perFrame: a threshold of 2000 gives 1000 and 1600. A negative one
  // turns their order round: -100 gives -50 and -80.
  std::int32_t half_, high_;
  // The caller's array; the const methods write through it.
  std::span<std::uint32_t> flags_;
  std::span<const std::int32_t> perFrame_;
};

}  // namespace

// A straight line in the middle, the table on both sides. No difference gives 1040 * 2461 >> 9 =
// 4998, about half.
std::uint32_t Confidence_FromScoreDiff(std::int32_t d) noexcept {
  const std::int32_t step = d >> 4;
  // The shift rounds down, so -833 is already step -53 and reads entry 0.
  if (d < -832) return step <= -142 ? 10000u : 10000u - CONFIDENCE_TAIL_TABLE[-step - kTailBegin];
  // Here 1040 - d lies between 193 and 1872, so the product is positive and fits 32 bits.
  if (d < 848) return static_cast<std::uint32_t>((1040 - d) * 2461) >> 9;
  return step >= 143 ? 0u : CONFIDENCE_TAIL_TABLE[step - kTailBegin];
}

// Needs totals that run forwards; with backward ones the reference would change its sign.
std::uint32_t Confidence_OfSegment(std::uint16_t shift, std::uint32_t scale, ScoreTotals totals,
                                   std::uint32_t score, std::uint32_t start,
                                   std::uint32_t end) noexcept {
  if (start == end) return 0;
  return FromScoreSum(score - Between(totals, start, end), end - start, shift, scale);
}

// The two sides differ: 20 free frames before the word add nothing and 21 add 20, while behind it
// all free frames count, up to 20.
std::uint32_t Confidence_OfWord(const ConfidenceWord& word, std::uint16_t shift,
                                std::uint32_t scale, ScoreTotals silence,
                                ScoreTotals garbage) noexcept {
  const bool backward = silence[0] != 0;
  std::uint32_t frames = word.frames;
  std::uint32_t sum = word.score - word.garbage;
  const auto add = [&](std::uint32_t p, std::uint32_t q) {
    frames += q - p;
    // Backward totals fall from frame to frame, so the bounds change places to keep the sign.
    sum += backward ? Difference(silence, garbage, q, p) : Difference(silence, garbage, p, q);
  };
  if (word.before > kContext) add(word.first - kContext, word.first);
  add(word.end, word.end + std::min(word.after, kContext));
  return FromScoreSum(sum, frames, shift, scale);
}

// Follows the context rule of Confidence_OfWord, but starts from sums over the whole utterance:
// the outer score is replaced by silence over the context, and garbage is cut down to the frames
// that remain.
std::uint32_t Confidence_OfWordInContext(const ConfidenceWordInContext& word, std::uint16_t shift,
                                         std::uint32_t scale, ScoreTotals silence,
                                         ScoreTotals garbage, std::uint32_t end) noexcept {
  const std::uint32_t before = word.before;
  const std::uint32_t after = word.after;
  std::uint32_t context = 0;
  std::uint32_t sumSilence = 0;
  std::uint32_t sumGarbage = word.garbage;
  if (silence[0] == 0) {
    if (before > kContext) {
      context = kContext;
      sumSilence = Between(silence, before - kContext, before);
      sumGarbage -= garbage[before - kContext];
    } else {
      sumGarbage -= garbage[before];
    }
    const std::uint32_t wordsEnd = end - after;
    if (after > kContext) {
      context += kContext;
      sumSilence += Between(silence, wordsEnd, wordsEnd + kContext);
      // This difference is minus the garbage score of the frames behind the context.
      sumGarbage += garbage[wordsEnd + kContext] - garbage[end];
    } else {
      context += after;
      sumSilence += Between(silence, wordsEnd, end);
    }
  } else {
    if (before > kContext) {
      context = kContext;
      sumSilence = silence[before - kContext] - silence[before];
      // Backward totals are highest at 0 and reach 0 at `end`. So this adds minus the score of the
      // frames before the context, and further down silence[wordsEnd] alone is the score of the
      // whole tail.
      sumGarbage += garbage[before - kContext] - garbage[0];
    } else {
      sumGarbage += garbage[before] - garbage[0];
    }
    const std::uint32_t wordsEnd = end - after;
    if (after > kContext) {
      context += kContext;
      sumSilence += silence[wordsEnd] - silence[wordsEnd + kContext];
      sumGarbage -= garbage[wordsEnd + kContext];
    } else {
      context += after;
      sumSilence += silence[wordsEnd];
    }
  }
  // Of 100 frames with 30 before and 5 behind the words, the context is 20 + 5 and 100 + 25 - 5 -
  // 30 = 90 frames remain.
  return FromScoreSum(sumSilence + word.score - word.outerScore - sumGarbage,
                      word.frames + context - after - before, shift, scale);
}

std::uint32_t Confidence_OfSegments(std::uint16_t shift, std::uint32_t scale, ScoreTotals silence,
                                    ScoreTotals garbage, const ConfidenceSegments& segments,
                                    const ConfidenceFrames& frames, std::uint32_t first,
                                    std::uint32_t last) noexcept {
  std::uint32_t sum = 0;
  std::uint32_t inside = 0;
  for (std::uint32_t i = first; i <= last; i++) {
    // Frames shared by two segments count twice here; Confidence_OfHypothesis corrects for them.
    sum += segments.vals[i] - Between(garbage, segments.starts[i], segments.ends[i]);
    inside += segments.ends[i] - segments.starts[i];
  }
  GapSums gaps;
  const std::uint32_t lastGap = last + 1 < segments.count() ? last + 1 : last;
  // Gap i lies between segments i - 1 and i. Segment 0 has none before it, and i - 1 would wrap;
  // for `first` = 1 the loop starts at 2 and so skips gap 1.
  for (std::uint32_t i = first <= 1 ? first + 1 : first; i <= lastGap; i++) {
    gaps.Add(silence, garbage, frames, segments.ends[i - 1], segments.starts[i]);
  }
  return FromScoreSum(gaps.difference + sum, inside + gaps.frames, shift, scale);
}

std::uint32_t Confidence_OfHypothesis(std::uint16_t shift, std::uint32_t scale, ScoreTotals silence,
                                      ScoreTotals garbage, const ConfidenceSegments& segments,
                                      const ConfidenceFrames& frames, std::uint32_t& gapFrames,
                                      std::uint32_t& score) noexcept {
  const std::size_t count = segments.count();
  if (count == 0) return 0;
  const auto& [starts, ends, vals] = segments;

  std::uint32_t sumScores = 0;
  std::uint32_t sumSilence = 0;
  std::uint32_t sumGarbage = 0;
  std::uint32_t inside = 0;
  for (std::size_t i = 0; i < count; i++) {
    sumScores += vals[i];
    sumSilence += Between(silence, starts[i], ends[i]);
    sumGarbage += Between(garbage, starts[i], ends[i]);
    inside += ends[i] - starts[i];
  }

  // Frames in which two segments overlap were counted twice: take the gain of the better one back.
  const auto gainPerFrame = [&](std::size_t i) -> std::int32_t {
    const auto length = static_cast<std::int32_t>(ends[i] - starts[i]);
    if (length == 0) return 0;
    const std::int64_t gain =
        static_cast<std::int32_t>(Between(garbage, starts[i], ends[i]) - vals[i]);
    return static_cast<std::int32_t>(gain / length);
  };
  for (std::size_t i = 0; i + 1 < count; i++) {
    const auto overlap = static_cast<std::int32_t>(ends[i] - starts[i + 1]);
    if (overlap <= 0) continue;
    const std::int32_t gain = std::max(gainPerFrame(i), gainPerFrame(i + 1));
    // With gains of 100 and 40 per frame and 2 shared frames, 200 is added: lower is better, so
    // this takes a gain away. A loss is not given back.
    if (gain > 0) sumScores += static_cast<std::uint32_t>(WrapMul(gain, overlap));
    inside -= static_cast<std::uint32_t>(overlap);
  }
  // Taken before the gaps, so it covers the segments alone.
  score = sumScores - sumSilence;

  GapSums gaps;
  gaps.Add(silence, garbage, frames, 0, starts[0]);
  const auto n = static_cast<std::uint32_t>(frames.flags.size());
  // Stops before the last frame, as the marking does; max keeps n - 1 from wrapping when there are
  // no frames.
  gaps.Add(silence, garbage, frames, ends[count - 1], std::max(n, 1u) - 1);
  for (std::size_t i = 0; i + 1 < count; i++)
    gaps.Add(silence, garbage, frames, ends[i], starts[i + 1]);
  gapFrames = gaps.frames;
  return FromScoreSum(gaps.difference + sumScores - sumGarbage, inside + gaps.frames, shift, scale);
}

void Confidence_MarkFrames(ScoreTotals silence, ScoreTotals garbage, std::uint32_t lastFrame,
                           const ConfidenceSegments& segments,
                           const ConfidenceFrames& frames) noexcept {
  const auto n = static_cast<std::uint32_t>(frames.flags.size());
  if (n == 0) return;
  AverageFrames(silence, garbage, frames.perFrame);
  // Has to come before the gaps: it clears the flags and supplies their threshold.
  const std::int32_t threshold = MarkSegments(silence, garbage, segments, frames.flags);

  const GapMarker gaps(silence, garbage, threshold, frames);
  gaps.Mark(0, segments.starts.front(), false, true);
  gaps.Mark(segments.ends.back(), std::min(lastFrame, n - 1), true, false);
  for (std::size_t i = 1; i < segments.count(); i++) {
    gaps.Mark(segments.ends[i - 1], segments.starts[i], true, true);
  }
}

}  // namespace tessal

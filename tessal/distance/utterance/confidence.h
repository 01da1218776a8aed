// How sure a recognised word is: from score differences to confidences.
//
// A confidence lies between 0 and 10000. It tells how much better the recognised path scored than a
// reference, on average over the frames of a word, of several words or of a whole hypothesis.
//
// Scores come as running totals: totals[b] is the score of all frames before boundary b, so n
// frames have n + 1 totals, and frames [p, q) scored totals[q] - totals[p]. Searches that run
// backwards add up from the end; their first total is not 0, and that is how they are told apart.
// Outside the words two references compete: silence and garbage. `shift` and `scale` are scoreShift
// and confidenceScale of the model.
//
// All arithmetic wraps at 32 bits. Frames and segments given by callers must exist; nothing
// allocates.
#pragma once

#include <cstdint>
#include <span>

namespace tessal {

using ScoreTotals = std::span<const std::uint32_t>;

// Segment i covers frames [starts[i], ends[i]) and scored vals[i]. Segments are in time order;
// neighbours may overlap.
struct ConfidenceSegments {
  std::span<const std::uint32_t> starts;
  std::span<const std::uint32_t> ends;
  std::span<const std::uint32_t> vals;

  std::size_t count() const noexcept { return starts.size(); }
};

// What Confidence_MarkFrames finds out about each frame.
struct ConfidenceFrames {
  std::span<std::uint32_t> flags;    // not 0: the frame counts as speech
  std::span<std::int32_t> perFrame;  // 20 times the average silence - garbage round it
};

struct ConfidenceWord {
  std::uint32_t score = 0;    // the word's own
  std::uint32_t first = 0;    // its first frame
  std::uint32_t end = 0;      // the frame behind its last one
  std::uint32_t frames = 0;   // its length
  std::uint32_t before = 0;   // frames that are free before it
  std::uint32_t after = 0;    // and behind it
  std::uint32_t garbage = 0;  // what garbage scored in its frames
};

// All words of an utterance as one, with the silence round them.
struct ConfidenceWordInContext {
  std::uint32_t score = 0;       // of the hypothesis, with the silence
  std::uint32_t frames = 0;      // of the utterance
  std::uint32_t garbage = 0;     // what garbage scored in the utterance
  std::uint32_t before = 0;      // frames before the first word
  std::uint32_t after = 0;       // frames behind the last word
  std::uint32_t outerScore = 0;  // the part of `score` that belongs to these
};

// The mapping itself. `d` is the score difference for one frame; better scores are lower.
std::uint32_t Confidence_FromScoreDiff(std::int32_t d) noexcept;

// Of frames [start, end), which scored `score`, against one reference.
std::uint32_t Confidence_OfSegment(std::uint16_t shift, std::uint32_t scale, ScoreTotals totals,
                                   std::uint32_t score, std::uint32_t start,
                                   std::uint32_t end) noexcept;

std::uint32_t Confidence_OfWord(const ConfidenceWord& word, std::uint16_t shift,
                                std::uint32_t scale, ScoreTotals silence,
                                ScoreTotals garbage) noexcept;

// `end`: the last boundary of the utterance.
std::uint32_t Confidence_OfWordInContext(const ConfidenceWordInContext& word, std::uint16_t shift,
                                         std::uint32_t scale, ScoreTotals silence,
                                         ScoreTotals garbage, std::uint32_t end) noexcept;

// Of segments `first` to `last` and the speech in the gaps between and beside them; only the gap
// between the first two segments of all doesn't count as beside.
std::uint32_t Confidence_OfSegments(std::uint16_t shift, std::uint32_t scale, ScoreTotals silence,
                                    ScoreTotals garbage, const ConfidenceSegments& segments,
                                    const ConfidenceFrames& frames, std::uint32_t first,
                                    std::uint32_t last) noexcept;

// Of all segments and the speech round them. Also tells how many frames of speech lie outside the
// segments, and how the segments scored against silence. Without segments both stay as they are.
std::uint32_t Confidence_OfHypothesis(std::uint16_t shift, std::uint32_t scale, ScoreTotals silence,
                                      ScoreTotals garbage, const ConfidenceSegments& segments,
                                      const ConfidenceFrames& frames, std::uint32_t& gapFrames,
                                      std::uint32_t& score) noexcept;

// Decides which frames are speech: those of the segments, and those in the gaps that score like
// them. Fills both arrays of `frames`; behind `lastFrame` no frame outside a segment is speech.
// REQUIRES: at least one segment; silence[0] is 0.
void Confidence_MarkFrames(ScoreTotals silence, ScoreTotals garbage, std::uint32_t lastFrame,
                           const ConfidenceSegments& segments,
                           const ConfidenceFrames& frames) noexcept;

}  // namespace tessal

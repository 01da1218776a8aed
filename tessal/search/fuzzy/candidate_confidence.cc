/*
 * Rates how far the candidates of a search for rows can be believed, by holding their words
 * against the totals for silence and garbage of the last entry heard. The constructor sizes the
 * shared buffers, lets the first candidate mark the frames and keeps its score. Assess then turns
 * a candidate into segments with CollectWords, and Compare rates them on those same marks, so
 * results of different candidates can be set against each other.
 */
#include "tessal/search/fuzzy/candidate_confidence.h"

#include <algorithm>
#include <limits>

#include "tessal/distance/utterance/confidence.h"
#include "tessal/tablectx/search/heard_words.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

// Returns boundary + 1 totals, because they stand at the borders of frames: 3 frames have the
// borders 0 to 3.
std::vector<std::uint32_t> TotalsUpTo(const FrameTotals& totals, std::uint32_t boundary) {
  std::vector<std::uint32_t> padded(boundary + 1);
  for (std::uint32_t i = 0; i <= boundary; ++i) padded[i] = totals.At(i);
  return padded;
}

}  // namespace

CandidateConfidence::CandidateConfidence(const FuzzySearch& search, std::uint32_t lastFrame,
                                         std::uint32_t scale)
    : search_(search), scale_(scale) {
  const HeardWords& words = search.GetWords();
  if (search.GetCandidates().empty()) return;
  // Results may claim more frames than they have scores for.
  const std::uint32_t nbrFrames = std::max(
      words.latestEnd, std::min(words.largestEndFrame, std::max(words.frameCount, 1u) - 1));
  // With latestEnd 50, largestEndFrame 60 and frameCount 56 this is max(50, min(60, 55)) = 55.
  // Raising frameCount to at least 1 first keeps 0 - 1 from wrapping.
  flags_.resize(nbrFrames);
  perFrame_.resize(nbrFrames);
  const FrameTotals& silence = words.lastEntry->silence;
  const FrameTotals& garbage = words.lastEntry->garbage;
  silence_ = TotalsUpTo(silence, nbrFrames);
  garbage_ = TotalsUpTo(garbage, nbrFrames);
  hasTotals_ = !silence.All().empty() && !garbage.All().empty();

  const Words best = CollectWords(search.GetCandidates().front());
  if (best.starts.empty()) return;
  // Has to come before the first Compare, which reads these marks.
  Confidence_MarkFrames(silence_, garbage_, lastFrame, {best.starts, best.ends, best.scores},
                        {flags_, perFrame_});
  bestScore_ = Compare(best).score;
}

CandidateConfidence::Words CandidateConfidence::CollectWords(
    const FuzzySearchCandidate& candidate) {
  Words words;
  std::vector<bool> isOfRow;
  for (const FuzzySearchItem& item : candidate.items) {
    if (item.word == nullptr || item.kind == FUZZYWORD_RULE) continue;
    const FuzzySearchWord& word = *item.word;
    // Turns a start counted from 1 into one counted from 0; 0 and 1 both give 0. A start behind
    // the end is pulled back to it: 10 with end 8 gives 8, an empty segment.
    words.starts.push_back(std::min(std::max(word.startFrame, 1u) - 1, word.endFrame));
    words.ends.push_back(word.endFrame);
    words.scores.push_back(static_cast<std::uint32_t>(word.wordScore));
    isOfRow.push_back(item.kind == FUZZYWORD_ROW);
  }

  // Where the first of the later words begins that is in no row.
  std::vector<std::uint32_t> limits(isOfRow.size(), std::numeric_limits<std::uint32_t>::max());
  // Runs backwards, so that one pass carries the smallest start along. The last word keeps the
  // maximum, which is no limit.
  for (std::size_t i = isOfRow.size(); i-- > 1;) {
    limits[i - 1] = isOfRow[i] ? limits[i] : std::min(limits[i], words.starts[i]);
  }
  std::uint32_t latestEnd = 0;
  for (std::size_t i = 0; i != isOfRow.size(); ++i) {
    // Frames are counted once: rows over 0 to 10 and 6 to 15 give 10 + 5. If a word outside rows
    // starts at 8, a row before it that ends at 10 counts up to 8.
    const std::uint32_t begin = std::max(latestEnd, words.starts[i]);
    const std::uint32_t end = std::min(words.ends[i], limits[i]);
    if (isOfRow[i] && begin < end) words.nbrRowFrames += end - begin;
    latestEnd = std::max(latestEnd, words.ends[i]);
  }
  return words;
}

CandidateConfidence::Comparison CandidateConfidence::Compare(const Words& words) {
  Comparison found;
  // The scores of searches for rows have no shift, whatever the model's is.
  const std::uint32_t conf = Confidence_OfHypothesis(
      0, scale_, silence_, garbage_, {words.starts, words.ends, words.scores}, {flags_, perFrame_},
      found.gapFrames, found.score);
  if (hasTotals_) found.conf = conf;
  return found;
}

CandidateConfidence::Assessment CandidateConfidence::Assess(std::size_t index) {
  const FuzzySearchCandidate& candidate = search_.GetCandidates()[index];
  const FuzzySearchCandidate& best = search_.GetCandidates().front();
  const Words words = CollectWords(candidate);
  const Comparison found = Compare(words);
  const HeardWords& heard = search_.GetWords();

  const std::int64_t blockScore = search_.GetBestBlockScore();
  // An excluded block has no usable score and adds nothing.
  const std::int64_t offset =
      best.penalty + (blockScore == IFuzzySearchCtx::kExcluded ? 0 : blockScore);
  // Signed and wide, as the difference of two unsigned scores may be negative.
  const std::int64_t behindBest = std::int64_t{best.score} - candidate.score;
  const std::uint64_t rowFrames = words.nbrRowFrames;
  // For coverage, 300 row frames without gaps give 6000000 / (120 + 600) = 8333, and 60 gap frames
  // lower that to 6666. The 40 added frames keep the divisor above zero and hold back short rows.
  return {.conf = found.conf,
          .score = heard.lastEntry->silence.At(heard.frameCount - 1) + found.score,
          .lmScore = static_cast<std::uint32_t>(behindBest + offset) - found.score + bestScore_,
          .speechCoverage = static_cast<std::uint32_t>(
              rowFrames * 20000 / ((found.gapFrames + 40u) * 3u + rowFrames * 2))};
}

}  // namespace tessal

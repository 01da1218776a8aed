/*
 * Finds the best sequence of letters and pauses for the sound, where any unit may follow any
 * other, and lower scores are better. Each unit is a chain of states. Every step stores the scores
 * of all states for its frame, moves the paths on by one frame and notes which unit ended best
 * there. FindLetters follows these notes back from the last frame, and ScoreSegment uses the
 * stored scores to rate a single unit on any stretch already heard.
 */
#include "tessal/search/spelling/segment_score_dp.h"

#include <algorithm>
#include <memory_resource>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/result_type.h"
#include "tessal/platform/error.h"
#include "tessal/search/cb_matcher_ctx.h"
#include "tessal/search/frame_scores.h"

namespace tessal {

SegmentScoreDP::SegmentScoreDP(const DecoderSetup& setup) : DecoderBase(setup) {
  ICbMatcherCtx* const letters = setup.context->QueryInterface<ICbMatcherCtx>();
  if (letters == nullptr) throw ArgError("hCtx : The context doesn't tell what letters there are");
  if (!model().BorrowPhonemeSet().hasSymbols) {
    throw DataError("The model doesn't name its phones, which are the letters of results");
  }
  const IConfig& config = setup.context->Config();
  const auto type = static_cast<ResultType>(config.GetParam(ZR_CTX_PRIVPARAM_RESULTTYPE));
  if (type != ResultType::NBest && type != ResultType::SpelledLetters) {
    throw NotSupportedError("result type not valid");
  }
  givesLetters_ = type == ResultType::SpelledLetters;
  entryPenalty_ = config.HasParam(kLetterPenalty) ? config.GetParam(kLetterPenalty) : 50;

  AddUnit(0);
  for (const PhoneId phone : letters->BorrowUnitList()) AddUnit(phone);
  // Needs all units to be added: there is one path per state, at the same index.
  paths_.resize(states_.size());
}

void SegmentScoreDP::AddUnit(PhoneId phone) {
  const PhoneticTree& tree = model().BorrowPhoneticTree();
  std::pmr::vector<UnitId> states;
  // The first special symbol stands round the phones.
  tree.MapPhonesToUnitsInContext({&phone, 1}, tree.nbrPhones, tree.nbrPhones,
                                 kStartsWord | kEndsWord, states, nullptr);
  // The unit owns the states from begin up to, but not including, the end. If the tree gives none,
  // the range is empty, and later steps pass over the unit.
  const std::size_t begin = states_.size();
  states_.insert(states_.end(), states.begin(), states.end());
  units_.push_back({std::string(model().BorrowPhonemeSet().NameOf(phone)), begin, states_.size()});
}

void SegmentScoreDP::OnStart() {
  rows_.clear();
  bestUnits_.clear();
  std::ranges::fill(paths_, Path());
  bestScore_ = 0;
  finalScore_ = kUnreached;
  nbrPauseFrames_ = 0;
}

std::uint32_t SegmentScoreDP::Step(std::uint32_t frame) {
  FrameScores scores;
  scores.Fetch(*scores_);
  // The scores of frame f start at f * states_.size(), which ScoreSegment relies on.
  for (const UnitId state : states_) rows_.push_back(static_cast<std::int16_t>(scores.Of(state)));
  // Still needs the final score of the frame before, which FindBestUnit then replaces.
  PassOn(frame);
  FindBestUnit();
  return 0;
}

// Each state takes what is best before the frame: its own path or that of the state before it, a
// unit's first state that of the unit that ended best.
void SegmentScoreDP::PassOn(std::uint32_t frame) {
  const std::span row = std::span(rows_).last(states_.size());
  Path entering{frame == 0 ? 0 : finalScore_, frame};
  // The first unit costs no penalty. An unreached score must stay exactly kUnreached, or it would
  // pass for a real one.
  if (frame != 0 && finalScore_ != kUnreached) entering.score += entryPenalty_;
  std::int64_t best = kUnreached;
  for (const Unit& unit : units_) {
    // From the last state to the first: each needs the one before it as it was.
    for (std::size_t at = unit.end; at-- > unit.begin;) {
      const bool isFirst = at == unit.begin;
      const Path& before = isFirst ? entering : paths_[at - 1];
      Path& path = paths_[at];
      // On a tie a path moves on to the next state, but a unit isn't entered anew.
      if (before.score < path.score || (before.score == path.score && !isFirst)) path = before;
      if (path.score == kUnreached) continue;
      // Taking off the best score of the frame before keeps the numbers small and changes no
      // comparison, as all paths lose the same. A path of 120 with a best of 100 and a new score
      // of 30 becomes 50.
      path.score += row[at] - bestScore_;
      best = std::min(best, path.score);
    }
  }
  bestScore_ = best == kUnreached ? 0 : best;
}

void SegmentScoreDP::FindBestUnit() {
  Frame best{kNoUnit, 0};
  finalScore_ = kUnreached;
  for (std::uint32_t i = 0; i < units_.size(); ++i) {
    if (units_[i].NbrStates() == 0) continue;
    const Path& path = paths_[units_[i].end - 1];
    // Unreached units never win, and on a tie the earlier unit does.
    if (path.score >= finalScore_) continue;
    finalScore_ = path.score;
    best = {i, path.entry};
  }
  bestUnits_.push_back(best);
  nbrPauseFrames_ = best.bestUnit == kPause ? nbrPauseFrames_ + 1 : 0;
}

std::vector<SegmentScoreDP::Segment> SegmentScoreDP::FindLetters() const {
  std::vector<Segment> letters;
  if (finalScore_ == kUnreached) return letters;
  // A unit that ends at 60 and was entered at 30 covers frames 30 to 59, and the one before it is
  // noted at frame 29. An entry always lies before its end, so this comes to 0.
  for (std::uint32_t end = nbrFramesDone(); end > 0;) {
    const Frame& last = bestUnits_[end - 1];
    if (last.bestUnit != kPause) letters.push_back({last.bestUnit, last.entry, end});
    end = last.entry;
  }
  std::ranges::reverse(letters);
  return letters;
}

std::int64_t SegmentScoreDP::ScoreSegment(std::uint32_t begin, std::uint32_t end,
                                          const Unit& unit) const {
  const std::size_t nbrStates = unit.NbrStates();
  // A path moves by at most one state per frame, so three states can't fit into two frames.
  if (nbrStates == 0 || nbrStates > end - begin) return kUnreached;
  std::vector<std::int64_t> costs(nbrStates, kUnreached);
  for (std::uint32_t frame = begin; frame < end; ++frame) {
    const std::int16_t* const row = &rows_[frame * states_.size() + unit.begin];
    for (std::size_t k = nbrStates; k-- > 0;) {
      // Counting down leaves costs[k - 1] as it was in the frame before. Only the first state can
      // start, and only in the first frame, so the path spans the whole segment.
      if (k > 0) costs[k] = std::min(costs[k], costs[k - 1]);
      if (k == 0 && frame == begin) costs[k] = 0;
      if (costs[k] != kUnreached) costs[k] += row[k];
    }
  }
  return costs.back();
}

}  // namespace tessal

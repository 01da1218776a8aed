#include "tessal/search/unit_totals.h"

#include "tessal/platform/error.h"

namespace tessal {
namespace {

// Frames ahead have no scores of groups of states yet: the current frame's must do.
std::int16_t ScoreIn(ScoreSource& scores, std::uint32_t frame, std::uint32_t unit) {
  const FrameScoreBlock& block = scores.FetchFrameScores();
  const Score score = scores.GetStateScore(frame, unit);
  if (score != SCORE_NOT_COMPUTED) return static_cast<std::int16_t>(score);
  return static_cast<std::int16_t>(block.currentRow[StateIndex(unit)]);
}

}  // namespace

UnitTotals::UnitTotals(const AcModHeader& header)
    : units_{header.referenceState, header.garbageState, header.anySpeechState,
             header.silenceState} {}

void UnitTotals::Start(bool isBackward) {
  for (std::vector<std::uint32_t>& totals : totals_) totals.assign(1, 0);
  isBackward_ = isBackward;
}

void UnitTotals::AddStep(ScoreSource& scores, std::uint32_t frame, std::uint32_t nbrFrames,
                         std::uint32_t extra) {
  if (nbrFrames == 0) throw InternalError(0x7de65101, "A search takes no frames");
  const std::uint32_t set = scores.GetFrameIndex();
  for (std::uint32_t i = 0; i < nbrFrames; ++i) {
    // The total at `to` is that at `from` with this frame.
    const std::uint32_t to = isBackward_ ? frame + nbrFrames - 1 - i : frame + i + 1;
    const std::uint32_t from = isBackward_ ? to + 1 : to - 1;
    // Some windows go backward too, and hold the frames that follow then. In others, the frames of
    // a step may share a row.
    const bool isWindowBackward = scores.FetchFrameScores().backward;
    const std::uint32_t scored = isWindowBackward ? set - i : set + std::min(from, to) - frame;
    for (std::size_t k = 0; k <= kNbrUnits; ++k) {
      std::vector<std::uint32_t>& totals = totals_[k];
      if (totals.size() <= std::max(from, to)) totals.resize(std::max(from, to) + 1);
      const std::uint32_t added =
          k == kNbrUnits
              ? extra
              : static_cast<std::uint32_t>(std::int32_t{ScoreIn(scores, scored, units_[k])});
      totals[to] = totals[from] + added;
    }
  }
}

}  // namespace tessal

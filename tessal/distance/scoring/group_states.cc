// Group states: their score is the best of the groups that they list, each with an offset; a
// group's is the best of its members.
#include <algorithm>

#include "tessal/distance/scoring/dist_calc.h"

namespace tessal {

// A stored offset has two flags at the bottom, which say whether the unit offsets are added.
void DistCalc::BuildGroupStateOffsets() noexcept {
  for (std::size_t e = 0; e < builtOffsets_.size(); e++) {
    const std::int32_t stored = header_.groupStateOffsets[e];
    builtOffsets_[e] = static_cast<std::int16_t>((stored >> 2) + ((stored & 1) ? unitOffsetB_ : 0) +
                                                 ((stored & 2) ? unitOffsetA_ : 0));
  }
}

void DistCalc::ComputeGroupStates(std::uint32_t f, std::uint32_t flags) noexcept {
  const std::uint32_t n = windowSize_;
  const std::uint32_t nbrGroups = header_.nbrGroups;
  const bool recording = (flags & kFrameRecording) != 0;
  const bool backward = (flags & kFrameBackward) != 0;
  Score* const bests = groupBests_.data();

  if (recording || !replayOn_ || !history_.Replay(f, n, backward, replayEnd_, bests)) {
    // The current row may show scores of an earlier batch, which the rows that entered since then
    // don't have.
    for (std::uint32_t g = 0; g < nbrGroups; g++) {
      for (const std::uint16_t s : header_.GroupMembers(g)) {
        block_.currentRow[s] = SCORE_NOT_COMPUTED;
      }
    }
    ComputeGroupBests(block_.currentRowIndex, n, bests);
    if (recording) history_.Record(f, n, backward, bests);
  }

  const std::uint32_t fillerGroup = header_.GroupsOf(header_.silenceState).front();
  for (std::uint32_t k = 0; k < n; k++) {
    Score* const frameBests = bests + std::size_t{k} * nbrGroups;
    const std::int32_t filler =
        family_ == ModelFamily::Mixtures
            ? mean_.FillerScore(features_.Plain() + RowOf(k) * features_.stride())
            : kWorstScore;
    frameBests[fillerGroup] = std::min(frameBests[fillerGroup], static_cast<Score>(filler));
    Score* const row = block_.ring + std::size_t{RowOf(k)} * block_.stride;
    for (std::uint32_t s = 0; s < header_.nbrGroupStates; s++) {
      row[s] = static_cast<Score>(static_cast<std::uint32_t>(GroupStateScore(s, frameBests)) -
                                  frameValue_);
    }
  }
}

void DistCalc::ComputeGroupBests(std::uint32_t firstRow, std::uint32_t nbrRows,
                                 Score* bests) noexcept {
  const std::uint32_t nbrGroups = header_.nbrGroups;
  const auto row = [this, firstRow](std::uint32_t k) {
    return block_.ring + std::size_t{(firstRow + k) % block_.rows} * block_.stride;
  };
  std::fill_n(bests, std::size_t{nbrRows} * nbrGroups, Score{kWorstScore});
  for (std::uint32_t g = 0; g < nbrGroups; g++) {
    for (const std::uint16_t s : header_.GroupMembers(g)) {
      if (row(0)[s] == SCORE_NOT_COMPUTED) ComputeStateScore(s);
      for (std::uint32_t k = 0; k < nbrRows; k++) {
        // Compared with their signs: less a frame value, good scores lie below 0.
        Score& best = bests[std::size_t{k} * nbrGroups + g];
        const Score score = row(k)[s];
        if (static_cast<std::int16_t>(score) < static_cast<std::int16_t>(best)) best = score;
      }
    }
  }
  for (std::size_t i = 0; i < std::size_t{nbrRows} * nbrGroups; i++) {
    bests[i] = static_cast<Score>(bests[i] + frameValue_);
  }
}

std::int32_t DistCalc::GroupStateScore(std::uint32_t groupState,
                                       const Score* bests) const noexcept {
  const auto groups = header_.GroupsOf(groupState);
  if (groups.empty()) return kWorstScore;
  const std::int16_t* const offsets =
      builtOffsets_.data() + header_.FirstGroupStateEntry(groupState);
  std::int32_t score = bests[groups[0]] + offsets[0];
  for (std::size_t i = 1; i < groups.size(); i++) {
    score = std::min(score, bests[groups[i]] + offsets[i]);
  }
  return score;
}

}  // namespace tessal

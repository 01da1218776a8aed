// What a few special units scored over an utterance. Results compare their words with them to tell
// how sure they are.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/distance/model/ac_mod_header.h"
#include "tessal/distance/scoring/score_source.h"
#include "tessal/distance/utterance/confidence.h"

namespace tessal {

// Running totals by boundaries between frames: see confidence.h. Frames have the numbers that the
// search gives them; the score source's own only tell where their scores stand. Searches that run
// backward add up from the end.
class UnitTotals {
 public:
  UnitTotals() = default;
  explicit UnitTotals(const AcModHeader& header);

  // Begins an utterance. The memory stays.
  void Start(bool isBackward);
  // Adds a step of frames. The first one, by its number, is `frame`; it is set in `scores`.
  // `extra`: what the search wants to be added up beside the units.
  void AddStep(ScoreSource& scores, std::uint32_t frame, std::uint32_t nbrFrames,
               std::uint32_t extra = 0);

  ScoreTotals reference() const noexcept { return totals_[0]; }
  ScoreTotals garbage() const noexcept { return totals_[1]; }
  ScoreTotals anySpeech() const noexcept { return totals_[2]; }
  ScoreTotals silence() const noexcept { return totals_[3]; }
  ScoreTotals extra() const noexcept { return totals_[4]; }

 private:
  static constexpr std::size_t kNbrUnits = 4;

  std::uint32_t units_[kNbrUnits] = {};
  std::vector<std::uint32_t> totals_[kNbrUnits + 1];
  bool isBackward_ = false;
};

}  // namespace tessal

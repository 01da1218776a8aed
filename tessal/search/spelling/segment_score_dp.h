// How well each letter fits any stretch of an utterance.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tessal/search/decoder_base.h"

namespace tessal {

// What each letter costs, for the loop. 50 where a context lacks it. Private.
inline constexpr ParamId kLetterPenalty = 0x3bfb3664;

// Searches a free loop over the letters of an ICbMatcherCtx, and the pause. It keeps the scores of
// all frames, so that a segment which the loop has found for one letter can be scored for all.
class SegmentScoreDP final : public DecoderBase {
 public:
  static constexpr std::int64_t kUnreached = 0x7FFFFFFFFFFF;
  static constexpr std::uint32_t kPause = 0;  // the unit between letters

  // A phone, with its states in their places among those of all units.
  struct Unit {
    std::string name;
    std::size_t begin, end;

    std::size_t NbrStates() const noexcept { return end - begin; }
  };
  struct Segment {
    std::uint32_t unit;
    std::uint32_t begin, end;
  };

  // ArgError for a context without letters, DataError for a model that doesn't name its phones,
  // NotSupportedError when the context asks for results of which a spelling has none.
  explicit SegmentScoreDP(const DecoderSetup& setup);

  // Nothing but pauses for as long as an utterance may last.
  bool IsFinished() const override { return nbrPauseFrames_ >= frameLimit(); }

  // --- for the result ---
  bool GivesLetters() const noexcept { return givesLetters_; }  // otherwise n-best results
  // The pause, then the letters in the order of the context.
  const std::vector<Unit>& units() const noexcept { return units_; }
  // Of the best way through the loop, against the best state one frame before the end; kUnreached:
  // no unit ends here.
  std::int64_t GetFinalScore() const noexcept { return finalScore_; }
  // The letters on the best way up to now, in order, without the pauses.
  std::vector<Segment> FindLetters() const;
  // What it costs to say the unit in the frames from `begin` to `end`, without that. kUnreached
  // when they are too few. REQUIRES: begin < end <= nbrFramesDone().
  std::int64_t ScoreSegment(std::uint32_t begin, std::uint32_t end, const Unit& unit) const;

 private:
  // A way that has come to a state, or to the end of a unit.
  struct Path {
    std::int64_t score = kUnreached;
    std::uint32_t entry = 0;  // the frame in which it entered the unit
  };
  struct Frame {
    std::uint32_t bestUnit, entry;  // of the best unit that ends here
  };
  static constexpr std::uint32_t kNoUnit = 0xFFFFFFFF;

  void AddUnit(PhoneId phone);
  void OnStart() override;
  std::uint32_t Step(std::uint32_t frame) override;
  void PassOn(std::uint32_t frame);
  void FindBestUnit();

  std::uint32_t entryPenalty_;
  bool givesLetters_ = false;
  std::vector<Unit> units_;
  std::vector<UnitId> states_;  // of all units

  std::vector<std::int16_t> rows_;  // of all frames, a score for each of states_
  std::vector<Frame> bestUnits_;    // by frame
  std::vector<Path> paths_, nextPaths_;
  std::int64_t bestScore_ = 0;  // of the frame before, taken off all scores
  std::int64_t finalScore_ = kUnreached;
  std::uint32_t nbrPauseFrames_ = 0;  // the latest frames in which the pause was best
};

}  // namespace tessal

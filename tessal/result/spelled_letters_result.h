// What may have been said where somebody spelled: a segment for each letter, in order, and in each
// the letters that fit.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/result/hypothesis.h"
#include "tessal/result/json/json_result.h"
#include "tessal/treectx/spelling/letters.h"

namespace tessal {

// (AddLetters)*  Finalize  and then it is read.
class SpelledLettersResult final : public JSONTreeResult {
 public:
  // `info` and `score` are values of the maker, which only hands them on. `context` may be null.
  SpelledLettersResult(std::size_t nbrSegments, std::uint32_t info, std::uint32_t score,
                       LetterScale scale, Ref<ICtx> context);

  // Widens the segment to the frames from `begin` to `end`, without that. Of letters with the same
  // text the one with the lowest normalised score is kept. Without letters nothing changes.
  // REQUIRES: segment < the number of segments, and a result that isn't finalised.
  void AddLetters(std::size_t segment, std::span<const SpelledLetter> letters, std::uint32_t begin,
                  std::uint32_t end);
  // Drops segments without letters, sorts the letters of the others by their normalised scores,
  // the lowest first, and ends each segment before the next one begins.
  void Finalize();
  bool IsFinalized() const noexcept { return isFinalized_; }
  // Tells the times of the segments, which are 0 before.
  void MapFrames(const IFrameMapper& mapper);

  std::span<const LetterSegment> BorrowSegments() const noexcept { return segments_; }
  LetterScale GetScale() const noexcept { return scale_; }
  std::uint32_t GetInfo() const noexcept { return info_; }
  std::uint32_t GetScore() const noexcept { return score_; }

  // --- IResult ---
  ICtx* BorrowCtx() const override { return context_.get(); }
  // From the first letter to the last one.
  Times GetTimesMs() const override;
  FxFrames GetFxFrameIndices() const override;

 protected:
  // _resultType "SpelledLetters", _segments [_beginTimeMs, _endTimeMs, _letters [_letter,
  // _normalizedScore, _score, _userID.hi32, _userID.lo32]]
  JSONObject MakeJSONTree() const override;

 private:
  std::vector<LetterSegment> segments_;
  std::uint32_t info_;
  std::uint32_t score_;
  LetterScale scale_;
  bool isFinalized_ = false;
  Ref<ICtx> context_;
};

}  // namespace tessal

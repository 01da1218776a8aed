// The first search of grammars with a matcher: of one alone, or of one that has it in a slot.
//
// Two searches run side by side: that of the grammar, and one that finds letters, for hosts that
// can do more with these than with words.
#pragma once

#include <memory>

#include "tessal/search/cb_matcher_ctx.h"
#include "tessal/search/fst/fst_decoder.h"
#include "tessal/search/spelling/segment_score_dp.h"

namespace tessal {

class CbMatcherDP final : public IDecoder {
 public:
  // NotSupportedError for grammars that are searched backward: hosts answer in the order of time.
  explicit CbMatcherDP(const DecoderSetup& setup);

  void Start(std::uint32_t firstFrame) override;
  void ProcessFrame() override;
  void Finish() override;
  void ReleaseSearchData() override;

  ICtx* BorrowContext() const override { return fst_.BorrowContext(); }
  std::uint32_t GetNbrFramesPerStep() const override { return 1; }
  bool IsFinished() const override { return fst_.IsFinished(); }
  bool IsLimitExceeded() const override;
  void Stop() noexcept override;
  bool IsStopped() const noexcept override { return fst_.IsStopped(); }
  bool AcceptsBatches() const override { return false; }

  // --- for builders ---
  FSTDP& fst() noexcept { return fst_; }
  // Null: no matcher has letters.
  SegmentScoreDP* letters() noexcept { return letters_.get(); }
  // Whether letters are the result, where there are any, and not the words of the grammar.
  bool GivesSpelledLetters() const noexcept { return givesSpelledLetters_; }

 private:
  FSTDP fst_;
  std::unique_ptr<SegmentScoreDP> letters_;
  bool givesSpelledLetters_ = false;
};

}  // namespace tessal

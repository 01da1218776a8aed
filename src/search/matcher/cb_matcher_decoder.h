// The first search of grammars with a matcher: of one alone, or of one that has it in a slot.
#pragma once

#include <memory>

#include "search/cb_matcher_ctx.h"
#include "search/fst/fst_decoder.h"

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

 private:
  FSTDP fst_;
};

}  // namespace tessal

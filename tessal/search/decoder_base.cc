/*
 * Keeps the books around the searches of derived classes. Start resets limit, counts and flags
 * before OnStart, and ProcessFrame lets Step search a frame and then adds it to the totals.
 * nbrFramesDone_ links the calls: it tells where in the array the next step begins.
 */
#include "tessal/search/decoder_base.h"

#include <algorithm>

#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/platform/error.h"

namespace tessal {

DecoderBase::DecoderBase(const DecoderSetup& setup)
    : scores_(setup.scores),
      context_(setup.context),
      model_(context_ ? context_->BorrowAcMod() : setup.model),
      audioType_(setup.audioType),
      frames_(setup.frames) {
  if (model_ != nullptr) totals_ = UnitTotals(model_->GetHeader());
}

void DecoderBase::Start(std::uint32_t firstFrame) {
  frameLimit_ = kNoFrame;
  if (context_ && context_->Config().HasParam(ZR_CTX_PARAM_MAXDURATION)) {
    const ParamValue ms = context_->Config().GetParam(ZR_CTX_PARAM_MAXDURATION);
    // 0 leaves the search without a limit; a time shorter than a frame still gives one frame.
    if (ms != 0) frameLimit_ = std::max(audioType_.Timing().MsToFrames(ms), 1u);
  }
  firstFrame_ = firstFrame;
  nbrFramesDone_ = 0;
  isStopped_ = hasFailed_ = false;
  totals_.Start(IsBackward());
  OnStart();
}

void DecoderBase::ProcessFrame() {
  if (hasFailed_) throw StateError(0, "The search has failed");
  if (IsLimitExceeded() || firstFrame_ + nbrFramesDone_ >= frames_->size()) return;
  // An exception from Step or AddStep skips the reset at the end, so later calls throw until
  // Start.
  hasFailed_ = true;  // unless all goes well
  const std::uint32_t frame = IsBackward() ? scores_->GetFrameIndex() : nbrFramesDone_;
  const std::uint32_t extra = Step(frame);
  if (!IsLimitExceeded()) {
    totals_.AddStep(*scores_, frame, GetNbrFramesPerStep(), extra);
    nbrFramesDone_ += GetNbrFramesPerStep();
  }
  hasFailed_ = false;
}

bool DecoderBase::IsPause() const {
  const AcModHeader& header = model_->GetHeader();
  const std::size_t flag = std::size_t{header.featureDim} * header.nnElementSize;
  const std::byte* const frame = frames_->ItemN(firstFrame_ + nbrFramesDone_);
  return flag < frames_->itemSize() && frame[flag] == std::byte{0};
}

}  // namespace tessal

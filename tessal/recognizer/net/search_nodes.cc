#include "tessal/recognizer/net/search_nodes.h"

#include <algorithm>

#include "tessal/context/fst_context.h"
#include "tessal/distance/model/speaker_profile.h"
#include "tessal/platform/error.h"

namespace tessal {

// ForwardNode

void ForwardNode::Start() {
  DecoderNode::Start();
  searchEnd_ = endOfSpeech_ = silenceStart_ = kOpenEnd;
  hasReportedEnd_ = false;
}

void ForwardNode::ReportEndOfSpeech(std::uint32_t frame) {
  EndNoLaterThan(frame);
  if (!hasReportedEnd_) Send(EndOfSpeechReported{frame});
  hasReportedEnd_ = true;
}

void ForwardNode::Process() {
  UpdateAvailable();
  if (available_ >= speechEndFrame_ && !HasEnd()) {
    endOfSpeech_ = position_ < speechEndFrame_ ? speechEndFrame_
                                               : position_ + (available_ > position_ ? 1 : 0);
    ReportEndOfSpeech(endOfSpeech_);
  }
  if (HasFramesForStep() && (HasEnd() || hasNewFrames_)) {
    if (position_ % FramesPerStep() == 0) {
      StepFrames(kFrameRecording, position_ / FramesPerStep());
      if (decoder_->IsLimitExceeded()) isEndWanted_ = true;
      if ((hasBegun_ && decoder_->IsFinished()) || decoder_->IsStopped()) {
        searchEnd_ = std::min(position_ + FramesPerStep(), available_);
        ReportEndOfSpeech(searchEnd_);
      }
    }
    Advance(1);
  }
  if (!IsAtEnd()) return;
  if (!decoder_->IsStopped() && position_ == endOfSpeech_) {
    Send(SearchEnded{SearchEnded::How::AtSilence, silenceEnd_});
  } else if (!decoder_->IsStopped() && position_ == searchEnd_) {
    Send(SearchEnded{SearchEnded::How::ByItself});
  } else {
    Send(SearchEnded{SearchEnded::How::Otherwise});
  }
  isEndWanted_ = true;
}

// BackwardNode

void BackwardNode::Start() {
  DecoderNode::Start();
  state_ = State::Scoring;
  earlyFrame_ = step_ = backwardEnd_ = silenceStart_ = kOpenEnd;
  IConfig& config = decoder_->BorrowContext()->Config();
  earlyMs_ = config.HasParam(kBackwardStartMs) ? config.GetParam(kBackwardStartMs) : 0;
}

void BackwardNode::Handle(const NodeCommand& command) {
  DecoderNode::Handle(command);
  if (const auto* const silence = std::get_if<TrailingSilence>(&command)) {
    if (silence->length * frameShiftMs_ >= earlyMs_ && earlyFrame_ == kOpenEnd) {
      earlyFrame_ = silence->start + 1 + earlyMs_ / frameShiftMs_;
    }
  } else if (std::holds_alternative<SpeechResumed>(command) && speechEndFrame_ == kOpenEnd) {
    earlyFrame_ = kOpenEnd;
    if (state_ != State::Early) return;
    // It wasn't the end.
    state_ = State::Scoring;
    step_ = kOpenEnd;
    decoder_->Finish();
    decoder_->ReleaseSearchData();
    decoder_->Start(0);
  }
}

// Only has the frame scored, so that the search finds its scores ready.
void BackwardNode::ScoreNext() {
  if (!HasFramesForStep()) return;
  if (position_ % FramesPerStep() == 0 && scores_ != nullptr &&
      ScoreFrames(kFrameRecording, position_ / FramesPerStep())) {
    scores_->ResetFrame();
  }
  Advance(1);
}

// The end of speech is known, or was decided for this search.
void BackwardNode::BeginAtEnd() {
  const bool isStopped = decoder_->IsStopped();
  if ((isStopped || available_ >= speechEndFrame_) && available_ < endFrame_) {
    if (isStopped) {
      backwardEnd_ = position_;
    } else if (position_ < speechEndFrame_) {
      backwardEnd_ = speechEndFrame_;
    } else {
      backwardEnd_ = position_ + (position_ < std::min(available_, endFrame_) ? 1 : 0);
    }
    EndNoLaterThan(backwardEnd_);
    Send(EndOfSpeechReported{backwardEnd_});
  }
  if (position_ < available_ && position_ < endFrame_) return;
  if (!isStopped && backwardEnd_ == position_) {
    Send(SearchEnded{SearchEnded::How::AtSilence, silenceEnd_});
  } else {
    Send(SearchEnded{SearchEnded::How::Otherwise});
  }
  Send(BackwardSearchWanted{});
  if (state_ == State::Scoring) step_ = position_ / FramesPerStep() - 1;  // kOpenEnd for none
  state_ = State::Searching;
}

void BackwardNode::Process() {
  UpdateAvailable();
  if (state_ != State::Searching) {
    ScoreNext();
    if (available_ < speechEndFrame_ && !HasEnd() && !decoder_->IsStopped()) {
      if (earlyMs_ != 0 && available_ >= earlyFrame_ && silenceMs_ != kOpenEnd &&
          state_ == State::Scoring && position_ >= FramesPerStep()) {
        state_ = State::Early;
        step_ = position_ / FramesPerStep() - 1;
      }
    } else {
      BeginAtEnd();
    }
  }
  if (state_ == State::Scoring) return;
  if (step_ != kOpenEnd) {
    StepFrames(kFrameBackward, step_);
    --step_;  // from 0 to kOpenEnd
  }
  if (state_ == State::Searching && step_ == kOpenEnd) isEndWanted_ = true;
}

// PhoneLoopNode

void PhoneLoopNode::Process() {
  UpdateAvailable();
  if (HasFramesForStep() && (HasEnd() || hasNewFrames_)) {
    if (position_ % FramesPerStep() == 0) {
      StepFrames(kFrameRecording, position_ / FramesPerStep());
    }
    Advance(1);
  }
  if (IsAtEnd()) isEndWanted_ = true;
}

// ResultNode

void ResultNode::Start() {
  SearchNode::Start();
  position_ = frame_;
}

void ResultNode::Handle(const NodeCommand& command) {
  if (std::holds_alternative<EndUtterance>(command)) {
    isEndWanted_ = isFinished_ = true;
  } else if (std::holds_alternative<StopAtFrame>(command)) {
    isEndWanted_ = true;
  }
}

void ResultNode::Process() {
  isEndWanted_ = true;
  ICtx& first = *decoder_.BorrowContext();
  IConfig& from = first.Config();
  const auto builder = setup_.services->CreateSecondPassBuilder(kind_);
  ready_.context =
      builder->Build(decoder_, from.GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS), silenceStart_);
  if (ready_.context == nullptr) {
    Send(ResultReported{setup_.services->CreateEmptyResult(decoder_)});
    return;
  }
  if (auto* const view = first.QueryInterface<ICtxFstView>()) {
    ready_.searched = view->FetchSearchFst();
  }
  IConfig& to = ready_.context->Config();
  if (to.HasParam(ZR_CTX_PARAM_MAXACTIVE)) to.UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
  for (const ParamId id : {ZR_CTX_PRIVPARAM_ALIGNMENT, kMaxSearchMs}) {
    if (to.HasParam(id) && from.HasParam(id)) to.SetParam(id, from.GetParam(id));
  }
}

void ResultNode::Finish() {
  decoder_.ReleaseSearchData();
  SearchNode::Finish();
}

void ResultNode::Report() {
  if (ready_.context) Send(std::move(ready_));
  isFinished_ = true;
}

// SecondPassNode

void SecondPassNode::Process() {
  UpdateAvailable();
  if (lastFrame_ <= available_ && !HasEnd()) EndNoLaterThan(lastFrame_);
  if (HasFramesForStep()) {
    StepFrames(0, position_ / FramesPerStep());
    Advance(FramesPerStep());
    if (position_ >= lastFrame_) isEndWanted_ = true;
  }
  if (IsAtEnd()) isEndWanted_ = true;
}

void SecondPassNode::Report() {
  ICtx* const parent = decoder_->BorrowContext()->BorrowParentCtx();
  Send(ResultReported{BuildResult(parent, parent != nullptr)});
}

// AdaptNode

void AdaptNode::Process() {
  UpdateAvailable();
  if (position_ < available_) {
    StepFrames(0, position_ / FramesPerStep());
    Advance(FramesPerStep());
  }
  if (position_ >= lastFrame_ || position_ >= available_) isEndWanted_ = true;
}

void AdaptNode::Report() {
  Ref<IResult> result = BuildResult(nullptr, false);
  AcMod* const model = decoder_->BorrowContext()->BorrowAcMod();
  if (model != nullptr && model->BorrowSpeakerProfile() != nullptr) {
    const ITagResult* const tags = result ? result->As<ITagResult>() : nullptr;
    model->BorrowSpeakerProfile()->Update(tags, *setup_.frames, adapts_);
  }
  if (!delivers_) result = nullptr;
  Send(ResultReported{std::move(result)});
}

}  // namespace tessal

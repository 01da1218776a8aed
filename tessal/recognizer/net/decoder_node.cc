/*
 * Steps a decoder through the shared frame array, with or without acoustic scores. A derived node
 * first calls UpdateAvailable, checks HasFramesForStep, then runs StepFrames and moves on with
 * Advance. Commands arrive through Handle and settle where the search ends: at a given frame,
 * after a long enough silence, or at once. At the end the decoder's findings become a result in
 * BuildResult, or ReportFirstPass offers the decoder to a second search.
 */
#include "tessal/recognizer/net/decoder_node.h"

#include <algorithm>
#include <utility>

#include "tessal/context/fst_context.h"
#include "tessal/platform/error.h"
#include "tessal/result/n_best_result.h"

namespace tessal {
namespace {

constexpr std::uint32_t kMinSilenceMs = 100;
constexpr std::uint32_t kMaxWaitMs = 50;  // behind the beginning of a silence that is long enough

std::uint32_t KindOf(const ICtx* context) { return context != nullptr ? context->GetKind() : 0; }

}  // namespace

// Members are initialized in the order of their declaration: `scores_` still asks the argument,
// and what follows `decoder_` must ask the member, because the argument has been moved from by
// then.
DecoderNode::DecoderNode(Type type, IStepObserver::Pass pass, const SearchNetSetup& setup,
                         std::unique_ptr<IDecoder> decoder, bool usesPrefetcher)
    : SearchNode(type, pass, *setup.reports, setup.observer),
      setup_(setup),
      scores_(decoder->UsesScores() ? setup.scores : nullptr),
      decoder_(std::move(decoder)),
      kind_(KindOf(decoder_->BorrowContext())),
      usesPrefetcher_(usesPrefetcher && setup.prefetcher != nullptr),
      framesPerStep_(decoder_->GetNbrFramesPerStep()) {
  ICtx* const context = decoder_->BorrowContext();
  if (usesPrefetcher_ && context != nullptr) setup_.prefetcher->AddContext(*context);
  if (scores_ != nullptr && decoder_->AcceptsBatches()) {
    scores_->RegisterFixedBatchSize(framesPerStep_);
  }
}

DecoderNode::~DecoderNode() {
  // The prefetcher is shared and outlives the node, so the context has to be taken out of it while
  // the decoder still exists.
  ICtx* const context = decoder_->BorrowContext();
  if (usesPrefetcher_ && context != nullptr) setup_.prefetcher->RemoveContext(*context);
}

void DecoderNode::Start() {
  vectors_.reserve(WindowSize());
  zeroFrame_.assign(setup_.frames->itemSize(), 0);
  if (usesPrefetcher_) setup_.prefetcher->Rebuild();
  decoder_->Start(0);

  // At least 1, because it serves as a divisor below and in Handle.
  frameShiftMs_ = std::max(setup_.decoderType.GetFrameShiftMs(), 1u);
  silenceMs_ = kOpenEnd;
  maxFrames_ = 0;
  if (ICtx* const context = decoder_->BorrowContext()) {
    IConfig& config = context->Config();
    ParamValue silence = ParamOr(config, ZR_CTX_PARAM_TSILENCE_FX, 0);
    // The second parameter steps in when the first is 0 or absent. If both are, `silenceMs_` stays
    // at kOpenEnd, which a silence doesn't reach in practice.
    if (silence == 0) silence = ParamOr(config, ZR_CTX_PARAM_MAXDURATION, 0);
    if (silence != 0) silenceMs_ = std::max(silence, kMinSilenceMs);
    const ParamValue most = ParamOr(config, kMaxSearchMs, 0);
    // At least one frame, since 0 means no limit: at 10 ms per frame, 25 ms gives 2 frames and 5
    // ms gives 1.
    if (most != 0) maxFrames_ = std::max(most / frameShiftMs_, 1u);
  }
  isFirstStep_ = true;
  available_ = 0;
  endFrame_ = speechEndFrame_ = silenceEnd_ = markedEnd_ = kOpenEnd;
  wasResumed_ = hasNewFrames_ = hasBegun_ = areAllDone_ = false;
  SearchNode::Start();
}

void DecoderNode::Handle(const NodeCommand& command) {
  if (std::holds_alternative<EndUtterance>(command)) {
    isEndWanted_ = true;
    isFinished_ = true;
    decoder_->ReleaseSearchData();
  } else if (const auto* const stop = std::get_if<StopAtFrame>(&command)) {
    // Later searches know their end. All frames before it are there, or come again.
    const bool isLate = type() == Type::SecondPass || type() == Type::Adapt;
    if (!isLate) EndNoLaterThan(stop->frame);
  } else if (std::holds_alternative<BeginSearch>(command)) {
    hasBegun_ = true;
  } else if (const auto* const silence = std::get_if<TrailingSilence>(&command)) {
    silenceStart_ = silence->start;
    markedEnd_ = silence->start + silence->total;
    wasResumed_ = false;
    // The first silence that is long enough counts; later ones leave both ends as they are. With
    // 500 ms wanted, frames of 10 ms, start 200, length 50 and total 60, the silence ends at 260
    // and the search may stop at 205, that is 50 ms after the start.
    if (silence->length * frameShiftMs_ >= silenceMs_ && speechEndFrame_ == kOpenEnd) {
      silenceEnd_ = silence->start + silence->total;
      speechEndFrame_ = silence->start + std::min(silenceMs_, kMaxWaitMs) / frameShiftMs_;
    }
  } else if (std::holds_alternative<SpeechResumed>(command)) {
    // The mark isn't removed at once: UpdateAvailable does so when the frames up to the end of the
    // marked silence are there.
    if (silenceStart_ != kOpenEnd) wasResumed_ = true;
  } else if (std::holds_alternative<AllReportedEnd>(command)) {
    // A virtual call, so that a derived node does its own part of ending, too. Nodes that know
    // their end are left to reach it.
    if (!HasEnd() && !isEndWanted_) Handle(EndUtterance{});
  } else if (std::holds_alternative<AllSearchesDone>(command)) {
    areAllDone_ = true;
  }
}

void DecoderNode::Finish() {
  decoder_->Finish();
  SearchNode::Finish();
}

void DecoderNode::UpdateAvailable() {
  hasNewFrames_ = false;
  // From here on `available_` is frozen: frames that arrive after the end is known don't count for
  // this search.
  if (HasEnd() || isEndWanted_) return;
  hasNewFrames_ = setup_.frames->size() > available_;
  available_ = setup_.frames->size();
  if (wasResumed_ && available_ >= markedEnd_) silenceStart_ = markedEnd_ = kOpenEnd;
}

bool DecoderNode::HasFramesForStep() const noexcept {
  // With a window of 4, position 8 and 11 frames, the step has to wait. Once the end is known to
  // be 10, it runs, and CollectFrames fills up with zeros.
  return position_ + WindowSize() <= available_ ||
         (HasEnd() && position_ < std::min(endFrame_, available_));
}

void DecoderNode::EndNoLaterThan(std::uint32_t frame) noexcept {
  // The end can only move forward in time to an earlier frame, but not behind what is searched
  // already: at position 30, a stop at 20 becomes 30. Without any frames it is 0, so IsAtEnd holds
  // immediately.
  if (frame < endFrame_) endFrame_ = available_ == 0 ? 0 : std::max(frame, position_);
}

void DecoderNode::Advance(std::uint32_t frames) noexcept {
  // Stops at the last available frame, but never goes back: from 9 by 4 with 11 available leads to
  // 11, with 5 available it stays at 9.
  position_ = std::min(position_ + frames, std::max(available_, position_));
  if (maxFrames_ != 0 && position_ >= maxFrames_) decoder_->Stop();
}

// The window begins with the first frame of the step; the others follow in the direction of the
// search. Where there are none, frames of zeros stand for them.
FrameFeatures DecoderNode::CollectFrames(std::uint32_t flags, std::uint32_t step) {
  // Steps are counted in units of the decoder, not of the window: with 4 frames per step, step 3
  // begins at frame 12, and a backward window goes on with 11, 10 and so on.
  const std::uint32_t first = step * framesPerStep_;
  const bool isBackward = (flags & kFrameBackward) != 0;
  FrameFeatures window;
  window.frameIndex = first;
  window.flags = flags;
  window.framesPerStep = framesPerStep_;
  vectors_.clear();
  const std::uint32_t count = WindowSize();
  for (std::uint32_t i = 0; i < count; ++i) {
    const std::uint32_t frame = isBackward ? first - i : first + i;
    if (frame >= available_) {  // also before the first one: the difference has wrapped around
      vectors_.push_back(zeroFrame_.data());
      ++window.nbrMissing;
      continue;
    }
    const auto* const item = reinterpret_cast<const std::uint8_t*>(setup_.frames->ItemN(frame));
    vectors_.push_back(item);
    // An offset beyond the item means that the items carry no such byte. A single marked frame
    // excludes the whole window from adaptation.
    if (setup_.flagOffset < setup_.frames->itemSize() && item[setup_.flagOffset] != 0) {
      window.noAdapt = true;
    }
  }
  window.vectors = vectors_;
  return window;
}

bool DecoderNode::ScoreFrames(std::uint32_t flags, std::uint32_t step) {
  return scores_->SetFrameFeatures(CollectFrames(flags, step));
}

void DecoderNode::Decode() {
  if (usesPrefetcher_) setup_.prefetcher->Prefetch();
  decoder_->ProcessFrame();
}

void DecoderNode::StepFrames(std::uint32_t flags, std::uint32_t step) {
  if (isFirstStep_) flags |= kFrameRestart;
  isFirstStep_ = false;
  if (scores_ == nullptr) {
    // Without a score source the decoder is stepped regardless. With one, it is stepped only if
    // the frames could be set, and they are reset afterwards.
    Decode();
  } else if (ScoreFrames(flags, step)) {
    Decode();
    scores_->ResetFrame();
  }
}

Ref<IResult> DecoderNode::BuildResult(ICtx* parameters, bool completes) {
  ICtx* const own = decoder_->BorrowContext();
  // `parameters` may be null if `completes` is false; then the decoder must have a context of its
  // own.
  IConfig& config = (parameters != nullptr ? parameters : own)->Config();
  const auto type = static_cast<ResultType>(
      ParamOr(config, ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::NBest)));
  std::unique_ptr<IResultBuilder> builder = setup_.services->CreateResultBuilder(kind_, type);
  // A search that doesn't have the type gives the one that it has.
  for (const ResultType other : {ResultType::NBest, ResultType::SpelledLetters}) {
    if (!builder) builder = setup_.services->CreateResultBuilder(kind_, other);
  }
  Ref<IResult> result;
  if (builder) {
    result = builder->Build(*decoder_, ParamOr(config, ZR_CTX_PARAM_MAXNBEST, 0), silenceStart_);
  }
  // Not earlier, because the builder reads the search data.
  decoder_->ReleaseSearchData();
  if (completes && result) {
    NBestResult* const nBest = result->As<NBestResult>();
    const auto info = setup_.services->CreateHypInfo(*parameters);
    if (nBest != nullptr && info) nBest->TransformHypotheses(*info);
  }
  // No result at all finishes the node as well, or it would wait for more that can't come.
  if (!result || result->GetFlag() != 0) isFinished_ = true;
  return result;
}

void DecoderNode::ReportFirstPass() {
  ICtx& context = *decoder_->BorrowContext();
  const bool isSinglePass = ParamOr(context.Config(), ZR_CTX_PRIVPARAM_SINGLEPASS, 0) != 0;
  // The builder is created just to learn whether this kind has one, and is dropped again.
  if (!isSinglePass && setup_.services->CreateSecondPassBuilder(kind_) != nullptr) {
    // The search data is kept on this path, since the second search still reads it through the
    // decoder.
    Send(SecondPassWanted{decoder_.get(), kind_});
  } else {
    Send(ResultReported{BuildResult(&context, true)});
  }
  isFinished_ = true;
}

}  // namespace tessal

// What all decoders share that search frame by frame.
#pragma once

#include <cstdint>

#include "tessal/search/decoder.h"
#include "tessal/search/unit_totals.h"

namespace tessal {

class DecoderBase : public IDecoder {
 public:
  void Start(std::uint32_t firstFrame) final;
  // Takes the next frames of the array, if there are any. After a failure all frames are refused
  // with a StateError until the next Start.
  void ProcessFrame() final;
  void Finish() override {}
  void ReleaseSearchData() override {}

  ICtx* BorrowContext() const final { return context_.get(); }
  std::uint32_t GetNbrFramesPerStep() const override { return 1; }
  bool IsFinished() const override { return false; }
  bool IsLimitExceeded() const override { return false; }
  void Stop() noexcept final { isStopped_ = true; }
  bool IsStopped() const noexcept final { return isStopped_; }
  bool AcceptsBatches() const override { return false; }

  // --- for builders of results ---
  const UnitTotals& totals() const noexcept { return totals_; }
  const AcMod& model() const noexcept { return *model_; }
  const AudioType& audioType() const noexcept { return audioType_; }
  const FrameArray& frames() const noexcept { return *frames_; }
  // By the strategy of the context.
  bool IsBackward() const { return context_ && context_->GetDecodingStrategy() != 0; }
  // Where frame 0 of a forward search stands in frames().
  std::uint32_t firstFrame() const noexcept { return firstFrame_; }
  std::uint32_t nbrFramesDone() const noexcept { return nbrFramesDone_; }

 protected:
  explicit DecoderBase(const DecoderSetup& setup);

  virtual void OnStart() {}
  // Searches the frame that is set in `scores_`, the first of a step. `frame` is its number:
  // forward the search counts its frames itself, from 0, wherever in the stream it began and
  // however often a row of scores is searched; backward they keep the numbers of the stream.
  // Returns what is to be added to the extra totals.
  virtual std::uint32_t Step(std::uint32_t frame) = 0;

  // Whether the front end says that nobody speaks in the frame to be searched.
  bool IsPause() const;
  // After so many frames a search has nothing more to do; kNoFrame: never.
  std::uint32_t frameLimit() const noexcept { return frameLimit_; }

  ScoreSource* scores_;

 private:
  Ref<ICtx> context_;
  AcMod* model_;
  AudioType audioType_;
  const FrameArray* frames_;
  UnitTotals totals_;
  std::uint32_t frameLimit_ = kNoFrame;
  std::uint32_t firstFrame_ = 0;
  std::uint32_t nbrFramesDone_ = 0;
  bool isStopped_ = false;
  bool hasFailed_ = false;
};

}  // namespace tessal

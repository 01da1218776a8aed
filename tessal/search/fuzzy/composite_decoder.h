// Searches several contexts at once, with the same frames.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "tessal/search/decoder.h"

namespace tessal {

class CompositeDecoder : public IDecoder {
 public:
  struct Part {
    std::unique_ptr<IDecoder> decoder;
    std::uint32_t kind = 0;  // as which kind of context its context is searched
  };

  void Start(std::uint32_t firstFrame) override;
  // A part that takes fewer frames at a time is called several times. Parts that are finished are
  // left alone.
  void ProcessFrame() override;
  void Finish() override;
  void ReleaseSearchData() override;

  ICtx* BorrowContext() const override { return context_.get(); }
  // As many as all parts can take.
  std::uint32_t GetNbrFramesPerStep() const override;
  bool IsFinished() const override;
  bool IsLimitExceeded() const override { return false; }
  // The parts aren't told: whoever drives the decoder gives it no more frames.
  void Stop() noexcept override { isStopped_ = true; }
  bool IsStopped() const noexcept override { return isStopped_; }
  bool AcceptsBatches() const override;

  // --- for builders ---
  std::span<const Part> parts() const noexcept { return parts_; }

 protected:
  explicit CompositeDecoder(Ref<ICtx> context) : context_(std::move(context)) {}

  void AddPart(std::unique_ptr<IDecoder> decoder, std::uint32_t kind) {
    parts_.push_back({std::move(decoder), kind});
  }
  void ClearParts() noexcept { parts_.clear(); }

 private:
  Ref<ICtx> context_;
  std::vector<Part> parts_;
  bool isStopped_ = false;
};

}  // namespace tessal

// Hands the audio of an utterance to the recogniser of a host.
#pragma once

#include "tessal/search/decoder.h"
#include "tessal/search/plugin_context.h"

namespace tessal {

// Never finished by itself: others decide where the utterance ends. A frame that the host failed to
// take is sent again with the next step. Frames without samples send nothing.
class PluginDP final : public IDecoder {
 public:
  // REQUIRES: a plugin context.
  explicit PluginDP(const DecoderSetup& setup);

  void Start(std::uint32_t firstFrame) override;
  void ProcessFrame() override;
  void Finish() override;
  void ReleaseSearchData() override {}
  ICtx* BorrowContext() const override { return context_.get(); }
  std::uint32_t GetNbrFramesPerStep() const override { return 1; }
  bool IsFinished() const override { return false; }
  bool IsLimitExceeded() const override { return false; }
  void Stop() noexcept override { isStopped_ = true; }
  bool IsStopped() const noexcept override { return isStopped_; }
  bool AcceptsBatches() const override { return false; }
  bool UsesScores() const override { return false; }

 private:
  Ref<ICtx> context_;
  IPluginCtx& plugin_;
  AudioType audioType_;
  const FrameArray& frames_;
  std::uint32_t nextFrame_ = 0;
  bool hasBegun_ = false;
  bool hasEnded_ = false;
  bool isStopped_ = false;
};

}  // namespace tessal

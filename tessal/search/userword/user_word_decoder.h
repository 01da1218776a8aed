// Learns the pronunciation of a word that a user speaks.
//
// The units of all phones, each as it sounds between unknown ones, are searched in a free loop.
// What stands beside a phone changes its sound, and the model has further units for that: so at the
// end each stretch of the best path is scored again, with all units that its phone can have there,
// and takes the one that fits best.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/search/decoder.h"
#include "tessal/search/userword/unit_loop.h"

namespace tessal {

// It scores the frames itself: not as a recogniser does it for others, but in full, and without
// what the model knows of the speaker.
class UswDP final : public IDecoder {
 public:
  // NotSupportedError when the model names no phones for this, or none that has units.
  explicit UswDP(const DecoderSetup& setup);
  ~UswDP() override;

  void Start(std::uint32_t firstFrame) override;
  void ProcessFrame() override;
  void Finish() override;
  void ReleaseSearchData() override { EndUse(); }
  ICtx* BorrowContext() const override { return context_.get(); }
  std::uint32_t GetNbrFramesPerStep() const override { return 1; }
  bool IsFinished() const override { return false; }
  bool IsLimitExceeded() const override { return false; }
  void Stop() noexcept override { isStopped_ = true; }
  bool IsStopped() const noexcept override { return isStopped_; }
  bool AcceptsBatches() const override { return true; }

  // --- for the builder, after Finish ---
  const std::vector<UnitStretch>& path() const noexcept { return path_; }
  const AudioType& audioType() const noexcept { return audioType_; }
  const FrameArray& frames() const noexcept { return frames_; }
  std::uint32_t minSpeechMs() const noexcept { return minSpeechMs_; }

 private:
  std::vector<UnitId> FindUnits();
  void SetFrame(std::uint32_t frame, std::uint32_t flags);
  bool IsSpeech(std::uint32_t frame) const noexcept;
  void ChooseUnit(UnitStretch& stretch);
  void EndUse();

  const Ref<ICtx> context_;
  const AcModHeader& header_;
  const AudioType audioType_;
  const FrameArray& frames_;
  DistCalcProxy proxy_;
  // By unit: the beginning and the end of those that may stand for it.
  std::vector<std::pair<std::uint32_t, std::uint32_t>> rangeOf_;
  std::vector<UnitId> candidates_;
  UnitLoop loop_;
  std::vector<UnitStretch> path_;
  std::uint32_t firstFrame_ = 0;
  std::uint32_t nbrFramesDone_ = 0;
  std::uint32_t minSpeechMs_ = 0;
  bool isInUse_ = false;  // the calculator has begun its use of the model
  bool isStopped_ = false;
};

}  // namespace tessal

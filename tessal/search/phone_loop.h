// The best score that any sequence of phones gets for an utterance, whatever the grammar allows.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/search/search_services.h"

namespace tessal {

// Runs through one group of the model's chains of phones in a loop. Between two chains, and at both
// ends of the utterance, stands the boundary state.
class PhoneLoopDP final : public IPhoneLoop {
 public:
  // Whether the model has chains to run through.
  static bool IsOfferedBy(const AcMod& model);

  // REQUIRES: a model that offers them. Allocates all that it needs.
  explicit PhoneLoopDP(const DecoderSetup& setup);

  // Of the frames up to now.
  std::uint32_t GetLoopScore() const override;

  void Start(std::uint32_t firstFrame) override;
  void ProcessFrame() override;
  void Finish() override {}
  void ReleaseSearchData() override {}
  ICtx* BorrowContext() const override { return nullptr; }
  std::uint32_t GetNbrFramesPerStep() const override { return 1; }
  bool IsFinished() const override { return false; }
  bool IsLimitExceeded() const override { return false; }
  void Stop() noexcept override { isStopped_ = true; }
  bool IsStopped() const noexcept override { return isStopped_; }
  bool AcceptsBatches() const override { return true; }

 private:
  struct Node {
    std::int64_t score;
    std::uint32_t state;
  };

  void PassOn() noexcept;

  ScoreSource& scores_;
  const FrameArray& frames_;
  std::uint32_t entryPenalty_;
  std::uint32_t startScore_;
  // The boundary state where chains begin, the units of all chains, and the boundary state where
  // they end.
  std::vector<Node> nodes_;
  std::vector<std::size_t> chainEnds_;  // the node behind the last one of each chain
  std::int64_t best_ = 0;
  std::uint32_t frameValues_ = 0;  // what was taken off the scores of each frame, added up
  std::uint32_t nextFrame_ = 0;
  bool isStopped_ = false;
};

}  // namespace tessal

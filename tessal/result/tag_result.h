// The result of a forced alignment: where words and acoustic states lie.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "tessal/distance/utterance/tag_result.h"
#include "tessal/result/result.h"

namespace tessal {

class TagResult final : public IResult, public ITagResult {
 public:
  // `scoreTotals` as ITagResult::BorrowScoreTotals tells.
  TagResult(std::size_t maxHypotheses, std::vector<std::uint32_t> scoreTotals, Ref<ICtx> context)
      : maxHypotheses_(maxHypotheses),
        scoreTotals_(std::move(scoreTotals)),
        context_(std::move(context)) {}

  // The first record is the header. False when the result has as many hypotheses as it may.
  [[nodiscard]] bool AddHypothesis(std::vector<TagRecord> records);

  std::size_t GetNbrHypotheses() const override { return hypotheses_.size(); }
  std::span<const TagRecord> BorrowHypothesis(std::size_t n) const override;
  std::span<const std::uint32_t> BorrowScoreTotals() const override { return scoreTotals_; }

  ICtx* BorrowCtx() const override { return context_.get(); }
  Times GetTimesMs() const override;
  FxFrames GetFxFrameIndices() const override;

 private:
  std::size_t maxHypotheses_;
  std::vector<std::vector<TagRecord>> hypotheses_;
  std::vector<std::uint32_t> scoreTotals_;
  Ref<ICtx> context_;
};

}  // namespace tessal

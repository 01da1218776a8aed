// What an utterance means in the terms of a table: its rows that match the recognised words.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tessal/result/fm_interpretation.h"
#include "tessal/result/hypothesis.h"
#include "tessal/result/json/json_result.h"

namespace tessal {

class IFMSemResult {
 public:
  virtual ~IFMSemResult() = default;

  virtual std::size_t GetNbrInterpretations() const = 0;
  // REQUIRES: n < GetNbrInterpretations(). Good until the result is changed.
  virtual const FMInterpretation& BorrowInterpretation(std::size_t n) const = 0;
  // Of the grammar; null: there is none.
  virtual const std::string* GetStartRule() const = 0;

  // Sets all times from the frames.
  virtual void MapFrames(const IFrameMapper& mapper) = 0;
};

class FMSemResult : public JSONTreeResult, public IFMSemResult {
 public:
  // `context` may be null.
  explicit FMSemResult(Ref<ICtx> context) : context_(std::move(context)) {}

  // --- building ---
  void AddInterpretation(FMInterpretation interpretation);
  void SetStartRule(std::optional<std::string> name);

  // Puts the lowest score first, if `limit` is below 1000.
  void SortInterpretations(std::uint32_t limit);

  // --- IFMSemResult ---
  std::size_t GetNbrInterpretations() const override { return interpretations_.size(); }
  const FMInterpretation& BorrowInterpretation(std::size_t n) const override {
    return interpretations_[n];
  }
  const std::string* GetStartRule() const override { return startRule_ ? &*startRule_ : nullptr; }
  void MapFrames(const IFrameMapper& mapper) override;

  // --- IResult ---
  ICtx* BorrowCtx() const override { return context_.get(); }
  // Those of the first interpretation.
  Times GetTimesMs() const override { return times_; }
  FxFrames GetFxFrameIndices() const override;

 protected:
  JSONObject MakeJSONTree() const override;

 private:
  Ref<ICtx> context_;
  std::vector<FMInterpretation> interpretations_;
  std::optional<std::string> startRule_;
  Times times_;
};

}  // namespace tessal

// Results that are a JSON text and nothing else.
#pragma once

#include <string>

#include "tessal/result/json/json_result.h"
#include "tessal/result/json/result_builder.h"

namespace tessal {

class JSONBasicResult : public IResult, public IJSONResult {
 public:
  // `context` may be null. `flag` is what GetFlag() answers.
  JSONBasicResult(std::string text, Times times, Ref<ICtx> context, std::uint32_t flag)
      : text_(std::move(text)), times_(times), context_(std::move(context)), flag_(flag) {}

  // Releasing the text has no effect.
  const std::string& BorrowJSONString() override { return text_; }

  ICtx* BorrowCtx() const override { return context_.get(); }
  Times GetTimesMs() const override { return times_; }
  FxFrames GetFxFrameIndices() const override {
    throw NotSupportedError("This functionality is not supported for JSONBasicResult");
  }
  std::uint32_t GetFlag() const override { return flag_; }

 private:
  std::string text_;
  Times times_;
  Ref<ICtx> context_;
  std::uint32_t flag_;
};

// What a host's own recogniser found. Its flag is the host's: not 0, the search is complete.
class PluginJSONResult final : public JSONBasicResult {
 public:
  using JSONBasicResult::JSONBasicResult;
};

// Takes any JSON object that has a "_resultType", at whatever depth, and keeps its text.
class JSONBasicResultBuilder final : public JSONResultBuilder {
 public:
  std::string_view GetResultType() const override { return "*"; }
  Ref<IResult> Parse(std::string_view text) override;

  // Of the text that was parsed last; nothing when that had none. Of several the last one counts.
  const std::optional<std::string>& GetParsedResultType() const noexcept { return resultType_; }

 private:
  std::optional<std::string> resultType_;
};

}  // namespace tessal

// Turns JSON texts into results and gives them to a result consumer, as a recogniser would.
//
// It is for hosts whose results come from another machine, or that try a consumer without sound.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "tessal/result/json/basic_result.h"
#include "tessal/result/result_consumer_slot.h"

namespace tessal {

class ResultConsumerHub final : public IResultProducer {
 public:
  // `onIdle` is called whenever the consumer waits for the host. It may be empty.
  explicit ResultConsumerHub(std::function<void()> onIdle = {}) : onIdle_(std::move(onIdle)) {}

  void SetResultConsumer(IResultConsumer& consumer) override;
  void ReleaseResultConsumer() override;
  bool HasResultConsumer() const override { return static_cast<bool>(consumer_); }

  // Texts of this builder's result type are read by it. Of two builders for one type the first
  // counts. Null is ignored; a NotSupportedError for a builder that takes any text.
  void AddBuilder(std::unique_ptr<JSONResultBuilder> builder);

  // Makes each text a result, gives them to the consumer as one utterance, and waits until that has
  // done with them. Tells for each text whether it gave a result. A text that its own builder can't
  // read gives none. Without a consumer nothing is read.
  std::vector<bool> PushJSONResults(std::span<const std::string_view> texts);

  // For the texts' problems. The builders that were added have loggers of their own.
  void SetLogger(EventLogger* logger) noexcept { basicBuilder_.SetLogger(logger); }

 private:
  Ref<IResult> Parse(std::string_view text);

  std::function<void()> onIdle_;
  ResultConsumerSlot consumer_;
  JSONBasicResultBuilder basicBuilder_;
  std::vector<std::unique_ptr<JSONResultBuilder>> builders_;
};

}  // namespace tessal

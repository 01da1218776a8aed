/*
 * Reads each text with the basic builder first, which tells its result type, and then again with
 * the first added builder of that type. The results go to the one consumer in the slot, which
 * counts as being called until it has finished, so it can't be released from onIdle.
 */
#include "tessal/result/json/hub.h"

namespace tessal {

void ResultConsumerHub::SetResultConsumer(IResultConsumer& consumer) {
  if (consumer_) throw InconsistentError("A result consumer had already been set");
  // Attached before it is put in the slot, which so stays empty if Attach throws.
  consumer.Attach();
  consumer_.Set(consumer);
}

void ResultConsumerHub::ReleaseResultConsumer() {
  if (!consumer_) return;
  if (consumer_.IsBeingCalled()) throw StateError(0, "The result consumer is being called");
  consumer_->Release();
  consumer_.Take();
}

void ResultConsumerHub::AddBuilder(std::unique_ptr<JSONResultBuilder> builder) {
  if (builder == nullptr) return;
  if (builder->GetResultType() == basicBuilder_.GetResultType()) {
    throw NotSupportedError(
        "Trying to add a generic builder: only dedicated builders should be added");
  }
  builders_.push_back(std::move(builder));
}

Ref<IResult> ResultConsumerHub::Parse(std::string_view text) {
  Ref<IResult> result = basicBuilder_.Parse(text);
  if (!result) return nullptr;
  for (const auto& builder : builders_) {
    if (builder->GetResultType() == basicBuilder_.GetParsedResultType()) {
      // There is no way back to the basic result: when this builder refuses the text, the text
      // gives nothing.
      return builder->Parse(text);
    }
  }
  return result;
}

std::vector<bool> ResultConsumerHub::PushJSONResults(std::span<const std::string_view> texts) {
  std::vector<bool> hasResult(texts.size());
  if (!consumer_) return hasResult;
  const ResultConsumerSlot::Call consumer(consumer_);
  bool hasBegun = false;
  for (std::size_t i = 0; i < texts.size(); ++i) {
    Ref<IResult> result = Parse(texts[i]);
    if (!result) continue;
    hasResult[i] = true;
    // Begun only with the first result, so a consumer hears nothing of a push whose texts all
    // fail.
    if (!hasBegun) consumer->BeginResults();
    hasBegun = true;
    consumer->PushResult(std::move(result));
  }
  if (!hasBegun) return hasResult;

  consumer->EndResults();
  for (;;) {
    const IResultConsumer::Status status = consumer->PollStatus();
    if (status == IResultConsumer::Status::Finished) return hasResult;
    if (status == IResultConsumer::Status::WantsEvent && onIdle_) onIdle_();
  }
}

}  // namespace tessal

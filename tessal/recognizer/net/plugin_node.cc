#include "tessal/recognizer/net/plugin_node.h"

namespace tessal {

void PluginNode::Start() {
  ForwardNode::Start();
  plugin_.Reset();  // the last utterance may have ended with a cancel whose result nobody wanted
  hasHeard_ = false;
  isCancelled_ = false;
}

// Once in an utterance.
void PluginNode::Cancel() {
  if (isCancelled_) return;
  plugin_.Cancel(decoder_->IsStopped());
  isCancelled_ = true;
}

void PluginNode::Handle(const NodeCommand& command) {
  if (const auto* const end = std::get_if<EndUtterance>(&command)) {
    decoder_->Finish();
    if (!end->beginsAnew) Cancel();
  } else if (std::holds_alternative<FirstFrame>(command)) {
    plugin_.Event(0);
    hasHeard_ = hearsSamples_;
  }
  ForwardNode::Handle(command);
}

void PluginNode::Finish() {
  if (!isFinished_) StepFrames(0, 0);  // what the host didn't take yet
  ForwardNode::Finish();
  // Who has heard neither a beginning nor an end would never answer.
  if (!isFinished_ && (!hasHeard_ || decoder_->IsStopped())) Cancel();
}

bool PluginNode::IsReadyToReport() {
  if (isFinished_) return false;
  // Until it has heard something, it could only answer to the last utterance.
  if ((hasHeard_ || isCancelled_) && plugin_.HasResult()) return true;
  if (areAllDone_) plugin_.Sleep();
  return false;
}

void PluginNode::Report() {
  Ref<IResult> result = plugin_.FetchResult();
  if (result->GetFlag() != 0) {
    decoder_->Finish();
    decoder_->ReleaseSearchData();
    isFinished_ = true;
  }
  Send(ResultReported{std::move(result)});
}

}  // namespace tessal

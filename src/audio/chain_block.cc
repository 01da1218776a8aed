/*
 * Joins an audio stage to its consumer and guards the order of calls: wiring and closing are
 * refused during an utterance, and frames are refused outside one. A frame that passes the checks
 * is timed and handed to the stage's own Push.
 */
#include "audio/chain_block.h"

#include "platform/error.h"

namespace tessal {

void ChainBlock::CheckRunning() const {
  if (!isRunning_) throw StateError(GetState(), "No utterance is running");
}

void ChainBlock::CheckNotRunning() const {
  if (isRunning_) throw StateError(GetState(), "An utterance is running");
}

void ChainBlock::SetConsumer(AudioConsumer& consumer) {
  CheckNotRunning();
  if (consumer_ != nullptr) throw StateError(GetState(), "A consumer is there already");
  consumer.Open();
  // The consumer is open by now, so a failure must close it again; consumer_ is set last and stays
  // null then.
  try {
    if (const AudioType* const type = BorrowOutputType()) consumer.SetAudioType(*type);
    node_.AddLink(consumer.BorrowProcessingNode(), ProcessingNode::Link::Consumers);
  } catch (...) {
    consumer.Close();
    throw;
  }
  consumer_ = &consumer;
}

void ChainBlock::ReleaseConsumer() {
  CheckNotRunning();
  if (consumer_ == nullptr) throw StateError(GetState(), "No consumer is there");
  consumer_->Close();
  node_.RemoveLink(consumer_->BorrowProcessingNode(), ProcessingNode::Link::Consumers);
  consumer_ = nullptr;
}

void ChainBlock::Open() {
  if (isOpen_ || isRunning_) throw StateError(GetState(), "It is open already");
  isOpen_ = true;
}

void ChainBlock::Close() {
  CheckNotRunning();
  if (!isOpen_) throw StateError(GetState(), "It isn't open");
  SetAudioType(AudioType());
  isOpen_ = false;
}

PushResult ChainBlock::PushData(std::span<const std::byte> frame) {
  CheckRunning();
  // An empty frame passes every time: it lets the stage carry on after a result that asked for
  // more, when real audio is refused.
  if (!frame.empty() && (frame.size() != inputFrameBytes_ || isMoreWanted_)) {
    throw InternalError(0x7de65079, "Not one frame of audio");
  }
  const NodeTimer timer(node_);
  const PushResult result = Push(frame);
  isMoreWanted_ = result.more && !result.ended;
  return result;
}

}  // namespace tessal

/*
 * Attaches one consumer to a block, starts it and passes frames to the block's own Push, refusing
 * calls that come at the wrong time. While SetConsumer, ReleaseConsumer or PushData is busy, the
 * slot counts as at work: a consumer may stop the block from inside, but can't release it or close
 * it there. PushData also remembers whether the last answer said `more`, since no new frame may
 * come before that is done.
 */
#include "tessal/audio/chain_block.h"

#include "tessal/platform/error.h"

namespace tessal {

void ChainBlock::Require(bool holds, const char* message, std::uint32_t id) const {
  if (holds) return;
  if (id != 0) throw InternalError(id, message);
  throw StateError(GetState(), message);
}

void ChainBlock::CheckReady(std::uint32_t id) const {
  CheckNotRunning(id);
  Require(isOpen_, "It isn't open", id);
  Require(consumer_ != nullptr, "No consumer is there", id);
}

void ChainBlock::SetConsumer(AudioConsumer& consumer) {
  CheckNotRunning();
  Require(consumer_ == nullptr, "A consumer is there already");
  const auto work = consumer_.BeginWork();
  consumer.Open();
  try {
    if (const AudioType* const type = BorrowOutputType()) consumer.SetAudioType(*type);
    node_.AddLink(consumer.BorrowProcessingNode(), ProcessingNode::Link::Consumers);
  } catch (...) {
    consumer.Close();
    throw;
  }
  // Set only when nothing can fail any more: if a step above throws, the block still has no
  // consumer.
  consumer_ = &consumer;
}

void ChainBlock::ReleaseConsumer() {
  CheckNotRunning();
  Require(consumer_ != nullptr, "No consumer is there");
  const auto work = consumer_.BeginWork();
  consumer_->Close();
  node_.RemoveLink(consumer_->BorrowProcessingNode(), ProcessingNode::Link::Consumers);
  consumer_ = nullptr;
}

void ChainBlock::Open() {
  Require(!isOpen_, "It is open already");
  isOpen_ = true;
}

void ChainBlock::Close() {
  CheckNotRunning();
  Require(isOpen_, "It isn't open");
  SetAudioType(AudioType());
  isOpen_ = false;
}

void ChainBlock::StartWith(AudioConsumer& consumer) {
  BeginRunning();
  try {
    consumer.Start();
  } catch (...) {
    EndRunning();
    throw;
  }
}

PushResult ChainBlock::PushData(std::span<const std::byte> frame) {
  CheckRunning();
  Require(!consumer_.IsAtWork(), "It is at work already");
  if (!frame.empty() && (frame.size() != inputFrameBytes_ || isMoreWanted_)) {
    throw InternalError(0x7de65079, "Not one frame of audio");
  }
  const NodeTimer timer(node_);
  const auto work = consumer_.BeginWork();
  PushResult result = Push(frame);
  // A Stop from inside may leave Push with an answer that sounds as if the utterance went on. The
  // whole answer is replaced, so its event is dropped, too.
  if (!isRunning_ && !result.ended) result = {.ended = EndCode::Aborted};
  isMoreWanted_ = result.more && !result.ended;
  return result;
}

}  // namespace tessal

#include "tessal/audio/splitter.h"

#include <algorithm>
#include <utility>

#include "tessal/audio/passed_params.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"

namespace tessal {

Splitter::Splitter(std::uint32_t maxNrConsumers, EndMode endMode)
    : maxNrConsumers_(maxNrConsumers), endMode_(endMode), node_("Splitter", this) {
  if (maxNrConsumers == 0) throw ArgError("maxNrConsumers");
}

std::uint32_t Splitter::GetState() const noexcept {
  if (isRunning_) return kSplitterRunning;
  if (isOpen_) return consumers_.empty() ? kSplitterOpen : kSplitterReady;
  return consumers_.empty() ? kSplitterClosed : kSplitterClosedWithConsumers;
}

void Splitter::Require(bool holds, const char* message) const {
  if (!holds) throw StateError(GetState(), message);
}

void Splitter::SetEndMode(EndMode endMode) {
  CheckNotRunning();
  endMode_ = endMode;
}

void Splitter::AddConsumer(AudioConsumer& consumer) {
  CheckNotRunning();
  if (consumers_.size() >= maxNrConsumers_) throw LimitError("Too many consumers");
  const ScopedValue work(isAtWork_, true);
  consumer.Open();
  try {
    if (type_.HasFormat()) consumer.SetAudioType(type_);
    consumers_.reserve(consumers_.size() + 1);
    node_.AddLink(consumer.BorrowProcessingNode(), ProcessingNode::Link::Consumers);
  } catch (...) {
    consumer.Close();
    throw;
  }
  consumers_.push_back({.block = &consumer, .hasEnded = true});  // until the next start
}

void Splitter::RemoveConsumer(AudioConsumer& consumer) {
  CheckNotRunning();
  const auto found = std::ranges::find_if(
      consumers_, [&consumer](const Consumer& other) { return other.block.get() == &consumer; });
  if (found == consumers_.end()) throw ArgError("pConsumerItf");
  const ScopedValue work(isAtWork_, true);
  consumer.Close();
  node_.RemoveLink(consumer.BorrowProcessingNode(), ProcessingNode::Link::Consumers);
  consumers_.erase(found);
}

void Splitter::RemoveAllConsumers() {
  CheckNotRunning();
  while (!consumers_.empty()) RemoveConsumer(*consumers_.back().block.get());
}

void Splitter::SetAudioType(const AudioType& type) {
  CheckNotRunning();
  const ScopedValue work(isAtWork_, true);
  type_ = type;
  for (Consumer& consumer : consumers_) consumer.block->SetAudioType(type);
}

void Splitter::Open() {
  Require(!isOpen_, "It is open already");
  isOpen_ = true;
}

void Splitter::Close() {
  CheckNotRunning();
  Require(isOpen_, "It isn't open");
  SetAudioType(AudioType());
  isOpen_ = false;
}

void Splitter::Start() {
  CheckNotRunning();
  Require(isOpen_, "It isn't open");
  Require(!consumers_.empty(), "No consumer is there");
  if (!type_.HasFormat()) throw InternalError(0x7de650b4, "No format of audio");
  utterance_ = Utterance();
  const ScopedValue work(isAtWork_, true);
  std::size_t nbrStarted = 0;
  try {
    for (Consumer& consumer : consumers_) {
      consumer = {consumer.block};
      consumer.block->Start();
      ++nbrStarted;
      consumer.block->PassParam(kBehindSplitter, 0);
    }
  } catch (...) {
    FirstFailure ignored;
    for (std::size_t i = 0; i < nbrStarted; ++i) {
      ignored.Try([&] { consumers_[i].block->Stop(); });
    }
    throw;
  }
  isRunning_ = true;
  if (std::ranges::any_of(consumers_, &Consumer::hasEnded)) Stop();  // as one of them wanted
}

// Between utterances it concerns those who wait for the next one.
void Splitter::Stop() {
  if (!std::exchange(isRunning_, false)) {
    for (Consumer& consumer : consumers_) consumer.hasEnded = false;
  }
  FirstFailure failure;
  // Each may change the list, or begin the next utterance.
  while (!isRunning_) {
    const auto next = std::ranges::find(consumers_, false, &Consumer::hasEnded);
    if (next == consumers_.end()) break;
    next->hasEnded = true;
    failure.Try([&] { next->block->Stop(); });
  }
  failure.Throw();
}

void Splitter::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  if (utterance_.hasData) throw InternalError(0x7de650b3, "Too late for a frame offset");
  utterance_.nbrPushed = frames;
  ForEachLive([&](Consumer& consumer) {
    if (!consumer.hasStopped) consumer.block->SetFrameOffset(frames);
  });
}

void Splitter::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  if (notice == Notice::Withdrawn) utterance_.hasData = false;
  if (IsEnd(notice)) {
    utterance_.isEndNotified = true;
  }
  ForEachLive([&](Consumer& consumer) { consumer.block->Notify(notice, value); });
}

void Splitter::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  ForEachLive([&](Consumer& consumer) { consumer.block->ReportEvent(observation, a, b); });
}

void Splitter::PassParam(ParamId id, ParamValue value) {
  CheckRunning();
  if (utterance_.hasData) throw InternalError(0x8de8f2c3, "Too late for a parameter");
  if (id == kBehindSplitter) {  // the consumers know it since the start
    utterance_.isBehindSplitter = true;
    return;
  }
  ForEachLive([&](Consumer& consumer) { consumer.block->PassParam(id, value); });
}

AudioEvent Splitter::MakeEvent(std::uint32_t bits) {
  return {bits, type_.Timing().FramesToMs(utterance_.nbrPushed), this};
}

void Splitter::ServeConsumers(std::span<const std::byte> frame) {
  Utterance& u = utterance_;
  bool isRestarting = false;
  u.isMoreWanted = false;
  for (Consumer& consumer : consumers_) {
    if (consumer.hasEnded) continue;
    const PushResult answer =
        consumer.block->PushData(consumer.hasStopped ? std::span<const std::byte>() : frame);
    AudioEvent event = answer.event;
    const auto take = [&event](std::uint32_t bit) {
      const bool isSet = (event.bits & bit) != 0;
      event.bits &= ~bit;
      return isSet;
    };
    if (answer.more && !answer.ended) u.isMoreWanted = true;
    if (take(kEventRestarting)) consumer.restarts = isRestarting = true;
    if (take(kEventUtteranceEnd)) consumer.hasStopped = true;
    if (take(kEventAllSearchesDone)) consumer.isDone = true;
    if (event) u.events.push_back(event);
    if (!answer.ended) continue;
    consumer.hasEnded = u.isAnyEnded = true;
    if (!u.firstEnded) u.firstEnded = answer.ended;
  }
  if (!isRestarting) return;
  for (Consumer& consumer : consumers_) {
    if (!consumer.restarts && !consumer.hasEnded) consumer.block->Notify(Notice::Restarted, 0);
    consumer.restarts = false;
  }
}

void Splitter::CheckEnds() {
  Utterance& u = utterance_;
  const auto isOver = [](const Consumer& consumer) {
    return consumer.hasEnded || consumer.hasStopped;
  };
  if (endMode_ == EndMode::EndAll && std::ranges::any_of(consumers_, isOver)) {
    for (Consumer& consumer : consumers_) {
      if (isOver(consumer)) continue;
      consumer.block->Notify(Notice::Ended, 0);
      consumer.hasStopped = true;
    }
  } else if (endMode_ == EndMode::StopWhenIdle && u.isAnyEnded && !u.isMoreWanted) {
    for (Consumer& consumer : consumers_) {
      if (consumer.hasEnded) continue;
      consumer.hasEnded = true;
      consumer.block->Stop();
    }
  }
  if (!u.isEndRaised && std::ranges::all_of(consumers_, isOver)) {
    u.isEndRaised = true;
    // Before all others: until the producer hears of it, it goes on feeding audio.
    u.events.push_front(MakeEvent(kEventUtteranceEnd));
  }
  const auto isDone = [](const Consumer& consumer) { return consumer.hasEnded || consumer.isDone; };
  if (!u.areAllDone && (u.isEndRaised || u.isEndNotified) &&
      std::ranges::all_of(consumers_, isDone)) {
    u.areAllDone = true;
    if (u.isBehindSplitter) {
      u.events.push_back(MakeEvent(kEventAllSearchesDone));
    } else {
      ForEachLive([](Consumer& consumer) { consumer.block->Notify(Notice::AllSearchesDone, 0); });
    }
  }
}

PushResult Splitter::PushData(std::span<const std::byte> frame) {
  CheckRunning();
  Require(!isAtWork_, "It is at work already");
  const NodeTimer timer(node_);
  const ScopedValue work(isAtWork_, true);
  Utterance& u = utterance_;
  if (!frame.empty()) {
    ++u.nbrPushed;
    u.hasData = true;
  }
  // What was said goes first.
  if (u.events.empty()) {
    ServeConsumers(frame);
    if (isRunning_) CheckEnds();
    if (!isRunning_) return {.ended = EndCode::Aborted};
  }
  PushResult result;
  if (!u.events.empty()) {
    result.event = u.events.front();
    u.events.pop_front();
  }
  result.more = !u.events.empty() || u.isMoreWanted;
  if (u.events.empty() && std::ranges::all_of(consumers_, &Consumer::hasEnded)) {
    result.ended = u.firstEnded;
    result.more = false;
    isRunning_ = false;
  }
  return result;
}

}  // namespace tessal

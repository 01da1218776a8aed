// What a recogniser does between Start and the end of an utterance.
//
//   a frame comes     it is kept for the searches, which begin once there is speech
//   the nodes step    what they report becomes results, events and further searches; see
//                     result_collection.cc
//   the answer        has one event at most: the others wait for the next calls
//
// The chain may end, withdraw or stop the utterance at any time. The last searches may go on after
// its end, and the next utterance may begin without a new Start.
#include <algorithm>
#include <utility>

#include "tessal/audio/frontend/front_end_params.h"
#include "tessal/audio/passed_params.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/platform/scoped_value.h"
#include "tessal/recognizer/recognizer.h"

namespace tessal {
namespace {

NBestResult::TimeoutState TimeoutOf(Notice notice) noexcept {
  using enum NBestResult::TimeoutState;
  return notice == Notice::NoSpeech        ? NoSpeech
         : notice == Notice::SourceTimeout ? SourceTimeout
         : notice == Notice::LongestSpeech ? Stopped
                                           : None;
}

}  // namespace

void Recognizer::StartUtterance() {
  earlierFrames_ += utterance_.nbrFrames;
  utterance_ = Utterance();
  utterance_.restarts = autoRestart_ != 0;
  mapper_.SetFrameOffset(Base());
  extraNodes_.clear();
  kept_.clear();
  choice_.reset();
  network_->frames.Clear();
  if (network_->proxy) {
    network_->proxy->SetMeanAdaptation(meanAdaptation_);
    network_->proxy->SetScoreReplay(1);
  }
  nodes_ = SearchNodeList();
  utterance_.hasPhoneLoop = network_->phoneLoop && UsesPhoneLoop();
  if (utterance_.hasPhoneLoop) nodes_.Add(network_->phoneLoop);
  for (const Ref<DecoderNode>& node : network_->contextNodes) nodes_.Add(node);
}

// What the chain says during the utterance.

void Recognizer::RequireNoResultYet() const {
  RequireRunning();
  if (state_ != RECSTATE_RUNNING) throw StateError(state_, "Results have come already");
}

void Recognizer::RequireNoFrameYet() const {
  RequireNoResultYet();
  if (utterance_.nbrFrames + earlierFrames_ != 0) throw InternalError(0x7de650a3);
}

void Recognizer::SetFrameOffset(std::uint32_t frames) {
  RequireNoFrameYet();
  frameOffset_ = frames;
  mapper_.SetFrameOffset(Base());
}

void Recognizer::PassParam(ParamId id, ParamValue value) {
  RequireNoFrameYet();
  const auto toCalculator = [&](std::uint8_t param) {
    if (network_->proxy) network_->proxy->SetParam(param, value);
  };
  switch (id) {
    case kWaitForConfirmedSpeech:
      waitsForConfirmedSpeech_ = value != 0;
      break;
    case kFxFrameStep:
      toCalculator(DISTCALCPROXY_PARAM_FRAMESTEP);
      break;
    case kFxBatches:
      toCalculator(DISTCALCPROXY_PARAM_NETWORKBATCHING);
      break;
    case kFxAdaptiveStep:
      toCalculator(DISTCALCPROXY_PARAM_REPEATFACTOR);
      break;
    case kAudioBeganMs:
      startTimeMs_ = value;
      if (consumer_) {
        const ScopedValue work(work_, Work::Searches);
        consumer_->SetUtteranceValue(value);
      }
      break;
    case kBehindSplitter:
      wantsAllDoneEvent_ = true;
      break;
    default:
      break;
  }
}

void Recognizer::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  RequireRunning();
  switch (observation) {
    case Observation::TrailingSilence:
      if (a >= Base()) {
        markers_.push_back(
            {{a, static_cast<std::uint16_t>(b), static_cast<std::uint16_t>(b >> 16)}, false});
      }
      return;
    case Observation::SpeechConfirmed:
    case Observation::SpeechResumed:
      if (waitsForConfirmedSpeech_) confirmedFrames_.push_back(a);
      if (observation == Observation::SpeechConfirmed) return;
      if (markers_.empty()) {
        nodes_.Broadcast(SpeechResumed{});
      } else {
        markers_.back().wasResumed = true;
      }
      return;
  }
  throw InternalError(0x94c2a50f);
}

void Recognizer::Notify(Notice notice, std::uint32_t value) {
  switch (notice) {
    case Notice::Restarted:
    case Notice::Reset:
    case Notice::CountAllFrames:
    case Notice::CountNoFrames:
    case Notice::CountByFrameInfo:
    case Notice::CountAnew:
      return;
    case Notice::AllSearchesDone:
      nodes_.Broadcast(AllSearchesDone{});
      return;
    case Notice::Withdrawn:
      BeginAnew([&] {
        EndUtteranceNow({.beginsAnew = true});
        // The stream goes on as if it began here.
        frameOffset_ = Base() + utterance_.nbrFrames;
        earlierFrames_ = utterance_.nbrFrames = 0;
        StartUtterance();
      });
      return;
    case Notice::EndOfSpeech:
      return EndAt(value > Base() ? value - Base() : 0, notice);
    case Notice::Ended:
      // Frames that come again were all there once.
      if (utterance_.nbrReplayed != 0) {
        RequireRunning();
        utterance_.isEndNotified = true;
        return;
      }
      return EndAt(utterance_.nbrFrames, notice);
    case Notice::SourceTimeout:
    case Notice::NoSpeech:
    case Notice::LongestSpeech:
      return EndAt(utterance_.nbrFrames, notice);
  }
  throw InternalError(0x7de650a5);
}

void Recognizer::EndAt(std::uint32_t frame, Notice notice) {
  RequireRunning();
  if (!utterance_.hasBegun) {
    if (utterance_.isEndNotified) return;  // its empty result may be ready
    // Nothing was searched yet: the utterance ends empty, at its first frame.
    BeginAnew([&] {
      EndUtteranceNow({.beginsAnew = true});
      StartUtterance();
    });
  }
  utterance_.isEndNotified = true;
  utterance_.endCode = EndCodeOf(notice);
  utterance_.timeout = TimeoutOf(notice);
  utterance_.restarts = false;
  nodes_.Broadcast(StopAtFrame{frame});
}

void Recognizer::EndUtteranceNow(EndUtterance command) {
  RequireRunning();
  FirstFailure failure;
  failure.Try([&] { notifier_.Enter(state_, IsSecondPassPending()); });
  failure.Try([&] { nodes_.Broadcast(command); });
  failure.Try([&] { nodes_.FinishAll(); });
  // Also what was kept for a second search that hasn't begun: it locks the grammar.
  for (const Ref<DecoderNode>& node : network_->contextNodes) {
    failure.Try([&] { node->decoder().ReleaseSearchData(); });
  }
  extraNodes_.clear();
  network_->reports.clear();
  utterance_.collected.clear();
  ready_.clear();
  kept_.clear();
  choice_.reset();
  // Nobody can fetch the results any more of which they tell, and what follows has its own end.
  std::erase_if(events_, [](const AudioEvent& event) {
    return (event.bits & (kEventResultReady | kEventUtteranceEnd | kEventOnlyModelFreeLeft |
                          kEventAllSearchesDone)) != 0;
  });
  state_ = RECSTATE_READY;
  failure.Try([&] { notifier_.Exit(command.beginsAnew ? RECSTATE_RUNNING : RECSTATE_READY); });
  failure.Throw();
}

// Another utterance follows at once; when that fails, all is over.
template <class Restart>
void Recognizer::BeginAnew(const Restart& restart) {
  RequireRunning();
  if (IsSearching()) throw StateError(state_, "The searches are at work");
  const ScopedValue work(work_, Work::Searches);
  try {
    restart();
    state_ = RECSTATE_RUNNING;
  } catch (...) {
    state_ = RECSTATE_READY;
    FirstFailure ignored;
    ignored.Try([&] { EndUse(); });
    if (consumer_) ignored.Try([&] { consumer_->Stop(); });
    throw;
  }
}

void Recognizer::Stop() {
  isStopWanted_ = IsSearching();
  if (isStopWanted_ || state_ == RECSTATE_OPEN || state_ == RECSTATE_READY) return;
  RequireRunning();
  wasStopped_ = true;
  FirstFailure failure;
  failure.Try([&] {
    const ScopedValue work(work_, Work::Searches);
    EndUtteranceNow({.beginsAnew = false});
  });
  isStopWanted_ = false;  // whoever was ended may have asked for it once more
  failure.Try([&] { EndUse(); });
  if (consumer_) failure.Try([&] { consumer_->Stop(); });
  failure.Throw();
}

// Frames.

void Recognizer::PushFrame(std::span<const std::byte> frame) {
  if (utterance_.nbrReplayed != 0) {
    --utterance_.nbrReplayed;
  } else {
    if (CountExtra(SearchNode::Type::SecondPass) == 0) {
      bool isConfirmed = !waitsForConfirmedSpeech_;
      while (!confirmedFrames_.empty() &&
             confirmedFrames_.front() <= Base() + utterance_.nbrFrames) {
        confirmedFrames_.pop_front();
        isConfirmed = true;
      }
      if (!utterance_.hasBegun && isConfirmed) {
        nodes_.Broadcast(BeginSearch{});
        nodes_.Broadcast(FirstFrame{});
        utterance_.hasBegun = true;
      }
    }
    ++utterance_.nbrFrames;
  }
  std::byte* to = network_->frames.Append();
  for (const FrameLayout::Part& part : network_->layout.parts) {
    to = std::ranges::copy(frame.subspan(part.offset, part.size), to).out;
  }
}

void Recognizer::SendMarkers() {
  while (!markers_.empty() && markers_.front().silence.start <= Base() + utterance_.nbrFrames) {
    Marker marker = markers_.front();
    markers_.pop_front();
    if (marker.silence.start < Base()) continue;
    marker.silence.start -= Base();
    nodes_.Broadcast(marker.silence);
    if (marker.wasResumed) nodes_.Broadcast(SpeechResumed{});
  }
}

void Recognizer::QueueEvent(std::uint32_t bits, std::uint32_t frame, AudioEventSource* source) {
  events_.push_back(
      {bits, inputType_.Timing().FramesToMs(frame + Base()), source != nullptr ? source : this});
}

void Recognizer::EndResults() {
  consumer_->EndResults();
  utterance_.isLastDelivered = !wasStopped_;
}

void Recognizer::PollConsumer() {
  if (!consumer_ || !consumer_->TakesPart()) {
    utterance_.isConsumerFinished = true;
    return;
  }
  // An utterance may also end behind a result that wasn't the last one, or without any.
  if (nodes_.empty() && ready_.empty() && !utterance_.isLastDelivered) EndResults();
  if (wasStopped_) return;
  const IResultConsumer::Status status = consumer_->PollStatus();
  if (wasStopped_) return;
  if (status == IResultConsumer::Status::WantsEvent) {
    QueueEvent(kEventResultConsumer, utterance_.resultFrame, consumer_->GetEventSource());
  }
  if (status == IResultConsumer::Status::Finished ||
      (!consumer_->IsPending() && utterance_.isLastDelivered)) {
    utterance_.isConsumerFinished = true;
  }
}

// What the chain wants to know once searches are over.
void Recognizer::TellEnds() {
  const std::uint32_t nbrContexts = NbrContexts();
  Utterance& utterance = utterance_;
  if (utterance.nbrEndReports == nbrContexts && !utterance.areAllReported) {
    if (!utterance.restarts) QueueEvent(kEventUtteranceEnd, utterance.largestEnd);
    utterance.areAllReported = true;
  }
  const bool isOver = utterance.isEndNotified || utterance.areAllReported;
  const std::uint32_t nbrWithModel = NbrContextsWithModel();
  const std::uint32_t nbrSearched = utterance.nbrFinished - utterance.nbrFinishedPlugins;
  if (!isOver || nbrSearched != nbrWithModel) return;
  if (!utterance.isAllDoneTold) {
    if (wantsAllDoneEvent_) {
      QueueEvent(kEventAllSearchesDone, utterance.nbrFrames);
    } else {
      nodes_.Broadcast(AllSearchesDone{});
    }
    utterance.isAllDoneTold = true;
  }
  if (nbrWithModel < nbrContexts && !utterance.isOnlyPluginsLeftTold) {
    QueueEvent(kEventOnlyModelFreeLeft, utterance.nbrFrames);
    utterance.isOnlyPluginsLeftTold = true;
  }
}

// Returns whether they had a turn: else there are events that must be told first.
bool Recognizer::StepSearches(std::span<const std::byte> frame) {
  const ScopedValue work(work_, Work::Searches);
  if (state_ == RECSTATE_RESULTREADY) {
    state_ = RECSTATE_RUNNING;  // the result is gone, also when something fails from here on
    AfterResult();
  }
  if (!events_.empty() || isStopWanted_) return false;
  if (!frame.empty()) PushFrame(frame);
  SendMarkers();
  // Until all frames have come again, only second searches can go on: what the others have heard
  // isn't there.
  nodes_.Step(utterance_.nbrReplayed != 0 ? kSecondPassPriority : 0);
  if (!network_->reports.empty()) CollectReports();
  return true;
}

// What was found. The host may end the utterance in each of its functions.
void Recognizer::TellConsumer() {
  if (!ready_.empty()) {
    std::uint32_t bits = kEventResultReady;
    if (utterance_.restarts) bits |= kEventRestarting;
    if (utterance_.hasTimeoutResult) bits |= kEventTimeout;
    QueueEvent(bits, utterance_.resultFrame);
    DeliverResult();
  }
  if (!wasStopped_) PollConsumer();
  if (!wasStopped_) TellEnds();
}

PushResult Recognizer::PushData(std::span<const std::byte> frame) {
  const NodeTimer timer(node_);
  RequireWaiting();
  if (!frame.empty() && (frame.size() != network_->layout.inputBytes || !events_.empty())) {
    throw InternalError(0x7d100008, "Not one frame");
  }
  const ScopedValue work(work_, Work::Results);
  wasStopped_ = false;
  notifier_.Enter(state_, IsSecondPassPending());
  FirstFailure failure;
  failure.Try([&] {
    const bool hadTurn = !isStopWanted_ && !wasStopped_ && StepSearches(frame);
    if (hadTurn && !isStopWanted_) TellConsumer();
  });
  if (isStopWanted_) failure.Try([&] { Stop(); });  // nobody else completes it
  failure.Throw();
  PushResult answer;
  if (!wasStopped_) answer = EndCall();
  notifier_.Exit(wasStopped_ ? RECSTATE_RUNNING : state_);
  if (!wasStopped_) return answer;
  // With the next utterance it goes on, if the host has begun one.
  return IsRunning() ? PushResult() : PushResult{.ended = EndCode::Aborted};
}

// What the caller hears, and what the utterance waits for now.
PushResult Recognizer::EndCall() {
  PushResult answer;
  if (!events_.empty()) {
    answer.event = events_.front();
    events_.pop_front();
  }
  state_ = RECSTATE_RUNNING;
  if ((answer.event.bits & kEventResultReady) != 0) {
    state_ = RECSTATE_RESULTREADY;
  } else if (utterance_.isAdapting) {
    state_ = RECSTATE_ADAPTING;
  } else if (nodes_.empty() && ready_.empty()) {
    if (!utterance_.isConsumerFinished) {
      state_ = RECSTATE_WAITCONSUMER;
    } else if (events_.empty()) {
      if (utterance_.restarts) {
        RestartByItself(answer);
      } else {
        answer.ended = utterance_.endCode.value_or(EndCode::EndOfAudio);
        EndUse();
        state_ = RECSTATE_READY;
      }
    }
  }
  answer.more = !answer.ended && NeedsAnotherCall();
  return answer;
}

void Recognizer::RestartByItself(PushResult& answer) {
  StartUtterance();
  nodes_.Broadcast(BeginSearch{});
  QueueEvent(kEventAutoRestarted, 0);
  if (answer.event) return;
  answer.event = events_.front();
  events_.pop_front();
}

bool Recognizer::NeedsAnotherCall() const noexcept {
  if (!events_.empty() || !ready_.empty() || state_ != RECSTATE_RUNNING) return true;
  if (CountExtra(SearchNode::Type::SecondPass) != 0) return utterance_.nbrReplayed == 0;
  if (utterance_.nbrBackward != 0 || CountExtra(SearchNode::Type::Result) != 0) return true;
  if (utterance_.nbrEndReports < NbrContexts() && !utterance_.isEndNotified) return false;
  // Only plugins are left, which nobody can hurry.
  return utterance_.nbrFinished - utterance_.nbrFinishedPlugins != NbrContextsWithModel() ||
         utterance_.nbrFinished >= NbrContexts();
}

bool Recognizer::IsSecondPassPending() const noexcept {
  return CountExtra(SearchNode::Type::SecondPass) != 0 && utterance_.nbrBackward == 0;
}

void Recognizer::StartReplay() {
  if (state_ != RECSTATE_RUNNING && state_ != RECSTATE_RESULTREADY) {
    throw StateError(state_, "No search is running");
  }
  utterance_.nbrReplayed = utterance_.nbrFrames;
  network_->frames.Clear();
  // What was scored in the first search doesn't hold for frames that are made anew.
  if (network_->proxy) network_->proxy->SetScoreReplay(0);
}

}  // namespace tessal

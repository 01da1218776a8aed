// What a front end does between Start and the end of an utterance.
//
//   a frame comes     the lead-in is left out, the frame cut anew; it goes to the network
//   the network runs  what it finds becomes events for the producer and notices for the consumer
//   features come     one frame of them a call goes to the consumer
//
// The end has three steps. It is decided: by the network, by the consumer, or because the audio is
// over. Then the frames that are on their way come out. Only then the consumer hears of it.
#include <algorithm>
#include <cstring>
#include <utility>

#include "tessal/audio/frontend/fx.h"
#include "tessal/audio/passed_params.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/fxnet/graph/front_end_graph.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"

namespace tessal {

bool Fx::IsListening() const noexcept { return graph_->isWaiting() || graph_->isInSpeech(); }

void Fx::StartConsumer() {
  auto& answers = utterance_.consumer;
  answers.hasEnded = answers.wantsMore = answers.hasDecided = false;
  consumer_->Start();
  try {
    consumer_->PassParam(kWaitForConfirmedSpeech, 1);
    consumer_->PassParam(kFxFeatureStage, Param(kFxFeatureStage) & 0xffff);
    consumer_->PassParam(kFxLongMemory, Param(kFxLongMemory));
    consumer_->PassParam(kFxContinuous, Param(kFxContinuous));
    consumer_->PassParam(kFxFrameStep, Param(kFxFrameStep) & 0xffff);
    for (const ParamId id : {kFxBatches, kFxAdaptiveStep, kFxStepThreshold}) {
      consumer_->PassParam(id, Param(id));
    }
    if (isResetRequested_) {
      consumer_->Notify(Notice::Reset, 0);
      isResetRequested_ = false;
    }
  } catch (...) {
    FirstFailure ignored;
    ignored.Try([&] { consumer_->Stop(); });
    throw;
  }
}

void Fx::Start() {
  CheckReady();
  CheckHasModel();
  if (!config_.problem.empty()) throw InconsistentError(config_.problem);
  if (!config_.outputType.HasFormat()) throw InternalError(0x7de6507e, "No format of features");
  utterance_ = Utterance();
  utterance_.nextTimerMs = options_.timerPeriodMs;
  utterance_.isContinuous = Param(kFxContinuous) != 0;
  frameOffset_ = nbrSkipped_ = 0;
  events_.clear();
  passedParams_.clear();
  heldNotice_.reset();
  wantsMore_ = false;
  config_.reframer.Clear();
  pcm_.Reset();
  const bool keepsLeadIn = Param(kFxKeepsLeadIn) != 0;
  leadIn_.Start(keepsLeadIn);
  utterance_.hasBegun = keepsLeadIn;
  graph_->Start();
  // A host may hear of the start from the searches: it can't change anything any more.
  const auto work = consumer_.BeginWork();
  BeginRunning();
  try {
    LogTiming(kEventFxStarts);
    if (isRunning_) StartConsumer();
  } catch (...) {
    EndRunning();
    graph_->Stop();
    throw;
  }
}

void Fx::Stop() {
  CheckRunning();
  EndRunning();
  graph_->Stop();
  if (!utterance_.consumer.hasEnded) consumer_->Stop();
}

void Fx::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  const std::uint32_t offset = config_.reframer.isActive()
                                   ? config_.networkType().Timing().SamplesToFrames(
                                         config_.receivedType.Timing().FramesToSamples(frames))
                                   : frames;
  frameOffset_ = offset + nbrSkipped_;
}

void Fx::PassParam(ParamId id, ParamValue value) {
  CheckRunning();
  consumer_->PassParam(id, value);
  passedParams_.emplace_back(id, value);
}

void Fx::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  if (!utterance_.consumer.hasEnded) consumer_->ReportEvent(observation, a, b);
}

void Fx::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  switch (notice) {
    case Notice::Restarted:
    case Notice::AllSearchesDone:
      if (!utterance_.consumer.hasEnded) consumer_->Notify(notice, value);
      break;
    case Notice::Ended:
    case Notice::SourceTimeout:
    case Notice::NoSpeech:
    case Notice::LongestSpeech:
      // An utterance that ends already isn't disturbed. If another one follows, that one is told.
      if (config_.reframer.HasFrame() || utterance_.end.isNear) {
        heldNotice_ = {notice, value};
      } else {
        EndInput(notice);
      }
      break;
    case Notice::CountAllFrames:
    case Notice::CountByFrameInfo:
      workingMode_ = notice;
      break;
    case Notice::CountNoFrames:
      utterance_.timeoutCount = 0;
      workingMode_ = notice;
      break;
    case Notice::CountAnew:
      utterance_.timeoutCount = 0;
      if (graph_->isWaiting() || graph_->isInSpeech()) graph_->RestartSpeechRun();
      break;
    default:
      throw InternalError(0x7de6507f, "Not for a front end");
  }
}

void Fx::EndInput(Notice notice) {
  utterance_.isContinuous = false;
  graph_->MarkEnded();
  Finish(notice);
}

void Fx::Finish(std::optional<Notice> notice) {
  Utterance& u = utterance_;
  if (!u.end.isAnnounced) {
    RaiseEvent(
        u.isContinuous || u.consumer.wantsAnother ? kEventUtteranceRestarts : kEventUtteranceEnd,
        u.nbrPushed);
    u.end.isAnnounced = true;
  }
  if (u.end.isNear) return;
  u.end.isNear = true;
  u.end.notice = notice;
  u.hasBegun = true;
}

// What the searches behind are told about the end. One that has decided by itself isn't told; its
// next utterance is, if there is no more audio for it.
void Fx::DeliverEnd() {
  Utterance& u = utterance_;
  if (u.consumer.hasDecided) return;
  const std::optional<Notice> notice = std::exchange(u.end.notice, std::nullopt);
  if (!notice) return;
  // A sound that was cut off before it was taken for speech is none.
  const bool isUnconfirmed = u.phase == Phase::Started;
  if (isUnconfirmed && (notice == Notice::SourceTimeout || notice == Notice::Ended)) {
    consumer_->Notify(Notice::Withdrawn, 0);
  }
  consumer_->Notify(*notice, notice == Notice::EndOfSpeech ? frameOffset_ + u.end.frame : 0);
}

// Input.

void Fx::CountTowardTimeout(std::span<const std::byte> frame) {
  Utterance& u = utterance_;
  if (workingMode_ == Notice::CountAllFrames) {
    ++u.timeoutCount;
    return;
  }
  const bool isSpeech = workingMode_ != Notice::CountByFrameInfo ||
                        (config_.layout.frameInfoKind != 0 && config_.layout.SaysSpeech(frame));
  u.timeoutCount = isSpeech ? 0 : u.timeoutCount + 1;
}

void Fx::AppendFrame(std::span<const std::byte> frame) {
  Utterance& u = utterance_;
  ++u.nbrPushed;
  if (options_.timerPeriodMs != 0) {
    const std::uint32_t now = config_.networkType().Timing().FramesToMs(u.nbrPushed);
    if (now >= u.nextTimerMs) {
      RaiseEvent(kEventFrameTimer, u.nbrPushed);
      while (u.nextTimerMs <= now) u.nextTimerMs += options_.timerPeriodMs;
    }
  }
  const auto append = [&](HostInput input, const AudioType::Place& place) {
    if (std::byte* const to = graph_->Append(input)) {
      std::memcpy(to, frame.data() + place.offset, place.Bytes());
    }
  };
  append(HostInput::Samples, config_.layout.samples);
  if (config_.layout.speechProbKind != 0) append(HostInput::SpeechProb, config_.layout.speechProb);
  if (config_.layout.frameInfoKind != 0) append(HostInput::FrameInfo, config_.layout.frameInfo);

  if (u.phase == Phase::Confirmed) return;
  const std::uint32_t timeout = options_.timeoutMs != 0
                                    ? config_.networkType().Timing().MsToFrames(options_.timeoutMs)
                                    : kNoFrame;
  const bool isTooLate = u.phase == Phase::NoSpeech && u.timeoutCount > timeout;
  CountTowardTimeout(frame);
  if (!isTooLate) return;
  RaiseEvent(kEventTimeout, u.nbrPushed);
  u.consumer.wantsAnother = false;
  EndInput(Notice::NoSpeech);
}

// The sound has only begun now: all before it was nothing.
void Fx::RestartBehindLeadIn() {
  Utterance& u = utterance_;
  if (u.nbrPushed == 0 || u.hasBegun) return;
  frameOffset_ += u.nbrPushed;
  const std::uint32_t passedMs = config_.networkType().Timing().FramesToMs(u.nbrPushed);
  u.nextTimerMs -= std::min(u.nextTimerMs, passedMs);
  u.speechStart = u.nbrPushed = u.timeoutCount = 0;
  graph_->StartAnew();
  pcm_.Restart();
  if (u.phase == Phase::NoSpeech) return;
  // One that has decided ends by itself, or has already.
  if (!u.consumer.hasDecided) consumer_->Notify(Notice::Withdrawn, 0);
  u.due.withdrawal = u.due.confirmation = u.due.frameOffset = u.isStartPending = false;
  u.phase = Phase::NoSpeech;
  RaiseEvent(kEventSpeechWithdrawn, 0);
}

PushResult Fx::Push(std::span<const std::byte> frame) {
  LogTiming(kEventFxBlockBegins);
  const PushResult result = PushReframed(frame);
  LogTiming(kEventFxBlockEnds);
  if (result.ended) LogTiming(kEventFxEnds);
  return result;
}

PushResult Fx::PushReframed(std::span<const std::byte> frame) {
  std::span<const std::byte> network = frame;
  if (config_.reframer.isActive() && !wantsMore_) {
    if (!frame.empty()) config_.reframer.Push(frame);
    network = config_.reframer.HasFrame() ? config_.reframer.Take() : std::span<const std::byte>();
  }
  PushResult result = PushNetworkFrame(network);
  wantsMore_ = result.more;
  if (!isRunning_) return result;
  if (config_.reframer.HasFrame()) {
    result.more = true;
  } else if (heldNotice_ && !utterance_.end.isNear) {
    const auto [notice, value] = *std::exchange(heldNotice_, std::nullopt);
    Notify(notice, value);
    result.more = true;
  }
  return result;
}

PushResult Fx::PushNetworkFrame(std::span<const std::byte> frame) {
  Utterance& u = utterance_;
  if (!frame.empty() && leadIn_.isDetecting()) SkipLeadIn(frame);
  const bool hadEvents = !events_.empty();
  if (!frame.empty() && !u.end.isNear && isRunning_) AppendFrame(frame);

  // Nothing new is made for a consumer that is still busy with the last frame.
  if (IsListening() && (!u.consumer.wantsMore || u.consumer.hasDecided)) RunGraph();
  // A call brings at most one event, so the consumer waits until there is room for its own.
  if (!hadEvents && !u.consumer.hasEnded) ServeConsumer(NextFeatures());
  if (!isRunning_) return {};  // what follows is for the next utterance
  // Nobody wants the rest, but the network has only ended when all of it was taken.
  if (u.consumer.hasDecided) {
    while (graph_->Pull(HostOutput::Features) != nullptr) {
    }
  }
  if (IsListening() && (graph_->HasEnded(HostOutput::Features) || u.end.isWithoutSpeech)) {
    graph_->Rest();
  }
  if (!IsListening()) DeliverEnd();
  return EndCall();
}

void Fx::SkipLeadIn(std::span<const std::byte> frame) {
  const AudioType::Place& place = config_.layout.samples;
  std::vector<std::int16_t> samples(place.count);
  std::memcpy(samples.data(), frame.data() + place.offset, place.Bytes());
  const std::optional<std::uint32_t> skipped = leadIn_.Push(samples);
  if (!skipped) return;
  if (*skipped != 0) {
    nbrSkipped_ = *skipped;
    RestartBehindLeadIn();
  }
  utterance_.hasBegun = true;
}

std::span<const std::byte> Fx::NextFeatures() {
  if (!graph_->isInSpeech() || utterance_.consumer.wantsMore) return {};
  const std::byte* const data = graph_->Pull(HostOutput::Features);
  if (data == nullptr) return {};
  if (std::exchange(utterance_.due.frameOffset, false)) {
    consumer_->SetFrameOffset(frameOffset_ + utterance_.speechStart);
  }
  return {data, graph_->GetFeatureBytes()};
}

// What the producer hears. The utterance is over once everybody has said all; another one may
// follow at once.
PushResult Fx::EndCall() {
  Utterance& u = utterance_;
  PushResult result;
  if (!events_.empty()) {
    result.event = events_.front();
    events_.pop_front();
  }
  const bool isWaitingForConsumer = u.consumer.wantsMore || u.consumer.hasDecided;
  result.more = !events_.empty() || u.isStartPending || u.end.isNear ||
                ((!IsListening() || isWaitingForConsumer) && !u.consumer.hasEnded);
  if (events_.empty() && !IsListening() && u.consumer.hasEnded) {
    if (u.isContinuous || u.consumer.wantsAnother) {
      Restart();
      u.consumer.wantsAnother = false;
    } else {
      result.ended = EndCode::EndOfSpeech;
      result.more = false;
      EndRunning();
      graph_->Stop();
    }
  }
  return result;
}

void Fx::RunGraph() {
  const bool hasWorked = graph_->Run();
  for (const FrontEndReport& report : graph_->reports()) Handle(report);
  if (utterance_.isStartPending) utterance_.isStartPending = hasWorked;
  SendPendingNotices();
  KeepAudio();
}

void Fx::Handle(const FrontEndReport& report) {
  Utterance& u = utterance_;
  switch (report.kind) {
    case FrontEndReport::Kind::GainWanted:
      RaiseEvent(kEventGainRequested, report.frame);
      requestedGain_ = static_cast<std::uint16_t>(report.value);
      break;
    case FrontEndReport::Kind::SignalCondition:
      RaiseEvent(kEventSignalCondition, report.frame);
      u.signalCondition = report.value;
      break;
    case FrontEndReport::Kind::SpeechStarted:
      u.speechStart = report.frame;
      RaiseEvent(kEventSpeechStart, report.frame);
      u.due.frameOffset = u.isStartPending = true;
      u.phase = Phase::Started;
      break;
    case FrontEndReport::Kind::OnsetWithdrawn:
      RaiseEvent(kEventSpeechWithdrawn, report.frame);
      u.due.withdrawal = true;
      pcm_.Restart();
      u.phase = Phase::NoSpeech;
      break;
    case FrontEndReport::Kind::SpeechConfirmed:
      RaiseEvent(kEventSpeechConfirmed, u.speechStart);
      u.due.confirmation = true;
      u.confirmedAt = report.frame;
      u.phase = Phase::Confirmed;
      break;
    case FrontEndReport::Kind::EndDecided:
      RaiseEvent(kEventEndOfSpeech, report.frame);
      break;
    case FrontEndReport::Kind::Silence:
      if (!u.consumer.hasEnded) {
        consumer_->ReportEvent(Observation::TrailingSilence, frameOffset_ + report.frame,
                               report.value2 << 16 | (report.value & 0xffff));
      }
      break;
    case FrontEndReport::Kind::SpeechResumed:
      if (!u.consumer.hasEnded) {
        consumer_->ReportEvent(Observation::SpeechResumed, frameOffset_ + report.frame, 0);
      }
      break;
    case FrontEndReport::Kind::SpeechEnded:
      u.end.frame = report.frame;
      Finish(Notice::EndOfSpeech);
      break;
    case FrontEndReport::Kind::LongestSpeech:
      RaiseEvent(kEventTimeout, report.frame);
      Finish(Notice::LongestSpeech);
      break;
    case FrontEndReport::Kind::EndedInSilence:
      u.end.isWithoutSpeech = true;
      break;
  }
}

void Fx::SendPendingNotices() {
  Utterance& u = utterance_;
  if (u.consumer.hasDecided) return;
  if (std::exchange(u.due.withdrawal, false)) consumer_->Notify(Notice::Withdrawn, 0);
  if (u.due.confirmation && u.hasBegun) {
    u.due.confirmation = false;
    consumer_->ReportEvent(Observation::SpeechConfirmed, frameOffset_ + u.confirmedAt,
                           frameOffset_ + u.speechStart);
  }
}

void Fx::KeepAudio() {
  const std::size_t count = config_.modelFrameShift;
  // There is nothing above 4000 Hz that a filter would have to take out.
  const bool isHalved = pcm_.GetSamplingFrequency() == 8000 &&
                        config_.networkType().GetNominalSamplingFrequency() == 16000;
  std::vector<std::int16_t> half;
  while (const std::byte* const data = graph_->Pull(HostOutput::Samples)) {
    const std::span samples(reinterpret_cast<const std::int16_t*>(data), count);
    if (!isHalved) {
      pcm_.Append(samples);
      continue;
    }
    half.clear();
    for (std::size_t i = 0; i + 1 < count; i += 2) half.push_back(samples[i]);
    pcm_.Append(half);
  }
}

void Fx::ServeConsumer(std::span<const std::byte> features) {
  Utterance& u = utterance_;
  const PushResult answer = consumer_->PushData(features);
  u.consumer.hasEnded = answer.ended.has_value();
  u.consumer.wantsMore = answer.more;
  AudioEvent event = answer.event;
  if ((event.bits & kEventAnotherFollows) != 0) u.consumer.wantsAnother = true;
  const bool isEnd = (event.bits & kEventUtteranceEnd) != 0;
  if ((isEnd || u.consumer.hasEnded) && !u.consumer.hasDecided) {
    u.consumer.hasDecided = true;
    if (Param(kFxIgnoresEndOfSearch) == 0 || u.consumer.wantsAnother) {
      if (u.isContinuous || u.consumer.wantsAnother) {
        Finish(std::nullopt);
        if (isEnd) {
          const std::uint32_t frame = config_.outputType.Timing().MsToNearestFrame(
              event.timeMs, frameOffset_ + u.nbrPushed);
          graph_->EndAt(frame - std::min(frame, frameOffset_));
        } else if (IsListening()) {
          graph_->EndAt(u.nbrPushed);  // it doesn't say where
        }
      } else {
        graph_->Stop();
        Finish(std::nullopt);
      }
    }
  }
  event.bits &= ~static_cast<std::uint32_t>(kEventUtteranceEnd);
  if (event) events_.push_back(event);
}

// The next utterance in the same stream.
void Fx::Restart() {
  Utterance& u = utterance_;
  const bool isOver = u.consumer.wantsAnother && u.end.isNear &&
                      (u.end.notice == Notice::SourceTimeout || u.end.notice == Notice::NoSpeech ||
                       u.end.notice == Notice::Ended);
  u.phase = Phase::NoSpeech;
  u.timeoutCount = 0;
  u.due = {};
  u.end.isAnnounced = false;
  StartConsumer();
  for (const auto& [id, value] : passedParams_) consumer_->PassParam(id, value);
  consumer_->SetFrameOffset(frameOffset_ + u.nbrPushed);
  // Until here the host could fetch the audio of the last one.
  pcm_.Reset();
  u.speechStart = 0;
  if (isOver || !isRunning_) return;  // it only hears that the audio has ended
  u.end.isNear = false;
  graph_->Continue();
}

}  // namespace tessal

// How a run takes turns between the two halves of the chain: those who make features of audio, and
// those who search them. Each step does a little of one of them; what happened says which is next.
//
//   Fetch -> Feed ... -> Fetch      as long as there is audio, and room between the halves
//               |
//               +-> Search          when it is nearly full, the host has no audio yet, or the next
//               |                   utterance has begun
//               +-> Drain           when the audio is over
#include <algorithm>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"

namespace tessal {

enum class SingleThreadRec::Pull {
  Done,
  Feed,
  Flush,  // the searches have ended, the front end has not
  Fetch,
  FetchForFlush,
  Search,
  SearchWhileWaiting,  // for the host's audio
  Drain,
  Stop,
  Play,  // a recording
};

struct SingleThreadRec::Run {
  const RunSetup& setup;
  Pull next = Pull::Fetch;
  const void* block = nullptr;  // fetched and not returned
  bool hasStarted = false;      // pfstop is due
  bool isAudioOver = false;     // the host isn't asked any more
  bool hasEnded = false;        // an event has said so
  bool areOnlyPluginsLeft = false;
  std::uint32_t lastMs = 0;
};

namespace {

void Check(std::uint32_t failure, const char* function) {
  if (failure != 0) throw CallbackError(function);
}

void CheckIsComplete(const SingleThreadRecAudioCallbacks& audio) {
  if (audio.pfstart == nullptr || audio.pfstop == nullptr || audio.pfhasdata == nullptr ||
      audio.pffetchdata == nullptr || audio.pfreturndata == nullptr) {
    throw ArgError("A function of SingleThreadRecAudioCallbacks is null");
  }
}

}  // namespace

// Who may run when.

void SingleThreadRec::ProcessAudio(const SingleThreadRecAudioCallbacks& audio, void* user,
                                   RecordedAudio* recording) {
  RequireIdle();
  RequireAudioType();
  Require(Has(kStrHasContexts | kStrIsArmed), "No grammar was added");
  Require(!(Has(kStrHasPlugins) && Has(kStrHasPolledPlugins)), "Plugins came by polling");
  Process({&audio, user, nullptr, nullptr, recording});
}

void SingleThreadRec::ProcessRecording(RecordedAudio& recording) {
  RequireIdle();
  RequireGrammar();
  Require(!Has(kStrIsArmed), "The gate waits for its phrase");
  Require(!Has(kStrHasPlugins | kStrHasPolledPlugins), "Plugins hear no recordings");
  Process({nullptr, nullptr, nullptr, nullptr, &recording});
}

void SingleThreadRec::ProcessNoCtx(const SingleThreadRecAudioCallbacks& audio, void* user,
                                   RecordedAudio* recording) {
  RequireIdle();
  RequireAudioType();
  Require(Has(kStrHasHostSections), "No sections were set");
  Require(!Has(kStrHasContexts | kStrIsArmed), "Grammars were added");
  Process({&audio, user, nullptr, nullptr, recording});
}

void SingleThreadRec::ProcessPollCtx(const SingleThreadRecAudioCallbacks& audio, void* user,
                                     const SingleThreadRecPollCallbacks& poll, void* pollUser,
                                     RecordedAudio* recording) {
  RequireIdle();
  RequireAudioType();
  Require(Has(kStrHasHostSections), "No sections were set");
  Require(!Has(kStrHasModelContexts | kStrHasPolledPlugins | kStrIsPolling),
          "Grammars were added already");
  Process({&audio, user, &poll, pollUser, recording});
}

// Whatever fails: the host gets its block back and is told to stop, and the chain is ready for the
// next run.
void SingleThreadRec::Process(const RunSetup& setup) {
  if (setup.audio != nullptr) CheckIsComplete(*setup.audio);
  Run run{setup};
  Set(kStrIsProcessing, true);
  Set(kStrIsPolling, setup.poll != nullptr);
  isAnnounced_ = false;
  enoughOf_.reset();
  wordAudio_.clear();
  FirstFailure failure;
  failure.Try([&] {
    BeginRun(run);
    Loop(run);
    EndRun(run);
  });
  if (failure) StopChain();
  failure.Try([&] { tap_.ReleaseRecording(); });
  failure.Try([&] { ReturnAudio(run); });
  if (std::exchange(run.hasStarted, false)) {
    failure.Try([&] { Check(setup.audio->pfstop(setup.user), "pfstop"); });
  }
  gate_.Disarm();
  Set(kStrIsProcessing | kStrIsPolling | kStrIsArmed | kStrHasResult | kStrHasGateResult, false);
  wordAudio_.clear();
  failure.Throw();
}

void SingleThreadRec::BeginRun(Run& run) {
  const RunSetup& setup = run.setup;
  if (setup.audio != nullptr) {
    Check(setup.audio->pfstart(setup.user), "pfstart");
    run.hasStarted = true;
  }
  writer_.SetParam(kContinuesAfterEnd, Has(kStrHasPlugins) ? 1 : 0);
  for (Splitter* const splitter : {&readingSplitter_, &liveSplitter_}) {
    splitter->SetEndMode(GetEndMode());
  }
  // Plugins hear nothing but samples, and among the grammars that are to come may be one.
  if (Has(kStrHasPlugins | kStrIsPolling) && fx_.GetParam(kFxKeepsSamples) == 0) {
    fx_.SetParam(kFxKeepsSamples, 1);
  }
  if (!fx_.IsConsistent()) {
    const Ref<FxNNSections> sections = hostSections_ ? hostSections_ : GetCommonSections();
    if (sections) fx_.SetFxConfig(*sections);
  }
  UpdateBuffer();
  if (setup.audio == nullptr) {
    tap_.SetRecording(*setup.recording);
    tap_.StartPlayback();
    run.next = Pull::Play;
  } else {
    if (!Has(kStrIsPolling)) AttachRecording(run);
    source_.Start();
    if (!Has(kStrIsPolling)) reader_.Start();
  }
  if (!Has(kStrIsPolling) && consumer_) {
    consumer_->BeginResults();
    isAnnounced_ = true;
  }
}

void SingleThreadRec::AttachRecording(const Run& run) {
  if (run.setup.recording == nullptr) return;
  tap_.SetRecording(*run.setup.recording, RecordPlaybackTap::Keeps::AllUtterances);
}

// What becomes of the other searches once one has a result is decided between recognisers as it is
// within them. Without grammars nobody else searches: there is only who ends the utterance.
Splitter::EndMode SingleThreadRec::GetEndMode() const {
  // By FirstResultAction.
  constexpr Splitter::EndMode kModes[] = {Splitter::EndMode::GoOn, Splitter::EndMode::EndAll,
                                          Splitter::EndMode::StopWhenIdle};
  if (!Has(kStrHasModelContexts | kStrIsPolling)) return Splitter::EndMode::GoOn;
  return kModes[GetParam(REC_PARAM_FIRSTRESULT_ACTION)];
}

void SingleThreadRec::Loop(Run& run) {
  while (run.next != Pull::Done) {
    if (Has(kStrIsPolling)) PollContexts(run);
    eventUtterance_ = tap_.GetNbrUtterances();
    HandleEvent(run, Step(run));
    if (run.next != Pull::Done && run.next != Pull::Stop && setup_.events.pfadvance != nullptr) {
      std::uint32_t goesOn = 1;
      Check(setup_.events.pfadvance(setup_.user, &goesOn), "pfadvance");
      if (goesOn == 0) run.next = Pull::Stop;
    }
    if (enoughOf_ && Has(kStrIsPolling)) {
      Set(kStrIsPolling, false);
      run.next = Pull::Stop;
    }
  }
}

void SingleThreadRec::EndRun(Run& run) {
  if (std::exchange(isAnnounced_, false)) consumer_->Stop();
  // Hosts hear of the end once, however it came.
  if (!run.hasEnded) CallEvent(kEventUtteranceEnd, run.lastMs);
}

void SingleThreadRec::PollContexts(Run& run) {
  const bool isFinal = (Has(kStrHasPlugins) && run.areOnlyPluginsLeft && run.hasEnded) ||
                       run.next == Pull::Search || run.next == Pull::Drain;
  const SingleThreadRecPollCallbacks& poll = *run.setup.poll;
  if (poll.pfpollctx == nullptr) throw InternalError(0x825e1090, "No pfpollctx");
  ICtx* const* contexts = nullptr;
  std::uint32_t count = 0;
  Check(poll.pfpollctx(run.setup.pollUser, isFinal ? 1 : 0, &contexts, &count), "pfpollctx");
  if (count == 0) {
    if (isFinal) {
      run.next = Pull::Stop;
    } else if (run.next == Pull::SearchWhileWaiting) {
      run.next = Pull::Fetch;
    }
    return;
  }
  const std::span polled(contexts, count);
  for (ICtx* const context : polled) {
    if (context == nullptr) throw ArgError("hCtx : There is no context");
    if (context->BorrowAcMod() == nullptr && Has(kStrHasPlugins)) {
      throw NotSupportedError(
          "Plugin Contexts can only be added using zr_RecAddCtx or "
          "zr_SingleThreadRecProcessPollCtx, "
          "not both.");
    }
  }
  const std::size_t nbrBefore = contexts_.size();
  try {
    for (ICtx* const context : polled) Load(Ref<ICtx>(context), true);
  } catch (...) {
    UnloadFrom(nbrBefore);
    throw;
  }
  AttachRecording(run);
  Set(kStrIsPolling, false);
  readingSplitter_.SetEndMode(GetEndMode());
  reader_.Start();
}

// Steps.

AudioEvent SingleThreadRec::Step(Run& run) {
  switch (run.next) {
    case Pull::Feed:
      return StepSource(run, false);
    case Pull::Flush:
      return StepSource(run, true);
    case Pull::Fetch:
      FetchAudio(run, false);
      return {};
    case Pull::FetchForFlush:
      FetchAudio(run, true);
      return {};
    case Pull::Search:
    case Pull::SearchWhileWaiting:
    case Pull::Drain:
      return StepReader(run);
    case Pull::Stop:
      StopAudio(run);
      return {};
    case Pull::Play: {
      const auto result = tap_.PlaybackStep();
      if (result.ended) run.next = Pull::Done;
      return result.event;
    }
    case Pull::Done:
      break;
  }
  throw InternalError(0x7de650af, "The run is over");
}

AudioEvent SingleThreadRec::StepSource(Run& run, bool isAfterEnd) {
  const AudioSource::Answer answer = source_.Process();
  if (isAfterEnd && StartsAgain()) {
    isAfterEnd = false;
    run.next = Pull::Feed;
  }
  if (isAfterEnd) {
    if (answer.ended) {
      run.next = Pull::Done;
    } else if (answer.wantsData) {
      run.next = Pull::FetchForFlush;
    }
  } else if (answer.ended) {
    run.next = Pull::Drain;
  } else if ((answer.event.bits & kEventNearlyFull) != 0 || reader_.IsBehind()) {
    run.next = Pull::Search;
  } else if (answer.wantsData) {
    run.next = HasAudio(run) ? Pull::Fetch : Pull::SearchWhileWaiting;
  } else if (Has(kStrHasPlugins) && !Has(kStrIsArmed | kStrIsPolling)) {
    run.next = Pull::Search;
  }
  return answer.event;
}

// A front end that listens on may have begun another utterance before or after the searches have
// ended.
bool SingleThreadRec::StartsAgain() {
  if (!reader_.HasNewUtterance()) return false;
  reader_.Start();
  return true;
}

AudioEvent SingleThreadRec::StepReader(Run& run) {
  const MThreadBufReader::Answer answer = reader_.Process();
  const bool hasEnded = answer.ended.has_value();
  switch (run.next) {
    case Pull::Search:
      // An utterance that is over is finished first: somebody waits for its result. But recognisers
      // of the host take their time.
      if (hasEnded) {
        run.next = Pull::Flush;
      } else if (!reader_.IsBehind() || Has(kStrHasPolledPlugins)) {
        run.next = Pull::Feed;
      }
      break;
    case Pull::SearchWhileWaiting:
      if (hasEnded) {
        run.next = Pull::FetchForFlush;
      } else if (HasAudio(run) || answer.isIdle) {
        run.next = Pull::Fetch;
      }
      break;
    default:
      if (hasEnded) {
        if (!StartsAgain()) run.next = Pull::Done;
      } else if (reader_.IsWaiting()) {
        run.next = Pull::Stop;  // the gate stayed closed: nothing will come
      }
      break;
  }
  return answer.event;
}

// Audio.

bool SingleThreadRec::HasAudio(const Run& run) {
  if (run.isAudioOver) return true;
  std::uint32_t hasData = 0;
  Check(run.setup.audio->pfhasdata(run.setup.user, &hasData), "pfhasdata");
  return hasData != 0;
}

void SingleThreadRec::ReturnAudio(Run& run) {
  const void* const block = std::exchange(run.block, nullptr);
  if (block == nullptr) return;
  Check(run.setup.audio->pfreturndata(run.setup.user, block), "pfreturndata");
}

void SingleThreadRec::FetchAudio(Run& run, bool isAfterEnd) {
  run.next = isAfterEnd ? Pull::Flush : Pull::Feed;
  ReturnAudio(run);
  std::uint64_t size = 0;
  if (!run.isAudioOver) {
    const void* block = nullptr;
    Check(run.setup.audio->pffetchdata(run.setup.user, &block, &size), "pffetchdata");
    run.block = block;
    if ((block == nullptr) != (size == 0)) throw ArgError("pAudioFrame");
  }
  if (size == 0) {
    source_.EndOfData();
    run.isAudioOver = true;
    if (!isAfterEnd && std::exchange(run.hasStarted, false)) {
      Check(run.setup.audio->pfstop(run.setup.user), "pfstop");
    }
    return;
  }
  const std::span samples(static_cast<const std::byte*>(run.block), size);
  source_.PushData(samples);
  // A grammar that is still to come hears all from the beginning, too.
  if ((HasUserWords() || Has(kStrIsPolling)) && type_.IsSampleOnlyStream()) {
    wordAudio_.insert(wordAudio_.end(), samples.begin(), samples.end());
  }
}

void SingleThreadRec::StopAudio(Run& run) {
  run.next = Pull::Done;
  const std::uint32_t state = source_.GetState();
  if (state == AUDIOSRCSTATE_WAITINGFORDATA || state == AUDIOSRCSTATE_HASDATA) source_.Stop();
  const bool wasReading = reader_.GetState() == kReaderRunning;
  if (wasReading) reader_.Stop();
  if (tap_.GetState() == RecordPlaybackTap::kPlaying) {
    tap_.StopPlayback();
  } else if (!wasReading && consumer_ && run.setup.poll == nullptr) {
    consumer_->Stop();
    isAnnounced_ = false;
  }
  if (reader_.GetState() == kReaderReady) reader_.SkipPendingUtterances();
}

// After a failure: nobody is to remember this run.
void SingleThreadRec::StopChain() {
  FirstFailure ignored;
  const std::uint32_t state = source_.GetState();
  if (state == AUDIOSRCSTATE_WAITINGFORDATA || state == AUDIOSRCSTATE_HASDATA) {
    ignored.Try([&] { source_.Stop(); });
  }
  if (reader_.GetState() == kReaderRunning) ignored.Try([&] { reader_.Stop(); });
  ignored.Try([&] { tap_.StopPlayback(); });
  if (std::exchange(isAnnounced_, false)) ignored.Try([&] { consumer_->Stop(); });
  if (reader_.GetState() == kReaderReady) ignored.Try([&] { reader_.SkipPendingUtterances(); });
}

// Events.

void SingleThreadRec::CallEvent(std::uint32_t bits, std::uint32_t timeMs) {
  if (setup_.events.pfevent == nullptr) return;
  Check(setup_.events.pfevent(setup_.user, bits, timeMs), "pfevent");
}

void SingleThreadRec::HandleEvent(Run& run, AudioEvent event) {
  if (enoughOf_ == eventUtterance_) {
    event.bits &= ~static_cast<std::uint32_t>(kEventResultReady);
  }
  if ((event.bits & kEventOnlyModelFreeLeft) != 0) {
    event.bits &= ~static_cast<std::uint32_t>(kEventOnlyModelFreeLeft);
    run.areOnlyPluginsLeft = true;
  }
  if (!event) return;
  if (event.timeMs != 0xFFFFFFFF) run.lastMs = std::max(run.lastMs, event.timeMs);
  if ((event.bits & kEventResultReady) != 0) {
    resultSource_ = event.source;
    Set(kStrHasResult, true);
  }
  if ((event.bits & kEventGateOpened) != 0) {
    Set(kStrIsArmed, false);
    Set(kStrHasGateResult, true);
  }
  CallEvent(event.bits, event.timeMs);
  Set(kStrHasResult | kStrHasGateResult, false);
  if ((event.bits & kEventUtteranceEnd) == 0) return;
  run.hasEnded = run.isAudioOver = true;
  ReturnAudio(run);
  if (std::exchange(run.hasStarted, false)) {
    Check(run.setup.audio->pfstop(run.setup.user), "pfstop");
  }
}

}  // namespace tessal

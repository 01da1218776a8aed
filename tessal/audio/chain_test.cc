// A whole chain, from the blocks of a sound card to features, through a stream of utterances.
#include "tessal/audio/chain.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/audio/audio_input_tap.h"
#include "tessal/audio/backend/backend_feature_extractor.h"
#include "tessal/audio/frontend/fx.h"
#include "tessal/audio/source/audio_source.h"
#include "tessal/audio/splitter.h"
#include "tessal/audio/sub_sampler.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/testing/event_names.h"
#include "tessal/testing/test_sound.h"

namespace tessal {
namespace {

using Samples = std::vector<std::int16_t>;

// Wires source, converter, front end and splitter to two recording consumers, with a back end that
// can be put in later, and plays one utterance at a time through Hear. Members are destroyed in
// reverse order, so each producer goes before the consumer it is attached to.
struct Chain {
  Chain() {
    authoring::ModelSpec spec;
    mixtures.FillIn(spec);
    spec.frontEnd.frameShift = 192;
    spec.frontEnd.lda.emplace();
    spec.frontEnd.lda->nbrOutputs = kDims;
    spec.frontEnd.lda->weights.assign(kDims * 103, 20);
    model = authoring::LoadModel(spec);
    frontEnd.SetFxConfig(model->BorrowFxNNSections());
    splitter.AddConsumer(consumer);
    splitter.AddConsumer(other);
    // Hear needs this copy of the audio: it reads from FetchPCMAudio where the copy begins.
    frontEnd.SetParam(ZR_FX_PARAM_ENABLEFETCHPCMAUDIO, 1);
    frontEnd.SetConsumer(splitter);
    converter.SetConsumer(frontEnd);
    source.SetConsumer(converter);
    // The tables are built for 16 kHz only, so audio of 8000 Hz has to be brought up to that
    // before it reaches the front end.
    converter.SetParam(kUpsamplingEnabled, 1);
    converter.SetOutputRate(16000);
    // No producer is attached to the tap that would open it.
    tap.Open();
    SetRate(16000);
  }
  // The splitter changes its producer. Attaching opens a consumer and releasing closes it, so the
  // front end has to let go of the splitter before the back end takes it.
  void InsertBackEnd() {
    frontEnd.ReleaseConsumer();
    backEnd.AttachAcMod(model);
    backEnd.SetConsumer(splitter);
    frontEnd.SetConsumer(backEnd);
  }
  // The defaults give frames of 192 samples, or 384 bytes, at 16000 Hz, which matches the frame
  // shift of the model. The tap gets the same format even while it isn't used, so a later row can
  // switch to it.
  void SetRate(std::uint32_t hz, std::uint32_t msPerFrame = 12) {
    rate = hz;
    type.Reset();
    type.SetPCM16(hz, msPerFrame);
    source.SetAudioType(type);
    tap.SetAudioType(type);
  }

  // Returns the events. `nbrCalls`: then the host stops; 0: never.
  std::string Hear(const Samples& samples, int nbrCalls = 0) {
    consumer.log.clear();
    consumer.frames.clear();
    frontEnd.LoadSession(nullptr);  // what it has learnt of the speaker isn't the question
    source.Start();
    if (usesTap) {
      // This also runs before the tap's first Start, so the tap has to accept a Stop when nothing
      // runs.
      tap.Stop();  // the last utterance may have ended before its audio
      tap.Start();
      tap.SetFrameOffset(frameOffset);
    }
    std::string trace;
    auto audio = std::as_bytes(std::span(samples));
    while (true) {
      // One call of Process may follow several blocks or none: the source is fed until it no
      // longer asks.
      while (source.GetState() == AUDIOSRCSTATE_WAITINGFORDATA) {
        if (usesTap) {
          FeedFromTap(audio);
        } else if (audio.empty()) {
          // This has to take the source out of its waiting state, or the loop wouldn't end.
          source.EndOfData();
        } else {
          // Blocks of 1000 bytes hold whole samples but not whole frames: a frame has 384, 640 or
          // 192 bytes in the rows below. So the source has to put frames together across blocks.
          source.PushData(audio.first(std::min<std::size_t>(audio.size(), 1000)));
          audio = audio.subspan(std::min<std::size_t>(audio.size(), 1000));
        }
      }
      const AudioSource::Answer answer = source.Process();
      if (answer.event) trace += testing::NamesOf(answer.event.bits) + " ";
      // Any noise may look like speech at first.
      constexpr std::string_view kNothing = "speech withdrawn ";
      // Looking after each event removes false starts one by one: "speech withdrawn speech
      // confirmed " becomes "speech confirmed ".
      if (trace.ends_with(kNothing)) trace.resize(trace.size() - kNothing.size());
      if (answer.ended == EndCode::Aborted) return trace + "- stopped";
      if (answer.ended) {
        // The log has to finish with the notice of the end and its value. From "Notice0/220" this
        // takes 220 as the frame and "Notice0" as the end.
        const std::size_t frame = consumer.log.rfind('/') + 1;
        end = consumer.log.substr(consumer.log.rfind("Notice"));
        end.resize(end.rfind('/'));
        endFrame = static_cast<std::uint32_t>(std::stoul(consumer.log.substr(frame)));
        copiedFromMs = frontEnd.FetchPCMAudio().startMs;
        return trace + "- " + testing::NameOf(*answer.ended);
      }
      // Counts calls of Process. With 0 the count goes below zero at once and never meets it. A
      // stopped run leaves `end`, `endFrame` and `copiedFromMs` as the last completed run set
      // them.
      if (--nbrCalls == 0) {
        source.Stop();
        return trace + "- stopped";
      }
    }
  }

  // Frames, and what is said of them, come from a tap at the end of another chain.
  void FeedFromTap(std::span<const std::byte>& audio) {
    const std::size_t frameBytes = type.GetFrameSizeBytes();
    std::span<const std::byte> frame;
    // One call to the tap for each turn: a new frame, nothing when the tap has more to hand on, or
    // nothing after the notice that the audio ended. A rest shorter than a frame is not pushed: of
    // 1000 bytes in frames of 384, the last 232 are left out.
    if (!tapWantsMore && audio.size() >= frameBytes) {
      frame = audio.first(frameBytes);
      audio = audio.subspan(frameBytes);
    } else if (!tapWantsMore) {
      tap.Notify(Notice::Ended, 0);
    }
    const PushResult result = tap.PushData(frame);
    tapWantsMore = result.more && !result.ended;
    // One answer may announce an event and a frame together; the source then gets the event first.
    if ((result.event.bits & kTapHasEvent) != 0) source.HandleEvent(tap.FetchEvent());
    if ((result.event.bits & kTapHasFrame) != 0) {
      const std::span<const std::byte> taken = tap.BorrowFrame();
      // `block` is a member so that the bytes outlive this call. It is filled again only when the
      // source asks for more data.
      block.assign(taken.begin(), taken.end());
      source.PushData(block);
    }
    if (result.ended) source.EndOfData();
  }

  static inline const authoring::FxConfigSpec kSpecs[] = {{.rate = FxRate::Hz16000}};
  const Ref<RandomReader> tables = fst::MakeBufferReader(authoring::BuildFxConfig(kSpecs));
  static constexpr std::uint16_t kDims = 24;
  const authoring::RandomMixtures mixtures{1, 6, 1, kDims};
  Ref<AcMod> model;
  authoring::ChainRecorder consumer, other;
  Splitter splitter{2, Splitter::EndMode::GoOn};
  BackendFeatureExtractor backEnd{tables};
  Fx frontEnd{tables, {.timeoutMs = 2500}};
  SubSampler converter;
  AudioSource source;
  std::uint32_t rate = 0;
  std::string end;  // as the consumer heard of it
  std::uint32_t endFrame = 0;
  std::uint32_t copiedFromMs = 0;  // where the copy of the audio begins
  AudioType type;
  AudioInputTap tap;
  bool usesTap = false, tapWantsMore = false;
  std::uint32_t frameOffset = 0;  // of what comes from the tap
  std::vector<std::byte> block;
};

// 700 ms of pause, then each phrase with 1500 ms of pause behind it. That is longer than the 500
// ms of silence that end an utterance in the tests, so with two phrases the end is found before
// the second.
Samples SayPhrase(std::uint32_t hz, std::initializer_list<std::size_t> phrases) {
  testing::TestSound sound(hz, 1);
  sound.Pause(700);
  for (const std::size_t phrase : phrases) {
    sound.Phrase(phrase);
    sound.Pause(1500);
  }
  return {sound.samples().begin(), sound.samples().end()};
}

// Whatever hosts change between utterances: each sounds as it does to a chain that is made for it
// and has heard nothing before.
TEST(ChainTest, HearsEachUtteranceAsIfItWereItsFirst) {
  struct Row {
    const char* name;
    std::function<void(Chain&)> change;  // stays for the rows that follow
    std::function<std::string(Chain&)> listen;
    const char* expected;
    // The number is that of the Notice which ended the utterance: 0 is EndOfSpeech, 3 Ended, 4
    // SourceTimeout, 5 NoSpeech, 6 LongestSpeech. `endFrame` is the value that came with it, a
    // frame for EndOfSpeech and 0 in the rows with another notice.
    const char* end = "Notice0";
    std::uint32_t endFrame = 220;
    std::uint32_t copiedFromMs = 660;
  };
  const auto nothing = [](Chain&) {};
  const auto phrase = [](Chain& c) { return c.Hear(SayPhrase(c.rate, {17})); };
  const auto twoPhrases = [](Chain& c) { return c.Hear(SayPhrase(c.rate, {17, 3})); };
  // Three seconds of a constant sample, well beyond the source's limit of 1000 ms in the row that
  // uses it.
  const auto pause = [](Chain& c) { return c.Hear(Samples(3 * c.rate, 1)); };
  const auto setFrontEnd = [](ParamId id, ParamValue value) {
    return [=](Chain& c) { c.frontEnd.SetParam(id, value); };
  };
  const Row rows[] = {
      {"all is speech", nothing, phrase, "speech confirmed over - end of speech", "Notice3", 0, 0},
      {"speech is found", setFrontEnd(kFxEndpointing, 1), phrase,
       "speech confirmed over - end of speech", "Notice3", 0, 660},
      {"its end ends the utterance", setFrontEnd(kFxEndSilenceMs, 500), twoPhrases,
       "speech confirmed silence over - end of speech"},
      {"frames of another length", [](Chain& c) { c.SetRate(16000, 20); }, phrase,
       "speech confirmed silence over - end of speech"},
      {"stopped anywhere", nothing,
       [](Chain& c) {
         const Samples samples = SayPhrase(c.rate, {17});
         std::string trace;
         // Stops after 1, 8, 15 and so on up to 113 calls, 17 runs in all. Only the last trace is
         // compared; the runs before it are there to leave the chain stopped at many places. The
         // end that the row expects is still that of the row before.
         for (int calls = 1; calls < 120; calls += 7) trace = c.Hear(samples, calls);
         return trace;
       },
       "speech confirmed - stopped"},
      {"after that", nothing, phrase, "speech confirmed silence over - end of speech"},
      {"nobody speaks for too long", [](Chain& c) { c.source.SetParam(kSourceTimeoutMs, 1000); },
       pause, "over+timeout - end of speech", "Notice4", 0, 0},
      {"and the host doesn't mind", [](Chain& c) { c.source.SetMode(kCountNoFrames); }, phrase,
       "speech confirmed silence over - end of speech"},
      {"another sampling frequency", [](Chain& c) { c.SetRate(8000); }, phrase,
       "speech confirmed silence over - end of speech"},
      {"the chain listens on", setFrontEnd(kFxContinuous, 1), twoPhrases,
       "speech confirmed silence another speech confirmed silence another over - end of speech",
       "Notice3", 0, 0},
      {"until nobody speaks any more",
       [](Chain& c) {
         c.source.SetMode(kCountAllFrames);
         c.source.SetParam(kSourceTimeoutMs, 0);
       },
       [](Chain& c) {
         Samples samples = SayPhrase(c.rate, {17});
         // Five more seconds, 40000 samples at the 8000 Hz still set here, outlast the front end's
         // limit of 2500 ms, so the utterance that began by itself ends with NoSpeech.
         samples.resize(samples.size() + 5 * c.rate, 1);
         return c.Hear(samples);
       },
       "speech confirmed silence another timeout over - end of speech", "Notice5", 0, 0},
      {"one utterance again",
       [](Chain& c) {
         c.frontEnd.SetParam(kFxContinuous, 0);
         c.SetRate(16000);
       },
       twoPhrases, "speech confirmed silence over - end of speech"},
      {"a begin of nothing", nothing,
       [](Chain& c) {
         // 100 ms of zeros shift everything by 8 frames of 12 ms: the end from 220 to 228, the
         // begin of the copy from 660 to 756 ms.
         Samples samples(c.rate / 10);
         const Samples said = SayPhrase(c.rate, {17});
         samples.insert(samples.end(), said.begin(), said.end());
         return c.Hear(samples);
       },
       "speech confirmed silence over - end of speech", "Notice0", 228, 756},
      {"other features", setFrontEnd(kFxOutputMask, 1 << 5 | 1 << 6 | 1 << 17), phrase,
       "speech confirmed silence over - end of speech"},
      {"speech is too long", setFrontEnd(kFxLongestSpeechMs, 400), phrase,
       "speech confirmed timeout over - end of speech", "Notice6", 0, 660},
      {"and all of it counts again", setFrontEnd(kFxLongestSpeechMs, 0), phrase,
       "speech confirmed silence over - end of speech"},
      {"fed by a tap", [](Chain& c) { c.usesTap = true; }, phrase,
       "speech confirmed silence over - end of speech"},
      {"in the middle of a stream, with a back end",
       [](Chain& c) {
         c.frontEnd.SetParam(kFxOutputMask, 0);
         // Frames and times count from the start of the stream: 100 frames of 12 ms move the end
         // from 220 to 320 and the copy from 660 to 1860 ms.
         c.frameOffset = 100;
         c.InsertBackEnd();
       },
       phrase, "speech confirmed silence over - end of speech", "Notice0", 320, 1860},
  };
  Chain stream;
  for (std::size_t i = 0; i < std::size(rows); ++i) {
    SCOPED_TRACE(rows[i].name);
    Chain fresh;
    // The fresh chain gets the changes of all rows so far but hears only this one. The stream has
    // the earlier changes already and has heard every row before, so a difference between the two
    // logs is something left over from an earlier utterance.
    for (std::size_t k = 0; k <= i; ++k) rows[k].change(fresh);
    rows[i].change(stream);
    EXPECT_EQ(rows[i].listen(stream), rows[i].expected);
    EXPECT_EQ(stream.end, rows[i].end);
    // A frame may be on the edge of speech, but for both alike.
    EXPECT_NEAR(stream.endFrame, rows[i].endFrame, 1);
    EXPECT_NEAR(stream.copiedFromMs, rows[i].copiedFromMs, 12);
    EXPECT_EQ(rows[i].listen(fresh), rows[i].expected);
    EXPECT_EQ(stream.consumer.log, fresh.consumer.log);
    EXPECT_TRUE(stream.consumer.frames == fresh.consumer.frames);
  }
}

// A host with one thread may stop the chain in the middle of any call, but not change it there.
TEST(ChainTest, IsStoppedFromInside) {
  Chain chain;
  chain.frontEnd.SetParam(kFxEndpointing, 1);
  chain.frontEnd.SetParam(kFxEndSilenceMs, 500);
  chain.frontEnd.SetParam(kFxContinuous, 1);
  chain.InsertBackEnd();
  const Samples samples = SayPhrase(16000, {17, 3});
  const std::string trace = chain.Hear(samples);
  const std::string log = chain.consumer.log;
  std::size_t nbrCalls = 0, stopAt = 0;
  // Set after the undisturbed run, whose trace and log are the measure for the runs below. Counts
  // the calls that reach the first consumer and stops the source inside the one numbered `stopAt`.
  // The stopped call is still at work then, which is why a new start and changes have to be
  // refused.
  chain.consumer.onCall = [&] {
    if (++nbrCalls != stopAt) return;
    chain.source.Stop();
    EXPECT_THROW(chain.source.Start(), StateError);
    EXPECT_THROW(chain.source.ReleaseConsumer(), StateError);
    EXPECT_THROW(chain.frontEnd.SetParam(kFxEndpointing, 0), StateError);
    EXPECT_THROW(chain.splitter.RemoveConsumer(chain.other), StateError);
  };
  // Tries each of the first 16 calls, then takes growing steps: 16, 18 and so on to 32, then 35.
  // This keeps the number of runs small for a long utterance.
  for (stopAt = 1;; stopAt += 1 + stopAt / 16) {
    SCOPED_TRACE(stopAt);
    nbrCalls = 0;
    // Hear clears the log of `consumer` only. A Stop left here from an earlier round would be
    // found first below.
    chain.other.log.clear();
    try {
      chain.Hear(samples);
    } catch (const StateError& error) {
      EXPECT_STREQ(error.what(), "No utterance is running");  // it was stopped while it started
    }
    // The run had fewer calls than `stopAt`, so nothing stopped it and all places have been tried.
    if (nbrCalls < stopAt) break;
    for (const authoring::ChainRecorder* const consumer : {&chain.consumer, &chain.other}) {
      // The first "Stop" has to be the last four letters of the log: each consumer hears of it
      // exactly once, and of nothing afterwards.
      EXPECT_EQ(consumer->log.find("Stop"), consumer->log.size() - 4) << consumer->log;
    }
    // `nbrCalls` has reached `stopAt` already and only grows, so this run isn't stopped. It has to
    // sound like the first one.
    EXPECT_EQ(chain.Hear(samples), trace);
    ASSERT_EQ(chain.consumer.log, log);
  }
  // Guards against a loop that ended early because the consumer was hardly called.
  EXPECT_GT(stopAt, 200u);
}

// Hosts also hear of what happens through their logger: when a front end begins, and when a source
// takes a block.
TEST(ChainTest, IsStoppedByItsLogger) {
  struct StoppingLogger final : EventLogger {
    std::function<void()> stop;
    void Log(std::string_view) override {}
    void LogEvent(std::string_view, EventId, EventId, std::span<const std::uint64_t>) override {
      // Emptied before the call, so that it stops only once, even if stopping logs something
      // itself.
      if (const auto call = std::exchange(stop, nullptr)) call();
    }
    bool IsEnabled(EventId) const override { return true; }
  } logger;
  Chain chain;
  chain.frontEnd.SetLogger(&logger);
  // The first Start is stopped from inside by its own log event. The second finds `stop` empty and
  // runs through, which shows that the first left nothing running. Nothing is compared in this
  // test: it fails if a call throws.
  logger.stop = [&] { chain.frontEnd.Stop(); };
  chain.frontEnd.Start();
  chain.frontEnd.Start();
  chain.frontEnd.Stop();

  chain.source.SetLogger(&logger);
  chain.source.Start();
  // Armed only after Start, so that the stop comes from inside PushData. The source then has to be
  // ready for another Start.
  logger.stop = [&] { chain.source.Stop(); };
  chain.source.PushData(std::vector<std::byte>(1000));
  chain.source.Start();
  chain.source.Stop();
}

}  // namespace
}  // namespace tessal

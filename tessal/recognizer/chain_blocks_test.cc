// The blocks that decide which frames a recogniser gets: gate, jumpback buffer, and tap.
#include <gtest/gtest.h>

#include <functional>
#include <optional>

#include "tessal/audio/backend/backend_feature_extractor.h"
#include "tessal/audio/frontend/fx.h"
#include "tessal/audio/sub_sampler.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/context/fst_ctx_params.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/recognizer/gate_rec.h"
#include "tessal/recognizer/jumpback_buffer.h"
#include "tessal/recognizer/record_playback_tap.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/result_recorder.h"
#include "tessal/testing/scripted_searches.h"

namespace tessal {
namespace {

// Frames are numbered in their first byte. Ends when it hears of an end, once it has been called
// `nbrLateCalls` times more.
class Recorder final : public AudioConsumer, public AudioEventSource {
 public:
  std::string log;
  int nbrLateCalls = 0;
  bool isSlow = false;         // wants another call after each frame
  bool refusesOffset = false;  // once
  std::function<void(int)> onFrame = [](int) {};
  std::uint32_t event = 0;  // its bits, with the end
  AudioType type;

  void SetAudioType(const AudioType& newType) override { type = newType; }
  void Start() override {
    log += "start ";
    hasEnded_ = false;
    first_ = last_ = -1;
  }
  PushResult PushData(std::span<const std::byte> frame) override {
    PushResult result;
    if (!frame.empty()) {
      const int number = std::to_integer<int>(frame[0]);
      if (first_ < 0) first_ = number;
      EXPECT_TRUE(last_ < 0 || number == last_ + 1);
      last_ = number;
      onFrame(number);
    }
    result.more = isSlow && !frame.empty();
    if (hasEnded_ && nbrLateCalls-- <= 0) {
      result.ended = EndCode::EndOfSpeech;
      result.event.bits = event;
      Flush();
    }
    return result;
  }
  void Stop() override {
    Flush();
    log += "stop ";
  }
  void SetFrameOffset(std::uint32_t frames) override {
    if (std::exchange(refusesOffset, false)) throw DataError("Not now");
    log += "@" + std::to_string(frames) + " ";
  }
  void Open() override {}
  void Close() override {}
  void Notify(Notice notice, std::uint32_t value) override {
    Flush();
    log += "n" + std::to_string(static_cast<int>(notice)) + "/" + std::to_string(value) + " ";
    hasEnded_ = IsEnd(notice);
  }
  void ReportEvent(Observation, std::uint32_t a, std::uint32_t b) override {
    Flush();
    log += "e" + std::to_string(a) + "/" + std::to_string(b) + " ";
  }
  void PassParam(ParamId id, ParamValue value) override {
    log += "p" + std::to_string(id) + "/" + std::to_string(value) + " ";
  }

  std::string Take() {
    Flush();
    return std::exchange(log, std::string());
  }

 private:
  void Flush() {
    if (first_ >= 0) log += std::to_string(first_) + "-" + std::to_string(last_) + " ";
    first_ = last_ = -1;
  }

  bool hasEnded_ = false;
  int first_ = -1, last_ = -1;
};

AudioType MakeType() {
  AudioType type;
  type.SetPCM16(8000, 10);
  return type;
}

// Pushes the frames from `first` up to `end`, or nothing, until the block has no more to do. Writes
// down events as "bits@ms", and how it ended.
template <class OnEvent>
std::string Push(ChainBlock& block, int first, int end, const OnEvent& onEvent) {
  std::string trace;
  std::vector<std::byte> frame(160);
  for (int i = first; i < end || first == end; ++i) {
    frame[0] = static_cast<std::byte>(i);
    PushResult answer =
        block.PushData(first != end ? std::span(frame) : std::span<const std::byte>());
    for (int calls = 0;; ++calls) {
      if (answer.event) {
        char text[40];
        std::snprintf(text, sizeof text, "%x@%u ", answer.event.bits,
                      answer.event.timeMs == 0xFFFFFFFF ? 0 : answer.event.timeMs);
        trace += text;
        onEvent(answer.event);
      }
      if (answer.ended) return trace + "ended " + std::to_string(static_cast<int>(*answer.ended));
      if (!answer.more) break;
      if (calls > 1000) return trace + "endless";
      answer = block.PushData({});
    }
    if (first == end) break;
  }
  return trace;
}
std::string Push(ChainBlock& block, int first, int end) {
  return Push(block, first, end, [](const AudioEvent&) {});
}

// So that whoever joins a chain by hand knows the next call.
TEST(ChainBlockTest, TellsWhatIsMissing) {
  const auto tables = fst::MakeBufferReader(authoring::BuildFxConfig({}));
  Fx frontEnd(tables);
  BackendFeatureExtractor backEnd(tables);
  SubSampler converter;
  JumpbackBuffer buffer;
  RecordPlaybackTap tap;
  const std::pair<ChainBlock*, const char*> blocks[] = {{&frontEnd, "No model was set"},
                                                        {&backEnd, "No model is attached"},
                                                        {&converter, nullptr},
                                                        {&buffer, nullptr},
                                                        {&tap, nullptr}};
  for (const auto& [block, lastProblem] : blocks) {
    const auto explain = [](const auto& call) -> std::string {
      try {
        call();
      } catch (const Error& error) {
        return error.what();
      }
      return "";
    };
    const auto start = [chain = block] { chain->Start(); };
    EXPECT_EQ(explain(start), "It isn't open");
    block->Open();
    EXPECT_EQ(explain(start), "No consumer is there");
    Recorder consumer;
    block->SetConsumer(consumer);
    if (lastProblem != nullptr) {
      EXPECT_EQ(explain(start), lastProblem);
    } else {
      block->SetAudioType(MakeType());
      if (block == &converter) converter.SetOutputRate(8000);
      block->Start();
      EXPECT_EQ(explain(start), "An utterance is running");
      block->Stop();
    }
    block->Close();
    block->ReleaseConsumer();
  }
}

NBestItem Item(ItemKind kind, const char* text, std::uint32_t conf, std::uint32_t endFrame) {
  NBestItem item;
  item.kind = kind;
  item.text = text;
  item.conf = conf;
  item.endFrame = endFrame;
  return item;
}
std::vector<NBestItem> Phrase(const char* tag, std::uint32_t tagConf, std::uint32_t wordConf) {
  return {Item(ItemKind::Tag, tag, tagConf, 5), Item(ItemKind::Word, "hello", wordConf, 12),
          Item(ItemKind::Tag, tag, tagConf, 12), Item(ItemKind::Word, "<...>", 0, 20)};
}

// What happens to a gate in an utterance of 30 frames, the first of which is number 100.
struct Speech {
  std::vector<NBestItem> items = Phrase("hi#WUW", 500, 300);  // heard by the gate at frame 120
  bool isArmed = true;
  std::optional<std::uint32_t> silenceStart{};
  std::optional<std::uint32_t> speechResumes{};
  ParamValue listensOn = 0;  // the front end, behind an end
  Notice end = Notice::EndOfSpeech;
  int endsBefore = 30;              // frames
  bool isStopped = false;           // there, and doesn't end
  bool isForAnotherPhrase = false;  // so the host finds, and arms the gate again
};

class GateTest : public ::testing::Test {
 protected:
  explicit GateTest() {
    static const authoring::FxConfigSpec kSpecs[] = {{.rate = FxRate::Hz16000}};
    tables_ = fst::MakeBufferReader(authoring::BuildFxConfig(kSpecs));
  }

  // A gate with its grammar, its consumer and its host.
  class Device {
   public:
    explicit Device(GateTest& test, bool reportsMarkers = false)
        : searches_(test.searches_), gate(searches_, test.tables_, reportsMarkers) {
      grammar->words[1].text = "hello";
      grammar->params().AddPublicParam(GATE_CTXPARAM_TAGSCORE, 500, ParameterCheck_NoCheck);
      grammar->params().AddPublicParam(GATE_CTXPARAM_WORDSCORE, 300, ParameterCheck_NoCheck);
      EXPECT_TRUE(gate.CheckCtx(*grammar));
      gate.SetCtx(grammar);
      gate.SetConsumer(consumer);
      gate.Open();
      gate.SetAudioType(MakeType());
    }
    ~Device() {
      gate.Close();
      gate.ReleaseConsumer();
      gate.RemoveCtx();
      EXPECT_EQ(gate.GetState(), 0u);
    }

    // What the chain above hears, and after it what the consumer does.
    std::string Listen(const Speech& speech) {
      searches_.scripts[grammar.get()] = {"gate", {.finishesAt = 20, .items = speech.items}};
      if (speech.isArmed) gate.Arm();
      gate.Start();
      gate.PassParam(7, 8);
      if (speech.listensOn != 0) gate.PassParam(kFxContinuous, speech.listensOn);
      gate.SetFrameOffset(100);
      gate.Notify(Notice::Reset, 0);
      gate.ReportEvent(Observation::SpeechConfirmed, 104, 101);
      if (speech.silenceStart) {
        gate.ReportEvent(Observation::TrailingSilence, *speech.silenceStart, 0);
      }
      if (speech.speechResumes) {
        gate.ReportEvent(Observation::SpeechResumed, *speech.speechResumes, 0);
      }
      const auto fetch = [&](const AudioEvent& event) {
        const bool isOpen = (event.bits & kEventGateOpened) != 0;
        EXPECT_EQ((gate.GetState() & GATESTATE_RESULT) != 0, isOpen);
        if (isOpen) {
          EXPECT_TRUE(gate.FetchResult());
          if (speech.isForAnotherPhrase) gate.Rearm();
        } else {
          EXPECT_THROW(gate.FetchResult(), StateError);
          EXPECT_THROW(gate.Rearm(), StateError);
        }
      };
      std::string trace = Push(gate, 0, speech.endsBefore, fetch);
      if ((gate.GetState() & GATESTATE_RUNNING) != 0) {
        if (speech.isStopped) {
          gate.Stop();
        } else {
          gate.Notify(speech.end, 128);
          trace += Push(gate, 0, 0, fetch);
        }
      }
      trace += " | " + consumer.Take();
      return trace + ((gate.GetState() & GATESTATE_ARMED) != 0 ? "armed" : "");
    }

   private:
    testing::ScriptedSearches& searches_;

   public:
    const Ref<CtxDouble> grammar = NewRef<CtxDouble>();
    Recorder consumer;
    GateRec gate;
  };

  std::string Listen(const Speech& speech) { return Device(*this).Listen(speech); }

  testing::ScriptedSearches searches_;
  Ref<RandomReader> tables_;
};

TEST_F(GateTest, OpensForItsPhrases) {
  // From the end of the phrase on.
  EXPECT_EQ(Listen({}),
            "4@1200 4000@1200 400000@1200 ended 1 | start p7/8 @112 n7/0 e104/101 12-29 n0/128 ");
  // All of it.
  const std::string all =
      "4@1200 4000@1200 400000@1200 ended 1 | start p7/8 @100 n7/0 e104/101 0-29 n0/128 ";
  EXPECT_EQ(Listen({.items = Phrase("hi#GC", 500, 300)}), all);
  EXPECT_EQ(Listen({.items = Phrase("hi#GCSTOP", 500, 300)}),
            "4@1200 4000@1200 400000@1200 8000@1200 ended 1 | stop ");
  // Not sure enough.
  const std::string closed = "4@1200 4000@1200 808000@1200 ended 1 | armed";
  EXPECT_EQ(Listen({.items = Phrase("hi#WUW", 499, 300)}), closed);
  EXPECT_EQ(Listen({.items = Phrase("hi#WUW", 500, 299)}), closed);
  // No tag: only where everything opens it.
  EXPECT_EQ(Listen({.items = {}}), closed);
  Device device(*this);
  device.grammar->Config().SetParam(GATE_CTXPARAM_TAGSCORE, 0);
  EXPECT_EQ(device.Listen({.items = {}}), closed);
  device.grammar->Config().SetParam(GATE_CTXPARAM_WORDSCORE, 0);
  EXPECT_EQ(device.Listen({.items = {}}), all);
}

// One that the host begins as soon as it hears that the last one has stopped.
TEST_F(GateTest, KeepsTheNextUtterance) {
  GateRec gate(searches_, tables_);
  Recorder consumer;
  const auto grammar = NewRef<CtxDouble>();
  searches_.scripts[grammar.get()] = {"gate", {}};
  gate.SetCtx(grammar);
  gate.SetConsumer(consumer);
  testing::ResultRecorder results;
  gate.Results().SetResultConsumer(results);
  gate.Open();
  gate.SetAudioType(MakeType());
  gate.Arm();
  gate.Start();
  results.onStop = [&] { gate.Start(); };
  gate.Stop();
  Push(gate, 0, 3);
  EXPECT_EQ(consumer.Take(), "start 0-2 ");
  gate.Stop();
  gate.Close();
  gate.ReleaseConsumer();
  gate.Results().ReleaseResultConsumer();
}

// The phrase ends at frame 112 of 10 ms. What the grammar hears behind it is a command, or others who
// talk in the background, whom the front end takes for silence soon after the phrase.
TEST_F(GateTest, WaitsForTheCommandInSilence) {
  const std::string another = "4@1200 4000@1200 400000@1200 808000@1120 ended 1 | ";
  const std::string goesOn = Listen({});
  for (const std::uint32_t silenceStart : {110u, 112u, 132u}) {
    EXPECT_EQ(Listen({.silenceStart = silenceStart}), another) << silenceStart;
  }
  EXPECT_EQ(Listen({.silenceStart = 133}), goesOn);
  EXPECT_EQ(Listen({.silenceStart = 110, .speechResumes = 113}), goesOn);
}

// One gate for all of these, so that each shows what is left of those before it.
TEST_F(GateTest, ListensAnewToEachUtterance) {
  const struct Row {
    const char* name;
    Speech speech;
    const char* expected;
  } kRows[] = {
      {"the phrase",
       {},
       "4@1200 4000@1200 400000@1200 ended 1 | start p7/8 @112 n7/0 e104/101 12-29 n0/128 "},
      {"for the consumer only",
       {.isArmed = false},
       "ended 1 | start p7/8 @100 n7/0 e104/101 0-29 n0/128 "},
      {"stopped before the phrase", {.endsBefore = 10, .isStopped = true}, " | stop "},
      {"not armed any more",
       {.isArmed = false},
       "ended 1 | start p7/8 @100 n7/0 e104/101 0-29 n0/128 "},
      {"no phrase, and the front end listens on",
       {.items = {}, .listensOn = 1},
       "4@1200 4000@1200 808000@1200 ended 1 | armed"},
      {"still armed",
       {.isArmed = false},
       "4@1200 4000@1200 400000@1200 ended 1 | start p7/8 @112 n7/0 e104/101 12-29 n0/128 "},
      {"no phrase", {.items = {}}, "4@1200 4000@1200 808000@1200 ended 1 | armed"},
      {"the end before the phrase",
       {.items = {}, .endsBefore = 10},
       "4000@1100 8000@1100 ended 1 | stop "},
      {"the same, and the front end listens on",
       {.items = {}, .listensOn = 1, .endsBefore = 10},
       "4000@1100 8000@1100 ended 1 | armed"},
      {"speech was too long, and it listens on",
       {.items = {}, .listensOn = 1, .end = Notice::LongestSpeech, .endsBefore = 10},
       "4000@1100 8000@1100 ended 3 | armed"},
      {"the end of the audio, though it listened on",
       {.items = {}, .listensOn = 1, .end = Notice::Ended, .endsBefore = 10},
       "4000@1100 8000@1100 ended 2 | stop "},
      {"not armed after that",
       {.isArmed = false},
       "ended 1 | start p7/8 @100 n7/0 e104/101 0-29 n0/128 "},
      {"another phrase than the host wants",
       {.isForAnotherPhrase = true},
       "4@1200 4000@1200 400000@1200 808000@1120 ended 1 | armed"},
      {"the right one",
       {.isArmed = false},
       "4@1200 4000@1200 400000@1200 ended 1 | start p7/8 @112 n7/0 e104/101 12-29 n0/128 "},
      {"a pause behind the phrase",
       {.silenceStart = 110},
       "4@1200 4000@1200 400000@1200 808000@1120 ended 1 | "},
      {"then the command",
       {.isArmed = false},
       "ended 1 | start p7/8 @100 n7/0 e104/101 0-29 n0/128 "},
      {"no pause",
       {},
       "4@1200 4000@1200 400000@1200 ended 1 | start p7/8 @112 n7/0 e104/101 12-29 n0/128 "},
      {"a command for the host",
       {.items = Phrase("hi#GCSTOP", 500, 300)},
       "4@1200 4000@1200 400000@1200 8000@1200 ended 1 | stop "},
      {"all of it for the consumer",
       {.items = Phrase("hi#GC", 500, 300)},
       "4@1200 4000@1200 400000@1200 ended 1 | start p7/8 @100 n7/0 e104/101 0-29 n0/128 "},
      {"the same, ended while it comes again",
       {.items = Phrase("hi#GC", 500, 300), .endsBefore = 20},
       "4@1200 4000@1200 400000@1200 ended 1 | start p7/8 @100 n7/0 e104/101 0-19 n0/128 "},
      {"a phrase that is said at the end",
       {.endsBefore = 19},
       "4000@1190 400000@1190 8000@1190 ended 1 | start p7/8 @112 n7/0 e104/101 12-18 n0/128 "},
      {"a word like a tag",
       {.items = {Item(ItemKind::Word, "hi#GC", 500, 20)}},
       "4@1200 4000@1200 808000@1200 ended 1 | armed"},
  };
  for (const bool isSlow : {false, true}) {
    Device device(*this);
    device.consumer.isSlow = isSlow;
    for (const Row& row : kRows) {
      SCOPED_TRACE(row.name);
      EXPECT_EQ(device.Listen(row.speech), row.expected);
    }
  }
}

TEST_F(GateTest, TellsWhenTheConsumersSpeechWasConfirmed) {
  Device device(*this, true);
  EXPECT_EQ(device.Listen({}),
            "4@1200 4000@1200 400000@1200 20000000@1010 ended 1 | start p7/8 @112 n7/0 e104/101 "
            "12-29 n0/128 ");
  EXPECT_EQ(device.Listen({.isArmed = false}),
            "20000000@1010 ended 1 | start p7/8 @100 n7/0 e104/101 0-29 n0/128 ");
  EXPECT_EQ(device.Listen({.items = Phrase("hi#GCSTOP", 500, 300)}),
            "4@1200 4000@1200 400000@1200 8000@1200 ended 1 | stop ");
}

TEST_F(GateTest, RefusesWhatItCantUse) {
  struct Backward final : CtxDouble {
    std::uint32_t GetDecodingStrategy() const override { return 1; }
  };
  Device device(*this);
  const auto refusal = [&](const Ref<CtxDouble>& context) -> std::string {
    try {
      (void)device.gate.CheckCtx(*context);
      return "";
    } catch (const InconsistentError& error) {
      return error.what();
    }
  };
  EXPECT_EQ(refusal(NewRef<Backward>()),
            "The GateRec does not accept a context with backward decoding.");
  EXPECT_EQ(refusal(NewRef<CtxDouble>()), "The context loaded on a GateRec must contain strings.");
  const auto list = NewRef<CtxDouble>(CTXKIND_WORDPAIR);
  list->words[1].text = "hello";
  EXPECT_EQ(refusal(list), "The context loaded on a GateRec must be of FST type.");
  // Its recogniser checks settings. They can't change in an utterance.
  const ParamValue limit = device.gate.GetParam(GATE_PARAM_LIMIT);
  EXPECT_ANY_THROW(device.gate.SetParam(GATE_PARAM_LIMIT, 15001));
  EXPECT_EQ(device.gate.GetParam(GATE_PARAM_LIMIT), limit);
  device.gate.SetParam(GATE_PARAM_LIMIT, 15000);
  device.gate.Start();
  EXPECT_THROW(device.gate.SetParam(GATE_PARAM_LIMIT, 0), StateError);
  EXPECT_THROW(device.gate.RemoveCtx(), StateError);
  device.gate.Stop();
  // Whoever waits for its phrase doesn't without one.
  device.gate.Arm();
  device.gate.RemoveCtx();
  EXPECT_EQ(device.gate.GetState(), GATESTATE_OPEN | GATESTATE_CONSUMER);
  device.gate.SetCtx(device.grammar);
  // The consumer may wait for an utterance, too.
  device.consumer.Take();
  device.gate.Stop();
  EXPECT_EQ(device.consumer.Take(), "stop ");
}

TEST(JumpbackBufferTest, ReplaysWhatCameJustBefore) {
  struct Case {
    const char* name;
    std::uint32_t ms;
    bool replaysWhenFull;
    void (*trigger)(JumpbackBuffer& buffer);  // after 13 frames
    const char* expected;
  };
  const auto confirm = [](JumpbackBuffer& b) {
    b.ReportEvent(Observation::SpeechConfirmed, 112, 110);
  };
  const auto end = [](JumpbackBuffer& b) { b.Notify(Notice::SourceTimeout, 5); };
  const auto endSpeech = [](JumpbackBuffer& b) { b.Notify(Notice::EndOfSpeech, 112); };
  const auto withdraw = [](JumpbackBuffer& b) { b.Notify(Notice::Withdrawn, 0); };
  const auto takeBack = [](JumpbackBuffer& b) {
    b.ReportEvent(Observation::SpeechConfirmed, 112, 110);
    b.Notify(Notice::Withdrawn, 0);
    b.Notify(Notice::SourceTimeout, 5);
  };
  const Case cases[] = {
      {"confirmed", 100, false, confirm, "start e112/110 @104 4-19 n3/0 "},
      {"confirmed, then withdrawn", 100, false, takeBack, "start e112/110 n4/5 14-14 "},
      {"ended", 100, false, end, "start n4/5 14-14 "},
      {"speech ended", 100, false, endSpeech, "start n0/112 14-14 "},
      {"no room", 0, false, confirm, "start @113 e112/110 13-19 n3/0 "},
      {"full", 50, true, end, "start @100 0-12 n4/5 13-13 "},
      {"full, then withdrawn", 50, true, withdraw, "start @100 0-12 n2/0 @113 13-19 n3/0 "},
      {"passes", 0, true, end, "start @100 0-12 n4/5 13-13 "},
  };
  for (const bool isSlow : {false, true}) {
    Recorder consumer;
    consumer.isSlow = isSlow;
    JumpbackBuffer buffers[] = {JumpbackBuffer(false), JumpbackBuffer(true)};
    for (const Case& c : cases) {
      SCOPED_TRACE(c.name);
      JumpbackBuffer& buffer = buffers[c.replaysWhenFull];
      buffer.SetParam(JB_PARAM_DURATION, c.ms);
      buffer.SetConsumer(consumer);
      buffer.Open();
      buffer.SetAudioType(MakeType());
      buffer.Start();
      buffer.SetFrameOffset(100);
      Push(buffer, 0, 13);
      c.trigger(buffer);
      std::string trace = Push(buffer, 13, 20);
      if (trace.empty()) {
        buffer.Notify(Notice::Ended, 0);
        trace = Push(buffer, 0, 0);
      }
      EXPECT_EQ(trace, "ended 1");
      EXPECT_EQ(consumer.Take(), c.expected);
      EXPECT_EQ(buffer.GetState(), JBSTATE_READY);
      buffer.Close();
      buffer.ReleaseConsumer();
    }
  }
}

TEST(JumpbackBufferTest, TakesEachCallAtItsTime) {
  JumpbackBuffer buffer;
  Recorder consumer;
  buffer.SetConsumer(consumer);
  buffer.Open();
  EXPECT_THROW(buffer.Start(), InternalError) << "no format";
  buffer.SetAudioType(MakeType());
  EXPECT_EQ(consumer.type, MakeType());
  buffer.Start();
  EXPECT_THROW(buffer.SetParam(JB_PARAM_DURATION, 100), StateError);
  EXPECT_THROW(buffer.Notify(Notice::Restarted, 0), InconsistentError);
  Push(buffer, 0, 1);
  EXPECT_THROW(buffer.SetFrameOffset(5), InternalError);
  EXPECT_THROW(buffer.PassParam(7, 8), InternalError);
  buffer.Notify(Notice::Withdrawn, 0);
  buffer.SetFrameOffset(5);  // of what begins then
  buffer.PassParam(7, 8);
  buffer.Stop();
  EXPECT_EQ(consumer.Take(), "start p7/8 stop ");
  buffer.Close();
  EXPECT_THROW(buffer.Stop(), StateError);
}

// The end of speech doesn't overtake the speech.
TEST(JumpbackBufferTest, EndsBehindWhatItHeld) {
  JumpbackBuffer buffer;
  Recorder consumer;
  buffer.SetParam(JB_PARAM_DURATION, 100);
  buffer.SetConsumer(consumer);
  buffer.Open();
  buffer.SetAudioType(MakeType());
  buffer.Start();
  Push(buffer, 0, 5);
  buffer.Notify(Notice::EndOfSpeech, 3);
  buffer.Stop();
  consumer.Take();
  buffer.Start();
  Push(buffer, 0, 13);
  buffer.ReportEvent(Observation::SpeechConfirmed, 12, 10);
  buffer.Notify(Notice::EndOfSpeech, 12);
  EXPECT_EQ(Push(buffer, 0, 0), "");
  EXPECT_EQ(Push(buffer, 0, 0), "ended 1");
  EXPECT_EQ(consumer.Take(), "start e12/10 @3 3-12 n0/12 ");
}

TEST(JumpbackBufferTest, LosesNoFrameWhenTheOffsetIsRefused) {
  JumpbackBuffer buffer(true);
  Recorder consumer;
  buffer.SetParam(JB_PARAM_DURATION, 30);
  buffer.SetConsumer(consumer);
  buffer.Open();
  buffer.SetAudioType(MakeType());
  buffer.Start();
  consumer.refusesOffset = true;
  EXPECT_THROW(Push(buffer, 0, 3), DataError);
  Push(buffer, 3, 8);
  EXPECT_EQ(consumer.Take(), "start 0-7 ");
}

class RecordPlaybackTapTest : public ::testing::Test {
 protected:
  RecordPlaybackTapTest() {
    tap.SetConsumer(consumer);
    tap.Open();
    tap.SetAudioType(MakeType());
  }
  // Returns what the consumer hears.
  std::string Play() {
    tap.StartPlayback();
    for (int i = 0; i < 1000 && !tap.PlaybackStep().ended; ++i) {
    }
    return consumer.Take();
  }

  Recorder consumer;
  RecordedAudio recording;
  RecordPlaybackTap tap;
};

TEST_F(RecordPlaybackTapTest, PlaysWhatItRecorded) {
  const auto speak = [&] {
    tap.Start();
    tap.PassParam(7, 8);
    tap.SetFrameOffset(100);
    tap.ReportEvent(Observation::SpeechConfirmed, 104, 101);
    EXPECT_EQ(Push(tap, 0, 20), "");
    tap.Notify(Notice::Ended, 0);
    EXPECT_EQ(Push(tap, 0, 0), "ended 1");
    return consumer.Take();
  };
  const std::string live = speak();
  EXPECT_EQ(live, "start p7/8 @100 e104/101 0-19 n3/0 ");
  EXPECT_THROW(tap.StartPlayback(), StateError);
  for (const bool isSlow : {false, true}) {
    consumer.isSlow = isSlow;
    tap.SetRecording(recording);
    for (int utterance = 0; utterance < 2; ++utterance) {  // the next one replaces it
      EXPECT_EQ(speak(), live);
      EXPECT_EQ(Play(), live);
      tap.StartPlayback();
      tap.PlaybackStep();
      tap.StopPlayback();
      EXPECT_EQ(consumer.Take(), "start p7/8 @100 e104/101 0-0 stop ");
      EXPECT_EQ(Play(), live);
    }
    recording.SelectRangeMs(1050, 1100);
    EXPECT_EQ(Play(), "start p7/8 @105 e104/101 5-9 n3/0 ");
    tap.ReleaseRecording();
  }
  EXPECT_EQ(speak(), live);
  EXPECT_EQ(tap.GetState(), RecordPlaybackTap::kReady);
}

// Frames count from the start of their utterance, whatever the one before it was.
TEST_F(RecordPlaybackTapTest, CountsAnewAfterARecordingWasCleared) {
  tap.SetRecording(recording);
  for (int utterance = 0; utterance < 2; ++utterance) {
    tap.Start();
    Push(tap, 0, 5);
    recording.Clear();
    Push(tap, 5, 10);
    tap.Notify(Notice::Ended, 0);
    Push(tap, 0, 0);
    consumer.Take();
    EXPECT_EQ(Play(), "start @5 5-9 n3/0 ");
    tap.Start();
    recording.Clear();
    Push(tap, 0, 5);
    tap.Notify(Notice::Ended, 0);
    Push(tap, 0, 0);
    consumer.Take();
    EXPECT_EQ(Play(), "start @0 0-4 n3/0 ");
  }
}

// Also while frames come.
TEST_F(RecordPlaybackTapTest, LeavesTheRecordingToItsOwner) {
  tap.SetRecording(recording);
  const auto atFrame = [&](int frame, std::function<void()> act) {
    consumer.onFrame = [=](int number) {
      if (number == frame) act();
    };
  };
  tap.Start();
  tap.SetFrameOffset(100);
  atFrame(7, [&] { recording.Clear(); });
  Push(tap, 0, 20);
  tap.Notify(Notice::EndOfSpeech, 115);
  EXPECT_EQ(Push(tap, 0, 0), "ended 1");
  EXPECT_EQ(consumer.Take(), "start @100 0-19 n0/115 ");
  atFrame(10, [&] {
    recording.StartReading();
    EXPECT_EQ(std::to_integer<int>(recording.ReadNextFrame()[0]), 8);
  });
  EXPECT_EQ(Play(), "start @108 8-14 n3/0 ");
  atFrame(10, [&] {
    tap.StopPlayback();
    tap.ReleaseRecording();
  });
  EXPECT_EQ(Play(), "start @108 8-10 stop ");
  EXPECT_EQ(tap.GetState(), RecordPlaybackTap::kReady);
}

// As a gate does whose phrase nobody has said.
TEST_F(RecordPlaybackTapTest, IsStoppedBetweenUtterances) {
  tap.Stop();
  EXPECT_EQ(consumer.Take(), "stop ");
}

TEST_F(RecordPlaybackTapTest, ForgetsWhatWasWithdrawn) {
  tap.SetRecording(recording);
  tap.Start();
  tap.SetFrameOffset(100);
  Push(tap, 0, 5);
  tap.Notify(Notice::Withdrawn, 0);
  tap.SetFrameOffset(105);
  Push(tap, 5, 10);
  tap.Notify(Notice::Ended, 0);
  Push(tap, 0, 0);
  consumer.Take();
  EXPECT_EQ(Play(), "start @105 5-9 n3/0 ");
}

TEST_F(RecordPlaybackTapTest, PlaysOneUtteranceBehindTheOther) {
  tap.SetRecording(recording, RecordPlaybackTap::Keeps::AllUtterances);
  for (int first = 0; first < 20; first += 10) {
    tap.Start();
    tap.PassParam(7, static_cast<ParamValue>(first));
    tap.SetFrameOffset(static_cast<std::uint32_t>(100 + first));
    Push(tap, first, first + 5);
    tap.Notify(Notice::Ended, 0);
    Push(tap, 0, 0);
  }
  EXPECT_EQ(tap.GetNbrUtterances(), 2u);
  const std::string live = consumer.Take();
  EXPECT_EQ(live, "start p7/0 @100 0-4 n3/0 start p7/10 @110 10-14 n3/0 ");
  // A chain that goes on listening says so at the end of the first one.
  consumer.event = kEventUtteranceEnd;
  tap.StartPlayback();
  std::string ends;
  for (PushResult answer; !answer.ended;) {
    answer = tap.PlaybackStep();
    if ((answer.event.bits & kEventUtteranceRestarts) != 0) ends += "restarts ";
    if ((answer.event.bits & kEventUtteranceEnd) != 0) ends += "ends ";
  }
  EXPECT_EQ(ends, "restarts ends ");
  EXPECT_EQ(consumer.Take(), live);
  EXPECT_EQ(tap.GetNbrUtterances(), 4u);
  // The first one for another recording begins it anew.
  tap.ReleaseRecording();
  tap.SetRecording(recording, RecordPlaybackTap::Keeps::AllUtterances);
  tap.Start();
  Push(tap, 3, 6);
  tap.Notify(Notice::Ended, 0);
  Push(tap, 0, 0);
  consumer.Take();
  consumer.event = 0;
  EXPECT_EQ(Play(), "start @0 3-5 n3/0 ");
}

// Whatever its owner does with the recording meanwhile.
TEST_F(RecordPlaybackTapTest, AnnouncesWhatComes) {
  AudioType wide;
  wide.SetPCM16(16000, 10);
  recording.SetAudioType(MakeType());
  tap.SetRecording(recording);
  tap.SetAudioType(wide);
  recording.Clear();
  tap.Start();
  EXPECT_EQ(consumer.type, wide);
  tap.Stop();
  recording.SetAudioType(MakeType());
  tap.StartPlayback();
  EXPECT_EQ(consumer.type, MakeType());
  tap.StopPlayback();
  tap.ReleaseRecording();
  EXPECT_EQ(consumer.type, wide);
  tap.SetRecording(recording);
  EXPECT_EQ(consumer.type, MakeType());
  tap.SetAudioType(wide);
  EXPECT_EQ(consumer.type, MakeType()) << "until the recording is gone";
}

}  // namespace
}  // namespace tessal

#include "tessal/audio/source/audio_source.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/platform/timing_events.h"
#include "tessal/testing/call_writer.h"

namespace tessal {
namespace {

// A host whose frames of 10 ms come with a byte of its own, and all that happens in one text: calls
// of the consumer, answers such as "8000@20" (ms), and {what the logger hears}.
struct Host final : EventLogger {
  Host() {
    AudioTypeRecord record{};
    record.samplingFrequency = 16000;
    record.frameShift = 160;
    record.byteOrder = kNativeByteOrder;
    record.nbrChannels = 1;
    record.components[0] = {kSamples, 2, 160, 0};
    record.components[1] = {kFrameInfo, 1, 1, 0};
    AudioType type;
    type.SetRecord(record);
    consumer.name = [](std::span<const std::byte> frame) {
      return std::string(1, static_cast<char>(frame.back()));
    };
    source.SetLogger(this);
    source.SetConsumer(consumer);
    source.SetAudioType(type);
    consumer.TakeLog();
  }
  ~Host() override {
    source.SetLogger(nullptr);
    source.ReleaseConsumer();
  }

  void Log(std::string_view) override {}
  bool IsEnabled(EventId) const override { return true; }
  void LogEvent(std::string_view, EventId, EventId event,
                std::span<const std::uint64_t> values) override {
    static const std::map<EventId, std::string> kNames = {{kEventAudioAnnounced, "announced"},
                                                          {kEventUtteranceEnded, "over"},
                                                          {kEventEndOfSpeechAt, "silence"},
                                                          {kEventSpeechEndedAt, "estimate"},
                                                          {kEventSourceEnds, "end"}};
    std::string text = "{" + kNames.at(event);
    for (const std::uint64_t value : values) text += " " + std::to_string(value);
    consumer.Write(text + "}");
  }
  std::optional<std::uint32_t> GetTimeMs() const override { return now; }

  // One character for each frame.
  void Push(std::string_view infos, std::size_t nbrMoreBytes = 0) {
    Announce(infos, nbrMoreBytes);
    Run();
  }
  void Announce(std::string_view infos, std::size_t nbrMoreBytes = 0) {
    for (const char info : infos) {
      rest.resize(rest.size() + 320);
      rest.push_back(static_cast<std::byte>(info));
    }
    rest.resize(rest.size() + nbrMoreBytes);
    block = std::exchange(rest, {});
    source.PushData(block);
  }
  void End() {
    if (source.GetState() == AUDIOSRCSTATE_READY) return;  // it has ended by itself
    source.EndOfData();
    Run();
  }
  void Run() {
    while (source.GetState() == AUDIOSRCSTATE_HASDATA) {
      const AudioSource::Answer answer = source.Process();
      char text[40];
      if (answer.event) {
        EXPECT_NE(answer.event.source, nullptr);
        std::snprintf(text, sizeof text, "%x@%u", answer.event.bits, answer.event.timeMs);
        consumer.Write(text);
      }
      EXPECT_EQ(answer.wantsData, source.GetState() == AUDIOSRCSTATE_WAITINGFORDATA);
      if (answer.ended) consumer.Write("ended" + std::to_string(static_cast<int>(*answer.ended)));
    }
  }

  testing::CallWriter consumer;
  AudioSource source;
  std::optional<std::uint32_t> now;
  std::vector<std::byte> block, rest;
};

TEST(AudioSourceTest, TellsItsTypeToWhoeverComesLater) {
  AudioType type;
  type.SetPCM16(16000, 10);
  AudioSource source;
  testing::CallWriter consumer;
  source.SetAudioType(type);
  EXPECT_EQ(source.GetState(), AUDIOSRCSTATE_TYPESET);
  source.SetConsumer(consumer);
  EXPECT_EQ(consumer.type, type);
  EXPECT_EQ(source.GetState(), AUDIOSRCSTATE_READY);
  source.ReleaseConsumer();
  EXPECT_EQ(source.GetState(), AUDIOSRCSTATE_TYPESET);
}

// Whatever came before: each utterance is as it is with a source that has none behind it.
TEST(AudioSourceTest, TellsEverythingInItsPlace) {
  struct Row {
    const char* name;
    std::function<void(Host&)> listen;
    const char* expected;
    std::uint32_t timeoutMs = 0;
  };
  const auto push = [](std::string_view frames) {
    return [frames](Host& h) {
      h.Push(frames);
      h.End();
    };
  };
  const auto setMode = [](std::uint32_t mode, std::string_view frames) {
    return [=](Host& h) {
      h.Push(frames);
      h.source.SetMode(mode);
      h.source.SetMode(mode);  // only the first time is news, unless it is a command
      h.Push(frames);
      h.End();
    };
  };
  const Row rows[] = {
      {"nothing at all", [](Host& h) { h.End(); },
       "Start Notice8/0 Notice3/0 - {over 0} {end} 8000@0 ended2"},
      {"half a frame is none",
       [](Host& h) {
         h.Push("00", 160);
         h.End();
       },
       "Start Notice8/0 {announced 24} 0 0 Notice3/0 - {over 20} {end} 8000@20 ended2"},
      {"unless the rest comes",
       [](Host& h) {
         h.Push("0", 160);
         h.rest.assign(160, std::byte{0});
         h.rest.push_back(std::byte{'4'});
         h.Push("0");
         h.End();
       },
       "Start Notice8/0 {announced 14} 0 {announced 15} 4 0 Notice3/0 - {over 30} {end} 8000@30 "
       "ended2"},
      {"stopped with half a frame and a flag",
       [](Host& h) {
         h.Push("02", 160);
         h.source.Stop();
       },
       "Start Notice8/0 {announced 24} 0 2 40000@20 Stop {end}"},
      {"flags of the host", push("0220022"),
       "Start Notice8/0 {announced 70} 0 2 40000@20 2 0 80000@40 0 2 40000@60 2 Notice3/0 - {over "
       "70} {end} 88000@70 ended2"},
      {"it knows when the audio began",
       [](Host& h) {
         h.now = 1000;
         h.Push("");
         h.Push("00");
         h.Push("0");
         h.End();
       },
       "Start Notice8/0 {announced 0} {announced 20} Paramb164c4d6=980 0 0 {announced 10} 0 "
       "Notice3/0 - {over 30} {end} 8000@30 ended2"},
      {"by a clock that is as old",
       [](Host& h) {
         h.now = 20;
         h.Push("00");
         h.End();
       },
       "Start Notice8/0 {announced 20} Paramb164c4d6=0 0 0 Notice3/0 - {over 20} {end} 8000@20 "
       "ended2"},
      {"but not by a younger one",
       [](Host& h) {
         h.now = 19;
         h.Push("00");
         h.End();
         h.now.reset();
       },
       "Start Notice8/0 {announced 20} 0 0 Notice3/0 - {over 20} {end} 8000@20 ended2"},
      {"time is up", push("000000"),
       "Start Notice8/0 {announced 60} 0 0 0 0 Notice4/0 {over 40} 18000@40 - {end} ended2", 30},
      {"nearly", push("000"),
       "Start Notice8/0 {announced 30} 0 0 0 Notice3/0 - {over 30} {end} 8000@30 ended2", 30},
      {"it is counted anew", setMode(kCountAnew, "000"),
       "Start Notice8/0 {announced 30} 0 0 0 Notice11/0 Notice11/0 {announced 30} 0 0 0 Notice3/0 "
       "- {over 60} "
       "{end} 8000@60 ended2",
       30},
      {"not counted any more", setMode(kCountNoFrames, "000"),
       "Start Notice8/0 {announced 30} 0 0 0 Notice9/0 {announced 30} 0 0 0 Notice3/0 - {over 60} "
       "{end} 8000@60 ended2",
       30},
      {"nor in the next utterance", push("000000"),
       "Start Notice9/0 {announced 60} 0 0 0 0 0 0 Notice3/0 - {over 60} {end} 8000@60 ended2", 30},
      {"only while nobody speaks", setMode(kCountByFrameInfo, "000"),
       "Start Notice9/0 {announced 30} 0 0 0 Notice10/0 {announced 30} 0 0 0 Notice3/0 - {over 60} "
       "{end} 8000@60 ended2",
       30},
      {"speech begins it anew", push("00010001000010"),
       "Start Notice10/0 {announced 140} 0 0 0 1 0 0 0 1 0 0 0 0 Notice4/0 {over 120} 18000@120 - "
       "{end} ended2",
       30},
      {"all counts again", setMode(kCountAllFrames, "00"),
       "Start Notice10/0 {announced 20} 0 0 Notice8/0 {announced 20} 0 0 Notice3/0 - {over 40} "
       "{end} 8000@40 ended2",
       30},
      {"the consumer decides",
       [=](Host& h) {
         AudioEventSource somebody;
         const AudioEvent end{kEventUtteranceEnd | 1, 5, &somebody};
         const PushResult answers[] = {
             {.more = true, .event = {kEventEndOfSpeech | kEventRestarting, 3, &somebody}},
             {},
             {.event = end},
             {.more = true, .event = {kEventSpeechEndEstimate, 4, &somebody}},
             {.event = end},
             {.ended = EndCode::ByReader}};
         h.consumer.answer = [&, next = 0](auto) mutable { return answers[next++]; };
         h.Push("0000");
         h.consumer.answer = nullptr;
       },
       "Start Notice8/0 {announced 40} 0 {silence 3} 2@3 - 0 {over 5} 8001@5 - {estimate 4} 4@4 - "
       "1@5 - {end} ended5"},
      {"the consumer needs another call before the next block",
       [](Host& h) {
         h.consumer.answer = [next = 0](auto) mutable { return PushResult{.more = next++ == 0}; };
         h.Push("0");
         h.Push("0");
         h.source.Stop();
         h.consumer.answer = nullptr;
       },
       "Start Notice8/0 {announced 10} 0 - {announced 10} 0 Stop {end}"},
      {"after that", push("00"),
       "Start Notice8/0 {announced 20} 0 0 Notice3/0 - {over 20} {end} 8000@20 ended2"},
      {"all that a tap may say",
       [](Host& h) {
         for (const std::uint32_t id :
              {0u, 0x8ddaf08eu, 0x8ddab393u, 0x8ddaf828u, 0x8ddaf9b8u, 0x8ddafa08u, 0x8ddafa4fu,
               0x8ddafa98u, 0x949a3ca2u, 0x8dd9103bu, 0x94f65330u, 0x8dda94c4u, 0x1234u}) {
           h.source.HandleEvent({id, 6, 7});
         }
         h.Push("0");
         h.source.HandleEvent({0x978b0f3d, 8, 9});
         h.Run();
       },
       "Start Notice8/0 Notice1/6 Notice2/6 Notice7/6 Notice8/6 Notice9/6 Notice10/6 Notice11/6 "
       "Event0/6/7 Event1/6/7 Event2/6/7 Offset6 Param1234=6 {announced 10} 0 Notice5/8 - {over "
       "10} {end} 8000@10 ended2"},
      {"an end overtakes no audio",
       [](Host& h) {
         h.Announce("00");
         h.source.HandleEvent({0x8ddaf04d, 8, 9});
         h.Run();
       },
       "Start Notice8/0 {announced 20} 0 0 Notice0/8 - {over 20} {end} 8000@20 ended2"},
      {"nor does one that is broken off",
       [](Host& h) {
         h.Announce("00");
         h.source.HandleEvent({0x8ddaf04d, 8, 9});
         h.source.Stop();
       },
       "Start Notice8/0 {announced 20} Stop {end}"},
      {"nothing is left of it", [](Host& h) { h.End(); },
       "Start Notice8/0 Notice3/0 - {over 0} {end} 8000@0 ended2"},
      {"stopped while the consumer wants more",
       [](Host& h) {
         h.consumer.answer = [](auto) { return PushResult{.more = true}; };
         h.Announce("00");
         h.source.Process();
         h.source.Stop();
         h.consumer.answer = nullptr;
       },
       "Start Notice8/0 {announced 20} 0 Stop {end}"},
      {"nor of that", [](Host& h) { h.End(); },
       "Start Notice8/0 Notice3/0 - {over 0} {end} 8000@0 ended2"},
      {"at last", push("0"),
       "Start Notice8/0 {announced 10} 0 Notice3/0 - {over 10} {end} 8000@10 ended2"},
  };
  Host stream;
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    stream.consumer.TakeLog();
    stream.source.SetParam(kSourceTimeoutMs, row.timeoutMs);
    stream.source.Start();
    row.listen(stream);
    EXPECT_EQ(stream.consumer.log, row.expected);
    if (stream.source.GetState() != AUDIOSRCSTATE_READY) stream.source.Stop();
  }
}

}  // namespace
}  // namespace tessal

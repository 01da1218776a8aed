#include "tessal/audio/splitter.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/audio/passed_params.h"
#include "tessal/platform/error.h"
#include "tessal/testing/call_writer.h"

namespace tessal {
namespace {

using EndMode = Splitter::EndMode;

constexpr PushResult Say(std::uint32_t bits, bool more = false) {
  return {.more = more, .event = {bits, 5, nullptr}};
}
constexpr PushResult kOn, kMore{.more = true}, kEnded{.ended = EndCode::EndOfSpeech},
    kEndedLast{.ended = EndCode::ByReader, .more = true};

// Each letter of `calls` is one call of the producer. All utterances are heard by the same two
// consumers, and none knows of the one before.
TEST(SplitterTest, ServesItsConsumersLikeOne) {
  struct Row {
    const char* name;
    EndMode mode;
    std::string_view calls;        // F: a frame, -: none
    std::vector<PushResult> a, b;  // then they have nothing to say
    // What a and b hear, and the answers: end code, whether more, event and its time.
    const char* expected;
  };
  const Row rows[] = {
      {"all reaches both",
       EndMode::GoOn,
       "poFFnor",
       {},
       {},
       "Param1=2 Offset100 F F Notice2/3 Offset100 Event1/4/5 | Param1=2 Offset100 F F Notice2/3 "
       "Offset100 Event1/4/5 | 00/0@0 00/0@0"},
      {"one at a time, in order",
       EndMode::GoOn,
       "F---",
       {Say(1)},
       {Say(2), Say(4)},
       "F - - | F - - | 01/1@5 00/2@5 00/4@5 00/0@0"},
      {"who restarts knows it",
       EndMode::GoOn,
       "FFF",
       {Say(kEventRestarting)},
       {kOn, Say(kEventRestarting | 1)},
       "F F Notice1/0 F | F Notice1/0 F F | 00/0@0 00/1@5 00/0@0"},
      {"who has ended doesn't care",
       EndMode::GoOn,
       "FF",
       {kOn, Say(kEventRestarting)},
       {kEnded},
       "F F | F | 00/0@0 00/0@0"},
      {"an end for both",
       EndMode::GoOn,
       "oFF--",
       {Say(kEventUtteranceEnd)},
       {kOn, Say(kEventUtteranceEnd | 2)},
       "Offset100 F - - | Offset100 F F - | 00/0@0 01/8000@1020 00/2@5 00/0@0"},
      {"all searches are done",
       EndMode::GoOn,
       "FFe--",
       {Say(kEventAllSearchesDone)},
       {kOn, Say(kEventAllSearchesDone)},
       "F F Notice3/0 - Notice13/0 - | F F Notice3/0 - Notice13/0 - | 00/0@0 00/0@0 00/0@0 00/0@0"},
      {"but not for a splitter before it",
       EndMode::GoOn,
       "sFFe---",
       {kOn, kOn, Say(kEventAllSearchesDone)},
       {kOn, kOn, Say(kEventAllSearchesDone | 2)},
       "F F Notice3/0 - - | F F Notice3/0 - - | 00/0@0 00/0@0 01/2@5 00/10000000@20 00/0@0"},
      {"one that has ended is done",
       EndMode::GoOn,
       "FFe-",
       {kEnded},
       {kOn, Say(kEventAllSearchesDone)},
       "F | F F Notice3/0 - Notice13/0 | 00/0@0 00/0@0 00/0@0"},
      {"one that isn't done",
       EndMode::GoOn,
       "FFe-",
       {kEnded},
       {},
       "F | F F Notice3/0 - | 00/0@0 00/0@0 00/0@0"},
      {"the other one is told of an end",
       EndMode::EndAll,
       "FF--",
       {kEnded},
       {kOn, kOn, kMore, kEndedLast},
       "F | F Notice3/0 - - - | 00/8000@10 00/0@0 01/0@0 10/0@0"},
      {"each by itself",
       EndMode::EndAll,
       "FF--",
       {kOn, Say(kEventUtteranceEnd)},
       {kOn, Say(kEventUtteranceEnd)},
       "F F - - | F F - - | 00/0@0 00/8000@20 00/0@0 00/0@0"},
      {"stopped when idle",
       EndMode::StopWhenIdle,
       "FF--",
       {kEnded},
       {kMore, kMore},
       "F | F F - Stop | 01/0@0 01/0@0 10/8000@20"},
      {"at once", EndMode::StopWhenIdle, "F", {kEndedLast}, {}, "F | F Stop | 50/8000@10"},
      {"more to come",
       EndMode::GoOn,
       "F--",
       {kMore, kMore},
       {},
       "F - - | F - - | 01/0@0 01/0@0 00/0@0"},
  };
  AudioType type;
  type.SetPCM16(16000, 10);
  const std::vector<std::byte> frame(type.GetFrameSizeBytes());
  testing::CallWriter a, b;
  Splitter splitter(2, EndMode::GoOn);
  splitter.AddConsumer(a);
  splitter.Open();
  splitter.SetAudioType(type);
  splitter.AddConsumer(b);
  EXPECT_EQ(b.type, type);
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    const auto answerBy = [](const std::vector<PushResult>& answers) {
      return [&answers, next = std::size_t{0}](std::span<const std::byte>) mutable {
        return next < answers.size() ? answers[next++] : PushResult();
      };
    };
    a.answer = answerBy(row.a);
    b.answer = answerBy(row.b);
    a.TakeLog();
    b.TakeLog();
    splitter.SetEndMode(row.mode);
    splitter.Start();
    // That others hear the same, too.
    EXPECT_EQ(a.TakeLog(), "Start Parambb3a533a=0");
    EXPECT_EQ(b.TakeLog(), "Start Parambb3a533a=0");
    std::string answers;
    for (const char call : row.calls) {
      if (call == 'p') splitter.PassParam(1, 2);
      if (call == 's') splitter.PassParam(kBehindSplitter, 0);
      if (call == 'o') splitter.SetFrameOffset(100);
      if (call == 'n') splitter.Notify(Notice::Withdrawn, 3);
      if (call == 'e') splitter.Notify(Notice::Ended, 0);
      if (call == 'r') splitter.ReportEvent(Observation::SpeechConfirmed, 4, 5);
      if (call != 'F' && call != '-') continue;
      const auto [ended, more, event] =
          splitter.PushData(call == 'F' ? std::span(frame) : std::span<const std::byte>());
      char text[40];
      std::snprintf(text, sizeof text, "%s%d%d/%x@%u", answers.empty() ? "" : " ",
                    ended ? static_cast<int>(*ended) : 0, more, event.bits,
                    event.bits != 0 ? event.timeMs : 0);
      answers += text;
      if (ended) break;
    }
    EXPECT_EQ(a.log + " | " + b.log + " | " + answers, row.expected);
    if (splitter.GetState() == kSplitterRunning) splitter.Stop();
  }
  // Too late for what concerns the beginning.
  splitter.Start();
  splitter.PushData(frame);
  EXPECT_THROW(splitter.SetFrameOffset(1), InternalError);
  EXPECT_THROW(splitter.PassParam(1, 2), InternalError);
  splitter.Stop();
  splitter.Close();
  EXPECT_FALSE(a.type.HasFormat());
  a.TakeLog();
  splitter.RemoveAllConsumers();
  EXPECT_EQ(a.log, "Close");
}

}  // namespace
}  // namespace tessal

// Writer and reader together: in one thread, in two, and with what other machines write.
#include "tessal/recognizer/shm/shared_block.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <thread>

#include "tessal/authoring/chain_recorder.h"
#include "tessal/platform/error.h"
#include "tessal/platform/timing_events.h"
#include "tessal/recognizer/shm/mthread_buf_reader.h"
#include "tessal/recognizer/shm/mthread_buf_writer.h"
#include "tessal/recognizer/singlethread/single_thread_rec.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// What a consumer hears. Observations and parameters have no place between frames.
struct Calls {
  std::vector<std::string> stream, observations, params;
  bool operator==(const Calls&) const = default;

  bool IsBeginOf(const Calls& other) const {
    const auto isPrefix = [](const auto& a, const auto& b) {
      return a.size() <= b.size() && std::equal(a.begin(), a.end(), b.begin());
    };
    return isPrefix(stream, other.stream) && isPrefix(observations, other.observations) &&
           isPrefix(params, other.params);
  }
};

std::string Text(const char* name, std::uint32_t a, std::uint32_t b = 0) {
  return name + std::to_string(a) + "/" + std::to_string(b);
}

class Recorder final : public AudioConsumer, public AudioEventSource {
 public:
  std::deque<Calls> utterances;
  AudioType type;
  std::uint32_t endsAtFrame = 0xFFFFFFFF;  // by itself
  std::uint32_t lag = 0;                   // says then that it was over so many frames earlier
  bool tellsEnd = true;
  std::uint32_t moreEvents = 0;  // that it tells with the end
  std::optional<EndCode> endCode = EndCode::EndOfSpeech;
  bool isSlow = false;  // wants another call after each frame

  void SetAudioType(const AudioType& newType) override { type = newType; }
  void Start() override {
    utterances.emplace_back();
    hasEnded_ = false;
    nbrFrames_ = offset_ = 0;
  }
  PushResult PushData(std::span<const std::byte> frame) override {
    if (!frame.empty()) {
      std::uint32_t number = 0;
      std::memcpy(&number, frame.data(), 4);
      utterances.back().stream.push_back(Text("frame", number));
      if (++nbrFrames_ >= endsAtFrame) hasEnded_ = true;
    }
    PushResult result{.more = isSlow && !frame.empty()};
    if (hasEnded_) result.ended = endCode;
    if (nbrFrames_ >= endsAtFrame && tellsEnd) {
      const std::uint32_t end = offset_ + nbrFrames_ - lag;
      result.event = {kEventUtteranceEnd | moreEvents, type.Timing().FramesToMs(end), this};
    }
    return result;
  }
  void Stop() override { utterances.back().stream.push_back("stop"); }
  void SetFrameOffset(std::uint32_t frames) override {
    offset_ = frames;
    utterances.back().stream.push_back(Text("offset", frames));
  }
  void Open() override {}
  void Close() override {}
  void Notify(Notice notice, std::uint32_t value) override {
    utterances.back().stream.push_back(Text("notice", static_cast<std::uint32_t>(notice), value));
    hasEnded_ = hasEnded_ || IsEnd(notice);
  }
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override {
    utterances.back().observations.push_back(
        Text(observation == Observation::TrailingSilence ? "silence" : "confirmed", a, b));
  }
  void PassParam(ParamId id, ParamValue value) override {
    utterances.back().params.push_back(Text("param", id, value));
  }

 private:
  bool hasEnded_ = false;
  std::uint32_t nbrFrames_ = 0;
  std::uint32_t offset_ = 0;
};

AudioType MakeType(std::uint16_t nbrBytes) {
  AudioTypeRecord record = AudioType().record();
  record.samplingFrequency = 16000;
  record.frameShift = 160;
  record.components[0] = {kTransformedFeatures, 4, 1, 0};
  record.components[1] = {kSpeechFlag, 1, nbrBytes, 0};  // so that frames lie at odd places
  AudioType type;
  type.SetRecord(record);
  return type;
}

// Does the same to the writer and to a list of what should be heard.
class Talker {
 public:
  explicit Talker(MThreadBufWriter& writer, std::uint32_t seed)
      : writer_(writer), random_(testing::Seed(seed)) {}

  bool changesFrames = false;  // after a stop: their size

  std::uint32_t Random(std::uint32_t limit) {
    return static_cast<std::uint32_t>(random_() % limit);
  }

  // `more`: what happens when the reader is to go on. Returns false when the utterance was stopped.
  template <class OnAnswer>
  bool Speak(std::uint32_t number, Calls& calls, const OnAnswer& onAnswer) {
    writer_.Start();
    calls.params.push_back(Text("param", 1, number));
    writer_.PassParam(1, number);
    if (Random(2) != 0) {
      calls.stream.push_back(Text("offset", 100));
      writer_.SetFrameOffset(100);
    }
    const std::uint32_t nbrFrames = Random(30);
    std::vector<std::byte> frame(4u + nbrExtra_);
    for (std::uint32_t i = 0; i < nbrFrames; ++i) {
      if (Random(100) == 0) {
        writer_.Stop();
        if (changesFrames) {
          nbrExtra_ = static_cast<std::uint16_t>(1 + Random(5));
          writer_.SetAudioType(MakeType(nbrExtra_));
        }
        onAnswer(PushResult{.event = {kEventReaderWanted, 0, nullptr}});
        return false;
      }
      if (Random(8) == 0) {
        calls.stream.push_back(Text("notice", 7, i));
        writer_.Notify(Notice::Reset, i);
      }
      if (Random(8) == 0) {
        calls.observations.push_back(Text("silence", i, number));
        writer_.ReportEvent(Observation::TrailingSilence, i, number);
      }
      const std::uint32_t content = number * 100 + i;
      std::memcpy(frame.data(), &content, 4);
      calls.stream.push_back(Text("frame", content));
      if (!Push(frame, onAnswer)) return true;
    }
    calls.stream.push_back(Text("notice", 3, 5));
    writer_.Notify(Notice::Ended, 5);
    Push({}, onAnswer);
    return true;
  }

 private:
  template <class OnAnswer>
  bool Push(std::span<const std::byte> frame, const OnAnswer& onAnswer) {
    for (PushResult result = writer_.PushData(frame);; result = writer_.PushData({})) {
      onAnswer(result);
      if (result.ended) return false;
      if (!result.more) return true;
    }
  }

  std::uint16_t nbrExtra_ = 1;
  MThreadBufWriter& writer_;
  std::mt19937 random_;
};

// A block with both sides attached.
struct Pair {
  explicit Pair(std::uint32_t nbrSlots, std::uint16_t nbrBytes = 1)
      : memory((MTHREADBUF_HEADER_SIZE + nbrSlots * (nbrBytes + 6u)) / 4 + 1) {
    writer.Open();
    writer.SetAudioType(MakeType(nbrBytes));
    const auto data = std::as_writable_bytes(std::span(memory));
    writer.SetSharedMemory(data.data(), data.size());
    reader.SetSharedMemory(data.data(), data.size());
    reader.SetConsumer(consumer);
  }
  template <class T>
  void Poke(std::uint32_t place, T value) {
    std::memcpy(reinterpret_cast<std::byte*>(memory.data()) + place, &value, sizeof value);
  }

  std::vector<std::uint32_t> memory;
  Recorder consumer;
  MThreadBufWriter writer;
  MThreadBufReader reader;
};

TEST(SharedBlockTest, HandsOnEachCallAtItsPlace) {
  Pair pair(60);
  // Utterances go round their numbers soon.
  pair.Poke<std::uint16_t>(236, 65500);
  pair.Poke<std::uint16_t>(238, 65500);
  pair.Poke<std::uint16_t>(240, 65500);
  Talker talker(pair.writer, 1);
  for (std::uint32_t i = 0; i < 200; ++i) {
    SCOPED_TRACE(i);
    Calls expected;
    const bool isWhole = talker.Speak(i, expected, [](const PushResult&) {});
    pair.reader.Start();
    MThreadBufReader::Answer answer;
    for (int calls = 0; !answer.ended && calls < 1000; ++calls) answer = pair.reader.Process();
    ASSERT_EQ(answer.ended, isWhole ? EndCode::EndOfSpeech : EndCode::Aborted);
    if (isWhole) {
      ASSERT_EQ(pair.consumer.utterances.size(), 1u);
      ASSERT_EQ(pair.consumer.utterances[0].stream, expected.stream);
      ASSERT_EQ(pair.consumer.utterances[0], expected);
    }
    pair.consumer.utterances.clear();
  }
}

// One of many ways in which an utterance can go. Returns all answers of both sides, and what the
// consumer heard.
std::string TakeTurns(Pair& pair, std::uint32_t seed) {
  std::mt19937 random(testing::Seed(seed));
  const auto isOneOf = [&random](std::uint32_t n) { return random() % n == 0; };
  std::string log;
  const auto note = [&log](const AudioEvent& event, const std::optional<EndCode>& ended,
                           bool flag) {
    char text[60];
    std::snprintf(text, sizeof text, "%x@%x %d %d, ", event.bits, event.timeMs, flag,
                  ended ? static_cast<int>(*ended) : 0);
    log += text;
  };
  MThreadBufWriter& writer = pair.writer;
  MThreadBufReader& reader = pair.reader;
  const auto isReading = [&reader] { return reader.GetState() == kReaderRunning; };
  const auto read = [&](std::uint32_t nbrCalls) {
    for (; nbrCalls != 0 && isReading(); --nbrCalls) {
      const MThreadBufReader::Answer answer = reader.Process();
      note(answer.event, answer.ended, answer.isIdle);
    }
  };
  PushResult last;
  const auto push = [&](std::span<const std::byte> frame) {
    last = writer.PushData(frame);
    note(last.event, last.ended, last.more);
  };

  pair.consumer.utterances.clear();
  pair.consumer.endsAtFrame = isOneOf(2) ? random() % 30 + 1 : 0xFFFFFFFF;
  pair.consumer.isSlow = isOneOf(3);
  const bool listensOn = isOneOf(4);
  writer.SetParam(kContinuesAfterEnd, listensOn);
  reader.SetParam(kReaderKeepsHistory, isOneOf(2));
  AudioTypeRecord record = MakeType(static_cast<std::uint16_t>(1 + random() % 2)).record();
  record.components[1].kind = kDetectorState;
  AudioType type;
  type.SetRecord(record);
  writer.SetAudioType(type);

  if (isOneOf(2)) reader.Start();
  writer.Start();
  if (!isReading()) reader.Start();
  writer.PassParam(7, seed);
  const std::uint32_t first = isOneOf(2) ? random() % 1000 : 0;
  if (first != 0) writer.SetFrameOffset(first);
  std::vector<std::byte> frame(type.GetFrameSizeBytes());
  for (std::uint32_t i = 0; i < random() % 50 + 10 && !last.ended; ++i) {
    if (isOneOf(10)) writer.Notify(Notice::Reset, i);
    if (isOneOf(30)) writer.Notify(Notice::Withdrawn, i);
    if (isOneOf(6)) writer.ReportEvent(Observation::TrailingSilence, first + i, 4 << 16 | 3);
    if (isOneOf(6)) writer.ReportEvent(Observation::SpeechConfirmed, first + i, i);
    std::memcpy(frame.data(), &i, 4);
    frame[4] = std::byte(isOneOf(3) ? 4 : 1);
    push(frame);
    read(random() % 4);
    while (last.more && !last.ended) {
      if (!isReading()) reader.Start();
      read(1);
      push({});
    }
    if (isOneOf(100) && isReading()) reader.Stop();
    if (isOneOf(100)) break;
  }
  if (!last.ended && !isOneOf(4)) {
    constexpr Notice kEnds[] = {Notice::EndOfSpeech, Notice::Ended, Notice::SourceTimeout,
                                Notice::LongestSpeech};
    writer.Notify(kEnds[random() % 4], first + 20);
    push({});
    read(5);
  }
  if (!last.ended) writer.Stop();
  read(200);
  if (isReading()) reader.Stop();
  reader.SkipPendingUtterances();
  for (const Calls& calls : pair.consumer.utterances) {
    for (const auto* const list : {&calls.params, &calls.observations, &calls.stream}) {
      for (const std::string& call : *list) log += call + " ";
    }
  }
  return log;
}

TEST(SharedBlockTest, TakesEachUtteranceAsIfItWereTheFirst) {
  Pair used(60, 2);
  for (std::uint32_t seed = 0; seed < 500; ++seed) {
    Pair fresh(60, 2);
    ASSERT_EQ(TakeTurns(used, seed), TakeTurns(fresh, seed)) << seed;
  }
}

// Two threads and few slots. The reader sleeps when it may, and must be woken in time.
TEST(SharedBlockTest, WorksBetweenThreads) {
  constexpr std::uint32_t kNbrUtterances = 20000;
  Pair pair(7);
  pair.Poke<std::uint16_t>(236, 60000);
  pair.Poke<std::uint16_t>(238, 60000);
  pair.Poke<std::uint16_t>(240, 60000);
  std::mutex mutex;
  std::condition_variable isWanted;
  std::uint64_t nbrWakes = 0;
  bool isOver = false;
  const auto wake = [&] {
    const std::lock_guard lock(mutex);
    ++nbrWakes;
    isWanted.notify_one();
  };

  std::vector<Calls> said(kNbrUtterances);
  std::vector<bool> isWhole(kNbrUtterances);
  std::uint32_t nbrOversleeps = 0, nbrEnded = 0;
  std::thread reading([&] {
    std::mt19937 random(testing::Seed(2));
    std::uint64_t nbrSeen = 0;
    while (true) {
      pair.consumer.endsAtFrame =
          random() % 8 == 0 ? static_cast<std::uint32_t>(random() % 20 + 1) : 0xFFFFFFFF;
      if (random() % 50 == 0) pair.reader.SkipPendingUtterances();
      pair.reader.Start();
      while (true) {
        const MThreadBufReader::Answer answer = pair.reader.Process();
        if (answer.ended) {
          ++nbrEnded;
          break;
        }
        if (random() % 5000 == 0) {
          pair.reader.Stop();
          break;
        }
        if (!answer.isIdle) continue;
        std::unique_lock lock(mutex);
        if (!isWanted.wait_for(lock, std::chrono::seconds(5),
                               [&] { return nbrWakes != nbrSeen || isOver; })) {
          ++nbrOversleeps;
          return;
        }
        if (nbrWakes == nbrSeen && isOver) return;
        nbrSeen = nbrWakes;
      }
    }
  });
  Talker talker(pair.writer, 3);
  talker.changesFrames = true;
  for (std::uint32_t i = 0; i < kNbrUtterances; ++i) {
    isWhole[i] = talker.Speak(i, said[i], [&](const PushResult& result) {
      if ((result.event.bits & kEventReaderWanted) != 0) wake();
      if (result.more) std::this_thread::yield();
    });
  }
  {
    const std::lock_guard lock(mutex);
    isOver = true;
    isWanted.notify_one();
  }
  reading.join();
  EXPECT_EQ(nbrOversleeps, 0u);
  EXPECT_GT(nbrEnded, kNbrUtterances / 4);
  std::size_t nbrComplete = 0;
  for (Calls& heard : pair.consumer.utterances) {
    if (heard.params.empty()) continue;
    if (!heard.stream.empty() && heard.stream.back() == "stop") heard.stream.pop_back();
    const std::uint32_t number = static_cast<std::uint32_t>(
        std::stoul(heard.params[0].substr(heard.params[0].find('/') + 1)));
    ASSERT_TRUE(heard.IsBeginOf(said[number])) << number;
    nbrComplete += heard == said[number] ? 1 : 0;
  }
  EXPECT_GT(nbrComplete, kNbrUtterances / 4);
}

TEST(SharedBlockTest, WakesAndHoldsBack) {
  Pair pair(2);
  const auto push = [&](std::size_t size) {
    const PushResult result = pair.writer.PushData(std::vector<std::byte>(size));
    char text[40];
    std::snprintf(text, sizeof text, "%x %d %d", result.event.bits, result.more,
                  result.ended ? static_cast<int>(*result.ended) : 0);
    return std::string(text);
  };
  pair.reader.Start();
  EXPECT_TRUE(pair.reader.Process().isIdle);
  pair.writer.Start();
  EXPECT_EQ(push(5), "300 0 0");
  EXPECT_EQ(push(5), "500 1 0");
  EXPECT_THROW(push(5), LimitError);
  EXPECT_THROW(push(4), InternalError);
  EXPECT_EQ(push(0), "400 1 0");
  EXPECT_FALSE(pair.reader.Process().isIdle);
  EXPECT_EQ(push(0), "0 0 0");
  // The reader is done before the writer.
  pair.consumer.endsAtFrame = 2;
  EXPECT_EQ(pair.reader.Process().ended, EndCode::EndOfSpeech);
  EXPECT_EQ(push(5), "8000 0 5");
}

TEST(SharedBlockTest, TellsTheProducerHowItGoes) {
  Pair pair(300);
  MThreadBufWriter& writer = pair.writer;
  const auto push = [&](std::size_t size) {
    const PushResult result = writer.PushData(std::vector<std::byte>(size));
    char text[60];
    std::snprintf(text, sizeof text, "%x@%u %d %d", result.event.bits, result.event.timeMs,
                  result.more, result.ended ? static_cast<int>(*result.ended) : 0);
    return std::string(text);
  };
  const auto read = [&] {
    pair.reader.Start();
    while (!pair.reader.Process().ended) {
    }
  };
  writer.Start();
  writer.SetFrameOffset(100);
  EXPECT_EQ(push(5), "300@1000 0 0");
  EXPECT_EQ(push(5), "100@1010 0 0");
  EXPECT_THROW(writer.SetFrameOffset(1), InternalError);
  writer.Notify(Notice::SourceTimeout, 0);
  EXPECT_THROW(push(5), InternalError);
  EXPECT_EQ(push(0), "8000@1020 0 3");
  read();
  // The reader needs no more before anybody has ended the next one.
  writer.Start();
  EXPECT_EQ(push(5), "300@0 0 0");
  pair.consumer.endsAtFrame = 1;
  read();
  EXPECT_EQ(push(5), "8000@10 0 5");
  // And it has heard of the end when the producer asks.
  pair.consumer.endsAtFrame = 0xFFFFFFFF;
  writer.Start();
  push(5);
  writer.Notify(Notice::EndOfSpeech, 1);
  read();
  EXPECT_EQ(push(0), "8000@10 0 1");
}

TEST(SharedBlockTest, WakesTheReaderForAnything) {
  for (int way = 0; way < 3; ++way) {
    SCOPED_TRACE(way);
    Pair pair(60);
    pair.writer.Start();
    pair.reader.Start();
    const std::vector<std::byte> frame(5);
    for (int i = 0; i < 3; ++i) {
      pair.writer.PushData(frame);
      for (int calls = 0; !pair.reader.Process().isIdle; ++calls) ASSERT_LT(calls, 10);
      if (way == 0) pair.writer.Notify(Notice::Reset, 0);
      if (way == 1) pair.writer.ReportEvent(Observation::TrailingSilence, 0, 0);
      const PushResult result =
          pair.writer.PushData(way == 2 ? std::span(frame) : std::span<const std::byte>());
      EXPECT_NE(result.event.bits & kEventReaderWanted, 0u);
    }
  }
  // Also one that waits for an utterance which is stopped at once.
  Pair pair(60);
  pair.reader.Start();
  EXPECT_TRUE(pair.reader.Process().isIdle);
  pair.writer.Stop();
  EXPECT_EQ(pair.reader.Process().ended, EndCode::Aborted);
}

// Before an observation or a notice has no place any more.
TEST(SharedBlockTest, HoldsBackBeforeItsTablesAreFull) {
  for (const bool isNotice : {false, true}) {
    Pair pair(60);
    pair.writer.Start();
    int nbrEntries = 0;
    while (!pair.writer.PushData({}).more) {
      ASSERT_LT(++nbrEntries, 100);
      if (isNotice) {
        pair.writer.Notify(Notice::Reset, 0);
      } else {
        pair.writer.ReportEvent(Observation::TrailingSilence, 0, 0);
      }
    }
    EXPECT_EQ(nbrEntries, 96);
  }
}

TEST(SharedBlockTest, TellsTheFormatOfWhatComes) {
  Pair pair(30);
  const auto data = std::as_writable_bytes(std::span(pair.memory));
  MThreadBufWriter& writer = pair.writer;
  MThreadBufReader& reader = pair.reader;
  const AudioType& known = pair.consumer.type;
  EXPECT_EQ(known, MakeType(1));
  reader.RemoveSharedMemory();
  EXPECT_FALSE(known.HasFormat());
  EXPECT_THROW(writer.Start(), InconsistentError) << "nobody would read it";
  reader.SetSharedMemory(data.data(), data.size());
  EXPECT_EQ(known, MakeType(1));
  reader.ReleaseConsumer();
  pair.consumer.type = AudioType();
  reader.SetConsumer(pair.consumer);
  EXPECT_EQ(known, MakeType(1));
  writer.SetAudioType(MakeType(3));
  reader.SyncAudioType();
  EXPECT_EQ(known, MakeType(3));
  // As long as an utterance waits, its format stands.
  writer.Start();
  writer.PushData(std::vector<std::byte>(7));
  writer.Notify(Notice::Ended, 0);
  writer.PushData({});
  writer.SetAudioType(MakeType(2));
  reader.SyncAudioType();
  EXPECT_EQ(known, MakeType(3));
  EXPECT_THROW(writer.Start(), InconsistentError);
  reader.Start();
  while (!reader.Process().ended) {
  }
  writer.Start();
  reader.Start();
  EXPECT_EQ(known, MakeType(2));
  reader.Stop();
  writer.Stop();
  writer.Close();
  writer.Open();
  EXPECT_THROW(writer.Start(), InternalError) << "a new chain must say what it brings";
}

// Each utterance begins with parameters, for which there must be room however short it is.
TEST(SharedBlockTest, HoldsBackWhileManyUtterancesWait) {
  Pair pair(1000);
  pair.reader.Start();
  int nbrUtterances = 0;
  for (; nbrUtterances < 100; ++nbrUtterances) {
    pair.writer.Start();
    for (std::uint32_t i = 0; i < 10; ++i) pair.writer.PassParam(1, i);
    if (pair.writer.PushData(std::vector<std::byte>(5)).more) break;
    pair.writer.Notify(Notice::Ended, 0);
    EXPECT_TRUE(pair.writer.PushData({}).ended);
  }
  EXPECT_GT(nbrUtterances, 3);
  EXPECT_LT(nbrUtterances, 100);
  while (!pair.reader.Process().ended) {
  }
  pair.reader.Start();
  while (!pair.reader.Process().ended) {
  }
  EXPECT_FALSE(pair.writer.PushData({}).more);
}

TEST(SharedBlockTest, GetsAnotherWriter) {
  Pair pair(10);
  pair.writer.RemoveSharedMemory();
  const auto data = std::as_writable_bytes(std::span(pair.memory));
  {
    MThreadBufWriter gone;
    gone.Open();
    gone.SetAudioType(MakeType(1));
    gone.SetSharedMemory(data.data(), data.size());
    pair.reader.Start();
    gone.Start();
    EXPECT_FALSE(pair.reader.Process().ended);
  }
  EXPECT_EQ(pair.reader.Process().ended, EndCode::Aborted);
  pair.writer.SetSharedMemory(data.data(), data.size());
  pair.writer.Start();
}

// The same writer lets the block go and takes it again while the reader hears an utterance.
TEST(SharedBlockTest, KeepsUtterancesOfTwoWritersApart) {
  Pair pair(10);
  const auto say = [&pair](std::uint32_t first) {
    pair.writer.Start();
    for (std::uint32_t i = first; i < first + 4; ++i) {
      std::byte frame[5] = {};
      std::memcpy(frame, &i, 4);
      pair.writer.PushData(frame);
    }
    pair.writer.Notify(Notice::Ended, 0);
    EXPECT_TRUE(pair.writer.PushData({}).ended);
  };
  say(0);
  pair.reader.Start();
  pair.reader.Process();
  pair.writer.RemoveSharedMemory();
  const auto data = std::as_writable_bytes(std::span(pair.memory));
  pair.writer.SetSharedMemory(data.data(), data.size());
  say(100);
  EXPECT_EQ(pair.reader.Process().ended, EndCode::Aborted);
  pair.reader.Start();
  while (!pair.reader.Process().ended) {
  }
  ASSERT_EQ(pair.consumer.utterances.size(), 2u);
  EXPECT_EQ(pair.consumer.utterances[0].stream, (std::vector<std::string>{"frame0/0", "stop"}));
  EXPECT_EQ(pair.consumer.utterances[1].stream,
            (std::vector<std::string>{"frame100/0", "frame101/0", "frame102/0", "frame103/0",
                                      "notice3/0"}));
}

// Blocks written on machines with other byte orders.
TEST(SharedBlockTest, ReadsWhatOtherMachinesWrite) {
  for (const std::uint32_t order : {0x01020304u, 0x02010403u, 0x03040102u}) {
    SCOPED_TRACE(order);
    Pair pair(40);
    Talker talker(pair.writer, 5);
    Calls expected;
    while (!talker.Speak(1, expected, [](const PushResult&) {})) expected = {};
    pair.reader.ReleaseConsumer();
    pair.reader.RemoveSharedMemory();
    std::byte* const bytes = reinterpret_cast<std::byte*>(pair.memory.data());
    const auto swap = [&](std::uint32_t at, std::uint32_t size) {
      if (size == 2 && order != 0x02010403) std::swap(bytes[at], bytes[at + 1]);
      if (size != 4) return;
      std::uint32_t value = 0;
      std::memcpy(&value, bytes + at, 4);
      std::uint32_t result = 0;
      for (int i = 0; i < 4; ++i) {
        // Byte i of the order says where byte i of a value goes.
        const std::uint32_t from = (order >> (8 * i) & 0xff) - 1;
        result |= (value >> (8 * from) & 0xff) << (8 * i);
      }
      std::memcpy(bytes + at, &result, 4);
    };
    for (std::uint32_t at = 0; at < 236; at += 4) {
      // The record's components are 16 bits wide.
      const bool isHalves = at >= 16 + 32 && at < 16 + 112;
      swap(at, isHalves ? 2 : 4);
      if (isHalves) swap(at + 2, 2);
    }
    for (std::uint32_t at = 236; at < 248; at += 2) swap(at, 2);
    for (std::uint32_t at = 248; at < 4648; at += at < 3448 ? 16 : 12) {
      swap(at, 2);
      swap(at + 2, 2);
      for (std::uint32_t i = 4; i < (at < 3448 ? 16u : 12u); i += 4) swap(at + i, 4);
    }
    const std::uint32_t nbrSlots = 40;
    for (std::uint32_t i = 0; i < nbrSlots; ++i) {
      swap(4648 + 2 * i, 2);
      swap(4648 + 2 * nbrSlots + 5 * i, 4);
    }
    pair.reader.SetSharedMemory(bytes, 4 * pair.memory.size());
    pair.reader.SetConsumer(pair.consumer);
    EXPECT_EQ(pair.consumer.type, MakeType(1));
    while (pair.consumer.utterances.empty()) {  // of those that were stopped it hears nothing
      pair.reader.Start();
      while (!pair.reader.Process().ended) {
      }
    }
    EXPECT_EQ(pair.consumer.utterances[0], expected);
  }
}

// What comes between the end of speech and the notice of it is dropped, but nothing behind that.
TEST(SharedBlockTest, GoesOnBehindAnEnd) {
  Pair pair(60);
  pair.writer.SetParam(kContinuesAfterEnd, 1);
  pair.writer.Start();
  for (std::uint32_t i = 0; i < 10; ++i) {
    if (i == 6) {
      pair.writer.Notify(Notice::EndOfSpeech, 2);
      EXPECT_FALSE(pair.writer.PushData({}).ended);
    }
    std::byte frame[5] = {};
    std::memcpy(frame, &i, 4);
    pair.writer.PushData(frame);
  }
  pair.consumer.endCode.reset();  // it listens on
  pair.reader.Start();
  while (!pair.reader.Process().isIdle) {
  }
  const std::vector<std::string> expected = {"frame0/0", "frame1/0", "frame2/0", "notice0/2",
                                             "frame6/0", "frame7/0", "frame8/0", "frame9/0"};
  EXPECT_EQ(pair.consumer.utterances.at(0).stream, expected);
}

// Nor does a consumer that begins again behind the end hear anything from before it.
TEST(SharedBlockTest, BeginsAgainBehindAnEnd) {
  Pair pair(60);
  pair.reader.SetParam(kReaderKeepsHistory, 1);
  AudioTypeRecord record = MakeType(1).record();
  record.components[1].kind = kDetectorState;
  AudioType type;
  type.SetRecord(record);
  pair.writer.SetAudioType(type);
  pair.writer.SetParam(kContinuesAfterEnd, 1);
  pair.writer.Start();
  for (std::uint32_t i = 0; i < 20; ++i) {
    if (i == 12) {
      pair.writer.Notify(Notice::EndOfSpeech, 9);
      EXPECT_FALSE(pair.writer.PushData({}).ended);
    }
    std::byte frame[5] = {};
    std::memcpy(frame, &i, 4);
    frame[4] = std::byte{4};
    pair.writer.PushData(frame);
  }
  pair.writer.Notify(Notice::Ended, 0);
  pair.writer.PushData({});
  pair.reader.Start();
  for (int i = 0; i < 100 && !pair.reader.Process().ended; ++i) {
  }
  std::string heard;
  for (const Calls& calls : pair.consumer.utterances) {
    for (const std::string& call : calls.stream) heard += call + " ";
    heard += "| ";
  }
  EXPECT_EQ(heard,
            "frame0/0 frame1/0 frame2/0 frame3/0 frame4/0 frame5/0 frame6/0 frame7/0 frame8/0 "
            "frame9/0 notice0/9 | offset12/0 frame12/0 frame13/0 frame14/0 frame15/0 frame16/0 "
            "frame17/0 frame18/0 frame19/0 notice3/0 | ");
}

TEST(SharedBlockTest, TellsTheLoggerHowUtterancesEnd) {
  struct Logger final : EventLogger {
    std::string log;
    void Log(std::string_view) override {}
    void LogEvent(std::string_view, EventId, EventId event,
                  std::span<const std::uint64_t> values) override {
      log += std::map<EventId, std::string>{{kEventReaderStarts, "starts"},
                                            {kEventReaderEnds, "ends"},
                                            {kEventUtteranceEnded, "over"},
                                            {kEventEndOfSpeechAt, "silence"},
                                            {kEventSpeechEndedAt, "estimate"}}
                 .at(event);
      for (const std::uint64_t value : values) log += "@" + std::to_string(value);
      log += " ";
    }
  } logger;
  Pair pair(60);
  pair.reader.SetLogger(&logger);
  for (const std::uint32_t event : {+kEventEndOfSpeech, +kEventSpeechEndEstimate}) {
    pair.consumer.endsAtFrame = 3;
    pair.consumer.moreEvents = event | kEventRestarting;
    pair.writer.Start();
    for (int i = 0; i < 5; ++i) pair.writer.PushData(std::vector<std::byte>(5));
    pair.reader.Start();
    MThreadBufReader::Answer answer;
    while (!answer.ended) answer = pair.reader.Process();
    EXPECT_TRUE(pair.writer.PushData({}).ended);
    EXPECT_EQ(answer.event.bits, event);
    EXPECT_TRUE(answer.isIdle);
  }
  pair.reader.Start();
  pair.reader.Stop();
  EXPECT_EQ(logger.log,
            "starts over@30 silence@30 ends starts over@30 estimate@30 ends starts ends ");
  pair.reader.SetLogger(nullptr);
}

// The consumer ends at frame 20, but the mark in frame 23 says that speech goes on. Those before it
// lie in a silence that was told later. The same behind a few frames that were withdrawn, and when
// times begin anew there, as they do after 49 days.
TEST(SharedBlockTest, GivesTheConsumerAnotherChance) {
  constexpr std::uint32_t kFirst = 0xFFFFFFFF / 10 - 10;
  for (const std::uint32_t nbrWithdrawn : {0u, 5u}) {
    SCOPED_TRACE(nbrWithdrawn);
    Pair pair(60);
    pair.reader.SetParam(kReaderKeepsHistory, 1);
    AudioTypeRecord record = MakeType(1).record();
    record.components[1].kind = 29;
    AudioType type;
    type.SetRecord(record);
    pair.writer.SetAudioType(type);
    pair.writer.Start();
    pair.writer.PassParam(1, 2);
    const std::uint32_t begin = kFirst + nbrWithdrawn;
    for (std::uint32_t i = 0; i < nbrWithdrawn + 35; ++i) {
      if (i != 0 && i == nbrWithdrawn) pair.writer.Notify(Notice::Withdrawn, 0);
      if (i == nbrWithdrawn) pair.writer.SetFrameOffset(begin);
      std::byte frame[5] = {};
      std::memcpy(frame, &i, 4);
      frame[4] = std::byte(i <= nbrWithdrawn + 23 ? 4 : 1);
      pair.writer.PushData(frame);
    }
    pair.writer.ReportEvent(Observation::TrailingSilence, begin + 17, 6 << 16 | 4);
    pair.writer.ReportEvent(Observation::TrailingSilence, begin + 28, 3 << 16 | 3);
    pair.consumer.endsAtFrame = 21;
    pair.reader.Start();
    for (int i = 0; pair.consumer.utterances.size() < 2; ++i) {
      ASSERT_FALSE(pair.reader.Process().ended || i == 100);
    }
    pair.consumer.endsAtFrame = 1000;
    pair.writer.Notify(Notice::Ended, 0);
    while (!pair.reader.Process().ended) {
    }
    const Calls& second = pair.consumer.utterances[1];
    EXPECT_EQ(second.params, std::vector<std::string>{"param1/2"});
    EXPECT_EQ(second.observations,
              (std::vector<std::string>{Text("confirmed", begin + 24),
                                        Text("silence", begin + 28, 3 << 16 | 3)}));
    ASSERT_GT(second.stream.size(), 3u);
    EXPECT_EQ(second.stream[0], Text("offset", begin + 16));
    EXPECT_EQ(second.stream[1], Text("frame", nbrWithdrawn + 16));
    EXPECT_EQ(second.stream.size(), 1u + 35 - 16 + 1);
  }
}

// A consumer that has ended too early hears the rest, from a little before its end, as long as
// somebody speaks there. Compared with a search through all that was said.
class SecondChances {
 public:
  explicit SecondChances(std::uint32_t seed) : random_(testing::Seed(seed)) {
    first_ = Random(3) == 0 ? 0 : 1000 + Random(1000);
    nbrFrames_ = 20 + Random(120);
    nbrLive_ = Random(2) == 0 ? 0 : Random(20);
    nbrWithdrawn_ = Random(3) == 0 ? Random(20) : 0;
    nbrHeard_ = nbrWithdrawn_ + nbrLive_ + 1 + Random(30);
    tellsEnd_ = Random(4) != 0;
    lag_ = tellsEnd_ ? Random(std::min(nbrHeard_, 50u)) : 0;
    for (std::uint32_t i = 0; i < nbrFrames_;) {
      const bool isSpeech = Random(2) == 0;
      const std::uint32_t end = std::min(nbrFrames_, i + 1 + Random(30));
      constexpr int kSpeech[] = {2, 4, 7}, kOthers[] = {1, 3, 5, 6, 8};
      const int state = isSpeech ? kSpeech[Random(3)] : kOthers[Random(5)];
      if (isSpeech && Random(3) == 0) silences_.emplace_back(end, 1 + Random(end - i));
      while (i < end) {
        states_.push_back(static_cast<std::byte>(state));
        ++i;
      }
    }
  }

  std::vector<Calls> Listen(Pair& pair) {
    Recorder& consumer = pair.consumer;
    consumer.utterances.clear();
    consumer.endsAtFrame = nbrHeard_;
    consumer.lag = lag_;
    consumer.tellsEnd = tellsEnd_;
    consumer.isSlow = Random(2) == 0;
    if (pair.reader.GetState() != kReaderRunning) pair.reader.Start();
    pair.writer.Start();
    pair.writer.PassParam(1, 2);
    for (std::uint32_t i = 0; i < nbrWithdrawn_; ++i) Push(pair, 0xFFFF, 4);
    if (nbrWithdrawn_ != 0) pair.writer.Notify(Notice::Withdrawn, 0);
    pair.writer.SetFrameOffset(first_);
    auto silence = silences_.begin();
    for (std::uint32_t i = 0; i < nbrFrames_; ++i) {
      Push(pair, i, static_cast<int>(states_[i]));
      for (; silence != silences_.end() && silence->first == i + 1; ++silence) {
        pair.writer.ReportEvent(Observation::TrailingSilence, first_ + i + 1 - silence->second,
                                silence->second << 16 | 1);
      }
      for (bool isIdle = i >= nbrLive_; !isIdle;) isIdle = pair.reader.Process().isIdle;
    }
    pair.writer.Notify(Notice::Ended, 0);
    pair.writer.PushData({});
    for (int i = 0; i < 10000 && pair.reader.GetState() == kReaderRunning; ++i) {
      if (pair.reader.Process().isIdle && pair.reader.IsWaiting()) break;
    }
    return {consumer.utterances.begin(), consumer.utterances.end()};
  }
  std::vector<Calls> Expect() const;

 private:
  std::uint32_t Random(std::uint32_t limit) {
    return static_cast<std::uint32_t>(random_() % limit);
  }
  static void Push(Pair& pair, std::uint32_t number, int state) {
    std::byte frame[5] = {};
    std::memcpy(frame, &number, 4);
    frame[4] = static_cast<std::byte>(state);
    pair.writer.PushData(frame);
  }

  std::mt19937 random_;
  std::uint32_t first_, nbrFrames_, nbrLive_, nbrWithdrawn_, nbrHeard_, lag_;
  bool tellsEnd_;
  std::vector<std::byte> states_;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> silences_;  // where they end, and how long
};

std::vector<Calls> SecondChances::Expect() const {
  std::vector<Calls> result;
  std::uint32_t begin = 0, nbrRead = 0, speech = 0;
  while (true) {
    Calls& calls = result.emplace_back();
    calls.params = {"param1/2"};
    if (result.size() == 1 && nbrWithdrawn_ != 0) calls.stream = {Text("notice", 2)};
    calls.stream.push_back(Text("offset", first_ + begin));
    if (result.size() != 1) calls.observations = {Text("confirmed", first_ + speech + 1)};
    for (const auto& [end, length] : silences_) {
      if (result.size() != 1 && end - length <= speech) continue;
      calls.observations.push_back(Text("silence", first_ + end - length, length << 16 | 1));
    }
    const std::uint32_t stop = std::min(begin + nbrHeard_, nbrFrames_);
    for (std::uint32_t i = begin; i < stop; ++i) calls.stream.push_back(Text("frame", i));
    if (begin + nbrHeard_ > nbrFrames_) {
      calls.stream.push_back(Text("notice", 3));
      return result;
    }
    nbrRead = std::max(nbrRead, stop);
    const std::uint32_t kept = nbrRead - std::min(nbrRead, 40u);
    const std::uint32_t end = std::max(stop - lag_, kept);
    if (end <= begin + 5) return result;
    for (speech = end; speech < nbrFrames_; ++speech) {
      const int state = static_cast<int>(states_[speech]);
      const bool isSilent = std::ranges::any_of(silences_, [&](const auto& silence) {
        return speech < silence.first && speech + silence.second >= silence.first;
      });
      if ((state == 2 || state == 4 || state == 7) && !isSilent) break;
    }
    if (speech == nbrFrames_) return result;
    begin = std::max(end - 5, kept);
  }
}

TEST(SharedBlockTest, LetsTheConsumerHearAllThatIsSaid) {
  Pair pair(200);
  pair.reader.SetParam(kReaderKeepsHistory, 1);
  AudioTypeRecord record = MakeType(1).record();
  record.components[1].kind = kDetectorState;
  AudioType type;
  type.SetRecord(record);
  pair.writer.SetAudioType(type);
  std::size_t nbrChances = 0;
  for (std::uint32_t seed = 0; seed < 500; ++seed) {
    SecondChances stream(seed);
    const std::vector<Calls> heard = stream.Listen(pair), expected = stream.Expect();
    ASSERT_EQ(heard.size(), expected.size()) << seed;
    for (std::size_t i = 0; i < heard.size(); ++i) {
      ASSERT_EQ(heard[i].stream, expected[i].stream) << seed << " " << i;
      ASSERT_EQ(heard[i].observations, expected[i].observations) << seed << " " << i;
      ASSERT_EQ(heard[i].params, expected[i].params) << seed << " " << i;
    }
    nbrChances += heard.size() - 1;
  }
  EXPECT_GT(nbrChances, 300u);
}

// Frames come again when the notice is there already that all of them were withdrawn.
TEST(SharedBlockTest, RepeatsNothingThatWasWithdrawn) {
  Pair pair(60);
  pair.reader.SetParam(kReaderKeepsHistory, 1);
  AudioTypeRecord record = MakeType(1).record();
  record.components[1].kind = kDetectorState;
  AudioType type;
  type.SetRecord(record);
  pair.writer.SetAudioType(type);
  pair.writer.Start();
  const auto push = [&](std::uint32_t begin, std::uint32_t end) {
    for (std::uint32_t i = begin; i < end; ++i) {
      std::byte frame[5] = {};
      std::memcpy(frame, &i, 4);
      frame[4] = std::byte{4};
      pair.writer.PushData(frame);
    }
  };
  push(0, 30);
  pair.consumer.endsAtFrame = 21;
  pair.reader.Start();
  while (pair.consumer.utterances.size() < 2) pair.reader.Process();
  pair.reader.Process();
  pair.writer.Notify(Notice::Withdrawn, 0);
  push(30, 35);
  pair.writer.Notify(Notice::Ended, 0);
  while (!pair.reader.Process().ended) {
  }
  const std::vector<std::string> expected = {"offset16/0", "frame16/0", "notice2/0",
                                             "frame30/0",  "frame31/0", "frame32/0",
                                             "frame33/0",  "frame34/0", "notice3/0"};
  EXPECT_EQ(pair.consumer.utterances[1].stream, expected);
}

// Of an endless stream.
TEST(SharedBlockTest, KeepsOnlySilencesThatARestartNeeds) {
  for (const ParamValue keepsHistory : {0u, 1u}) {
    EndConsumer nobody;
    Pair pair(60);
    pair.reader.SetParam(kReaderKeepsHistory, keepsHistory);
    pair.reader.ReleaseConsumer();
    pair.reader.SetConsumer(nobody);
    pair.writer.Start();
    pair.reader.Start();
    const std::vector<std::byte> frame(5);
    const auto listen = [&](std::uint32_t begin, std::uint32_t end) {
      for (std::uint32_t i = begin; i != end; ++i) {
        pair.writer.PushData(frame);
        pair.writer.ReportEvent(Observation::TrailingSilence, i, 1 << 16 | 1);
        pair.reader.Process();
      }
    };
    listen(0, 100);
    const std::size_t before = testing::GlobalAllocations();
    listen(100, 10000);
    EXPECT_EQ(testing::GlobalAllocations(), before);
  }
}

// While speech goes on all the time. Whoever ends within five frames would begin there again.
TEST(SharedBlockTest, BeginsNowhereTwice) {
  for (const std::uint32_t nbrHeard : {1u, 5u, 6u, 15u}) {
    SCOPED_TRACE(nbrHeard);
    Pair pair(60);
    pair.reader.SetParam(kReaderKeepsHistory, 1);
    AudioTypeRecord record = MakeType(1).record();
    record.components[1].kind = kDetectorState;
    AudioType type;
    type.SetRecord(record);
    pair.writer.SetAudioType(type);
    for (std::uint32_t utterance = 0; utterance < 2; ++utterance) {
      pair.writer.Start();
      for (std::uint32_t i = 0; i < 25; ++i) {
        std::byte frame[5] = {};
        std::memcpy(frame, &i, 4);
        frame[4] = std::byte{4};
        pair.writer.PushData(frame);
      }
      pair.writer.Notify(Notice::Ended, 0);
      pair.writer.PushData({});
    }
    pair.consumer.endsAtFrame = nbrHeard;
    pair.reader.Start();
    for (int i = 0; i < 1000 && !pair.reader.IsWaiting(); ++i) pair.reader.Process();
    std::map<std::string, int> begins;
    for (const Calls& calls : pair.consumer.utterances) {
      for (const std::string& call : calls.stream) {
        if (!call.starts_with("frame")) continue;
        ++begins[call];
        break;
      }
    }
    EXPECT_EQ(begins["frame0/0"], 2);
    for (const auto& [frame, count] : begins) EXPECT_LE(count, 2) << frame;
  }
}

// A consumer may stop the reader in the middle of any call.
TEST(SharedBlockTest, IsStoppedFromInside) {
  for (const ParamValue keepsHistory : {0, 1}) {
    authoring::ChainRecorder consumer;
    Pair pair(60);
    MThreadBufReader& reader = pair.reader;
    reader.ReleaseConsumer();
    reader.SetConsumer(consumer);
    reader.SetParam(kReaderKeepsHistory, keepsHistory);
    const auto hear = [&] {
      pair.writer.Start();
      pair.writer.PassParam(1, 2);
      pair.writer.SetFrameOffset(100);
      for (std::uint32_t i = 0; i < 5; ++i) {
        pair.writer.ReportEvent(Observation::TrailingSilence, 100 + i, 1);
        pair.writer.PushData(std::vector<std::byte>(5, static_cast<std::byte>(i)));
      }
      pair.writer.Notify(Notice::Ended, 0);
      pair.writer.PushData({});
      consumer.log.clear();
      consumer.frames.clear();
      reader.Start();
      while (reader.GetState() == kReaderRunning) {
        const MThreadBufReader::Answer answer = reader.Process();
        EXPECT_EQ(answer.ended.has_value(), reader.GetState() != kReaderRunning);
      }
      return std::pair(consumer.log, consumer.frames);
    };
    const auto expected = hear();
    ASSERT_EQ(expected.second.size(), 5u);
    int nbrCalls = 0, stopAt = 0;
    consumer.onCall = [&] {
      if (++nbrCalls != stopAt) return;
      reader.Stop();
      EXPECT_THROW(reader.RemoveSharedMemory(), StateError);
      EXPECT_THROW(reader.ReleaseConsumer(), StateError);
    };
    for (bool wasStopped = true; wasStopped;) {
      nbrCalls = 0;
      ++stopAt;
      const std::string log = hear().first;
      wasStopped = std::exchange(nbrCalls, stopAt) >= stopAt;
      EXPECT_EQ(log.ends_with("Stop"), wasStopped) << stopAt << ": " << log;
      ASSERT_EQ(hear(), expected) << stopAt;
    }
    EXPECT_GT(stopAt, 12);
  }
}

TEST(SharedBlockTest, RefusesDamagedBlocks) {
  const auto readDamaged = [](std::uint32_t place, std::uint32_t value) {
    Pair pair(10);
    pair.writer.Start();
    pair.writer.PushData(std::vector<std::byte>(5));
    pair.Poke(place, value);
    if (place >= 208) pair.Poke<std::uint16_t>(242, 9);  // so that positions are read
    pair.reader.Start();
  };
  EXPECT_THROW(readDamaged(204, 0), DataError);
  EXPECT_THROW(readDamaged(204, 11), DataError);
  EXPECT_THROW(readDamaged(204, 0x80000000), DataError);
  for (const std::uint32_t place : {212u, 216u, 220u}) {
    EXPECT_THROW(readDamaged(place, 100), DataError);
  }
  EXPECT_THROW(readDamaged(12, 77), InternalError);  // two versions of the format

  Pair pair(10);
  const auto data = std::as_writable_bytes(std::span(pair.memory));
  MThreadBufWriter writer;
  MThreadBufReader reader;
  EXPECT_THROW(writer.SetSharedMemory(data.data(), data.size()), DataError);
  EXPECT_THROW(reader.SetSharedMemory(data.data(), data.size()), ArgError);
  EXPECT_THROW(reader.SetSharedMemory(data.data(), 4647), LimitError);
  EXPECT_THROW(reader.SetSharedMemory(data.data(), std::uint64_t{1} << 32), LimitError);
  EXPECT_THROW(reader.SetSharedMemory(data.data() + 2, data.size() - 2), ArgError);
  EXPECT_EQ(writer.GetState(), kWriterClosed);
  pair.reader.RemoveSharedMemory();
  pair.Poke(12, 77);
  EXPECT_THROW(reader.SetSharedMemory(data.data(), data.size()), InternalError);
  EXPECT_EQ(reader.GetState(), kReaderInitial) << "the host may free the block";
}

}  // namespace
}  // namespace tessal

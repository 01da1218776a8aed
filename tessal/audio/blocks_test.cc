// Blocks of a chain that need no features: source, splitter, converter, tap, recording.
#include <gtest/gtest.h>

#include <boost/json/parse.hpp>
#include <boost/json/serialize.hpp>
#include <cmath>
#include <cstring>
#include <numbers>
#include <random>
#include <string>
#include <vector>

#include "tessal/audio/audio_input_tap.h"
#include "tessal/audio/recorded_audio.h"
#include "tessal/audio/source/audio_source.h"
#include "tessal/audio/splitter.h"
#include "tessal/audio/sub_sampler.h"
#include "tessal/audio/time_logger.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::ChainRecorder;

std::vector<std::int16_t> MakeSine(double hz, std::uint32_t rate, std::size_t count, double level) {
  std::vector<std::int16_t> samples;
  for (std::size_t i = 0; i < count; ++i) {
    samples.push_back(static_cast<std::int16_t>(
        std::lround(level * std::sin(2 * std::numbers::pi * hz * static_cast<double>(i) / rate))));
  }
  return samples;
}

std::vector<std::int16_t> SamplesOf(const ChainRecorder& recorder) {
  std::vector<std::int16_t> samples;
  for (const auto& frame : recorder.frames) {
    const std::size_t size = samples.size();
    samples.resize(size + frame.size() / 2);
    std::memcpy(samples.data() + size, frame.data(), frame.size());
  }
  return samples;
}

// Runs a source to its end, with blocks of random sizes.
std::vector<AudioEvent> RunSource(AudioSource& source, std::span<const std::byte> audio,
                                  std::uint32_t seed) {
  std::mt19937 random(testing::Seed(seed));
  std::vector<AudioEvent> events;
  source.Start();
  for (bool isFed = false;;) {
    if (source.GetState() == AUDIOSRCSTATE_WAITINGFORDATA) {
      if (audio.empty()) {
        EXPECT_FALSE(isFed) << "wants data behind the end";
        isFed = true;
        source.EndOfData();
      } else {
        const std::size_t size = std::min<std::size_t>(audio.size(), random() % 900);
        source.PushData(audio.first(size));
        audio = audio.subspan(size);
      }
    }
    const AudioSource::Answer answer = source.Process();
    if (answer.event) events.push_back(answer.event);
    if (answer.ended) return events;
  }
}

TEST(AudioSourceTest, CutsBlocksIntoFrames) {
  AudioType type;
  type.SetPCM16(16000, 10);
  const std::vector<std::int16_t> samples = MakeSine(440, 16000, 16000, 8000);
  for (std::uint32_t seed = 0; seed < 20; ++seed) {
    AudioSource source;
    ChainRecorder recorder;
    source.SetConsumer(recorder);
    source.SetAudioType(type);
    const auto events = RunSource(source, std::as_bytes(std::span(samples)), seed);
    EXPECT_EQ(SamplesOf(recorder), samples);
    EXPECT_EQ(recorder.log, "Start Notice8/0 Notice3/0");
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].bits, kEventUtteranceEnd);
    EXPECT_EQ(events[0].timeMs, 1000u);
    source.ReleaseConsumer();
  }
}

TEST(AudioSourceTest, EndsByItselfWhenItsTimeIsUp) {
  AudioType type;
  type.SetPCM16(16000, 10);
  AudioSource source;
  ChainRecorder recorder;
  source.SetConsumer(recorder);
  source.SetAudioType(type);
  source.SetParam(kSourceTimeoutMs, 1000);
  const std::vector<std::int16_t> samples(32000);
  const auto events = RunSource(source, std::as_bytes(std::span(samples)), 1);
  EXPECT_EQ(recorder.frames.size(), 101u);
  EXPECT_EQ(recorder.log, "Start Notice8/0 Notice4/0");
  ASSERT_FALSE(events.empty());
  EXPECT_EQ(events[0].bits, kEventUtteranceEnd | kEventTimeout);
  source.ReleaseConsumer();
}

TEST(AudioSourceTest, StaysAsItWasWhenItsConsumerRefusesATypeOfAudio) {
  AudioType type;
  type.SetPCM16(16000, 10);
  AudioSource source;
  ChainRecorder recorder;
  source.SetConsumer(recorder);
  recorder.refusesTypes = true;
  EXPECT_THROW(source.SetAudioType(type), ChainRecorder::Failure);
  EXPECT_EQ(source.GetState(), AUDIOSRCSTATE_CONSUMERSET);
  recorder.refusesTypes = false;
  source.ReleaseConsumer();
}

// By a clock that goes on by a tick whenever somebody looks.
TEST(AudioSourceTest, ReportsTheTimeOfAnUtterance) {
  struct Host {
    std::uint32_t tick = 0;
    std::string report;
  } host;
  TimeLoggerSetup setup{};
  setup.ticksPerSecond = 1000;
  setup.clockUser = setup.user = &host;
  setup.clock = [](void* user) { return ++static_cast<Host*>(user)->tick; };
  setup.pfwrite = [](const void* data, std::size_t size, std::size_t count, void* user) {
    static_cast<Host*>(user)->report.assign(static_cast<const char*>(data), size * count);
    return count;
  };
  TimeLogger logger(setup);
  logger.SetParam(kTimeLoggerScheme, 2);
  AudioType type;
  type.SetPCM16(16000, 10);
  AudioSource source;
  ChainRecorder recorder;
  source.SetLogger(&logger);
  source.SetConsumer(recorder);
  source.SetAudioType(type);
  // A run that couldn't be stopped properly hides no later one.
  recorder.onStop = [] { throw ChainRecorder::Failure(); };
  source.Start();
  EXPECT_THROW(source.Stop(), ChainRecorder::Failure);
  const std::vector<std::int16_t> samples(16000);
  RunSource(source, std::as_bytes(std::span(samples)), 1);
  const boost::json::value report = boost::json::parse(host.report);
  EXPECT_EQ(report.at("utteranceTimeMs"), 1000);
  EXPECT_GE(report.at("elapsedTimeMs").as_int64(), 100);  // a tick for each frame
  EXPECT_GE(report.at("realTimeFactor").as_int64(), 10);
  source.ReleaseConsumer();
}

// What a tap takes out of one chain goes into another one, events in their places.
TEST(AudioInputTapTest, FeedsAnotherSource) {
  AudioType type;
  type.SetPCM16(16000, 10);
  AudioInputTap tap;
  AudioSource source;
  ChainRecorder recorder;
  tap.Open();
  tap.SetAudioType(type);
  source.SetConsumer(recorder);
  source.SetAudioType(type);
  source.Start();
  tap.Start();
  std::vector<std::byte> block;
  const auto drain = [&] {
    while (source.GetState() == AUDIOSRCSTATE_HASDATA && !source.Process().ended) {
    }
  };
  const auto pump = [&](std::span<const std::byte> frame) {
    PushResult result = tap.PushData(frame);
    for (;; result = tap.PushData({})) {
      if ((result.event.bits & kTapHasEvent) != 0) source.HandleEvent(tap.FetchEvent());
      if ((result.event.bits & kTapHasFrame) != 0) {
        const auto taken = tap.BorrowFrame();
        block.assign(taken.begin(), taken.end());
        source.PushData(block);
        drain();
      }
      if (result.ended || !result.more) return result.ended;
    }
  };
  const std::vector<std::int16_t> samples = MakeSine(300, 16000, 800, 5000);
  const auto frameAt = [&](std::size_t i) {
    return std::as_bytes(std::span(samples).subspan(i * 160, 160));
  };
  tap.SetFrameOffset(7);
  pump(frameAt(0));
  tap.ReportEvent(Observation::SpeechConfirmed, 9, 8);
  pump(frameAt(1));
  tap.Notify(Notice::Withdrawn, 0);
  tap.SetFrameOffset(20);
  for (std::size_t i = 2; i < 5; ++i) pump(frameAt(i));
  tap.Notify(Notice::Ended, 0);
  EXPECT_EQ(pump({}), EndCode::EndOfAudio);
  source.EndOfData();
  drain();
  EXPECT_EQ(recorder.log, "Start Notice8/0 Offset7 Event1/9/8 Notice2/0 Offset20 Notice3/0");
  EXPECT_EQ(SamplesOf(recorder), samples);
  EXPECT_EQ(tap.GetState(), AUDIOTAPSTATE_READY);
  // The last frame keeps its time when it comes with the end.
  tap.Start();
  tap.PushData(frameAt(0));
  tap.ReportEvent(Observation::SpeechConfirmed, 1, 0);
  tap.PushData(frameAt(1));
  tap.Notify(Notice::Ended, 0);
  const AudioEvent last = tap.PushData({}).event;
  EXPECT_EQ(last.bits, kTapHasFrame | kEventUtteranceEnd);
  EXPECT_EQ(last.timeMs, 10u);
  // Nor is it lost when the next utterance begins before the owner gets the answer. But whoever
  // leaves it there doesn't take it for a frame of that one.
  for (const bool isTaken : {true, false}) {
    tap.Start();
    if (isTaken) {
      EXPECT_TRUE(std::ranges::equal(tap.BorrowFrame(), frameAt(1)));
    }
    tap.ReportEvent(Observation::SpeechConfirmed, 1, 0);
    tap.PushData(frameAt(1));
    EXPECT_TRUE(tap.BorrowFrame().empty());
    tap.Notify(Notice::Ended, 0);
    tap.PushData({});
  }
  // Others in the chain may want further calls before the owner has its turn.
  tap.Start();
  tap.PushData(frameAt(2));
  tap.PushData({});
  EXPECT_TRUE(std::ranges::equal(tap.BorrowFrame(), frameAt(2)));
  // A frame that nobody took is gone when the next one comes, which isn't there before it is
  // announced.
  tap.PushData(frameAt(1));
  tap.ReportEvent(Observation::SpeechConfirmed, 1, 0);
  EXPECT_EQ(tap.PushData(frameAt(2)).event.bits, kTapHasEvent);
  EXPECT_TRUE(tap.BorrowFrame().empty());
  EXPECT_EQ(tap.PushData({}).event.bits, kTapHasFrame);
  EXPECT_TRUE(std::ranges::equal(tap.BorrowFrame(), frameAt(2)));
  tap.Stop();
  tap.Close();
  source.ReleaseConsumer();
}

constexpr std::uint32_t kRates[][2] = {
    {11000, 8000},  {16000, 8000},  {20000, 8000},  {22000, 8000},  {24000, 8000},  {32000, 8000},
    {44000, 8000},  {48000, 8000},  {16000, 11000}, {20000, 11000}, {22000, 11000}, {24000, 11000},
    {32000, 11000}, {44000, 11000}, {48000, 11000}, {8000, 11000},  {20000, 16000}, {22000, 16000},
    {24000, 16000}, {32000, 16000}, {44000, 16000}, {48000, 16000}, {8000, 16000},  {11000, 16000}};

// What comes out of a converter for a sine.
std::vector<std::int16_t> ConvertSine(double hz, std::uint32_t from, std::uint32_t to,
                                      std::uint32_t& rate) {
  SubSampler sampler;
  ChainRecorder recorder;
  sampler.SetConsumer(recorder);
  sampler.Open();
  sampler.SetParam(kUpsamplingEnabled, 1);
  sampler.SetOutputRate(to);
  AudioType type;
  type.SetPCM16(from, 10);
  sampler.SetAudioType(type);
  sampler.Start();
  authoring::PushAll(sampler, type, MakeSine(hz, from, from / 2, 16000));
  rate = recorder.type.GetSamplingFrequency();
  sampler.Close();
  sampler.ReleaseConsumer();
  return SamplesOf(recorder);
}

// In decibels; without the ends, where the sine begins and breaks off.
double LevelOf(std::span<const double> samples, std::uint32_t rate) {
  double energy = 1;
  for (std::size_t i = rate / 20; i + rate / 20 < samples.size(); ++i)
    energy += samples[i] * samples[i];
  return 10 * std::log10(energy);
}

TEST(SubSamplerTest, SinesKeepTheirShape) {
  for (const auto& [from, to] : kRates) {
    std::uint32_t rate = 0;
    for (const double hz : {300.0, 1000.0, 2500.0}) {
      SCOPED_TRACE(std::to_string(from) + " to " + std::to_string(to) + ": " + std::to_string(hz));
      const std::vector<std::int16_t> got = ConvertSine(hz, from, to, rate);
      const std::vector<std::int16_t> ideal = MakeSine(hz, rate, got.size(), 16000);
      ASSERT_GE(got.size(), rate * 48 / 100);
      std::vector<double> error, expected(ideal.begin(), ideal.end());
      for (std::size_t i = 0; i < got.size(); ++i) error.push_back(got[i] - ideal[i]);
      EXPECT_LE(LevelOf(error, rate), LevelOf(expected, rate) - 45);
    }
    // What the lower rate can't hold doesn't come back as another tone.
    const std::vector<double> loud(rate / 2, 16000 / std::numbers::sqrt2);
    for (double hz = 0.56 * std::min(from, to); hz < from / 2.0; hz *= 1.13) {
      SCOPED_TRACE(std::to_string(from) + " to " + std::to_string(to) + ": " + std::to_string(hz));
      const std::vector<std::int16_t> got = ConvertSine(hz, from, to, rate);
      const std::vector<double> rest(got.begin(), got.end());
      EXPECT_LE(LevelOf(rest, rate), LevelOf(loud, rate) - 38);
    }
  }
}

TEST(SubSamplerTest, TellsAtTheStartWhatCantBeDone) {
  constexpr std::uint32_t kFrom[] = {8000, 12000};
  constexpr const char* kExpected[] = {
      "Error in subsampler. Requesting to resample from 8000Hz to 16000Hz. This is not a supported "
      "pair. Check whether upsampling is enabled.",
      "Error in subsampler. Requesting to resample from 12000Hz to 16000Hz. This is not a "
      "supported "
      "pair."};
  for (int i = 0; i < 2; ++i) {
    SubSampler sampler;
    ChainRecorder recorder;
    sampler.SetConsumer(recorder);
    sampler.Open();
    sampler.SetOutputRate(16000);
    AudioType type;
    type.SetPCM16(kFrom[i], 10);
    sampler.SetAudioType(type);
    try {
      sampler.Start();
      FAIL();
    } catch (const Error& error) {
      EXPECT_STREQ(error.what(), kExpected[i]);
    }
    EXPECT_EQ(recorder.log, "");
  }
}

// What can't be converted is refused or told at the start, and the last word counts.
TEST(SubSamplerTest, ForgetsWhatItCouldNotDo) {
  const std::vector<std::int16_t> samples = MakeSine(440, 16000, 1600, 8000);
  AudioType type, tooShort, withoutRate;
  type.SetPCM16(16000, 10);
  AudioTypeRecord record = type.record();
  record.frameShift = record.components[0].count = 1;
  tooShort.SetRecord(record);
  record.samplingFrequency = 0;
  withoutRate.SetRecord(record);
  SubSampler sampler;
  ChainRecorder recorder;
  sampler.SetConsumer(recorder);
  sampler.Open();
  sampler.SetOutputRate(8000);
  sampler.SetAudioType(tooShort);
  EXPECT_THROW(sampler.Start(), NotSupportedError);
  sampler.SetAudioType(type);
  EXPECT_THROW(sampler.SetAudioType(withoutRate), InternalError);
  sampler.Start();
  authoring::PushAll(sampler, type, samples);
  EXPECT_EQ(recorder.frames.size(), 10u);
  sampler.Close();
  sampler.ReleaseConsumer();
}

// Answers as it is told.
class ScriptedConsumer final : public AudioConsumer {
 public:
  std::vector<PushResult> answers;  // the last one again and again
  std::string log;
  std::size_t next = 0;
  bool canStart = true, canStop = true;

  void SetAudioType(const AudioType&) override {}
  void Start() override {
    if (!canStart) throw DataError("start");
  }
  PushResult PushData(std::span<const std::byte> frame) override {
    log += frame.empty() ? "-" : "F";
    return answers[std::min(next++, answers.size() - 1)];
  }
  void Stop() override {
    log += "S";
    if (!canStop) throw DataError("stop");
  }
  void SetFrameOffset(std::uint32_t) override { log += "O"; }
  void Open() override {}
  void Close() override {}
  void Notify(Notice notice, std::uint32_t) override {
    log += "N" + std::to_string(static_cast<int>(notice));
  }
  void ReportEvent(Observation, std::uint32_t, std::uint32_t) override {}
  void PassParam(ParamId, ParamValue) override {}
};

TEST(SplitterTest, PutsAnswersTogether) {
  const PushResult on, more{{}, true, {}}, ended{EndCode::ByReader, false, {}};
  const PushResult endedLater{EndCode::EndOfSpeech, false, {}};
  const PushResult found{{}, false, {kEventUtteranceEnd, 0, nullptr}};
  const PushResult event{{}, false, {kEventGainRequested, 1, nullptr}};
  struct Case {
    Splitter::EndMode mode;
    std::vector<PushResult> a, b;
    std::string logA, logB;  // of three frames
    std::string answers;     // ended, more and event of each call
  };
  const Case cases[] = {
      {Splitter::EndMode::StopWhenIdle,
       {on, ended},
       {on, more, on},
       "FF",
       "FFFS",
       "00/0 01/0 50/8000"},
      {Splitter::EndMode::EndAll, {found}, {on}, "F--", "FN3--", "00/8000 00/0 00/0"},
      {Splitter::EndMode::GoOn, {ended}, {on}, "F", "FFF", "00/0 00/0 00/0"},
      {Splitter::EndMode::GoOn, {ended}, {on, on, endedLater}, "F", "FFF", "00/0 00/0 50/8000"},
      {Splitter::EndMode::GoOn, {event, on}, {event, on}, "FF", "FF", "01/10 00/10 00/0"},
  };
  AudioType type;
  type.SetPCM16(16000, 10);
  const std::vector<std::byte> frame(type.GetFrameSizeBytes());
  for (const Case& c : cases) {
    ScriptedConsumer a, b;
    a.answers = c.a;
    b.answers = c.b;
    Splitter splitter(2, c.mode);
    splitter.AddConsumer(a);
    splitter.AddConsumer(b);
    EXPECT_THROW(splitter.AddConsumer(b), LimitError);
    splitter.Open();
    splitter.SetAudioType(type);
    splitter.Start();
    std::string answers;
    for (int i = 0; i < 3; ++i) {
      const PushResult result = splitter.PushData(frame);
      char text[40];
      std::snprintf(text, sizeof text, "%s%d%d/%x", i == 0 ? "" : " ",
                    result.ended ? static_cast<int>(*result.ended) : 0, result.more,
                    result.event.bits);
      answers += text;
    }
    EXPECT_EQ(a.log, c.logA);
    EXPECT_EQ(b.log, c.logB);
    EXPECT_EQ(answers, c.answers);
    splitter.Stop();
    splitter.Close();
    splitter.RemoveAllConsumers();
  }
}

TEST(SplitterTest, StopsAllWhenOneCantStart) {
  AudioType type;
  type.SetPCM16(16000, 10);
  ScriptedConsumer a, b, c;
  a.canStop = c.canStart = false;
  Splitter splitter(3, Splitter::EndMode::GoOn);
  for (ScriptedConsumer* const consumer : {&a, &b, &c}) splitter.AddConsumer(*consumer);
  splitter.Open();
  splitter.SetAudioType(type);
  try {
    splitter.Start();
    ADD_FAILURE();
  } catch (const DataError& error) {
    EXPECT_STREQ(error.what(), "start");
  }
  EXPECT_EQ(a.log + b.log + c.log, "SS");
  splitter.Close();
  splitter.RemoveAllConsumers();
}

// One may have decided before there was any speech. Then the others, too, have an end, and no use
// for the place of frames that they don't get.
TEST(SplitterTest, TellsTheFrameOffsetToThoseWhoGetFrames) {
  AudioType type;
  type.SetPCM16(16000, 10);
  for (const bool hasFound : {false, true}) {
    ScriptedConsumer a, b;
    a.answers = {{{}, false, {hasFound ? kEventUtteranceEnd : 0u, 0, nullptr}}};
    b.answers = {{}};
    Splitter splitter(2, Splitter::EndMode::EndAll);
    splitter.AddConsumer(a);
    splitter.AddConsumer(b);
    splitter.Open();
    splitter.SetAudioType(type);
    splitter.Start();
    splitter.PushData({});
    splitter.SetFrameOffset(100);
    EXPECT_EQ(a.log + " " + b.log, hasFound ? "- -N3" : "-O -O");
    splitter.Stop();
    splitter.Close();
    splitter.RemoveAllConsumers();
  }
}

TEST(RecordedAudioTest, PlaysTheChosenFrames) {
  AudioType type;
  type.SetPCM16(16000, 10);
  RecordedAudio recording(1024);
  EXPECT_THROW(recording.AppendData(std::vector<std::byte>(320)), StateError);
  recording.SetAudioType(type);
  recording.SetFirstFrame(100);
  for (int i = 0; i < 10; ++i) {
    recording.AppendData(std::vector<std::byte>(320, static_cast<std::byte>(i)));
  }
  const auto play = [&] {
    std::string text;
    recording.StartReading();
    for (auto frame = recording.ReadNextFrame(); !frame.empty();
         frame = recording.ReadNextFrame()) {
      EXPECT_TRUE(std::ranges::all_of(frame, [&](std::byte b) { return b == frame[0]; }));
      text += std::to_string(std::to_integer<int>(frame[0]));
    }
    return text;
  };
  EXPECT_EQ(play(), "0123456789");
  recording.SelectRangeMs(1020, 1050);
  EXPECT_EQ(play(), "234");
  EXPECT_THROW(recording.SelectRangeMs(990, 1050), ArgError);
  EXPECT_THROW(recording.SelectRangeMs(1000, 1110), ArgError);
  EXPECT_THROW(recording.SelectRangeMs(1050, 1020), InconsistentError);
  EXPECT_EQ(play(), "234");
  recording.TruncateAt(103);
  EXPECT_EQ(play(), "012");
  recording.TruncateAt(100);
  EXPECT_EQ(play(), "");
  // Whoever reads the next one while it is written begins with its first frame.
  recording.Reset();
  recording.AppendData(std::vector<std::byte>(320, std::byte{7}));
  EXPECT_FALSE(recording.ReadNextFrame().empty());
}

// The picture of a chain, from which reports are made, has only those who belong to it.
TEST(ChainBlockTest, BlocksForgetTheirConsumers) {
  AudioType type;
  type.SetPCM16(16000, 10);
  SubSampler sampler, next, other;
  Splitter splitter(2, Splitter::EndMode::GoOn);
  const auto show = [](AudioConsumer& block) {
    return boost::json::serialize(block.BorrowProcessingNode()->ToJSON());
  };
  const std::string alone = show(sampler), splitterAlone = show(splitter);
  for (int i = 0; i < 2; ++i) {
    sampler.SetConsumer(next);
    splitter.AddConsumer(other);
    EXPECT_NE(show(sampler), alone);
    EXPECT_NE(show(splitter), splitterAlone);
    splitter.RemoveAllConsumers();
    sampler.ReleaseConsumer();
    EXPECT_EQ(show(sampler), alone);
    EXPECT_EQ(show(splitter), splitterAlone);
  }
}

// Whichever call of a consumer fails: its error arrives as it is, all are stopped, and the next
// utterance is as good as any.
TEST(ChainBlockTest, BlocksRecoverFromFailuresOfTheirConsumers) {
  AudioType type;
  type.SetPCM16(16000, 10);
  const std::vector<std::int16_t> samples = MakeSine(440, 16000, 8000, 5000);
  const auto check = [&](AudioConsumer& block, ChainRecorder& consumer) {
    const auto listen = [&] {
      consumer.log.clear();
      consumer.frames.clear();
      block.Start();
      try {
        block.PassParam(1, 2);
        block.SetFrameOffset(3);
        authoring::PushAll(block, type, samples);
      } catch (const ChainRecorder::Failure&) {
        block.Stop();
        throw;
      }
      return std::pair(consumer.log, consumer.frames);
    };
    const auto expected = listen();
    std::size_t nbrFailures = 0;
    for (std::size_t i = 0;; ++i) {
      SCOPED_TRACE(i);
      consumer.nbrCallsLeft = i;
      bool hasFailed = false;
      try {
        listen();
      } catch (const ChainRecorder::Failure&) {
        hasFailed = true;
      }
      consumer.nbrCallsLeft = SIZE_MAX;
      if (!hasFailed) break;
      ++nbrFailures;
      ASSERT_EQ(listen(), expected);
    }
    EXPECT_GT(nbrFailures, 40u);
  };
  {
    ChainRecorder consumer;
    SubSampler sampler;
    sampler.SetOutputRate(8000);
    sampler.SetConsumer(consumer);
    sampler.Open();
    sampler.SetAudioType(type);
    check(sampler, consumer);
    sampler.Close();
    sampler.ReleaseConsumer();
  }
  ChainRecorder first, second;
  Splitter splitter(2, Splitter::EndMode::GoOn);
  splitter.AddConsumer(first);
  splitter.AddConsumer(second);
  splitter.Open();
  splitter.SetAudioType(type);
  check(splitter, first);
  check(splitter, second);
  splitter.Close();
  splitter.RemoveAllConsumers();
}

}  // namespace
}  // namespace tessal

#include "tessal/audio/time_logger.h"

#include <gtest/gtest.h>

#include <boost/json/parse.hpp>
#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/platform/timing_events.h"

namespace tessal {
namespace {

// A clock that the test sets, and a host that takes reports.
struct Host {
  std::uint32_t ms = 0;
  bool isFull = false;
  std::vector<std::string> reports;

  TimeLoggerSetup Setup() {
    TimeLoggerSetup setup{};
    setup.ticksPerSecond = 2000;
    setup.clockUser = setup.user = this;
    setup.clock = [](void* user) { return 2 * static_cast<Host*>(user)->ms; };
    setup.pfwrite = [](const void* data, std::size_t size, std::size_t count, void* user) {
      Host& host = *static_cast<Host*>(user);
      if (host.isFull) return std::size_t{0};
      host.reports.emplace_back(static_cast<const char*>(data), size * count);
      return count;
    };
    return setup;
  }
};

struct Event {
  std::uint32_t ms;
  EventId id;
  std::vector<std::uint64_t> values{};
};

// Two contexts are searched while a front end works; then one of them a second time.
const Event kUtterance[] = {
    {100, kEventFxStarts},
    {100, RECEVENT_START, {2}},
    {110, kEventFxBlockBegins},
    {120, RECEVENT_RUNNING_ENTER},
    {125, RECEVENT_STEP1_BEGIN, {0}},
    {135, RECEVENT_STEP1_END, {0}},
    {135, RECEVENT_STEP1_BEGIN, {1}},
    {141, RECEVENT_STEP1_END, {1}},
    {145, RECEVENT_STEP1_BEGIN, {7}},  // nobody announced it
    {145, RECEVENT_STEP1_END, {7}},
    {147, RECEVENT_RUNNING_EXIT},
    {150, kEventFxBlockEnds},
    {200, RECEVENT_RUNNING2_ENTER},
    {210, RECEVENT_STEP2_BEGIN, {1}},
    {250, RECEVENT_STEP2_END, {1}},
    {254, RECEVENT_RUNNING2_EXIT},
    {260, RECEVENT_RESULTTIMES, {1, 200, 900}},
    {260, kEventEndOfSpeechAt, {1000}},
    {300, RECEVENT_READY},
};

TEST(TimeLoggerTest, CountsWhereTheTimeGoes) {
  Host host;
  TimeLogger logger(host.Setup());
  const auto listen = [&] {
    for (const Event& event : kUtterance) {
      host.ms = event.ms;
      logger.LogEvent("Recognizer", RECEVENT_CHANNEL, event.id, event.values);
    }
    boost::json::value report = boost::json::parse(host.reports.back());
    report.as_object().erase("REM_deprecated");
    return report;
  };
  // 40 ms in the front end, of which 27 belong to the searches; of these, 16 to the contexts.
  EXPECT_EQ(listen(), boost::json::parse(R"({"_publisher": "Recognizer", "_featureExtractionMs": 13,
      "_backEndPass1SharedMs": 11, "_backEndPass2SharedMs": 14, "_backEndPass3Ms": 0,
      "_overshootMs": 0, "_contexts": [
        {"_backEndPass1ContextsTimeMs": 10, "_backEndPass2ContextsTimeMs": 0},
        {"_backEndPass1ContextsTimeMs": 6, "_backEndPass2ContextsTimeMs": 40,
         "_trailingSilenceMs": 100, "_latencyContextsTimeMs": 154}]})"));
  // As if on a machine that takes twice as long.
  logger.SetParam(kTimeLoggerCpuFactor, 0x20000);
  const boost::json::value slow =
      boost::json::parse(R"({"_publisher": "Recognizer", "_cpuFactorPercent": 200,
      "_featureExtractionMs": 26, "_backEndPass1SharedMs": 22, "_backEndPass2SharedMs": 28,
      "_backEndPass3Ms": 0, "_overshootMs": 0, "_contexts": [
        {"_backEndPass1ContextsTimeMs": 20, "_backEndPass2ContextsTimeMs": 0},
        {"_backEndPass1ContextsTimeMs": 12, "_backEndPass2ContextsTimeMs": 80,
         "_trailingSilenceMs": 100, "_latencyContextsTimeMs": 208}]})");
  EXPECT_EQ(listen(), slow);
  EXPECT_EQ(host.reports.size(), 2u);
  // The time of a report that was lost isn't in the next one.
  host.isFull = true;
  EXPECT_THROW(listen(), CallbackError);
  host.isFull = false;
  EXPECT_EQ(listen(), slow);
  TimeLoggerSetup stopped = host.Setup();
  stopped.ticksPerSecond = 0;
  EXPECT_THROW(TimeLogger{stopped}, ArgError);
}

TEST(TimeLoggerTest, ShowsTheNodesOfAllHeads) {
  Host host;
  TimeLogger logger(host.Setup());
  logger.SetParam(kTimeLoggerScheme, 2);
  ProcessingNode source("AudioSource", nullptr), reader("Reader", nullptr);
  logger.StartHead(RECEVENT_CHANNEL, kEventSourceStarts, source);
  logger.StartHead(RECEVENT_CHANNEL, kEventReaderStarts, reader);
  source.SetValue("utteranceTimeMs", 500);
  logger.LogEvent("", 1, kEventReaderEnds, {});  // on a channel of the host's own
  for (ProcessingNode* const node : {&source, &reader}) {
    node->StartTimer();
    host.ms += 30;
    node->StopTimer();
  }
  logger.LogEvent("", RECEVENT_CHANNEL, kEventSourceEnds, {});
  EXPECT_TRUE(host.reports.empty());
  logger.LogEvent("", RECEVENT_CHANNEL, kEventReaderEnds, {});
  ASSERT_EQ(host.reports.size(), 1u);
  const boost::json::value report = boost::json::parse(host.reports[0]);
  EXPECT_EQ(report.at("utteranceTimeMs"), 500);
  EXPECT_EQ(report.at("elapsedTimeMs"), 60);
  EXPECT_EQ(report.at("realTimeFactor"), 12);
  EXPECT_EQ(report.at("audioChainBlocks").as_array().size(), 2u);
}

// One stream of audio with several utterances for the searches: the source ends last.
TEST(TimeLoggerTest, WaitsForAHeadThatBeginsAgain) {
  Host host;
  TimeLogger logger(host.Setup());
  logger.SetParam(kTimeLoggerScheme, 2);
  for (int stream = 1; stream <= 2; ++stream) {
    ProcessingNode source("AudioSource", nullptr), reader("Reader", nullptr);
    logger.StartHead(RECEVENT_CHANNEL, kEventSourceStarts, source);
    for (int utterance = 0; utterance < 3; ++utterance) {
      logger.StartHead(RECEVENT_CHANNEL, kEventReaderStarts, reader);
      logger.LogEvent("", RECEVENT_CHANNEL, kEventReaderEnds, {});
    }
    source.SetValue("utteranceTimeMs", 500);
    logger.LogEvent("", RECEVENT_CHANNEL, kEventSourceEnds, {});
    ASSERT_EQ(host.reports.size(), static_cast<std::size_t>(stream));
    const boost::json::value report = boost::json::parse(host.reports.back());
    EXPECT_EQ(report.at("utteranceTimeMs"), 500);
    EXPECT_EQ(report.at("audioChainBlocks").as_array().size(), 2u);
    // Of a head that went in the middle of an utterance nobody will hear any more.
    logger.StartHead(RECEVENT_CHANNEL, kEventReaderStarts, reader);
    logger.RemoveHead(reader);
  }
}

TEST(TimeLoggerTest, TellsTheTimeBeyondTheClocksRange) {
  Host host;
  const TimeLogger logger(host.Setup());
  host.ms = 0x7FFFFFFF;
  const std::uint32_t before = *logger.GetTimeMs();
  host.ms += 1000;
  EXPECT_EQ(*logger.GetTimeMs() - before, 1000u);
}

}  // namespace
}  // namespace tessal

#include "tessal/audio/time_logger.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <boost/json/parse.hpp>
#include <boost/json/serialize.hpp>
#include <optional>
#include <random>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/platform/timing_events.h"
#include "tessal/testing/seed.h"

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

// Utterances of random length, in which work lies within other work: each millisecond belongs to what
// began last. The clock has a thousand ticks for each.
class Workload {
 public:
  explicit Workload(std::uint32_t seed) : random_(testing::Seed(seed)) {
    TimeLoggerSetup setup = host_.Setup();
    setup.ticksPerSecond = 1'000'000;
    setup.clock = [](void* user) { return 1000 * static_cast<Host*>(user)->ms; };
    logger_.emplace(setup);
  }

  // Returns what the logger should write, and what it writes.
  std::pair<std::string, std::string> Run() {
    const bool isSearched = Draw(4) != 0;
    contexts_.assign(isSearched ? 1 + Draw(3) : 0, Context());
    features_ = pass1_ = pass2_ = pass3_ = overshoot_ = budget_ = work_ = 0;
    hasAudioEnded_ = isFirstPass_ = false;
    Say(kEventFxStarts);
    if (isSearched) Say(RECEVENT_START, {contexts_.size()});
    for (std::uint32_t i = 1 + Draw(5); i != 0; --i) {
      const std::uint32_t announced = Draw(60);
      if (budget_ != 0) overshoot_ = overshoot_ + work_ - std::min(overshoot_ + work_, budget_);
      budget_ = announced;
      work_ = 0;
      Say(kEventAudioAnnounced, {announced});
      HearBlock(isSearched);
      if (Draw(2) != 0) HearBlock(isSearched);
      Spend(nobody_, Draw(10));
    }
    Say(kEventUtteranceEnded, {0});
    hasAudioEnded_ = true;
    HearBlock(isSearched);
    std::uint32_t end = 0, estimate = 0;
    if (isSearched) {
      SearchOnce();
      MakeResult();
      if (Draw(2) != 0) SearchAgain();
      MakeResult();
      if (Draw(2) != 0) Learn();
      for (std::size_t k = 0; k < contexts_.size(); ++k) {
        Context& context = contexts_[k];
        context.begin = Draw(100);
        context.end = Draw(300);
        Say(RECEVENT_RESULTTIMES, {k, context.begin, context.end});
      }
      if (Draw(3) != 0) Say(kEventEndOfSpeechAt, {end = 1 + Draw(300)});
      if (Draw(3) != 0) Say(kEventSpeechEndedAt, {estimate = 1 + Draw(300)});
      Say(RECEVENT_READY);
    }
    Say(kEventFxEnds);
    return {Report(end != 0 ? end : estimate), host_.reports.back()};
  }
  std::size_t nbrReports() const { return host_.reports.size(); }

 private:
  struct Context {
    std::uint32_t pass1 = 0, pass2 = 0, build = 0, match = 0, begin = 0, end = 0;
  };

  std::uint32_t Draw(std::uint32_t end) { return static_cast<std::uint32_t>(random_() % end); }
  void Say(EventId event, const std::vector<std::uint64_t>& values = {}) {
    logger_->LogEvent("Recognizer", RECEVENT_CHANNEL, event, values);
  }
  void Spend(std::uint32_t& whose, std::uint32_t ms) {
    host_.ms += ms;
    whose += ms;
    if (isWorkBehindAudio_) work_ += ms;
  }

  void HearBlock(bool isSearched) {
    Say(kEventFxBlockBegins);
    isInFrontEnd_ = isWorkBehindAudio_ = true;
    Spend(features_, Draw(20));
    if (isSearched && Draw(3) != 0) SearchOnce();
    if (isSearched && Draw(5) == 0) MakeResult();
    if (isSearched && Draw(5) == 0) SearchAgain();
    if (isSearched && Draw(5) == 0) Learn();
    Spend(features_, Draw(20));
    isInFrontEnd_ = isWorkBehindAudio_ = false;
    Say(kEventFxBlockEnds);
  }
  void SearchOnce() {
    Say(RECEVENT_RUNNING_ENTER);
    isWorkBehindAudio_ = true;
    isFirstPass_ = true;
    Spend(pass1_, Draw(20));
    for (std::size_t k = 0; k < contexts_.size(); ++k) {
      Say(RECEVENT_STEP1_BEGIN, {k});
      Spend(contexts_[k].pass1, Draw(20));
      if (Draw(3) == 0) {
        Say(RECEVENT_CBMATCHER_GIVE_ENTER);
        Spend(contexts_[k].match, Draw(20));
        Say(RECEVENT_CBMATCHER_GIVE_EXIT);
        Say(RECEVENT_CBMATCHER_BUILD_ENTER);
        Spend(contexts_[k].build, Draw(20));
        Say(RECEVENT_CBMATCHER_BUILD_EXIT);
      }
      Say(RECEVENT_STEP1_END, {k});
      Spend(pass1_, Draw(5));
    }
    isWorkBehindAudio_ = isInFrontEnd_;
    Say(RECEVENT_RUNNING_EXIT);
    if (hasAudioEnded_) overshoot_ += std::exchange(work_, 0);  // no audio pays for it any more
  }
  void SearchAgain() {
    isWorkBehindAudio_ = false;
    Say(RECEVENT_RUNNING2_ENTER);
    Spend(pass2_, Draw(20));
    Say(RECEVENT_STEP2_BEGIN, {0});
    Spend(contexts_[0].pass2, Draw(20));
    Say(RECEVENT_STEP2_END, {0});
    Say(RECEVENT_RUNNING2_EXIT);
    isFirstPass_ = false;
    isWorkBehindAudio_ = isInFrontEnd_;
  }
  void MakeResult() {
    isWorkBehindAudio_ = isInFrontEnd_ || isFirstPass_;
    Say(RECEVENT_RESULTREADY_ENTER);
    Spend(isFirstPass_ ? pass1_ : pass2_, Draw(20));
    Say(RECEVENT_RESULTREADY_EXIT);
    isWorkBehindAudio_ = isInFrontEnd_;
  }
  void Learn() {
    isWorkBehindAudio_ = false;
    Say(RECEVENT_ADAPTING_ENTER);
    Spend(pass3_, Draw(20));
    Say(RECEVENT_ADAPTING_EXIT);
    isWorkBehindAudio_ = isInFrontEnd_;
  }

  std::string Report(std::uint32_t speechEnd) const {
    std::ostringstream out;
    out << "features " << features_ << " passes " << pass1_ << " " << pass2_ << " " << pass3_
        << " overshoot " << overshoot_;
    for (const Context& context : contexts_) {
      out << "; " << context.pass1 << " " << context.pass2;
      if (context.match != 0) out << " match " << context.match;
      if (context.build != 0) out << " build " << context.build;
      if (speechEnd == 0 || context.end <= context.begin) continue;
      const std::uint32_t silence = speechEnd - std::min(speechEnd, context.end);
      out << " silence " << silence << " latency "
          << context.match + context.build + context.pass2 + pass2_ + overshoot_ + silence;
    }
    return out.str();
  }

  Host host_;
  std::optional<TimeLogger> logger_;
  std::mt19937 random_;
  std::vector<Context> contexts_;
  std::uint32_t features_ = 0, pass1_ = 0, pass2_ = 0, pass3_ = 0, nobody_ = 0;
  // Work that no audio has paid for yet: as much is free as the last audio takes to be spoken.
  std::uint32_t work_ = 0, budget_ = 0, overshoot_ = 0;
  bool isWorkBehindAudio_ = false, isInFrontEnd_ = false, isFirstPass_ = false;
  bool hasAudioEnded_ = false;
};

std::string ToText(const std::string& report) {
  const boost::json::object all = boost::json::parse(report).as_object();
  std::ostringstream out;
  out << "features " << all.at("_featureExtractionMs") << " passes "
      << all.at("_backEndPass1SharedMs") << " " << all.at("_backEndPass2SharedMs") << " "
      << all.at("_backEndPass3Ms") << " overshoot " << all.at("_overshootMs");
  if (!all.contains("_contexts")) return out.str();
  for (const boost::json::value& value : all.at("_contexts").as_array()) {
    const boost::json::object& context = value.as_object();
    out << "; " << context.at("_backEndPass1ContextsTimeMs") << " "
        << context.at("_backEndPass2ContextsTimeMs");
    constexpr std::pair<const char*, const char*> kOptional[] = {
        {" match ", "_matcherMatchMs"},
        {" build ", "_matcherBuildFSTMs"},
        {" silence ", "_trailingSilenceMs"},
        {" latency ", "_latencyContextsTimeMs"}};
    for (const auto& [name, key] : kOptional) {
      if (context.contains(key)) out << name << context.at(key);
    }
  }
  return out.str();
}

TEST(TimeLoggerTest, CountsEachMillisecondOnce) {
  Workload workload(1);
  for (std::size_t i = 1; i <= 300; ++i) {
    SCOPED_TRACE(i);
    const auto [expected, report] = workload.Run();
    ASSERT_EQ(ToText(report), expected);
    ASSERT_EQ(workload.nbrReports(), i);
  }
}

// Differences of ticks bear that once in an utterance.
TEST(TimeLoggerTest, GivesUpWhenTheClockBeginsAnewTwice) {
  Host host;
  TimeLogger logger(host.Setup());
  for (const int nbrTimes : {1, 2, 1}) {
    for (int i = 0; i < nbrTimes; ++i) {
      host.ms = 0x7FFFFFF0;
      logger.LogEvent("Fx", RECEVENT_CHANNEL, i == 0 ? kEventFxStarts : kEventFxBlockBegins, {});
      host.ms = 0x80000010;
      logger.LogEvent("Fx", RECEVENT_CHANNEL, kEventFxBlockEnds, {});
    }
    logger.LogEvent("Fx", RECEVENT_CHANNEL, kEventFxEnds, {});
    EXPECT_EQ(host.reports.back().find("_nbrTickCounterOverflows") != std::string::npos,
              nbrTimes == 2)
        << host.reports.back();
  }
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
  EXPECT_EQ(source.GetNowMs(), 0u) << "they may live longer than the host's clock";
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
    host.ms = 5;
    logger.RemoveHead(reader);
    EXPECT_EQ(reader.GetNowMs(), 0u);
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

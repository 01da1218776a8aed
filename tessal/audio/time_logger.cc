#include "tessal/audio/time_logger.h"

#include <algorithm>
#include <boost/json/array.hpp>
#include <boost/json/object.hpp>
#include <boost/json/serialize.hpp>
#include <cstdlib>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/platform/frame_timing.h"
#include "tessal/platform/timing_events.h"

namespace tessal {
namespace {

constexpr ParamValue kOne = 0x10000;

bool IsPositive(ParamValue value) noexcept { return value != 0 && value <= 0x7FFFFFFF; }
bool IsScheme(ParamValue value) noexcept { return value == 1 || value == 2; }

}  // namespace

TimeLogger::TimeLogger(const TimeLoggerSetup& setup)
    : ConfigObject(std::pmr::new_delete_resource()), setup_(setup) {
  if (setup.clock == nullptr || setup.ticksPerSecond == 0)
    throw ArgError("clock : It has no function, or doesn't tick");
  params_.AddPublicParam(kTimeLoggerCpuFactor, kOne, IsPositive);
  params_.AddPublicParam(kTimeLoggerScheme, 1, IsScheme);
}

std::uint32_t TimeLogger::ToMs(std::uint32_t ticks) const noexcept {
  return MulDivRound(ticks, 1000, setup_.ticksPerSecond);
}

// The host's clock begins anew after 2^32 ticks, which may be 72 minutes. Times go on, so that they
// can be subtracted.
std::optional<std::uint32_t> TimeLogger::GetTimeMs() const {
  ticks_ += setup_.clock(setup_.clockUser) - static_cast<std::uint32_t>(ticks_);
  const std::uint64_t half = setup_.ticksPerSecond / 2;
  return static_cast<std::uint32_t>((ticks_ * 1000 + half) / setup_.ticksPerSecond);
}

void TimeLogger::Write(const std::string& text) const {
  if (setup_.pfwrite != nullptr &&
      setup_.pfwrite(text.data(), 1, text.size(), setup_.user) != text.size()) {
    throw CallbackError("pfwrite");
  }
}

// Nodes.

void TimeLogger::StartHead(EventId channel, EventId, ProcessingNode& node) {
  if (channel != RECEVENT_CHANNEL || !UsesNodes()) return;
  node.Reset();
  node.AttachClock({setup_.clock, setup_.clockUser, setup_.ticksPerSecond});
  if (std::ranges::find(heads_, &node) == heads_.end()) heads_.push_back(&node);
  ++nbrStarted_;
}

void TimeLogger::RemoveHead(ProcessingNode& node) noexcept {
  // Blocks may live longer than the host's clock.
  if (std::erase(heads_, &node) != 0) node.AttachClock({});
  // A head may go without an end, which nobody is to wait for then.
  if (heads_.empty()) nbrStarted_ = nbrFinished_ = 0;
}

void TimeLogger::WriteNodes() {
  boost::json::object report;
  boost::json::array blocks;
  std::optional<std::uint32_t> duration;
  std::uint32_t elapsed = 0;
  for (const ProcessingNode* const head : heads_) {
    if (!duration) duration = head->GetValue("utteranceTimeMs");
    elapsed += head->GetElapsedMs();
    blocks.push_back(head->ToJSON());
  }
  if (duration) {
    report["utteranceTimeMs"] = *duration;
    report["elapsedTimeMs"] = elapsed;
    report["realTimeFactor"] = *duration != 0 ? elapsed * 100 / *duration : 0;
  }
  report["audioChainBlocks"] = std::move(blocks);
  while (!heads_.empty()) RemoveHead(*heads_.back());
  Write(boost::json::serialize(report));
}

// Counters.

std::uint32_t TimeLogger::Scale(std::uint32_t ticks) const noexcept {
  const std::uint64_t factor = params_.GetParam(kTimeLoggerCpuFactor);
  return static_cast<std::uint32_t>(ticks * factor >> 16);
}

void TimeLogger::Reset(std::size_t nbrContexts) {
  contexts_.assign(nbrContexts, Context());
  pass1_ = pass2_ = pass3_ = 0;
  context_ = 0;
  // What the front end did before the searches began belongs to the same utterance.
  if (nbrContexts == 0) {
    features_ = depth_ = 0;
    isInFeatures_ = false;
    pending_ = 0;
    budget_ = 0;
    referenceTick_ = setup_.clock(setup_.clockUser);
  }
  pass_ = 0;
  countsOvershoot_ = isWritten_ = false;
  speechEnd_ = speechEndEstimate_ = 0;
  nbrOverflows_ = 0;
  overshoot_ = 0;
}

void TimeLogger::ChargeOvershoot() noexcept {
  const auto pending = static_cast<std::int32_t>(std::exchange(pending_, 0));
  const std::uint32_t ticks = Scale(static_cast<std::uint32_t>(std::abs(std::int64_t{pending})));
  overshoot_ += pending < 0 ? -static_cast<std::int32_t>(ticks) : static_cast<std::int32_t>(ticks);
}

// Intervals lie in each other. The time of an inner one belongs to it alone, so it's taken from the
// outer one.
struct TimeLogger::Interval {
  EventId begins, ends;
  Work work;
  Work outer;  // Features: only while the front end works
  // How the time counts for the delay behind the audio. Later passes are taken out of the interval
  // around them: they run when the audio is over.
  enum class Delay : std::uint8_t { None, Always, OutsideFeatures, TakenBack } delay = Delay::None;
};
const TimeLogger::Interval TimeLogger::kIntervals[] = {
    {kEventFxBlockBegins, kEventFxBlockEnds, Work::Features, Work::None, Interval::Delay::Always},
    {RECEVENT_RUNNING_ENTER, RECEVENT_RUNNING_EXIT, Work::Pass1, Work::Features,
     Interval::Delay::OutsideFeatures},
    {RECEVENT_RUNNING2_ENTER, RECEVENT_RUNNING2_EXIT, Work::Pass2, Work::Features,
     Interval::Delay::TakenBack},
    {RECEVENT_ADAPTING_ENTER, RECEVENT_ADAPTING_EXIT, Work::Pass3, Work::Features,
     Interval::Delay::TakenBack},
    {RECEVENT_STEP1_BEGIN, RECEVENT_STEP1_END, Work::ContextPass1, Work::Pass1},
    {RECEVENT_STEP2_BEGIN, RECEVENT_STEP2_END, Work::ContextPass2, Work::Pass2},
    {RECEVENT_CBMATCHER_BUILD_ENTER, RECEVENT_CBMATCHER_BUILD_EXIT, Work::MatcherBuild,
     Work::ContextPass1},
    {RECEVENT_CBMATCHER_GIVE_ENTER, RECEVENT_CBMATCHER_GIVE_EXIT, Work::MatcherMatch,
     Work::ContextPass1},
};

std::uint32_t& TimeLogger::TicksOf(Work work, Context& context) noexcept {
  switch (work) {
    case Work::None:
      break;
    case Work::Features:
      return features_;
    case Work::Pass1:
      return pass1_;
    case Work::Pass2:
      return pass2_;
    case Work::Pass3:
      return pass3_;
    case Work::ContextPass1:
      return context.pass1;
    case Work::ContextPass2:
      return context.pass2;
    case Work::MatcherBuild:
      return context.build;
    case Work::MatcherMatch:
      return context.match;
  }
  return nobody_;
}

// `d`: ticks since the reference; `k`: the context that the event names.
void TimeLogger::CountInterval(EventId event, std::uint32_t d, std::uint64_t k) {
  for (const Interval& interval : kIntervals) {
    if (event != interval.begins && event != interval.ends) continue;
    const std::uint32_t ticks = event == interval.begins ? 0 - d : d;
    // A matcher works for the context that is searched.
    if (interval.outer == Work::ContextPass1) k = context_;
    Context unknown;  // what nobody announced counts nowhere
    Context& context = k < contexts_.size() ? contexts_[static_cast<std::size_t>(k)] : unknown;
    TicksOf(interval.work, context) += ticks;
    if (interval.outer != Work::Features || isInFeatures_) {
      TicksOf(interval.outer, context) -= ticks;
    }
    const bool isBusy = isInFeatures_ || depth_ > 0;
    const auto delay = interval.delay;
    if (delay == Interval::Delay::Always ||
        (delay == Interval::Delay::OutsideFeatures && !isInFeatures_)) {
      pending_ += ticks;
    } else if (delay == Interval::Delay::TakenBack && isBusy) {
      pending_ -= ticks;
    }
    return;
  }
}

// The making of results is part of the pass that is under way.
void TimeLogger::CountResult(EventId event, std::uint32_t d) noexcept {
  if (event == RECEVENT_RESULTREADY_ENTER) {
    resultBegin_ = d;
    if (pass_ == 1) ++depth_;
    if (isInFeatures_) features_ += d;
    return;
  }
  const std::uint32_t length = d - std::exchange(resultBegin_, 0);
  if (isInFeatures_) features_ -= d;
  if (pass_ != 1) {
    pass2_ += length;
    return;
  }
  pass1_ += length;
  if (!isInFeatures_) pending_ += length;
  CloseInterval();
}

// What is under way: the front end's work, a pass of the searches, a context in it.
void TimeLogger::FollowWork(EventId event, std::uint64_t k) noexcept {
  switch (event) {
    case kEventFxBlockBegins:
      ++depth_;
      isInFeatures_ = true;
      break;
    case kEventFxBlockEnds:
      CloseInterval();
      isInFeatures_ = false;
      break;
    case RECEVENT_RUNNING_ENTER:
      ++depth_;
      pass_ = 1;
      break;
    case RECEVENT_RUNNING_EXIT:
      CloseInterval();
      break;
    case RECEVENT_RUNNING2_ENTER:
      pass_ = 2;
      break;
    case RECEVENT_STEP1_BEGIN:
      context_ = static_cast<std::size_t>(k);
      if (pass_ != 1) ++depth_;
      pass_ = 1;
      break;
    case RECEVENT_STEP2_BEGIN:
      if (pass_ == 1) CloseInterval();
      pass_ = 2;
      break;
    default:
      break;
  }
}

// Until the next audio comes, as much work may be done as this audio takes to be spoken.
void TimeLogger::BeginBudget(std::uint32_t ms) noexcept {
  if (budget_ > 0) {
    ChargeOvershoot();
    overshoot_ = std::max(overshoot_ - budget_, 0);
  }
  pending_ = 0;
  budget_ = static_cast<std::int32_t>(MulDivRound(ms, setup_.ticksPerSecond, 1000));
}

void TimeLogger::Count(std::string_view publisher, EventId event,
                       std::span<const std::uint64_t> values) {
  const std::uint32_t tick = setup_.clock(setup_.clockUser);
  if (tick < std::exchange(lastTick_, tick)) ++nbrOverflows_;
  const std::uint32_t d = tick - referenceTick_;
  const std::uint64_t value = values.empty() ? 0 : values[0];
  CountInterval(event, d, value);
  FollowWork(event, value);
  // Searches that hear the front end itself may end while it still works: it counts up to here.
  const bool isInTheMiddle =
      isInFeatures_ && (event == RECEVENT_RUNNING_EXIT || event == RECEVENT_READY);
  if (isInTheMiddle) CountInterval(kEventFxBlockEnds, d, 0);
  switch (event) {
    case RECEVENT_RESULTREADY_ENTER:
    case RECEVENT_RESULTREADY_EXIT:
      CountResult(event, d);
      break;
    case RECEVENT_RESULTTIMES:
      if (values.size() >= 3 && value < contexts_.size()) {
        Context& context = contexts_[static_cast<std::size_t>(value)];
        context.spanBegin = static_cast<std::uint32_t>(values[1]);
        context.spanEnd = static_cast<std::uint32_t>(values[2]);
        context.hasSpan = true;
      }
      break;
    case kEventEndOfSpeechAt:
      speechEnd_ = static_cast<std::uint32_t>(value);
      break;
    case kEventSpeechEndedAt:
      speechEndEstimate_ = static_cast<std::uint32_t>(value);
      break;
    case kEventAudioAnnounced:
      BeginBudget(static_cast<std::uint32_t>(value));
      break;
    case kEventUtteranceEnded:
      countsOvershoot_ = true;  // no audio will pay for work any more
      break;
    case RECEVENT_RUNNING_EXIT:
      if (countsOvershoot_) ChargeOvershoot();
      break;
    case RECEVENT_START:
      Reset(static_cast<std::size_t>(value));
      ++nbrOpenUtterances_;
      break;
    case kEventFxStarts:
      if (nbrOpenUtterances_ == 0) Reset(0);
      break;
    case kEventFxEnds:
      if (nbrOpenUtterances_ == 0 && !isWritten_) WriteCounters(publisher);
      break;
    case RECEVENT_READY:
      // Over also when the host doesn't take the report: else its time would count for the next.
      nbrOpenUtterances_ -= std::min(nbrOpenUtterances_, 1u);
      if (!isWritten_) WriteCounters(publisher);
      break;
    default:
      break;
  }
  if (isInTheMiddle) CountInterval(kEventFxBlockBegins, d, 0);
}

void TimeLogger::WriteCounters(std::string_view publisher) {
  boost::json::object report;
  // Differences bear that the clock starts anew once, not twice.
  if (nbrOverflows_ >= 2) {
    report["_nbrTickCounterOverflows"] = nbrOverflows_;
  } else {
    report["REM_deprecated"] =
        "This Scheme is deprecated and will be removed in Korel 4.12. Use the new TimeTracker "
        "Scheme.";
    report["_publisher"] = publisher;
    const ParamValue factor = params_.GetParam(kTimeLoggerCpuFactor);
    if (factor != kOne) report["_cpuFactorPercent"] = factor / 655;  // 655: one percent
    report["_featureExtractionMs"] = ToMs(Scale(features_));
    report["_backEndPass1SharedMs"] = ToMs(Scale(pass1_));
    report["_backEndPass2SharedMs"] = ToMs(Scale(pass2_));
    report["_backEndPass3Ms"] = ToMs(Scale(pass3_));
    report["_overshootMs"] = ToMs(static_cast<std::uint32_t>(overshoot_));
    boost::json::array contexts;
    const std::uint32_t end = speechEnd_ != 0 ? speechEnd_ : speechEndEstimate_;
    for (const Context& context : contexts_) {
      boost::json::object item;
      item["_backEndPass1ContextsTimeMs"] = ToMs(Scale(context.pass1));
      item["_backEndPass2ContextsTimeMs"] = ToMs(Scale(context.pass2));
      const std::uint32_t match = Scale(context.match), build = Scale(context.build);
      if (static_cast<std::int32_t>(match) > 0) item["_matcherMatchMs"] = ToMs(match);
      if (static_cast<std::int32_t>(build) > 0) item["_matcherBuildFSTMs"] = ToMs(build);
      if (context.hasSpan && end != 0 && context.spanEnd > context.spanBegin) {
        const std::uint32_t silence = std::max(end, context.spanEnd) - context.spanEnd;
        // Whole milliseconds of each.
        const auto whole = [this](std::uint32_t ticks) {
          return static_cast<std::uint32_t>(std::uint64_t{ticks} * 1000 / setup_.ticksPerSecond);
        };
        item["_trailingSilenceMs"] = silence;
        item["_latencyContextsTimeMs"] = whole(match) + whole(build) +
                                         whole(Scale(context.pass2) + Scale(pass2_)) +
                                         whole(static_cast<std::uint32_t>(overshoot_)) + silence;
      }
      contexts.push_back(std::move(item));
    }
    if (!contexts.empty()) report["_contexts"] = std::move(contexts);
  }
  Write(boost::json::serialize(report));
  isWritten_ = true;
}

void TimeLogger::LogEvent(std::string_view publisher, EventId channel, EventId event,
                          std::span<const std::uint64_t> values) {
  if (channel != RECEVENT_CHANNEL) return;
  if (!UsesNodes()) {
    Count(publisher, event, values);
    return;
  }
  if ((event == kEventSourceEnds || event == kEventReaderEnds) && !heads_.empty() &&
      ++nbrFinished_ >= nbrStarted_) {
    WriteNodes();
  }
}

}  // namespace tessal

// Tells a host where the time of an utterance went, as one JSON text.
//
// There are two schemes. In the newer one every block times itself on its node (see
// platform/processing_node.h), and the report shows the nodes. In the older one this logger counts
// by itself, from events that say when something begins and ends.
//
// It is for hosts that look for lost time: they give one to SingleThreadRec::SetLogger.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/distance/model/asr_component.h"
#include "tessal/platform/config.h"
#include "tessal/platform/logger.h"
#include "tessal/platform/processing_node.h"

namespace tessal {

// Of the older scheme: how fast this machine is, in 16.16 fixed point.
inline constexpr ParamId kTimeLoggerCpuFactor = 0x457152c6;
inline constexpr ParamId kTimeLoggerScheme = 0xb2d3a6a0;  // 1: counters, 2: nodes

class TimeLogger final : public EventLogger, public ConfigObject {
 public:
  // ArgError for a clock without ticks.
  explicit TimeLogger(const TimeLoggerSetup& setup);

  // CallbackError when the host doesn't take the report.
  void LogEvent(std::string_view publisher, EventId channel, EventId event,
                std::span<const std::uint64_t> values) override;
  void Log(std::string_view) override {}
  bool IsEnabled(EventId) const override { return true; }
  void StartHead(EventId channel, EventId event, ProcessingNode& node) override;
  void RemoveHead(ProcessingNode& node) noexcept override;
  std::optional<std::uint32_t> GetTimeMs() const override;

  IConfig& Config() noexcept { return *this; }

 private:
  // What took the time.
  enum class Work : std::uint8_t {
    None,
    Features,
    Pass1,  // what all contexts share, as the next two
    Pass2,
    Pass3,
    ContextPass1,
    ContextPass2,
    MatcherBuild,
    MatcherMatch,
  };
  struct Interval;
  static const Interval kIntervals[];

  // Sums of ticks, modulo 2^32: an interval subtracts its beginning and adds its end.
  struct Context {
    std::uint32_t pass1 = 0, pass2 = 0;
    std::uint32_t build = 0, match = 0;  // of a matcher
    std::uint32_t spanBegin = 0, spanEnd = 0;
    bool hasSpan = false;
  };

  bool UsesNodes() const { return params_.GetParam(kTimeLoggerScheme) == 2; }
  void Count(std::string_view publisher, EventId event, std::span<const std::uint64_t> values);
  std::uint32_t& TicksOf(Work work, Context& context) noexcept;
  void CountInterval(EventId event, std::uint32_t d, std::uint64_t k);
  void CountResult(EventId event, std::uint32_t d) noexcept;
  void FollowWork(EventId event, std::uint64_t k) noexcept;
  void CloseInterval() noexcept { depth_ -= std::min(depth_, 1u); }
  void Reset(std::size_t nbrContexts);
  void ChargeOvershoot() noexcept;
  void BeginBudget(std::uint32_t ms) noexcept;
  std::uint32_t Scale(std::uint32_t ticks) const noexcept;
  std::uint32_t ToMs(std::uint32_t ticks) const noexcept;
  void WriteCounters(std::string_view publisher);
  void WriteNodes();
  void Write(const std::string& text) const;

  const TimeLoggerSetup setup_;

  // --- nodes ---
  std::vector<ProcessingNode*> heads_;  // each once, however often it begins
  std::size_t nbrStarted_ = 0, nbrFinished_ = 0;

  mutable std::uint64_t ticks_ = 0;  // of the clock, when somebody asked for the time last

  // --- counters ---
  std::uint32_t referenceTick_ = 0;
  std::uint32_t lastTick_ = 0;
  std::uint32_t nbrOverflows_ = 0;
  std::uint32_t features_ = 0, pass1_ = 0, pass2_ = 0, pass3_ = 0;
  std::uint32_t resultBegin_ = 0;
  std::uint32_t nobody_ = 0;  // whose time isn't told
  std::vector<Context> contexts_;
  std::size_t context_ = 0;  // that began pass 1 last
  std::uint32_t depth_ = 0;  // open intervals
  bool isInFeatures_ = false;
  int pass_ = 0;
  bool countsOvershoot_ = false;
  std::uint32_t nbrOpenUtterances_ = 0;
  std::uint32_t speechEnd_ = 0, speechEndEstimate_ = 0;  // ms
  // Ticks by which the work runs behind the audio; work that isn't in there yet; the audio that
  // came last.
  std::int32_t overshoot_ = 0, budget_ = 0;
  std::uint32_t pending_ = 0;
  bool isWritten_ = false;
};

}  // namespace tessal

// Tells the logger how a recogniser works: for timing reports and traces.
#pragma once

#include <initializer_list>

#include "tessal/platform/timing_events.h"
#include "tessal/recognizer/net/search_node.h"

namespace tessal {

class RecognizerEventNotifier final : public IStepObserver {
 public:
  void SetLogger(EventLogger* logger) noexcept { logger_ = logger; }

  // A call begins in a state, and ends in one.
  void Enter(std::uint32_t state, bool isSecondPassPending);
  void Exit(std::uint32_t state);

  void Start(std::size_t nbrContexts);
  void ResultTimes(std::uint32_t index, std::uint32_t beginMs, std::uint32_t endMs);
  void NodeStepBegin(std::uint32_t index, Pass pass) override;
  void NodeStepEnd(std::uint32_t index, Pass pass) override;

 private:
  void Log(EventId id, std::initializer_list<std::uint64_t> values = {}) {
    if (logger_ == nullptr) return;
    logger_->LogEvent("Recognizer", RECEVENT_CHANNEL, id, {values.begin(), values.size()});
  }

  EventLogger* logger_ = nullptr;
  EventId exitEvent_ = 0;  // that belongs to the last enter event
};

}  // namespace tessal

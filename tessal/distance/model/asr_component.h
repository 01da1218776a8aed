// The engine as a component: what belongs to all its objects together. It is for hosts that have
// other components beside it, and treat all of them alike.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/platform/logger.h"
#include "tessal/platform/memory.h"

namespace tessal {

// What a host gives to measure where the time goes.
struct TimeLoggerSetup {
  // The current tick. May wrap around, but never go back: that would count as a whole round.
  std::uint32_t (*clock)(void* clockUser) = nullptr;
  void* clockUser = nullptr;
  std::uint32_t ticksPerSecond = 1000;
  // Takes the report: as fwrite, returns the number of items written.
  std::size_t (*pfwrite)(const void* data, std::size_t itemSize, std::size_t itemCount,
                         void* user) = nullptr;
  void* user = nullptr;
};

class AsrComponent {
 public:
  // Services of libraries that stand above this one; whoever puts the engine together gives them.
  struct Services {
    std::function<Owned<EventLogger>(const TimeLoggerSetup& setup, MemoryResource* resource)>
        createTimeLogger;
    // Forgets the stored forms of FSTs that were registered for this component.
    std::function<void()> deleteFstFormatRegistry;
  };

  AsrComponent(Services services, MemoryResource* resource)
      : services_(std::move(services)), resource_(resource), streamInfoFactory_(resource) {}
  AsrComponent(const AsrComponent&) = delete;
  AsrComponent& operator=(const AsrComponent&) = delete;
  ~AsrComponent() {
    if (services_.deleteFstFormatRegistry) services_.deleteFstFormatRegistry();
  }

  const AsrStreamInfoFactory& BorrowStreamInfoFactory() const noexcept {
    return streamInfoFactory_;
  }

  // Throws a NotSupportedError when the engine was put together without time loggers.
  Owned<EventLogger> CreateTimeLogger(const TimeLoggerSetup& setup) const {
    if (!services_.createTimeLogger) throw NotSupportedError("No time loggers");
    return services_.createTimeLogger(setup, resource_);
  }

 private:
  Services services_;
  MemoryResource* resource_;
  AsrStreamInfoFactory streamInfoFactory_;
};

}  // namespace tessal

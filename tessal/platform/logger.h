// Where objects write what happens, when a host gave them such a place.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace tessal {

class ProcessingNode;  // processing_node.h

using EventId = std::uint32_t;

// Objects borrow their logger, so it must outlive them. When it throws, the operation that wrote to
// it fails.
class EventLogger {
 public:
  virtual ~EventLogger() = default;

  // Takes one line, without a line end. The id tells what kind of line it is; 0: of no kind.
  virtual void Log(std::string_view line) = 0;
  virtual void LogText(EventId, std::string_view line) { Log(line); }

  // Takes an event: the channel on which events of its sort go, its id, and values whose meaning the
  // id tells. `publisher` names the kind of object that sends it.
  virtual void LogEvent(std::string_view /*publisher*/, EventId /*channel*/, EventId,
                        std::span<const std::uint64_t>) {}
  // Whether anybody wants the event, or events of the channel, with this id. Ask before doing work
  // that only the event needs.
  virtual bool IsEnabled(EventId) const { return false; }

  // The head of a chain begins an utterance: all that is timed in it hangs on this node. Before the
  // node goes, the head removes it.
  virtual void StartHead(EventId /*channel*/, EventId, ProcessingNode&) {}
  virtual void RemoveHead(ProcessingNode&) noexcept {}

  // The current time in milliseconds, if this logger has a clock.
  virtual std::optional<std::uint32_t> GetTimeMs() const { return std::nullopt; }
};

}  // namespace tessal

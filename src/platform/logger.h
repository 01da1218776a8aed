// Where an object writes its log lines, when a host gave it such a place.
#pragma once

#include <string_view>

namespace tessal {

class EventLogger {
 public:
  virtual ~EventLogger() = default;
  // Takes one line, without a line end.
  virtual void Log(std::string_view line) = 0;
};

}  // namespace tessal

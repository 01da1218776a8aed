// A logger that keeps what it hears.
#pragma once

#include <string>
#include <vector>

#include "tessal/platform/logger.h"

namespace tessal {

struct LineLog final : EventLogger {
  void Log(std::string_view line) override { lines.emplace_back(line); }
  std::vector<std::string> lines;
};

}  // namespace tessal

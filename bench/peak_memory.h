// How much memory something takes at its worst.
#pragma once

#include <fstream>
#include <limits>
#include <string>

namespace tessal {

// Counts from its construction on, and beyond what the process had then.
class PeakMemory {
 public:
  PeakMemory() {
    // Makes the system forget the peak so far.
    std::ofstream("/proc/self/clear_refs") << 5 << std::flush;
    before_ = ReadPeak();
  }
  double Megabytes() const { return ReadPeak() - before_; }

 private:
  static double ReadPeak() {
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word;) {
      if (word == "VmHWM:") status >> kilobytes;
      status.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
    }
    return kilobytes / 1e3;
  }

  double before_;
};

}  // namespace tessal

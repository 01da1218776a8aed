// Compares several things that take about as long. Each is measured in turn, many times, and the
// best time counts: whatever else the machine does then slows down all of them, or none.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <functional>
#include <string>
#include <vector>

namespace tessal::bench {

struct Row {
  std::string name;
  std::function<std::size_t()> run;  // returns how many frames, samples ... it did
  double best = 1e30;                // ns for each of them
};

inline void Measure(std::vector<Row>& rows) {
  constexpr int kRounds = 60;
  for (int round = 0; round < kRounds; ++round) {
    for (Row& row : rows) {
      const auto start = std::chrono::steady_clock::now();
      const std::size_t count = row.run();
      const std::chrono::duration<double, std::nano> time =
          std::chrono::steady_clock::now() - start;
      row.best = std::min(row.best, time.count() / static_cast<double>(count));
    }
  }
}

}  // namespace tessal::bench

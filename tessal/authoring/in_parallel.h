// Work that takes all cores.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <future>
#include <thread>
#include <vector>

namespace tessal::authoring {

// Calls work(i) for each i below `count`, in several threads, and returns when all are done. What
// one of them throws ends its thread, and comes out here.
template <class Work>
void InParallel(std::size_t count, const Work& work) {
  std::atomic<std::size_t> next = 0;
  std::vector<std::future<void>> threads;
  for (unsigned i = std::max(std::thread::hardware_concurrency(), 1u); i > 0; --i) {
    threads.push_back(std::async(std::launch::async, [&] {
      for (std::size_t at; (at = next++) < count;) work(at);
    }));
  }
  for (std::future<void>& thread : threads) thread.get();
}

}  // namespace tessal::authoring

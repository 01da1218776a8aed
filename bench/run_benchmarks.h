// The main function of benchmarks whose workloads need something that may not be installed.
#pragma once

#include <benchmark/benchmark.h>

#include <cstdio>
#include <exception>

namespace tessal {

// Runs what was registered, and what `registerMore` registers. Says in one line what is missing.
inline int RunBenchmarks(int argc, char** argv, void (*registerMore)() = [] {}) {
  try {
    benchmark::Initialize(&argc, argv);
    registerMore();
    benchmark::RunSpecifiedBenchmarks();
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s: %s\n", argv[0], error.what());
    return 1;
  }
}

}  // namespace tessal

// Random FSTs for tests: the same seed always gives the same one, on every system.
#pragma once

#include <cstdint>

#include "tessal/fst/flat.h"
#include "tessal/testing/seed.h"

namespace tessal::fst {

// Small random numbers that don't depend on the standard library.
class TestRandom {
 public:
  explicit TestRandom(std::uint32_t seed) noexcept
      : state_(testing::Seed(seed) * 0x9E3779B97F4A7C15u + 1) {}

  std::uint32_t operator()() noexcept {
    state_ = state_ * 6364136223846793005u + 1442695040888963407u;
    return static_cast<std::uint32_t>((state_ ^ (state_ >> 22)) >> 22);
  }
  // From `first` to `last`, both included.
  std::int32_t Between(std::int32_t first, std::int32_t last) noexcept {
    const std::uint64_t width = static_cast<std::uint64_t>(std::int64_t{last} - first) + 1;
    return static_cast<std::int32_t>(first + static_cast<std::int64_t>((*this)() % width));
  }
  bool Percent(std::uint32_t share) noexcept { return (*this)() % 100 < share; }

 private:
  std::uint64_t state_;
};

// Every state can be reached, and without cycles every state leads to a final one (unless
// `percentFinal` is 0). No state has two equal arcs. State ids are in no order and have gaps.
struct RandomFSTOptions {
  std::uint32_t nbrStates = 12;
  std::uint32_t maxArcs = 3;  // most states have fewer
  bool isCyclic = false;

  // Makes about half of the states parts of chains: one arc each, without output or weight. Each
  // chain spells one of `nbrSpellings` label sequences of up to this length.
  std::uint32_t maxChain = 0;
  std::uint32_t nbrSpellings = 4;

  std::int32_t minInput = 1;
  std::int32_t maxInput = 5;
  std::uint32_t percentEpsilon = 10;  // of the arcs
  std::uint32_t percentTags = 0;      // arcs without input, with a tag as output
  std::int32_t maxOutput = 9;         // outputs begin at 1
  std::uint32_t percentOutput = 50;   // the other arcs have FST_LABEL_EPSILON

  Weight minWeight = 0;
  Weight maxWeight = 20;
  std::uint32_t percentFinal = 20;
  Weight minFinalWeight = 0;
  Weight maxFinalWeight = 0;
  std::uint32_t flags = 0;  // each state gets a random part of these
};

RandomFSTOptions AcyclicFST();
RandomFSTOptions CyclicFST();
// Long chains, many of which spell the same.
RandomFSTOptions ChainFST();
// Few states with thousands of arcs.
RandomFSTOptions WideFST();
// Large enough for what stored formats do only from some tens of thousands of bytes on.
RandomFSTOptions LargeFST();

Ref<FSTFlat> MakeRandomFST(std::uint32_t seed, const RandomFSTOptions& options);

}  // namespace tessal::fst

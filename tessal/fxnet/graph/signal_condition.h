// What can be wrong with the sound that a front end gets.
#pragma once

#include <cstdint>

namespace tessal {

enum class SignalCondition : std::uint32_t {
  TooNoisy = 1,
  Saturated = 2,
  TooQuiet = 3,
  NoSignal = 4,
  GainAtLimit = 5,
  LevelDrop = 6,
};

}  // namespace tessal

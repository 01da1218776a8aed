// Cut peaks, and gaps in a transmission, leave runs of equal samples. So do microphones that are
// muted.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <span>

namespace tessal {

// Whether there is a run that is a quarter of the frame long.
inline bool HasRunOfEqualSamples(std::span<const std::int16_t> frame) noexcept {
  const std::size_t needed = frame.size() / 4;
  if (needed <= 1) return true;
  // A run that is long enough covers one of these places.
  for (std::size_t at = needed - 1; at < frame.size(); at += needed) {
    const auto differs = [value = frame[at]](std::int16_t sample) { return sample != value; };
    const auto end = std::find_if(frame.begin() + at, frame.end(), differs);
    const auto begin =
        std::find_if(std::make_reverse_iterator(frame.begin() + at), frame.rend(), differs);
    if (static_cast<std::size_t>(end - begin.base()) >= needed) return true;
  }
  return false;
}

}  // namespace tessal

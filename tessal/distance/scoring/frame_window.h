// Where frames stand in the window of a calculator.
//
// A window holds `size` frames. Each frame has one position in it, which does not change while the
// window moves on, so that a step loads and clears only what has entered:
//
//     forward, size 4           frames 0 1 2 3 | 4 5 ...     position = frame % 4
//     backward, anchor 9        frames 9 8 7 6 | 5 4 ...     position = (9 - frame) % 4
//
// The bars are borders of batches: what is computed for a whole batch at once, such as the group
// states, is computed again when the current frame crosses one.
#pragma once

#include <cstdint>

namespace tessal {

struct FrameWindow {
  std::uint32_t size = 1;
  bool backward = false;
  std::uint32_t anchor = 0;  // backward: a frame with position 0, not below the others

  std::uint32_t Position(std::uint32_t frame) const noexcept {
    return (backward ? anchor - frame : frame) % size;
  }

  // A number that the frames of one batch share, a multiple of `batchSize`. Neighbouring batches
  // lie batchSize apart.
  std::uint32_t BatchStart(std::uint32_t frame, std::uint32_t batchSize) const noexcept {
    const std::uint32_t shift = backward ? size - 1 - anchor % size : 0;
    return (frame + shift) / batchSize * batchSize;
  }
};

}  // namespace tessal

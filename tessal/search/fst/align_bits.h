// In which unit of an entry of the dictionary a path was at each frame, with one bit for each.
//
// A path begins in the first unit. Each further frame adds a bit: 1, it stayed; 0, it went on to
// the next unit. The bits are written from the top of a word downward, behind a leading 1; a word
// that is full begins with a 1 of its own, so that only the last word has its top bit clear:
//
//   u0 u1 u1 u1   0b1011
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/phones/phonetic_tree.h"

namespace tessal {

class AlignBits {
 public:
  // A path of no frame.
  AlignBits() = default;
  // One that entered the first unit.
  static AlignBits OneFrame() {
    AlignBits bits;
    bits.words_.push_back(1);
    return bits;
  }

  void Append(bool stays) {
    std::uint32_t& word = words_.back();
    word = word << 1 | (stays ? 1 : 0);
    if ((word & kFull) != 0) words_.push_back(1);
  }

  // The unit of each frame. REQUIRES: as many units as the path has gone through.
  std::vector<UnitId> ExpandToFrames(std::span<const UnitId> units) const {
    std::vector<UnitId> frames;
    if (words_.empty()) return frames;
    std::size_t unit = 0;
    frames.push_back(units[unit]);
    for (const std::uint32_t word : words_) {
      std::uint32_t marker = kFull;
      while ((word & marker) == 0) marker >>= 1;
      for (std::uint32_t bit = marker >> 1; bit != 0; bit >>= 1) {
        if ((word & bit) == 0) ++unit;
        frames.push_back(units[unit]);
      }
    }
    return frames;
  }

 private:
  static constexpr std::uint32_t kFull = 0x80000000;

  std::vector<std::uint32_t> words_;
};

}  // namespace tessal

// Spelled letters, as a search has heard them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tessal {

struct SpelledLetter {
  static constexpr std::uint32_t kNoId = 0xFFFFFFFF;

  std::uint32_t id = kNoId;
  std::string text;                   // UTF-8
  std::uint32_t normalizedScore = 0;  // on the scale that the result names
  std::uint32_t score = 0;            // of the search, less is better
};

// One letter that was said, with all that it may have been. Frames are boundaries between frames.
struct LetterSegment {
  std::uint32_t begin = 0xFFFFFFFF;
  std::uint32_t end = 0;
  std::vector<SpelledLetter> letters;
  std::uint32_t beginTimeMs = 0;  // in the stream, once that is known
  std::uint32_t endTimeMs = 0;
};

// What `normalizedScore` means.
enum class LetterScale : std::uint8_t {
  Probability,  // 10000 is certain
  Cost,         // -868 ln p, 0 is certain, at most kMaxLetterCost
};

inline constexpr std::uint32_t kMaxLetterCost = 6000;

// -868 ln (part / whole), and kMaxLetterCost up to a thousandth. REQUIRES: part <= whole.
std::uint32_t LetterCost(std::uint32_t part, std::uint32_t whole) noexcept;

}  // namespace tessal

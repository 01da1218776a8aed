// An utterance aligned with what was recognised: which word and which acoustic state stands where.
//
// Frames are boundaries: five frames in the states a, a, a, b, b give the records (3, a) and (5,
// b).
#pragma once

#include <cstdint>
#include <span>

namespace tessal {

enum class TagType : std::uint32_t {
  Header = 0,
  Word = 1,   // a word ends here; its states stand before it
  State = 3,  // the frames of one acoustic state
};

struct TagRecord {
  TagType type = TagType::Header;
  std::uint32_t endFrame = 0;  // the frame behind the last one; grows along the records
  std::uint32_t score = 0;     // of a word: the score of the path up to its end
  std::uint64_t value = 0;     // header: number of records that follow; word: its id; state: its id
};

class ITagResult {
 public:
  virtual ~ITagResult() = default;

  virtual std::size_t GetNbrHypotheses() const = 0;
  // The first record is the header. Throws an ArgError unless n < GetNbrHypotheses().
  virtual std::span<const TagRecord> BorrowHypothesis(std::size_t n) const = 0;
  // The running total of the scores against which words are compared to tell how sure they are
  // (confidence.h): a word scored totals[its endFrame] - totals[the endFrame of the word before].
  virtual std::span<const std::uint32_t> BorrowScoreTotals() const = 0;
};

}  // namespace tessal

/*
 * Writes a list as differences in Rice codes, with the number of low bits chosen for each list,
 * and reads it back. Both directions go through count, order, low bits and codes in the same
 * order. A reader first calls GetNrCompressedElements(), makes room for that many elements and
 * then calls Decompress(), which reads the count again only to get past it.
 */
#include "tessal/tablectx/qzip.h"

#include <algorithm>
#include <array>
#include <bit>

namespace tessal::qzip {
namespace {

// The longest code is then 24 zeros and 32 bits, 56 in all; one without the escape has at most 23
// + 1 + 31 = 55.
constexpr unsigned kMaxUnary = 24;  // then a whole code always fits into what Peek() shows

// Small steps in both directions get small codes: 0, -1, 1, -2 become 0, 1, 2, 3.
constexpr std::uint32_t ZigZag(std::uint32_t difference) noexcept {
  return difference << 1 ^ (0 - (difference >> 31));
}
constexpr std::uint32_t UnZigZag(std::uint32_t code) noexcept {
  return code >> 1 ^ (0 - (code & 1));
}

// Calls `use` with what stands for each value.
template <class Use>
void ForEachDifference(std::span<const std::uint32_t> values, bool ascends, Use use) {
  std::uint32_t previous = 0;
  for (const std::uint32_t value : values) {
    use(ascends ? value - previous : ZigZag(value - previous));
    previous = value;
  }
}

// The number of low bits with which the codes are shortest. Tries all: a list often begins with one
// large difference, behind which the others say nothing about the mean.
unsigned ChooseLowBits(std::span<const std::uint32_t> values, bool ascends) {
  std::array<std::uint64_t, 32> sizes{};
  ForEachDifference(values, ascends, [&](std::uint32_t difference) {
    for (unsigned low = 0; low < sizes.size(); ++low) {
      const std::uint32_t quotient = difference >> low;
      sizes[low] += quotient < kMaxUnary ? quotient + 1 + low : kMaxUnary + 32;
    }
  });
  // On a tie the fewest low bits win. For 3, 4, 9 the differences 3, 1, 5 take 12 bits with none,
  // 9 with one and 10 with two, so it is one.
  return static_cast<unsigned>(std::ranges::min_element(sizes) - sizes.begin());
}

std::uint32_t ReadCount(BitReader& from) {
  const auto zeros = static_cast<unsigned>(std::countr_zero(from.Peek()));
  // When no one is in sight this is 64, which the check refuses before anything is shifted by it.
  from.Check(zeros < 32);
  from.Skip(zeros + 1);
  const std::uint32_t count = std::uint32_t{1} << zeros | from.Get(zeros);
  // Every element takes at least one bit, so a larger count is damage, and callers can allocate by
  // the count.
  from.Check(count <= from.remaining());
  return count;
}

}  // namespace

void Compress(std::span<const std::uint32_t> values, BitWriter& to) {
  // The width of a count of 0 is 0, and one less would wrap round.
  if (values.empty()) return;
  const auto count = static_cast<std::uint32_t>(values.size());
  const auto zeros = static_cast<unsigned>(std::bit_width(count)) - 1;
  to.Put(0, zeros);
  to.Put(1, 1);
  to.Put(count & AllOnes(zeros), zeros);

  const bool ascends = std::ranges::is_sorted(values);
  const unsigned low = ChooseLowBits(values, ascends);
  to.Put(ascends ? 0 : 1, 1);
  to.Put(low, 5);
  ForEachDifference(values, ascends, [&](std::uint32_t difference) {
    const std::uint32_t quotient = difference >> low;
    if (quotient < kMaxUnary) {
      to.Put(std::uint32_t{1} << quotient, quotient + 1);
      to.Put(difference & AllOnes(low), low);
    } else {
      to.Put(0, kMaxUnary);
      to.Put(difference, 32);
    }
  });
}

std::uint32_t GetNrCompressedElements(BitReader from) { return ReadCount(from); }

void Decompress(BitReader& from, std::span<std::uint32_t> to) {
  ReadCount(from);
  const bool ascends = from.Get(1) == 0;
  const unsigned low = from.Get(5);
  std::uint32_t value = 0;
  for (std::uint32_t& element : to) {
    const std::uint64_t bits = from.Peek();
    // If all bits are 0 this gives 64, which leads to the escape like any run of 24 or more zeros.
    const auto quotient = static_cast<unsigned>(std::countr_zero(bits));
    std::uint32_t difference;
    if (quotient < kMaxUnary) {
      difference =
          quotient << low | (static_cast<std::uint32_t>(bits >> quotient >> 1) & AllOnes(low));
      from.Skip(quotient + 1 + low);
    } else {
      difference = static_cast<std::uint32_t>(bits >> kMaxUnary);
      from.Skip(kMaxUnary + 32);
    }
    // Sums wrap modulo 2^32 just as the differences did, so large steps and steps down come back
    // exactly.
    value += ascends ? difference : UnZigZag(difference);
    element = value;
  }
}

}  // namespace tessal::qzip

// Logarithms, exponentials and scaled blocks in fixed point.
//
// A log value is a natural logarithm in Q25: 1.0 is 33554432. The mantissa is cut to its ten
// leading bits and the logarithm taken at the middle of the cut interval, so a result is off by
// up to 1/1024 and the same on every machine.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <span>

#include "tessal/platform/wrap.h"

namespace tessal {

inline constexpr std::int32_t kLn2Q25 = 23258160;

// The position of the highest bit set; -1 for 0.
constexpr int FxMath_BitLength(std::uint32_t value) noexcept { return std::bit_width(value) - 1; }

// Logarithms of mantissas, by the nine bits behind the leading one.
extern const std::int32_t kFxLogTable[512];

// ln(mantissa * 2^exponent). A mantissa of 0 gives (exponent - 1) * ln 2, and no failure.
inline std::int32_t FxMath_Log(std::uint32_t mantissa, std::int32_t exponent) noexcept {
  const int top = FxMath_BitLength(mantissa);
  const std::uint32_t leading = top > 9 ? mantissa >> (top - 9) : mantissa << (9 - top);
  return WrapAdd(WrapMul(WrapAdd(exponent, top), kLn2Q25), kFxLogTable[leading & 0x1ff]);
}

// ln((mantissa / 2^31) * 2^exponent). REQUIRES: bit 30 is the highest bit set in `mantissa`.
inline std::int32_t FxMath_LogNormalised(std::uint32_t mantissa, std::int32_t exponent) noexcept {
  return WrapAdd(WrapMul(WrapSub(exponent, 1), kLn2Q25), kFxLogTable[(mantissa >> 21) & 0x1ff]);
}

// The number (mantissa / 2^31) * 2^exponent; bit 30 is the highest bit set in the mantissa.
struct FxNumber {
  std::uint32_t mantissa;
  std::int32_t exponent;
};
// e^log. Every log value is good.
FxNumber FxMath_Exp(std::int32_t log) noexcept;

// Used as the logarithm of 0: adding it changes nothing.
inline constexpr std::int32_t kLogOfZero = INT32_MIN;

// ln(1 + e^-d) and ln(1 - e^-d), by the difference d of two logarithms in steps of 1/128. The last
// entry, for 19.0 and all above, is 0.
inline constexpr std::uint32_t kFxDifferenceLimit = 0x26000000;
inline constexpr int kFxDifferenceShift = 18;
using FxDifferenceTable = std::array<std::int32_t, (kFxDifferenceLimit >> kFxDifferenceShift) + 1>;
extern const FxDifferenceTable kFxLogAddTable, kFxLogSubtractTable;

inline std::int32_t FxMath_LookUpDifference(const FxDifferenceTable& table,
                                            std::uint32_t difference) noexcept {
  return table[std::min(difference, kFxDifferenceLimit) >> kFxDifferenceShift];
}

// ln(e^a + e^b). The smaller one counts for nothing when it is 19.0 or more below.
inline std::int32_t FxMath_LogAddMax(std::int32_t a, std::int32_t b) noexcept {
  const std::int32_t high = a > b ? a : b;
  const std::int32_t low = a > b ? b : a;
  const auto difference = static_cast<std::uint32_t>(high) - static_cast<std::uint32_t>(low);
  return WrapAdd(high, FxMath_LookUpDifference(kFxLogAddTable, difference));
}
// The same, for sums of many: there each step waits for the one before, and a branch that is hardly
// ever taken is faster than to limit the difference.
inline std::int32_t FxMath_LogAddNext(std::int32_t sum, std::int32_t log) noexcept {
  const std::int32_t high = sum > log ? sum : log;
  const std::int32_t low = sum > log ? log : sum;
  const auto difference = static_cast<std::uint32_t>(high) - static_cast<std::uint32_t>(low);
  if (difference >= kFxDifferenceLimit) return high;
  return WrapAdd(high, kFxLogAddTable[difference >> kFxDifferenceShift]);
}
// kLogOfZero for none.
inline std::int32_t FxMath_LogSum(std::span<const std::int32_t> logs) noexcept {
  std::int32_t sum = kLogOfZero;
  for (const std::int32_t log : logs) sum = FxMath_LogAddNext(sum, log);
  return sum;
}
// What LogSubtract adds to `a`: ln(1 - e^-difference).
inline std::int32_t FxMath_LogSubtractCorrection(std::uint32_t difference) noexcept {
  return FxMath_LookUpDifference(kFxLogSubtractTable, difference);
}
// ln(e^a - e^b). Equal values give a - 5.55, not the logarithm of 0; a smaller `a` stays as it is.
inline std::int32_t FxMath_LogSubtract(std::int32_t a, std::int32_t b) noexcept {
  return WrapAdd(a, FxMath_LogSubtractCorrection(static_cast<std::uint32_t>(a) -
                                                 static_cast<std::uint32_t>(b)));
}

// Scales a block so that its largest magnitude takes 14 bits, which leaves one to spare. A value is
// that of the output times 2^exponent; returns the new exponent, 0 for a block of zeros.
// REQUIRES: room for all.
std::int32_t FxMath_NormaliseBlock(std::span<const std::int32_t> input,
                                   std::span<std::int16_t> output, std::int32_t exponent) noexcept;

}  // namespace tessal

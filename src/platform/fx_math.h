// Logarithms, exponentials and scaled blocks in fixed point.
//
// A log value is a natural logarithm in Q25: 1.0 is 33554432. The mantissa is cut to its ten
// leading bits and the logarithm taken at the middle of the cut interval, so a result is off by
// up to 1/1024 and the same on every machine.
#pragma once

#include <bit>
#include <cstdint>
#include <span>

namespace tessal {

inline constexpr std::int32_t kLn2Q25 = 23258160;

// ln(mantissa * 2^exponent). A mantissa of 0 gives (exponent - 1) * ln 2, and no failure.
std::int32_t FxMath_Log(std::uint32_t mantissa, std::int32_t exponent) noexcept;

// ln((mantissa / 2^31) * 2^exponent). REQUIRES: bit 30 is the highest bit set in `mantissa`.
std::int32_t FxMath_LogNormalised(std::uint32_t mantissa, std::int32_t exponent) noexcept;

// The position of the highest bit set; -1 for 0.
constexpr int FxMath_BitLength(std::uint32_t value) noexcept { return std::bit_width(value) - 1; }

// The number (mantissa / 2^31) * 2^exponent; bit 30 is the highest bit set in the mantissa.
struct FxNumber {
  std::uint32_t mantissa;
  std::int32_t exponent;
};
// e^log. Every log value is good.
FxNumber FxMath_Exp(std::int32_t log) noexcept;

// Used as the logarithm of 0: adding it changes nothing.
inline constexpr std::int32_t kLogOfZero = INT32_MIN;

// ln(e^a + e^b). The smaller one counts for nothing when it is 19.0 or more below.
std::int32_t FxMath_LogAddMax(std::int32_t a, std::int32_t b) noexcept;
// ln(e^a - e^b). Equal values give a - 5.55, not the logarithm of 0; a smaller `a` stays as it is.
std::int32_t FxMath_LogSubtract(std::int32_t a, std::int32_t b) noexcept;
// What LogSubtract adds to `a`: ln(1 - e^-difference).
std::int32_t FxMath_LogSubtractCorrection(std::uint32_t difference) noexcept;

// Scales a block so that its largest magnitude takes 14 bits, which leaves one to spare. A value is
// that of the output times 2^exponent; returns the new exponent, 0 for a block of zeros.
// REQUIRES: room for all.
std::int32_t FxMath_NormaliseBlock(std::span<const std::int32_t> input,
                                   std::span<std::int16_t> output, std::int32_t exponent) noexcept;

}  // namespace tessal

// Logarithms in fixed point.
//
// A log value is a natural logarithm in Q25: 1.0 is 33554432. The mantissa is cut to its ten
// leading bits and the logarithm taken at the middle of the cut interval, so a result is off by
// up to 1/1024 and the same on every machine.
#pragma once

#include <cstdint>

namespace tessal {

inline constexpr std::int32_t kLn2Q25 = 23258160;

// ln(mantissa * 2^exponent). A mantissa of 0 gives (exponent - 1) * ln 2, and no failure.
std::int32_t FxMath_Log(std::uint32_t mantissa, std::int32_t exponent) noexcept;

// ln((mantissa / 2^31) * 2^exponent). REQUIRES: bit 30 is the highest bit set in `mantissa`.
std::int32_t FxMath_LogNormalised(std::uint32_t mantissa, std::int32_t exponent) noexcept;

}  // namespace tessal

// The Fourier transform of 256 real values, in 16 bits.
//
// The values are taken as 128 complex ones: even places are real parts, odd ones imaginary parts.
// Seven steps transform these; each halves its results, so that nothing overflows, and rounds down.
// A last step takes the spectra of the even and the odd values apart and puts that of the whole
// together. There are several versions; all give the same integers.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tessal {

inline constexpr std::size_t kRealTransformSize = 256;
inline constexpr std::size_t kNbrTransformBins = 128;

struct TransformBin {
  std::int16_t re, im;
};

// Writes the lower half of the spectrum, divided by 128, without the value in its middle.
// REQUIRES: no value is larger than 16383, either way.
using RealTransform = void (*)(const std::int16_t* values, TransformBin* bins);

// The fastest one for a machine with the given vector instructions (SimdSupport()).
RealTransform ChooseRealTransform(std::uint32_t simd) noexcept;

}  // namespace tessal

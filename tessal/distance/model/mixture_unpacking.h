// Turns stored means with variance codes into what type-1 calculators work with.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/distance/model/ac_mod_header.h"
#include "tessal/platform/system.h"

namespace tessal {

// For each component of the first nbrMixtureStates states: its weight plus the logarithms of its
// variances, which stand in `packed`.
// REQUIRES: every state's components lie inside `packed` and `weights`; `constants` is as long as
// `weights`.
void UnpackConstants(const AcModHeader& header, std::span<const std::uint16_t> packed,
                     std::span<const std::uint8_t> weights, std::span<std::int16_t> constants);

// Writes each value's mean to `means` and puts its precision in its place: a table of tens of
// megabytes then needs only half as much new memory. False when a variance code is unknown.
// `simd` says which vector instructions may be used; results are the same with all.
// REQUIRES: both have the same size.
[[nodiscard]] bool UnpackMeans(std::span<std::uint16_t> packed, std::span<std::uint8_t> means,
                               std::uint32_t simd = SimdSupport());

}  // namespace tessal

// Variances in stored models of type 1: one of 64 codes for each mean.
//
// A component's distance is measured in units of 4 / ln 2 = 5.77 for each nat of log-likelihood. So
// a variance v costs the squared difference times 5.77 / (2 v), kept as a precision in 1/4096, and
// the constant 5.77 * ln(v) / 2, here less 8.
#pragma once

#include <cstdint>

namespace tessal {

inline constexpr std::uint32_t kVarianceCodes = 64;

inline constexpr std::uint16_t PRECISION_TABLE[kVarianceCodes] = {
    32767, 32767, 14834, 8344, 5340, 3709, 2725, 2086, 1648, 1335, 1103, 927, 790, 681, 593, 522,
    462,   412,   370,   334,  303,  276,  252,  232,  214,  197,  183,  170, 159, 148, 139, 130,
    115,   103,   92,    83,   76,   69,   63,   58,   53,   49,   46,   43,  40,  37,  35,  33,
    29,    26,    23,    21,   19,   17,   16,   14,   13,   12,   11,   11,  10,  9,   9,   8};

inline constexpr std::int8_t LOGVAR_TABLE[kVarianceCodes] = {
    -17, -12, -10, -8, -6, -5, -4, -3, -3, -2, -1, -1, 0,  0,  0,  0,  0,  1,  1,  1, 2, 2,
    2,   3,   3,   3,  3,  4,  4,  4,  4,  4,  5,  5,  6,  6,  6,  6,  7,  7,  7,  8, 8, 8,
    8,   8,   9,   9,  9,  10, 10, 10, 11, 11, 11, 11, 12, 12, 12, 12, 13, 13, 13, 13};

}  // namespace tessal

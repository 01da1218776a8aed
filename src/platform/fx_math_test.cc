/*
 * Checks the fixed-point logarithms against exact worked results and, over random mantissas and
 * exponents, against std::log.
 */
#include "platform/fx_math.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace tessal {
namespace {

TEST(FxMathTest, LogOfWorkedValues) {
  // ln 1 gives 32752, not 0: the middle of the cut interval is 1 + 1/1024, and its logarithm times
  // 2^25 is 32752.
  const struct {
    std::uint32_t mantissa;
    std::int32_t exponent;
    std::int32_t log;
  } kCases[] = {{1, 0, 32752},        {2, 0, 23290912},
                {1000, 0, 231802578}, {0xffffffff, 0, 744244732},
                {1, -25, -581421248}, {0, 0, -23258160 + 32752}};
  for (const auto& c : kCases) EXPECT_EQ(FxMath_Log(c.mantissa, c.exponent), c.log) << c.mantissa;
}

TEST(FxMathTest, LogFollowsTheRealLogarithm) {
  std::mt19937 random(1);
  for (int i = 0; i < 10000; i++) {
    const std::uint32_t mantissa = (random() >> (random() % 32)) | 1;
    const int exponent = static_cast<int>(random() % 20) - 10;
    const double expected = std::log(std::ldexp(mantissa, exponent)) * 33554432;
    EXPECT_NEAR(FxMath_Log(mantissa, exponent), expected, 33554432 / 1000.0) << mantissa;
    // Moves the highest bit to bit 30. Dividing by 2^31 there equals an exponent lower by 31 here.
    const std::uint32_t normalised = (mantissa << std::countl_zero(mantissa)) >> 1;
    EXPECT_EQ(FxMath_LogNormalised(normalised, exponent), FxMath_Log(normalised, exponent - 31));
  }
}

}  // namespace
}  // namespace tessal

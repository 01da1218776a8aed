/*
 * Compares the fixed-point logarithms, exponentials, log sums and block scaling with exact worked
 * values and, over seeded random inputs, with the floating-point functions of <cmath>. The exact
 * values pin the table entries and so the same result on every machine; the random runs only bound
 * the error. Log values are divided by kOne, or multiplied by it, to move between Q25 and real
 * numbers.
 */
#include "tessal/platform/fx_math.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// The logarithm of 1 is 32752 and not 0 because it is taken at the middle of the cut interval,
// ln(1 + 1/1024). Each further power of two adds 23258160.
TEST(FxMathTest, LogOfWorkedValues) {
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
  std::mt19937 random(testing::Seed(1));
  for (int i = 0; i < 10000; i++) {
    const std::uint32_t mantissa = (random() >> (random() % 32)) | 1;
    const int exponent = static_cast<int>(random() % 20) - 10;
    const double expected = std::log(std::ldexp(mantissa, exponent)) * 33554432;
    EXPECT_NEAR(FxMath_Log(mantissa, exponent), expected, 33554432 / 1000.0) << mantissa;
    // Puts the highest bit at bit 30, as FxMath_LogNormalised requires. That function also divides
    // by 2^31, hence the exponent - 31 on the other side.
    const std::uint32_t normalised = (mantissa << std::countl_zero(mantissa)) >> 1;
    EXPECT_EQ(FxMath_LogNormalised(normalised, exponent), FxMath_Log(normalised, exponent - 31));
  }
}

constexpr double kOne = 33554432;  // 1.0 as a log value

TEST(FxMathTest, ExpOfWorkedValues) {
  const struct {
    std::int32_t log;
    std::uint32_t mantissa;
    std::int32_t exponent;
  } kCases[] = {{0, 0x40000000, 1},
                {33554432, 0x56fc0000, 2},
                {-33554432, 0x5e2d795b, -1},
                {23258160, 0x40013468, 2}};
  for (const auto& c : kCases) {
    EXPECT_EQ(FxMath_Exp(c.log).mantissa, c.mantissa) << c.log;
    EXPECT_EQ(FxMath_Exp(c.log).exponent, c.exponent) << c.log;
  }
  // The largest log value is just under 64.0, and 64 / ln 2 is 92.3; a mantissa from 0.5 to 1 then
  // needs the exponent 93.
  EXPECT_EQ(FxMath_Exp(INT32_MAX).exponent, 93);
  EXPECT_EQ(FxMath_Exp(INT32_MIN).exponent, -92);
}

TEST(FxMathTest, ExpAndSumsFollowTheRealOnes) {
  std::mt19937 random(testing::Seed(2));
  for (int i = 0; i < 20000; i++) {
    const auto a = static_cast<std::int32_t>(random());
    const FxNumber exp = FxMath_Exp(a);
    EXPECT_EQ(exp.mantissa >> 30, 1u);
    // Compared as logarithms, so that one tolerance bounds the relative error at every size.
    EXPECT_NEAR(std::log(exp.mantissa / 2147483648.0) + exp.exponent * std::log(2), a / kOne, 1e-3)
        << a;

    // Near one another, so that both count.
    const auto b = static_cast<std::int32_t>(a / 2 - (random() >> (2 + random() % 12)));
    // Halving `a` leaves room for `b`: what is taken off stays below 2^30, or 32.0, so `b` can't
    // wrap.
    const std::int32_t high = a / 2;
    const double difference = (double{1} * high - b) / kOne;
    EXPECT_NEAR(FxMath_LogAddMax(high, b) / kOne, high / kOne + std::log1p(std::exp(-difference)),
                0.005);
    EXPECT_EQ(FxMath_LogAddMax(high, b), FxMath_LogAddMax(b, high));
    if (difference < 0.05) continue;  // the table is coarse where the result falls steeply
    // Near 0.05 the slope is about 20, so half a table step, 1/256, already costs almost 0.08.
    EXPECT_NEAR(FxMath_LogSubtract(high, b) / kOne,
                high / kOne + std::log1p(-std::exp(-difference)), 0.1)
        << difference;
  }
}

TEST(FxMathTest, SumsWithoutTheSmallerValue) {
  // Equal values use the middle of the first interval, 1/256, and so land 65472 below ln 2.
  EXPECT_EQ(FxMath_LogAddMax(0, 0), 23192688);
  EXPECT_EQ(FxMath_LogAddMax(5, 5 - 0x26000000), 5);
  EXPECT_EQ(FxMath_LogAddMax(kLogOfZero, 7), 7);
  EXPECT_EQ(FxMath_LogAddMax(INT32_MAX, kLogOfZero), INT32_MAX);
  EXPECT_EQ(FxMath_LogSubtract(9, 9), 9 - 186130794);
  // The unsigned difference wraps to 0xFFFFFFFF and is limited to the last entry, which is 0.
  EXPECT_EQ(FxMath_LogSubtract(9, 10), 9);
  EXPECT_EQ(FxMath_LogSubtract(9, kLogOfZero), 9);
}

// Differences from 4 to 8 are cut into 128 intervals; the first one reaches from here to 4 + 1/32.
TEST(FxMathTest, TakesDifferencesAtTheMiddleOfTheirInterval) {
  constexpr std::int32_t kFour = 4 << 25;
  const auto sum = [](double difference) {
    return std::lround(std::log1p(std::exp(-difference)) * kOne);
  };
  // One unit below 4.0 the interval is still 1/64 wide, with its middle at 4 - 1/128.
  EXPECT_EQ(FxMath_LogAddMax(0, 1 - kFour), sum(4 - 1 / 128.));
  EXPECT_EQ(FxMath_LogAddMax(0, -kFour), sum(4 + 1 / 64.));
  EXPECT_EQ(FxMath_LogAddMax(0, 1 - kFour - (1 << 20)), sum(4 + 1 / 64.));
  EXPECT_EQ(FxMath_LogAddMax(0, -kFour - (1 << 20)), sum(4 + 3 / 64.));
}

TEST(FxMathTest, BlocksKeepOneBitToSpare) {
  const struct {
    std::vector<std::int32_t> input;
    std::int32_t exponent;
    std::vector<std::int16_t> output;
  } kCases[] = {
      {{0, 0}, 0, {0, 0}},
      {{16383, -5}, 7, {16383, -5}},
      {{16384, -5, 3}, 8, {8192, -2, 2}},
      {{-1, 0}, -6, {-8192, 0}},
      {{INT32_MIN, 1 << 17}, 25, {-8192, 1}},
  };
  for (const auto& c : kCases) {
    std::vector<std::int16_t> output(c.input.size(), 99);
    EXPECT_EQ(FxMath_NormaliseBlock(c.input, output, 7), c.exponent) << c.input[0];
    EXPECT_EQ(output, c.output);
  }
}

}  // namespace
}  // namespace tessal

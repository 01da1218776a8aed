/*
 * Checks the matrix product against a plain 64-bit sum of each row, cut to 32 bits, both without
 * vector instructions and with those the machine offers.
 */
#include "tessal/fxnet/modules/fx_matrix.h"

#include <gtest/gtest.h>

#include <random>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

TEST(FxMatrixTest, SumsProductsOfWholeRows) {
  std::mt19937 random(testing::Seed(1));
  for (const std::uint32_t simd : {0u, SimdSupport()}) {
    // 29 rows fill part of a tile of 40, and 85 take two tiles and 5 rows.
    for (const std::size_t nbrRows : {1u, 29u, 40u, 85u}) {
      for (const std::size_t nbrColumns : {1u, 24u, 33u}) {
        std::vector<std::int16_t> weights(nbrRows * nbrColumns), values(nbrColumns + 1);
        for (auto* const numbers : {&weights, &values}) {
          for (std::int16_t& number : *numbers) number = static_cast<std::int16_t>(random());
        }
        // With one row of 24 columns two products of 2^30 meet in a sum, so it has to wrap like
        // the cast below.
        weights.front() = weights.back() = values.front() = values[nbrColumns - 1] = -32768;
        FxMatrix matrix(nbrRows, nbrColumns, weights, simd);
        const std::span<const std::int32_t> sums = matrix.Multiply(values.data());
        ASSERT_EQ(sums.size(), nbrRows);
        for (std::size_t row = 0; row < nbrRows; ++row) {
          std::int64_t sum = 0;
          for (std::size_t i = 0; i < nbrColumns; ++i) {
            sum += std::int64_t{weights[row * nbrColumns + i]} * values[i];
          }
          ASSERT_EQ(sums[row], static_cast<std::int32_t>(sum)) << nbrRows << 'x' << nbrColumns;
        }
      }
    }
  }
}

}  // namespace
}  // namespace tessal

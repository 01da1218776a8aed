/*
 * Checks the fixed-point transform against the same sum in double precision, at three sampling
 * rates and with random bands. The harness pushes one frame, runs the module and reads the
 * coefficients back.
 */
#include "tessal/fxnet/modules/fx_cepstrum.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

TEST(FxCepstrumTest, IsTheCosineTransform) {
  std::mt19937 random(testing::Seed(1));
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    const std::size_t size = FactsOf(rate).nbrCepstra;
    // The reference skips the lowest bands, which must have no influence though they are random as
    // well.
    const std::size_t first = FactsOf(rate).nbrBands - size;
    FxCepstrum cepstrum(rate);
    testing::ModuleHarness harness(cepstrum);
    for (int i = 0; i < 50; ++i) {
      std::vector<std::int16_t> bands(first + size);
      for (std::int16_t& band : bands) band = static_cast<std::int16_t>(random() % 12000);
      harness.Push<std::int16_t>(0, std::span<const std::int16_t>(bands));
      harness.Run();
      const std::vector<std::int16_t> output = harness.Read<std::int16_t>(0);
      ASSERT_EQ(output.size(), size);
      for (std::size_t k = 0; k < output.size(); ++k) {
        double sum = 0;
        for (std::size_t j = 0; j < size; ++j) {
          sum +=
              bands[first + j] * std::cos(std::numbers::pi * static_cast<double>(k * (2 * j + 1)) /
                                          static_cast<double>(2 * size));
        }
        const double expected = sum / static_cast<double>(size) * (k == 0 ? 1 : 2);
        // With 24 coefficients, weights that are off by up to a half make 24 * 0.5 * 12000 / 32768
        // = 4.4, and rounding the result adds a half.
        ASSERT_NEAR(output[k], expected, 5) << HzOf(rate) << ' ' << k;
      }
    }
  }
}

}  // namespace
}  // namespace tessal

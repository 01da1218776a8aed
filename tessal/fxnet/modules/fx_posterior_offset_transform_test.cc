#include "tessal/fxnet/modules/fx_posterior_offset_transform.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tessal/authoring/front_end_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/model_sections.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using Frame = std::vector<std::uint8_t>;

authoring::FmmiSpec MakeModel(std::uint16_t size, std::uint16_t nbrGaussians,
                              std::uint16_t nbrLevels, std::mt19937& random) {
  authoring::FmmiSpec spec;
  spec.valuesPerFrame = size;
  spec.nbrGaussians = nbrGaussians;
  spec.projections = 2;
  spec.nbrLevels = nbrLevels;
  const std::size_t cells = std::size_t{size} * nbrGaussians;
  const auto fill = [&random](auto& values, std::size_t count, int low, int high) {
    for (std::size_t i = 0; i < count; ++i) {
      values.push_back(static_cast<typename std::decay_t<decltype(values)>::value_type>(
          low + static_cast<int>(random() % static_cast<unsigned>(high - low))));
    }
  };
  fill(spec.means, cells, 100, 150);
  fill(spec.precisions, cells, 1, 20);
  fill(spec.scales, cells, 50, 300);
  fill(spec.constants, nbrGaussians, 0, 5000);
  fill(spec.levels, std::size_t{size} * nbrLevels, -40, 40);
  fill(spec.elements, cells * spec.projections * (size + 1u), 0, nbrLevels);
  fill(spec.timeWeights, std::size_t{size} * spec.projections * spec.contextLength, -12000, 12000);
  return spec;
}

// The definition, in floating point: no rings, no packed matrices, no tables of sums.
std::vector<std::vector<double>> Expected(const authoring::FmmiSpec& m,
                                          const std::vector<Frame>& frames) {
  const std::size_t size = m.valuesPerFrame;
  std::vector<std::vector<double>> projections;
  for (const Frame& x : frames) {
    std::vector<double> distances(m.nbrGaussians);
    for (std::size_t g = 0; g < m.nbrGaussians; ++g) {
      distances[g] = m.constants[g];
      for (std::size_t i = 0; i < size; ++i) {
        distances[g] += 4 * m.precisions[g * size + i] * std::pow(m.means[g * size + i] - x[i], 2);
      }
    }
    std::vector<double> sorted = distances;
    std::ranges::sort(sorted);
    double limit = sorted[0] + 18862;
    if (sorted.size() > 18) limit = std::min(limit, sorted[17]);
    double total = 0;
    const auto weightOf = [&](std::size_t g) {
      return distances[g] <= limit ? std::exp((sorted[0] - distances[g]) / 8192) : 0;
    };
    for (std::size_t g = 0; g < m.nbrGaussians; ++g) total += weightOf(g);
    std::vector<double> sum(size * m.projections);
    for (std::size_t g = 0; g < m.nbrGaussians; ++g) {
      const double posterior = weightOf(g) / total;
      if (posterior == 0) continue;
      for (std::size_t row = 0; row < sum.size(); ++row) {
        const std::size_t value = row / m.projections;
        for (std::size_t i = 0; i <= size; ++i) {
          const double difference =
              i == size ? 5120 : (x[i] - m.means[g * size + i]) * m.scales[g * size + i];
          const std::uint8_t element = m.elements[(g * sum.size() + row) * (size + 1) + i];
          sum[row] += posterior * difference * m.levels[value * m.nbrLevels + element] / 2;
        }
      }
    }
    projections.push_back(sum);
  }
  std::vector<std::vector<double>> result;
  for (std::ptrdiff_t f = 0; f < std::ssize(frames); ++f) {
    std::vector<double> output(size);
    for (std::size_t d = 0; d < size; ++d) {
      double sum = 0;
      for (std::ptrdiff_t k = 0; k < 17; ++k) {
        const auto from = static_cast<std::size_t>(
            std::clamp<std::ptrdiff_t>(f + 8 - k, 0, std::ssize(frames) - 1));
        for (std::size_t p = 0; p < m.projections; ++p) {
          sum += m.timeWeights[(static_cast<std::size_t>(k) * size + d) * m.projections + p] *
                 projections[from][d * m.projections + p];
        }
      }
      output[d] =
          std::clamp(frames[static_cast<std::size_t>(f)][d] + sum / 64 / 64 / 262144, 0., 255.);
    }
    result.push_back(output);
  }
  return result;
}

Ref<const FmmiData> Read(const authoring::FmmiSpec& model) {
  authoring::FrontEndSpec spec;
  spec.fmmi = model;
  return testing::ReadModelSections(spec)->fmmi;
}

TEST(FxPosteriorOffsetTransformTest, MovesFeaturesAsTheModelSays) {
  std::mt19937 random(testing::Seed(1));
  double moved = 0;
  for (const std::uint16_t nbrLevels : {2, 4}) {
    // Matrices whose rows end within a byte, and with it.
    for (const std::uint16_t size : {5, 7, 12}) {
      const authoring::FmmiSpec model = MakeModel(size, 40, nbrLevels, random);
      FxPosteriorOffsetTransform transform;
      testing::ModuleHarness harness(transform);
      transform.SetModel(Read(model), size);
      for (const std::size_t nbrFrames : {1u, 4u, 9u, 40u}) {
        transform.Restart();
        harness.ResetQueues();
        std::vector<Frame> frames(nbrFrames, Frame(size));
        for (std::size_t t = 0; t < nbrFrames; ++t) {
          for (std::uint8_t& value : frames[t]) {
            value = static_cast<std::uint8_t>(90 + random() % 70);
          }
          if (t % 4 == 3) frames[t] = frames[t - 1];
          harness.Push<std::uint8_t>(0, std::span<const std::uint8_t>(frames[t]));
          harness.Run();
        }
        harness.End();
        for (int i = 0; i < 10; ++i) harness.Run();
        const std::vector<std::vector<double>> expected = Expected(model, frames);
        for (std::size_t t = 0; t < nbrFrames; ++t) {
          const Frame output = harness.Read<std::uint8_t>(0);
          ASSERT_EQ(output.size(), size) << t;
          for (std::size_t i = 0; i < size; ++i) {
            ASSERT_NEAR(output[i], expected[t][i], 1) << nbrLevels << ' ' << t << ' ' << i;
            moved += std::abs(expected[t][i] - frames[t][i]);
          }
        }
        EXPECT_TRUE(harness.Read<std::uint8_t>(0).empty());
        EXPECT_TRUE(harness.HasEnded(0));
      }
    }
  }
  EXPECT_GT(moved, 5000);
}

TEST(FxPosteriorOffsetTransformTest, RefusesTablesThatDoNotFit) {
  std::mt19937 random(testing::Seed(2));
  FxPosteriorOffsetTransform transform;
  authoring::FmmiSpec model = MakeModel(5, 3, 2, random);
  EXPECT_THROW(transform.SetModel(Read(model), 6), DataError);
  transform.SetModel(Read(model), 5);
  model.contextLength = 16;
  model.timeWeights.resize(16 * 10);
  EXPECT_THROW(transform.SetModel(Read(model), 5), DataError);
}

}  // namespace
}  // namespace tessal

/*
 * Trains a mixture estimator on random byte vectors from known clusters and checks that it finds
 * these clusters again, both through its costs and in the ModelSpec it fills in. Kind draws a
 * cluster and works out what should be learnt from the vectors really drawn, not from the limits
 * they were drawn within. The estimator learns once, is split, and then learns the same data ten
 * times more.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "tessal/authoring/phone_trainer.h"
#include "tessal/testing/seed.h"

namespace tessal::authoring {
namespace {

constexpr std::size_t kDims = 3;
using Vector = std::vector<std::uint8_t>;

// Vectors that sound alike, with what is to be learnt from them.
struct Kind {
  std::vector<Vector> vectors;
  double means[kDims] = {}, variances[kDims] = {};

  Kind(std::mt19937& random, std::size_t count, const Vector& middle, const Vector& spread) {
    for (std::size_t n = 0; n < count; ++n) {
      Vector& vector = vectors.emplace_back();
      for (std::size_t i = 0; i < kDims; ++i) {
        // A middle of 60 and a spread of 40 give 20 to 100. Middle plus or minus spread must stay
        // within 0 to 255 to fit the byte.
        vector.push_back(static_cast<std::uint8_t>(
            middle[i] - spread[i] + static_cast<int>(random() % (2 * spread[i] + 1))));
      }
    }
    for (std::size_t i = 0; i < kDims; ++i) {
      for (const Vector& vector : vectors) means[i] += vector[i] / static_cast<double>(count);
      for (const Vector& vector : vectors) {
        variances[i] += std::pow(vector[i] - means[i], 2) / static_cast<double>(count);
      }
      // A spread of 2 gives a variance of about 2, which becomes 400 here; the estimator must have
      // the same floor for the costs to agree.
      variances[i] = std::max(variances[i], 400.0);  // new speakers differ more
    }
  }
  // The negative log likelihood, less the constant log(2π)/2 of each dimension, which GetCost must
  // leave out too.
  double CostOf(const Vector& vector, double share) const {
    double cost = -std::log(share);
    for (std::size_t i = 0; i < kDims; ++i) {
      cost += std::pow(vector[i] - means[i], 2) / (2 * variances[i]) + std::log(variances[i]) / 2;
    }
    return cost;
  }
};

TEST(MixtureEstimatorTest, FindsTheKindsOfVectorsOfEachState) {
  std::mt19937 random(testing::Seed(1));
  const Kind many(random, 300, {60, 200, 100}, {40, 50, 2});
  const Kind some(random, 100, {180, 60, 120}, {60, 40, 45});
  const Kind few(random, 20, {90, 90, 90}, {50, 50, 50});  // too few for two components
  MixtureEstimator estimator(4, kDims);
  const auto learn = [&] {
    for (const Vector& vector : many.vectors) estimator.Add(1, vector);
    for (const Vector& vector : some.vectors) estimator.Add(1, vector);
    for (const Vector& vector : few.vectors) estimator.Add(2, vector);
    for (const Vector& vector : some.vectors) estimator.Add(0, vector);
    estimator.Update();  // nobody has said state 3
  };
  learn();
  estimator.Split(1, 3);
  for (int round = 0; round < 10; ++round) learn();

  for (const Vector& vector : {many.vectors[0], some.vectors[0], few.vectors[0]}) {
    // 300 and 100 of 400 vectors make the shares. Only the cheaper component counts, not the sum
    // of both likelihoods.
    const double cost = std::min(many.CostOf(vector, 0.75), some.CostOf(vector, 0.25));
    EXPECT_NEAR(estimator.GetCost(1, vector), cost, 1e-3);
    EXPECT_NEAR(estimator.GetCost(2, vector), few.CostOf(vector, 1), 1e-3);
  }
  ModelSpec spec;
  estimator.FillIn(spec);
  EXPECT_EQ(Vector(spec.componentCounts.begin(), spec.componentCounts.end()), (Vector{1, 2, 1, 1}));
  // Weights are in quarter bits: 4 * log2(1 / 0.75) is 1.66, rounded to 2, and 4 * log2(1 / 0.25)
  // is 8.
  EXPECT_EQ(Vector(spec.weights.begin(), spec.weights.end()), (Vector{0, 2, 8, 0, 0}));
  EXPECT_EQ(spec.means.back(), 128);
  std::size_t at = 0;
  for (const Kind* const kind : {&some, &many, &some, &few}) {
    for (std::size_t i = 0; i < kDims; ++i, ++at) {
      // Rounding to a whole number moves a mean by up to 0.5. State 3 comes last and isn't reached
      // by `at`.
      EXPECT_NEAR(spec.means[at], kind->means[i], 0.51) << at;
      EXPECT_EQ(spec.varianceCodes[at], VarianceCode(kind->variances[i])) << at;
    }
  }
}

}  // namespace
}  // namespace tessal::authoring

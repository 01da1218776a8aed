/*
 * Checks the distance kernels of mixtures against a plain evaluation, ComputeDistance(), which is
 * itself first pinned to numbers worked out by hand. Tables makes up the tables that a model would
 * have, and NNMixtures is built from their header once for each set of SIMD flags. The larger
 * tests then compare its distances, state by state and row by row, with sums of ComputeDistance()
 * or NNSoftMinimum() over the same tables. Equality is exact, so a kernel may not round, saturate
 * or reorder in a way that shows.
 */
#include "tessal/distance/scoring/nn_kernel.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// A model's tables, without the model.
struct Tables {
  // Counts lie state by state and, within a state, set by set: the count of state j in set b is at
  // j * sets + b.
  std::vector<std::uint8_t> counts, setStarts, setWeights;
  // Where each state's means and constants begin. Precisions have no offsets of their own, since
  // they run parallel to the means.
  std::vector<std::uint32_t> meanOffsets, componentOffsets;
  std::vector<std::uint8_t> means;
  std::vector<std::uint16_t> precisions;
  std::vector<std::int16_t> constants;
  // Refers to the vectors above. Their elements may still be changed after construction, as the
  // test of soft minima does, but their sizes may not.
  AcModHeader header;

  // Each state has one count for each set.
  Tables(std::vector<std::uint8_t> countsOfStates, std::vector<std::uint8_t> starts,
         std::uint32_t featureDim, std::mt19937& random, std::uint32_t maxPrecision)
      : counts(std::move(countsOfStates)), setStarts(std::move(starts)) {
    // The loop below takes the number of states, the number of sets and the set sizes from the
    // header, so these fields are filled first.
    header.featureDim = featureDim;
    header.nbrParamSets = static_cast<std::uint8_t>(setStarts.size());
    header.nbrDirectStates = static_cast<std::uint32_t>(counts.size() / setStarts.size());
    header.hasParamSetData = setStarts.size() > 1;
    header.paramSetDimStart = setStarts;
    for (std::uint32_t j = 0; j < header.nbrDirectStates; j++) {
      // Offsets are taken before the state's own entries are added. With sets of 13 and 1
      // dimensions and counts of 2 and 1, a state takes 2 * 13 + 1 * 1 = 27 means and 3 constants,
      // and the next state's offsets are larger by just these numbers.
      meanOffsets.push_back(static_cast<std::uint32_t>(means.size()));
      componentOffsets.push_back(static_cast<std::uint32_t>(constants.size()));
      for (std::uint32_t b = 0; b < header.nbrParamSets; b++) {
        const std::uint32_t count = counts[j * setStarts.size() + b];
        constants.resize(constants.size() + count);
        means.resize(means.size() + count * header.SetSize(b));
      }
    }
    for (std::uint8_t& mean : means) mean = static_cast<std::uint8_t>(random());
    // From -100 to 299, so that negative constants occur too.
    for (std::int16_t& constant : constants) {
      constant = static_cast<std::int16_t>(random() % 400) - 100;
    }
    // The largest precision itself can be drawn, and a maximum of 0 makes all of them 0.
    for (std::size_t i = 0; i < means.size(); i++) {
      precisions.push_back(static_cast<std::uint16_t>(random() % (maxPrecision + 1)));
    }
    // Weights count in tenths, from 0 to 1.9, and a set of weight 0 adds nothing to its state.
    for (std::size_t b = 0; b < setStarts.size(); b++) {
      setWeights.push_back(static_cast<std::uint8_t>(random() % 20));
    }
    // The vectors have their final sizes from here on; growing one later would leave the header
    // with its old storage.
    header.paramSetWeight = setWeights;
    header.stateComponentCounts = counts;
    header.stateMeanOffsets = meanOffsets;
    header.stateComponentOffsets = componentOffsets;
    header.means = means;
    header.precisions = precisions;
    header.componentConstants = constants;
  }
  // A copy's header would still refer to the vectors of the object it was copied from.
  Tables(const Tables&) = delete;
  Tables& operator=(const Tables&) = delete;
};

// The features differ from each mean by 3 and -4, so each component is at (9 + 16) * 4096 / 4096 =
// 25 plus its constant.
TEST(NNKernelTest, NearComponentsMakeAStateMoreLikely) {
  const std::uint8_t means[6] = {10, 20, 10, 20, 10, 20};
  const std::uint16_t precisions[6] = {4096, 4096, 4096, 4096, 4096, 4096};
  const std::uint8_t features[2] = {13, 16};
  const auto distance = [&](std::vector<std::int16_t> constants) {
    const NNMixture mixture{2, static_cast<std::uint32_t>(constants.size()), means, precisions,
                            constants.data()};
    return ComputeDistance(mixture, features);
  };
  // No components give the far value. Two equal ones come 4 nearer than one alone, a gap of 16
  // still brings 1, in both orders, and a gap of 17 nothing. In the row of three, 142 and 125
  // leave 125, and then 128, at a gap of 3, takes off another 3.
  EXPECT_EQ(distance({}), 1000000);
  EXPECT_EQ(distance({100}), 125);
  EXPECT_EQ(distance({100, 100}), 121);
  EXPECT_EQ(distance({100, 116}), 124);
  EXPECT_EQ(distance({116, 100}), 124);
  EXPECT_EQ(distance({100, 117}), 125);
  EXPECT_EQ(distance({117, 100, 103}), 122);
  EXPECT_EQ(distance({-30000, 0}), -29975);
}

// The precisions add up to 2^18, so in 32 bits this sum would be 0, the best of all distances.
TEST(NNKernelTest, DistancesDoNotWrap) {
  const std::uint8_t means[5] = {0, 0, 0, 0, 0};
  const std::uint8_t features[5] = {128, 128, 128, 128, 128};
  const std::uint16_t precisions[5] = {65535, 65535, 65535, 65535, 4};
  const std::int16_t constant = 0;
  // Each squared difference is 2^14, so the true sum is 2^32, which comes to 1048576 after the
  // division by 4096. That is beyond kNNFarAway, where distances end.
  EXPECT_EQ(ComputeDistance({5, 1, means, precisions, &constant}, features), kNNFarAway);
  // Without the first dimension the sum is 786436, still below the limit, and has to come out
  // exactly.
  EXPECT_EQ(ComputeDistance({4, 1, means, precisions + 1, &constant}, features),
            (3 * 65535 + 4) * 4);
}

// Shapes the random tables of one run. Counts are drawn from 0 to maxComponents, so empty mixtures
// occur in each case.
struct Case {
  const char* name;
  // The first dimension of each set. Starts of 0, 13, 14 and 40 in 47 dimensions make sets of 13,
  // 1, 26 and 7.
  std::vector<std::uint8_t> setStarts;
  std::uint32_t featureDim;
  std::uint32_t maxComponents;
  std::uint32_t maxPrecision;
  std::uint32_t minWithBlocks;  // of 30 states
};

// Every kernel against the definition: mixtures of all sizes, rows of all numbers, features from
// the whole range, near the means, and where the sums of the kernels are largest.
TEST(NNKernelTest, KernelsEqualTheDefinition) {
  const Case cases[] = {
      {"usual", {0}, 39, 20, 400, 10},
      {"one dimension, the largest stored precisions", {0}, 1, 32, 32767, 1},
      {"long vectors", {0}, 300, 3, 50, 1},
      {"many components", {0}, 24, 80, 200, 15},
      {"sets", {0, 13, 14, 40}, 47, 18, 300, 15},
      {"sums that may exceed 32 bits", {0}, 39, 4, 2500, 1},
      {"sums that do exceed 32 bits", {0}, 39, 4, 8000, 0},
      {"two of the largest precisions may exceed 32 bits", {0}, 2, 16, 32767, 0},
      {"precisions with a top bit", {0}, 5, 2, 65535, 0},
  };
  // No SIMD at all, then AVX2 without and with VNNI.
  const std::uint32_t kernels[] = {0, kSimdSse | kSimdAvx2, kSimdSse | kSimdAvx2 | kSimdVnni};
  for (const Case& test : cases) {
    // Seeded anew for each case, so that its tables don't depend on how many kernels the machine
    // ran in the cases before.
    std::mt19937 random(testing::Seed(7));
    std::vector<std::uint8_t> counts(30 * test.setStarts.size());
    for (std::uint8_t& count : counts) {
      count = static_cast<std::uint8_t>(random() % (test.maxComponents + 1));
    }
    const Tables tables(counts, test.setStarts, test.featureDim, random, test.maxPrecision);
    // Rows are padded to a multiple of 16 bytes: 39 dimensions take 48 and 300 take 304. Another
    // 16 bytes stay readable behind the last row.
    const std::size_t stride = (test.featureDim + 15) / 16 * 16;
    std::vector<std::uint8_t> features(stride * 24 + 16);
    for (const std::uint32_t simd : kernels) {
      // Kernels with instructions that this machine lacks are passed over.
      if ((simd & ~SimdSupport()) != 0) continue;
      NNMixtures mixtures(tables.header, kMemory, simd);
      std::uint32_t withBlocks = 0;
      for (std::uint32_t j = 0; j < tables.header.nbrDirectStates; j++) {
        // States whose first set is empty don't count. Without the bound checked at the end, a
        // case would pass just as well if no state had blocks at all.
        withBlocks += mixtures.HasBlocks(j) && tables.header.ComponentCount(j, 0) != 0;
        const std::uint32_t n = 1 + random() % 24;
        for (std::size_t i = 0; i < features.size(); i++) {
          // Follows the means of the state's first component. The padding of a row may reach past
          // the last mean of all, hence the check of the size.
          const std::size_t at = tables.meanOffsets[j] + i % stride;
          const std::uint8_t near = at < tables.means.size() ? tables.means[at] : 0;
          // Goes away from the nearer end of the range, so that there is the most room for the
          // full difference: up from 100, down from 200.
          const int far = near < 128 ? std::min(near + kNNNearDifference, 255)
                                     : std::max(near - kNNNearDifference, 0);
          // States take turns by number. In the second kind the cast may wrap, as 250 + 8 becomes
          // 2, which is just one more feature value.
          features[i] = static_cast<std::uint8_t>(j % 3 == 0   ? random()
                                                  : j % 3 == 1 ? near + random() % 9
                                                               : far);
        }
        // The buffer has the same address for each state while its contents change, so the address
        // can't tell new rows from old ones.
        mixtures.ForgetFeatures();
        NNMixtures::Distances distances;
        mixtures.ComputeDistances(j, features.data(), stride, n, distances);
        for (std::uint32_t k = 0; k < n; k++) {
          // In 64 bits, so that the weighted sum can't overflow here, whatever the kernels do with
          // theirs.
          std::int64_t expected = 0;
          std::uint32_t mean = tables.meanOffsets[j];
          std::uint32_t component = tables.componentOffsets[j];
          for (std::uint32_t b = 0; b < test.setStarts.size(); b++) {
            const NNMixture mixture{tables.header.SetSize(b), tables.header.ComponentCount(j, b),
                                    tables.means.data() + mean, tables.precisions.data() + mean,
                                    tables.constants.data() + component};
            const int weight = tables.header.hasParamSetData ? tables.setWeights[b] : 1;
            // The weighted distances are summed first and divided by 10 once, after the last set.
            // Dividing each set's share would drop a fraction every time: 15 and 15 make 3
            // together, but 1 + 1 = 2 apart.
            expected += std::int64_t{weight} *
                        ComputeDistance(mixture, &features[k * stride + test.setStarts[b]]);
            // Sets of a state follow each other without gaps, so both places move on by what this
            // mixture used.
            mean += mixture.dims * mixture.components;
            component += mixture.components;
          }
          if (tables.header.hasParamSetData) expected /= 10;
          ASSERT_EQ(distances[k], expected)
              << test.name << ", simd " << simd << ", state " << j << ", row " << k << " of " << n;
        }
      }
      EXPECT_GE(withBlocks, test.minWithBlocks) << test.name;
    }
  }
}

// Components at all differences from each other, in all orders: where the soft minimum of some
// reaches the next one.
TEST(NNKernelTest, SoftMinimaFollowTheOrderOfComponents) {
  std::mt19937 random(testing::Seed(3));
  // All zeros, and read with a stride of 0 below, so that every row is the same vector.
  const std::uint8_t feature[32 + 16] = {};
  for (int round = 0; round < 3000; round++) {
    const std::uint32_t spread = 1 + random() % 150;
    const auto count = static_cast<std::uint8_t>(1 + random() % 35);
    // With precisions of 0 the features don't matter, and the distance of each component is its
    // constant alone.
    Tables tables({count}, {0}, 24, random, 0);
    for (std::int16_t& constant : tables.constants) {
      constant = static_cast<std::int16_t>(random() % spread);
    }
    // Many equal components come much nearer together than each of them, before one that is best.
    if (round % 2 != 0) {
      std::ranges::fill(tables.constants, static_cast<std::int16_t>(random() % 40));
      tables.constants.back() = 0;
    }
    // Folded in the order in which the components are stored. The soft minimum depends on that
    // order, so the kernels must keep to it or arrive at the same value.
    std::int32_t expected = kNNFarAway;
    for (const std::int16_t constant : tables.constants) {
      expected = NNSoftMinimum(expected, constant);
    }
    // Masked with what the machine supports, so there is nothing to skip; on a machine without
    // VNNI the last two are the same.
    for (const std::uint32_t simd : {0u, SimdSupport() & ~kSimdVnni, SimdSupport()}) {
      NNMixtures mixtures(tables.header, kMemory, simd);
      NNMixtures::Distances distances;
      // A single row and several may be computed in different ways. All rows are equal here, so
      // looking at the last one is enough.
      for (const std::uint32_t n : {1u, 3u}) {
        mixtures.ComputeDistances(0, feature, 0, n, distances);
        ASSERT_EQ(distances[n - 1], expected) << "round " << round << ", rows " << n;
      }
    }
  }
}

}  // namespace
}  // namespace tessal

#include "tessal/fxnet/modules/fx_linear_transform.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tessal/authoring/front_end_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/model_sections.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::uint32_t kFrame = 102, kBlock = 33;

Ref<const LdaMatrix> MakeMatrix(std::uint16_t nbrOutputs, std::size_t nbrInputs,
                                std::mt19937& random) {
  authoring::FrontEndSpec spec;
  spec.lda.emplace();
  spec.lda->nbrOutputs = nbrOutputs;
  spec.lda->firstShift = 7;
  spec.lda->secondShift = 2;
  for (std::size_t i = 0; i < nbrOutputs * (nbrInputs + 1); ++i) {
    spec.lda->weights.push_back(static_cast<std::int16_t>(random() % 400 - 180));
  }
  return testing::ReadModelSections(spec)->lda;
}

TEST(FxLinearTransformTest, MultipliesTheValuesThatAreUsed) {
  std::mt19937 random(testing::Seed(1));
  // All values, the begins of three blocks with the three values behind them, and none.
  std::vector<std::size_t> all(kFrame), some;
  for (std::size_t i = 0; i < kFrame; ++i) all[i] = i;
  for (std::size_t block = 0; block < 3; ++block) {
    for (std::size_t i = 0; i < 12; ++i) some.push_back(block * kBlock + i);
  }
  for (std::size_t i = 0; i < 3; ++i) some.push_back(3 * kBlock + i);
  for (const std::vector<std::size_t>& used : {all, some, {}}) {
    FxLinearTransform transform(33);
    testing::ModuleHarness harness(transform);
    harness.SetQueueSize(0, kFrame);
    const Ref<const LdaMatrix> matrix = MakeMatrix(20, used.size(), random);
    transform.SetMatrix(matrix);
    std::vector<std::uint8_t> frame(kFrame);  // the first one is all zeros
    for (int step = 0; step < 30; ++step) {
      harness.Push<std::uint8_t>(0, std::span<const std::uint8_t>(frame));
      harness.Run();
      const std::vector<std::uint8_t> output = harness.Read<std::uint8_t>(0);
      ASSERT_EQ(output.size(), 20u);
      for (std::size_t o = 0; o < output.size(); ++o) {
        const std::int16_t* const row = &matrix->values[o * (used.size() + 1)];
        std::int64_t sum = 0;
        for (std::size_t i = 0; i < used.size(); ++i) sum += row[i] * frame[used[i]];
        const std::int64_t expected = ((sum >> 7) + row[used.size()]) >> 2;
        ASSERT_EQ(output[o], std::clamp<std::int64_t>(expected, 0, 255)) << step << ' ' << o;
      }
      if (step % 3 != 0) continue;  // frames often repeat
      for (std::uint8_t& value : frame) value = static_cast<std::uint8_t>(random());
    }
  }
}

TEST(FxLinearTransformTest, RefusesMatricesForOtherFeatures) {
  std::mt19937 random(testing::Seed(2));
  FxLinearTransform transform(33);
  testing::ModuleHarness harness(transform);
  harness.SetQueueSize(0, kFrame);
  for (const std::size_t nbrInputs : {2u, 40u, 105u, 309u}) {
    EXPECT_THROW(transform.SetMatrix(MakeMatrix(3, nbrInputs, random)), DataError) << nbrInputs;
  }
}

}  // namespace
}  // namespace tessal

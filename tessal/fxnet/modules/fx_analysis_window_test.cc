/*
 * Compares the module's output with segments that are cut, multiplied and folded in the plainest
 * way, and checks which frame shifts are refused. A harness feeds frames and flags one at a time
 * and signals the end together with the last frame. The outputs are read after all frames have
 * gone in, one block and one flag byte per frame.
 */
#include "tessal/fxnet/modules/fx_analysis_window.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// `coefficients` must outlive what is returned.
Ref<const AnalysisWindowSection> MakeWindow(std::span<const std::int16_t> coefficients) {
  MemoryResource* const memory = std::pmr::get_default_resource();
  return MakeRef<AnalysisWindowSection>(
      memory, Section(std::as_bytes(coefficients), AnalysisWindowSection::kVersion), memory);
}

std::vector<std::int16_t> MakeRandom(std::size_t size, std::mt19937& random) {
  std::vector<std::int16_t> values(size);
  for (std::int16_t& value : values) value = static_cast<std::int16_t>(random());
  return values;
}

// The oracle cuts each segment out of the whole signal, with the beginning of the first frame
// before it and that of the last one after it.
TEST(FxAnalysisWindowTest, FoldsTheSegmentAroundEachFrame) {
  std::mt19937 random(testing::Seed(3));
  // The segments are shorter than the 256 output values (96 + 2 * 52 = 200), just as long (110 + 2
  // * 73 = 256), or longer and thus folded (400, 399 and 400).
  const struct {
    FxRate rate;
    std::uint32_t frameShift, context;
  } kCases[] = {{FxRate::Hz8000, 96, 52},
                {FxRate::Hz11000, 110, 73},
                {FxRate::Hz16000, 192, 104},
                {FxRate::Hz16000, 135, 132},
                {FxRate::Hz16000, 400, 0}};
  for (const auto& c : kCases) {
    std::vector<std::int16_t> coefficients = MakeRandom(400, random);
    // Coefficients stay within 8192, so a product is at most 1 << 28. No more than two of them
    // meet in one value, and the plain sums below can't overflow.
    for (std::int16_t& value : coefficients) value /= 4;
    FxAnalysisWindow module(c.rate, MakeWindow(coefficients));
    testing::ModuleHarness harness(module);
    module.SetFrameShift(c.frameShift);
    // The second round shows that Restart leaves nothing of the first signal in the output.
    for (int utterance = 0; utterance < 2; ++utterance) {
      module.Restart();
      harness.ResetQueues();
      constexpr std::size_t kNbrFrames = 12;
      std::vector<std::int16_t> signal = MakeRandom(kNbrFrames * c.frameShift, random);
      const std::vector<std::uint8_t> flags = {1, 0, 0, 2, 0, 0, 0, 4, 0, 0, 0, 8};
      // Each is the OR of a frame's flags and its neighbours': the 2 of frame 3 also shows in
      // frames 2 and 4.
      const std::vector<std::uint8_t> expectedFlags = {1, 1, 2, 2, 2, 0, 4, 4, 4, 0, 8, 8};
      for (std::size_t i = 0; i < kNbrFrames; ++i) {
        harness.Push<std::int16_t>(
            0, std::span<const std::int16_t>(signal).subspan(i * c.frameShift, c.frameShift));
        harness.Push<std::uint8_t>(1, {flags[i]});
        // The last pass thus has to put out two frames, the one before the last and the last.
        if (i + 1 == kNbrFrames) harness.End();
        harness.Run();
      }
      // Both ends are copied before the signal grows. With the context in front, the segment of
      // frame i begins at i * frameShift.
      const auto last = signal.end() - c.frameShift;
      const std::vector<std::int16_t> after(last, last + c.context);
      const std::vector<std::int16_t> before(signal.begin(), signal.begin() + c.context);
      signal.insert(signal.end(), after.begin(), after.end());
      signal.insert(signal.begin(), before.begin(), before.end());
      for (std::size_t i = 0; i < kNbrFrames; ++i) {
        std::vector<std::int32_t> expected(256);
        for (std::size_t j = 0; j < c.frameShift + 2 * c.context; ++j) {
          expected[j % 256] += coefficients[j] * signal[i * c.frameShift + j];
        }
        ASSERT_EQ(harness.Read<std::int32_t>(0), expected) << c.frameShift << ' ' << i;
        ASSERT_EQ(harness.Read<std::uint8_t>(1).at(0), expectedFlags[i]) << i;
      }
      EXPECT_TRUE(harness.HasEnded(0));
      EXPECT_TRUE(harness.HasEnded(1));
    }
  }
}

TEST(FxAnalysisWindowTest, RefusesFrameShiftsThatDoNotFit) {
  // Ten fewer than the segment has: a shift of 192 needs 192 + 2 * 104 = 400 of them.
  const std::vector<std::int16_t> coefficients(390);
  FxAnalysisWindow module(FxRate::Hz16000, MakeWindow(coefficients));
  // None at all, too short for the next frame, an even one that needs all 400, and too long.
  for (const std::uint32_t shift : {0u, 133u, 192u, 401u}) {
    EXPECT_THROW(module.SetFrameShift(shift), ArgError) << shift;
  }
}

}  // namespace
}  // namespace tessal

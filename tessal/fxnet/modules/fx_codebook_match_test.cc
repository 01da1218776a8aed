/*
 * Cuts the outer bands off spectra whose steps stand in a small codebook and expects them back
 * exactly, with the search through clusters as well as the one through all rows. MakeCodebook
 * builds shapes that both searches can find; a second test covers codebooks of the wrong width.
 */
#include "tessal/fxnet/modules/fx_codebook_match.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// The steps between 34 bands, which is what the module has at 16 kHz; other widths are refused.
constexpr std::uint16_t kRow = 33;
constexpr std::uint16_t kShift = 4;

// A codebook of spectra that stand in it as often as are averaged, so that the best ones agree.
authoring::CodebookSpec MakeCodebook(std::size_t nbrShapes, std::uint8_t threshold) {
  std::mt19937 random(testing::Seed(1));
  authoring::CodebookSpec spec;
  spec.rowSize = kRow;
  // One shift for all three tables, as they hold the same steps.
  spec.clusteredShift = spec.centreShift = spec.fullShift = kShift;
  spec.selectorThreshold = threshold;
  for (std::size_t shape = 0; shape < nbrShapes; ++shape) {
    std::vector<std::int8_t> row(kRow);
    for (std::int8_t& value : row) value = static_cast<std::int8_t>(random() % 200 - 100);
    spec.centreRows.insert(spec.centreRows.end(), row.begin(), row.end());
    spec.members.emplace_back();
    for (int i = 0; i < 5; ++i) {
      // The number of the row that is appended next, so it must be taken before the insertion:
      // shape 2 gets 10 to 14.
      spec.members.back().push_back(static_cast<std::uint16_t>(spec.fullRows.size() / kRow));
      spec.fullRows.insert(spec.fullRows.end(), row.begin(), row.end());
    }
  }
  spec.clusteredRows = spec.fullRows;
  return spec;
}

TEST(FxCodebookMatchTest, RestoresTheBandsThatTelephonesLack) {
  constexpr std::size_t kShapes = 6;
  for (const std::uint8_t threshold : {0, 255}) {  // the clustered codebook, and the full one
    const authoring::CodebookSpec spec = MakeCodebook(kShapes, threshold);
    FxCodebookMatch match(FxRate::Hz16000,
                          authoring::MakeFxConfigData({.codebook = spec}).codebook);
    testing::ModuleHarness harness(match);
    match.Enable(nullptr);
    for (const bool isNarrow : {false, true}) {
      match.SetRange(isNarrow ? 600 : 0, isNarrow ? 3400 : 8000);
      for (std::size_t shape = 0; shape < kShapes; ++shape) {
        std::vector<std::int16_t> bands(kRow + 1, 5000);
        for (std::size_t i = 0; i < kRow; ++i) {
          const std::int8_t step = spec.centreRows[shape * kRow + i];
          bands[i + 1] = static_cast<std::int16_t>(bands[i] + step * (1 << kShift));
        }
        std::vector<std::int16_t> heard = bands;
        if (isNarrow) {
          // The repair has to start from bands that are still there: 2 to 26 keep their values.
          heard[0] = heard[1] = 0;
          for (std::size_t i = 27; i < heard.size(); ++i) heard[i] = 0;
        }
        // 200 is above the threshold 0 but not above 255, which leads to the clustered rows and to
        // the full ones.
        harness.Push<std::uint8_t>(0, {200});
        harness.Push<std::int16_t>(1, std::span<const std::int16_t>(heard));
        harness.Push<std::uint8_t>(2, {0});
        harness.Run();
        EXPECT_EQ(harness.Read<std::int16_t>(0), bands) << isNarrow << ' ' << shape;
      }
    }
    EXPECT_THROW(match.SetRange(5000, 300), ArgError);
  }
}

TEST(FxCodebookMatchTest, RefusesCodebooksOfOtherBands) {
  FxCodebookMatch match(FxRate::Hz8000, nullptr);
  const FxConfigData data = authoring::MakeFxConfigData({.codebook = MakeCodebook(1, 0)});
  EXPECT_THROW(match.Enable(data.codebook), DataError);
  // With no codebook at all there is no width to compare, so this must not throw.
  match.Enable(nullptr);
}

}  // namespace
}  // namespace tessal

/*
 * Turns the bands and the level of a frame into features: each band less the level, then the level
 * of the frame before less this one. At 16000 Hz a scale and an offset for each feature make them
 * bytes, at other rates they stay i16 in Q9. Process keeps lastLevel_ between frames, and after
 * Restart the next frame counts as the first, with a change of 0.
 */
#include "tessal/fxnet/modules/fx_feature_quantiser.h"

#include <algorithm>
#include <iterator>

#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

// For 34 bands and the change of the level: value * scale + offset, then shifted.
constexpr std::int32_t kFeatureScales[] = {
    594, 629, 654, 677, 698, 715, 732, 730, 737, 742, 746, 748, 749, 738, 741, 739, 731, 728,
    731, 736, 739, 737, 734, 727, 716, 696, 671, 647, 625, 611, 600, 589, 580, 572, 906};
constexpr std::int32_t kOffsets[] = {2231156, 2276871, 2256727, 2236453, 2224486, 2241597, 2300490,
                                     2270559, 2296109, 2311511, 2326135, 2338668, 2358603, 2293934,
                                     2340169, 2376332, 2390872, 2407605, 2433230, 2448179, 2453178,
                                     2453190, 2466027, 2448112, 2426489, 2415028, 2408216, 2398847,
                                     2394351, 2385569, 2366757, 2346022, 2310482, 2339398, 418871};
constexpr int kFeatureShift = 14;
static_assert(std::size(kFeatureScales) == DetectorFeaturesOf(FxRate::Hz16000));

}  // namespace

FxFeatureQuantiser::FxFeatureQuantiser(FxRate rate)
    : FxModule(2, 1), nbrBands_(FactsOf(rate).nbrBands), isQuantised_(rate == FxRate::Hz16000) {
  SetInputSize(0, static_cast<std::uint32_t>(2 * nbrBands_));
  SetInputSize(1, 4);
  SetOutputSize(0, DetectorFrameBytes(rate));
}

void FxFeatureQuantiser::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0) && inputs.Has(1)) {
    const auto* const bands = inputs.As<std::int16_t>(0);
    // Q25 becomes Q9, the format of the bands, so that the two can be subtracted.
    const auto level = static_cast<std::int16_t>(*inputs.As<std::int32_t>(1) >> 16);
    const std::int32_t change = isFirst_ ? 0 : lastLevel_ - level;
    if (isQuantised_) {
      if (auto* const out = Append<std::int8_t>(0)) {
        const auto cut = [](std::int32_t value) {
          return static_cast<std::int8_t>(std::clamp(value, -127, 127));
        };
        const std::int32_t half = 1 << (kFeatureShift - 1);
        for (std::size_t i = 0; i < nbrBands_; ++i) {
          // In band 0, 4 below the level is -2048 in Q9: -2048 * 594 + 2231156 = 1014644, which
          // gives 62.
          const std::int32_t value =
              WrapAdd(WrapMul(bands[i] - level, kFeatureScales[i]), kOffsets[i]);
          // Below 0 this comes out lower than a rounded value. Networks were trained with it.
          out[i] = cut((value < 0 ? value - half : value + half) >> kFeatureShift);
        }
        const std::int32_t value =
            WrapAdd(WrapMul(change, kFeatureScales[nbrBands_]), kOffsets[nbrBands_]);
        // The change is cut without rounding. An unchanged level gives 418871 >> 14 = 25, which
        // the 0 of a first frame differs from.
        out[nbrBands_] = isFirst_ ? std::int8_t{0} : cut(value >> kFeatureShift);
      }
    } else if (auto* const out = Append<std::int16_t>(0)) {
      for (std::size_t i = 0; i < nbrBands_; ++i)
        out[i] = static_cast<std::int16_t>(bands[i] - level);
      out[nbrBands_] = static_cast<std::int16_t>(change);
    }
    // Also when no output was appended, so the next change is measured from this frame.
    isFirst_ = false;
    lastLevel_ = level;
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

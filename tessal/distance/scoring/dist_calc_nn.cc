/*
 * Scores one state over a whole window of frames at a time. The constructor checks the model's
 * tables and picks the lowest score allowed. For each new frame SetFrameFeatures makes the
 * mixtures forget the last features before the base class takes the new ones, and
 * ComputeStateScore turns distances into scaled, clamped scores.
 */
#include "tessal/distance/scoring/dist_calc_nn.h"

#include <algorithm>
#include <utility>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint32_t kDefaultWindow = 10;
constexpr std::int32_t kBestScoreOfNetworkFeatures = 300;

// Runs while the base class is being constructed, so an unsuitable model throws before mixtures_
// is built from it.
Ref<AcMod> Checked(Ref<AcMod> model) {
  const AcModHeader& header = model->GetHeader();
  if (header.precisions.empty() || header.componentConstants.empty() ||
      header.stateMeanOffsets.size() < header.nbrDirectStates ||
      header.stateComponentOffsets.size() < header.nbrDirectStates) {
    throw NotSupportedError("Acoustic model not supported");
  }
  return model;
}

}  // namespace

DistCalcNN::DistCalcNN(Ref<AcMod> acMod, MemoryResource* memory, std::uint32_t simd)
    : DistCalc(Checked(std::move(acMod)), ModelFamily::PrecisionMixtures, memory),
      mixtures_(header(), memory, simd, &model()),
      lowerClamp_(model().BorrowFxNNSections().BorrowDescriptor().network
                      ? kBestScoreOfNetworkFeatures
                      : 0) {
  defaultBatchSize_ = kDefaultWindow;
  SetBatchSize(kDefaultWindow);
}

bool DistCalcNN::SetFrameFeatures(const FrameFeatures& frame) {
  mixtures_.ForgetFeatures();
  return DistCalc::SetFrameFeatures(frame);
}

void DistCalcNN::ComputeStateScore(std::uint32_t stateId) noexcept {
  const std::uint32_t j = DirectState(stateId);
  if (j >= header().nbrDirectStates) return;
  NNMixtures::Distances distances;
  mixtures_.ComputeDistances(j, BorrowStateFeatures(j), featureStride(), windowSize(), distances);
  const std::int64_t offset = header().scoreOffset;
  // The mask keeps the shift between 0 and 31: a scoreShift of 3 gives 17.
  const std::uint32_t shift = (header().scoreShift + 14u) & 31u;
  const std::int64_t lowest = lowerClamp_;
  for (std::uint32_t k = 0, n = windowSize(); k < n; k++) {
    // The product is formed in 64 bits before the shift. With offset 0, distance 116 and shift 14
    // it is 2128600, and the score is 129.
    const std::int64_t score = (offset + distances[k]) * 18350 >> shift;
    StoreScore(stateId, k,
               static_cast<std::int32_t>(std::clamp<std::int64_t>(score, lowest, kWorstScore)));
  }
}

}  // namespace tessal

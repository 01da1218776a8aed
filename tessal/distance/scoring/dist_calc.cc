#include "tessal/distance/scoring/dist_calc.h"

#include <bit>
#include <utility>

#include "tessal/distance/model/speaker_profile.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// The scoring mode of models whose parameter sets have modes of their own.
constexpr std::uint16_t kModeOfEachSet = 16;

constexpr std::size_t RoundUp4(std::size_t size) { return (size + 3) / 4 * 4; }

// What every calculator reads at its construction. The loader has checked the tables that are
// there; which ones are there depends on the model.
const AcModHeader& CheckedHeader(const AcMod& model, ModelFamily family) {
  const AcModHeader& header = model.GetHeader();
  const bool hasGroups =
      header.nbrGroupStates > 0 && !header.groupTable.empty() && !header.groupStateTable.empty();
  const bool hasCounts = family == ModelFamily::Network ||
                         header.stateComponentCounts.size() >=
                             std::size_t{header.nbrDirectStates} * header.nbrParamSets;
  if (!hasGroups || !hasCounts) throw NotSupportedError("Acoustic model without score tables");
  return header;
}

std::uint32_t FillerGroup(const AcModHeader& header) {
  return header.GroupsOf(header.silenceState).front();
}

// The more components a state has, the nearer it comes to the features, and the more the filler
// must be held back to compete with it.
std::uint32_t FillerPenalty(const AcModHeader& header, ModelFamily family) {
  if (family != ModelFamily::Mixtures) return 0;
  const std::uint32_t state =
      header.GroupMembers(FillerGroup(header)).front() - header.nbrGroupStates;
  const std::uint32_t count = header.ComponentCount(state, 0);
  const std::uint32_t level = header.modeWord == 2 ? (count + 1) >> 1 : (count + 3) >> 2;
  static constexpr std::uint8_t kPenalties[] = {0, 0, 4, 7, 9, 10, 11, 12, 13};
  return kPenalties[std::min<std::size_t>(level, std::size(kPenalties) - 1)];
}

// For each direct state the transform set whose features it is scored with, plus 1, or 0.
std::pmr::vector<std::uint8_t> TransformSetsOfStates(const AcMod& model, MemoryResource* resource) {
  const AcModSpaClasses& spa = model.BorrowSpaClasses();
  std::pmr::vector<std::uint8_t> sets(model.GetHeader().nbrDirectStates, resource);
  for (std::size_t j = 1; j < spa.endAdapted; j++) {
    sets[j] = static_cast<std::uint8_t>(spa.classes[j] + 1);
  }
  return sets;
}

}  // namespace

DistCalc::DistCalc(Ref<AcMod> model, ModelFamily family, MemoryResource* resource)
    : selections_(resource),
      model_(std::move(model)),
      header_(CheckedHeader(*model_, family)),
      resource_(resource),
      family_(family),
      features_(header_.featureDim, model_->BorrowSpaClasses().NbrSets(), 0, resource),
      transformSets_(TransformSetsOfStates(*model_, resource)),
      profileTransform_(std::size_t{model_->BorrowSpaClasses().NbrSets()} * header_.featureDim,
                        resource),
      featureMatrix_(resource),
      ring_(resource),
      builtOffsets_(header_.groupStateTable[header_.nbrGroupStates] - header_.groupStateTable[0],
                    resource),
      groupBests_(resource),
      history_(family == ModelFamily::Network ? 0 : header_.nbrGroups, resource),
      mean_(header_, FillerPenalty(header_, family), resource) {
  BuildGroupStateOffsets();
  SetScoringMode();
}

void DistCalc::SetScoringMode() {
  scoringMode_ = header_.hasParamSetData ? kModeOfEachSet : header_.modeWord & 15;
  for (std::uint32_t set = 0; set < header_.nbrParamSets; set++) {
    const std::uint32_t mode =
        scoringMode_ == kModeOfEachSet ? header_.paramSetMode[set] : scoringMode_;
    std::uint32_t most = 1;
    for (std::uint32_t j = 0; family_ != ModelFamily::Network && j < header_.nbrDirectStates; j++) {
      most = std::max<std::uint32_t>(most, header_.ComponentCount(j, set));
    }
    selections_.AddSet(header_.NbrStates(), mode >= 4 ? 4 : 2,
                       static_cast<std::uint32_t>(std::bit_width(most - 1)));
  }
}

// --- parameters ---

void DistCalc::SetParam(ParamId id, ParamValue value) {
  switch (id) {
    case DISTCALC_PARAM_UNITOFFSET_A:
      unitOffsetA_ = static_cast<std::int16_t>(value);
      return BuildGroupStateOffsets();
    case DISTCALC_PARAM_UNITOFFSET_B:
      unitOffsetB_ = static_cast<std::int16_t>(value);
      return BuildGroupStateOffsets();
    case DISTCALC_PARAM_LIMIT:
      return changes_.SetLimit(static_cast<std::int16_t>(value));
    case DISTCALC_PARAM_FORCELIMIT:
      return changes_.ForceLimit(value != 0);
    case DISTCALC_PARAM_SCOREREPLAY:
      replayOn_ = value != 0;
      return;
    case DISTCALC_PARAM_MEANADAPTATION:
      adaptationOn_ = value != 0;
      return;
    case DISTCALC_PARAM_SPEAKERTRANSFORM:
      // The rows of the window were transformed, or not, when they were loaded.
      if ((value != 0) != (transformOn_ != 0)) windowLoaded_ = false;
      transformOn_ = value;
      return;
    case DISTCALC_PARAM_BATCHSIZE:
      if (value > kMaxBatchSize) throw LimitError("Distance calculation batch size too large.");
      SetBatchSize(value);
      paramBatchSize_ = value;
      return;
    case DISTCALC_PARAM_FRAMESTEP:
    case DISTCALC_PARAM_REPEATFACTOR:
    case DISTCALC_PARAM_NETWORKBATCHING:
      return;
    default:
      throw NotSupportedError("Invalid parameter.");
  }
}

ParamValue DistCalc::GetParam(ParamId id) const {
  switch (id) {
    case DISTCALC_PARAM_UNITOFFSET_A:
      return static_cast<ParamValue>(std::int32_t{unitOffsetA_});
    case DISTCALC_PARAM_LIMIT:
      return static_cast<ParamValue>(changes_.limit());
    case DISTCALC_PARAM_SPEAKERTRANSFORM:
      return transformOn_;
    default:
      throw NotSupportedError("Invalid parameter.");
  }
}

// --- use ---

void DistCalc::BeginUse() {
  SetBatchSize(GetBatchSize());
  if (model_->AddUser()) handBackMean_ = true;
  if (family_ == ModelFamily::Mixtures) model_->CopyAdaptationVector(mean_.values());
  lastFrameIndex_ = kNoFrame;
  history_.Forget();
}

void DistCalc::EndUse() {
  // The others have no mean of their own: what they would hand back is nothing but zeros.
  if (std::exchange(handBackMean_, false) && family_ == ModelFamily::Mixtures) {
    try {
      model_->SetAdaptationVector(mean_.values());
    } catch (...) {
      model_->RemoveUser();
      throw;
    }
  }
  model_->RemoveUser();
}

// The saved state: the detector's reference, the feature mean filled up to a multiple of 4, the
// selections.
std::size_t DistCalc::GetStateSize() const noexcept {
  return ChangeDetector::kFeatures + RoundUp4(mean_.values().size()) + selections_.bytes().size();
}

void DistCalc::SaveState(std::span<std::byte> state) const noexcept {
  std::ranges::fill(state, std::byte{0});
  std::ranges::copy(std::as_bytes(std::span(changes_.reference())), state.begin());
  state = state.subspan(ChangeDetector::kFeatures);
  std::ranges::copy(std::as_bytes(mean_.values()), state.begin());
  state = state.subspan(RoundUp4(mean_.values().size()));
  std::ranges::copy(std::as_bytes(selections_.bytes()), state.begin());
}

void DistCalc::RestoreState(std::span<const std::byte> state) noexcept {
  const auto take = [&state](std::span<std::uint8_t> to) {
    std::ranges::copy(state.first(to.size()), std::as_writable_bytes(to).begin());
    state = state.subspan(RoundUp4(to.size()));
  };
  take(changes_.reference());
  take(mean_.values());
  std::ranges::copy(state.first(selections_.bytes().size()),
                    std::as_writable_bytes(selections_.bytes()).begin());
}

// --- speaker profile ---

std::span<const std::uint32_t> DistCalc::FetchProfileTransform() noexcept {
  const SpeakerProfile* const profile = model_->BorrowSpeakerProfile();
  if (!transformOn_ || profile == nullptr) return {};
  profile->CopyTransform(profileTransform_);
  return profileTransform_;
}

void DistCalc::SetFeatureMatrix(std::span<const std::uint16_t> factors) {
  if (factors.data() == nullptr) {
    featureMatrix_ = std::pmr::vector<std::uint32_t>(resource_);
  } else if (featureMatrix_.empty() && factors.size() < profileTransform_.size()) {
    throw ArgError("Too few factors for the feature transform");
  } else {
    if (factors.size() > featureMatrix_.size()) featureMatrix_.resize(factors.size());
    std::ranges::copy(factors, featureMatrix_.begin());
  }
  windowLoaded_ = false;
}

// --- window size ---

void DistCalc::RegisterFixedBatchSize(std::uint32_t size) {
  if (size != 0) {
    if (fixedBatchSize_ != 0 && fixedBatchSize_ != size) {
      throw NotSupportedError(
          "Cannot use two DPs with different fixed batch sizes in distance calculation");
    }
    if (size > kMaxBatchSize) throw LimitError("Distance calculation batch size too large.");
    SetBatchSize(size);
  }
  fixedBatchSize_ = size;
}

std::uint32_t DistCalc::GetBatchSize() const noexcept {
  if (paramBatchSize_ != 0 && fixedBatchSize_ != 0) {
    return std::min(paramBatchSize_, fixedBatchSize_);
  }
  const std::uint32_t chosen = paramBatchSize_ + fixedBatchSize_;
  return chosen != 0 ? chosen : defaultBatchSize_;
}

void DistCalc::SetBatchSize(std::uint32_t size) {
  if (size <= allocatedWindow_) return;
  FeatureRows features(header_.featureDim, model_->BorrowSpaClasses().NbrSets(), size, resource_);
  std::pmr::vector<Score> bests(std::size_t{size} * header_.nbrGroups, resource_);
  AllocateRing(size);
  features_ = std::move(features);
  groupBests_ = std::move(bests);
  allocatedWindow_ = size;
}

void DistCalc::AllocateRing(std::uint32_t rows) {
  const std::uint32_t stride = (GetStateCount() + 1) / 2 * 2;
  ring_ = std::pmr::vector<Score>(std::size_t{rows} * stride, SCORE_NOT_COMPUTED, resource_);
  block_.rows = rows;
  block_.stride = stride;
  block_.ring = ring_.data();
  block_.currentRow = ring_.data();
  block_.currentRowIndex = 0;
  windowLoaded_ = false;
  frameSet_ = false;
}

void DistCalc::ClearRing() noexcept {
  std::fill_n(block_.ring, std::size_t{block_.rows} * block_.stride, SCORE_NOT_COMPUTED);
}

}  // namespace tessal

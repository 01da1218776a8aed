/*
 * Turns feature vectors into scores for the states of mixture models, a whole window of frames per
 * call. The constructor has Checked refuse an unfit model before the base class receives it, then
 * marks the neutral states if mode 6 occurs. ComputeStateScore describes the state's components as
 * a Mixture, ComputeDistances settles the mode and runs the loop for it, and the distances pass
 * through scale_ to StoreScore. Selected components stay in selections_ from one call to the next,
 * so the result of a selecting mode depends on earlier calls.
 */
#include "tessal/distance/scoring/dist_calc_mixtures.h"

#include <array>
#include <type_traits>
#include <utility>

#include "tessal/distance/scoring/squared_distance.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// What a single-set model is scored on.
using SingleSetDims = std::integral_constant<std::uint32_t, 24>;

// What the selection of components looks at.
using PartialDims = std::integral_constant<std::uint32_t, 16>;

bool SelectsComponents(std::uint32_t mode) { return mode == 2 || mode == 4 || mode == 6; }

Ref<AcMod> Checked(Ref<AcMod> model, bool multiSet) {
  const AcModHeader& header = model->GetHeader();
  const auto require = [](bool holds) {
    if (!holds) throw NotSupportedError("Acoustic model not supported");
  };
  require(header.modeWord <= 255);
  require(header.stateMeanOffsets.size() >= header.nbrDirectStates);
  require(header.stateComponentOffsets.size() >= header.nbrDirectStates);
  require(!header.means.empty() && !header.componentWeights.empty());
  if (multiSet) {
    require(header.featureDim >= ChangeDetector::kFeatures);
    for (std::uint32_t set = 0; set < header.nbrParamSets; set++) {
      // ComputeSelected subtracts 16 from the number of dimensions, which is unsigned, so a
      // selecting set of 15 would wrap around to a huge count. Sets of other modes may be shorter.
      require(!SelectsComponents(header.paramSetMode[set]) || header.SetSize(set) >= PartialDims());
    }
  } else {
    // The low four bits hold the mode: a word of 22 is 16 + 6 and counts as mode 6.
    const std::uint32_t mode = header.modeWord & 15;
    require(header.featureDim >= SingleSetDims());
    require(mode == 0 || SelectsComponents(mode));
  }
  return model;
}

// The states of phones between unknown neighbours.
std::pmr::vector<bool> NeutralStates(const AcMod& model, MemoryResource* resource) {
  std::pmr::vector<bool> states(model.GetHeader().NbrStates(), false, resource);
  const PhoneticTree& tree = model.BorrowPhoneticTree();
  std::pmr::vector<UnitId> units(resource);
  // A phone has a few units. The table may name one again, which changes nothing.
  std::size_t unitsLeft = std::size_t{1} << 20;
  std::pmr::vector<bool> seen(std::size_t{1} << 16, false, resource);
  for (const std::uint16_t phone : model.BorrowWordPhones()) {
    if (seen[phone]) continue;
    seen[phone] = true;
    const PhoneId phones[] = {tree.anyPhone, phone, tree.anyPhone};
    units.clear();
    tree.MapPhonesToUnits(phones, 1, 1, 0, units);
    // The budget is shared by all phones and checked before the subtraction, because unitsLeft is
    // unsigned and would wrap around below zero.
    if (units.size() > unitsLeft) throw DataError("Invalid language file");
    unitsLeft -= units.size();
    for (const UnitId unit : units) states[unit] = true;
  }
  return states;
}

// Of equal slots the one at `start`, else the first.
template <std::size_t Slots>
std::size_t WorstSlot(const std::array<std::uint32_t, Slots>& distances, std::size_t start) {
  std::size_t worst = start;
  for (std::size_t i = 0; i < Slots; i++) {
    // Strictly greater, so an equal slot doesn't displace the one found before. For {7, 9, 9, 3} a
    // start of 2 gives 2, while a start of 0 gives 1.
    if (distances[i] > distances[worst]) worst = i;
  }
  return worst;
}

}  // namespace

DistCalcMixtures::DistCalcMixtures(Ref<AcMod> acMod, bool multiSet, MemoryResource* memory)
    : DistCalc(Checked(std::move(acMod), multiSet), ModelFamily::Mixtures, memory),
      scale_(header()),
      neutralStates_(memory) {
  const bool hasMode6 =
      multiSet ? std::ranges::count(header().paramSetMode, 6) > 0 : (header().modeWord & 15) == 6;
  if (hasMode6) neutralStates_ = NeutralStates(model(), memory);
}

// Scores the window with the components that are best in the first 16 dimensions. Without a stored
// selection the first frame of the window makes one, and the later frames use it as it is, even
// where another component is nearer to them. Needs at least Slots components, which fill the slots
// before any comparison.
template <std::size_t Slots, class Dims>
void DistCalcMixtures::ComputeSelected(const Mixture& mixture, std::uint32_t set,
                                       std::uint32_t stateId, const std::uint8_t* features,
                                       Dims dims, std::int32_t* distances) noexcept {
  const auto partial = [&mixture](const std::uint8_t* x, std::uint32_t c) {
    return kWeightFactor * mixture.weights[c] +
           SquaredDistance(x, mixture.means + c * mixture.meanStride, PartialDims());
  };
  std::array<std::uint32_t, Slots> chosen;
  bool known = selections_.Load(set, StateIndex(stateId), chosen);

  for (std::uint32_t k = 0; k < windowSize(); k++) {
    const std::uint8_t* const x = features + k * featureStride();
    std::array<std::uint32_t, Slots> slots;
    if (known) {
      for (std::size_t i = 0; i < Slots; i++) slots[i] = partial(x, chosen[i]);
    } else {
      for (std::uint32_t c = 0; c < Slots; c++) {
        chosen[c] = c;
        slots[c] = partial(x, c);
      }
      std::size_t worst = WorstSlot(slots, 0);
      for (std::uint32_t c = Slots; c < mixture.count; c++) {
        const std::uint32_t distance = partial(x, c);
        if (distance >= slots[worst]) continue;
        chosen[worst] = c;
        slots[worst] = distance;
        // The two starts differ only on ties. When {5, 9} becomes {5, 5}, a search from 0 makes
        // slot 0 the next to go; with four slots, the slot just filled goes first.
        worst = WorstSlot(slots, Slots == 2 ? 0 : worst);
      }
      selections_.Store(set, StateIndex(stateId), chosen);
      known = true;
    }
    std::int32_t value = kFarAway;
    for (std::size_t i = 0; i < Slots; i++) {
      const std::uint8_t* const mean = mixture.means + chosen[i] * mixture.meanStride;
      const std::uint32_t rest =
          SquaredDistance(x + PartialDims(), mean + PartialDims(), dims - PartialDims());
      // The partial distance is still unshifted, so the fraction is cut off once for the whole
      // sum: 1007 + 10 gives 63, where shifting each part would give 62 + 0.
      value = SoftMinimum(value, static_cast<std::int32_t>((slots[i] + rest) >> kDistanceShift));
    }
    distances[k] = value;
  }
}

// Only the nearest component counts; where there are enough dimensions, the first ones tell which.
void DistCalcMixtures::ComputeNearest(const Mixture& mixture, const std::uint8_t* features,
                                      std::uint32_t dims, std::int32_t* distances) const noexcept {
  const std::uint32_t compared = dims >= PartialDims() ? PartialDims() : dims;
  for (std::uint32_t k = 0; k < windowSize(); k++) {
    const std::uint8_t* const x = features + k * featureStride();
    // More than a component can reach in 16 dimensions, 80 * 255 + 16 * 255 * 255 = 1060800. So
    // nearest stays null only for an empty mixture, and the shift at the end then gives kFarAway
    // back.
    std::uint32_t smallest = kFarAway << kDistanceShift;
    const std::uint8_t* nearest = nullptr;
    for (std::uint32_t c = 0; c < mixture.count; c++) {
      const std::uint8_t* const mean = mixture.means + c * mixture.meanStride;
      const std::uint32_t distance =
          kWeightFactor * mixture.weights[c] + SquaredDistance(x, mean, compared);
      if (distance >= smallest) continue;
      smallest = distance;
      nearest = mean;
    }
    if (nearest != nullptr) {
      smallest += SquaredDistance(x + compared, nearest + compared, dims - compared);
    }
    distances[k] = static_cast<std::int32_t>(smallest >> kDistanceShift);
  }
}

template <class Dims>
bool DistCalcMixtures::ComputeDistances(const Mixture& mixture, std::uint32_t set,
                                        std::uint32_t stateId, std::uint32_t mode,
                                        const std::uint8_t* features, Dims dims,
                                        std::int32_t* distances) noexcept {
  const std::uint32_t n = windowSize();
  // Mode 6 has to be resolved first, so that the check of the count sees the number that would be
  // chosen. A neutral state with 3 components goes from 6 to 4 to 0, while any other state with 3
  // goes to 2 and selects.
  if (mode == 6) mode = neutralStates_[StateIndex(stateId)] ? 4 : 2;
  // A mixture with fewer components than would be chosen is scored in full.
  if ((mode == 2 || mode == 4) && mixture.count < mode) mode = 0;
  if (mode == 2) {
    ComputeSelected<2>(mixture, set, stateId, features, dims, distances);
    return true;
  }
  if (mode == 4) {
    ComputeSelected<4>(mixture, set, stateId, features, dims, distances);
    return true;
  }
  if (mode == 1) {
    ComputeNearest(mixture, features, dims, distances);
    return true;
  }
  // Nothing has been written to distances here, so a caller must not read them after false.
  if (mode != 0) return false;

  std::fill_n(distances, n, kFarAway);
  for (std::uint32_t c = 0; c < mixture.count; c++) {
    const std::uint8_t* const mean = mixture.means + c * mixture.meanStride;
    const std::uint32_t weight = kWeightFactor * mixture.weights[c];
    for (std::uint32_t k = 0; k < n; k++) {
      const std::uint32_t distance =
          weight + SquaredDistance(features + k * featureStride(), mean, dims);
      distances[k] =
          SoftMinimum(distances[k], static_cast<std::int32_t>(distance >> kDistanceShift));
    }
  }
  return true;
}

void DistCalcSingleSet::ComputeStateScore(std::uint32_t stateId) noexcept {
  const std::uint32_t j = DirectState(stateId);
  if (j >= header().nbrDirectStates) return;
  // Rows of means are featureDim bytes apart although 24 are scored: with 26 dimensions, component
  // 1 begins at byte 26.
  const Mixture mixture{header().means.data() + header().stateMeanOffsets[j],
                        header().componentWeights.data() + header().stateComponentOffsets[j],
                        header().ComponentCount(j, 0), header().featureDim};
  // The flag asks for all components. Mode 0 neither loads nor stores a selection, so such a call
  // leaves the remembered one as it was.
  const std::uint32_t mode = (stateId & kStateFullKernel) != 0 ? 0 : GetScoringMode();
  std::int32_t distances[kMaxBatchSize];
  ComputeDistances(mixture, 0, stateId, mode, BorrowStateFeatures(j), SingleSetDims(), distances);
  for (std::uint32_t k = 0; k < windowSize(); k++) {
    StoreScore(stateId, k, scale_.Score(distances[k]));
  }
}

void DistCalcMultiSet::ComputeStateScore(std::uint32_t stateId) noexcept {
  const std::uint32_t j = DirectState(stateId);
  if (j >= header().nbrDirectStates) return;
  Mixture mixture{header().means.data() + header().stateMeanOffsets[j],
                  header().componentWeights.data() + header().stateComponentOffsets[j], 0, 0};
  // 64 bits, since the distance of an empty mixture times a weight of 255 is 0x1000000 * 255 =
  // 4278190080, more than a signed 32-bit sum holds.
  std::int64_t sums[kMaxBatchSize] = {};
  for (std::uint32_t set = 0; set < header().nbrParamSets; set++) {
    mixture.count = header().ComponentCount(j, set);
    mixture.meanStride = header().SetSize(set);
    const std::uint32_t mode = (stateId & kStateFullKernel) != 0 ? 0 : header().paramSetMode[set];
    std::int32_t distances[kMaxBatchSize];
    if (ComputeDistances(mixture, set, stateId, mode,
                         BorrowStateFeatures(j) + header().SetBegin(set), header().SetSize(set),
                         distances)) {
      for (std::uint32_t k = 0; k < windowSize(); k++) {
        sums[k] += std::int64_t{distances[k]} * header().paramSetWeight[set];
      }
    }
    // The sets of a state lie one after the other, so this step is needed after a set of unknown
    // mode too. 17 components of 19 dimensions move means by 323 bytes and weights by 17.
    mixture.means += mixture.meanStride * mixture.count;
    mixture.weights += mixture.count;
  }
  for (std::uint32_t k = 0; k < windowSize(); k++) {
    // Dividing after the sum loses a fraction only once: 5 * 9 + 5 * 7 gives 8, not 4 + 3.
    StoreScore(stateId, k, scale_.Score(sums[k] / 10));
  }
}

}  // namespace tessal

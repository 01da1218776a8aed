/*
 * Computes distances of feature rows to the states of a mixture model, by blocks of 16 components
 * where a state has them and by plain 64-bit arithmetic otherwise. The constructor places the
 * parameter sets one behind the other and then builds or shares the Layout, which is read-only
 * from then on. ComputeDistances() picks the path for each state. On the block path
 * ExpandFeatures() first turns the rows into the kernels' form, and ComputeRows() runs the kernels
 * over them. The expanded rows are kept between calls, so that many states can be computed from
 * the same features.
 */
#include "tessal/distance/scoring/nn_kernel.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "tessal/platform/wrap.h"

namespace tessal {

// Means and precisions lie component after component, so both pointers simply run on through the
// loops. With precision 4096, difference 3 and constant 100, one dimension gives 36864 >> 12 = 9
// and a distance of 109. If the next component is at 111, the soft minimum is 109 - 4 = 105. Each
// result enters the next step, so another order of components can change the outcome.
std::int32_t ComputeDistance(const NNMixture& mixture, const std::uint8_t* features) noexcept {
  const std::uint8_t* mean = mixture.means;
  const std::uint16_t* precision = mixture.precisions;
  std::int32_t value = kNNFarAway;
  for (std::uint32_t c = 0; c < mixture.components; c++) {
    std::int64_t sum = 0;
    for (std::uint32_t i = 0; i < mixture.dims; i++) {
      const std::int64_t difference = features[i] - *mean++;
      sum += *precision++ * difference * difference;
    }
    const std::int64_t distance = mixture.constants[c] + (sum >> kNNDistanceShift);
    // Beyond twice kNNFarAway it makes no difference how far away a component is.
    value = NNSoftMinimum(
        value, static_cast<std::int32_t>(std::min<std::int64_t>(distance, 2 * kNNFarAway)));
  }
  return value;
}

namespace {

// Mostly empty blocks would be no faster than plain code: here those of one or two components.
constexpr std::size_t kMaxBytesOfMean = 24;

// Of copies of shared means.
constexpr std::size_t kMaxSharedBytes = std::size_t{32} << 20;

// Weights of parameter sets are in tenths.
std::int32_t InTenths(std::int64_t sum) noexcept { return Saturate<std::int32_t>(sum / 10); }

}  // namespace

NNMixtures::NNMixtures(const AcModHeader& header, MemoryResource* resource, std::uint32_t simd,
                       const AcMod* model)
    : header_(header), sets_(resource), kernels_(ChooseNNBlockKernels(simd)), expanded_(resource) {
  // This loop has to come before LayOut(), which needs the complete sets_ and nbrRanges_.
  // std::exchange() gives a set the old total as its offset and adds the set's own size to it.
  for (std::uint32_t b = 0; b < header.nbrParamSets; b++) {
    Set set;
    set.begin = header.SetBegin(b);
    set.dims = header.SetSize(b);
    if (header.hasParamSetData) set.weight = header.paramSetWeight[b];
    set.blockSize = NNBlockSize(set.dims);
    set.row = std::exchange(expandedStride_, expandedStride_ + NNRowSize(set.dims));
    // Rounded up because the kernels read the limits in groups of 16 dimensions: a set of 20 takes
    // 32 entries, and the next set begins behind them.
    set.range = std::exchange(nbrRanges_, nbrRanges_ + (set.dims + 15) / 16 * 16);
    sets_.push_back(set);
  }
  expanded_.resize(kMaxRows * expandedStride_);
  // Memory of another resource may go before the model does, or be for one thread only.
  layout_ = model != nullptr && model->resource() == resource
                ? model->ShareScoreTables<Layout>([&] { return LayOut(resource); })
                : LayOut(resource);
}

// Calls visit(set, mixture) for the mixtures of a state, in order.
template <class Visitor>
void NNMixtures::VisitMixtures(std::uint32_t j, Visitor visit) const {
  // One offset serves means and precisions, which run in parallel, while constants are counted by
  // component. The pointers move on after each visit, so the sets must be walked from the first,
  // empty mixtures included.
  const std::uint32_t firstMean = header_.stateMeanOffsets[j];
  NNMixture mixture;
  mixture.means = header_.means.data() + firstMean;
  mixture.precisions = header_.precisions.data() + firstMean;
  mixture.constants = header_.componentConstants.data() + header_.stateComponentOffsets[j];
  for (std::uint32_t b = 0; b < sets_.size(); b++) {
    mixture.dims = sets_[b].dims;
    mixture.components = header_.ComponentCount(j, b);
    visit(sets_[b], mixture);
    const std::size_t size = std::size_t{mixture.components} * mixture.dims;
    mixture.means += size;
    mixture.precisions += size;
    mixture.constants += mixture.components;
  }
}

// Works in two passes over the states: the first decides which get blocks and where, the second
// fills the storage allocated in between. Both skip the same states, those left at kNoBlocks.
std::shared_ptr<const NNMixtures::Layout> NNMixtures::LayOut(MemoryResource* resource) const {
  const auto made =
      std::allocate_shared<Layout>(std::pmr::polymorphic_allocator<Layout>(resource), resource);
  Layout& layout = *made;
  // The limits start at 0 and 255, where no feature counts as far, and the second pass narrows
  // them. Entries that pad a set to 16 dimensions keep these values, so padding yields no far
  // pairs.
  layout.lowest.resize(nbrRanges_);
  layout.highest.resize(nbrRanges_, 255);
  layout.firstBlocks.assign(header_.nbrDirectStates, kNoBlocks);
  const std::size_t maxSize = kMaxBytesOfMean * header_.means.size() + kMaxSharedBytes;
  std::size_t size = 0;
  for (std::uint32_t j = 0; j < header_.nbrDirectStates; j++) {
    bool fits = true;
    std::size_t stateSize = 0;
    std::size_t nbrMeans = 0;
    VisitMixtures(j, [&](const Set& set, const NNMixture& mixture) {
      fits = fits && NNBlockFits(mixture);
      stateSize += NbrNNBlocks(mixture) * set.blockSize;
      nbrMeans += std::size_t{mixture.components} * mixture.dims;
    });
    // A block takes 48 bytes for each dimension, so two components already need 24 bytes a mean
    // plus the sums at the head, which is over the limit. `size` stays at or below maxSize, so the
    // subtraction can't wrap. A state that is left out adds nothing, and a smaller one after it
    // may still get room.
    if (!fits || stateSize > kMaxBytesOfMean * nbrMeans || stateSize > maxSize - size) continue;
    layout.firstBlocks[j] = static_cast<std::uint32_t>(size / kNNBlockAlignment);
    size += stateSize;
  }

  // The extra kNNBlockAlignment bytes leave std::align() room to move the start up to a multiple
  // of 64.
  layout.storage = Buffer(resource, size + kNNBlockAlignment);
  void* start = layout.storage.data();
  std::size_t space = layout.storage.size();
  layout.blocks = static_cast<std::byte*>(std::align(kNNBlockAlignment, size, start, space));
  for (std::uint32_t j = 0; j < header_.nbrDirectStates; j++) {
    if (layout.firstBlocks[j] == kNoBlocks) continue;
    std::byte* block = layout.blocks + std::size_t{layout.firstBlocks[j]} * kNNBlockAlignment;
    VisitMixtures(j, [&](const Set& set, const NNMixture& mixture) {
      for (std::uint32_t c = 0; c < mixture.components; c += kNNBlockComponents) {
        LayOutNNBlock(mixture, c, block);
        block += set.blockSize;
      }
      FindNearFeatures(set, mixture, layout);
    });
  }
  return made;
}

// Narrows the limits that all states with blocks share. With means from 10 to 200 in a dimension,
// features from 19 to 191 are at most 181 away from each. A mixture without components leaves
// least at 255 and most at 0, which saturate to 0 and 255 and change nothing.
void NNMixtures::FindNearFeatures(const Set& set, const NNMixture& mixture,
                                  Layout& layout) noexcept {
  for (std::uint32_t i = 0; i < set.dims; i++) {
    int least = 255;
    int most = 0;
    for (std::uint32_t c = 0; c < mixture.components; c++) {
      const int mean = mixture.means[std::size_t{c} * set.dims + i];
      least = std::min(least, mean);
      most = std::max(most, mean);
    }
    std::uint8_t& lowest = layout.lowest[set.range + i];
    std::uint8_t& highest = layout.highest[set.range + i];
    lowest = std::max(lowest, Saturate<std::uint8_t>(most - kNNNearDifference));
    highest = std::min(highest, Saturate<std::uint8_t>(least + kNNNearDifference));
  }
}

void NNMixtures::ExpandFeatures(const std::uint8_t* features, std::size_t stride,
                                std::uint32_t n) noexcept {
  // Remembered so that ComputeDistances() can tell whether the rows at hand still serve.
  expandedFrom_ = features;
  expandedRows_ = n;
  std::uint16_t* row = expanded_.data();
  for (std::uint32_t k = 0; k < n; k++, features += stride, row += expandedStride_) {
    for (const Set& set : sets_) {
      kernels_.expand(features + set.begin, set.dims, layout_->lowest.data() + set.range,
                      layout_->highest.data() + set.range, row + set.row);
    }
  }
}

// `block` is shared by all calls of combineSet and moves through the state's blocks, so the sets
// must be taken in ascending order, as LayOut() wrote them.
inline void NNMixtures::ComputeRows(std::uint32_t j, std::uint32_t first, std::uint32_t rows,
                                    std::int32_t* distances) const noexcept {
  const std::byte* block =
      layout_->blocks + std::size_t{layout_->firstBlocks[j]} * kNNBlockAlignment;
  const auto combineSet = [&](std::size_t b, std::int32_t* values) {
    const Set& set = sets_[b];
    const std::uint16_t* const features = expanded_.data() + first * expandedStride_ + set.row;
    const std::int32_t components = header_.stateComponentCounts[j * sets_.size() + b];
    // The mixture begins as far away, which is also the result without components. Up to 16 values
    // are written whatever `rows` is, hence the spare entries at the end of Distances.
    std::fill_n(values, rows == 1 ? 1 : 16, kNNFarAway);
    for (std::int32_t c = 0; c < components; c += int{kNNBlockComponents}) {
      kernels_.combine[rows - 1](block, set.dims, features, expandedStride_, values);
      block += set.blockSize;
    }
  };
  // Without parameter set data there is no weight to apply, and the kernels write straight into
  // the caller's array.
  if (!header_.hasParamSetData) return combineSet(0, distances);
  // Summed in 64 bits and divided once at the end: weights 5 and 15 with distances 300 and 200
  // give 4500, so 450. Dividing each product would round several times.
  std::int64_t sums[NNBlockKernels::kMaxRows] = {};
  for (std::size_t b = 0; b < sets_.size(); b++) {
    std::int32_t values[16];
    combineSet(b, values);
    for (std::uint32_t k = 0; k < rows; k++) sums[k] += std::int64_t{sets_[b].weight} * values[k];
  }
  for (std::uint32_t k = 0; k < rows; k++) distances[k] = InTenths(sums[k]);
}

void NNMixtures::ComputeDistances(std::uint32_t j, const std::uint8_t* features, std::size_t stride,
                                  std::uint32_t n, Distances& distances) noexcept {
  if (!HasBlocks(j)) return ComputePlain(j, features, stride, n, distances);
  // Rows expanded for a larger n also serve a call for fewer from the same pointer.
  if (expandedFrom_ != features || expandedRows_ < n) ExpandFeatures(features, stride, n);
  if (n <= NNBlockKernels::kMaxRows) return ComputeRows(j, 0, n, distances.data());
  // In as few steps as possible, of about the same size.
  std::uint32_t steps = (n + NNBlockKernels::kMaxRows - 1) / NNBlockKernels::kMaxRows;
  // Dividing what is left by the steps left spreads the remainder: 23 rows go as 7, 8 and 8, and
  // 24 as three times 8. The spare values of one step are overwritten by the next, so the steps
  // must run upwards.
  for (std::uint32_t first = 0; steps != 0; steps--) {
    const std::uint32_t rows = (n - first) / steps;
    ComputeRows(j, first, rows, distances.data() + first);
    first += rows;
  }
}

// Reads the features as they are, without expanded rows, so it neither needs nor changes what
// ExpandFeatures() remembers.
void NNMixtures::ComputePlain(std::uint32_t j, const std::uint8_t* features, std::size_t stride,
                              std::uint32_t n, Distances& distances) const noexcept {
  for (std::uint32_t k = 0; k < n; k++) {
    std::int64_t sum = 0;
    VisitMixtures(j, [&](const Set& set, const NNMixture& mixture) {
      const std::int64_t distance = ComputeDistance(mixture, features + k * stride + set.begin);
      sum += set.weight * distance;
    });
    // Without parameter set data the weight has stayed 1, so the sum is not in tenths and must not
    // be divided.
    distances[k] = header_.hasParamSetData ? InTenths(sum) : static_cast<std::int32_t>(sum);
  }
}

}  // namespace tessal

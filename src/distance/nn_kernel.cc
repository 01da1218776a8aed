/*
 * Computes how far rows of features lie from the states of a model, with vector kernels where
 * possible and with plain code elsewhere. The constructor picks the kernels and, if there are
 * some, repacks the model's tables into aligned blocks. ComputeDistances then chooses by state:
 * plain states go through ComputeDistance, the others through ComputeRows on an expanded copy of
 * the rows. That copy is kept between calls, so calls on one object must not overlap.
 */
#include "distance/nn_kernel.h"

#include <algorithm>
#include <memory>

namespace tessal {

std::int32_t ComputeDistance(const NNMixture& mixture, const std::uint8_t* features) noexcept {
  const std::uint8_t* mean = mixture.means;
  const std::uint16_t* precision = mixture.precisions;
  // A mixture without components keeps this value, here as in ComputeRows.
  std::int32_t value = kNNFarAway;
  for (std::uint32_t c = 0; c < mixture.components; c++) {
    // One term can exceed 32 bits: 65535 * 255 * 255 is about 4.26 billion.
    std::int64_t sum = 0;
    for (std::uint32_t i = 0; i < mixture.dims; i++) {
      const std::int64_t difference = features[i] - *mean++;
      sum += *precision++ * difference * difference;
    }
    // The shift comes after the sum, so that small terms count together: 3000 + 3000 gives 1,
    // while each alone would give 0.
    const std::int64_t distance = mixture.constants[c] + (sum >> kNNDistanceShift);
    // Beyond twice kNNFarAway it makes no difference how far away a component is.
    value = NNSoftMinimum(
        value, static_cast<std::int32_t>(std::min<std::int64_t>(distance, 2 * kNNFarAway)));
  }
  return value;
}

NNMixtures::NNMixtures(const AcModHeader& header, MemoryResource* resource, std::uint32_t simd)
    : header_(header),
      sets_(resource),
      kernels_(ChooseNNBlockKernels(simd)),
      firstBlocks_(resource) {
  for (std::uint32_t b = 0; b < header.nbrParamSets; b++) {
    Set set;
    set.begin = header.SetBegin(b);
    set.dims = header.SetSize(b);
    // Without such data the weight stays 1.
    if (header.hasParamSetData) set.weight = header.paramSetWeight[b];
    set.blockSize = NNBlockSize(set.dims);
    // Each set begins at a multiple of 16 values in an expanded row. Sets of 20, 17 and 2
    // dimensions begin at 0, 32 and 64, and a row takes 80.
    set.firstExpanded = static_cast<std::uint32_t>(expandedStride_);
    expandedStride_ += (set.dims + 15) / 16 * 16;
    sets_.push_back(set);
  }
  // blocks_ stays null then, which is what IsVectorised() tests before it looks into the empty
  // firstBlocks_.
  if (kernels_ == nullptr) return;
  LayOut(resource);
  expanded_ = Buffer(resource, kMaxRows * expandedStride_ * sizeof(std::uint16_t));
}

// Calls visit(set, mixture) for the mixtures of a state, in order.
template <class Visitor>
void NNMixtures::VisitMixtures(std::uint32_t j, Visitor visit) const {
  // Means and precisions run on from set to set, dims values for each component, so the pointers
  // must advance even where a visitor ignores a mixture.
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

void NNMixtures::LayOut(MemoryResource* resource) {
  firstBlocks_.assign(header_.nbrDirectStates, kPlain);
  std::size_t size = 0;
  for (std::uint32_t j = 0; j < header_.nbrDirectStates; j++) {
    // One mixture that does not fit makes the whole state plain, because ComputeDistances chooses
    // a path for a state and not for a set.
    bool fits = true;
    std::size_t stateSize = 0;
    VisitMixtures(j, [&](const Set& set, const NNMixture& mixture) {
      fits = fits && NNBlockFits(mixture);
      stateSize += NbrNNBlocks(mixture) * NNBlockSize(set.dims);
    });
    if (!fits) continue;
    // Block sizes must be multiples of the alignment, or this division would let a state begin
    // inside the blocks of the one before.
    firstBlocks_[j] = static_cast<std::uint32_t>(size / kNNBlockAlignment);
    size += stateSize;
  }

  // The extra bytes leave std::align room to move the start forward; without them it could fail
  // and return null.
  storage_ = Buffer(resource, size + kNNBlockAlignment);
  void* start = storage_.data();
  std::size_t space = storage_.size();
  blocks_ = static_cast<std::byte*>(std::align(kNNBlockAlignment, size, start, space));
  // This pass must visit the same states and mixtures in the same order as the one that measured
  // them, or blocks would run into the next state.
  for (std::uint32_t j = 0; j < header_.nbrDirectStates; j++) {
    if (firstBlocks_[j] == kPlain) continue;
    std::byte* block = blocks_ + std::size_t{firstBlocks_[j]} * kNNBlockAlignment;
    VisitMixtures(j, [&](const Set& set, const NNMixture& mixture) {
      for (std::uint32_t c = 0; c < mixture.components; c += kNNBlockComponents) {
        LayOutNNBlock(mixture, c, block);
        block += NNBlockSize(set.dims);
      }
    });
  }
}

void NNMixtures::ExpandFeatures(const std::uint8_t* features, std::size_t stride,
                                std::uint32_t n) noexcept {
  expandedFrom_ = features;
  expandedRows_ = n;
  std::uint16_t* row = expanded_.as<std::uint16_t>().data();
  for (std::uint32_t k = 0; k < n; k++, features += stride, row += expandedStride_) {
    for (const Set& set : sets_) {
      kernels_->expand(features + set.begin, set.dims, row + set.firstExpanded);
    }
  }
}

inline void NNMixtures::ComputeRows(std::uint32_t j, std::uint32_t first, std::uint32_t rows,
                                    std::int64_t* distances) const noexcept {
  const auto combine = kernels_->combine[rows - 1];
  const std::uint16_t* const features =
      expanded_.as<std::uint16_t>().data() + first * expandedStride_;
  const std::uint8_t* const components =
      header_.stateComponentCounts.data() + std::size_t{j} * sets_.size();
  const std::byte* block = blocks_ + std::size_t{firstBlocks_[j]} * kNNBlockAlignment;
  for (std::size_t b = 0; b < sets_.size(); b++) {
    const Set& set = sets_[b];
    std::int32_t values[16];
    // rows may be at most 16, the size of this array.
    std::fill_n(values, rows == 1 ? 1 : 16, kNNFarAway);
    // Signed, as the count ends below zero when the last block is partly filled: 20 components go
    // 20, 4, -12, which makes two blocks.
    for (std::int32_t left = components[b]; left > 0; left -= int{kNNBlockComponents}) {
      combine(block, set.dims, features + set.firstExpanded, expandedStride_, values);
      block += set.blockSize;
    }
    for (std::uint32_t k = 0; k < rows; k++) {
      const std::int64_t distance = std::int64_t{set.weight} * values[k];
      // The first set overwrites, so the caller need not clear the distances.
      distances[k] = b == 0 ? distance : distances[k] + distance;
    }
  }
}

void NNMixtures::ComputeDistances(std::uint32_t j, const std::uint8_t* features, std::size_t stride,
                                  std::uint32_t n, std::int64_t* distances) noexcept {
  if (!IsVectorised(j)) {
    std::fill_n(distances, n, 0);
    VisitMixtures(j, [&](const Set& set, const NNMixture& mixture) {
      for (std::uint32_t k = 0; k < n; k++) {
        const std::int64_t distance = ComputeDistance(mixture, features + k * stride + set.begin);
        distances[k] += set.weight * distance;
      }
    });
    return;
  }
  // States scored on the same rows share one expansion. After 24 rows, a call for 10 reuses it;
  // after 10 rows, a call for 24 expands them all again.
  if (expandedFrom_ != features || expandedRows_ < n) ExpandFeatures(features, stride, n);
  if (n <= NNBlockKernels::kMaxRows) return ComputeRows(j, 0, n, distances);
  // In as few steps as possible, of about the same size.
  std::uint32_t steps = (n + NNBlockKernels::kMaxRows - 1) / NNBlockKernels::kMaxRows;
  // Dividing what is left by the steps left evens out the sizes, and the last step takes the whole
  // rest. With a limit of 8, 20 rows would go as 6, 7 and 7.
  for (std::uint32_t first = 0; steps != 0; steps--) {
    const std::uint32_t rows = (n - first) / steps;
    ComputeRows(j, first, rows, distances + first);
    first += rows;
  }
}

}  // namespace tessal

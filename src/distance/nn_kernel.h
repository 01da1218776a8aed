// Distances of feature vectors to mixtures with a precision for each dimension (models of type 1).
//
// The components of a state in one parameter set are a mixture. The distance of a component is
//
//     constant + ((the sum over its dimensions of precision * (x - mean)^2) >> 12)
//
// and that of the mixture is the soft minimum over its components, in their order. The distance of
// a state is the sum over its mixtures, each times the weight of its set.
//
// ComputeDistance() is this definition as plain code. NNMixtures computes the same numbers with
// vector instructions, from tables that it lays out anew (nn_block.h).
#pragma once

#include <cstdint>
#include <vector>

#include "distance/ac_mod_header.h"
#include "distance/nn_block.h"
#include "platform/memory.h"
#include "platform/system.h"

namespace tessal {

// The definition. `features` are those of the mixture's dimensions.
std::int32_t ComputeDistance(const NNMixture& mixture, const std::uint8_t* features) noexcept;

// The mixtures of a model, for one calculator.
//
// With vector instructions it holds a copy of the model's means and precisions: 3 bytes for each
// pair of them, as in the model, with the components of a mixture filled up to a multiple of 16.
// Without vector instructions it holds nothing.
class NNMixtures {
 public:
  static constexpr std::uint32_t kMaxRows = 24;

  // The tables behind `header` must outlive this object. `simd` says which vector instructions may
  // be used; the distances are the same with all.
  NNMixtures(const AcModHeader& header, MemoryResource* resource,
             std::uint32_t simd = SimdSupport());

  // Sets distances[k] to the distance of direct state `j` from row k of `features`. Rows begin
  // `stride` bytes apart; 16 bytes can be read from everywhere inside them.
  // REQUIRES: n <= kMaxRows. ForgetFeatures() was called if the rows hold other features than at
  // the last call with the same pointer.
  void ComputeDistances(std::uint32_t j, const std::uint8_t* features, std::size_t stride,
                        std::uint32_t n, std::int64_t* distances) noexcept;

  void ForgetFeatures() noexcept { expandedFrom_ = nullptr; }

  // Whether vector instructions are used for a state: where they are there, for all but those whose
  // distances could exceed 32 bits on the way.
  bool IsVectorised(std::uint32_t j) const noexcept {
    return blocks_ != nullptr && firstBlocks_[j] != kPlain;
  }

 private:
  struct Set {
    std::uint32_t begin = 0;  // its first dimension
    std::uint32_t dims = 0;
    std::int32_t weight = 1;
    std::size_t blockSize = 0;
    std::uint32_t firstExpanded = 0;  // where its features begin in a row of expanded_
  };
  static constexpr std::uint32_t kPlain = 0xFFFFFFFF;

  template <class Visitor>
  void VisitMixtures(std::uint32_t j, Visitor visit) const;
  void LayOut(MemoryResource* resource);
  void ExpandFeatures(const std::uint8_t* features, std::size_t stride, std::uint32_t n) noexcept;
  void ComputeRows(std::uint32_t j, std::uint32_t first, std::uint32_t rows,
                   std::int64_t* distances) const noexcept;

  const AcModHeader& header_;
  std::pmr::vector<Set> sets_;

  const NNBlockKernels* kernels_;                // null: no vector instructions
  std::pmr::vector<std::uint32_t> firstBlocks_;  // of each state, in units of kNNBlockAlignment
  Buffer storage_;
  std::byte* blocks_ = nullptr;  // in storage_

  // The features as the kernels take them, and the rows from which they were made.
  Buffer expanded_;
  std::size_t expandedStride_ = 0;
  const std::uint8_t* expandedFrom_ = nullptr;
  std::uint32_t expandedRows_ = 0;
};

}  // namespace tessal

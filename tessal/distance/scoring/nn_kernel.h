// Distances of feature vectors to mixtures with a precision for each dimension (models of type 1).
//
// The components of a state in one parameter set are a mixture. The distance of a component is
//
//     constant + ((the sum over its dimensions of precision * (x - mean)^2) >> 12)
//
// and that of the mixture is the soft minimum over its components, in their order. The distance of
// a state is that of its mixture. Where the model stores parameter sets, it is the sum over their
// mixtures, each times the weight of its set, in tenths.
//
// ComputeDistance() is this definition as plain code. NNMixtures computes the same numbers for 16
// components at a time, from tables that it lays out anew (nn_block.h).
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/scoring/nn_block.h"
#include "tessal/platform/memory.h"
#include "tessal/platform/system.h"

namespace tessal {

// The definition. `features` are those of the mixture's dimensions.
std::int32_t ComputeDistance(const NNMixture& mixture, const std::uint8_t* features) noexcept;

// The mixtures of a model, for one calculator.
//
// It holds a copy of the model's means and precisions: 3 bytes for each pair of them, as in the
// model, with the components of a mixture filled up to a multiple of 16. Where states share their
// means, the copies don't: after 32 MB of that, the rest gets none.
class NNMixtures {
 public:
  static constexpr std::uint32_t kMaxRows = 24;
  using Distances = std::array<std::int32_t, kMaxRows + 16>;

  // The tables behind `header` must outlive this object. `simd` says which vector instructions may
  // be used; the distances are the same with all. `model`, if given, is theirs: it keeps the copy
  // for others when its memory comes from the same resource.
  NNMixtures(const AcModHeader& header, MemoryResource* resource,
             std::uint32_t simd = SimdSupport(), const AcMod* model = nullptr);

  // Sets distances[k] to the distance of direct state `j` from row k of `features`, and may write
  // behind it. Rows begin `stride` bytes apart; 16 bytes can be read from everywhere inside them.
  // REQUIRES: n <= kMaxRows. ForgetFeatures() was called if the rows hold other features than at
  // the last call with the same pointer.
  void ComputeDistances(std::uint32_t j, const std::uint8_t* features, std::size_t stride,
                        std::uint32_t n, Distances& distances) noexcept;

  void ForgetFeatures() noexcept { expandedFrom_ = nullptr; }

  // Whether a state is in the copy: all but those whose distances could exceed 32 bits on the way,
  // those with very few components, and those for which there is no room.
  bool HasBlocks(std::uint32_t j) const noexcept { return layout_->firstBlocks[j] != kNoBlocks; }

 private:
  struct Set {
    std::uint32_t begin = 0;  // its first dimension
    std::uint32_t dims = 0;
    std::int32_t weight = 1;
    std::size_t blockSize = 0;
    std::size_t row = 0;    // where its features begin in an expanded row
    std::size_t range = 0;  // and in lowest and highest
  };
  static constexpr std::uint32_t kNoBlocks = 0xFFFFFFFF;
  // What is made of the model's tables, and never changes afterwards.
  struct Layout {
    explicit Layout(MemoryResource* resource)
        : firstBlocks(resource), lowest(resource), highest(resource) {}

    std::pmr::vector<std::uint32_t> firstBlocks;  // of each state, in units of kNNBlockAlignment
    Buffer storage;
    std::byte* blocks = nullptr;  // in storage
    // For each dimension the features that are near all means, whatever the state is.
    std::pmr::vector<std::uint8_t> lowest;
    std::pmr::vector<std::uint8_t> highest;
  };

  template <class Visitor>
  void VisitMixtures(std::uint32_t j, Visitor visit) const;
  std::shared_ptr<const Layout> LayOut(MemoryResource* resource) const;
  static void FindNearFeatures(const Set& set, const NNMixture& mixture, Layout& layout) noexcept;
  void ExpandFeatures(const std::uint8_t* features, std::size_t stride, std::uint32_t n) noexcept;
  void ComputeRows(std::uint32_t j, std::uint32_t first, std::uint32_t rows,
                   std::int32_t* distances) const noexcept;
  void ComputePlain(std::uint32_t j, const std::uint8_t* features, std::size_t stride,
                    std::uint32_t n, Distances& distances) const noexcept;

  const AcModHeader& header_;
  std::pmr::vector<Set> sets_;
  std::size_t nbrRanges_ = 0;  // entries of lowest, and of highest

  const NNBlockKernels& kernels_;
  std::shared_ptr<const Layout> layout_;

  // The features as the kernels take them, and the rows from which they were made.
  std::pmr::vector<std::uint16_t> expanded_;
  std::size_t expandedStride_ = 0;
  const std::uint8_t* expandedFrom_ = nullptr;
  std::uint32_t expandedRows_ = 0;
};

}  // namespace tessal

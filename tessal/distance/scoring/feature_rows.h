// The feature vectors of the frames in a window, one row for each position: as they were given, and
// once more for each transform set of the speaker profile.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>

#include "tessal/platform/memory.h"

namespace tessal {

// Rows begin at multiples of 16 bytes and are filled up with zeros; 32 bytes can be read from every
// multiple of 16 inside them.
class FeatureRows {
 public:
  // 1.0 as a factor.
  static constexpr std::uint32_t kFactorShift = 14;

  FeatureRows(std::uint32_t featureDim, std::uint32_t nbrSets, std::uint32_t nbrRows,
              MemoryResource* resource)
      : dim_(featureDim),
        nbrSets_(nbrSets),
        nbrRows_(nbrRows),
        stride_((featureDim + 15u) / 16 * 16),
        buffer_(resource, (nbrSets + std::size_t{1}) * nbrRows * stride_ + 16) {
    std::memset(buffer_.data(), 0, buffer_.size());
  }

  std::size_t stride() const noexcept { return stride_; }

  const std::uint8_t* Plain() const noexcept { return Rows(0); }
  // REQUIRES: set < nbrSets.
  const std::uint8_t* Transformed(std::uint32_t set) const noexcept { return Rows(set + 1); }

  bool Holds(std::uint32_t row, const std::uint8_t* vector) const noexcept {
    return std::memcmp(Plain() + row * stride_, vector, dim_) == 0;
  }
  void Load(std::uint32_t row, const std::uint8_t* vector) noexcept {
    std::memcpy(const_cast<std::uint8_t*>(Plain()) + row * stride_, vector, dim_);
  }

  // Multiplies a loaded row by the factors of each set (`factors`: a row of featureDim for each).
  void Transform(std::uint32_t row, std::span<const std::uint32_t> factors) noexcept {
    const std::uint8_t* const from = Plain() + row * stride_;
    for (std::uint32_t set = 0; set < nbrSets_; set++) {
      std::uint8_t* const to = const_cast<std::uint8_t*>(Transformed(set)) + row * stride_;
      const std::uint32_t* const factor = factors.data() + std::size_t{set} * dim_;
      for (std::uint32_t d = 0; d < dim_; d++) {
        const std::uint64_t product = std::uint64_t{factor[d]} * from[d];
        to[d] = static_cast<std::uint8_t>(std::min<std::uint64_t>(255, product >> kFactorShift));
      }
    }
  }

 private:
  const std::uint8_t* Rows(std::uint32_t copy) const noexcept {
    return buffer_.as<std::uint8_t>().data() + std::size_t{copy} * nbrRows_ * stride_;
  }

  std::uint32_t dim_;
  std::uint32_t nbrSets_;
  std::uint32_t nbrRows_;
  std::size_t stride_;
  Buffer buffer_;
};

}  // namespace tessal

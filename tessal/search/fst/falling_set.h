// A set of numbers that is walked through from the largest to the smallest. 64 of them are looked
// at together, so those that aren't in it cost next to nothing.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace tessal {

class FallingSet {
 public:
  // Takes out all numbers from `first` on, and some before it. Then it takes any up to `last`.
  void Clear(std::uint32_t first, std::uint32_t last) {
    words_.resize(last / kBits + 1);
    std::fill(words_.begin() + first / kBits, words_.end(), 0);
  }
  void Insert(std::uint32_t number) noexcept {
    words_[number / kBits] |= std::uint64_t{1} << number % kBits;
  }

  // Down to `first`. `visit(number)` may insert smaller numbers: they are visited, too.
  template <class Visit>
  void ForEachFrom(std::uint32_t first, Visit visit) const {
    for (std::size_t i = words_.size(); i-- > first / kBits;) {
      std::uint64_t smaller = ~std::uint64_t{0};
      while ((words_[i] & smaller) != 0) {
        const auto largest = static_cast<std::uint32_t>(std::bit_width(words_[i] & smaller)) - 1;
        const std::uint32_t number = static_cast<std::uint32_t>(i) * kBits + largest;
        if (number < first) return;
        smaller = (std::uint64_t{1} << largest) - 1;
        visit(number);
      }
    }
  }

 private:
  static constexpr std::uint32_t kBits = 64;

  std::vector<std::uint64_t> words_;
};

}  // namespace tessal

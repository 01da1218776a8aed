// Chooses one of two numbers without a branch: for what a processor can't foresee. Of `?:`,
// compilers often make a branch.
#pragma once

#include <concepts>

namespace tessal {

template <std::integral T>
constexpr T Select(bool isFirst, T first, T second) noexcept {
  const T mask = static_cast<T>(-static_cast<T>(isFirst));
  return static_cast<T>(second ^ ((first ^ second) & mask));
}

}  // namespace tessal

// Integer steps that the language leaves undefined or makes easy to get wrong, by name.
//
// The engine's formulas are stated in 32-bit two's-complement arithmetic and compared with stored
// data. Where a formula wraps, that is written with these; everything else is meant not to.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>

namespace tessal {

constexpr std::int32_t WrapAdd(std::int32_t a, std::int32_t b) noexcept {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) + static_cast<std::uint32_t>(b));
}
constexpr std::int32_t WrapSub(std::int32_t a, std::int32_t b) noexcept {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) - static_cast<std::uint32_t>(b));
}
constexpr std::int32_t WrapMul(std::int32_t a, std::int32_t b) noexcept {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) * static_cast<std::uint32_t>(b));
}

// Shifts by a variable count, taken modulo 32 as the machine does.
constexpr std::uint32_t ShiftLeft(std::uint32_t value, std::uint32_t count) noexcept {
  return value << (count & 31u);
}
constexpr std::int32_t ShiftRightArithmetic(std::int32_t value, std::uint32_t count) noexcept {
  return value >> (count & 31u);
}

// The nearest value that To can hold.
template <class To, class From>
  requires(std::is_integral_v<To> && std::is_integral_v<From>)
constexpr To Saturate(From value) noexcept {
  using Limits = std::numeric_limits<To>;
  if (std::cmp_less(value, Limits::min())) return Limits::min();
  if (std::cmp_greater(value, Limits::max())) return Limits::max();
  return static_cast<To>(value);
}

}  // namespace tessal

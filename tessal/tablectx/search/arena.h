// Lists that live as long as an utterance.
#pragma once

#include <cstddef>
#include <memory>
#include <memory_resource>
#include <span>
#include <type_traits>

namespace tessal {

// Nobody gives such a list back: it goes with its arena.
template <class T>
std::span<T> MakeInArena(std::pmr::memory_resource& arena, std::size_t size) {
  static_assert(std::is_trivially_destructible_v<T>);
  T* const list = std::pmr::polymorphic_allocator<T>(&arena).allocate(size);
  std::uninitialized_value_construct_n(list, size);
  return {list, size};
}

template <class T>
std::span<T> CopyToArena(std::pmr::memory_resource& arena, std::span<const T> list) {
  T* const copy = std::pmr::polymorphic_allocator<T>(&arena).allocate(list.size());
  std::uninitialized_copy(list.begin(), list.end(), copy);
  return {copy, list.size()};
}

}  // namespace tessal

// Very many short lists of numbers in one array.
//
// A grammar has lists at every word, most of them with one element. Here such a list costs its
// owner eight bytes and four more for the element.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tessal {

class NumberLists {
 public:
  // What the owner of a list keeps: one owner, since a copy doesn't follow changes. Empty at first.
  // A list has less than 2^24 elements.
  struct List {
    std::uint32_t begin = 0;
    std::uint32_t size : 24 = 0;
    std::uint32_t room : 8 = 0;  // the binary logarithm of the block's size, plus one; 0: no block
  };

  NumberLists() { freeBlocks_.fill(kNone); }

  // Good until a list of this object gets an element.
  std::span<const std::uint32_t> operator[](const List& list) const noexcept {
    return {numbers_.data() + list.begin, list.size};
  }

  // REQUIRES: the list is empty, `numbers` aren't in one of these lists.
  void Assign(List& list, std::span<const std::uint32_t> numbers);
  // Both keep the order of the others. REQUIRES: position <= size, or < size.
  void Insert(List& list, std::size_t position, std::uint32_t number);
  void Erase(List& list, std::size_t position) noexcept;
  void Replace(List& list, std::size_t position, std::uint32_t by) noexcept {
    numbers_[list.begin + position] = by;
  }
  void Clear(List& list) noexcept;

  // For lists in ascending order.
  static bool Contains(std::span<const std::uint32_t> sorted, std::uint32_t number) noexcept;
  // Does nothing when the list has the number already, and returns false.
  bool InsertSorted(List& list, std::uint32_t number);
  void EraseSorted(List& list, std::uint32_t number) noexcept;
  // Puts `by` in the place of `number`. REQUIRES: the list has the one, and not the other.
  void ReplaceSorted(List& list, std::uint32_t number, std::uint32_t by) noexcept;

  std::size_t GetMemorySize() const noexcept { return numbers_.capacity() * sizeof(numbers_[0]); }

 private:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  std::uint32_t TakeBlock(std::uint32_t room);
  void GiveBack(const List& list) noexcept;

  std::vector<std::uint32_t> numbers_;
  // The first free block of each size. The first number of a free block is the next one.
  std::array<std::uint32_t, 26> freeBlocks_;
};

}  // namespace tessal

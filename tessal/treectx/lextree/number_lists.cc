/*
 * Hands out blocks of 1, 2, 4, 8 and more numbers from one growing array, and keeps a list
 * together in one of them. A list that outgrows its block moves to one twice as large; the old
 * block joins the chain of free ones of its size, where TakeBlock() looks first. The sorted
 * functions find their place by binary search, so they need ascending lists.
 */
#include "tessal/treectx/lextree/number_lists.h"

#include <algorithm>
#include <bit>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::size_t SizeOfRoom(std::uint32_t room) noexcept {
  return room == 0 ? 0 : std::size_t{1} << (room - 1);
}

}  // namespace

std::uint32_t NumberLists::TakeBlock(std::uint32_t room) {
  if (const std::uint32_t block = freeBlocks_[room]; block != kNone) {
    freeBlocks_[room] = numbers_[block];
    return block;
  }
  const std::size_t end = numbers_.size() + SizeOfRoom(room);
  // Thrown before anything changes. Indices stay below kNone, which ends a chain of free blocks.
  if (end >= kNone) throw LimitError("Too many numbers in the lists of a grammar");
  const auto block = static_cast<std::uint32_t>(numbers_.size());
  numbers_.resize(end);
  return block;
}

void NumberLists::GiveBack(const List& list) noexcept {
  if (list.room == 0) return;
  numbers_[list.begin] = freeBlocks_[list.room];
  freeBlocks_[list.room] = list.begin;
}

void NumberLists::Assign(List& list, std::span<const std::uint32_t> numbers) {
  if (numbers.empty()) return;
  // The smallest block that fits: for 5 numbers, bit_width(4) is 3, so room 4 with 8 places; for
  // one number, room 1 with one place.
  const auto room = static_cast<std::uint32_t>(std::bit_width(numbers.size() - 1)) + 1;
  list.begin = TakeBlock(room);
  list.size = static_cast<std::uint32_t>(numbers.size());
  list.room = room;
  std::ranges::copy(numbers, numbers_.begin() + list.begin);
}

void NumberLists::Insert(List& list, std::size_t position, std::uint32_t number) {
  // Also true of an empty list without a block, where both are 0; it gets room 1.
  if (list.size == SizeOfRoom(list.room)) {
    List larger = list;
    ++larger.room;
    larger.begin = TakeBlock(larger.room);
    std::copy_n(numbers_.begin() + list.begin, list.size, numbers_.begin() + larger.begin);
    // Comes after the copying, since it writes the chain's link over the first number.
    GiveBack(list);
    list = larger;
  }
  const auto begin = numbers_.begin() + list.begin;
  std::copy_backward(begin + static_cast<std::ptrdiff_t>(position), begin + list.size,
                     begin + list.size + 1);
  begin[static_cast<std::ptrdiff_t>(position)] = number;
  ++list.size;
}

void NumberLists::Erase(List& list, std::size_t position) noexcept {
  const auto begin = numbers_.begin() + list.begin;
  const auto at = begin + static_cast<std::ptrdiff_t>(position);
  std::copy(at + 1, begin + list.size, at);
  --list.size;
  if (list.size == 0) Clear(list);
}

void NumberLists::Clear(List& list) noexcept {
  GiveBack(list);
  list = {};
}

bool NumberLists::Contains(std::span<const std::uint32_t> sorted, std::uint32_t number) noexcept {
  return std::ranges::binary_search(sorted, number);
}

bool NumberLists::InsertSorted(List& list, std::uint32_t number) {
  const std::span<const std::uint32_t> numbers = (*this)[list];
  const auto at = std::ranges::lower_bound(numbers, number);
  if (at != numbers.end() && *at == number) return false;
  Insert(list, static_cast<std::size_t>(at - numbers.begin()), number);
  return true;
}

void NumberLists::EraseSorted(List& list, std::uint32_t number) noexcept {
  const std::span<const std::uint32_t> numbers = (*this)[list];
  const auto at = std::ranges::lower_bound(numbers, number);
  if (at != numbers.end() && *at == number) {
    Erase(list, static_cast<std::size_t>(at - numbers.begin()));
  }
}

void NumberLists::ReplaceSorted(List& list, std::uint32_t number, std::uint32_t by) noexcept {
  const auto begin = numbers_.begin() + list.begin;
  const auto end = begin + list.size;
  // Both places are sought while the list is still in order. When 2 is replaced by 7 in {2, 5, 9},
  // `at` is 0 and `to` is 2, and {7, 5, 9} is rotated to {5, 7, 9}. When 9 is replaced by 3, {2,
  // 5, 3} becomes {2, 3, 5}.
  const auto at = std::lower_bound(begin, end, number);
  const auto to = std::lower_bound(begin, end, by);
  *at = by;
  if (to > at) {
    std::rotate(at, at + 1, to);
  } else {
    std::rotate(to, at, at + 1);
  }
}

}  // namespace tessal

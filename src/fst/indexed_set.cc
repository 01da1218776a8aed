/*
 * Mixes a random number drawn once per process with the table's address, so that seeds differ
 * between tables alive at once and normally between runs.
 */
#include "fst/indexed_set.h"

#include <exception>
#include <random>

namespace tessal::fst {

std::uint64_t MakeTableSeed(const void* table) noexcept {
  static const std::uint64_t process = []() -> std::uint64_t {
    try {
      std::random_device random;
      return std::uint64_t{random()} << 32 | random();
    } catch (const std::exception&) {
      return 0;  // the address alone must do
    }
  }();
  return process ^ reinterpret_cast<std::uintptr_t>(table);
}

}  // namespace tessal::fst

#include "tessal/fst/indexed_set.h"

#include <exception>
#include <random>

namespace tessal::fst {

std::uint64_t MakeHashSeed() noexcept {
  try {
    std::random_device random;
    return std::uint64_t{random()} << 32 | random();
  } catch (const std::exception&) {
    // Where the program lies in memory changes, too.
    return 0x9E3779B97F4A7C15 ^ reinterpret_cast<std::uintptr_t>(&kHashSeed);
  }
}

}  // namespace tessal::fst

#include "testing/memory_probes.h"

#include <cstdlib>

namespace {

thread_local std::uint64_t nbrGlobalAllocations = 0;

}  // namespace

namespace tessal::testing {

std::uint64_t NbrGlobalAllocations() noexcept { return nbrGlobalAllocations; }

}  // namespace tessal::testing

#ifndef __SANITIZE_ADDRESS__
// A program that asks for the number gets these in place of the library's. The forms for arrays and
// those that don't throw end up here too; over-aligned ones stay the library's.
void* operator new(std::size_t size) {
  nbrGlobalAllocations++;
  void* const block = std::malloc(size == 0 ? 1 : size);
  if (block == nullptr) throw std::bad_alloc();
  return block;
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }
#endif

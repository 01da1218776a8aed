// Bytes that are read piece by piece, from wherever they are stored.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/platform/ref.h"

namespace tessal {

// Stays usable as long as somebody holds it, also after the stream from which it came is gone.
// Threads may share one whose bytes lie in memory.
class RandomReader : public SharedRefCounted {
 public:
  virtual std::uint64_t Size() const noexcept = 0;

  // Fills `to` with the bytes from `position` on. Throws a DataError when they go beyond the end,
  // a CallbackError when the source fails.
  virtual void ReadAt(std::uint64_t position, std::span<std::byte> to) = 0;

  // All bytes, when they lie in memory anyway; empty otherwise. Good as long as the reader.
  virtual std::span<const std::byte> InMemory() const noexcept { return {}; }
};

}  // namespace tessal

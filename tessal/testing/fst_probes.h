// What tests put around FSTs and their buffers to see how they are used, and what breaks them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/fst/unary_operator.h"
#include "tessal/platform/random_reader.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {

// Shows the source as it is and counts what is asked of it. For views that must be lazy.
class CountingFST final : public FSTUnaryOperator {
 public:
  explicit CountingFST(Ref<FST> source) : FSTUnaryOperator(source->kindId(), source) {
    properties() = source->properties();
  }
  FSTState FetchState(StateId id, FSTQuery query) override {
    ++fetches;
    return source().FetchState(id, query);
  }
  std::uint32_t GetStateFlags(StateId id) override { return source().GetStateFlags(id); }
  void Reset() override {
    ++resets;
    source().Reset();
  }

  std::uint32_t fetches = 0;
  std::uint32_t resets = 0;
};

// A buffer that isn't in memory, as far as anybody can see, and counts the bytes read from it.
class CountingReader final : public RandomReader {
 public:
  explicit CountingReader(std::vector<std::byte> buffer);
  std::uint64_t Size() const noexcept override { return buffer_.size(); }
  void ReadAt(std::uint64_t position, std::span<std::byte> to) override;

  std::uint64_t bytesRead = 0;
  std::uint64_t reads = 0;

 private:
  std::vector<std::byte> buffer_;
};

// Changes a few bytes, or a whole word to an extreme value, or cuts the buffer short.
void Damage(std::vector<std::byte>& buffer, TestRandom& random);

// Reads `count` damaged copies of a good buffer: each must end in an Error or in an FST that can be
// walked through. Run it under the sanitizers. Returns how many gave an FST, so that a test can see
// that the damage reached the records.
std::uint32_t ReadDamagedFSTs(const std::vector<std::byte>& buffer, std::uint32_t seed,
                              std::uint32_t count);

}  // namespace tessal::fst

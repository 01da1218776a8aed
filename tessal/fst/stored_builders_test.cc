// Writing stored formats through callbacks that may fail at any time.
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "tessal/fst/field_syntax_builder.h"
#include "tessal/fst/packed/packed_builder.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// A file that can be written to `callsLeft` times.
struct Output {
  // In effect no limit. The test subtracts what is left from this maximum to learn how many writes
  // there were.
  std::uint64_t callsLeft = std::numeric_limits<std::uint64_t>::max();
  std::vector<std::byte> bytes;
  std::size_t position = 0;

  // The callbacks get the address of this object, so it has to stay where it is while a builder
  // uses it.
  FSTStreamCallbacks callbacks{
      [](const void* items, std::uint64_t size, std::uint64_t count, void* user) -> std::uint64_t {
        Output& output = *static_cast<Output*>(user);
        if (output.callsLeft == 0) return 0;
        --output.callsLeft;
        const auto* from = static_cast<const std::byte*>(items);
        const std::size_t end = output.position + static_cast<std::size_t>(size * count);
        // Only ever grows: a header written again at the start must not cut off the sections
        // behind it.
        output.bytes.resize(std::max(output.bytes.size(), end));
        std::copy_n(from, size * count, output.bytes.data() + output.position);
        output.position = end;
        return count;
      },
      [](void* user, std::uint32_t offset, std::uint32_t) -> std::uint32_t {
        Output& output = *static_cast<Output*>(user);
        // Seeks aren't counted, but they fail too once the writes are used up.
        if (output.callsLeft == 0) return 1;
        output.position = offset;
        return 0;
      },
      this};
};

template <class Builder>
class StoredBuildersTest : public ::testing::Test {
 protected:
  static Builder Make(const FSTStreamCallbacks& callbacks) {
    if constexpr (std::is_same_v<Builder, FSTPacked3Builder>) {
      return Builder(callbacks, kPackedOdl);
    } else {
      return Builder(callbacks);
    }
  }
};
using Builders = ::testing::Types<FSTFieldSyntaxBuilder, FSTPacked3Builder>;
TYPED_TEST_SUITE(StoredBuildersTest, Builders);

TYPED_TEST(StoredBuildersTest, LeaveNothingThatLooksCompleteWhenTheOutputFails) {
  const Ref<FSTFlat> source = MakeRandomFST(1, CyclicFST());
  Output whole;
  // The fixture depends on the type parameter, so Make is found only through `this`.
  this->Make(whole.callbacks).Build(*source);
  // Shows that an undisturbed output can be read, without which the refusals below would prove
  // nothing.
  ASSERT_EQ(DifferenceOf(*source, *FSTCreateFromBuffer(whole.bytes, nullptr)), "");

  const std::uint64_t nbrCalls = std::numeric_limits<std::uint64_t>::max() - whole.callsLeft;
  // Cuts the writing short at every possible call. With 7 writes, 0 to 6 succeed; in the last
  // round only the final write is absent, and even then the buffer must be refused.
  for (std::uint64_t calls = 0; calls < nbrCalls; ++calls) {
    Output output;
    output.callsLeft = calls;
    ASSERT_THROW(this->Make(output.callbacks).Build(*source), CallbackError) << calls;
    ASSERT_THROW(FSTCreateFromBuffer(output.bytes, nullptr), DataError) << calls;
  }
}

}  // namespace
}  // namespace tessal::fst

/*
 * Takes label tuples through the tables of types 1 to 5 and back: those that fit are added,
 * written to a buffer and decoded again.
 */
#include "tessal/fst/packed/label_table.h"

#include <gtest/gtest.h>

#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

class Output : public FSTBufferBuilder {
  void Build(FST&) override {}
};

TEST(FSTPackedLabelTableTest, EveryTypeStoresWhatItAccepts) {
  // 32767 and 0xFFFF8000, which is -32768 as signed, are the ends of what an i16 field holds;
  // 32768 lies just outside.
  constexpr std::uint32_t kValues[] = {0,      1,      32767,      32768,      65533,
                                       100000, 0x8000, 0xFFFFFFFE, 0xFFFFFFFF, 0xFFFF8000};
  TestRandom random(1);
  for (std::uint32_t type = 1; type <= 5; ++type) {
    FSTPackedLabelTable table(type);
    std::vector<FSTPackedTuple> expected;
    for (int i = 0; i < 2000; ++i) {
      const auto value = [&] { return kValues[random() % std::size(kValues)]; };
      const FSTPackedTuple tuple{value(), random.Percent(50) ? value() : FST_LABEL_EPSILON,
                                 random.Percent(50) ? static_cast<Weight>(value()) : 0};
      if (!FitsPackedTable(tuple, type) || table.Find(tuple) != table.kNone) continue;
      ASSERT_EQ(table.Add(tuple), expected.size());
      expected.push_back(tuple);
    }
    // A single use in the middle: the unused tuples before it are still written, since indexes
    // must stay, and those behind it are dropped. Of 10 tuples of type 1, 6 are written, in 72
    // bytes.
    const auto lastUsed = static_cast<std::uint32_t>(expected.size() / 2);
    table.CountUse(lastUsed);
    Output output;
    table.Write(output);
    const std::vector<std::byte> bytes = output.ReleaseBuffer();
    ASSERT_EQ(bytes.size(), (lastUsed + 1) * PackedTupleSize(type)) << type;
    for (std::uint32_t i = 0; i <= lastUsed; ++i) {
      ASSERT_EQ(ReadPackedTuple(reinterpret_cast<const std::uint8_t*>(bytes.data()), type, i),
                expected[i])
          << type << ' ' << i;
    }
  }
}

}  // namespace
}  // namespace tessal::fst

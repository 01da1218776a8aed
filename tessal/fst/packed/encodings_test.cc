/*
 * Checks which encoding is picked for small FSTs, and which message a named encoding gives when it
 * can't hold one. Each case describes an FST by a few values; Source builds and walks it, and only
 * the resulting statistics go to ChoosePackedFormat. Nothing is packed or decoded here.
 */
#include "tessal/fst/packed/encodings.h"

#include <gtest/gtest.h>

#include "tessal/fst/flat.h"
#include "tessal/fst/packed/walk.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// Two states and an arc for each weight.
struct Source {
  const char* name;
  std::vector<Weight> weights;
  // Without a value no state is final, which isn't the same as a final weight of 0: it rules out
  // CNC and VDE.
  std::optional<Weight> finalWeight = 0;
  Label input = 1;
  std::uint32_t kindVersion = kKindVersion;

  FSTPacked3Stats Stats() const {
    FSTFlatBuilder builder;
    builder.SetInitialState(0);
    builder.AddState(0, finalWeight ? FSTFlagStateIsFinal : 0, finalWeight.value_or(0));
    for (const Weight weight : weights) builder.AddArc(0, {0, input, 1, weight});
    const Ref<FSTFlat> fst = builder.Finish();
    // Must come before the walk, which takes the kind version into the statistics.
    fst->SetKindVersion(kindVersion);
    return FSTPacked3Dfs(*fst).stats;
  }
};

TEST(PackedEncodingsTest, TheSmallestThatHoldsAllIsChosen) {
  using enum FSTPackedFormat;
  // A weight of 0 doesn't count against VDE: 0, 5, 5 is still one weight, but 0, 5, 7 are two.
  const std::pair<Source, FSTPackedFormat> cases[] = {
      {{"no weights", {0, 0}}, Cnc},
      {{"one weight", {0, 5, 5}}, Vde},
      {{"no arcs", {}}, Vde},
      {{"two weights", {0, 5, 7}}, Slm},
      {{"a final weight", {0}, 5}, Slm},
      {{"no final state", {0}, std::nullopt}, Slm},
      {{"a large weight", {5, 20000}}, Generic},
      {{"the largest weights", {-16383, 16383}}, Slm},
      {{"one too large", {16384, 0, 1}}, Generic},
      {{"a blocked arc", {kWeightBlocked, 5}}, Generic},
      {{"the largest input", {0}, 0, 65533}, Cnc},
      {{"an input too large", {0}, 0, 65534}, Generic},
      {{"weights too far apart for this input", {-16383, 16383}, 0, 32768}, Generic},
  };
  for (const auto& [source, format] : cases) {
    EXPECT_EQ(ChoosePackedFormat(0, source.Stats()), format) << source.name;
  }
  // Changing the statistics spares building so wide an FST. With weight 0 alone it would be CNC,
  // so only the limit decides: 0x3FFFE is the last value below it.
  FSTPacked3Stats wide = Source{"", {0}}.Stats();
  wide.maxBranchFactor = 0x3FFFE;
  EXPECT_EQ(ChoosePackedFormat(0, wide), Cnc);
  wide.maxBranchFactor = 0x3FFFF;
  EXPECT_EQ(ChoosePackedFormat(0, wide), Generic);
}

TEST(PackedEncodingsTest, AnEncodingThatCannotHoldTheFSTIsRefused) {
  // An empty result means that the encoding was accepted. Only DataError is caught, so an error of
  // another type fails the test.
  const auto messageOf = [](FSTPackedFormat format, const Source& source) {
    try {
      ChoosePackedFormat(static_cast<std::uint32_t>(format), source.Stats());
    } catch (const DataError& error) {
      return std::string(error.what());
    }
    return std::string();
  };
  using enum FSTPackedFormat;
  const Source other{"other kind version", {0}, 0, 1, 3};
  EXPECT_EQ(messageOf(Cnc, {"", {}}), "Cannot encode FST in format CNC");
  EXPECT_EQ(messageOf(Vde, {"", {7, 8}}), "Cannot encode FST in format VDE");
  EXPECT_EQ(messageOf(Slm, {"", {16384}}), "Cannot encode FST in format SLM");
  EXPECT_EQ(messageOf(Generic, other), "Cannot encode FST in format GENERIC");
  EXPECT_EQ(messageOf(Automatic, other), "Cannot encode FST - no matching format found");
  EXPECT_EQ(messageOf(Dummy, other), "");
  EXPECT_EQ(messageOf(Slm, {"", {-16383, 16383}, 0, 32768}), "");  // fails later, if at all
}

}  // namespace
}  // namespace tessal::fst

/*
 * Takes a front end through a model and back: the test fills a spec with all the optional parts,
 * has LoadModel turn it into a model, and compares the descriptor that the model lends with what
 * was given. The sizes in the spec depend on each other, so they have to be changed together.
 */
#include "tessal/authoring/front_end_builder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/frontend/fxnn_sections.h"

namespace tessal::authoring {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;

// `count` values from `first` on.
template <class T>
std::vector<T> Values(std::size_t count, int first) {
  std::vector<T> values(count);
  // The start is cast so that the counting is done in T: 32 values of std::int16_t from -9 on end
  // with 22.
  std::iota(values.begin(), values.end(), static_cast<T>(first));
  return values;
}

TEST(FrontEndBuilderTest, ModelsTellTheFrontEndWhatTheBuilderGot) {
  // Two outputs with six inputs each: two values from each of three frames, the current one and
  // two of left context.
  const std::vector<std::int16_t> weights(2 * 6, 3);
  const std::vector<std::int32_t> biases(2);
  ModelSpec spec;
  FrontEndSpec& given = spec.frontEnd;
  given.samplingFrequency = 8000;
  given.frameShift = 80;
  // This and the three below differ from the defaults of FrontEndSpec, so a field that got lost
  // would not pass unseen.
  given.acceptsLargerFrameShift = true;
  given.extraOutput = 2;
  given.noiseMode = 3;
  given.featureKinds = 4;
  given.lda = {.identity = 21,
               .nbrOutputs = 2,
               .firstShift = 5,
               .secondShift = 6,
               .weights = {1, -2, 3, -4, 5, -6}};
  // With D = 8, G = 1 and the defaults P = 1 and L = 17 there are 8 * 9 = 72 elements and 17 * 8 =
  // 136 time weights.
  given.fmmi = {.identity = 23,
                .valuesPerFrame = 8,
                .nbrGaussians = 1,
                .nbrLevels = 4,
                .means = Values<std::uint8_t>(8, 1),
                .precisions = Values<std::uint8_t>(8, 20),
                .scales = Values<std::uint16_t>(8, 300),
                .constants = {70000},
                .levels = Values<std::int16_t>(8 * 4, -9),
                .elements = std::vector<std::uint8_t>(8 * 9),
                .timeWeights = Values<std::int16_t>(17 * 8, -50)};
  // The first row's levels: 1 2 3 0 0 0 0 0 and 3.
  for (const auto& [at, level] : {std::pair{0, 1}, {1, 2}, {2, 3}, {8, 3}}) {
    given.fmmi->elements[static_cast<std::size_t>(at)] = static_cast<std::uint8_t>(level);
  }
  // Rows of 2 values make this one clustered row, one centre row and two full ones; the single
  // clustered row goes with the single list of members.
  given.codebook = {.identity = 24,
                    .rowSize = 2,
                    .clusteredShift = 4,
                    .centreShift = 5,
                    .fullShift = 6,
                    .clusteredRows = {1, -1},
                    .centreRows = {2, 3},
                    .fullRows = {4, 5, 6, 7},
                    .members = {{0}},
                    .selectorThreshold = 9};
  // Three score values, for two fine words and one coarse one, and one list of candidates for the
  // coarse word.
  given.warpSelector = {.defaultClass = 8,
                        .dimension = 1,
                        .fineWords = {10, 20},
                        .coarseWords = {15},
                        .candidates = {{0, 1}},
                        .scores = {{1, 4, {5, 6, 7}}},
                        .minSpread = 51,
                        .class8Bonus = 52,
                        .class8Initial = 53,
                        .initialMean = {-3}};
  given.network = {.valuesPerFrame = 2,
                   .leftContext = 2,
                   .rightContext = 0,
                   .nbrOutputs = 2,
                   .format = 2,
                   .scale = 9,
                   .selection = {0, 1},
                   .info = {},
                   .layers = {{6, 2, NNActivation::Linear, 0, weights, biases}}};

  const Ref<AcMod> model = LoadModel(spec);
  const FxNNDescriptor& read = model->BorrowFxNNSections().BorrowDescriptor();
  EXPECT_EQ(model->BorrowFeatureInfo().frameShiftMs, 10u);
  EXPECT_EQ(read.largerFrameShiftAccepted, 1u);
  EXPECT_EQ(read.extraOutput, 2u);
  EXPECT_EQ(read.noiseMode, 3u);
  EXPECT_EQ(read.featureKinds, 4u);

  // Comes from the config section; the LDA section holds no identity.
  EXPECT_EQ(read.ldaIdentity, 21u);
  EXPECT_EQ(read.lda->rows, 2);
  // Six weights over two outputs: the weights per output, bias included.
  EXPECT_EQ(read.lda->columns, 3);
  EXPECT_EQ(read.lda->firstShift, 5);
  EXPECT_EQ(read.lda->secondShift, 6);
  EXPECT_THAT(read.lda->values, ElementsAre(1, -2, 3, -4, 5, -6));

  const FmmiData& fmmi = *read.fmmi;
  EXPECT_EQ(fmmi.identity, 23u);
  EXPECT_EQ(fmmi.bitsPerElement, 2);
  EXPECT_THAT(fmmi.means, ElementsAreArray(given.fmmi->means));
  EXPECT_THAT(fmmi.precisions, ElementsAreArray(given.fmmi->precisions));
  EXPECT_THAT(fmmi.scales, ElementsAreArray(given.fmmi->scales));
  EXPECT_THAT(fmmi.constants, ElementsAre(70000));
  EXPECT_THAT(fmmi.levels, ElementsAreArray(given.fmmi->levels));
  EXPECT_THAT(fmmi.timeWeights, ElementsAreArray(given.fmmi->timeWeights));
  // Seven arrays but six codes, as the matrices have none of their own.
  EXPECT_THAT(fmmi.typeCodes, ElementsAre(0, 10, 10, 12, 9, 12));
  // Nine elements of two bits take four bytes, not three.
  ASSERT_EQ(fmmi.MatrixRowBytes(), 4u);
  ASSERT_EQ(fmmi.matrices.size(), 8 * 4u);
  // The low bits of 1 2 3 are 1 0 1 and the high bits 0 1 1, with the first element lowest; the
  // ninth element, 3, gives a 1 in both of its bytes.
  EXPECT_THAT(fmmi.matrices.first(4), ElementsAre(0b101, 0b110, 1, 1));

  EXPECT_EQ(read.codebook->identity, 24u);
  EXPECT_EQ(read.codebook->clusteredShift, 4);
  EXPECT_EQ(read.codebook->centreShift, 5);
  EXPECT_EQ(read.codebook->fullShift, 6);
  EXPECT_THAT(read.codebook->clusteredRows, ElementsAre(1, -1));
  EXPECT_THAT(read.codebook->centreRows, ElementsAre(2, 3));
  EXPECT_THAT(read.codebook->fullRows, ElementsAre(4, 5, 6, 7));
  EXPECT_EQ(read.codebook->selectorThreshold, 9);
  EXPECT_EQ(read.warpSelector->defaultClass, 8);
  // Found by place, not by code: the first input and its first class, whose codes are 1 and 4.
  EXPECT_THAT(read.warpSelector->scores[0][0], ElementsAre(5, 6, 7));
  EXPECT_THAT(read.warpSelector->initialMean, ElementsAre(-3));
  EXPECT_EQ(read.warpSelector->minSpread, 51);
  EXPECT_EQ(read.warpSelector->class8Bonus, 52);
  EXPECT_EQ(read.warpSelector->class8Initial, 53);
  EXPECT_EQ(read.networkInput->leftContext, 2u);
  EXPECT_EQ(read.networkInput->rightContext, 0u);
  EXPECT_EQ(read.networkInput->format, 2u);
  EXPECT_EQ(read.networkInput->scale, 9u);
  EXPECT_THAT(read.networkInput->selection, ElementsAre(0, 1));
  // 2 * (2 + 1 + 0) values.
  EXPECT_EQ(read.network->net.GetInputDim(), 6u);
}

}  // namespace
}  // namespace tessal::authoring

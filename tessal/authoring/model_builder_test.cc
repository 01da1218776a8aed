#include "tessal/authoring/model_builder.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tessal/distance/model/variance_codes.h"

namespace tessal::authoring {
namespace {

// What a dimension adds to a component's distance, in units of 4 / ln 2 for each nat, is the
// negated log-likelihood of a normal distribution, up to a constant. Codes of small variances lie
// further apart.
TEST(ModelBuilderTest, VarianceCodesGiveTheLikelihoodOfTheirVariance) {
  constexpr double kUnits = 4 / 0.6931471805599453;
  for (double variance = 3; variance < 1400; variance *= 1.01) {
    const std::uint8_t code = VarianceCode(variance);
    for (const double deviations : {0.0, 1.0, 2.0}) {
      const double squared = deviations * deviations * variance;
      const double exact = kUnits * (squared / (2 * variance) + std::log(variance) / 2) - 8;
      const double stored = LOGVAR_TABLE[code] + PRECISION_TABLE[code] * squared / 4096;
      EXPECT_LT(std::abs(stored - exact), 2) << variance << ' ' << deviations;
    }
  }
}

TEST(ModelBuilderTest, WakeUpTextsHaveTheirSymbols) {
  ModelSpec spec;
  spec.AddWakeUpSymbols();
  const Ref<AcMod> model = LoadModel(spec);
  const auto phones = [&model](const char* text) {
    const TranscriptionUnits units = model->FetchTranscriptionUnits(text);
    return units.empty() ? std::vector<PhoneId>{}
                         : std::vector<PhoneId>(units[0].begin(), units[0].end());
  };
  EXPECT_EQ(phones("a.b"), (std::vector<PhoneId>{0, 1}));
  EXPECT_EQ(phones("#...#"), (std::vector<PhoneId>{3}));
  EXPECT_EQ(phones("a#..."), (std::vector<PhoneId>{0, 2, 3}));
}

}  // namespace
}  // namespace tessal::authoring

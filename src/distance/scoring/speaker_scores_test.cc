// What a speaker profile is for: the scores of somebody's speech after the model has heard some.
#include <gtest/gtest.h>

#include <random>

#include "distance/model/speaker_profile.h"
#include "distance/scoring/dist_calc_factory.h"
#include "testing/model_builder.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

constexpr std::uint32_t kDim = 24;
constexpr std::uint32_t kStates = 6;  // direct states; state 0 is silence
constexpr std::uint32_t kFramesPerState = 40;

// All states but silence, one after the other, each as a word of its own.
struct Speech final : ITagResult {
  // A frame has one byte more than the model has dimensions; it is set to zero below.
  explicit Speech(std::span<const std::uint8_t> means) : frames(kDim + 1, kMemory) {
    for (std::uint32_t state = 1; state < kStates; state++) {
      for (std::uint32_t i = 0; i < kFramesPerState; i++) {
        std::byte* const features = frames.Append();
        for (std::uint32_t d = 0; d < kDim; d++) {
          // This speaker is a fifth below the model in every dimension: a mean of 100 is spoken as
          // 80. The shift is consistent, so there is something to learn.
          features[d] = static_cast<std::byte>(means[state * kDim + d] * 4 / 5);
        }
        features[kDim] = std::byte{0};
        // Running totals, with one entry more than there are frames because of the leading 0.
        totals.push_back(totals.back() + 1000);
      }
      // Records carry the frame at which they end, so this one is added after the state's 40
      // frames.
      records.push_back({TagType::State, frames.size(), 0, 1 + state});  // one group state
      records.push_back({TagType::Word, frames.size(), 700 * frames.size(), 7});
    }
  }
  std::size_t GetNbrHypotheses() const override { return 1; }
  std::span<const TagRecord> BorrowHypothesis(std::size_t) const override { return records; }
  std::span<const std::uint32_t> BorrowScoreTotals() const override { return totals; }

  FrameArray frames;
  // These initial values are in place before the constructor's body runs, which reads
  // totals.back() and appends to both.
  std::vector<TagRecord> records = {{}};
  std::vector<std::uint32_t> totals = {0};
};

TEST(SpeakerScoresTest, ScoresImproveWithWhatWasLearnt) {
  std::mt19937 random(1);
  // One component for each state and no weights, so that the means decide the differences between
  // states.
  std::vector<std::uint8_t> means(kStates * kDim), counts(kStates, 1), weights(kStates, 0);
  for (std::uint8_t& mean : means) mean = static_cast<std::uint8_t>(60 + random() % 120);
  // Silence lies far from all the speech, whose values reach 143 at most (179 * 4 / 5).
  std::fill_n(means.begin(), kDim, std::uint8_t{255});
  testing::ModelSpec spec;
  spec.scoreShift = 2;
  spec.featureDim = kDim;
  spec.nbrDirectStates = kStates;
  spec.componentCounts = counts;
  spec.weights = weights;
  spec.means = means;
  spec.adaptedStates = {0, kStates};
  const Ref<AcMod> model = testing::LoadModel(spec);
  const Owned<DistCalc> calculator = DistCalcFactory_Create(model, kTypeOfHeader, nullptr, kMemory);
  const Speech speech(means);

  // The scores of the states that were spoken.
  const auto scores = [&] {
    std::vector<std::uint32_t> result;
    calculator->BeginUse();
    for (std::uint32_t f = 0; f < speech.frames.size(); f++) {
      const auto* const vector = reinterpret_cast<const std::uint8_t*>(speech.frames.ItemN(f));
      calculator->SetFrameFeatures({.vectors = {&vector, 1}, .frameIndex = f});
      // Group state 1 + state, as in the records: frames 0 to 39 are state 1 and ask for 2, frame
      // 199 asks for 6.
      result.push_back(calculator->GetStateScore(f, 1 + 1 + f / kFramesPerState));
    }
    calculator->EndUse();
    return result;
  };
  const std::vector<std::uint32_t> before = scores();
  model->BorrowSpeakerProfile()->Update(&speech, speech.frames, true);
  // The same calculator scores the same frames again, so a change can only come from the profile.
  const std::vector<std::uint32_t> after = scores();
  for (std::uint32_t f = 0; f < before.size(); f++) {
    // Scores are distances, so lower is better; each frame must get below half of what it had.
    EXPECT_LT(after[f], before[f] / 2) << "frame " << f;
  }
  // 10 for each of the 200 frames, so 2000.
  EXPECT_EQ(model->GetSpeakerProfileDataSize(), 10 * speech.frames.size());
  model->LoadSpeakerProfile(nullptr);
  EXPECT_EQ(model->GetSpeakerProfileDataSize(), 0u);
}

}  // namespace
}  // namespace tessal

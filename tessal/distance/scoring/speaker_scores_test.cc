// What a speaker profile is for: the scores of somebody's speech after the model has heard some.
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/speaker_profile.h"
#include "tessal/distance/scoring/dist_calc_factory.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

constexpr std::uint32_t kDim = 24;
constexpr std::uint32_t kStates = 6;  // direct states; state 0 is silence
constexpr std::uint32_t kFramesPerState = 40;
constexpr std::uint32_t kWindow = 4;

// All states but silence, one after the other, each as a word of its own.
struct Speech final : ITagResult {
  // The speaker is at 4/5 of the model's mean in every dimension, so 150 is spoken as 120. One
  // such factor per dimension explains all of the speech, which is what a profile can learn. Each
  // frame has one byte more than the features, set to 0.
  explicit Speech(std::span<const std::uint8_t> means) : frames(kDim + 1, kMemory) {
    for (std::uint32_t state = 1; state < kStates; state++) {
      for (std::uint32_t i = 0; i < kFramesPerState; i++) {
        std::byte* const features = frames.Append();
        for (std::uint32_t d = 0; d < kDim; d++) {
          features[d] = static_cast<std::byte>(means[state * kDim + d] * 4 / 5);
        }
        features[kDim] = std::byte{0};
        // A running total that starts with the 0 in front: entry n belongs to the first n frames
        // and is 1000 * n.
        totals.push_back(totals.back() + 1000);
      }
      // Records carry the frame at which they end. The single group state comes first in the
      // numbering, so direct state 1 has id 2.
      records.push_back({TagType::State, frames.size(), 0, 1 + state});  // one group state
      records.push_back({TagType::Word, frames.size(), 700 * frames.size(), 7});
    }
  }
  std::size_t GetNbrHypotheses() const override { return 1; }
  // The spans refer to members, so the Speech has to outlive whoever borrowed them.
  std::span<const TagRecord> BorrowHypothesis(std::size_t) const override { return records; }
  std::span<const std::uint32_t> BorrowScoreTotals() const override { return totals; }

  FrameArray frames;
  std::vector<TagRecord> records = {{}};
  std::vector<std::uint32_t> totals = {0};
};

class SpeakerScoresTest : public ::testing::Test {
 protected:
  SpeakerScoresTest() {
    std::mt19937 random(testing::Seed(1));
    // From 60 to 179, which 4/5 turns into features from 48 to 143, well inside the range of a
    // byte.
    for (std::uint8_t& mean : means_) mean = static_cast<std::uint8_t>(60 + random() % 120);
    // Silence is moved to 255 in every dimension, far from all that is spoken here.
    std::fill_n(means_.begin(), kDim, std::uint8_t{255});
    spec_.scoreShift = 2;
    spec_.featureDim = kDim;
    spec_.nbrDirectStates = kStates;
    spec_.componentCounts = counts_;
    spec_.weights = weights_;
    spec_.means = means_;
    spec_.adaptedStates = {0, kStates};
    spec_.frontEnd.frameShift = 192;  // 12 ms
  }

  static Owned<DistCalc> NewCalculator(const Ref<AcMod>& model) {
    Owned<DistCalc> calculator = DistCalcFactory_Create(model, kTypeOfHeader, nullptr, kMemory);
    // Has to agree with the number of vectors that Score() hands over for each frame.
    calculator->SetParam(DISTCALC_PARAM_BATCHSIZE, kWindow);
    return calculator;
  }

  // The scores of the states that were spoken.
  static std::vector<std::uint32_t> Score(DistCalc& calculator, const Speech& speech) {
    // One score for each frame, in the order of the frames. The calculator is only borrowed, so a
    // caller can score again with the same one after the profile has changed.
    std::vector<std::uint32_t> result;
    calculator.BeginUse();
    for (std::uint32_t f = 0; f < speech.frames.size(); f++) {
      const std::uint8_t* vectors[kWindow];
      for (std::uint32_t i = 0; i < kWindow; i++) {
        // Near the end the last frame stands in for those that don't exist: frame 198 of 200 gets
        // 198, 199, 199 and 199. The window is thus always full, and no frame is reported as
        // missing.
        vectors[i] = reinterpret_cast<const std::uint8_t*>(
            speech.frames.ItemN(std::min(f + i, speech.frames.size() - 1)));
      }
      calculator.SetFrameFeatures({.vectors = vectors, .frameIndex = f});
      // Matches the ids in the records of Speech: frames 0 to 39 ask for state 2, frames 40 to 79
      // for state 3, and so on up to 6.
      result.push_back(calculator.GetStateScore(f, 1 + 1 + f / kFramesPerState));
    }
    calculator.EndUse();
    return result;
  }

  std::vector<std::uint8_t> means_ = std::vector<std::uint8_t>(kStates * kDim);
  std::vector<std::uint8_t> counts_ = std::vector<std::uint8_t>(kStates, 1);
  std::vector<std::uint8_t> weights_ = std::vector<std::uint8_t>(kStates, 0);
  authoring::ModelSpec spec_;
};

// The same calculator scores before and after, so what was learnt must reach one that already
// exists. Every single frame has to come out at less than half of its old score, not just the
// average.
TEST_F(SpeakerScoresTest, ScoresImproveWithWhatWasLearnt) {
  const Ref<AcMod> model = authoring::LoadModel(spec_);
  const Speech speech(means_);
  const Owned<DistCalc> calculator = NewCalculator(model);
  const std::vector<std::uint32_t> before = Score(*calculator, speech);
  model->BorrowSpeakerProfile()->Update(&speech, speech.frames, true);
  const std::vector<std::uint32_t> after = Score(*calculator, speech);
  for (std::uint32_t f = 0; f < before.size(); f++) {
    EXPECT_LT(after[f], before[f] / 2) << "frame " << f;
  }
  // 200 frames count for 2400. Loading a null profile takes the model back to having heard
  // nothing.
  EXPECT_EQ(model->GetSpeakerProfileDataSize(), 12 * speech.frames.size());
  model->LoadSpeakerProfile(nullptr);
  EXPECT_EQ(model->GetSpeakerProfileDataSize(), 0u);
}

// While threads score with a model, they teach it together what one of them would alone.
TEST_F(SpeakerScoresTest, ThreadsTeachOneModel) {
  constexpr int kThreads = 4, kUtterances = 20;
  const Ref<AcMod> shared = authoring::LoadModel(spec_);
  const Ref<AcMod> own = authoring::LoadModel(spec_);
  const Speech speech(means_);
  const auto listen = [&speech](const Ref<AcMod>& model) {
    for (int i = 0; i < kUtterances; i++) {
      // The scores are dropped. Scoring is here to read the profile while other threads update it.
      Score(*NewCalculator(model), speech);
      model->BorrowSpeakerProfile()->Update(&speech, speech.frames, true);
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; i++) threads.emplace_back([&] { listen(shared); });
  for (std::thread& thread : threads) thread.join();
  for (int i = 0; i < kThreads; i++) listen(own);

  // Compares the archived bytes, so the two profiles must agree exactly and not just closely.
  const auto profile = [](const AcMod& model) {
    MemoryOutputStream out(kMemory);
    model.ArchiveSpeakerProfile(out);
    return std::vector<std::byte>(out.bytes().begin(), out.bytes().end());
  };
  EXPECT_EQ(profile(*shared), profile(*own));
}

}  // namespace
}  // namespace tessal

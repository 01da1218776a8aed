#include "tessal/distance/model/speaker_profile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

constexpr std::uint32_t kDim = 24;
constexpr std::uint32_t kStates = 6;  // direct states; 0 is silence, the others lie in two sets

// A model whose states have one component each, with means far apart.
struct Model {
  explicit Model(std::uint32_t seed = 1, const std::string& identity = "model",
                 MemoryResource* resource = kMemory, std::uint32_t extraOutput = 0) {
    std::mt19937 random(testing::Seed(seed));
    means.resize(kStates * kDim);
    for (std::uint8_t& mean : means) mean = static_cast<std::uint8_t>(60 + random() % 120);
    std::fill_n(means.begin(), kDim, std::uint8_t{255});
    authoring::ModelSpec spec;
    spec.identity = identity;
    spec.featureDim = kDim;
    spec.scoreShift = 2;
    spec.nbrDirectStates = kStates;
    spec.componentCounts = counts;
    spec.weights = weights;
    spec.means = means;
    spec.nbrTransformSets = 2;
    spec.transformSetOfState = {0, 0, 0, 0, 1, 1};
    spec.adaptedStates = {0, kStates};
    spec.frontEnd.extraOutput = extraOutput;
    acMod = authoring::LoadModel(spec, resource);
  }

  // What a profile gets to know; tests may change it.
  SpeakerProfileModel ProfileModel() const {
    SpeakerProfileModel model;
    model.header = &acMod->GetHeader();
    model.spaClasses = &acMod->BorrowSpaClasses();
    model.dependency = acMod->GetDependencyInfo();
    model.distance = [this](auto features, std::uint32_t state, auto nearest) {
      return acMod->ComputeProfileStatistic(features, state, nearest);
    };
    return model;
  }
  SpeakerProfile NewProfile() const { return SpeakerProfile(ProfileModel(), kMemory); }

  std::uint8_t Mean(std::uint32_t state, std::uint32_t d) const { return means[state * kDim + d]; }

  std::vector<std::uint8_t> counts = std::vector<std::uint8_t>(kStates, 1);
  std::vector<std::uint8_t> weights = std::vector<std::uint8_t>(kStates, 0);
  std::vector<std::uint8_t> means;
  Ref<AcMod> acMod;
};

// An utterance in which every word has two states.
class Speech final : public ITagResult {
 public:
  // A word's frames beat the reference by `gain` each: 300 gives a confidence above 9900, 0 one of
  // 4998.
  explicit Speech(const Model& model, std::uint32_t itemSize = kDim + 1)
      : model_(model), frames(itemSize, kMemory) {}

  void AddWord(std::uint32_t firstState, std::uint32_t secondState, std::uint32_t framesPerState,
               double factor, std::int32_t gain = 300) {
    for (const std::uint32_t state : {firstState, secondState}) {
      for (std::uint32_t i = 0; i < framesPerState; i++) {
        std::byte* const item = frames.Append();
        std::fill_n(item, frames.itemSize(), std::byte{0xEE});
        for (std::uint32_t d = 0; d < kDim; d++) {
          item[d] = static_cast<std::byte>(std::lround(model_.Mean(state, d) * factor));
        }
        totals_.push_back(totals_.back() + 1000);
      }
      records_.push_back({TagType::State, frames.size(), 0, 1 + state});  // one group state
    }
    score_ += (frames.size() - lastWordEnd_) * static_cast<std::uint32_t>(1000 - gain);
    records_.push_back({TagType::Word, frames.size(), score_, 7});
    lastWordEnd_ = frames.size();
  }

  std::size_t GetNbrHypotheses() const override { return 1; }
  std::span<const TagRecord> BorrowHypothesis(std::size_t) const override { return records_; }
  std::span<const std::uint32_t> BorrowScoreTotals() const override { return totals_; }

 private:
  const Model& model_;
  std::vector<TagRecord> records_ = {{}};
  std::vector<std::uint32_t> totals_ = {0};
  std::uint32_t score_ = 0;
  std::uint32_t lastWordEnd_ = 0;

 public:
  FrameArray frames;
};

std::vector<std::uint32_t> Transform(const SpeakerProfile& profile) {
  return {profile.FetchTransform().begin(), profile.FetchTransform().end()};
}

TEST(SpeakerProfile, LearnsASpeakersFactors) {
  const Model model;
  SpeakerProfile profile = model.NewProfile();
  EXPECT_EQ(profile.GetSize(), 0u);
  EXPECT_EQ(Transform(profile), std::vector<std::uint32_t>(3 * kDim, 16384));

  Speech first(model);
  first.AddWord(1, 2, 75, 0.8);
  profile.Update(&first, first.frames, true);
  EXPECT_EQ(profile.GetSize(), 150u);
  EXPECT_EQ(profile.FetchTransform()[0], 16384u);  // one frame more is needed

  Speech second(model);
  second.AddWord(4, 4, 1, 1);  // too little of the second set: it gets what all sets tell
  profile.Update(&second, second.frames, true);
  EXPECT_EQ(profile.GetSize(), 152u);
  for (std::uint32_t d = 0; d < 2 * kDim; d++) {
    // 1.1: two fifths of the way to 1 / 0.8. Small features are rounded by up to 1 %, which is 86.
    EXPECT_NEAR(profile.FetchTransform()[d], 18022, d < kDim ? 90 : 400) << d;
  }
  EXPECT_EQ(profile.FetchTransform()[2 * kDim], 16384u);
}

// The factors against floating-point sums over everything that was learnt.
TEST(SpeakerProfile, FactorsFollowTheLeastSquares) {
  std::mt19937 random(testing::Seed(5));
  const auto below = [&random](std::uint32_t limit) {
    return static_cast<std::uint32_t>(random() % limit);
  };
  const Model model(2);
  SpeakerProfile profile = model.NewProfile();
  double meanSquares[2][kDim] = {};
  double featureMean[2][kDim] = {};
  for (int utterance = 0; utterance < 120; utterance++) {
    Speech speech(model, kDim + 7);
    for (int word = 0; word < 4; word++) {
      const std::uint32_t set = below(2);
      const std::uint32_t state = set == 0 ? 1 + below(3) : 4 + below(2);
      const double factor = (set == 0 ? 0.85 : 1.15) + 0.01 * below(8);
      const std::uint32_t length = 100 + below(400);
      speech.AddWord(state, state, length, factor);
      for (std::uint32_t d = 0; d < kDim; d++) {
        const double mean = model.Mean(state, d);
        meanSquares[set][d] += 2 * length * mean * mean;
        featureMean[set][d] += 2 * length * mean * std::lround(mean * factor);
      }
    }
    profile.Update(&speech, speech.frames, false);
  }
  // In the end the sums have passed 2^31 and were halved.
  EXPECT_GT(std::ranges::max(meanSquares[0]), 2147483648.0);
  for (std::uint32_t set = 0; set < 2; set++) {
    for (std::uint32_t d = 0; d < kDim; d++) {
      const double quotient = meanSquares[set][d] / featureMean[set][d];
      EXPECT_NEAR(profile.FetchTransform()[set * kDim + d], 16384 * (2 * quotient + 3) / 5, 80)
          << set << ", " << d;
    }
  }
}

// The rules one after the other: sums in floating point, and a new object for one that is forgotten.
class SlowProfile {
 public:
  explicit SlowProfile(const Model& model) : model_(&model) {}

  // Frames of a state in a word of this confidence.
  struct Part {
    std::uint32_t state;
    std::uint32_t confidence;
    std::vector<std::vector<std::uint8_t>> frames;
  };
  void Update(const std::vector<Part>& utterance, bool adapt) {
    std::vector<std::pair<std::uint32_t, std::vector<std::uint8_t>>> learnt;  // state and frame
    for (const Part& part : utterance) {
      if (part.state == 0 || part.confidence <= 4000) continue;
      for (const std::vector<std::uint8_t>& frame : part.frames) {
        const int reference = Distance(frame, 0), near = Distance(frame, part.state);
        if (adapt && reference > 1.6 * near && sets_[SetOf(part.state)].nbrFrames > 40) {
          Try(frame, part.state, near);
        }
        if (reference > 1.4 * near && part.confidence > 5000) {
          learnt.emplace_back(part.state, frame);
        }
      }
    }
    if (adapt && nbrTried_ > 40) {
      if (balance_ > 0) {
        *this = SlowProfile(*model_);
        return;
      }
      nbrTried_ = balance_ = 0;
    }
    for (const auto& [state, frame] : learnt) {
      for (Set* const set : {&sets_[SetOf(state)], &all_}) {
        ++set->nbrFrames;
        for (std::uint32_t d = 0; d < kDim; d++) {
          const double mean = model_->Mean(state, d);
          set->meanSquares[d] += mean * mean;
          set->featureMean[d] += mean * frame[d];
        }
      }
    }
    for (Set& set : sets_) {
      const Set& source = set.nbrFrames < 10 ? all_ : set;
      for (std::uint32_t d = 0; d < kDim && all_.nbrFrames > 150; d++) {
        const double quotient = source.meanSquares[d] / source.featureMean[d];
        set.factors[d] = (2 * std::clamp(quotient, 0.5, 2.0) + 3) / 5;
      }
    }
  }

  // As stored: what was tried is not.
  void Reload() { nbrTried_ = balance_ = 0; }

  std::uint32_t GetSize() const { return all_.nbrFrames; }
  double& Factor(std::uint32_t set, std::uint32_t d) { return sets_[set].factors[d]; }

 private:
  struct Set {
    std::uint32_t nbrFrames = 0;
    std::vector<double> meanSquares = std::vector<double>(kDim);
    std::vector<double> featureMean = std::vector<double>(kDim);
    std::vector<double> factors = std::vector<double>(kDim, 1);
  };

  static std::uint32_t SetOf(std::uint32_t state) { return state < 4 ? 0 : 1; }
  int Distance(const std::vector<std::uint8_t>& frame, std::uint32_t state) const {
    int sum = 0;
    for (std::uint32_t d = 0; d < kDim; d++) {
      sum += (frame[d] - model_->Mean(state, d)) * (frame[d] - model_->Mean(state, d));
    }
    return sum;
  }
  // Whether the factors bring a frame nearer to its state.
  void Try(std::vector<std::uint8_t> frame, std::uint32_t state, int near) {
    for (std::uint32_t d = 0; d < kDim; d++) {
      frame[d] =
          static_cast<std::uint8_t>(std::min(sets_[SetOf(state)].factors[d] * frame[d], 255.0));
    }
    const int adapted = Distance(frame, state);
    if (adapted < near - 50) balance_--;
    if (adapted > near + 50) balance_++;
    nbrTried_++;
  }

  const Model* model_;
  Set sets_[2], all_;
  int nbrTried_ = 0, balance_ = 0;
};

// Speakers come and go, and what they say is more or less sure.
TEST(SpeakerProfile, FollowsItsRulesFromSpeakerToSpeaker) {
  constexpr std::pair<std::int32_t, std::uint32_t> kGains[] = {
      {300, 9900}, {300, 9900}, {1, 5306}, {0, 4998}, {-300, 100}};  // and their confidences
  const Model model(3);
  std::mt19937 random(testing::Seed(3));
  int nbrForgotten = 0;
  for (int run = 0; run < 20; run++) {
    SpeakerProfile profile = model.NewProfile();
    SlowProfile expected(model);
    double speaker = 1;
    for (int i = 0; i < 60; i++) {
      if (random() % 6 == 0) speaker = 0.7 + 0.1 * (random() % 7);
      Speech speech(model);
      std::vector<SlowProfile::Part> parts;
      for (std::uint32_t word = random() % 4; word > 0; word--) {
        const std::uint32_t states[] = {static_cast<std::uint32_t>(random() % kStates),
                                        static_cast<std::uint32_t>(random() % kStates)};
        const std::uint32_t length = 1 + random() % 12;
        const auto& [gain, confidence] = kGains[random() % std::size(kGains)];
        speech.AddWord(states[0], states[1], length, speaker, gain);
        for (const std::uint32_t state : states) {
          std::vector<std::uint8_t> frame(kDim);
          for (std::uint32_t d = 0; d < kDim; d++) {
            frame[d] = static_cast<std::uint8_t>(std::lround(model.Mean(state, d) * speaker));
          }
          parts.push_back({state, confidence, {length, frame}});
        }
      }
      const bool adapt = random() % 4 != 0;
      if (random() % 8 == 0) {
        MemoryOutputStream out(kMemory);
        profile.Archive(out);
        profile.Load(OpenMemoryReader(out.bytes(), kMemory));
        expected.Reload();
      }
      if (random() % 8 == 0) profile.Update(nullptr, speech.frames, true);
      const std::uint32_t sizeBefore = profile.GetSize();
      profile.Update(&speech, speech.frames, adapt);
      expected.Update(parts, adapt);
      ASSERT_EQ(profile.GetSize(), expected.GetSize()) << run << ", " << i;
      nbrForgotten += profile.GetSize() < sizeBefore;
      for (std::uint32_t k = 0; k < 2 * kDim; k++) {
        double& factor = expected.Factor(k / kDim, k % kDim);
        ASSERT_NEAR(profile.FetchTransform()[k], 16384 * factor, 3)
            << run << ", " << i << ", " << k;
        factor = profile.FetchTransform()[k] / 16384.;  // its last bit can decide what is forgotten
      }
    }
  }
  EXPECT_GT(nbrForgotten, 10);
}

TEST(SpeakerProfile, LearnsOnlyWhatIsSure) {
  const Model model;
  const struct {
    const char* what;
    std::uint32_t state;
    std::int32_t gain;
    std::uint32_t learnt;
  } cases[] = {
      {"sure", 1, 300, 40},         {"just sure enough", 1, 1, 40},  // confidence 5306
      {"not sure enough", 1, 0, 0},                                  // 4998
      {"unsure", 1, -300, 0},       {"direct state 0 is in no set", 0, 300, 0},
  };
  for (const auto& c : cases) {
    SpeakerProfile profile = model.NewProfile();
    Speech speech(model);
    speech.AddWord(c.state, c.state, 20, 1, c.gain);
    profile.Update(&speech, speech.frames, true);
    EXPECT_EQ(profile.GetSize(), c.learnt) << c.what;
  }

  SpeakerProfile profile = model.NewProfile();
  profile.Update(nullptr, FrameArray(kDim, kMemory), true);
  // The hypothesis breaks off before its last word ends, and claims more frames than there are.
  class Broken final : public ITagResult {
   public:
    std::size_t GetNbrHypotheses() const override { return 1; }
    std::span<const TagRecord> BorrowHypothesis(std::size_t) const override { return records; }
    std::span<const std::uint32_t> BorrowScoreTotals() const override { return totals; }
    std::vector<TagRecord> records = {{},
                                      {TagType::State, 50, 0, 2},
                                      {TagType::Word, 50, 0, 1},
                                      {TagType::State, 90, 0, 2},
                                      {TagType::State, 95, 0, 1ull << 40}};
    std::vector<std::uint32_t> totals = std::vector<std::uint32_t>(60, 0);
  } broken;
  for (std::uint32_t i = 0; i < broken.totals.size(); i++) broken.totals[i] = 1000 * i;
  Speech speech(model);
  speech.AddWord(1, 1, 10, 1);
  profile.Update(&broken, speech.frames, true);
  EXPECT_EQ(profile.GetSize(), 20u);
  broken.records[1].endFrame = broken.records[2].endFrame = 15;
  profile.Update(&broken, speech.frames, true);  // no word is there for the last frames
  EXPECT_EQ(profile.GetSize(), 35u);
}

TEST(SpeakerProfile, EachFrameBelongsToOneState) {
  const Model model;
  std::vector<std::uint32_t> states;  // with which the frames are compared, one after the other
  SpeakerProfileModel profileModel = model.ProfileModel();
  profileModel.distance = [&](auto features, std::uint32_t state, auto nearest) {
    if (!nearest.empty()) states.push_back(state);
    return model.acMod->ComputeProfileStatistic(features, state, nearest);
  };
  SpeakerProfile profile(profileModel, kMemory);
  Speech speech(model);
  speech.AddWord(1, 4, 3, 1);
  speech.AddWord(2, 3, 1, 1);
  profile.Update(&speech, speech.frames, false);
  EXPECT_EQ(states, (std::vector<std::uint32_t>{2, 2, 2, 5, 5, 5, 3, 4}));
  EXPECT_EQ(profile.GetSize(), 8u);
}

// They count when they fit their state clearly better than direct state 0: to be learnt from 7 / 5
// on, and to judge the factors from 8 / 5 on. Factors are given up when they are clearly worse.
TEST(SpeakerProfile, LearnsOnlyFromClearFrames) {
  const Model model;
  std::uint32_t reference = 0;  // the distance to direct state 0
  std::uint32_t adapted = 0;    // that to the state, with the profile's factors
  SpeakerProfileModel profileModel = model.ProfileModel();
  profileModel.distance = [&](auto, std::uint32_t state, auto nearest) {
    if (state == 1) return reference;
    return nearest.empty() ? adapted : 50u;
  };
  SpeakerProfile profile(profileModel, kMemory);
  Speech speech(model);
  speech.AddWord(1, 1, 30, 1);
  const struct {
    std::uint32_t reference, adapted;
    std::uint32_t size;
  } steps[] = {{70, 0, 0}, {71, 0, 60}, {80, 101, 120}, {81, 100, 180}, {81, 101, 0}};
  for (const auto& step : steps) {
    reference = step.reference;
    adapted = step.adapted;
    profile.Update(&speech, speech.frames, true);
    EXPECT_EQ(profile.GetSize(), step.size) << step.reference;
  }
}

TEST(SpeakerProfile, LearnsOnlyFromAdaptedStates) {
  const Model model;
  AcModSpaClasses spa = model.acMod->BorrowSpaClasses();
  spa.firstAdapted = 2;
  spa.endAdapted = 4;
  SpeakerProfileModel profileModel = model.ProfileModel();
  profileModel.spaClasses = &spa;
  SpeakerProfile profile(profileModel, kMemory);
  Speech speech(model);
  for (std::uint32_t state = 1; state < kStates; state++) speech.AddWord(state, state, 5, 1);
  profile.Update(&speech, speech.frames, false);
  EXPECT_EQ(profile.GetSize(), 20u);
}

TEST(SpeakerProfile, ParameterSetsMayBeKeptOut) {
  const Model model;
  constexpr std::uint8_t kStarts[] = {0, 12}, kLearnt[] = {1, 0};
  AcModHeader header = model.acMod->GetHeader();
  header.nbrParamSets = 2;
  header.hasParamSetData = true;
  header.paramSetDimStart = kStarts;
  header.paramSetArray4 = kLearnt;
  SpeakerProfileModel profileModel = model.ProfileModel();
  profileModel.header = &header;
  SpeakerProfile profile(profileModel, kMemory);
  Speech speech(model);
  speech.AddWord(1, 2, 100, 0.8);
  profile.Update(&speech, speech.frames, false);
  EXPECT_GT(profile.FetchTransform()[11], 17900u);
  EXPECT_EQ(profile.FetchTransform()[12], 16384u);
}

TEST(SpeakerProfile, TheFrontEndMayKeepTheFirstTwoDimensionsOut) {
  for (const std::uint32_t extraOutput : {0, 1, 2}) {
    const Model model(1, "model", kMemory, extraOutput);
    SpeakerProfile& profile = *model.acMod->BorrowSpeakerProfile();
    Speech speech(model);
    speech.AddWord(1, 2, 100, 0.8);
    profile.Update(&speech, speech.frames, false);
    EXPECT_EQ(profile.FetchTransform()[1] == 16384, extraOutput == 1) << extraOutput;
    EXPECT_GT(profile.FetchTransform()[2], 17900u);
  }
}

// Half and double are the most, and two fifths of the way to there are taken.
TEST(SpeakerProfile, FactorsHaveLimits) {
  const Model model;
  const struct {
    std::uint8_t feature, mean;
    std::uint32_t factor;
  } cases[] = {{250, 126, 13133}, {250, 124, 13107}, {50, 99, 22806}, {50, 101, 22937}};
  for (const auto& c : cases) {
    SpeakerProfileModel profileModel = model.ProfileModel();
    int adapted = 0;
    profileModel.distance = [&](auto features, std::uint32_t state, auto nearest) {
      if (nearest.empty() && state != 1) adapted = features[0];
      const bool hasComponents = state != 3;
      if (hasComponents) std::ranges::fill(nearest, c.mean);
      return state == 1 ? 1000u : 0u;
    };
    SpeakerProfile profile(profileModel, kMemory);
    Speech speech(model);
    speech.AddWord(1, 1, 80, 1);
    speech.AddWord(2, 2, 80, 1);  // state id 3: nothing is near these frames, nothing is learnt
    for (std::uint32_t f = 0; f < speech.frames.size(); f++) {
      std::fill_n(speech.frames.ItemN(f), kDim, f < 160 ? std::byte{c.feature} : std::byte{7});
    }
    profile.Update(&speech, speech.frames, false);
    EXPECT_NEAR(profile.FetchTransform()[0], c.factor, 1) << int{c.mean};
    for (std::uint32_t f = 0; f < speech.frames.size(); f++) {
      std::fill_n(speech.frames.ItemN(f), kDim, std::byte{200});
    }
    profile.Update(&speech, speech.frames, true);
    EXPECT_NEAR(adapted, std::min(200 * c.factor / 16384, 255u), 1);
  }
}

TEST(SpeakerProfile, ForgetsFactorsThatMakeItWorse) {
  const Model model;
  SpeakerProfile profile = model.NewProfile();
  Speech quiet(model);
  quiet.AddWord(1, 2, 100, 0.8);
  profile.Update(&quiet, quiet.frames, true);

  // The same speaker again: the factors help, and are kept.
  profile.Update(&quiet, quiet.frames, true);
  EXPECT_EQ(profile.GetSize(), 400u);

  // Another one, for whom they are wrong. Without `adapt` nobody has tried them.
  Speech loud(model);
  loud.AddWord(1, 2, 100, 1.2);
  profile.Update(&loud, loud.frames, false);
  EXPECT_EQ(profile.GetSize(), 600u);
  profile.Update(&loud, loud.frames, true);
  EXPECT_EQ(profile.GetSize(), 0u);
  EXPECT_EQ(Transform(profile), std::vector<std::uint32_t>(3 * kDim, 16384));

  // It now learns like a new one.
  SpeakerProfile fresh = model.NewProfile();
  for (SpeakerProfile* p : {&profile, &fresh}) p->Update(&loud, loud.frames, true);
  EXPECT_EQ(Transform(profile), Transform(fresh));
}

TEST(SpeakerProfile, IsTheSameAfterArchivingAndLoading) {
  const Model model;
  SpeakerProfile profile = model.NewProfile();
  Speech speech(model);
  speech.AddWord(1, 4, 100, 0.8);
  profile.Update(&speech, speech.frames, false);
  MemoryOutputStream out(kMemory);
  profile.Archive(out);

  SpeakerProfile loaded = model.NewProfile();
  const std::span<const std::uint32_t> view = loaded.FetchTransform();
  const Ref<RandomReader> stream = OpenMemoryReader(out.bytes(), kMemory);
  loaded.Load(stream);
  EXPECT_EQ(loaded.GetSize(), 200u);
  EXPECT_TRUE(std::ranges::equal(view, profile.FetchTransform()));
  // The sums are there too: both go on in the same way.
  Speech more(model);
  more.AddWord(2, 5, 100, 1.1);
  for (SpeakerProfile* p : {&profile, &loaded}) p->Update(&more, more.frames, false);
  EXPECT_EQ(Transform(loaded), Transform(profile));

  loaded.Load(nullptr);
  EXPECT_EQ(loaded.GetSize(), 0u);
}

TEST(SpeakerProfile, TakesItsMemoryFromTheResource) {
  testing::CountingResource memory;
  const Model model(1, "model", &memory);
  Speech speech(model);
  speech.AddWord(1, 4, 100, 0.8);
  MemoryOutputStream out(&memory);
  const std::size_t globalAllocations = testing::GlobalAllocations();
  SpeakerProfile& profile = *model.acMod->BorrowSpeakerProfile();
  const std::size_t allocations = memory.allocations();
  profile.Update(&speech, speech.frames, true);
  EXPECT_EQ(memory.allocations(), allocations);  // learning needs no memory at all
  profile.Archive(out);
  profile.Load(OpenMemoryReader(out.bytes(), &memory));
  EXPECT_EQ(testing::GlobalAllocations(), globalAllocations);
}

TEST(SpeakerProfile, ABadStreamLeavesTheProfile) {
  const Model model;
  SpeakerProfile profile = model.NewProfile();
  Speech speech(model);
  speech.AddWord(1, 4, 100, 0.8);
  profile.Update(&speech, speech.frames, false);
  const std::vector<std::uint32_t> transform = Transform(profile);
  MemoryOutputStream good(kMemory);
  profile.Archive(good);

  const auto load = [&profile](std::span<const std::byte> bytes) {
    profile.Load(OpenMemoryReader(bytes, kMemory));
  };
  const auto stream = [&model](StreamType type, StreamVersion sectionVersion, std::size_t size) {
    MemoryOutputStream out(kMemory);
    BlockStreamWriter writer(out, kMemory, type, 0x10000);
    const Dependency dependency = model.acMod->GetDependencyInfo();
    writer.WriteDependencies({&dependency, 1});
    const std::vector<std::byte> values(size);
    for (const SectionId id : {0x17ac73c0u, 0x17ee695bu, 0x17ac7a74u, 0x17ac7ad5u}) {
      writer.WriteSection(id, sectionVersion, values);
    }
    writer.Close();
    return std::vector<std::byte>(out.bytes().begin(), out.bytes().end());
  };
  EXPECT_THROW(load(stream(0x17ac3471, 0x10000, 8)), DataError);
  EXPECT_THROW(load(stream(0x17ac3470, 0x10001, 8)), VersionError);
  EXPECT_THROW(load(stream(0x17ac3470, 0x10000, 16)), DataError);  // three counts have 12 bytes
  const Model other(1, "other model");
  MemoryOutputStream foreign(kMemory);
  other.NewProfile().Archive(foreign);
  EXPECT_THROW(load(foreign.bytes()), InconsistentError);
  for (std::size_t size = 0; size < good.bytes().size(); size += 13) {
    EXPECT_THROW(load(good.bytes().first(size)), Error) << size;
  }
  EXPECT_EQ(Transform(profile), transform);
  EXPECT_EQ(profile.GetSize(), 200u);

  load(stream(0x17ac3470, 0x10000, 8));  // short sections leave the rest as in an empty profile
  EXPECT_EQ(profile.FetchTransform()[1], 0u);
  EXPECT_EQ(profile.FetchTransform()[2], 16384u);
  EXPECT_EQ(profile.GetSize(), 0u);
}

}  // namespace
}  // namespace tessal

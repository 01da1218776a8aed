/*
 * Checks a loaded model from outside: its states and users, parameters, transcriptions, adaptation
 * and speaker profile. Models are built in memory from a ModelSpec, and expected values come from
 * the same mixtures or from plain loops that compute them again. Many tests hold a second
 * reference, because AddUser throws on a model that has just one. A vector set by one user has to
 * be taken over by another AddUser before the next can be set, and several tests watch the result
 * of AddUser to see whether a vector is waiting.
 */
#include "tessal/distance/model/ac_mod.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/distance/model/speaker_profile.h"
#include "tessal/distance/phones/transcription_converter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::LoadModel;
using authoring::ModelSpec;
using authoring::RandomMixtures;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

Ref<RandomReader> ReaderOf(const MemoryOutputStream& stream) {
  return OpenMemoryReader(stream.bytes(), kMemory);
}

// Three states; the filler group begins with the second.
struct Fixture {
  RandomMixtures mixtures{1, 3, 2, 24};
  ModelSpec spec;

  Fixture() {
    mixtures.FillIn(spec);
    // Direct states count from 1 in a model, so this 2 is state 1 for MeansOf. The adaptation
    // vector of a new model is the first component of that state.
    spec.groups = {{2, 1}};
  }
  std::span<const std::uint8_t> MeansOf(int state) const {
    // A state has two components of 24 bytes, so it begins at 48 * state; for state 1 the result
    // is bytes 48 to 71.
    return std::span(mixtures.means).subspan(48 * state, 24);
  }
};

// Returns a copy sized by the header's featureDim, so it can be compared after the model has moved
// on.
std::vector<std::uint8_t> VectorOf(const Ref<AcMod>& model) {
  std::vector<std::uint8_t> vector(model->GetHeader().featureDim);
  model->CopyAdaptationVector(vector);
  return vector;
}

// One reference is IDLE, a second makes the model SHARED, and a user on top of that makes it
// INUSE. RemoveUser throws in both states without users.
TEST(AcModTest, StateFollowsReferencesAndUsers) {
  const Ref<AcMod> model = LoadModel(Fixture().spec);
  EXPECT_EQ(model->GetState(), ACMOD_STATE_IDLE);
  EXPECT_TRUE(model->IsClosable());
  EXPECT_THROW((void)model->AddUser(), StateError);
  EXPECT_THROW(model->RemoveUser(), StateError);

  const Ref<AcMod> second = model;
  EXPECT_EQ(model->GetState(), ACMOD_STATE_SHARED);
  EXPECT_FALSE(model->IsClosable());
  EXPECT_THROW(model->RemoveUser(), StateError);
  EXPECT_TRUE(model->AddUser());  // takes over the vector of a new model
  EXPECT_EQ(model->GetState(), ACMOD_STATE_INUSE);
  // The first user has already taken over the vector and nobody has set another, so there is
  // nothing new for this one.
  EXPECT_FALSE(model->AddUser());
  // AddUser counts a user even when it returns false, so it takes two calls to get back to SHARED.
  model->RemoveUser();
  model->RemoveUser();
  EXPECT_EQ(model->GetState(), ACMOD_STATE_SHARED);
}

TEST(AcModTest, ModelInUseRefusesWhatWouldDisturbUsers) {
  const Ref<AcMod> model = LoadModel(Fixture().spec);
  const Ref<AcMod> second = model;
  MemoryOutputStream out;
  (void)model->AddUser();
  // The refusal has to come before the first byte is written, as the check of `out` at the end
  // shows. The null readers below are valid arguments without users, so the user alone is the
  // reason for those errors.
  EXPECT_THROW(model->ArchiveAdaptation(out), StateError);
  EXPECT_THROW(model->LoadAdaptation(nullptr), StateError);
  EXPECT_THROW(model->ArchiveSpeakerProfile(out), StateError);
  EXPECT_THROW(model->LoadSpeakerProfile(nullptr), StateError);
  EXPECT_THAT(out.bytes(), IsEmpty());
}

// The parameter works as a switch for bit 0x8000 of the type word; the 3 in the low bits has to
// survive every change.
TEST(AcModTest, TypeFlagFollowsItsParameter) {
  Fixture fixture;
  fixture.spec.type = 0x8003;
  const Ref<AcMod> model = LoadModel(fixture.spec);
  IConfig& config = model->Config();
  const auto flag = [&] { return model->GetHeader().typeWord; };
  EXPECT_EQ(config.GetParam(ACMOD_PRIVPARAM_TYPEFLAG), 1u);
  EXPECT_EQ(flag(), 0x8003);
  // 0x10 has none of the low four bits, so it counts as off and 0x8003 becomes 3. The 8 below has
  // one of them and brings the bit back, though it is not 1.
  config.SetParam(ACMOD_PRIVPARAM_TYPEFLAG, 0x10);  // only the low four bits count
  EXPECT_EQ(flag(), 3);
  config.SetParam(ACMOD_PRIVPARAM_TYPEFLAG, 8);
  EXPECT_EQ(flag(), 0x8003);
  // Switched off before each kind of reset, so that the flag can only come back through the reset
  // itself.
  config.SetParam(ACMOD_PRIVPARAM_TYPEFLAG, 0);
  config.ResetParamToFactorySetting(ACMOD_PRIVPARAM_TYPEFLAG);
  EXPECT_EQ(flag(), 0x8003);
  config.SetParam(ACMOD_PRIVPARAM_TYPEFLAG, 0);
  config.ResetAllParamsToFactorySetting();
  EXPECT_EQ(flag(), 0x8003);
}

TEST(AcModTest, StoredParametersComeBesideTheModelsOwn) {
  Fixture fixture;
  // This parameter is listed for a model that stores no parameters, and is gone below once some
  // are stored.
  EXPECT_THAT(LoadModel(fixture.spec)->Config().ListAllParams(),
              Contains(ACMOD_PRIVPARAM_58578C88));

  // A stored type flag acts on the header while loading: 3 has low bits set, so the type word gets
  // 0x8000, while the parameter itself still reads 3.
  fixture.spec.params = {{0x1234, 5}, {ACMOD_PRIVPARAM_TYPEFLAG, 3}};
  const Ref<AcMod> model = LoadModel(fixture.spec);
  const IConfig& config = model->Config();
  EXPECT_EQ(config.GetParam(0x1234), 5u);
  EXPECT_EQ(config.GetParam(ACMOD_PRIVPARAM_TYPEFLAG), 3u);
  EXPECT_EQ(model->GetHeader().typeWord, 0x8000);
  EXPECT_EQ(config.GetParam(TRANSCONV_PARAM_CACHESIZE), 64000u);
  EXPECT_THAT(config.ListAllParams(), Not(Contains(ACMOD_PRIVPARAM_58578C88)));
  // The stored parameters can be read, and yet the list of supported ones has the cache size
  // alone.
  EXPECT_THAT(config.ListSupportedParams(), ElementsAre(TRANSCONV_PARAM_CACHESIZE));

  // The stored value may differ from the stored factory setting.
  ParamDB stored(kMemory);
  // Adding makes 5 the factory setting and setting makes 6 the value; the binary buffer has to
  // carry both through the stream.
  stored.AddPrivateParam(0x1234, 5, ParameterCheck_NoCheck);
  stored.SetParam(0x1234, 6);
  const Buffer buffer = stored.WriteBinaryBuffer();
  fixture.spec.params = {};
  fixture.spec.rawSections = {{ac_mod_sections::kParams, 0x10000,
                               std::vector(buffer.bytes().begin(), buffer.bytes().end())}};
  const Ref<AcMod> changed = LoadModel(fixture.spec);
  EXPECT_EQ(changed->Config().GetParam(0x1234), 6u);
  EXPECT_EQ(changed->Config().GetFactorySetting(0x1234), 5u);

  fixture.spec.rawSections = {};
  // Unlike the type flag, the cache size may not come from the stored parameters: a model that
  // stores it does not load.
  fixture.spec.params = {{TRANSCONV_PARAM_CACHESIZE, 5}};
  EXPECT_THROW(LoadModel(fixture.spec), DataError);
}

TEST(AcModTest, TranscriptionsFollowTheirParameters) {
  const Ref<AcMod> model = LoadModel({});
  IConfig& config = model->Config();
  // In this default model each letter of "abab" gives one phone.
  const auto nbrPhones = [&model] { return model->FetchTranscriptionUnits("abab")[0].size(); };
  EXPECT_EQ(nbrPhones(), 4u);
  config.SetParam(TRANSCONV_PRIVPARAM_MAXPHONES, 3);
  // The same text was transcribed with four phones just before, so a result kept from then would
  // show here.
  EXPECT_EQ(nbrPhones(), 3u);

  // Too large an entry is refused where the cache is made, and the old size stays.
  config.SetParam(TRANSCONV_PARAM_CACHESIZE, 0);
  config.SetParam(TRANSCONV_PARAM_MAXSTRINGSIZE, 65536);
  EXPECT_THROW(config.SetParam(TRANSCONV_PARAM_CACHESIZE, 64000), LimitError);
  EXPECT_EQ(config.GetParam(TRANSCONV_PARAM_CACHESIZE), 0u);
  EXPECT_EQ(nbrPhones(), 3u);
  // A cache of 64000 was just refused beside strings of 65536, so the reset has to bring the
  // string size back to 20 as well to succeed.
  config.ResetAllParamsToFactorySetting();
  EXPECT_EQ(config.GetParam(TRANSCONV_PARAM_CACHESIZE), 64000u);
  EXPECT_EQ(config.GetParam(TRANSCONV_PARAM_MAXSTRINGSIZE), 20u);
  EXPECT_EQ(nbrPhones(), 4u);
  // One more than the largest signed 32-bit number. It is refused as an argument, unlike the
  // LimitError above.
  EXPECT_THROW(config.SetParam(TRANSCONV_PARAM_CACHESIZE, 0x80000000u), ArgError);
}

TEST(AcModTest, AdaptationVectorGoesFromUserToUser) {
  const Fixture fixture;
  const Ref<AcMod> model = LoadModel(fixture.spec);
  const Ref<AcMod> user = model;
  EXPECT_THAT(VectorOf(model), ElementsAreArray(fixture.MeansOf(1)));
  const std::vector<std::uint8_t> adapted(24, 7);
  // A second reference is not enough to set a vector; there has to be a user.
  EXPECT_THROW(model->SetAdaptationVector(adapted), StateError);

  EXPECT_TRUE(model->AddUser());
  model->SetAdaptationVector(adapted);
  EXPECT_THAT(VectorOf(model), Each(7));
  const std::vector<std::uint8_t> next(24, 8);
  // Written out instead of EXPECT_THROW because the error's code is checked too.
  try {
    model->SetAdaptationVector(next);
    FAIL() << "Nobody has taken over the last one";
  } catch (const InternalError& error) {
    EXPECT_EQ(error.code(), 0x7de65040u);
  }
  // The refused vector of 8s has left the 7s as they were.
  EXPECT_THAT(VectorOf(model), Each(7));
  // Takes over the 7s, which makes room for the next vector.
  EXPECT_TRUE(model->AddUser());
  model->SetAdaptationVector(next);
  EXPECT_THAT(VectorOf(model), Each(8));
}

// In models of such modes a byte stands before the means of a state.
TEST(AcModTest, MeansMayBeginOneByteLater) {
  Fixture fixture;
  fixture.spec.modeWord = 0x100;
  // State 1 begins at byte 48, so the vector is bytes 49 to 72 instead of 48 to 71.
  EXPECT_THAT(VectorOf(LoadModel(fixture.spec)),
              ElementsAreArray(std::span(fixture.mixtures.means).subspan(49, 24)));
}

// `first` is true for one fetch after loading and for one fetch after each store; whoever gets it
// is the one to carry the state on. The data and its version stay readable afterwards.
TEST(AcModTest, FrontEndStateIsNewOnce) {
  const Ref<AcMod> model = LoadModel(Fixture().spec);
  EXPECT_TRUE(model->FetchFrontEndState().first);
  // This is the second fetch: `first` is used up by now, and a new model has no data.
  EXPECT_THAT(model->FetchFrontEndState().data, IsEmpty());
  EXPECT_FALSE(model->FetchFrontEndState().first);
  const std::byte blob[] = {std::byte{1}, std::byte{2}};
  model->StoreFrontEndState(blob, 0x40100);
  const AcMod::FrontEndState state = model->FetchFrontEndState();
  EXPECT_THAT(state.data, ElementsAreArray(blob));
  EXPECT_EQ(state.version, 0x40100u);
  EXPECT_TRUE(state.first);
  EXPECT_FALSE(model->FetchFrontEndState().first);
}

// Lets a user adapt the vector to `value`.
void Adapt(const Ref<AcMod>& model, std::uint8_t value) {
  // AddUser needs a second reference, and the caller may have only one.
  const Ref<AcMod> user = model;
  (void)model->AddUser();
  // The AddUser that follows takes over the vector just set. Afterwards another AddUser returns
  // true only if something has put the vector out anew, as archiving or loading does.
  model->SetAdaptationVector(std::vector<std::uint8_t>(24, value));
  (void)model->AddUser();
  model->RemoveUser();
  model->RemoveUser();
}

TEST(AcModTest, AdaptationIsArchivedAndLoaded) {
  const Fixture fixture;
  const Ref<AcMod> model = LoadModel(fixture.spec);
  const Ref<AcMod> second = model;
  Adapt(model, 9);
  const std::byte blob[] = {std::byte{1}, std::byte{2}, std::byte{3}};
  // The fetch that follows uses up `first`, so the next true one can only come from archiving.
  model->StoreFrontEndState(blob, 0x40100);
  (void)model->FetchFrontEndState();
  MemoryOutputStream out;
  model->ArchiveAdaptation(out);
  // Archiving puts both parts out anew: the next fetch is a first one again, and the next user
  // takes over the vector.
  EXPECT_TRUE(model->FetchFrontEndState().first);
  EXPECT_TRUE(model->AddUser());
  model->RemoveUser();

  // The version comes with the data, also when both have the same size.
  const std::byte other[] = {std::byte{7}, std::byte{7}, std::byte{7}};
  // Three bytes like `blob`, but with other values and an older version, so a load that kept any
  // of it would show below.
  model->StoreFrontEndState(other, 0x40000);
  Adapt(model, 10);
  model->LoadAdaptation(ReaderOf(out));
  EXPECT_THAT(VectorOf(model), Each(9));
  EXPECT_THAT(model->FetchFrontEndState().data, ElementsAreArray(blob));
  EXPECT_EQ(model->FetchFrontEndState().version, 0x40100u);
  // Loading puts the vector out anew, as archiving does.
  EXPECT_TRUE(model->AddUser());
  model->RemoveUser();

  // Afresh.
  model->LoadAdaptation(nullptr);
  // A null reader brings back the vector of a new model and drops the front-end state.
  EXPECT_THAT(VectorOf(model), ElementsAreArray(fixture.MeansOf(1)));
  EXPECT_THAT(model->FetchFrontEndState().data, IsEmpty());

  // Without a front-end state in the stream there is none afterwards.
  MemoryOutputStream withoutState;
  model->ArchiveAdaptation(withoutState);
  // Stored after archiving, so that there is something for the load to remove.
  model->StoreFrontEndState(blob, 0x40100);
  model->LoadAdaptation(ReaderOf(withoutState));
  EXPECT_THAT(model->FetchFrontEndState().data, IsEmpty());
}

TEST(AcModTest, AdaptationThatCannotBeReadChangesNothing) {
  Fixture fixture;
  // Both models have the same mixtures and differ in their identity alone, so that is what the
  // foreign adaptation must fail on.
  fixture.spec.identity = "another model";
  const Ref<AcMod> another = LoadModel(fixture.spec);
  fixture.spec.identity = "this model";
  const Ref<AcMod> model = LoadModel(fixture.spec);
  const Ref<AcMod> user = model;
  const std::byte blob[] = {std::byte{1}};
  model->StoreFrontEndState(blob, 0x40100);
  Adapt(model, 9);

  MemoryOutputStream foreign, profile, good;
  another->ArchiveAdaptation(foreign);
  model->ArchiveSpeakerProfile(profile);
  EXPECT_THROW(model->LoadAdaptation(ReaderOf(foreign)), InconsistentError);
  // A speaker profile is a stream of another type, and is refused as bad data rather than as
  // another model's.
  EXPECT_THROW(model->LoadAdaptation(ReaderOf(profile)), DataError);

  // A front end of the future.
  model->StoreFrontEndState(blob, 0x40300);
  model->ArchiveAdaptation(good);
  (void)model->AddUser();
  // Archiving had put the vector out anew, and the user who just came has used that up. So the
  // false AddUser at the end proves that the failed loads did not put it out again.
  model->RemoveUser();
  // Back to the old version, so that 0x40300 at the end would betray a load that failed halfway.
  model->StoreFrontEndState(blob, 0x40100);
  EXPECT_THROW(model->LoadAdaptation(ReaderOf(good)), VersionError);

  EXPECT_THAT(VectorOf(model), Each(9));
  EXPECT_EQ(model->FetchFrontEndState().version, 0x40100u);
  EXPECT_FALSE(model->AddUser());
}

TEST(AcModTest, SpeakerProfileIsArchivedAndLoaded) {
  const Ref<AcMod> model = LoadModel(Fixture().spec);
  EXPECT_EQ(model->GetSpeakerProfileDataSize(), 0u);
  // Borrowers keep this pointer, so loading, resetting and a failed load must all leave the
  // profile at the same address.
  const SpeakerProfile* const profile = model->BorrowSpeakerProfile();
  ASSERT_NE(profile, nullptr);
  MemoryOutputStream out, adaptation;
  model->ArchiveSpeakerProfile(out);
  model->LoadSpeakerProfile(ReaderOf(out));
  model->LoadSpeakerProfile(nullptr);
  model->ArchiveAdaptation(adaptation);
  EXPECT_THROW(model->LoadSpeakerProfile(ReaderOf(adaptation)), DataError);
  EXPECT_EQ(model->BorrowSpeakerProfile(), profile);
}

// With no feature dimensions there is neither vector nor profile. Resetting the adaptation is
// still allowed, while loading a profile is not supported.
TEST(AcModTest, ModelWithoutFeaturesHasNothingToAdapt) {
  ModelSpec spec;
  spec.featureDim = 0;
  const Ref<AcMod> model = LoadModel(spec);
  const Ref<AcMod> user = model;
  EXPECT_EQ(model->BorrowSpeakerProfile(), nullptr);
  EXPECT_EQ(model->GetSpeakerProfileDataSize(), 0u);
  EXPECT_THAT(model->BorrowAdaptationVector(), IsEmpty());
  EXPECT_NO_THROW(model->LoadAdaptation(nullptr));
  EXPECT_THROW(model->LoadSpeakerProfile(nullptr), NotSupportedError);
  // There is no vector to take over, so even the first user gets false.
  EXPECT_FALSE(model->AddUser());
}

// With values below `limit`: if that is small, many components are equally near.
void CheckProfileStatistic(std::uint32_t seed, std::uint32_t limit) {
  // Two sets, the first of three dimensions; the last state has no components in the second.
  constexpr int kCounts[3][2] = {{2, 3}, {1, 4}, {3, 0}};
  // The same numbers as kCounts in the order the model wants them: state by state, and within a
  // state set by set.
  const std::vector<std::uint8_t> counts = {2, 3, 1, 4, 3, 0};
  // Set 0 has dimensions 0 to 2 and set 1 has 3 to 7; the last entry is the end of both.
  constexpr int kStarts[3] = {0, 3, 8};
  std::mt19937 random(testing::Seed(seed));
  // The first set has 2 + 1 + 3 = 6 components of 3 dimensions, the second 3 + 4 + 0 = 7 of 5,
  // which makes 13 weights.
  std::vector<std::uint8_t> means(6 * 3 + 7 * 5), weights(13);
  for (std::uint8_t& mean : means) mean = static_cast<std::uint8_t>(random() % limit);
  for (std::uint8_t& weight : weights) weight = static_cast<std::uint8_t>(random() % limit);
  ModelSpec spec;
  spec.featureDim = 8;
  spec.nbrDirectStates = 3;
  spec.componentCounts = counts;
  spec.means = means;
  spec.weights = weights;
  spec.paramSets = {{.dimStart = 0}, {.dimStart = 3}};
  const Ref<AcMod> model = LoadModel(spec);

  for (int run = 0; run < 200; run++) {
    std::vector<std::uint8_t> features(8);
    for (std::uint8_t& feature : features) feature = static_cast<std::uint8_t>(random() % limit);
    // Both iterators run once through all the components in stored order, so the loops below must
    // step over each component, also over those that lose.
    auto mean = means.begin();
    auto weight = weights.begin();
    for (int state = 0; state < 3; state++) {
      int expected = 0;
      // The 77s mark what must not be written: for the last state the five places of the second
      // set keep them.
      std::vector<std::uint8_t> expectedMeans(8, 77);
      for (int set = 0; set < 2; set++) {
        // A set without components costs a flat 1000000. The distances of a filled one stay below
        // that, with at most 5 * 255 * 255 = 325125.
        if (kCounts[state][set] == 0) expected += 1000000;
        int best = 1 << 30, bestWeight = 0;
        for (int i = 0; i < kCounts[state][set]; i++, weight++) {
          // A weight counts 80 per unit in the choice, but its share is taken off again from the
          // result. With distances 100 and 250 and weights 2 and 0, the sums are 260 and 250, so
          // the second component wins and adds 250.
          int distance = 80 * *weight;
          const auto component = mean;
          for (int d = kStarts[set]; d < kStarts[set + 1]; d++, mean++) {
            distance += (features[d] - *mean) * (features[d] - *mean);
          }
          // Of equally near components the first one wins, which decides whose means are expected.
          if (distance >= best) continue;
          best = distance;
          bestWeight = *weight;
          std::copy(component, mean, expectedMeans.begin() + kStarts[set]);
        }
        if (best != 1 << 30) expected += best - 80 * bestWeight;
      }
      std::vector<std::uint8_t> nearest(8, 77);
      EXPECT_EQ(model->ComputeProfileStatistic(features, 1 + state, nearest), expected);
      EXPECT_EQ(nearest, expectedMeans);
      // An empty span asks for the number alone, which has to be the same.
      EXPECT_EQ(model->ComputeProfileStatistic(features, 1 + state, {}), expected);
    }
  }
}

TEST(AcModTest, ProfileStatisticIsTheNearestComponents) {
  for (std::uint32_t seed = 0; seed < 5; seed++) {
    // 256 allows every byte value; 2 leaves just 0 and 1, so that ties are frequent.
    CheckProfileStatistic(seed, 256);
    CheckProfileStatistic(seed, 2);
  }
}

// Each user leaves a vector and a front end's state of one value; nobody may ever see half of them.
// Somebody stores and loads both whenever nobody uses the model.
TEST(AcModTest, UsersComeAndGoOnSeveralThreads) {
  const Ref<AcMod> model = LoadModel(Fixture().spec);
  // A new model's vector holds random means. This makes all its values equal, as the check for
  // torn vectors needs from the first round on.
  Adapt(model, 0);
  std::vector<std::thread> threads;
  for (std::uint8_t t = 1; t <= 4; t++) {
    // Each thread holds a reference of its own, without which AddUser would throw.
    threads.emplace_back([t, user = model] {
      for (int i = 0; i < 300; i++) {
        const bool takesOver = user->AddUser();
        const std::vector<std::uint8_t> vector = VectorOf(user);
        EXPECT_THAT(vector, Each(vector[0]));
        const AcMod::FrontEndState state = user->FetchFrontEndState();
        // The low byte of the version tells what the data must be: 0x40003 goes with 300 bytes of
        // value 3. Version, size and contents from different stores would not match.
        const std::uint32_t value = state.version & 0xFF;
        EXPECT_THAT(state.data, AllOf(SizeIs(100 * value), Each(std::byte(value))));
        // Only the thread that got the state first replaces it, and likewise only the one that
        // took over the vector sets a new one; otherwise SetAdaptationVector would throw.
        if (state.first) {
          user->StoreFrontEndState(std::vector<std::byte>(100 * t, std::byte{t}), 0x40000u + t);
        }
        if (takesOver) user->SetAdaptationVector(std::vector<std::uint8_t>(24, t));
        // Each thread asks for a text of its own length, so a mixed-up transcription shows in the
        // number of phones.
        EXPECT_EQ(user->FetchTranscriptionUnits(std::string(t, 'a'))[0].size(), t);
        user->RemoveUser();
      }
    });
  }
  threads.emplace_back([user = model] {
    for (int i = 0; i < 300; i++) {
      try {
        MemoryOutputStream stored(kMemory);
        user->ArchiveAdaptation(stored);
        user->LoadAdaptation(ReaderOf(stored));
      } catch (const StateError&) {  // in use
      }
    }
  });
  for (std::thread& thread : threads) thread.join();
  // The threads' references are gone with them, which leaves the one of this test.
  EXPECT_EQ(model->GetState(), ACMOD_STATE_IDLE);
}

}  // namespace
}  // namespace tessal

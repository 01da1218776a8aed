/*
 * Checks that a loaded model shows the tables it was built from, follows its references and users,
 * and takes its memory from the given resource. The tests fill a ModelSpec, let BuildModel store
 * it and load the bytes back: through Load and a memory reader for the tables and states, through
 * the callbacks of a HostFile for the memory. Expected values are the spec's own or are worked out
 * from it by hand. FullModel combines many tables, so that the memory tests pass through many
 * allocations.
 */
#include "distance/ac_mod.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/allocation_counter.h"
#include "testing/model_builder.h"

namespace tessal {
namespace {

using testing::BuildModel;
using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::IsEmpty;
using testing::ModelSpec;
using testing::RandomMixtures;
using ::testing::SizeIs;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// One resource serves both the reader and the model.
Ref<AcMod> Load(const std::vector<std::byte>& bytes, MemoryResource* resource = kMemory) {
  return AcMod::FromReader(OpenMemoryReader(bytes, resource), resource);
}

TEST(AcModTest, EveryTableIsWhatTheBuilderGot) {
  ModelSpec spec;
  const RandomMixtures mixtures(1, 5, 3, 30);
  mixtures.FillIn(spec);
  spec.scoreOffset = 40000;
  spec.scoreShift = 2;
  spec.modeWord = 4;
  spec.confidenceScale = 900;
  spec.decoderWordA = 77;
  spec.infoStrings = {"German", "16 kHz"};
  spec.phonemeVersion = {3, 1};
  spec.groups = {{3, 5}, {}, {4, 6, 7}};
  spec.groupStates = {{{2, -5, true, false}}, {}, {{0, 100, false, true}, {1, 0, true, true}}};
  spec.fillerGroupState = 2;
  spec.specialGroupState = 1;
  spec.nbrTransformSets = 2;
  spec.transformSetOfState = {0, 1, 0, 1, 1};
  spec.adaptedStates = {2, 9};
  spec.unitTable600 = {9, 8, 7};
  spec.rules = {{" a ", " b b "}};
  const Ref<AcMod> model = Load(BuildModel(spec));

  const AcModHeader& header = model->GetHeader();
  EXPECT_EQ(header.ModelType(), 0);
  EXPECT_EQ(header.scoreOffset, 40000);
  EXPECT_EQ(header.scoreShift, 2);
  EXPECT_EQ(header.modeWord, 4);
  EXPECT_EQ(header.confidenceScale, 900u);
  EXPECT_EQ(header.reservedLimit, 400);
  EXPECT_EQ(header.decoderWordA, 77);
  EXPECT_EQ(header.featureDim, 30u);
  EXPECT_EQ(header.nnElementSize, 1u);
  // The five states with mixtures are followed by the three group states: 5 + 3 = 8.
  EXPECT_EQ(header.NbrStates(), 8u);
  EXPECT_EQ(header.fillerGroupState, 2u);
  EXPECT_EQ(header.specialGroupState, 1u);

  // With three components in each state and 30 features, component offsets grow by 3 and mean
  // offsets by 3 * 30 = 90.
  EXPECT_THAT(header.stateMeanOffsets, ElementsAre(0, 90, 180, 270, 360));
  EXPECT_THAT(header.stateComponentOffsets, ElementsAre(0, 3, 6, 9, 12));
  EXPECT_THAT(header.stateComponentCounts, ElementsAreArray(mixtures.counts));
  EXPECT_THAT(header.means, ElementsAreArray(mixtures.means));
  EXPECT_THAT(header.componentWeights, ElementsAreArray(mixtures.weights));
  EXPECT_THAT(header.precisions, IsEmpty());
  EXPECT_FALSE(header.hasParamSetData);

  EXPECT_THAT(header.GroupMembers(0), ElementsAre(3, 5));
  EXPECT_THAT(header.GroupMembers(1), IsEmpty());
  EXPECT_THAT(header.GroupMembers(2), ElementsAre(4, 6, 7));
  EXPECT_THAT(header.GroupsOf(0), ElementsAre(2));
  EXPECT_THAT(header.GroupsOf(1), IsEmpty());
  EXPECT_THAT(header.GroupsOf(2), ElementsAre(0, 1));
  // Entries of all group states lie in one row. Group state 0 has one entry and group state 1 has
  // none, so those of group state 2 start at 1.
  EXPECT_EQ(header.FirstGroupStateEntry(2), 1u);
  // An entry packs its offset times 4 with its two flags, the first worth 2 and the second 1. So
  // -5 with only the first gives -18, 100 with only the second gives 401, and 0 with both gives 3.
  EXPECT_THAT(header.groupStateOffsets, ElementsAre(-5 * 4 + 2, 100 * 4 + 1, 3));

  const AcModSpaClasses& spa = model->BorrowSpaClasses();
  // States 0 and 2 are both in transform set 0, but state 0 lies before the adapted range and has
  // class 2, while state 2 has class 0. The states of set 1 have class 1 inside the range and
  // outside it.
  EXPECT_THAT(spa.classes, ElementsAre(2, 1, 0, 1, 1));
  EXPECT_EQ(spa.mode, 1u);
  EXPECT_EQ(spa.firstAdapted, 2u);
  EXPECT_EQ(spa.endAdapted, 5u);  // there are no more states

  EXPECT_THAT(model->BorrowUnitTable600(), ElementsAre(9, 8, 7));
  EXPECT_THAT(model->BorrowUnitTable3e07(), IsEmpty());
  const AcModPhonemeSet& phonemes = model->BorrowPhonemeSet();
  EXPECT_EQ(phonemes.nbrSymbols, 3);
  EXPECT_EQ(phonemes.nbrRules, 1);
  EXPECT_EQ(std::string_view(phonemes.symbols.data(), phonemes.symbols.size()),
            std::string_view("a\0b\0#\0", 6));
  // The length is given because the text contains zeros, at the first of which a plain literal
  // would end. It is 4 bytes for the first part with its zero, 2 more zeros, and 6 for the second
  // part: 12.
  EXPECT_EQ(std::string_view(phonemes.rules.data(), phonemes.rules.size()),
            std::string_view(" a \0\0\0 b b \0", 12));
  EXPECT_THAT(model->BorrowSection0a00().secondTable, SizeIs(5));

  EXPECT_EQ(model->GetDependencyInfo().type, 0x10180010u);
  EXPECT_EQ(model->GetDependencyInfo().identity, "test model");
  EXPECT_EQ(model->BorrowInfoStrings(), "German|16 kHz");
  EXPECT_EQ(model->BorrowLanguageInfo().phonemeVersionText, "3.1");
  EXPECT_EQ(model->BorrowLanguageInfo().versionText, "3.0.0");
}

TEST(AcModTest, PackedMixturesAreUnpacked) {
  // Two sets, of one and of two dimensions. State 0 has two components in the first and one in the
  // second, state 1 one in the second. Code 9 has precision 1335 and log variance -2; code 63 has 8
  // and 13; code 0 has 32767 and -17.
  const std::uint8_t counts[] = {2, 1, 0, 1}, weights[] = {20, 1, 7, 0};
  const std::uint8_t means[] = {0xCC, 0, 255, 1, 2, 3}, codes[] = {9, 63, 63, 0, 0, 9};
  ModelSpec spec;
  spec.type = 1;
  spec.featureDim = 3;
  // The sets start at dimensions 0 and 1 of three, so the first covers one dimension and the
  // second two.
  spec.paramSets = {{.dimStart = 0}, {.dimStart = 1}};
  spec.nbrDirectStates = 2;
  spec.componentCounts = counts;
  spec.weights = weights;
  spec.means = means;
  spec.varianceCodes = codes;
  const Ref<AcMod> model = Load(BuildModel(spec));
  const AcModHeader& header = model->GetHeader();
  EXPECT_THAT(header.means, ElementsAreArray(means));
  // There is one precision for each stored mean: two components of one dimension and two of two
  // dimensions make 6.
  EXPECT_THAT(header.precisions, ElementsAre(1335, 8, 8, 32767, 32767, 1335));
  // A constant is the component's weight plus the log variances of its dimensions. The third
  // component has weight 7 and codes 63 and 0, hence 7 + 13 - 17 = 3.
  EXPECT_THAT(header.componentConstants, ElementsAre(20 - 2, 1 + 13, 7 + 13 - 17, 0 - 17 - 2));
  EXPECT_THAT(header.packedMeans, IsEmpty());
  EXPECT_THAT(header.componentWeights, IsEmpty());
}

TEST(AcModTest, StateFollowsReferencesAndUsers) {
  ModelSpec spec;
  const RandomMixtures mixtures(1, 2, 1, 24);
  mixtures.FillIn(spec);
  const Ref<AcMod> model = Load(BuildModel(spec));
  EXPECT_EQ(model->GetState(), ACMOD_STATE_IDLE);
  // A single reference isn't enough to add a user; the same call succeeds below once there is a
  // second one.
  EXPECT_THROW((void)model->AddUser(), StateError);
  EXPECT_THROW(model->RemoveUser(), StateError);

  const Ref<AcMod> second = model;
  EXPECT_EQ(model->GetState(), ACMOD_STATE_SHARED);
  EXPECT_THROW(model->RemoveUser(), StateError);
  EXPECT_TRUE(model->AddUser());  // takes over the vector of a new model
  EXPECT_EQ(model->GetState(), ACMOD_STATE_INUSE);
  EXPECT_FALSE(model->AddUser());
  model->RemoveUser();
  model->RemoveUser();
  // Two users were added, so it takes two removals to leave the state of use. The model is still
  // shared because `second` holds it.
  EXPECT_EQ(model->GetState(), ACMOD_STATE_SHARED);
}

// A network of one layer: five outputs from 26 features.
struct SmallNetwork {
  std::vector<std::int16_t> weights = std::vector<std::int16_t>(5 * 26, 3);
  std::vector<std::int32_t> biases = {1, 2, 3, 4, 5};

  void FillIn(ModelSpec& spec) const {
    spec.type = 2;
    spec.featureDim = 26;
    spec.nbrDirectStates = 7;
    spec.networkInfo = NNInfo{};
    spec.networkLayers = {{26, 5, NNActivation::Linear, 4, weights, biases}};
    // The map has an entry for each of the seven direct states, while the lists hold numbers below
    // five, the number of outputs.
    spec.nnMap = {10, 20, 30, 40, 50, 60, 70};
    spec.nnLists = {{0, 4}, {3}};
  }
};

TEST(AcModTest, NetworkModelKeepsItsMaps) {
  const SmallNetwork network;
  ModelSpec spec;
  network.FillIn(spec);
  const Ref<AcMod> model = Load(BuildModel(spec));
  const AcModHeader& header = model->GetHeader();
  ASSERT_NE(header.network, nullptr);
  EXPECT_EQ(header.network->GetOutputDim(), 5u);
  EXPECT_THAT(header.network->layers()[0].biases, ElementsAreArray(network.biases));
  EXPECT_EQ(header.nnElementSize, 1u);
  EXPECT_THAT(header.nnMap, ElementsAreArray(spec.nnMap));
  // The size is asserted, not just expected, because the next lines index the lists.
  ASSERT_THAT(header.nnLists, SizeIs(2));
  EXPECT_THAT(header.nnLists[0], ElementsAre(0, 4));
  EXPECT_THAT(header.nnLists[1], ElementsAre(3));
}

// A model that has everything.
std::vector<std::byte> FullModel(std::uint16_t type) {
  const SmallNetwork network;
  const RandomMixtures mixtures(type, 7, 4, 26);
  ModelSpec spec;
  spec.type = type;
  // Both branches describe seven states of 26 features, so the tables below suit either kind.
  if (type == 2) {
    network.FillIn(spec);
  } else {
    mixtures.FillIn(spec);
  }
  spec.nbrTransformSets = 2;
  spec.adaptedStates = {1, 7};
  // The two group states are numbered 7 and 8, after the seven direct ones, so 8 is the highest
  // member possible.
  spec.groups = {{2, 3, 4}, {5, 6, 7, 8}};
  spec.groupStates = {{{0}}, {{1}, {0}}};
  spec.unitTable600 = {1, 2, 3};
  spec.phones = {"a", "b", "c", "#"};
  spec.params = {{0x12345678, 9}};
  return BuildModel(spec);
}

// A file of the host that counts how often it is closed.
struct HostFile {
  std::span<const std::byte> bytes;
  std::size_t position = 0;
  int closed = 0;

  // The functions capture nothing and find their file through `user`, so the HostFile must stay in
  // place while the stream is open.
  static StreamCallbacks Callbacks() {
    return {
        [](void* to, std::size_t size, std::size_t count, void* user) -> std::size_t {
          auto& file = *static_cast<HostFile*>(user);
          // Only whole elements are read: with 10 bytes left and a size of 4, the count becomes 2
          // and two bytes remain.
          count = std::min(count, (file.bytes.size() - file.position) / size);
          std::copy_n(file.bytes.data() + file.position, count * size, static_cast<std::byte*>(to));
          file.position += count * size;
          return count;
        },
        [](void* user, std::int64_t offset, int origin) {
          auto& file = *static_cast<HostFile*>(user);
          const std::size_t starts[] = {0, file.position, file.bytes.size()};
          // A negative offset wraps around as an unsigned number and the sum wraps back: from 10,
          // an offset of -4 leads to 6. A target before the start stays huge, so the check below
          // refuses it and the position is kept.
          const std::size_t to = starts[origin] + static_cast<std::size_t>(offset);
          if (to > file.bytes.size()) return -1;
          file.position = to;
          return 0;
        },
        [](void*) { return 0; }, [](void* user) { return static_cast<HostFile*>(user)->closed++; }};
  }
};

TEST(AcModTest, AllMemoryComesFromTheGivenResource) {
  for (const std::uint16_t type : {0, 1, 2}) {
    const std::vector<std::byte> bytes = FullModel(type);
    testing::CountingResource memory;
    // Taken after the model's bytes are built, so that their allocations don't count.
    const std::size_t before = testing::GlobalAllocations();
    {
      HostFile file{bytes};
      const Ref<AcMod> model = AcMod::FromStream(HostFile::Callbacks(), &file, &memory);
      // The stream is closed once loading is done, while the model still lives.
      EXPECT_EQ(file.closed, 1);
    }
    EXPECT_EQ(testing::GlobalAllocations(), before);
    // Without this, a resource that was never asked would pass the check below.
    EXPECT_GT(memory.allocations(), 0u);
    EXPECT_EQ(memory.bytesInUse(), 0u);
  }
}

TEST(AcModTest, RunningOutOfMemoryLeavesNothingBehind) {
  const std::vector<std::byte> bytes = FullModel(2);
  bool loaded = false;
  // Each pass lets one more allocation succeed, so that loading fails at a later one each time,
  // until it needs no more than it gets.
  for (std::size_t enough = 0; !loaded; enough++) {
    testing::CountingResource memory;
    memory.FailAfter(enough);
    HostFile file{bytes};
    try {
      // The returned reference is dropped at once, so the memory must be free again even after the
      // pass that succeeds.
      AcMod::FromStream(HostFile::Callbacks(), &file, &memory);
      loaded = true;
    } catch (const std::bad_alloc&) {
    }
    // The first bad pass ends the test, and `enough` tells at which allocation it happened.
    ASSERT_EQ(file.closed, 1) << enough;
    ASSERT_EQ(memory.bytesInUse(), 0u) << enough;
  }
}

}  // namespace
}  // namespace tessal

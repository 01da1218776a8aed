// Loading acoustic models that are damaged, or for which the memory does not suffice: an error or a
// valid model, never anything else, and nothing left behind.
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::ModelSpec;

// For the undamaged model, whose use of memory is not measured.
MemoryResource* const kMemory = std::pmr::new_delete_resource();

// A tree that asks something and has two roots for a phone.
struct AskingTree : PhoneticTree {
  // The base refers to the arrays below, also after it has been copied into a ModelSpec. The
  // AskingTree must therefore live until the model is built.
  AskingTree() {
    nbrPhones = 2;
    nbrQuestions = 3;
    nbrRootsPerPhone = 2;
    anyPhone = 2;
    treesPerPhone = trees_;
    answers = answers_;
    roots = roots_;
    nodes = nodes_;
  }
  // Phone 0 has two trees, with roots 0 and 3. Phones 1 and 2 have one each, with roots 5 and 6;
  // the 0 after each of these fills the unused place.
  std::uint8_t trees_[3] = {2, 1, 1}, answers_[9] = {1, 0, 0, 0, 1, 0, 1, 0, 1};
  std::uint32_t roots_[6] = {0, 3, 5, 0, 6, 0};
  // The leaves name units 2 to 6. These are the five direct states of SmallModel(), which follow
  // its group states 0 and 1.
  PhoneticTreeNode nodes_[7] = {{-1, 0, 0, 1, 2},  {-128, 0, 2, 1, 0}, {-128, 0, 3, 2, 0},
                                {0, 0, 2, 1, 2},   {-128, 0, 4, 1, 0}, {-128, 0, 5, 1, 0},
                                {-128, 0, 6, 1, 0}};
};

std::vector<std::byte> SmallModel(std::uint16_t type) {
  const AskingTree tree;
  ModelSpec spec;
  spec.type = type;
  spec.nbrTransformSets = 2;
  spec.adaptedStates = {1, 5};
  // The groups divide the direct states, 2 to 6, among them.
  spec.groups = {{2, 3, 4}, {5, 6}};
  spec.groupStates = {{{.group = 0}}, {{.group = 1}, {.group = 0, .offset = 9}}};
  spec.tree = tree;
  spec.wordPhones = {1, 2, 3};
  spec.rules = {{" # # ", " # "}, {" a b ", " b "}};
  spec.params = {{0x12345678, 9}};

  // The tables stand outside the branches, so that they still exist when BuildModel() reads the
  // spec.
  const authoring::RandomMixtures mixtures(type, 5, 3, 24);
  const std::vector<std::int16_t> weights(4 * 24, 3);
  const std::vector<std::int32_t> biases(4, 100);
  const std::vector<std::uint8_t> counts(2 * 5, 1);
  if (type == 2) {
    spec.nbrDirectStates = 5;
    spec.networkInfo = NNInfo{.batchSize = 4};
    spec.networkLayers = {{24, 4, NNActivation::Linear, 4, weights, biases}};
    spec.nnLists = {{0, 3}};
  } else {
    mixtures.FillIn(spec);
  }
  // This comes after FillIn(), so that these counts are the ones that stay: one component for each
  // of 5 states in each of 2 sets. The sets take dimensions 0 to 7 and 8 to 23.
  if (type == 3) {  // several parameter sets
    spec.componentCounts = counts;
    spec.paramSets = {{.dimStart = 0}, {.dimStart = 8, .mode = 2}};
  }
  return authoring::BuildModel(spec);
}

void Score(const Ref<AcMod>& model, MemoryResource* memory) {
  const AcModHeader& header = model->GetHeader();
  const std::uint32_t frameSize = header.featureDim * header.nnElementSize;
  // Declared before the proxy, which gets its address, and so destroyed after it.
  FrameArray frames(frameSize + 1, memory);
  std::vector<const std::uint8_t*> vectors;
  for (int i = 0; i < 24; i++) {
    std::byte* const frame = frames.Append();
    std::fill_n(frame, frameSize + 1, std::byte(90 + i));
    vectors.push_back(reinterpret_cast<const std::uint8_t*>(frame));
  }
  DistCalcProxy proxy(false, &frames, memory);
  proxy.AttachAcMod(model);
  proxy.BeginUse();
  ScoreSource& source = proxy.GetScoreCallbacks();
  const std::size_t window = source.GetBatchSize();
  for (std::uint32_t frame = 0; frame < 3; frame++) {
    // The window moves on by one vector with each frame. With this flag, DistCalc computes the
    // bests of the groups and records them, and does not replay earlier ones.
    source.SetFrameFeatures({.vectors = std::span(vectors).subspan(frame, window),
                             .frameIndex = frame,
                             .flags = kFrameRecording});
    for (std::uint32_t state = 0; state < source.GetStateCount(); state++) {
      source.GetStateScore(frame, state);
    }
  }
  proxy.EndUse();
}

// Whatever may read the tables does so. Refusals are fine.
void Use(const Ref<AcMod>& model, MemoryResource* memory) {
  const AcModHeader& header = model->GetHeader();
  const PhoneticTree& tree = model->BorrowPhoneticTree();
  std::pmr::vector<UnitId> units(memory);
  // Goes by the length of the table itself, as in a damaged model another number might not agree
  // with it.
  for (PhoneId phone = 0; phone < tree.treesPerPhone.size(); phone++) {
    const PhoneId phones[] = {phone, phone};
    for (const std::uint8_t flags : {0, 3}) {
      try {
        // Caught for each call, so that one refusal doesn't keep the other flags and phones from
        // being tried. An error from a call outside these blocks ends Use() and is caught by the
        // test.
        tree.MapPhonesToUnitsInContext(phones, 0, 0xFFFF, flags, units, nullptr);
      } catch (const Error&) {
      }
    }
    for (std::uint8_t position = 0; position < tree.treesPerPhone[phone]; position++) {
      tree.LookupTreeUnitEx(phone, position, units);
    }
  }
  // A tree that was accepted must not lead to a state that the model doesn't have.
  for (const UnitId unit : units) ASSERT_LT(unit, header.NbrStates());

  const std::vector<std::uint8_t> features(header.featureDim, 100);
  std::vector<std::uint8_t> nearest(header.featureDim);
  // Direct states are numbered after the group states, which have groups in place of components.
  for (std::uint32_t state = header.nbrGroupStates; state < header.NbrStates(); state++) {
    model->ComputeProfileStatistic(features, state, nearest);
  }
  model->CreateFxNNSectionsCopy();
  model->LoadAdaptation(nullptr);
  try {
    model->FetchTranscriptionUnits("a'b#a_b");
  } catch (const Error&) {
  }
  try {
    Score(model, memory);
  } catch (const Error&) {
  }
}

// Cuts the file, flips bits, or overwrites a number, often with one at the end of its range.
std::vector<std::byte> Damage(std::vector<std::byte> bytes, unsigned seed) {
  std::mt19937 random(testing::Seed(seed));
  if (seed % 16 == 0) {
    // The new size is below the old one and may be 0.
    bytes.resize(random() % bytes.size());
  } else if (seed % 2 == 0) {
    const std::size_t width = std::size_t{1} << random() % 3;
    const auto any = static_cast<std::uint32_t>(random());
    const std::uint32_t values[] = {0, 0xFFFFFFFF, 0x7FFFFFFF, any % 300, any};
    // A multiple of the width, with room for the whole number: in 1001 bytes, one of width 4
    // begins at 996 at the latest.
    const std::size_t at = random() % (bytes.size() / width) * width;
    std::memcpy(bytes.data() + at, &values[random() % 5], width);
  } else {
    // One to three flips: the loop also runs for 0.
    for (int flips = random() % 3; flips >= 0; flips--) {
      bytes[random() % bytes.size()] ^= std::byte(1u << random() % 8);
    }
  }
  return bytes;
}

// A file of the host that counts how often it is closed.
struct HostFile {
  std::span<const std::byte> bytes;
  std::size_t position = 0;
  int closed = 0;
  int readsLeft = 1 << 30;  // then it can't be read any more

  static StreamCallbacks Callbacks() {
    return {[](void* to, std::size_t size, std::size_t count, void* user) -> std::size_t {
              auto& file = *static_cast<HostFile*>(user);
              // Counts before it reads: with readsLeft at 2, two reads succeed and the third
              // fails. The count is then negative, by which the error callback tells a failure
              // from the end of the file.
              if (--file.readsLeft < 0) return 0;
              count = std::min(count, (file.bytes.size() - file.position) / size);
              std::copy_n(file.bytes.data() + file.position, count * size,
                          static_cast<std::byte*>(to));
              file.position += count * size;
              return count;
            },
            [](void* user, std::int64_t offset, int origin) {
              auto& file = *static_cast<HostFile*>(user);
              // Indexed by origin, in the usual order of SEEK_SET, SEEK_CUR and SEEK_END.
              const std::size_t starts[] = {0, file.position, file.bytes.size()};
              // A negative offset works by wrapping around: from 10, an offset of -4 gives 6. A
              // target before the start becomes a huge number and is refused below.
              const std::size_t to = starts[origin] + static_cast<std::size_t>(offset);
              if (to > file.bytes.size()) return -1;
              file.position = to;
              return 0;
            },
            [](void* user) { return static_cast<HostFile*>(user)->readsLeft < 0 ? 1 : 0; },
            [](void* user) { return static_cast<HostFile*>(user)->closed++; }};
  }
};

class AcModDamageTest : public ::testing::TestWithParam<std::uint16_t> {};

TEST_P(AcModDamageTest, EndsInAnErrorOrInAValidModel) {
  const std::vector<std::byte> good = SmallModel(GetParam());
  constexpr std::size_t kLargeAllocation = 1 << 20;
  // Nothing below is refused before there is any damage.
  EXPECT_NO_THROW(Score(AcMod::FromReader(OpenMemoryReader(good, kMemory), kMemory), kMemory));
  // Shows that the test doesn't pass merely because every file is refused.
  int loaded = 0;
  for (unsigned seed = 0; seed < 3000; seed++) {
    SCOPED_TRACE(seed);
    const std::vector<std::byte> bad = Damage(good, seed);
    testing::CountingResource memory;
    HostFile file{bad};
    try {
      // The model lives inside the try block, so it is gone before the check that no bytes are in
      // use.
      const Ref<AcMod> model = AcMod::FromStream(HostFile::Callbacks(), &file, &memory);
      // What is learnt of speakers takes 28 bytes for each dimension in each set of states.
      const std::size_t nbrFactors =
          (model->BorrowSpaClasses().NbrSets() + 1) * model->GetHeader().featureDim;
      // Damage can raise the number of dimensions: with 65535, a single set already takes
      // 1,834,980 bytes, more than the fixed part of the limit.
      ASSERT_LT(memory.peakBytes(), kLargeAllocation + 28 * nbrFactors);
      loaded++;
      Use(model, &memory);
    } catch (const Error&) {
    }
    ASSERT_LT(memory.peakBytes(), 16 * kLargeAllocation);
    ASSERT_EQ(memory.bytesInUse(), 0u);
    // Loading closes the file exactly once, whether it succeeds or throws.
    ASSERT_EQ(file.closed, 1);
  }
  // Most bits are those of means or weights.
  EXPECT_GT(loaded, 300);
}

INSTANTIATE_TEST_SUITE_P(Types, AcModDamageTest, ::testing::Values(0, 1, 2, 3));

TEST(AcModMemoryTest, AllMemoryComesFromTheGivenResource) {
  for (const std::uint16_t type : {0, 1, 2}) {
    const std::vector<std::byte> bytes = SmallModel(type);
    testing::CountingResource memory;
    // Read after the bytes exist, as they come from the global heap. The inner scope then covers
    // loading and releasing the model.
    const std::size_t before = testing::GlobalAllocations();
    {
      HostFile file{bytes};
      const Ref<AcMod> model = AcMod::FromStream(HostFile::Callbacks(), &file, &memory);
      EXPECT_EQ(file.closed, 1);
    }
    EXPECT_EQ(testing::GlobalAllocations(), before);
    // Without this, a model that took nothing from the resource would pass too.
    EXPECT_GT(memory.allocations(), 0u);
    EXPECT_EQ(memory.bytesInUse(), 0u);
  }
}

// Lets memory or file fail at every point at which they can.
TEST(AcModMemoryTest, FailuresHalfWayLeaveNothingBehind) {
  const std::vector<std::byte> bytes = SmallModel(2);
  for (const bool fileFails : {false, true}) {
    bool loaded = false;
    // Allows one more success each time, from none on, so that every step that can fail is the
    // failing one once, until the load gets through.
    for (int enough = 0; !loaded; enough++) {
      testing::CountingResource memory;
      HostFile file{bytes};
      if (fileFails) {
        file.readsLeft = enough;
      } else {
        memory.FailAfter(static_cast<std::size_t>(enough));
      }
      try {
        // The result is dropped at once, so no bytes may remain in use after a success either.
        AcMod::FromStream(HostFile::Callbacks(), &file, &memory);
        loaded = true;
      } catch (const std::bad_alloc&) {
        // Each kind of failure has to arrive as its own exception; one of another type would
        // escape and fail the test.
        ASSERT_FALSE(fileFails);
      } catch (const CallbackError&) {
        ASSERT_TRUE(fileFails);
      }
      ASSERT_EQ(file.closed, 1) << enough;
      ASSERT_EQ(memory.bytesInUse(), 0u) << enough;
      // A load that gets through with 20 successes or fewer would mean that the limit has no
      // effect.
      ASSERT_TRUE(!loaded || enough > 20);
    }
  }
}

}  // namespace
}  // namespace tessal

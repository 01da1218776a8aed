// The C interface, as a host calls it.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/api/distance_computation.h"
#include "tessal/distance/api/share_record.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/tessal.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::ModelSpec;
using authoring::RandomMixtures;

constexpr std::uint32_t kDim = 24;
// 24 components of one byte and the flag byte behind them make 25.
constexpr std::uint32_t kFeatureBytes = kDim + 1;
constexpr std::uint32_t kStates = 41;  // one group state, 40 direct states

std::vector<std::byte> MixtureModel(std::uint16_t type) {
  ModelSpec spec;
  spec.type = type;
  const RandomMixtures mixtures(1, kStates - 1, 3, kDim);
  mixtures.FillIn(spec);
  spec.scoreShift = type == 1 ? 2 : 4;
  return authoring::BuildModel(spec);
}

// A model whose scores come from a network of three layers, and the same scores in floating point.
class NetworkModel {
 public:
  static constexpr std::uint32_t kLists = 3;
  // 41 states less the group state and 3 lists leave 37 outputs. Each output is a direct state,
  // and so is each list.
  static constexpr std::uint32_t kOutputs = kStates - 1 - kLists;

  // Weights, biases and map are drawn once and kept, so that Build and ScoresOf work with the same
  // numbers.
  explicit NetworkModel(NNType inputType) : inputType_(inputType) {
    std::mt19937 random(testing::Seed(8));
    std::uint32_t inputs = kDim;
    for (const std::uint32_t outputs : {20u, 25u, kOutputs}) {
      Layer layer;
      for (std::uint32_t i = 0; i < inputs * outputs; ++i) {
        // From -200 to 200. The cast comes before the subtraction, which would otherwise be
        // unsigned and wrap below zero.
        layer.weights.push_back(static_cast<std::int16_t>(random() % 401) - 200);
      }
      // The unsigned difference may wrap, but storing it in 32 signed bits restores it: a
      // remainder of 0 becomes -10000.
      for (std::uint32_t i = 0; i < outputs; ++i) layer.biases.push_back(random() % 20000 - 10000);
      layers_.push_back(layer);
      // The outputs of one layer are the inputs of the next: 24, 20, 25, 37.
      inputs = outputs;
    }
    // One value from 300 to 599 for each direct state, first those of the 37 outputs, then those
    // of the 3 lists.
    for (std::uint32_t j = 0; j < kOutputs + kLists; ++j) map_.push_back(300 + random() % 300);
  }

  std::vector<std::byte> Build() const {
    ModelSpec spec;
    spec.type = 2;
    spec.featureDim = kDim;
    spec.nbrDirectStates = kOutputs + kLists;
    spec.networkInfo = NNInfo{.identity = 1, .inputType = inputType_};
    std::uint32_t inputs = kDim;
    for (const Layer& layer : layers_) {
      const auto outputs = static_cast<std::uint32_t>(layer.biases.size());
      spec.networkLayers.push_back(
          {inputs, outputs, Activation(layer), kShift, layer.weights, layer.biases});
      inputs = outputs;
    }
    spec.nnMap = map_;
    spec.nnLists = lists_;
    return authoring::BuildModel(spec);
  }

  // 24 * 1 + 1 = 25 bytes for U8, 24 * 2 + 1 = 49 for I16.
  std::uint64_t featureBytes() const { return kDim * GetSizeOfNNType(inputType_) + 1; }

  // The scores of the direct states.
  std::vector<Score> ScoresOf(const std::vector<std::uint8_t>& features) const {
    std::vector<double> values(kDim);
    for (std::uint32_t i = 0; i < kDim; ++i) {
      // Components of 16 bits have their low byte first: 0x40 and 0xFF make 0xFF40, which is -192
      // once it is signed.
      values[i] = inputType_ == NNType::U8
                      ? features[i]
                      : static_cast<std::int16_t>(features[2 * i] | features[2 * i + 1] << 8);
    }
    for (const Layer& layer : layers_) values = Forward(layer, values);

    std::vector<double> scores;
    for (std::uint32_t j = 0; j < kOutputs; ++j) {
      // An output is added to its map value and held between 0 and 1020: 400 and 700 give 1020,
      // 400 and -500 give 0.
      scores.push_back(std::clamp(map_[j] + values[j], 0.0, 1020.0));
    }
    for (std::uint32_t i = 0; i < kLists; ++i) {
      double best = 1e9;
      // Compares the units of a list without their own map values, but after clamping. With map
      // 400, an output of 700 counts as 1020 - 400 = 620. An empty list keeps 1e9 and so ends at
      // 1020.
      for (const std::uint16_t unit : lists_[i]) best = std::min(best, scores[unit] - map_[unit]);
      scores.push_back(std::clamp(map_[kOutputs + i] + best, 0.0, 1020.0));
    }
    // The values are whole numbers already, since Forward rounds them, so the conversion to Score
    // loses nothing.
    return {scores.begin(), scores.end()};
  }

 private:
  static constexpr std::uint32_t kShift = 9;
  struct Layer {
    std::vector<std::int16_t> weights;
    std::vector<std::int32_t> biases;
  };
  NNActivation Activation(const Layer& layer) const {
    // Tells the last layer by its address. Callers must pass a reference into layers_; a copy
    // would count as an inner layer.
    return &layer == &layers_.back() ? NNActivation::Linear : NNActivation::Relu;
  }
  std::vector<double> Forward(const Layer& layer, const std::vector<double>& inputs) const {
    std::vector<double> outputs;
    for (std::size_t o = 0; o < layer.biases.size(); ++o) {
      double sum = layer.biases[o];
      for (std::size_t i = 0; i < inputs.size(); ++i) {
        // Weights lie output by output: those of output 2 in a layer of 24 inputs begin at 48.
        sum += inputs[i] * layer.weights[o * inputs.size() + i];
      }
      // Divides by 512 and rounds to the nearest whole number, halves upwards: 768 gives floor(1.5
      // + 0.5) = 2, -768 gives floor(-1.5 + 0.5) = -1.
      const double value = std::floor(sum / (1 << kShift) + 0.5);
      // Values are held in the range of 16 signed bits, and Relu raises the lower end to 0.
      const double least = Activation(layer) == NNActivation::Relu ? 0 : -32768;
      outputs.push_back(std::clamp(value, least, 32767.0));
    }
    return outputs;
  }

  NNType inputType_;
  std::vector<Layer> layers_;
  std::vector<std::uint16_t> map_;
  // A list of one unit, one of several and an empty one. The units are indices of outputs and must
  // stay below 37.
  const std::vector<std::vector<std::uint16_t>> lists_ = {{3}, {0, 7, 29}, {}};
};

// The parameter of HandleTest arrives here. The network takes U8, so that vectors of kFeatureBytes
// fit models of all three types.
std::vector<std::byte> ModelOfType(std::uint16_t type) {
  return type == 2 ? NetworkModel(NNType::U8).Build() : MixtureModel(type);
}

// A file that is gone after the test.
class TempFile {
 public:
  explicit TempFile(std::span<const std::byte> content)
      : path_(std::filesystem::temp_directory_path() /
              ("tessal_exports_test_" + std::to_string(std::random_device()()))) {
    // The stream closes at the end of the constructor, so the content is complete in the file
    // before a test opens it.
    std::ofstream file(path_, std::ios::binary);
    file.write(reinterpret_cast<const char*>(content.data()),
               static_cast<std::streamsize>(content.size()));
  }
  // A file that is still open can't be removed on Windows.
  ~TempFile() { EXPECT_TRUE(std::filesystem::remove(path_)); }

  std::string path() const { return path_.string(); }

 private:
  std::filesystem::path path_;
};

std::size_t OpenFiles() {
#ifdef _WIN32
  return 0;  // see TempFile
#else
  // The descriptor that this iteration opens is counted too. Only the comparison of two results
  // means something, not the number itself.
  return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
#endif
}

// The memory of a host who keeps account of it, and may run out of it.
class HostAccount {
 public:
  // The lambdas capture nothing, so they convert to plain function pointers, and the account comes
  // back to them as `user`. It must therefore outlive each handle made with this allocator and
  // must not move. The function that takes a block and a size gives null every time.
  OOCAllocator allocator() {
    return {
        [](void* user, std::size_t size) { return Self(user)->Malloc(size); },
        [](void* user, std::size_t count, std::size_t size) {
          void* const block = Self(user)->Malloc(count * size);
          return block == nullptr ? nullptr : std::memset(block, 0, count * size);
        },
        [](void*, void*, std::size_t) -> void* { return nullptr; },
        [](void* user, void* block) { Self(user)->Free(block); },
        this,
    };
  }
  std::size_t blocksOut() const { return blocks_.size(); }
  std::size_t calls() const { return calls_; }
  // Lets this many more requests through: after FailAfter(3) on a new account, three succeed and
  // the fourth gets null.
  void FailAfter(std::size_t calls) { failAt_ = calls_ + calls; }

 private:
  static HostAccount* Self(void* user) { return static_cast<HostAccount*>(user); }
  void* Malloc(std::size_t size) {
    // A refused request isn't counted, so once the limit is reached all later ones are refused as
    // well.
    if (calls_ >= failAt_) return nullptr;
    ++calls_;
    void* const block = std::malloc(size);
    blocks_[block] = size;
    return block;
  }
  void Free(void* block) {
    if (block == nullptr) return;
    // A block that isn't out, be it foreign or already freed, erases nothing. The assertion then
    // returns before std::free sees it.
    ASSERT_EQ(blocks_.erase(block), 1u);
    std::free(block);
  }

  std::map<void*, std::size_t> blocks_;
  std::size_t calls_ = 0;
  std::size_t failAt_ = SIZE_MAX;
};

struct HandleCloser {
  // Handles close at the end of their scope, and each of these closings is checked for its code.
  void operator()(DistanceComputation* handle) const {
    EXPECT_EQ(distance_computation_close(handle), 0u);
  }
};
using Handle = std::unique_ptr<DistanceComputation, HandleCloser>;

Handle Open(const void* model, std::uint64_t featureBytes = kFeatureBytes,
            std::uint16_t firstState = 0) {
  // Stays null if creation fails, and a unique_ptr that holds null doesn't call its closer.
  DistanceComputation* handle = nullptr;
  EXPECT_EQ(distance_computation_create2(model, featureBytes, 0, firstState, nullptr, 0, &handle),
            0u);
  return Handle(handle);
}

// The last byte, the flag against adaptation, is set in one of four vectors.
std::vector<std::uint8_t> RandomFeatures(std::mt19937& random, std::size_t size = kFeatureBytes) {
  std::vector<std::uint8_t> features(size);
  // Components lie between 64 and 191. The last byte gets such a value as well, until the flag
  // replaces it.
  for (std::uint8_t& value : features) value = static_cast<std::uint8_t>(64 + random() % 128);
  features.back() = random() % 4 == 0;
  return features;
}

std::vector<Score> ScoresOf(const Handle& handle, std::uint32_t kind, std::uint32_t index,
                            const std::vector<std::uint8_t>& features) {
  // FillScores writes only where SCORE_NOT_COMPUTED stands, so the array has to start with it in
  // each place.
  std::vector<Score> scores(kStates, SCORE_NOT_COMPUTED);
  // Starts at 1, so that the 0 expected below can only come from the call.
  std::uint32_t status = 1;
  EXPECT_EQ(distance_computation_setfeature(handle.get(), kind, index, features.data()), 0u);
  EXPECT_EQ(distance_computation_computescores(handle.get(), kind, index, 0, 0), 0u);
  EXPECT_EQ(distance_computation_fillscores(handle.get(), scores.data(), &status), 0u);
  EXPECT_EQ(status, 0u);
  return scores;
}

// The same scores, asked for inside the engine.
class EngineScores {
 public:
  // Repeats the settings of the handle's constructor: a window of one frame and no replay of
  // recorded scores. If they change there, they must change here, or the comparison no longer
  // concerns the interface alone.
  explicit EngineScores(const std::vector<std::byte>& bytes)
      : model_(AcMod::FromReader(OpenMemoryReader(bytes, memory_), memory_)),
        proxy_(false, nullptr, memory_) {
    proxy_.SetParam(DISTCALCPROXY_PARAM_WINDOW, 1);
    proxy_.AttachAcMod(model_);
    proxy_.SetScoreReplay(0);
    proxy_.BeginUse();
  }
  ~EngineScores() { proxy_.EndUse(); }

  std::vector<Score> Of(std::uint32_t kind, std::uint32_t index,
                        const std::vector<std::uint8_t>& features) {
    const std::uint8_t* const vector = features.data();
    FrameFeatures frame;
    frame.vectors = {&vector, 1};
    frame.frameIndex = index;
    frame.flags = kind == 1 ? kFrameRecording : 0;
    frame.noAdapt = features.back() != 0;
    ScoreSource& source = proxy_.GetScoreCallbacks();
    source.SetFrameFeatures(frame);
    std::vector<Score> scores;
    for (std::uint32_t state = 0; state < source.GetStateCount(); ++state) {
      // Asks for each state singly, where the handle reads a row and computes what is missing.
      // Both ways must lead to the same scores.
      scores.push_back(source.GetStateScore(index, state));
    }
    return scores;
  }
  ScoreSource& source() { return proxy_.GetScoreCallbacks(); }

 private:
  // Declared before the model and the proxy, because both are initialised with it.
  MemoryResource* memory_ = std::pmr::new_delete_resource();
  Ref<AcMod> model_;
  DistCalcProxy proxy_;
};

TEST(ExportsTest, MixtureScoresAreThoseOfTheEngine) {
  for (const std::uint16_t type : {0, 1}) {
    const std::vector<std::byte> bytes = MixtureModel(type);
    const TempFile file(bytes);
    const Handle handle = Open(file.path().c_str());
    EngineScores engine(bytes);
    std::mt19937 random(testing::Seed(2));
    std::vector<Score> last;
    for (int i = 0; i < 200; ++i) {
      if (i == 100) {
        // Half as loud.
        const std::vector<std::uint16_t> factors(kDim, 8192);
        // Both sides get the factors between the same two frames. From frame 100 on, the scores
        // agree only if the handle passes them on.
        EXPECT_EQ(distance_computation_setfeaturematrix(handle.get(), factors.data(), kDim), 0u);
        engine.source().SetFeatureMatrix(factors);
      }
      // A few indices, so that many come again with other features.
      const std::uint32_t kind = random() % 3, index = random() % 4;
      const std::vector<std::uint8_t> features = RandomFeatures(random);
      const std::vector<Score> scores = ScoresOf(handle, kind, index, features);
      ASSERT_EQ(scores, engine.Of(kind, index, features)) << "frame " << i;
      // Features are drawn anew for each frame, so equal rows in succession would mean that old
      // scores were given out again.
      ASSERT_NE(scores, last);
      last = scores;
    }
  }
}

// Two utterances, the second with the indices of the first, and more frames than the handle keeps.
TEST(ExportsTest, NetworkScoresAreThoseOfAForwardPass) {
  for (const NNType inputType : {NNType::U8, NNType::I16}) {
    const NetworkModel model(inputType);
    const TempFile file(model.Build());
    const Handle handle = Open(file.path().c_str(), model.featureBytes());
    std::mt19937 random(testing::Seed(9));
    std::vector<std::uint8_t> features;
    for (int i = 0; i < 300; ++i) {
      // Sometimes a frame is heard again.
      if (i % 5 != 4) {
        // Frames 4, 9, 14 and so on skip this and keep the vector of the frame before them.
        features = RandomFeatures(random, model.featureBytes());
        // Components of 16 bits lie between -192 and 191.
        for (std::size_t k = 1; inputType == NNType::I16 && k < features.size(); k += 2) {
          // Low bytes lie between 64 and 191, so a high byte of 0 gives 64 to 191 and 0xFF gives
          // -192 to -65. Only odd places are written, which spares the flag at 48.
          features[k] = random() % 2 == 0 ? 0 : 0xFF;
        }
      }
      // Frame 150 has index 0 again, and kind 0 as well, since 150 is a multiple of 3. The
      // handle's ring of 100 frames starts anew at frames 100 and 200.
      std::vector<Score> scores = ScoresOf(handle, i % 3, i % 150, features);
      // State 0 is the group state, here the least of all the direct states. It is taken off
      // before the rest is compared with the forward pass.
      const Score groupState = scores.front();
      scores.erase(scores.begin());
      ASSERT_EQ(scores, model.ScoresOf(features)) << "frame " << i;
      ASSERT_EQ(groupState, *std::ranges::min_element(scores)) << "frame " << i;
    }
  }
}

// What holds for a handle over a model of any type.
class HandleTest : public ::testing::TestWithParam<std::uint16_t> {
 protected:
  // The three members depend on each other in this order: the bytes fill the file, and the file
  // gives the path.
  const std::vector<std::byte> bytes_ = ModelOfType(GetParam());
  const TempFile file_{bytes_};
  const std::string path_ = file_.path();
};
INSTANTIATE_TEST_SUITE_P(ExportsTest, HandleTest, ::testing::Values(0, 1, 2));

TEST_P(HandleTest, FillsOnlyWhatWasAskedFor) {
  std::mt19937 random(testing::Seed(3));
  const std::vector<std::uint8_t> features = RandomFeatures(random);
  // The handle is a temporary and closed at the end of this statement; its scores are the
  // reference for all first states.
  const std::vector<Score> all = ScoresOf(Open(path_.c_str()), 0, 7, features);
  // Includes the last state, 40, and two values behind it, 41 and 60000, with which no state at
  // all is filled.
  for (const std::uint16_t first : {0u, 1u, 20u, kStates - 1, kStates, 60000u}) {
    const Handle handle = Open(path_.c_str(), kFeatureBytes, first);
    // The result isn't needed; the call leaves a computed frame in the handle for the fill below.
    ScoresOf(handle, 0, 7, features);
    std::vector<Score> scores(kStates, SCORE_NOT_COMPUTED), expected = scores;
    // A score of the host's own in the middle of the range, which filling must leave alone.
    scores[30] = expected[30] = 5;
    for (std::uint32_t state = first; state < kStates; ++state) {
      if (state != 30) expected[state] = all[state];
    }
    std::uint32_t status = 1;
    EXPECT_EQ(distance_computation_fillscores(handle.get(), scores.data(), &status), 0u);
    EXPECT_EQ(status, 0u);
    EXPECT_EQ(scores, expected) << "from state " << first;
  }
}

TEST_P(HandleTest, KeepsFiveVectorsUntilTheyAreScored) {
  const Handle handle = Open(path_.c_str());
  std::mt19937 random(testing::Seed(4));
  // Two different vectors, so that the scores show which of them was taken.
  const std::vector<std::uint8_t> first = RandomFeatures(random), second = RandomFeatures(random);
  const auto set = [&](std::uint32_t kind, std::uint32_t index, const auto& features) {
    return distance_computation_setfeature(handle.get(), kind, index, features.data());
  };
  const auto compute = [&](std::uint32_t kind, std::uint32_t index, std::uint64_t reservedA = 0,
                           std::uint64_t reservedB = 0) {
    return distance_computation_computescores(handle.get(), kind, index, reservedA, reservedB);
  };
  const auto scores = [&] {
    std::vector<Score> filled(kStates, SCORE_NOT_COMPUTED);
    std::uint32_t status;
    distance_computation_fillscores(handle.get(), filled.data(), &status);
    return filled;
  };

  // Keys out of range are ignored, not refused, and store nothing.
  for (const auto& [kind, index] : {std::pair{3u, 0u}, {0u, 1001u}, {~0u, ~0u}}) {
    // Six tries, one more than there are slots: if they were stored, the first valid call below
    // would find no place.
    for (int i = 0; i < 6; ++i) EXPECT_EQ(set(kind, index, first), 0u);
  }
  EXPECT_EQ(compute(3, 0), DISTANCE_COMPUTATION_NO_FEATURES);
  // Empty slots are marked with this very value, so the key must be refused although it matches
  // them.
  EXPECT_EQ(compute(~0u, ~0u), DISTANCE_COMPUTATION_NO_FEATURES);

  EXPECT_EQ(set(0, 1000, first), 0u);
  // The same key again takes a second slot and doesn't replace the first vector. With the three
  // calls that follow, all five slots are full.
  EXPECT_EQ(set(0, 1000, second), 0u);
  EXPECT_EQ(set(1, 1000, first), 0u);
  EXPECT_EQ(set(2, 1000, first), 0u);
  EXPECT_EQ(set(2, 0, first), 0u);
  EXPECT_EQ(set(2, 1, first), DISTANCE_COMPUTATION_NO_PLACE);

  // Reserved arguments: nothing happens, whatever the key.
  EXPECT_EQ(compute(0, 1000, 1, 0), 0u);
  EXPECT_EQ(compute(0, 1000, 0, 1), 0u);
  EXPECT_EQ(compute(0, 5, 1, 0), 0u);
  // No frame has been scored on this handle yet, so filling leaves each entry as it was.
  EXPECT_EQ(scores(), std::vector<Score>(kStates, SCORE_NOT_COMPUTED));

  // One key twice: the vectors are scored in the order in which they came.
  const Handle other = Open(path_.c_str());
  EXPECT_EQ(compute(0, 1000), 0u);
  // The other handle uses another index, as the scores depend on the vector and not on its key.
  EXPECT_EQ(scores(), ScoresOf(other, 0, 0, first));
  EXPECT_EQ(set(2, 1, first), 0u);  // there is a place again
  EXPECT_EQ(compute(0, 1000), 0u);
  EXPECT_EQ(scores(), ScoresOf(other, 0, 0, second));
  // Both vectors under this key are used up; scoring frees a slot, so nothing can be scored twice.
  EXPECT_EQ(compute(0, 1000), DISTANCE_COMPUTATION_NO_FEATURES);
}

TEST_P(HandleTest, SharesAModelThatTheEngineHolds) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const Ref<AcMod> model = AcMod::FromReader(OpenMemoryReader(bytes_, memory), memory);
  AcModShareRecord record;
  record.unused = 77;
  record.model = model.get();
  // Taken before the handle exists, so that any growth is due to the handle and must be gone once
  // it is closed.
  const std::uint32_t references = model->GetRefCount();
  {
    const Handle handle = Open(&record);
    record = {};  // read once, not kept
    EXPECT_GT(model->GetRefCount(), references);
    EXPECT_EQ(model->GetState(), ACMOD_STATE_SHARED);  // not registered as a user
    std::mt19937 random(testing::Seed(5));
    const std::vector<std::uint8_t> features = RandomFeatures(random);
    std::vector<Score> scores = ScoresOf(handle, 0, 0, features);
    std::vector<Score> own = ScoresOf(Open(path_.c_str()), 0, 0, features);
    scores[0] = own[0] = 0;  // of all states together: only a user knows the speaker's mean
    EXPECT_EQ(scores, own);
  }
  EXPECT_EQ(model->GetRefCount(), references);
}

// The block of a host is enough for everything, and scoring takes nothing more, wherever the memory
// comes from.
TEST_P(HandleTest, TakesMemoryOnlyFromItsOwner) {
  std::mt19937 random(testing::Seed(7));
  std::vector<std::vector<std::uint8_t>> vectors;
  for (int i = 0; i < 20; ++i) vectors.push_back(RandomFeatures(random));
  std::vector<Score> scores(kStates);
  // Allocates nothing itself, since vectors and scores exist beforehand. Codes are gathered with
  // |=, so that a single failure leaves a value other than 0 and no check has to run while
  // allocations are counted.
  const auto scoreAll = [&](DistanceComputation* handle) {
    std::uint32_t failures = 0, status;
    for (std::uint32_t i = 0; i < vectors.size(); ++i) {
      failures |= distance_computation_setfeature(handle, 1, i, vectors[i].data());
      failures |= distance_computation_computescores(handle, 1, i, 0, 0);
      failures |= distance_computation_fillscores(handle, scores.data(), &status);
    }
    return failures;
  };

  // 800,000 bytes, in elements of 8 bytes so that the block is aligned for the heap.
  std::vector<std::uint64_t> block(100000);
  DistanceComputation* handle = nullptr;
  // Read after the test has made its own vectors. From here to the closing, the global count must
  // not move.
  const std::size_t before = testing::GlobalAllocations();
  std::uint32_t failures = distance_computation_create2(path_.c_str(), kFeatureBytes, 0, 0,
                                                        block.data(), 8 * block.size(), &handle);
  failures |= scoreAll(handle);
  failures |= distance_computation_close(handle);
  EXPECT_EQ(testing::GlobalAllocations(), before);
  EXPECT_EQ(failures, 0u);

  HostAccount account;
  OOCAllocator allocator = account.allocator();
  ASSERT_EQ(distance_computation_create1(path_.c_str(), &allocator, kFeatureBytes, 0, 0, &handle),
            0u);
  // Counted when the handle is ready: after that, 20 frames must not cost the host a single
  // request.
  const std::size_t calls = account.calls();
  EXPECT_EQ(scoreAll(handle), 0u);
  EXPECT_EQ(account.calls(), calls);
  EXPECT_EQ(distance_computation_close(handle), 0u);
  EXPECT_EQ(account.blocksOut(), 0u);
}

// A block that is full is no end: the heap goes on with regions of the system, and returns them.
TEST_P(HandleTest, ReturnsTheRegionsOfTheSystem) {
  // Static, because the callbacks below must be plain functions, and lambdas that capture can't
  // become such.
  static std::size_t taken, returned;
  // Static variables outlive a run, and the test runs once for each model type.
  taken = returned = 0;
  PrivateHeapConfig config;
  config.sysAlloc = [](std::size_t size) {
    taken += size;
    return PrivateHeap_SysAlloc(size);
  };
  config.sysRelease = [](void* base, std::size_t size) {
    returned += size;
    return PrivateHeap_SysRelease(base, size);
  };
  // 8000 bytes, too few for the handle and its model, so the heap has to turn to the system.
  std::vector<std::uint64_t> block(1000);
  config.memBase = block.data();
  config.memSize = 8 * block.size();
  // Created without the C function, which offers no way to pass callbacks.
  Handle handle(DistanceComputation::CreateOnHeap({path_.c_str(), kFeatureBytes, 0, 0}, config));
  EXPECT_GT(taken, 0u);
  EXPECT_EQ(returned, 0u);
  // Closes the handle now, so that the sums can be compared while the test still runs.
  handle.reset();
  EXPECT_EQ(returned, taken);
}

// What must not happen shows under the thread sanitizer.
TEST_P(HandleTest, ServesSeveralThreadsOverOneModel) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const Ref<AcMod> model = AcMod::FromReader(OpenMemoryReader(bytes_, memory), memory);
  // Each run has its own record, handle and random numbers from the same seed. Only the model is
  // common to all, so each run must give the same scores.
  const auto run = [&] {
    AcModShareRecord record;
    record.model = model.get();
    const Handle handle = Open(&record);
    std::mt19937 random(testing::Seed(6));
    std::vector<Score> all;
    for (std::uint32_t frame = 0; frame < 50; ++frame) {
      const std::vector<Score> scores = ScoresOf(handle, 1, frame, RandomFeatures(random));
      all.insert(all.end(), scores.begin(), scores.end());
    }
    return all;
  };
  // Made by one thread alone, before the others start, as the measure for their results.
  const std::vector<Score> expected = run();
  std::vector<std::vector<Score>> results(4);
  std::vector<std::thread> threads;
  // The results have their full size before the first thread starts, so each thread writes to an
  // element that doesn't move and belongs to it alone.
  for (auto& result : results) threads.emplace_back([&] { result = run(); });
  for (std::thread& thread : threads) thread.join();
  for (const auto& result : results) EXPECT_EQ(result, expected);
}

// --- bad input ---

struct BadInput {
  const char* name;
  std::uint32_t code;
  std::string path;
  std::uint64_t featureBytes = kFeatureBytes;
};

TEST(ExportsTest, BadInputGetsItsCodeAndLeavesNothingBehind) {
  const std::vector<std::byte> bytes = MixtureModel(0);
  const std::span<const std::byte> whole = bytes;
  const TempFile good(whole);
  const TempFile half(whole.first(whole.size() / 2));
  std::vector<std::byte> gap = bytes;
  // Removes bytes 100 to 199. All that follows moves forward by 100, while the beginning and the
  // end of the file are still there.
  gap.erase(gap.begin() + 100, gap.begin() + 200);
  const TempFile withGap(gap);
  const TempFile empty(whole.first(0));
  const TempFile text(std::as_bytes(std::span("This is no model, but longer than an empty file.")));
  // Only the first 16 and the last 284 bytes survive the filling, so the file still begins like a
  // model.
  std::vector<std::byte> damaged = bytes;
  // The header section begins with the type word; more states than the tables hold follow it.
  std::fill_n(damaged.begin() + 16, damaged.size() - 300, std::byte{0x77});
  const TempFile broken(damaged);

  // 23 feature bytes are one short of the 24 that this model needs. The largest 64-bit number
  // passes that check and fails only when the slots ask for their buffers. The path of a single
  // magic byte ends with its terminator, which already differs from the second byte of the number.
  const BadInput cases[] = {
      {"no such file", DISTANCE_COMPUTATION_NO_FILE, good.path() + ".missing"},
      {"an empty path", DISTANCE_COMPUTATION_NO_FILE, ""},
      {"the first byte of the magic number", DISTANCE_COMPUTATION_NO_FILE, "\xDA"},
      {"an empty file", TESSAL_ERROR_DATA, empty.path()},
      {"a text", TESSAL_ERROR_DATA, text.path()},
      {"half a model", TESSAL_ERROR_DATA, half.path()},
      {"a model that lacks something in between", TESSAL_ERROR_DATA, withGap.path()},
      {"a damaged model", TESSAL_ERROR_DATA, broken.path()},
      {"no features", TESSAL_ERROR_ARG, good.path(), 0},
      {"too few features", TESSAL_ERROR_ARG, good.path(), kDim - 1},
      {"endless features", TESSAL_ERROR_RESOURCE, good.path(), ~std::uint64_t{0}},
  };
  const std::size_t openFiles = OpenFiles();
  for (const BadInput& c : cases) {
    SCOPED_TRACE(c.name);
    HostAccount account;
    OOCAllocator allocator = account.allocator();
    // An address other than null that no creation could return, to show that failing calls don't
    // write to the handle.
    auto* const untouched = reinterpret_cast<DistanceComputation*>(&account);
    DistanceComputation* handle = untouched;
    EXPECT_EQ(
        distance_computation_create1(c.path.c_str(), &allocator, c.featureBytes, 0, 0, &handle),
        c.code);
    EXPECT_EQ(handle, untouched);
    EXPECT_EQ(account.blocksOut(), 0u);
    EXPECT_EQ(OpenFiles(), openFiles);
    // The same input once more with a heap of the handle's own, where the count of open files is
    // what can be observed.
    EXPECT_EQ(
        distance_computation_create2(c.path.c_str(), c.featureBytes, 0, 0, nullptr, 0, &handle),
        c.code);
    EXPECT_EQ(handle, untouched);
    EXPECT_EQ(OpenFiles(), openFiles);
  }
}

TEST(ExportsTest, RefusesMemoryBlocksThatAreNone) {
  const TempFile model(MixtureModel(0));
  std::vector<std::uint64_t> block(200);
  // A block needs both an address and a size. 1312 bytes are too few to set up a heap, while the
  // whole block, 200 * 8 = 1600 bytes, will do.
  const struct {
    void* base;
    std::uint64_t size;
    std::uint32_t code;
  } cases[] = {
      {block.data(), 0, DISTANCE_COMPUTATION_BAD_MEMORY},
      {nullptr, 1000, DISTANCE_COMPUTATION_BAD_MEMORY},
      {block.data(), 1312, DISTANCE_COMPUTATION_NO_HEAP},
      {block.data(), 1600, 0},
  };
  for (const auto& c : cases) {
    DistanceComputation* handle = nullptr;
    EXPECT_EQ(distance_computation_create2(model.path().c_str(), kFeatureBytes, 0, 0, c.base,
                                           c.size, &handle),
              c.code)
        << c.size;
    ASSERT_EQ(handle != nullptr, c.code == 0);
    // Closed before the next case, which uses the same block again.
    if (handle != nullptr) {
      EXPECT_EQ(distance_computation_close(handle), 0u);
    }
  }
  DistanceComputation* handle = nullptr;
  EXPECT_EQ(distance_computation_create2(nullptr, kFeatureBytes, 0, 0, nullptr, 0, &handle),
            DISTANCE_COMPUTATION_NO_MODEL);
}

// Whenever the host's memory runs out, the handle isn't made and everything goes back.
TEST(ExportsTest, SurvivesEveryFailingAllocation) {
  const TempFile model(MixtureModel(0));
  const std::size_t openFiles = OpenFiles();
  std::uint32_t code = ~0u;
  // Each round lets one more request through than the last, so each allocation of the creation is
  // once the first to fail. The first success ends the loop.
  for (std::size_t enough = 0; code != 0; ++enough) {
    HostAccount account;
    account.FailAfter(enough);
    OOCAllocator allocator = account.allocator();
    DistanceComputation* handle = nullptr;
    code = distance_computation_create1(model.path().c_str(), &allocator, kFeatureBytes, 0, 0,
                                        &handle);
    if (code == 0) {
      // Guards the test itself: with fewer requests, hardly any place of failure would have been
      // visited.
      EXPECT_GT(enough, 20u);
      EXPECT_EQ(distance_computation_close(handle), 0u);
    } else {
      ASSERT_EQ(code, TESSAL_ERROR_RESOURCE) << "after " << enough << " allocations";
    }
    // Holds for both outcomes, as a handle that was made has been closed by now.
    ASSERT_EQ(account.blocksOut(), 0u) << "after " << enough << " allocations";
    ASSERT_EQ(OpenFiles(), openFiles);
  }
}

}  // namespace
}  // namespace tessal

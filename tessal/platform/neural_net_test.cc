/*
 * Checks the fixed-point networks against a slow evaluation in floating point that is written from
 * the definition alone. Random layers are stored with Write, parsed again and run with and without
 * batching and vector instructions, and the results must be equal, not just close. Further tests
 * pin the stored bytes, the sums beyond 32 bits, the absence of allocations after construction and
 * the handling of damaged bytes. The random numbers come from testing::Seed with a different
 * argument in each test.
 */
#include "tessal/platform/neural_net.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// Owns the numbers that an NNLayer only refers to.
struct TestLayer {
  std::uint32_t inputs, outputs;
  NNActivation activation;
  std::uint32_t shift;
  std::vector<std::int16_t> weights;
  std::vector<std::int32_t> biases;
};

Buffer Write(const NNInfo& info, const std::vector<TestLayer>& layers) {
  // These views point into `layers`, which must therefore live until the bytes are written.
  std::vector<NNLayer> views;
  for (const TestLayer& layer : layers) {
    views.push_back(
        {layer.inputs, layer.outputs, layer.activation, layer.shift, layer.weights, layer.biases});
  }
  return NeuralNet::Write(info, views, kMemory);
}

double ReadValue(NNType type, const std::byte* at) {
  switch (type) {
    case NNType::U8:
      return LoadLe<std::uint8_t>(at);
    case NNType::I8:
      return LoadLe<std::int8_t>(at);
    case NNType::I16:
      return LoadLe<std::int16_t>(at);
    default:
      return LoadLe<std::int32_t>(at);
  }
}

// The definition in floating point. A double holds every sum exactly, so there is no tolerance.
std::vector<double> Reference(const NNInfo& info, const std::vector<TestLayer>& layers,
                              const std::byte* input) {
  std::vector<double> values(layers[0].inputs);
  for (std::size_t i = 0; i < values.size(); i++) {
    values[i] = ReadValue(info.inputType, input + i * GetSizeOfNNType(info.inputType));
  }
  for (const TestLayer& layer : layers) {
    // The address tells the last layer from the others; only that one saturates to the network's
    // output type.
    const NNType type = &layer == &layers.back() ? info.outputType : NNType::I16;
    const bool isSigned = type != NNType::U8;
    // The bits that hold the magnitude: 8 for U8, 7 for I8, 15 for I16 and 31 for I32. The clamp
    // below derives its bounds from them, for I16 -32768 and 32767.
    const int bits = static_cast<int>(8 * GetSizeOfNNType(type)) - (isSigned ? 1 : 0);
    std::vector<double> next;
    for (std::uint32_t o = 0; o < layer.outputs; o++) {
      double sum = layer.biases[o];
      for (std::uint32_t i = 0; i < layer.inputs; i++) {
        sum += values[i] * layer.weights[o * layer.inputs + i];
      }
      // Same rounding as adding half before the shift: a sum of -6 with shift 2 gives floor(-1.5 +
      // 0.5) = -1.
      double value = std::floor(sum / std::ldexp(1, static_cast<int>(layer.shift)) +
                                (layer.shift == 0 ? 0 : 0.5));
      if (layer.activation == NNActivation::Relu) value = std::max(value, 0.0);
      next.push_back(
          std::clamp(value, isSigned ? -std::ldexp(1, bits) : 0.0, std::ldexp(1, bits) - 1));
    }
    values = next;
  }
  return values;
}

std::vector<double> Values(NNType type, const std::byte* output, std::size_t count) {
  std::vector<double> values;
  for (std::size_t i = 0; i < count; i++) {
    values.push_back(ReadValue(type, output + i * GetSizeOfNNType(type)));
  }
  return values;
}

std::vector<TestLayer> RandomLayers(std::mt19937& random, const std::vector<std::uint32_t>& sizes,
                                    int maxWeight, NNType outputType) {
  std::vector<TestLayer> layers;
  for (std::size_t i = 0; i + 1 < sizes.size(); i++) {
    TestLayer layer{sizes[i], sizes[i + 1], NNActivation::Linear, 0, {}, {}};
    // About three of four hidden layers get Relu; the last layer stays linear, so negative outputs
    // are tested too.
    if (i + 2 < sizes.size() && random() % 4 != 0) layer.activation = NNActivation::Relu;
    // So that some, but not all, values saturate.
    const double spread = maxWeight * std::sqrt(layer.inputs) * (i == 0 ? 100 : 9000);
    // The comparison uses the numbers of the enumerators: U8 and I8 lie below I16. An 8-bit output
    // needs a much smaller target range.
    const int range = i + 2 < sizes.size() ? 9000 : outputType < NNType::I16 ? 60 : 9000;
    // For 117 inputs of a first layer and weights up to 300, the spread is about 324500. Divided
    // by 9000 that is 36, whose logarithm is 5.2, so the shift becomes 5 or, with the random step,
    // 4.
    layer.shift = static_cast<std::uint32_t>(
        std::clamp(std::log2(spread / range) - static_cast<double>(random() % 2), 0.0, 31.0));
    // Weights are spread evenly from -maxWeight to maxWeight.
    for (std::uint32_t k = 0; k < layer.inputs * layer.outputs; k++) {
      layer.weights.push_back(
          static_cast<std::int16_t>(static_cast<int>(random() % (2 * maxWeight + 1)) - maxWeight));
    }
    for (std::uint32_t k = 0; k < layer.outputs; k++) {
      // Brings the biases down to about two million either way.
      layer.biases.push_back(static_cast<std::int32_t>(random()) / 1000);
    }
    layers.push_back(std::move(layer));
  }
  return layers;
}

TEST(NeuralNetTest, StoredFormIsTheDocumentedOne) {
  // Written out by hand and not built with the writer, so a mistake made alike in writing and
  // reading would still show.
  const unsigned char kExpected[] = {
      7, 0, 0, 0, 2, 0, 0, 0, 4, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0,    1,    0, 0, 0, 2, 0, 0,
      0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 0, 0, 0, 3, 0, 0xfe, 0xff, 0, 0, 0, 0, 0, 0,
      0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,    0,    0, 0, 0, 0, 0};
  NNInfo info;
  info.identity = 7;
  const Buffer stored = Write(info, {{2, 1, NNActivation::Linear, 0, {3, -2}, {5}}});
  ASSERT_EQ(stored.size(), sizeof kExpected);
  EXPECT_EQ(std::memcmp(stored.data(), kExpected, sizeof kExpected), 0);

  const NeuralNet net(stored.bytes(), kMemory);
  NeuralNetRun run(net, kMemory);
  const unsigned char kInput[] = {10, 4};
  const std::byte* input = AsBytes(kInput, 2).data();
  const std::byte* output;
  run.Forward({&input, 1}, {&output, 1});
  EXPECT_EQ(LoadLe<std::int16_t>(output), 3 * 10 - 2 * 4 + 5);

  // The two flags always have opposite values, so mixing them up would fail.
  for (const bool value : {true, false}) {
    info.hasFrameStep = value;
    info.scoresSingleOutputs = !value;
    const Buffer other = Write(info, {{2, 1, NNActivation::Linear, 0, {3, -2}, {5}}});
    EXPECT_EQ(NeuralNet(other.bytes(), kMemory).info().hasFrameStep, value);
    EXPECT_EQ(NeuralNet(other.bytes(), kMemory).info().scoresSingleOutputs, !value);
  }
}

// Windows that overlap in one history buffer, with and without batching, all outputs and single
// ones, with and without vector instructions.
TEST(NeuralNetTest, EqualsADoublePrecisionForwardPass) {
  // The first case has a single layer, which skips the hidden rows. Most sizes are no multiples of
  // 16 or 4, so that partly filled vectors and leftover rows occur, and the batch sizes reach the
  // maximum of 24.
  const struct {
    std::vector<std::uint32_t> sizes;
    NNType inputType, outputType;
    std::uint32_t batchSize;
    int maxWeight;
  } kCases[] = {
      {{5, 3}, NNType::U8, NNType::I16, 1, 30000},
      {{16, 8, 2}, NNType::I8, NNType::I16, 3, 2000},
      {{117, 70, 70, 33}, NNType::U8, NNType::I16, 5, 300},
      {{40, 65, 64, 31, 9}, NNType::I16, NNType::I32, 8, 32767},  // carried over often
      {{33, 50, 17, 21}, NNType::I16, NNType::U8, 24, 900},
      {{64, 48, 48, 13}, NNType::U8, NNType::I8, 2, 12000},
  };
  std::mt19937 random(testing::Seed(1));
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.sizes[0]);
    NNInfo info;
    info.inputType = c.inputType;
    info.outputType = c.outputType;
    info.batchSize = c.batchSize;
    const auto layers = RandomLayers(random, c.sizes, c.maxWeight, c.outputType);
    const Buffer stored = Write(info, layers);
    const NeuralNet net(stored.bytes(), kMemory);
    // 0 forces the plain loop, also on machines that have vector instructions.
    for (const std::uint32_t simd : {0u, SimdSupport()}) {
      NeuralNetRun run(net, kMemory, simd);
      // The last window starts at most 23 bytes into the buffer, so 30 more bytes are enough.
      std::vector<std::byte> history(net.GetInputBytes() + 30);
      std::vector<const std::byte*> inputs, outputs(c.batchSize);
      // Windows are one byte apart whatever the input type is, so 16-bit inputs are also read from
      // odd addresses.
      for (std::uint32_t i = 0; i < c.batchSize; i++) inputs.push_back(&history[i]);
      for (int round = 0; round < 4; round++) {
        // The bytes change while the pointers stay the same, with no Reset by the caller: Forward
        // must not return kept rows of the round before.
        for (std::byte& byte : history) byte = static_cast<std::byte>(random());
        run.SetBatching(round % 2 == 0);
        const std::size_t stride = run.Forward(inputs, outputs);
        for (std::uint32_t i = 0; i < c.batchSize; i++) {
          const auto expected = Reference(info, layers, inputs[i]);
          EXPECT_EQ(outputs[i], outputs[0] + i * stride);
          EXPECT_EQ(Values(c.outputType, outputs[i], net.GetOutputDim()), expected);
        }

        // Single outputs for two lists of inputs in turn, as a caller with two batches asks.
        for (std::byte& byte : history) byte = static_cast<std::byte>(random());
        // Unlike Forward, ForwardOne does not reset by itself, and the last Forward has kept rows
        // for these very pointers.
        run.Reset();
        // The first two asks compute the hidden rows of each list, and the other four should find
        // them kept. With a batch of 1 both lists are the same.
        for (int ask = 0; ask < 6; ask++) {
          const std::uint32_t unit = random() % net.GetOutputDim();
          const auto list = std::span(inputs).subspan(ask % 2 == 0 ? 0 : c.batchSize / 2);
          run.ForwardOne(unit, list, outputs);
          for (std::size_t i = 0; i < list.size(); i++) {
            EXPECT_EQ(ReadValue(c.outputType, outputs[i]), Reference(info, layers, list[i])[unit]);
          }
        }
      }
    }
  }
}

TEST(NeuralNetTest, SumsStayExactWhereThirtyTwoBitsDoNotSuffice) {
  const std::vector<std::int16_t> largest(64, -32768), usual(64, 500);
  // A pair of these weights adds up to 65536, one more than the limit of 65535 for 16-bit inputs.
  EXPECT_EQ(LongestSafeRun(largest.data(), 1, 64, 32768), 0u);  // not even one pair of products
  // With a limit of 8421504, the 262144 that four vectors bring to a lane are far from too much.
  EXPECT_EQ(LongestSafeRun(largest.data(), 1, 64, 255), 4u);
  // Each lane gets 4 * 2 * 500 = 4000, so the whole row fits in one run.
  EXPECT_EQ(LongestSafeRun(usual.data(), 1, 64, 32768), 4u);

  NNInfo info;
  info.inputType = NNType::I16;
  info.outputType = NNType::I32;
  // The weights of the first case also serve as the input of both: 64 times -32768.
  const std::byte* const input = std::as_bytes(std::span(largest)).data();
  const struct {
    const std::vector<std::int16_t>& weights;
    // The first sum is 64 * 2^30 = 2^36, beyond 32 bits, and the shift of 16 brings it back to
    // 2^20. The second is 64 * 500 * -32768, which the shift turns into -16000.
    std::int32_t expected;  // the sum in units of 65536
  } kCases[] = {{largest, 64 * 16384}, {usual, -64 * 250}};
  for (const auto& c : kCases) {
    const Buffer stored = Write(info, {{64, 1, NNActivation::Linear, 16, c.weights, {0}}});
    const NeuralNet net(stored.bytes(), kMemory);
    const std::byte* output;
    NeuralNetRun run(net, kMemory);
    run.Forward({&input, 1}, {&output, 1});
    EXPECT_EQ(LoadLe<std::int32_t>(output), c.expected);
  }
}

TEST(NeuralNetTest, RunAllocatesOnlyWhenItIsMade) {
  std::mt19937 random(testing::Seed(2));
  NNInfo info;
  info.batchSize = 4;
  const Buffer stored = Write(info, RandomLayers(random, {20, 10, 5}, 100, NNType::I16));
  const NeuralNet net(stored.bytes(), kMemory);
  // About 1.3 KB of rows and the small list of kernels fit easily. The null resource behind the
  // buffer makes a request beyond it throw instead of going to the heap.
  std::array<std::byte, 8192> memory;
  std::pmr::monotonic_buffer_resource once(memory.data(), memory.size(),
                                           std::pmr::null_memory_resource());
  NeuralNetRun run(net, &once);
  // Takes what is left byte by byte, so that any later request to this resource throws and fails
  // the test.
  while (true) {  // leave no memory
    try {
      static_cast<void>(once.allocate(1, 1));
    } catch (const std::bad_alloc&) {
      break;
    }
  }
  const std::vector<std::byte> input(20);
  // Four times the same pointer is a valid list, since inputs may overlap.
  const std::vector<const std::byte*> inputs(4, input.data());
  std::vector<const std::byte*> outputs(4);
  run.Forward(inputs, outputs);
  run.ForwardOne(2, inputs, outputs);
}

TEST(NeuralNetTest, DamagedNetworksAreRefusedOrCanBeEvaluated) {
  std::mt19937 random(testing::Seed(3));
  NNInfo info;
  info.batchSize = 2;
  const Buffer good = Write(info, RandomLayers(random, {9, 7, 5}, 100, NNType::I16));
  // Offsets 4 to 20 lie in the network's header: types, batch size, flags and count. 24 to 36 are
  // the first layer's fields. The good network has two layers, so counts of 1 and 3 leave too many
  // bytes or too few.
  const struct {
    std::size_t offset;
    std::uint32_t value;
  } kRefused[] = {{4, 1},  {4, 5},  {8, 6},  {12, 0}, {12, 25},         {16, 4}, {20, 0}, {20, 1},
                  {20, 3}, {24, 0}, {24, 8}, {28, 0}, {28, 0x20000000}, {32, 2}, {36, 32}};
  for (const auto& c : kRefused) {
    Buffer bad = Buffer::CopyOf(kMemory, good.bytes());
    StoreLe(bad.data() + c.offset, c.value);
    EXPECT_THROW(NeuralNet(bad.bytes(), kMemory), DataError) << c.offset << ' ' << c.value;
  }
  // Tries each shorter length, the empty one included. Even a cut inside the zeros at the end must
  // be refused.
  for (std::size_t size = 0; size < good.size(); size++) {
    const Buffer cut = Buffer::CopyOf(kMemory, good.bytes().first(size));
    EXPECT_THROW(NeuralNet(cut.bytes(), kMemory), DataError) << size;
  }
  // Up to three flipped bits may hit a weight and leave a valid network, so a DataError is allowed
  // but not demanded. What does parse must then run to its end.
  for (int i = 0; i < 3000; i++) {
    Buffer bad = Buffer::CopyOf(kMemory, good.bytes());
    for (int flips = 0; flips < 3; flips++) {
      bad.data()[random() % bad.size()] ^= std::byte(1u << random() % 8);
    }
    try {
      const NeuralNet net(bad.bytes(), kMemory);
      NeuralNetRun run(net, kMemory);
      // Sized by what the damaged network says of itself, as the flips may have changed its input
      // type.
      const std::vector<std::byte> input(net.GetInputBytes());
      const std::byte* at = input.data();
      const std::byte* output;
      run.Forward({&at, 1}, {&output, 1});
    } catch (const DataError&) {
    }
  }
}

}  // namespace
}  // namespace tessal

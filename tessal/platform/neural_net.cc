// The stored form of a network, little-endian:
//
//     network = identity:u32 inputType:u32 outputType:u32 batchSize:u32 flags:u32 count:u32
//               layer*  padding
//     layer   = inputs:u32 outputs:u32 activation:u32 shift:u32  bias:i32*  weight:i16*
//
// with `count` layers, one bias an output and a row of `inputs` weights for each of them. Zeros
// follow the weights up to the next multiple of 4. The padding at the end is 32 zeros, so that
// vector code may read beyond the last row. Flags: 1 may be evaluated on every n-th frame only, 2
// scores single outputs. A network (identity 7) of one layer with two unsigned bytes as inputs and
// the 16-bit output 3 * x0 - 2 * x1 + 5:
//
//     07 00 00 00  02 00 00 00  04 00 00 00  01 00 00 00  00 00 00 00  01 00 00 00
//     02 00 00 00  01 00 00 00  00 00 00 00  00 00 00 00  05 00 00 00  03 00 fe ff
//     00 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00
//     00 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00
#include "tessal/platform/neural_net.h"

#include <algorithm>

#include "tessal/platform/bytes.h"
#include "tessal/platform/system.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr const char* kDamagedNetwork = "Invalid neural network";
// A kernel reads at most 15 weights, or 30 bytes, past the end of a row, so one whole vector of
// zeros after the last row covers it.
constexpr std::size_t kEndPadding = kNNVector * sizeof(std::int16_t);
constexpr std::uint32_t kFlagFrameStep = 1;
constexpr std::uint32_t kFlagSingleOutputs = 2;

// The largest absolute value of a layer's inputs.
std::uint32_t MaxInput(NNType type) {
  // The negative end of the signed types decides: -128 and -32768 are one larger in size than the
  // positive end. The default stands for I16, since the constructor has refused I32 inputs before
  // it asks.
  switch (type) {
    case NNType::U8:
      return 255;
    case NNType::I8:
      return 128;
    default:
      return 32768;
  }
}

// RoundUp(5, 16) is 20 / 16 * 16 = 16, and a multiple of the unit stays as it is.
constexpr std::size_t RoundUp(std::size_t value, std::size_t unit) {
  return (value + unit - 1) / unit * unit;
}

// T decides how a byte is extended: 0xFF becomes 255 as std::uint8_t and -1 as std::int8_t.
template <class T>
void Widen(const std::byte* from, std::size_t count, std::int16_t* to) noexcept {
  for (std::size_t i = 0; i < count; i++) to[i] = LoadLe<T>(from + i * sizeof(T));
}

// Writes outputs `first` to `first + rows` of a layer for all inputs, from the sums of products.
template <class T>
void WriteOutputs(const NNLayer& layer, std::size_t first, std::size_t rows, std::size_t count,
                  const NNSums& sums, T* outputs, std::size_t stride) noexcept {
  // Adding half before the shift rounds to the nearest integer, ties upwards: with shift 2, a sum
  // of 6 gives (6 + 2) >> 2 = 2 and -6 gives (-6 + 2) >> 2 = -1. Shift 0 needs its own case
  // because shift - 1 would wrap around.
  const std::int64_t half = layer.shift == 0 ? 0 : std::int64_t{1} << (layer.shift - 1);
  // Relu needs no step of its own: raising the lower bound of the clamp to 0 does the same. For an
  // unsigned T both activations have the bound 0.
  const std::int64_t least =
      layer.activation == NNActivation::Relu ? 0 : std::int64_t{std::numeric_limits<T>::min()};
  constexpr std::int64_t kMost = std::numeric_limits<T>::max();
  for (std::size_t r = 0; r < rows; r++) {
    // Bias and rounding are the same for all inputs of a row, so they are joined once. `half` is
    // 64 bits wide, so a bias near the end of its range can't overflow here.
    const std::int64_t offset = layer.biases[first + r] + half;
    // `outputs` is the start of the whole output vector, not of the rows asked for, so a single
    // output lands at the place it has in a full evaluation.
    T* output = outputs + first + r;
    for (std::size_t i = 0; i < count; i++, output += stride) {
      const std::int64_t value = (sums.values[r][i] + offset) >> layer.shift;
      *output = static_cast<T>(std::clamp(value, least, kMost));
    }
  }
}

}  // namespace

std::uint32_t GetSizeOfNNType(NNType type) {
  switch (type) {
    case NNType::U8:
    case NNType::I8:
      return 1;
    case NNType::I16:
      return 2;
    case NNType::I32:
      return 4;
  }
  // Reached by numbers that were cast from stored bytes and name no enumerator, such as 1 or 6.
  throw DataError(kDamagedNetwork);
}

// Biases and weights stay in the section and the layers only refer to them. Everything that the
// evaluation later takes for granted, such as dimensions, shifts and the padding at the end, is
// checked here, because NeuralNetRun does not check it again.
NeuralNet::NeuralNet(std::span<const std::byte> section, MemoryResource* resource)
    : section_(section), layers_(resource), safeRuns_(resource) {
  ByteReader in(section, kDamagedNetwork);
  info_.identity = in.U32();
  info_.inputType = static_cast<NNType>(in.U32());
  info_.outputType = static_cast<NNType>(in.U32());
  info_.batchSize = in.U32();
  const std::uint32_t flags = in.U32();
  const std::uint32_t count = in.U32();
  // Called only for the DataError that they throw on an unknown type; the sizes are not used.
  GetSizeOfNNType(info_.inputType);
  GetSizeOfNNType(info_.outputType);
  // I32 inputs are refused because rows of inputs hold 16-bit values. The batch limit is the size
  // of the arrays in NNSums and Kept, and a flags value above 3 has a bit that is not known here.
  in.Check(info_.inputType != NNType::I32 && info_.batchSize >= 1 &&
           info_.batchSize <= kNNMaxBatch && flags <= (kFlagFrameStep | kFlagSingleOutputs));
  info_.hasFrameStep = (flags & kFlagFrameStep) != 0;
  info_.scoresSingleOutputs = (flags & kFlagSingleOutputs) != 0;

  // GetInputDim and GetOutputDim take the first and the last layer without asking whether there is
  // one.
  in.Check(count != 0);
  // A layer has at least its four header fields, 16 bytes. Asking for them before the resize keeps
  // a damaged count from deciding how much memory is allocated.
  in.Require(count, 4 * sizeof(std::uint32_t));
  layers_.resize(count);
  for (std::uint32_t i = 0; i < count; i++) {
    NNLayer& layer = layers_[i];
    layer.inputs = in.U32();
    layer.outputs = in.U32();
    const std::uint32_t activation = in.U32();
    layer.shift = in.U32();
    // Each layer reads the row that the one before it wrote, so its inputs must equal that layer's
    // outputs; the first layer has nothing to match. The shift limit keeps the shifts in
    // WriteOutputs in range.
    in.Check(layer.inputs != 0 && layer.outputs != 0 && layer.shift <= 31 &&
             activation <= static_cast<std::uint32_t>(NNActivation::Relu) &&
             (i == 0 || layer.inputs == layers_[i - 1].outputs));
    layer.activation = static_cast<NNActivation>(activation);
    layer.biases = in.Array<std::int32_t>(layer.outputs);
    // The product is taken in 64 bits, since 65536 outputs of 65536 inputs would be 0 in 32 bits
    // and pass as an empty array.
    layer.weights = in.Array<std::int16_t>(std::uint64_t{layer.outputs} * layer.inputs);
    // Three weights take 6 bytes, so 2 more are skipped before the next header. An even number of
    // weights needs none.
    in.AlignTo(4);
  }
  // The remainder must match exactly: less would let a kernel read past the section, and more
  // means that the layers did not account for all bytes.
  in.Check(in.remaining() == kEndPadding);

  safeRuns_.reserve(count);
  // Only the first layer sees the network's input type. The later ones read hidden rows, which
  // were saturated to 16 bits whatever the type of the input is.
  for (std::uint32_t i = 0; i < count; i++) {
    const NNLayer& layer = layers_[i];
    safeRuns_.push_back(LongestSafeRun(layer.weights.data(), layer.outputs, layer.inputs,
                                       MaxInput(i == 0 ? info_.inputType : NNType::I16)));
  }
}

Buffer NeuralNet::Write(const NNInfo& info, std::span<const NNLayer> layers,
                        MemoryResource* resource) {
  // The order of the fields must stay that of the constructor's reads. One layer with two weights
  // and one bias takes 24 + 16 + 4 + 4 bytes, and with the padding 80.
  ByteWriter out(resource);
  out.U32(info.identity);
  out.U32(static_cast<std::uint32_t>(info.inputType));
  out.U32(static_cast<std::uint32_t>(info.outputType));
  out.U32(info.batchSize);
  out.U32((info.hasFrameStep ? kFlagFrameStep : 0) |
          (info.scoresSingleOutputs ? kFlagSingleOutputs : 0));
  out.U32(static_cast<std::uint32_t>(layers.size()));
  for (const NNLayer& layer : layers) {
    out.U32(layer.inputs);
    out.U32(layer.outputs);
    out.U32(static_cast<std::uint32_t>(layer.activation));
    out.U32(layer.shift);
    out.Array(layer.biases);
    out.Array(layer.weights);
    out.AlignTo(4);
  }
  out.Fill(kEndPadding);
  return Buffer::CopyOf(resource, out.bytes());
}

// Working memory, each part with room for a whole batch:
//
//     two rows for the layers in between, which take turns
//     the inputs of the last layer, for each of the kept lists
//     the outputs
NeuralNetRun::NeuralNetRun(const NeuralNet& net, MemoryResource* resource, std::uint32_t simd)
    : net_(net), kernels_(resource) {
  const auto layers = net.layers();
  for (std::size_t i = 0; i < layers.size(); i++) {
    kernels_.push_back(ChooseNNSumKernel(simd, net.safeRuns_[i]));
    // Strides are multiples of 32 values, or 64 bytes, so 117 inputs take 128. Each row is thus
    // aligned and has room for the zeros up to a whole vector. Hidden rows share the largest
    // stride because layers take turns in them, while the last layer has its own.
    const std::size_t size = RoundUp(layers[i].inputs, kStrideUnit);
    (i + 1 < layers.size() ? hiddenStride_ : lastStride_) =
        i + 1 < layers.size() ? std::max(hiddenStride_, size) : size;
  }
  // A multiple of 64 bytes can be divided by each element size, which EvaluateOutputs relies on
  // when it turns this stride into elements.
  outputStride_ = RoundUp(net.GetOutputBytes(), kAlignment);

  const std::size_t batch = net.GetBatchSize();
  const std::size_t hiddenBytes = batch * hiddenStride_ * sizeof(std::int16_t);
  const std::size_t lastBytes = batch * lastStride_ * sizeof(std::int16_t);
  // The extra kAlignment bytes are room for moving the start up to an aligned address.
  memory_ = Buffer(resource,
                   kAlignment + 2 * hiddenBytes + kKeptLists * lastBytes + batch * outputStride_);
  std::byte* at = memory_.data();
  // An address 16 past a multiple of 64 moves up by 48. The outer remainder turns the 64 of an
  // address that is already aligned into 0.
  at += (kAlignment - reinterpret_cast<std::uintptr_t>(at) % kAlignment) % kAlignment;
  // Hands out the current position and moves on. All sizes taken are multiples of 64 bytes, so
  // each part starts aligned if the first does.
  const auto take = [&at](std::size_t size) { return std::exchange(at, at + size); };
  for (std::int16_t*& rows : hidden_) rows = reinterpret_cast<std::int16_t*>(take(hiddenBytes));
  for (Kept& kept : kept_) kept.rows = reinterpret_cast<std::int16_t*>(take(lastBytes));
  outputs_ = take(batch * outputStride_);
}

void NeuralNetRun::Reset() noexcept {
  // A count of 0 matches no list that has inputs, so the rows themselves can stay as they are.
  for (Kept& kept : kept_) kept.count = 0;
}

// Fills rows of `stride` values with the inputs as 16-bit values.
void NeuralNetRun::LoadInputs(std::span<const std::byte* const> inputs, std::int16_t* rows,
                              std::size_t stride) const noexcept {
  const std::size_t size = net_.GetInputDim();
  for (const std::byte* input : inputs) {
    switch (net_.GetInputType()) {
      case NNType::U8:
        Widen<std::uint8_t>(input, size, rows);
        break;
      case NNType::I8:
        Widen<std::int8_t>(input, size, rows);
        break;
      default:
        // Copied as bytes because an input may start at an odd address, as windows of a history
        // buffer can.
        std::memcpy(rows, input, size * sizeof(std::int16_t));
    }
    // The kernels multiply whole vectors, and behind a row of weights come the weights of the next
    // one. With 5 inputs, values 5 to 15 must be zero, or those weights would count in the sum.
    // The memory is used again and again, so old values can be there.
    std::fill(rows + size, rows + RoundUp(size, kNNVector), std::int16_t{0});
    rows += stride;
  }
}

template <class T>
void NeuralNetRun::EvaluateRows(std::size_t layerIndex, std::size_t first, std::size_t end,
                                const std::int16_t* inputs, std::size_t inputStride,
                                std::size_t count, T* outputs,
                                std::size_t outputStride) const noexcept {
  const NNLayer& layer = net_.layers()[layerIndex];
  // With batching one kernel call takes all inputs; without it the outer loop goes through them
  // one by one. For an empty list the step is 0, but the loop ends before its first pass.
  const std::size_t together = batching_ ? count : 1;
  for (std::size_t i = 0; i < count; i += together) {
    // 70 outputs make 17 groups of four rows and one of two. NNSums has no room for more than
    // kNNMaxRows at a time.
    for (std::size_t row = first; row < end; row += kNNMaxRows) {
      const std::size_t rows = std::min(kNNMaxRows, end - row);
      NNSums sums;
      kernels_[layerIndex](layer.weights.data() + row * layer.inputs, rows, layer.inputs,
                           inputs + i * inputStride, inputStride, together,
                           net_.safeRuns_[layerIndex], &sums);
      WriteOutputs(layer, row, rows, together, sums, outputs + i * outputStride, outputStride);
    }
  }
}

const std::int16_t* NeuralNetRun::EvaluateHidden(
    std::span<const std::byte* const> inputs) noexcept {
  // A list matches when it has the same pointers in the same order; the bytes behind them are not
  // looked at. That is why changed bytes need a Reset.
  for (Kept& kept : kept_) {
    if (kept.count == inputs.size() && std::equal(inputs.begin(), inputs.end(), kept.inputs)) {
      return kept.rows;
    }
  }
  // Entries are replaced in turn, and a hit does not move the turn. Two lists asked for
  // alternately both stay, and a third one replaces the one that was computed first.
  Kept& kept = kept_[nextKept_];
  nextKept_ = (nextKept_ + 1) % kKeptLists;
  kept.count = inputs.size();
  std::copy(inputs.begin(), inputs.end(), kept.inputs);

  const auto layers = net_.layers();
  // With one layer the network's inputs are already the inputs of the last layer, so they go
  // straight into the kept rows and hidden_ is not used.
  const bool isSingleLayer = layers.size() == 1;
  LoadInputs(inputs, isSingleLayer ? kept.rows : hidden_[0],
             isSingleLayer ? lastStride_ : hiddenStride_);
  // The two hidden rows take turns as source and target, so a layer never overwrites what it
  // reads. With four layers the path is hidden_[0], hidden_[1], hidden_[0], kept.rows; the last
  // layer is left to EvaluateOutputs.
  for (std::size_t i = 0; i + 1 < layers.size(); i++) {
    const bool isLastHidden = i + 2 == layers.size();
    std::int16_t* const to = isLastHidden ? kept.rows : hidden_[(i + 1) % 2];
    const std::size_t stride = isLastHidden ? lastStride_ : hiddenStride_;
    const std::size_t size = layers[i].outputs;
    EvaluateRows(i, 0, size, hidden_[i % 2], hiddenStride_, inputs.size(), to, stride);
    // The next layer reads whole vectors of these rows too, and a wider layer may have left values
    // behind the new ones.
    for (std::size_t k = 0; k < inputs.size(); k++) {
      std::fill(to + k * stride + size, to + k * stride + RoundUp(size, kNNVector),
                std::int16_t{0});
    }
  }
  return kept.rows;
}

std::size_t NeuralNetRun::EvaluateOutputs(std::size_t first, std::size_t end,
                                          std::span<const std::byte* const> inputs) noexcept {
  const std::int16_t* const rows = EvaluateHidden(inputs);
  const std::size_t last = net_.layers().size() - 1;
  // The argument is a null pointer that only carries the element type; it is never read.
  const auto evaluate = [&]<class T>(T*) {
    EvaluateRows(last, first, end, rows, lastStride_, inputs.size(), reinterpret_cast<T*>(outputs_),
                 outputStride_ / sizeof(T));
  };
  switch (net_.GetOutputType()) {
    case NNType::U8:
      evaluate(static_cast<std::uint8_t*>(nullptr));
      break;
    case NNType::I8:
      evaluate(static_cast<std::int8_t*>(nullptr));
      break;
    case NNType::I16:
      evaluate(static_cast<std::int16_t*>(nullptr));
      break;
    case NNType::I32:
      evaluate(static_cast<std::int32_t*>(nullptr));
      break;
  }
  // In bytes: output 2 of an I16 network starts at 4.
  return first * GetSizeOfNNType(net_.GetOutputType());
}

std::size_t NeuralNetRun::Forward(std::span<const std::byte* const> inputs,
                                  std::span<const std::byte*> outputs) {
  // Windows of a history buffer have the same pointers again when the buffer has moved on.
  Reset();
  // The offset is 0 for the first output and can be ignored. The hidden rows stay kept, so a
  // ForwardOne with the same list can use them.
  EvaluateOutputs(0, net_.GetOutputDim(), inputs);
  for (std::size_t i = 0; i < inputs.size(); i++) outputs[i] = outputs_ + i * outputStride_;
  return outputStride_;
}

void NeuralNetRun::ForwardOne(std::uint32_t unit, std::span<const std::byte* const> inputs,
                              std::span<const std::byte*> outputs) {
  // Only the range [unit, unit + 1) of the last layer is computed. The other places of the output
  // vector hold whatever was there before.
  const std::size_t offset = EvaluateOutputs(unit, unit + 1, inputs);
  for (std::size_t i = 0; i < inputs.size(); i++) {
    outputs[i] = outputs_ + i * outputStride_ + offset;
  }
}

}  // namespace tessal

// Neural networks in fixed point.
//
// A NeuralNet holds the weights and never changes, so several threads may evaluate it at once, each
// with a NeuralNetRun of its own, which holds everything that belongs to an evaluation: batching
// and working memory.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tessal/platform/memory.h"
#include "tessal/platform/neural_net_kernel.h"
#include "tessal/platform/system.h"

namespace tessal {

// The element types of a network's inputs and outputs. Inputs are never I32.
enum class NNType : std::uint32_t { U8 = 2, I8 = 3, I16 = 4, I32 = 5 };

// Bytes of one element. Throws a DataError for what is no type.
std::uint32_t GetSizeOfNNType(NNType type);

enum class NNActivation : std::uint32_t { Linear = 0, Relu = 1 };

// One fully connected layer. Output o is
//
//     activation((bias[o] + sum_i weight[o][i] * input[i] + half) >> shift)
//
// with 64-bit sums and half = 2^(shift - 1) (0 for shift 0), saturated to the element type of the
// layer's output: I16 between layers, the network's output type at the end.
struct NNLayer {
  std::uint32_t inputs = 0;
  std::uint32_t outputs = 0;
  NNActivation activation = NNActivation::Linear;
  std::uint32_t shift = 0;                // at most 31
  std::span<const std::int16_t> weights;  // row by row: outputs * inputs
  std::span<const std::int32_t> biases;   // outputs
};

// What a stored network says about itself, beside its layers.
struct NNInfo {
  std::uint32_t identity = 0;  // tells two networks apart without comparing their weights
  NNType inputType = NNType::U8;
  NNType outputType = NNType::I16;
  std::uint32_t batchSize = 1;       // inputs that one Forward serves best, 1 to 24
  bool hasFrameStep = false;         // may be evaluated on every n-th frame only
  bool scoresSingleOutputs = false;  // users should ask for single outputs, not for all
};

class NeuralNet {
 public:
  // Parses a stored network; the bytes must outlive this object. Throws a DataError ("Invalid
  // neural network") when they are damaged: dimensions that don't follow each other, a size that
  // does not fit, unknown types.
  NeuralNet(std::span<const std::byte> section, MemoryResource* resource);

  // The stored form that the constructor reads.
  static Buffer Write(const NNInfo& info, std::span<const NNLayer> layers,
                      MemoryResource* resource);

  const NNInfo& info() const noexcept { return info_; }
  std::span<const NNLayer> layers() const noexcept { return layers_; }
  // The section from which it was parsed, for writing it again.
  std::span<const std::byte> section() const noexcept { return section_; }

  NNType GetInputType() const noexcept { return info_.inputType; }
  NNType GetOutputType() const noexcept { return info_.outputType; }
  std::uint32_t GetInputDim() const noexcept { return layers_.front().inputs; }
  std::uint32_t GetOutputDim() const noexcept { return layers_.back().outputs; }
  std::uint32_t GetInputBytes() const { return GetInputDim() * GetSizeOfNNType(info_.inputType); }
  std::uint32_t GetOutputBytes() const {
    return GetOutputDim() * GetSizeOfNNType(info_.outputType);
  }
  std::uint32_t GetBatchSize() const noexcept { return info_.batchSize; }
  bool HasFrameStep() const noexcept { return info_.hasFrameStep; }
  bool ScoresSingleOutputs() const noexcept { return info_.scoresSingleOutputs; }

 private:
  friend class NeuralNetRun;

  std::span<const std::byte> section_;
  NNInfo info_;
  std::pmr::vector<NNLayer> layers_;
  std::pmr::vector<std::size_t> safeRuns_;  // one for each layer (neural_net_kernel.h)
};

// Evaluates one network. Not for several threads at once.
class NeuralNetRun {
 public:
  // `net` must outlive the run. Allocates all working memory; nothing else allocates. `simd` says
  // which vector instructions may be used; results are the same with all.
  NeuralNetRun(const NeuralNet& net, MemoryResource* resource, std::uint32_t simd = SimdSupport());
  NeuralNetRun(const NeuralNetRun&) = delete;
  NeuralNetRun& operator=(const NeuralNetRun&) = delete;

  const NeuralNet& net() const noexcept { return net_; }

  // Forgets what was computed for earlier inputs. Needed whenever the bytes behind an input pointer
  // have changed.
  void Reset() noexcept;
  // With batching, several inputs share one pass over the weights; without, each is evaluated
  // alone, which is slower unless there is only one. Results are the same. On at the start.
  void SetBatching(bool on) noexcept { batching_ = on; }

  // Evaluates every input; outputs[i] then points at the output vector of inputs[i], good until the
  // next call. An input is GetInputBytes() bytes from its pointer on, and inputs may overlap:
  // windows of one history buffer are given as pointers into it. Returns the bytes from one output
  // vector to the next.
  // REQUIRES: as many outputs as inputs, at most GetBatchSize().
  std::size_t Forward(std::span<const std::byte* const> inputs,
                      std::span<const std::byte*> outputs);

  // As Forward, but computes only output `unit` of the last layer: outputs[i] points at this one
  // value. The hidden layers are kept for the last two lists of inputs, until Reset, so asking for
  // many units costs little more than asking for all.
  // REQUIRES: unit < GetOutputDim().
  void ForwardOne(std::uint32_t unit, std::span<const std::byte* const> inputs,
                  std::span<const std::byte*> outputs);

 private:
  static constexpr std::size_t kAlignment = 64;
  static constexpr std::size_t kStrideUnit = kAlignment / sizeof(std::int16_t);
  static constexpr std::size_t kKeptLists = 2;

  // The inputs of the last layer for a list of inputs; none when `count` is 0.
  struct Kept {
    std::size_t count = 0;
    const std::byte* inputs[kNNMaxBatch] = {};
    std::int16_t* rows = nullptr;
  };

  void LoadInputs(std::span<const std::byte* const> inputs, std::int16_t* rows,
                  std::size_t stride) const noexcept;
  // The inputs of the last layer, computed unless they are kept.
  const std::int16_t* EvaluateHidden(std::span<const std::byte* const> inputs) noexcept;
  // Outputs [first, end) of a layer.
  template <class T>
  void EvaluateRows(std::size_t layerIndex, std::size_t first, std::size_t end,
                    const std::int16_t* inputs, std::size_t inputStride, std::size_t count,
                    T* outputs, std::size_t outputStride) const noexcept;
  // Outputs [first, end) of the network. Returns the offset of the first one in its vector.
  std::size_t EvaluateOutputs(std::size_t first, std::size_t end,
                              std::span<const std::byte* const> inputs) noexcept;

  const NeuralNet& net_;
  bool batching_ = true;
  std::pmr::vector<NNSumKernel> kernels_;  // one for each layer
  Buffer memory_;                          // all rows below
  std::size_t hiddenStride_ = 0;           // values from one row to the next
  std::size_t lastStride_ = 0;
  std::size_t outputStride_ = 0;  // bytes
  std::int16_t* hidden_[2] = {};
  Kept kept_[kKeptLists];
  std::size_t nextKept_ = 0;
  std::byte* outputs_ = nullptr;
};

}  // namespace tessal

// The base of all signal-processing modules.
//
// A module reads one frame from each of its inputs, computes, and appends frames to its outputs.
// The graph runs every module once a pass, also when no frame is there: some empty themselves bit
// by bit. Apart from that, modules are ordinary classes: whoever owns one calls its methods.
//
//   class FxDeltas final : public FxModule {
//    public:
//     explicit FxDeltas(FxRate rate);
//     void Restart();
//    private:
//     void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/frame_queue.h"
#include "tessal/fxnet/graph/fx_rate.h"

namespace tessal {

// What a module gets in one pass. All inputs have their frame, or none; detached ones never do.
class FxInputs {
 public:
  explicit FxInputs(std::span<const std::byte* const> frames) : frames_(frames) {}

  bool Has(std::size_t input) const noexcept { return frames_[input] != nullptr; }
  // REQUIRES: Has(input). Null else.
  template <class T>
  const T* As(std::size_t input) const noexcept {
    return reinterpret_cast<const T*>(frames_[input]);
  }

 private:
  std::span<const std::byte* const> frames_;
};

class FxModule {
 public:
  virtual ~FxModule() = default;
  FxModule(const FxModule&) = delete;
  FxModule& operator=(const FxModule&) = delete;

  // One pass: see above.
  void Run();

  // The queues of an input and an output; the graph sets them. InternalError when the module has no
  // such input or output.
  void ConnectInput(std::size_t input, FrameQueue& queue, std::uint32_t consumer);
  void ConnectOutput(std::size_t output, FrameQueue& queue);
  std::size_t nbrInputs() const noexcept { return inputs_.size(); }
  std::size_t nbrOutputs() const noexcept { return outputs_.size(); }
  // Bytes of a frame there; 0: any, or not known yet.
  std::uint32_t GetInputSize(std::size_t input) const noexcept { return inputs_[input].frameSize; }
  std::uint32_t GetOutputSize(std::size_t output) const noexcept {
    return outputs_[output].frameSize;
  }

  // A module whose inputs are all detached does nothing.
  void AttachInputs() noexcept;
  void DetachInputs() noexcept;
  bool IsInputAttached(std::size_t input) const noexcept;
  void SetInputAttached(std::size_t input, bool isAttached) noexcept;
  bool IsOutputRead(std::size_t output) const noexcept {
    return outputs_[output].queue != nullptr && outputs_[output].queue->IsRead();
  }
  // Bytes of a frame in the queue there; 0 without one.
  std::uint32_t GetQueuedSize(std::size_t input) const noexcept {
    return inputs_[input].queue != nullptr ? inputs_[input].queue->frameSize() : 0;
  }

 protected:
  FxModule(std::size_t nbrInputs, std::size_t nbrOutputs)
      : inputs_(nbrInputs), outputs_(nbrOutputs), frames_(nbrInputs) {}

  // `frameNumber` is that of the first attached input; 0 without frames. `hasEnded`: an input has
  // ended with the frame that this brings, or before.
  virtual void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) = 0;

  // Says what the frames of a queue must have, in the constructor or when it becomes known.
  void SetInputSize(std::size_t input, std::uint32_t bytes) noexcept {
    inputs_[input].frameSize = bytes;
  }
  void SetOutputSize(std::size_t output, std::uint32_t bytes) noexcept;

  // A new frame, all zeros, to be filled before Process returns; null when nobody wants it.
  template <class T>
  T* Append(std::size_t output) {
    FrameQueue* const queue = outputs_[output].queue;
    return queue != nullptr ? reinterpret_cast<T*>(queue->Append()) : nullptr;
  }
  void MarkOutputsEnded() noexcept;
  void MarkOutputEnded(std::size_t output) noexcept;

 private:
  struct Input {
    FrameQueue* queue = nullptr;
    std::uint32_t consumer = 0;
    std::uint32_t frameSize = 0;
  };
  struct Output {
    FrameQueue* queue = nullptr;
    std::uint32_t frameSize = 0;
  };

  std::vector<Input> inputs_;
  std::vector<Output> outputs_;
  std::vector<const std::byte*> frames_;
};

}  // namespace tessal

// A signal-processing module alone, with queues that the test fills and reads.
//
//     FxDeltas module(params);
//     ModuleHarness harness(module);
//     harness.Push<std::int16_t>(0, {1, 2, 3});
//     harness.Run();
//     EXPECT_EQ(harness.Read<std::int16_t>(0), ...);
#pragma once

#include <cstring>
#include <initializer_list>
#include <memory>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal::testing {

class ModuleHarness {
 public:
  // `module` must outlive this.
  explicit ModuleHarness(FxModule& module) : module_(module) {
    for (std::size_t i = 0; i < module.nbrInputs(); ++i) {
      inputs_.push_back(std::make_unique<FrameQueue>(1, &nbrAppended_));
      module.ConnectInput(i, *inputs_.back(), 0);
    }
    for (std::size_t i = 0; i < module.nbrOutputs(); ++i) {
      outputs_.push_back(std::make_unique<FrameQueue>(1, &nbrAppended_));
      outputs_.back()->SetFrameSize(module.GetOutputSize(i));
      module.ConnectOutput(i, *outputs_.back());
    }
  }

  // Values beyond the given ones are 0, up to the size that the module states.
  template <class T>
  void Push(std::size_t input, std::span<const T> values) {
    const std::uint32_t size = module_.GetInputSize(input);
    inputs_[input]->SetFrameSize(size != 0 ? size
                                           : static_cast<std::uint32_t>(values.size_bytes()));
    std::memcpy(inputs_[input]->Append(), values.data(), values.size_bytes());
  }
  template <class T>
  void Push(std::size_t input, std::initializer_list<T> values) {
    Push(input, std::span<const T>(values.begin(), values.size()));
  }
  void End() {
    for (const auto& queue : inputs_) queue->MarkEnded();
  }
  void Detach(std::size_t input) { inputs_[input]->Detach(0); }
  void DetachOutput(std::size_t output) { outputs_[output]->Detach(0); }
  // For modules that take any frames: what the queue will have.
  void SetQueueSize(std::size_t input, std::uint32_t bytes) { inputs_[input]->SetFrameSize(bytes); }

  void Run() { module_.Run(); }

  // The next frame of an output; empty when there is none.
  template <class T>
  std::vector<T> Read(std::size_t output) {
    FrameQueue& queue = *outputs_[output];
    const FxFrame frame = queue.Read(0);
    if (!frame) return {};
    std::vector<T> values(queue.frameSize() / sizeof(T));
    std::memcpy(values.data(), frame.data, values.size() * sizeof(T));
    return values;
  }
  bool HasEnded(std::size_t output) const { return outputs_[output]->HasEnded(0); }

  // As between two utterances.
  void ResetQueues() {
    for (auto* const queues : {&inputs_, &outputs_}) {
      for (const auto& queue : *queues) queue->Reset();
    }
  }

 private:
  FxModule& module_;
  std::uint32_t nbrAppended_ = 0;
  std::vector<std::unique_ptr<FrameQueue>> inputs_;
  std::vector<std::unique_ptr<FrameQueue>> outputs_;
};

}  // namespace tessal::testing

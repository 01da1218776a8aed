/*
 * Carries frames from the input queues to a module's Process and passes sizes and end marks on to
 * its output queues. Inputs and outputs may be left without a queue, so most methods test for
 * null. Run reads either from all attached inputs or from none, which keeps them in step.
 */
#include "fxnet/graph/fx_module.h"

#include <algorithm>

namespace tessal {

// Only the pointer is kept, so the queue must stay alive while the module uses it.
void FxModule::ConnectInput(std::size_t input, FrameQueue& queue, std::uint32_t consumer) {
  inputs_[input].queue = &queue;
  inputs_[input].consumer = consumer;
}

void FxModule::SetOutputSize(std::size_t output, std::uint32_t bytes) noexcept {
  outputs_[output].frameSize = bytes;
  if (outputs_[output].queue != nullptr) outputs_[output].queue->SetFrameSize(bytes);
}

// Process is called even when nothing could be read, with null frames and number 0. If one
// attached input has a frame and another has none, the first keeps its frame for a later pass.
void FxModule::Run() {
  bool isAnyAttached = false;
  bool areAllReady = true;
  for (const Input& input : inputs_) {
    if (input.queue == nullptr || !input.queue->IsAttached(input.consumer)) continue;
    isAnyAttached = true;
    areAllReady = areAllReady && input.queue->HasNext(input.consumer);
  }
  std::uint32_t frameNumber = 0;
  bool isFirst = true;
  for (std::size_t i = 0; i < inputs_.size(); ++i) {
    frames_[i] = nullptr;
    if (!isAnyAttached || !areAllReady || inputs_[i].queue == nullptr) continue;
    const FxFrame frame = inputs_[i].queue->Read(inputs_[i].consumer);
    if (!frame) continue;
    frames_[i] = frame.data;
    // The number comes from the first input, in port order, that gave a frame.
    if (isFirst) frameNumber = frame.number;
    isFirst = false;
  }
  // One ended input is enough.
  const bool hasEnded = std::ranges::any_of(inputs_, [](const Input& input) {
    return input.queue != nullptr && input.queue->HasEnded(input.consumer);
  });
  Process(FxInputs(frames_), frameNumber, hasEnded);
  // Trimming waits until Process has returned, because frames_ holds the data pointers that Read
  // gave.
  for (const Input& input : inputs_) {
    if (input.queue != nullptr) input.queue->Trim();
  }
}

void FxModule::AttachInputs() noexcept {
  for (const Input& input : inputs_) {
    if (input.queue != nullptr) input.queue->Attach(input.consumer);
  }
}

void FxModule::DetachInputs() noexcept {
  for (const Input& input : inputs_) {
    if (input.queue != nullptr) input.queue->Detach(input.consumer);
  }
}

bool FxModule::IsInputAttached(std::size_t input) const noexcept {
  return inputs_[input].queue != nullptr &&
         inputs_[input].queue->IsAttached(inputs_[input].consumer);
}

void FxModule::SetInputAttached(std::size_t input, bool isAttached) noexcept {
  const Input& port = inputs_[input];
  if (port.queue == nullptr) return;
  isAttached ? port.queue->Attach(port.consumer) : port.queue->Detach(port.consumer);
}

void FxModule::MarkOutputsEnded() noexcept {
  for (std::size_t i = 0; i < outputs_.size(); ++i) MarkOutputEnded(i);
}

void FxModule::MarkOutputEnded(std::size_t output) noexcept {
  if (outputs_[output].queue != nullptr) outputs_[output].queue->MarkEnded();
}

}  // namespace tessal

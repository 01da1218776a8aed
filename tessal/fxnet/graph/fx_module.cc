/*
 * Carries frames from the queues of a module to its Process, and sizes and ends from the module to
 * its output queues. Run reads only when all attached inputs have a frame, so that they stay in
 * step, but calls Process in either case. The Connect methods check the port and come first; a
 * port without a queue is passed over when inputs are attached or ends are marked.
 */
#include "tessal/fxnet/graph/fx_module.h"

#include "tessal/platform/error.h"

namespace tessal {

void FxModule::ConnectInput(std::size_t input, FrameQueue& queue, std::uint32_t consumer) {
  if (input >= inputs_.size()) throw InternalError(0x7d10000f, "The module has no such input");
  inputs_[input].queue = &queue;
  inputs_[input].consumer = consumer;
}

void FxModule::ConnectOutput(std::size_t output, FrameQueue& queue) {
  if (output >= outputs_.size()) throw InternalError(0x7d100010, "The module has no such output");
  outputs_[output].queue = &queue;
}

// Without a queue the size is only kept, for FxQueues::AgreeOnSizes to collect; with one it also
// goes to the queue at once.
void FxModule::SetOutputSize(std::size_t output, std::uint32_t bytes) noexcept {
  outputs_[output].frameSize = bytes;
  if (outputs_[output].queue != nullptr) outputs_[output].queue->SetFrameSize(bytes);
}

void FxModule::Run() {
  bool isAnyAttached = false;
  // Stays true when no input is attached, so the test before reading needs isAnyAttached too.
  bool areAllReady = true;
  for (const Input& input : inputs_) {
    if (input.queue == nullptr || !input.queue->IsAttached(input.consumer)) continue;
    isAnyAttached = true;
    areAllReady = areAllReady && input.queue->HasNext(input.consumer);
  }
  std::uint32_t frameNumber = 0;
  bool isFirst = true;
  bool hasEnded = false;
  for (std::size_t i = 0; i < inputs_.size(); ++i) {
    // Clears the pointer of the last pass, which Process would otherwise take for a new frame.
    frames_[i] = nullptr;
    const Input& input = inputs_[i];
    if (input.queue == nullptr) continue;
    if (isAnyAttached && areAllReady) {
      const FxFrame frame = input.queue->Read(input.consumer);
      frames_[i] = frame.data;
      // A detached input gives an empty frame and is passed over: with input 0 detached and input
      // 1 at frame 7, the number is 7.
      if (frame && isFirst) {
        frameNumber = frame.number;
        isFirst = false;
      }
    }
    // Asked after the read, so that the last frame and the end reach Process in the same pass.
    hasEnded = hasEnded || input.queue->HasEnded(input.consumer);
  }
  Process(FxInputs(frames_), frameNumber, hasEnded);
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

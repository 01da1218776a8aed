/*
 * Builds the queues of a graph from its table and joins the modules to them. The constructor first
 * makes the queues, since the number of consumers must be known by then, and afterwards connects
 * producers and consumers. AgreeOnSizes follows once modules have stated their sizes, and tells
 * the queues how large their frames are.
 */
#include "tessal/fxnet/graph/fx_wiring.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal {

FxQueues::FxQueues(const FxWiring& wiring, std::span<FxModule* const> modules)
    : wiring_(wiring), modules_(modules.begin(), modules.end()), first_(wiring.firstQueue) {
  // Counts in 32 bits: a counter of 8 bits would wrap and never pass a last queue of 255.
  for (std::uint32_t queue = wiring.firstQueue; queue <= wiring.lastQueue; ++queue) {
    const auto nbrConsumers = std::ranges::count(wiring.consumers, queue, &FxWire::queue);
    queues_.push_back(
        std::make_unique<FrameQueue>(static_cast<std::uint32_t>(nbrConsumers), &nbrAppended));
  }
  for (const FxWire& wire : wiring.producers) {
    FxModule* const module = modules_[wire.module];
    if (module != nullptr) module->ConnectOutput(wire.port, (*this)[wire.queue]);
  }
  for (const FxWire& wire : wiring.consumers) {
    FxModule* const module = modules_[wire.module];
    const std::uint32_t consumer = ConsumerOf(wire.queue, wire.module);
    if (module != nullptr) {
      module->ConnectInput(wire.port, (*this)[wire.queue], consumer);
    } else if (wire.module != 0) {
      (*this)[wire.queue].Detach(consumer);  // frames would pile up
    }
  }
}

std::uint32_t FxQueues::ConsumerOf(std::uint8_t queue, std::uint8_t module) const noexcept {
  std::uint32_t place = 0;
  // Only wires of the same queue count: with {7, 0}, {8, 2}, {7, 3} as queue and module, module 3
  // is consumer 1 of queue 7.
  for (const FxWire& wire : wiring_.consumers) {
    if (wire.queue != queue) continue;
    if (wire.module == module) break;
    ++place;
  }
  return place;
}

// An output states its size; an input may take any.
void FxQueues::AgreeOnSizes() {
  std::vector<std::uint32_t> sizes(queues_.size());
  const auto agree = [&](std::uint8_t queue, std::uint32_t size) {
    std::uint32_t& known = sizes[queue - first_];
    // 0 agrees with anything: 0, 96, 0 gives 96, while 96 and then 48 throws.
    if (size != 0 && known != 0 && size != known)
      throw InternalError(0x7d10000e, "Frame sizes differ");
    if (known == 0) known = size;
  };
  for (const FxWire& wire : wiring_.producers) {
    const FxModule* const module = modules_[wire.module];
    if (module != nullptr) agree(wire.queue, module->GetOutputSize(wire.port));
  }
  for (const FxWire& wire : wiring_.consumers) {
    const FxModule* const module = modules_[wire.module];
    if (module != nullptr) agree(wire.queue, module->GetInputSize(wire.port));
  }
  // Done last, so that a disagreement leaves the queues as they were. A queue for which nobody
  // stated a size gets 0.
  for (std::size_t i = 0; i < sizes.size(); ++i) queues_[i]->SetFrameSize(sizes[i]);
}

void FxQueues::ResetAll() noexcept {
  for (const auto& queue : queues_) queue->Reset();
}

void FxQueues::Reset(std::uint8_t first, std::uint8_t last) noexcept {
  for (std::uint32_t queue = first; queue <= last; ++queue) queues_[queue - first_]->Reset();
}

}  // namespace tessal

// Joins modules through queues, as a table says.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

struct FxWire {
  std::uint8_t queue;
  std::uint8_t module;
  std::uint8_t port;  // an output for producers, an input for consumers
};

struct FxWiring {
  std::uint8_t firstQueue;
  std::uint8_t lastQueue;
  std::span<const FxWire> producers;
  std::span<const FxWire> consumers;

  std::size_t GetNbrInputs(std::uint8_t module) const noexcept {
    return static_cast<std::size_t>(std::ranges::count(consumers, module, &FxWire::module));
  }
};

// The queues of a graph. Modules and queues are known by their numbers in the table; the modules
// must live as long as this. Module 0 is the owner, who appends and reads himself.
class FxQueues {
 public:
  // `modules`: by number; those that are null aren't joined. InternalError for a wire to an input
  // or output that its module doesn't have.
  FxQueues(const FxWiring& wiring, std::span<FxModule* const> modules);

  // Takes the sizes of frames that modules have stated. InternalError when two disagree.
  void AgreeOnSizes();

  FrameQueue& operator[](std::uint8_t queue) noexcept { return *queues_[queue - first_]; }
  const FrameQueue& operator[](std::uint8_t queue) const noexcept {
    return *queues_[queue - first_];
  }
  // As which consumer the owner reads: in the table it stands before the others of a queue.
  static constexpr std::uint32_t kOwnersPlace = 0;

  void ResetAll() noexcept;
  void Reset(std::uint8_t first, std::uint8_t last) noexcept;

  // Frames appended since it was set to 0: a pass that adds nothing changes nothing.
  std::uint32_t nbrAppended = 0;

 private:
  // The place of a consumer among those of the queue.
  std::uint32_t ConsumerOf(std::uint8_t queue, std::uint8_t module) const noexcept;

  FxWiring wiring_;
  std::vector<FxModule*> modules_;
  std::uint8_t first_;
  std::vector<std::unique_ptr<FrameQueue>> queues_;
};

}  // namespace tessal

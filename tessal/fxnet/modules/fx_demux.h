// Takes frames apart into the features that were put together in them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

struct FxComponent {
  std::uint32_t slot;  // names the output; 0: goes nowhere
  std::uint16_t bytes;
};

// Input: frames of any size. Outputs: one for each kind of features.
class FxDemux final : public FxModule {
 public:
  static constexpr std::size_t kNbrOutputs = 21;

  FxDemux() : FxModule(1, kNbrOutputs) {}

  // What a frame consists of, in order. ArgError for an unknown slot.
  void SetLayout(std::span<const FxComponent> components);
  // An output is off when another module fills its queue. All are on at first.
  void EnableAll() noexcept;
  void Disable(std::size_t output) noexcept { parts_[output].isEnabled = false; }

 private:
  struct Part {
    std::uint32_t offset = 0;
    std::uint32_t length = 0;  // 0: no such features
    bool isEnabled = true;
    bool IsUsed() const noexcept { return isEnabled && length != 0; }
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  std::array<Part, kNbrOutputs> parts_;
};

}  // namespace tessal

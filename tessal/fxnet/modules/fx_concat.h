// Puts chosen features of a frame behind one another.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

class FxConcat final : public FxModule {
 public:
  explicit FxConcat(std::size_t nbrInputs) : FxModule(nbrInputs, 1) {}

  // In the order in which they are to stand; the same one may come twice. All others are detached.
  // Returns the bytes of a frame.
  std::uint32_t Select(std::span<const std::size_t> inputs);

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  std::vector<std::size_t> selected_;
};

}  // namespace tessal

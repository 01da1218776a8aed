/*
 * Joins the frames of selected inputs, as plain bytes, into one output frame. Select fixes the
 * inputs, their order and the output size; Process writes a frame when the first selected input
 * has one.
 */
#include "tessal/fxnet/modules/fx_concat.h"

#include <algorithm>

namespace tessal {

std::uint32_t FxConcat::Select(std::span<const std::size_t> inputs) {
  selected_.assign(inputs.begin(), inputs.end());
  DetachInputs();
  std::uint32_t size = 0;
  for (const std::size_t input : selected_) {
    SetInputAttached(input, true);
    size += GetQueuedSize(input);
  }
  SetOutputSize(0, size);
  return size;
}

void FxConcat::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (!selected_.empty() && inputs.Has(selected_.front())) {
    if (auto* out = Append<std::byte>(0)) {
      for (const std::size_t input : selected_) {
        out = std::copy_n(inputs.As<std::byte>(input), GetQueuedSize(input), out);
      }
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

/*
 * Splits each frame and copies its pieces to the outputs of their kinds. SetLayout turns the list
 * of components into offsets and lengths; Process uses these for outputs that are on and have a
 * length.
 */
#include "tessal/fxnet/modules/fx_demux.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint8_t kNowhere = 255;
constexpr std::uint8_t kOutputOf[] = {kNowhere, 16, 7, 15, 19, 5,  6,  1,  2,  3,  4,
                                      0,        8,  9, 10, 11, 12, 13, 14, 17, 18, 20};

}  // namespace

void FxDemux::SetLayout(std::span<const FxComponent> components) {
  std::array<Part, kNbrOutputs> parts;
  std::uint32_t offset = 0;
  for (const FxComponent& component : components) {
    // Thrown before anything of the module has changed, so the old layout stays.
    if (component.slot >= std::size(kOutputOf)) throw ArgError("Unknown kind of features");
    const std::uint8_t output = kOutputOf[component.slot];
    if (output != kNowhere) parts[output] = {offset, component.bytes, true};
    // Counts for skipped components too: 4 bytes of slot 0 and then 2 of slot 11 put output 0 at
    // offset 4.
    offset += component.bytes;
  }
  for (std::size_t i = 0; i < kNbrOutputs; ++i) {
    parts[i].isEnabled = parts_[i].isEnabled;
    SetOutputSize(i, parts[i].length);
  }
  parts_ = parts;
  SetInputSize(0, offset);
}

void FxDemux::EnableAll() noexcept {
  for (Part& part : parts_) part.isEnabled = true;
}

void FxDemux::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  for (std::size_t i = 0; i < kNbrOutputs; ++i) {
    if (!inputs.Has(0) || !parts_[i].IsUsed()) continue;
    if (auto* const out = Append<std::byte>(i)) {
      std::copy_n(inputs.As<std::byte>(0) + parts_[i].offset, parts_[i].length, out);
    }
  }
  if (!hasEnded) return;
  for (std::size_t i = 0; i < kNbrOutputs; ++i) {
    // An output that is off isn't ended here, as another module fills it.
    if (parts_[i].IsUsed()) MarkOutputEnded(i);
  }
}

}  // namespace tessal

#include "tessal/fxnet/modules/fx_selector.h"

#include <algorithm>
#include <bit>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kSelectorState{0x3e6f8ea2, 1};
constexpr std::uint8_t kSelectorModule = 2;
constexpr std::size_t kChoice = FxSelector::kNbrStreams;  // the input with the byte

}  // namespace

FxSelector::FxSelector(FxRate rate)
    : FxModule(kNbrStreams + 1, 2), frameSize_(2 * FactsOf(rate).nbrCepstra) {
  for (std::size_t i = 0; i < kNbrStreams; ++i) SetInputSize(i, frameSize_);
  SetInputSize(kChoice, 1);
  SetOutputSize(0, frameSize_);
  SetOutputSize(1, 1);
  ApplyDefault();
}

void FxSelector::Choose(std::uint8_t stream) noexcept {
  current_ = stream;
  input_.reset();
  if (std::has_single_bit(stream) && stream < 1 << kNbrStreams) input_ = std::countr_zero(stream);
}

void FxSelector::ApplyDefault() noexcept {
  Choose(forced_ != 0 ? forced_ : default_);
  other_ = current_;
  hasChanged_ = isLocked_ = false;
  isFirst_ = true;
}

void FxSelector::SetAvailable(std::uint32_t inputs, std::uint32_t forced) {
  const bool isStream = forced == 0 || (std::has_single_bit(forced) && forced < 1 << kNbrStreams);
  if (!isStream || (forced & inputs) != forced) throw ArgError("Stream is not there");
  for (std::size_t i = 0; i <= kChoice; ++i) SetInputAttached(i, (inputs >> i & 1) != 0);
  const std::uint32_t streams = inputs & ((1 << kNbrStreams) - 1);
  default_ = streams != 0 ? static_cast<std::uint8_t>(streams & (0 - streams)) : kNone;
  forced_ = static_cast<std::uint8_t>(forced);
  ApplyDefault();
}

void FxSelector::SetEnabled(bool isEnabled) noexcept {
  isEnabled_ = isEnabled;
  isEnabled ? AttachInputs() : DetachInputs();
}

void FxSelector::Restart() noexcept {
  isFirst_ = true;
  hasChanged_ = isLocked_ = false;
}

void FxSelector::RestartWithOther() noexcept {
  if (!isEnabled_) return;
  isFirst_ = isLocked_ = true;
  Choose(other_);
}

bool FxSelector::IsOtherBetter() const noexcept {
  return isEnabled_ && (hasChanged_ || other_ != current_);
}

void FxSelector::SaveState(ByteWriter& out) const {
  WriteStateHeader(out, kSelectorState, kSelectorModule);
  out.U8(current_);
}

void FxSelector::LoadState(ByteReader& in) const {
  ReadStateHeader(in, kSelectorState);
  in.Skip(1);
}

void FxSelector::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  bool isAnyThere = false;
  for (std::size_t i = 0; i <= kChoice; ++i) isAnyThere = isAnyThere || inputs.Has(i);
  if (isAnyThere) {
    if (!isLocked_ && forced_ == 0) {
      std::uint8_t chosen = default_;
      other_ = default_;
      if (inputs.Has(kChoice)) {
        const std::uint8_t choice = *inputs.As<std::uint8_t>(kChoice);
        chosen = choice >> 4;
        other_ = choice & 15;
      }
      if (!isFirst_ && chosen != current_) hasChanged_ = true;
      Choose(chosen);
    }
    if (input_ && inputs.Has(*input_)) {
      if (auto* const out = Append<std::byte>(0)) {
        std::copy_n(inputs.As<std::byte>(*input_), frameSize_, out);
        if (auto* const number = Append<std::uint8_t>(1)) {
          *number = static_cast<std::uint8_t>(*input_);
        }
        isFirst_ = false;
      }
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

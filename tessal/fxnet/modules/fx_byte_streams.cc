/*
 * Three modules that handle at most one value a pass. Two map a byte to a flag, one of them
 * remembering whether it is on. The third drops the leading 0xFFFF values and counts them, then
 * writes one 0x8000 for each after the input has ended, so that as many values come out as went in
 * unless endFrame_ stops it sooner.
 */
#include "tessal/fxnet/modules/fx_byte_streams.h"

namespace tessal {

FxHysteresis::FxHysteresis() : FxModule(1, 1) {
  SetInputSize(0, 1);
  SetOutputSize(0, 1);
}

void FxHysteresis::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    const std::uint8_t value = *inputs.As<std::uint8_t>(0);
    // Between the thresholds the state stays: 192 does not switch it on, 96 does not switch it
    // off.
    isOn_ = isOn_ ? value >= kOffBelow : value > kOnAbove;
    if (auto* const out = Append<std::uint8_t>(0)) *out = isOn_ ? 255 : 0;
  }
  if (hasEnded) MarkOutputsEnded();
}

FxFlag::FxFlag(Kind kind) : FxModule(1, 1), kind_(kind) {
  SetInputSize(0, 1);
  SetOutputSize(0, 1);
}

void FxFlag::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    const std::uint8_t value = *inputs.As<std::uint8_t>(0);
    if (auto* const out = Append<std::uint8_t>(0)) {
      *out = kind_ == Kind::Sign ? value >> 7 : value != 0 ? 255 : 0;
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

FxDelayAlign::FxDelayAlign() : FxModule(1, 1) {
  SetInputSize(0, 2);
  SetOutputSize(0, 2);
}

void FxDelayAlign::Restart() noexcept {
  isLeading_ = true;
  nbrPending_ = nextFrame_ = 0;
  endFrame_ = 0xFFFFFFFF;
}

void FxDelayAlign::Write(std::uint16_t value) {
  ++nextFrame_;
  if (auto* const out = Append<std::uint16_t>(0)) *out = value;
}

void FxDelayAlign::Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) {
  if (nextFrame_ >= endFrame_) {  // it may have been set when more had come out
    MarkOutputsEnded();
    return;
  }
  if (inputs.Has(0)) {
    const std::uint16_t value = *inputs.As<std::uint16_t>(0);
    // Later leading frames don't change this, so the first value kept takes the number of the
    // first frame dropped.
    if (isLeading_ && nbrPending_ == 0) nextFrame_ = frameNumber;
    if (isLeading_ && value == 0xFFFF) {
      ++nbrPending_;
    } else {
      isLeading_ = false;
      Write(value);
    }
  } else if (hasEnded && nbrPending_ != 0) {
    Write(0x8000);
    --nbrPending_;
  }
  if (nextFrame_ >= endFrame_ || (hasEnded && nbrPending_ == 0)) MarkOutputsEnded();
}

}  // namespace tessal

#include "tessal/fxnet/modules/fx_relative_pitch.h"

#include <algorithm>

#include "tessal/fxnet/modules/fx_pitch_contour.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kRelativePitchState{0x58235440, 1};
constexpr std::uint8_t kRelativePitchModule = 39;

constexpr std::uint32_t kFirstAverage = 12800;  // 200 Hz
// The average is the mean of the first frames. Then it keeps so much of itself in each.
constexpr std::uint16_t kAveragedFrames = 10;
constexpr std::uint32_t kKeptPercent = 97;
constexpr std::uint32_t kMostPercent = 250;  // of the average

}  // namespace

FxRelativePitch::FxRelativePitch() : FxModule(1, 1) {
  SetInputSize(0, sizeof(PitchContourFrame));
  SetOutputSize(0, 2);
  ResetState();
}

void FxRelativePitch::RestartAverage() noexcept {
  average_ = kFirstAverage;
  nbrAveraged_ = 1;
}

void FxRelativePitch::ResetState() noexcept {
  RestartAverage();
  speakerClass_ = nextClass_ = 0;
  isRestartPending_ = isStarted_ = false;
}

void FxRelativePitch::Restart() noexcept {
  speakerClass_ = nextClass_;
  if (isRestartPending_) {
    isRestartPending_ = false;
    RestartAverage();
  } else {
    isStarted_ = false;
  }
}

void FxRelativePitch::SetSpeakerClass(std::uint16_t speakerClass) noexcept {
  nextClass_ = speakerClass;
  isRestartPending_ = false;
  if (speakerClass_ == 0 || speakerClass_ == speakerClass) return;
  if (isStarted_) {
    isRestartPending_ = true;
  } else {
    RestartAverage();
    speakerClass_ = speakerClass;
  }
}

void FxRelativePitch::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    const auto& in = *inputs.As<PitchContourFrame>(0);
    const bool isPlaceholder = in.isPlaceholder();
    const std::uint8_t ratio = isPlaceholder ? 255 : Compute(in.pitch);
    if (auto* const output = Append<std::uint8_t>(0)) {
      output[0] = ratio;
      output[1] = isPlaceholder ? 255 : static_cast<std::uint8_t>(in.slope);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

std::uint8_t FxRelativePitch::Compute(std::uint32_t pitch) noexcept {
  if (pitch != 0) {
    isStarted_ = true;
    const std::uint64_t before = average_;
    if (nbrAveraged_ > kAveragedFrames) {
      average_ = static_cast<std::uint32_t>(
          ((100 - kKeptPercent) * std::uint64_t{pitch} + before * kKeptPercent) / 100);
    } else {
      average_ = static_cast<std::uint32_t>((nbrAveraged_ * before + pitch) / (nbrAveraged_ + 1u));
      ++nbrAveraged_;
    }
  }
  const std::uint64_t ratio = (average_ / 2 + std::uint64_t{pitch} * 12800) / average_;
  return static_cast<std::uint8_t>((std::min<std::uint64_t>(128 * kMostPercent, ratio) + 64) >> 7);
}

// After the header: u32 average, u16 nbrAveraged, u16 speakerClass.
void FxRelativePitch::SaveState(ByteWriter& out) const {
  WriteStateHeader(out, kRelativePitchState, kRelativePitchModule);
  out.U32(average_);
  out.U16(nbrAveraged_);
  out.U16(speakerClass_);
}

void FxRelativePitch::LoadState(ByteReader& in) {
  if (in.remaining() < sizeof(std::uint32_t)) return ResetState();
  ReadStateHeader(in, kRelativePitchState);
  const std::uint32_t average = in.U32();
  const std::uint16_t nbrAveraged = in.U16();
  const std::uint16_t speakerClass = in.U16();
  in.Check(average != 0);
  average_ = average;
  nbrAveraged_ = nbrAveraged;
  speakerClass_ = nextClass_ = speakerClass;
  isRestartPending_ = false;
}

}  // namespace tessal

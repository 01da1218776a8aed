#include "fxnet/modules/fx_audio_frame.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/wrap.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kState{0x46494c54, 1};
constexpr std::uint8_t kModule = 1;

constexpr std::int32_t kNearFullScale = 30000;
constexpr std::int32_t kLeastSignal = 32;  // from the lowest to the highest sample
constexpr int kShift = 14;
constexpr double kCutoffHz = 50;

}  // namespace

FxAudioFrame::FxAudioFrame(const FxParams& params)
    : FxModule(1, 2),
      pole_(static_cast<std::int32_t>(std::lround(
          (1 << kShift) * (1 - 2 * std::numbers::pi * kCutoffHz / HzOf(params.rate()))))),
      silenceWindow_(params.GetUnsigned(4, 80000)) {
  SetOutputSize(1, 1);
  SetFrameShift(params.GetUnsigned(1, 110));
}

void FxAudioFrame::SetFrameShift(std::uint32_t samples) {
  frameLength_ = samples;
  SetInputSize(0, 2 * samples);
  SetOutputSize(0, 2 * samples);
}

void FxAudioFrame::Restart() noexcept {
  nbrSaturated_ = nbrFrames_ = 0;
  hasSignal_ = false;
}

void FxAudioFrame::SaveState(ByteWriter& out) const {
  WriteStateHeader(out, kState, kModule);
  for (const std::int16_t value : {filter_.x1, filter_.x2, filter_.y1, filter_.y2}) out.I16(value);
}

void FxAudioFrame::LoadState(ByteReader& in) {
  ReadStateHeader(in, kState);
  Filter filter;
  for (std::int16_t* const value : {&filter.x1, &filter.x2, &filter.y1, &filter.y2}) {
    *value = in.I16();
  }
  filter_ = filter;
}

// Whether there is a run of equal samples, a quarter of the frame long.
bool FxAudioFrame::Check(std::span<const std::int16_t> samples, std::uint32_t frame) {
  const auto [low, high] = std::ranges::minmax(samples);
  if ((high >= kNearFullScale || low <= -kNearFullScale) && ++nbrSaturated_ == 2) {
    reports_.push_back({AudioWarning::Saturated, frame});
  }
  if (high - low > kLeastSignal) hasSignal_ = true;
  if (nbrFrames_ == silenceWindow_ / frameLength_ && !hasSignal_) {
    reports_.push_back({AudioWarning::NoSignal, frame});
  }

  const std::size_t needed = samples.size() / 4;
  std::size_t run = 1;
  for (std::size_t i = 1; i < samples.size() && run < needed; ++i) {
    run = samples[i] == samples[i - 1] ? run + 1 : 1;
  }
  return run >= needed;
}

void FxAudioFrame::RunFilter(std::span<std::int16_t> samples) noexcept {
  Filter& f = filter_;
  for (std::int16_t& sample : samples) {
    const std::int64_t sum = (std::int64_t{sample} - f.x1) * (1 << kShift) +
                             std::int64_t{pole_} * f.y1 + (1 << (kShift - 1));
    f.x2 = f.x1;
    f.x1 = sample;
    f.y2 = f.y1;
    f.y1 = sample = Saturate<std::int16_t>(sum >> kShift);
  }
}

void FxAudioFrame::Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) {
  reports_.clear();
  if (inputs.Has(0)) {
    ++nbrFrames_;
    auto* const out = Append<std::int16_t>(0);
    auto* const flag = Append<std::uint8_t>(1);
    if (out != nullptr) {
      const std::span samples(out, frameLength_);
      std::copy_n(inputs.As<std::int16_t>(0), frameLength_, out);
      const bool isFlat = Check(samples, frameNumber + 1);
      if (flag != nullptr) *flag = isFlat;
      RunFilter(samples);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

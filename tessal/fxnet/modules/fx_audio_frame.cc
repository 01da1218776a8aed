/*
 * Copies each frame to the output, examines it there and then filters it in place. Check has to
 * run before RunFilter, so that flags and warnings tell of the samples as they came in. Check
 * counts frames from one Restart to the next, while the filter carries the end of a frame's input
 * and output over to the following one. Reports last for one pass.
 */
#include "tessal/fxnet/modules/fx_audio_frame.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "tessal/fxnet/modules/equal_samples.h"
#include "tessal/platform/vector_clones.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kAudioFrameState{0x46494c54, 1};
constexpr std::uint8_t kAudioFrameModule = 1;

constexpr std::int32_t kNearFullScale = 30000;
// From the lowest to the highest sample.
constexpr std::int32_t kLeastSignal = 32;
constexpr std::int32_t kNearlyConstant = 6;
constexpr int kFilterShift = 14;
constexpr double kCutoffHz = 50;             // no voice is so low
constexpr std::uint32_t kSilentSeconds = 5;  // without any signal, until a warning

TESSAL_VECTOR_CLONES
std::pair<std::int16_t, std::int16_t> FindRange(std::span<const std::int16_t> samples) noexcept {
  // The limits start the wrong way round, so that the first sample replaces both.
  std::int16_t low = 32767, high = -32768;
  for (const std::int16_t sample : samples) {
    low = std::min(low, sample);
    high = std::max(high, sample);
  }
  return {low, high};
}

// From sample to sample, with room for the fraction, and half of it for rounding.
TESSAL_VECTOR_CLONES
void FindChanges(std::span<const std::int16_t> samples, std::int16_t before,
                 std::int32_t* __restrict__ changes) noexcept {
  // The first change needs the last sample of the frame before. A change is at most 65535, which
  // stays below 1 << 30 after the scaling.
  changes[0] = (samples[0] - before) * (1 << kFilterShift) + (1 << (kFilterShift - 1));
  for (std::size_t i = 1; i < samples.size(); ++i) {
    changes[i] = (samples[i] - samples[i - 1]) * (1 << kFilterShift) + (1 << (kFilterShift - 1));
  }
}

}  // namespace

// The pole is a fraction of 1 << 14: at 11000 Hz it is 16384 * (1 - 0.02856), rounded to 15916.
FxAudioFrame::FxAudioFrame(FxRate rate)
    : FxModule(1, 2),
      pole_(static_cast<std::int32_t>(
          std::lround((1 << kFilterShift) * (1 - 2 * std::numbers::pi * kCutoffHz / HzOf(rate))))),
      silenceWindow_(kSilentSeconds * HzOf(rate)) {
  SetOutputSize(1, 1);
  SetFrameShift(FactsOf(rate).frameShift);
}

void FxAudioFrame::SetFrameShift(std::uint32_t samples) {
  frameLength_ = samples;
  changes_.resize(samples);
  SetInputSize(0, 2 * samples);
  SetOutputSize(0, 2 * samples);
}

void FxAudioFrame::Restart() noexcept {
  // The filter is left as it is; ClearFilter resets it.
  nbrSaturated_ = nbrFrames_ = 0;
  hasSignal_ = false;
}

void FxAudioFrame::SaveState(ByteWriter& out) const {
  WriteStateHeader(out, kAudioFrameState, kAudioFrameModule);
  for (const std::int16_t value : {filter_.x1, filter_.x2, filter_.y1, filter_.y2}) out.I16(value);
}

void FxAudioFrame::LoadState(ByteReader& in) {
  ReadStateHeader(in, kAudioFrameState);
  // A read that throws halfway leaves filter_ untouched.
  Filter filter;
  for (std::int16_t* const value : {&filter.x1, &filter.x2, &filter.y1, &filter.y2}) {
    *value = in.I16();
  }
  filter_ = filter;
}

// Returns the flags of the frame.
std::uint8_t FxAudioFrame::Check(std::span<const std::int16_t> samples, std::uint32_t frame) {
  const auto [low, high] = FindRange(samples);
  // The counter moves for loud frames alone, and the test for 2 keeps later ones from reporting
  // again.
  if ((high >= kNearFullScale || low <= -kNearFullScale) && ++nbrSaturated_ == 2) {
    reports_.push_back({AudioWarning::Saturated, frame});
  }
  if (high - low > kLeastSignal) hasSignal_ = true;
  // Process has counted this frame already. At 11000 Hz and 110 samples, 55000 / 110 makes it the
  // 500th, whose own signal still counts.
  if (nbrFrames_ == silenceWindow_ / frameLength_ && !hasSignal_) {
    reports_.push_back({AudioWarning::NoSignal, frame});
  }
  return (HasRunOfEqualSamples(samples) ? kFrameHasRun : 0) | (low == high ? kFrameIsConstant : 0) |
         (high - low <= kNearlyConstant ? kFrameIsNearlyConstant : 0);
}

void FxAudioFrame::RunFilter(std::span<std::int16_t> samples) noexcept {
  // 32 bits hold the sums of all 16-bit samples.
  FindChanges(samples, filter_.x1, changes_.data());
  const std::int16_t before = filter_.y1;
  const std::size_t size = samples.size();
  // The end of the input is saved here because the loop below overwrites it. After a single
  // sample, x2 is the former x1.
  filter_.x2 = size > 1 ? samples[size - 2] : filter_.x1;
  filter_.x1 = samples[size - 1];

  // Each output waits for the one before. To cut it to 16 bits takes as long as all the rest, and
  // is hardly ever needed: it is done only when an output turns out to be too large.
  std::int32_t y = before;
  std::uint32_t excess = 0;
  for (std::size_t i = 0; i < size; ++i) {
    // After one output that is too large, the following ones may overflow; wrapping keeps that
    // defined until the frame is done again below.
    y = WrapAdd(changes_[i], WrapMul(pole_, y)) >> kFilterShift;
    // A 16-bit y gives 0 to 65535 here and no bits above; 32768 gives 65536, which leaves a 1.
    excess |= static_cast<std::uint32_t>(y + 32768) >> 16;
    samples[i] = static_cast<std::int16_t>(y);
  }
  if (excess != 0) {
    // The samples are overwritten by now, but changes_ still has all that the filter needs of
    // them. With y cut each time, the sum fits 32 bits without wrapping.
    y = before;
    for (std::size_t i = 0; i < size; ++i) {
      y = std::clamp((changes_[i] + pole_ * y) >> kFilterShift, -32768, 32767);
      samples[i] = static_cast<std::int16_t>(y);
    }
  }
  filter_.y2 = size > 1 ? samples[size - 2] : before;
  filter_.y1 = samples[size - 1];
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
      // Reports count frames from 1.
      const std::uint8_t flags = Check(samples, frameNumber + 1);
      if (flag != nullptr) *flag = flags;
      RunFilter(samples);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

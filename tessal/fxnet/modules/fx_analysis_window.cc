/*
 * Turns each frame and the samples around it into one windowed block of transform size. Begin only
 * stores the first frame; Apply takes a later one, puts out the frame before it and keeps the new
 * one. When the input ends, Process makes one more output out of stored samples. SetFrameShift has
 * to come first, as it sizes the buffer that both methods fill.
 */
#include "tessal/fxnet/modules/fx_analysis_window.h"

#include <algorithm>

#include "tessal/fxnet/modules/real_transform.h"
#include "tessal/platform/error.h"
#include "tessal/platform/vector_clones.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNbrValues = kRealTransformSize;

TESSAL_VECTOR_CLONES
void AddProducts(const std::int16_t* a, const std::int16_t* b, std::size_t size,
                 std::int32_t* __restrict__ sums) noexcept {
  // A product is at most 1 << 30 and fits; sums of several may not, so they wrap.
  for (std::size_t i = 0; i < size; ++i) sums[i] = WrapAdd(sums[i], a[i] * b[i]);
}

}  // namespace

FxAnalysisWindow::FxAnalysisWindow(FxRate rate, Ref<const AnalysisWindowSection> window)
    : FxModule(2, 2),
      window_(std::move(window)),
      segment_(FactsOf(rate).windowSize),
      frameShift_(FactsOf(rate).frameShift) {
  SetInputSize(0, 2 * frameShift_);
  SetInputSize(1, 1);
  SetOutputSize(0, 4 * kNbrValues);
  SetOutputSize(1, 1);
}

void FxAnalysisWindow::SetFrameShift(std::uint32_t samples) {
  // A segment of 400 and a shift of 135 give 132 on each side; the odd sample is dropped. The
  // comparison comes first because the unsigned difference would wrap.
  const std::uint32_t context = samples <= segment_ ? (segment_ - samples) / 2 : 0;
  const bool isFitting = samples > 0 && samples <= segment_ && context <= samples &&
                         samples + 2 * context <= window_->values.size();
  if (!isFitting) throw ArgError("Frame shift does not fit the analysis window");
  samples_.Resize(context + 2 * std::size_t{samples});
  frameShift_ = samples;
  context_ = context;
  SetInputSize(0, 2 * samples);
  Restart();
}

void FxAnalysisWindow::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    const std::span frame(inputs.As<std::int16_t>(0), frameShift_);
    const std::uint8_t flags = inputs.Has(1) ? *inputs.As<std::uint8_t>(1) : 0;
    if (isStarted_) {
      Apply(frame, flags);
    } else {
      Begin(frame, flags);
    }
  }
  // hasEnded_ lets the last frame out once, however many passes see the end. flagsBefore_ passes
  // for the missing flags, since the OR in Apply has it already.
  if (!hasEnded || hasEnded_) return;
  // What would follow the last frame, or come before the first, is the frame's own beginning.
  if (isStarted_) Apply(samples_.values().last(frameShift_), flagsBefore_);
  hasEnded_ = true;
  MarkOutputsEnded();
}

void FxAnalysisWindow::Begin(std::span<const std::int16_t> frame, std::uint8_t flags) noexcept {
  std::ranges::copy(frame, samples_.Advance(frameShift_).begin());
  // The next Advance moves place frameShift_ to the front, where Apply looks for the left
  // neighbour.
  std::ranges::copy(frame.first(context_), samples_.values().subspan(frameShift_).begin());
  flagsBefore_ = flags_ = flags;
  isStarted_ = true;
}

void FxAnalysisWindow::Apply(std::span<const std::int16_t> next, std::uint8_t flags) {
  std::ranges::copy(next, samples_.Advance(frameShift_).begin());
  if (auto* const output = Append<std::int32_t>(0)) {
    const std::uint32_t size = frameShift_ + 2 * context_;
    const std::int16_t* const coefficients = window_->values.data();
    const std::int16_t* const samples = samples_.values().data();
    // Each round starts at output value 0 again: of 400 products, those from 256 on are added to
    // values 0 to 143.
    for (std::uint32_t start = 0; start < size; start += kNbrValues) {
      const std::uint32_t count = std::min(kNbrValues, size - start);
      AddProducts(coefficients + start, samples + start, count, output);
    }
  }
  if (auto* const output = Append<std::uint8_t>(1)) *output = flagsBefore_ | flags_ | flags;
  flagsBefore_ = flags_;
  flags_ = flags;
}

}  // namespace tessal

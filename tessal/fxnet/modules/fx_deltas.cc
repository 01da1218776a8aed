/*
 * Appends to each frame of features how they change, for which it holds back three frames. Push
 * keeps the last four rows and works out derivatives as frames arrive; Process writes the frame
 * three back and, after the end of the input, the remaining ones, one each call. Write lays out a
 * frame and counts it, so that EndBefore can cut the output.
 */
#include "tessal/fxnet/modules/fx_deltas.h"

#include <algorithm>

#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

// Parts of 65536 by which energies count less than other values.
constexpr std::int32_t kEnergyScale = 13107;
constexpr std::int32_t kEnergyChangeScale = 34953;

// At most 32768 * 34953 in size, the product fits 32 bits. The shift rounds down: 1000 at 13107
// gives 199.
std::int16_t Scale(std::int16_t value, std::int32_t scale) noexcept {
  return static_cast<std::int16_t>((value * scale) >> 16);
}

}  // namespace

FxDeltas::FxDeltas(FxRate rate) : FxModule(1, 1), nbrValues_(FactsOf(rate).nbrCepstra) {
  SetInputSize(0, static_cast<std::uint32_t>(2 * nbrValues_));
  // Three rows without energies, then six values of energy: 3 * (n - 1) + 6 values of two bytes.
  SetOutputSize(0, static_cast<std::uint32_t>(6 * (nbrValues_ + 1)));
  // Must come before Restart, which gives all rows their size by copying this one.
  zeros_.assign(nbrValues_, 0);
  Restart();
}

void FxDeltas::SetActive(bool isActive) noexcept { isActive ? AttachInputs() : DetachInputs(); }

void FxDeltas::Restart() {
  std::ranges::fill(values_, zeros_);
  std::ranges::fill(first_, zeros_);
  second_ = zeros_;
  nbrReceived_ = nextFrame_ = nbrToFlush_ = 0;
  // Forgets the limit of EndBefore, which has to be set again after a restart.
  endFrame_ = 0xFFFFFFFF;
  isFlushing_ = false;
}

void FxDeltas::Push(const std::int16_t* values) {
  ++nbrReceived_;
  if (nbrReceived_ >= 5) {
    std::ranges::rotate(first_, first_.begin() + 1);
    for (std::size_t i = 0; i < nbrValues_; ++i) {
      // Ten times the slope of the line that fits five frames best. Beside the values, slopes are
      // small: they are kept 3.75 times as large.
      const std::int64_t slope = values_[3][i] + 2 * (values[i] - values_[0][i]) - values_[1][i];
      // A value that rises by 8 each frame has the sum 16 + 2 * 32 = 80, kept as 240 >> 3 = 30.
      first_[2][i] = Saturate<std::int16_t>((3 * slope) >> 3);
    }
  }
  if (nbrReceived_ >= 7) {
    for (std::size_t i = 0; i < nbrValues_; ++i) {
      second_[i] = Saturate<std::int16_t>(first_[2][i] - first_[0][i]);
    }
  }
  // Only now, since the slope needs the four frames before this one.
  std::ranges::rotate(values_, values_.begin() + 1);
  std::copy_n(values, nbrValues_, values_[3].begin());
}

void FxDeltas::Write(const Row& values, const Row& first, const Row& second,
                     std::array<std::int16_t, 3> energies) {
  ++nextFrame_;
  auto* out = Append<std::int16_t>(0);
  if (out == nullptr) return;
  for (const Row* const row : {&values, &first, &second}) {
    out = std::copy(row->begin() + 1, row->end(), out);
  }
  *out++ = Scale(values[0], kEnergyScale);
  *out++ = Scale(first[0], kEnergyChangeScale);
  *out++ = Scale(second[0], kEnergyChangeScale);
  for (const std::int16_t energy : energies) *out++ = Scale(energy, kEnergyScale);
}

void FxDeltas::Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) {
  if (nextFrame_ < endFrame_) {
    if (inputs.Has(0)) {
      if (nbrReceived_ == 0) nextFrame_ = frameNumber;
      Push(inputs.As<std::int16_t>(0));
      // Derivatives of this frame are known by now: the middle one of three.
      if (nbrReceived_ > 3) {
        Write(values_[0], first_[1], second_, {values_[1][0], values_[2][0], values_[3][0]});
      }
    } else if (hasEnded) {
      if (!isFlushing_) {
        isFlushing_ = true;
        // With fewer than three frames received, only those are due; with none, the output ends at
        // once.
        nbrToFlush_ = std::min(nbrReceived_, 3u);
      }
      if (nbrToFlush_ != 0) {
        const std::size_t at = values_.size() - nbrToFlush_--;
        const auto energyAt = [&](std::size_t i) {
          return values_[std::min(at + i, std::size_t{3})][0];
        };
        // Only the first one has a neighbour on each side.
        const Row& first = nbrToFlush_ >= 2 ? first_[2] : zeros_;
        Write(values_[at], first, zeros_, {energyAt(1), energyAt(2), energyAt(3)});
      }
    }
  }
  if (nextFrame_ >= endFrame_ || (isFlushing_ && nbrToFlush_ == 0)) MarkOutputsEnded();
}

}  // namespace tessal

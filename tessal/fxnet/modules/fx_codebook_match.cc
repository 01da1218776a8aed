/*
 * Fills in the outer bands of a spectrum from codebook rows that hold the steps between
 * neighbouring bands. SetRange turns frequencies into the heard bands of each layout; Enable
 * chooses the codebook, without which spectra are passed on unchanged. Process copies a frame to
 * the output and lets Repair work there in place: it compares the heard steps with rows, averages
 * the closest ones and goes on from the outermost heard bands.
 */
#include "tessal/fxnet/modules/fx_codebook_match.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "tessal/fxnet/modules/band_layout.h"
#include "tessal/platform/error.h"

namespace tessal {

FxCodebookMatch::FxCodebookMatch(FxRate rate, Ref<const CodebookSection> codebook)
    : FxModule(3, 1),
      rate_(rate),
      nbrBands_(FactsOf(rate).nbrBands),
      ownCodebook_(std::move(codebook)),
      differences_(nbrBands_) {
  const auto size = static_cast<std::uint32_t>(2 * nbrBands_);
  SetInputSize(0, 1);
  SetInputSize(1, size);
  SetInputSize(2, 1);
  SetOutputSize(0, size);
  // Everything counts as heard until SetRange is called, so nothing is repaired.
  bounds_.fill({0, nbrBands_ - 1});
}

void FxCodebookMatch::Enable(Ref<const CodebookSection> codebook) {
  Ref<const CodebookSection> chosen = codebook ? std::move(codebook) : ownCodebook_;
  // A row has one step less than there are bands. The check comes before the assignment, so a
  // refused codebook leaves the one in use.
  if (chosen && chosen->rowSize + 1u != nbrBands_) throw DataError("Codebook of other bands");
  codebook_ = std::move(chosen);
}

FxCodebookMatch::Bounds FxCodebookMatch::FindBounds(std::size_t layout, std::uint32_t low,
                                                    std::uint32_t high, Bounds before) const {
  const std::uint32_t half = HzOf(rate_) / 2;
  const std::uint32_t lowValue = low * kSpectrumSize / half;
  const std::uint32_t highValue = high * kSpectrumSize / half;
  const std::span<const Band> bands = GetBands(rate_, layout);
  Bounds bounds = before;
  bool isFound = false;
  for (std::size_t i = 0; i < nbrBands_; ++i) {
    const Band& band = bands[i];
    // A band counts only if it lies wholly in the range: its last value, start + size - 1, may be
    // highValue itself.
    if (band.start < lowValue || band.start + band.weights.size() > highValue + 1) continue;
    if (!isFound) bounds.first = i;
    bounds.last = i;
    isFound = true;
  }
  if (!isFound) return before;  // narrower than any band
  // Their neighbours have most of their sound, too.
  if (bounds.first > 0) --bounds.first;
  if (bounds.last < nbrBands_ - 1) ++bounds.last;
  if (bounds.last <= bounds.first) throw ArgError("The range of frequencies is too small");
  return bounds;
}

void FxCodebookMatch::SetRange(std::uint32_t low, std::uint32_t high) {
  high = std::min(high, HzOf(rate_) / 2);
  // Also refuses a low frequency above half the sampling rate: at 8 kHz, 5000 to 6000 becomes 5000
  // to 4000.
  if (low > high) throw ArgError("The range of frequencies is empty");
  std::array<Bounds, kNbrBandLayouts> bounds;
  for (std::size_t layout = 0; layout < bounds.size(); ++layout) {
    bounds[layout] = FindBounds(layout, low, high, bounds_[layout]);
  }
  // Taken over only when no layout has thrown.
  bounds_ = bounds;
}

void FxCodebookMatch::Repair(std::span<std::int16_t> bands, const Bounds& bounds, bool usesFull) {
  const CodebookSection& book = *codebook_;
  const std::size_t size = book.rowSize;
  for (std::size_t i = bounds.first; i < bounds.last; ++i) {
    differences_[i] = static_cast<std::int16_t>(bands[i + 1] - bands[i]);
  }
  const auto distanceTo = [&](const std::int8_t* row, int shift) {
    std::uint64_t distance = 0;
    for (std::size_t i = bounds.first; i < bounds.last; ++i) {
      // Steps don't depend on loudness: a spectrum that is 500 higher throughout has the same
      // distance.
      const std::int64_t d = differences_[i] - row[i] * (1 << shift);
      distance += static_cast<std::uint64_t>(d * d);
    }
    return distance;
  };

  // Of equal ones the later goes first.
  std::array<Match, kNbrMatches> best;
  std::size_t nbrBest = 0;
  const auto consider = [&](const std::int8_t* row, int shift) {
    const std::uint64_t distance = distanceTo(row, shift);
    if (nbrBest == kNbrMatches && distance > best.back().distance) return;
    std::size_t place = 0;
    while (place < nbrBest && best[place].distance < distance) ++place;
    nbrBest = std::min(nbrBest + 1, kNbrMatches);
    // With distances 3, 7, 7, 9 a new 7 gets place 1 and the ones from there on move back. When
    // five are there already, the last one drops out.
    std::copy_backward(best.begin() + place, best.begin() + nbrBest - 1, best.begin() + nbrBest);
    best[place] = {distance, row};
  };
  int shift = book.fullShift;
  if (usesFull) {
    for (std::size_t at = 0; at + size <= book.fullRows.size(); at += size) {
      consider(&book.fullRows[at], shift);
    }
  } else {
    shift = book.clusteredShift;
    std::size_t cluster = 0;
    std::uint64_t least = std::numeric_limits<std::uint64_t>::max();
    // Only the members of the nearest centre are compared later, which is cheaper than all rows
    // but may miss a closer one elsewhere. Of equal centres the first stays.
    for (std::size_t c = 0; c < book.members.size(); ++c) {
      const std::uint64_t distance = distanceTo(&book.centreRows[c * size], book.centreShift);
      if (distance >= least) continue;
      least = distance;
      cluster = c;
    }
    if (cluster < book.members.size()) {
      for (const std::uint16_t word : book.members[cluster]) {
        consider(&book.clusteredRows[word * size], shift);
      }
    }
  }
  if (nbrBest == 0) return;

  const auto average = [&](std::size_t i) {
    std::int32_t sum = 0;
    for (std::size_t k = 0; k < nbrBest; ++k) sum += best[k].row[i] * (1 << shift);
    return static_cast<std::int16_t>(sum) / static_cast<std::int32_t>(nbrBest);
  };
  // Each band builds on its inner neighbour, so the loop must go outwards: from 5000 and a mean
  // step of 48 the next lower band gets 4952.
  for (std::size_t i = bounds.first; i > 0; --i) {
    bands[i - 1] = static_cast<std::int16_t>(bands[i] - average(i - 1));
  }
  for (std::size_t i = bounds.last; i < size; ++i) {
    bands[i + 1] = static_cast<std::int16_t>(bands[i] + average(i));
  }
}

void FxCodebookMatch::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(1)) {
    if (auto* const out = Append<std::int16_t>(0)) {
      std::copy_n(inputs.As<std::int16_t>(1), nbrBands_, out);
      const std::size_t layout = inputs.Has(2) ? *inputs.As<std::uint8_t>(2) % kNbrBandLayouts : 0;
      const Bounds& bounds = bounds_[layout];
      const bool isPartial = bounds.first > 0 || bounds.last < nbrBands_ - 1;
      if (codebook_ && isPartial) {
        // Without input 0 the probability is 0, which is not above any threshold, so the full rows
        // are searched.
        const std::uint8_t speech = inputs.Has(0) ? *inputs.As<std::uint8_t>(0) : 0;
        Repair({out, nbrBands_}, bounds, speech <= codebook_->selectorThreshold);
      }
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

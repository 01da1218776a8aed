/*
 * Corrects frames of byte features by offsets that depend on which Gaussians of a model lie near.
 * For a new input, SelectGaussians finds the nearest, Project adds up what each contributes by its
 * posterior, and ComputeSpread turns the sums into offsets for kContext frames around the input.
 * The offsets and the input itself, both with 18 bits behind the point, gather in a ring of rows.
 * Row current_ is complete and is put out if its bit in hasFrame_ is set, so output comes kContext
 * / 2 frames late.
 */
#include "tessal/fxnet/modules/fx_posterior_offset_transform.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <limits>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

// Gaussians that are further away than the nearest one by more than this don't count.
constexpr std::int64_t kMostDistance = 18862;
constexpr std::int64_t kFarthest = 0x7fffffff;
constexpr std::int64_t kConstant = 0x140000;   // stands behind the scaled differences
constexpr std::size_t kMostProjections = 256;  // sums have room for so many
constexpr std::uint16_t kTypeCodes[] = {0, 10, 10, 12, 9, 12};

// 65536 * 2^(-i / 16).
constexpr std::int64_t kPowers[] = {65536, 62757, 60097, 57549, 55109, 52773, 50535, 48393,
                                    46341, 44376, 42495, 40693, 38968, 37316, 35734, 34219};

// 32768 * e^(-difference / 8192).
std::int64_t WeightOf(std::int64_t difference) noexcept {
  // Splits the power of two into whole steps, sixteenths from the table and a rest for 1 - f + f^2
  // / 2. The difference must not be negative. For 8192, u is 94548, e is 48393 >> 1 = 24196, f is
  // 236 and v is 87, which gives 12055, or 32768 / e.
  const std::int64_t t = difference >> 1;
  if (t > 40960) return 0;
  const std::int64_t u = (t * 94548 + 2048) >> 12;
  const std::int64_t e = kPowers[(u >> 12) & 15] >> (u >> 16);
  const std::int64_t f = ((u & 0xfff) * 45426 + 32768) >> 16;
  const std::int64_t v = (f * e + 32768) >> 16;
  return (((f * v + 0x10000) >> 17) + 1 + (e - v)) >> 1;
}

}  // namespace

void FxPosteriorOffsetTransform::SetModel(Ref<const FmmiData> model, std::size_t frameSize) {
  if (model) {
    const FmmiData& m = *model;
    const std::size_t d = m.valuesPerFrame;
    const std::size_t nbrRows = std::size_t{m.nbrGaussians} * d * m.projections;
    const bool isFitting = d != 0 && d == frameSize && m.nbrGaussians != 0 &&
                           m.contextLength == kContext && m.projections <= kMostProjections &&
                           ((m.nbrLevels == 2 && m.bitsPerElement == 1) ||
                            (m.nbrLevels == 4 && m.bitsPerElement == 2)) &&
                           std::ranges::equal(m.typeCodes, kTypeCodes) &&
                           m.matrices.size() >= nbrRows * m.MatrixRowBytes();
    // Thrown before a member changes, so the former model stays in use.
    if (!isFitting) throw DataError("FMMI data for other features");
    nbrValues_ = d;
    // One more element for the constant, rounded up to whole groups: 39 values make 40 elements in
    // 5 groups. Elements left over stay 0 and add nothing to the sums.
    nbrGroups_ = (d + 1 + 7) / 8;
  } else {
    nbrValues_ = nbrGroups_ = 0;
  }
  model_ = std::move(model);
  input_.assign(nbrValues_, 0);
  nearest_.reserve(kMostGaussians + 1);
  differences_.assign(8 * nbrGroups_, 0);
  subsets_.assign(256 * nbrGroups_, 0);
  projections_.assign(model_ ? nbrValues_ * model_->projections : 0, 0);
  spread_.assign(nbrValues_ * kContext, 0);
  ring_.assign(nbrValues_ * kContext, 0);
  SetInputSize(0, static_cast<std::uint32_t>(nbrValues_));
  SetOutputSize(0, static_cast<std::uint32_t>(nbrValues_));
  Restart();
}

void FxPosteriorOffsetTransform::Restart() noexcept {
  std::ranges::fill(ring_, std::int64_t{0});
  current_ = 0;
  hasFrame_ = 0;
  isFirst_ = true;
  nextFrame_ = 0;
  // A limit on the frames is lost here, and so with each SetModel as well.
  endFrame_ = kNever;
}

// Which Gaussians are near.

// Beyond `bound` the result may be any value above it.
std::int64_t FxPosteriorOffsetTransform::DistanceTo(std::size_t gaussian,
                                                    std::int64_t bound) const noexcept {
  const std::uint8_t* const means = &model_->means[gaussian * nbrValues_];
  const std::uint8_t* const precisions = &model_->precisions[gaussian * nbrValues_];
  std::int64_t distance = static_cast<std::int32_t>(model_->constants[gaussian]);
  constexpr std::size_t kStep = 8;
  // The terms can't be negative, so a distance beyond the bound can't come back and the rest may
  // be skipped.
  for (std::size_t i = 0; i < nbrValues_ && distance <= bound; i += kStep) {
    std::int64_t sum = 0;
    for (std::size_t j = i; j < std::min(i + kStep, nbrValues_); ++j) {
      const std::int32_t difference = means[j] - input_[j];
      sum += precisions[j] * difference * difference;
    }
    distance += 4 * sum;
  }
  return distance;
}

void FxPosteriorOffsetTransform::SelectGaussians() {
  nearest_.clear();
  std::int64_t best = kFarthest, bound = kFarthest;
  for (std::size_t g = 0; g < model_->nbrGaussians; ++g) {
    const std::int64_t distance = DistanceTo(g, bound);
    if (distance > bound) continue;
    if (distance < best) {
      best = distance;
      // The bound has to shrink before the list is trimmed. 18862 / 8192 is about ln 10, so what
      // stays has at least about a tenth of the weight of the nearest.
      bound = distance + kMostDistance;
    }
    const auto place = std::ranges::upper_bound(nearest_, distance, {}, &Near::distance);
    nearest_.insert(place, {distance, g});
    // The list is sorted and its first entry is within the bound, so it can't run empty. It is one
    // over the limit for a moment, hence the extra place reserved.
    while (nearest_.size() > kMostGaussians || nearest_.back().distance > bound) {
      nearest_.pop_back();
    }
  }
}

// What they say.

void FxPosteriorOffsetTransform::Project(std::size_t gaussian, std::int64_t posterior) noexcept {
  const FmmiData& m = *model_;
  const std::uint8_t* const means = &m.means[gaussian * nbrValues_];
  const std::uint16_t* const scales = &m.scales[gaussian * nbrValues_];
  std::int64_t total = 0;
  for (std::size_t i = 0; i <= nbrValues_; ++i) {
    const std::int64_t scaled =
        i == nbrValues_ ? kConstant : std::int64_t{input_[i] - means[i]} * 256 * scales[i];
    // Rounded to fewer bits and weighted by the posterior, of 32768. With all of it the constant
    // gives 320, then 5120.
    differences_[i] = (((scaled + 2048) >> 12) * posterior + 1024) >> 11;
    total += differences_[i];
  }
  // A matrix holds few levels, so that a row is a sum over those elements that have each of them:
  // looked up for eight at once.
  for (std::size_t group = 0; group < nbrGroups_; ++group) {
    std::int64_t* const sums = &subsets_[256 * group];
    for (std::size_t set = 1; set < 256; ++set) {
      // Takes off the lowest bit and adds its element: the sum for 6 is that for 4 plus element 1.
      // Smaller sets are ready by then, and the empty one stays 0.
      sums[set] = sums[set & (set - 1)] +
                  differences_[8 * group + static_cast<std::size_t>(std::countr_zero(set))];
    }
  }
  const std::size_t rowBytes = m.MatrixRowBytes();
  const std::uint8_t* row = &m.matrices[gaussian * projections_.size() * rowBytes];
  std::int64_t* projection = projections_.data();
  for (std::size_t d = 0; d < nbrValues_; ++d) {
    const std::int16_t* const level = &m.levels[d * m.nbrLevels];
    for (std::size_t p = 0; p < m.projections; ++p, row += rowBytes) {
      std::int64_t sum = level[0] * total + 1;
      if (m.nbrLevels == 2) {
        std::int64_t ones = 0;
        for (std::size_t g = 0; g < nbrGroups_; ++g) ones += subsets_[256 * g + row[g]];
        sum += ones * (level[1] - level[0]);
      } else {
        // Bytes with the low and the high bits of eight codes take turns. An element with both
        // bits gets level[0] and all three differences, which add up to level[3].
        std::int64_t low = 0, high = 0, both = 0;
        for (std::size_t g = 0; g < nbrGroups_; ++g) {
          const std::uint8_t a = row[2 * g], b = row[2 * g + 1];
          low += subsets_[256 * g + a];
          high += subsets_[256 * g + b];
          both += subsets_[256 * g + (a & b)];
        }
        sum += low * (level[1] - level[0]) + high * (level[2] - level[0]) +
               both * (level[3] - level[2] - level[1] + level[0]);
      }
      *projection++ += sum >> 1;
    }
  }
}

// For which frames.

void FxPosteriorOffsetTransform::ComputeSpread() noexcept {
  const std::size_t nbrProjections = model_->projections;
  for (std::size_t d = 0; d < nbrValues_; ++d) {
    for (std::size_t k = 0; k < kContext; ++k) {
      std::int64_t sum = 0;
      for (std::size_t p = 0; p < nbrProjections; ++p) {
        const std::size_t i = d * nbrProjections + p;
        const std::int64_t weight = model_->timeWeights[k * nbrValues_ * nbrProjections + i];
        // The shifts by 6, 2 and 4 are rounded one by one and bring the sum to the scale of the
        // ring.
        sum += (weight * ((projections_[i] + 32) >> 6) + 2) >> 2;
      }
      spread_[d * kContext + k] = (sum + 8) >> 4;
    }
  }
}

void FxPosteriorOffsetTransform::AddSpread() noexcept {
  for (std::size_t k = 0; k < kContext; ++k) {
    std::int64_t* const row = &ring_[(current_ + k) % kContext * nbrValues_];
    for (std::size_t d = 0; d < nbrValues_; ++d) row[d] += spread_[d * kContext + k];
  }
}

void FxPosteriorOffsetTransform::AddInput() noexcept {
  const std::size_t place = (current_ + kContext / 2) % kContext;
  for (std::size_t d = 0; d < nbrValues_; ++d)
    ring_[place * nbrValues_ + d] += std::int64_t{input_[d]} << 18;
  hasFrame_ |= 1u << place;
}

void FxPosteriorOffsetTransform::Advance() noexcept {
  // The row just passed is emptied and becomes the furthest one ahead, so this has to come before
  // the offsets of the next frame are added.
  std::fill_n(&ring_[current_ * nbrValues_], nbrValues_, std::int64_t{0});
  hasFrame_ &= ~(1u << current_);
  current_ = (current_ + 1) % kContext;
}

void FxPosteriorOffsetTransform::Process(const FxInputs& inputs, std::uint32_t frameNumber,
                                         bool hasEnded) {
  if (!model_) {
    if (hasEnded) MarkOutputsEnded();
    return;
  }
  const bool hasInput = inputs.Has(0);
  if (nextFrame_ < endFrame_ && (hasInput || hasEnded)) {
    const auto repeat = [this] {
      Advance();
      AddSpread();
    };
    if (hasInput) {
      const std::span in(inputs.As<std::uint8_t>(0), nbrValues_);
      // The offsets depend on nothing but the input, so an equal frame can use spread_ again. The
      // first frame can't, since input_ and spread_ may be left from before a restart.
      if (!isFirst_ && std::ranges::equal(in, input_)) {
        repeat();
      } else {
        std::ranges::copy(in, input_.begin());
        if (!isFirst_) Advance();
        SelectGaussians();
        std::ranges::fill(projections_, std::int64_t{0});
        std::int64_t sum = 0;
        for (const Near& near : nearest_) {
          sum += WeightOf(near.distance - nearest_.front().distance);
        }
        for (const Near& near : nearest_) {
          const std::int64_t weight = WeightOf(near.distance - nearest_.front().distance);
          // The nearest one weighs 32768, so the sum isn't 0 here. With no Gaussian in reach the
          // loop does nothing and the offsets are 0.
          Project(near.gaussian, (weight << 15) / sum);
        }
        ComputeSpread();
        AddSpread();
        if (isFirst_) {
          // It stands in for those before it.
          while (current_ < kContext / 2) repeat();
          nextFrame_ = frameNumber;
          isFirst_ = false;
        }
      }
      AddInput();
    } else if (hasFrame_ != 0) {
      // The last one stands in for those behind it.
      do {
        // Runs at least once, because the row at current_ was already dealt with. Rows without a
        // frame are passed over, which matters when the input was shorter than half the context.
        repeat();
      } while (hasFrame_ != 0 && (hasFrame_ >> current_ & 1) == 0);
    }
    if ((hasFrame_ >> current_ & 1) != 0) {
      if (auto* const out = Append<std::uint8_t>(0)) {
        const std::int64_t* const row = &ring_[current_ * nbrValues_];
        for (std::size_t d = 0; d < nbrValues_; ++d) {
          const std::int64_t value = (row[d] + 0x20000) >> 18;
          out[d] = static_cast<std::uint8_t>(std::clamp<std::int64_t>(value, 0, 255));
        }
      }
      ++nextFrame_;
    }
  }
  // The bit of the last row is cleared only by the next Advance, so the end is found one call
  // after the last output.
  if (nextFrame_ >= endFrame_ || (!hasInput && hasEnded && hasFrame_ == 0)) MarkOutputsEnded();
}

}  // namespace tessal

#include "fxnet/modules/fx_linear_transform.h"

#include <algorithm>

#include "platform/error.h"
#include "platform/vector_clones.h"
#include "platform/wrap.h"

namespace tessal {
namespace {

constexpr std::size_t kVector = 16;

// Sums wrap around. REQUIRES: as many values as a row has, in whole vectors.
TESSAL_VECTOR_CLONES
void MultiplyRows(const std::int16_t* row, std::span<const std::int16_t> values,
                  std::span<std::uint32_t> sums) noexcept {
  for (std::uint32_t& result : sums) {
    std::uint32_t sum = 0;
    for (std::size_t i = 0; i < values.size() / kVector * kVector; ++i) {
      sum += static_cast<std::uint32_t>(row[i] * values[i]);
    }
    result = sum;
    row += values.size();
  }
}

}  // namespace

void FxLinearTransform::SetMatrix(Ref<const LdaMatrix> matrix) {
  std::vector<Range> ranges;
  const std::size_t frameSize = matrix ? GetQueuedSize(0) : 0;
  if (matrix) {
    const std::size_t used = matrix->columns - 1u;
    if (used == frameSize) {
      ranges = {{0, used}};
    } else if (used >= 3) {
      const std::size_t length = used / 3 - 1;
      ranges = {{0, length}, {blockSize_, length}, {2 * blockSize_, length}, {3 * blockSize_, 3}};
    }
    std::size_t covered = 0;
    for (const Range& range : ranges) {
      covered += range.length;
      if (range.begin + range.length > frameSize) covered = 0;
    }
    const bool isOverlapping = ranges.size() > 1 && ranges.front().length > blockSize_;
    if (matrix->columns == 0 || covered != used || isOverlapping)
      throw DataError("Matrix for other features");
  }
  ranges_ = std::move(ranges);
  matrix_ = std::move(matrix);
  const std::size_t nbrRows = matrix_ ? matrix_->rows : 0,
                    nbrColumns = matrix_ ? matrix_->columns : 1;
  values_.assign((nbrColumns - 1 + kVector - 1) / kVector * kVector, 0);
  rows_.assign(nbrRows * values_.size(), 0);
  for (std::size_t row = 0; row < nbrRows; ++row) {
    std::copy_n(matrix_->values.begin() + row * nbrColumns, nbrColumns - 1,
                rows_.begin() + row * values_.size());
  }
  sums_.assign(nbrRows, 0);
  lastInput_.clear();
  lastOutput_.assign(matrix_ ? matrix_->rows : 0, 0);
  SetInputSize(0, static_cast<std::uint32_t>(frameSize));
  SetOutputSize(0, static_cast<std::uint32_t>(lastOutput_.size()));
}

void FxLinearTransform::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0) && matrix_) {
    if (auto* const out = Append<std::uint8_t>(0)) {
      const std::span frame(inputs.As<std::uint8_t>(0), GetInputSize(0));
      if (!std::ranges::equal(frame, lastInput_)) {
        auto value = values_.begin();
        for (const Range& range : ranges_) {
          value = std::ranges::copy(frame.subspan(range.begin, range.length), value).out;
        }
        MultiplyRows(rows_.data(), values_, sums_);
        for (std::size_t row = 0; row < sums_.size(); ++row) {
          const std::int16_t constant = matrix_->values[(row + 1) * matrix_->columns - 1];
          const auto sum = static_cast<std::int32_t>(sums_[row]);
          lastOutput_[row] = Saturate<std::uint8_t>(ShiftRightArithmetic(
              WrapAdd(ShiftRightArithmetic(sum, matrix_->firstShift), constant),
              matrix_->secondShift));
        }
        lastInput_.assign(frame.begin(), frame.end());
      }
      std::ranges::copy(lastOutput_, out);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

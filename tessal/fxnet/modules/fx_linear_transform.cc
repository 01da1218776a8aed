#include "tessal/fxnet/modules/fx_linear_transform.h"

#include <algorithm>

#include "tessal/platform/error.h"
#include "tessal/platform/wrap.h"

namespace tessal {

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
  weights_ = {};
  if (matrix_) {
    const std::size_t nbrColumns = matrix_->columns - 1u;
    std::vector<std::int16_t> weights;
    for (std::size_t row = 0; row < matrix_->rows; ++row) {
      const auto first = matrix_->values.begin() + row * matrix_->columns;
      weights.insert(weights.end(), first, first + nbrColumns);
    }
    weights_ = FxMatrix(matrix_->rows, nbrColumns, weights);
    values_.assign(nbrColumns + 1, 0);
  }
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
        const std::span sums = weights_.Multiply(values_.data());
        for (std::size_t row = 0; row < sums.size(); ++row) {
          const std::int16_t constant = matrix_->values[(row + 1) * matrix_->columns - 1];
          lastOutput_[row] = Saturate<std::uint8_t>(ShiftRightArithmetic(
              WrapAdd(ShiftRightArithmetic(sums[row], matrix_->firstShift), constant),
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

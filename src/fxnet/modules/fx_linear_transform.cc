#include "fxnet/modules/fx_linear_transform.h"

#include <algorithm>

#include "platform/error.h"
#include "platform/wrap.h"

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
        const std::int16_t* weight = matrix_->values.data();
        for (std::uint8_t& value : lastOutput_) {
          std::int32_t sum = 0;
          for (const Range& range : ranges_) {
            for (const std::uint8_t x : frame.subspan(range.begin, range.length)) {
              sum = WrapAdd(sum, *weight++ * x);
            }
          }
          sum = WrapAdd(ShiftRightArithmetic(sum, matrix_->firstShift), *weight++);
          value = Saturate<std::uint8_t>(ShiftRightArithmetic(sum, matrix_->secondShift));
        }
        lastInput_.assign(frame.begin(), frame.end());
      }
      std::ranges::copy(lastOutput_, out);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

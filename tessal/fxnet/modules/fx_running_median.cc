#include "tessal/fxnet/modules/fx_running_median.h"

#include <algorithm>

namespace tessal {

FxRunningMedian::FxRunningMedian() : FxModule(1, 1) {
  SetInputSize(0, 4);
  SetOutputSize(0, 4);
}

void FxRunningMedian::SetActive(bool isActive) {
  if (isActive == isActive_) return;
  isActive_ = isActive;
  latest_.clear();
  sorted_.clear();
  latest_.reserve(kLength);
  sorted_.reserve(kLength);
  oldest_ = 0;
  isActive ? AttachInputs() : DetachInputs();
}

void FxRunningMedian::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0) && isActive_) {
    const std::int32_t value = *inputs.As<std::int32_t>(0);
    if (latest_.size() == kLength) {
      sorted_.erase(std::ranges::lower_bound(sorted_, latest_[oldest_]));
      latest_[oldest_] = value;
      oldest_ = (oldest_ + 1) % kLength;
    } else {
      latest_.push_back(value);
    }
    sorted_.insert(std::ranges::upper_bound(sorted_, value), value);
    if (auto* const out = Append<std::int32_t>(0)) {
      const std::size_t middle = sorted_.size() / 2;
      // Halved one by one, so that the sum can't overflow.
      *out = sorted_.size() % 2 != 0 ? sorted_[middle]
                                     : (sorted_[middle - 1] >> 1) + (sorted_[middle] >> 1);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal

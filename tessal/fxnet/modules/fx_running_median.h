// The median of the last values of a stream.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

// Input and output: i32.
class FxRunningMedian final : public FxModule {
 public:
  FxRunningMedian();

  // An inactive one gives nothing.
  void SetActive(bool isActive);

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  static constexpr std::size_t kLength = 9;

  bool isActive_ = false;
  std::vector<std::int32_t> latest_;  // a ring once it is full
  std::size_t oldest_ = 0;
  std::vector<std::int32_t> sorted_;
};

}  // namespace tessal

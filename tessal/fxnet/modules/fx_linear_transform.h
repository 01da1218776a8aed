// Feature vectors times a matrix that the model brings.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/fx_matrix.h"

namespace tessal {

// Input and output: u8 features.
class FxLinearTransform final : public FxModule {
 public:
  // A matrix takes all values of a frame, or the beginnings of three blocks of this size, and the
  // three values behind them. 0: all.
  explicit FxLinearTransform(std::uint32_t blockSize) : FxModule(1, 1), blockSize_(blockSize) {}

  // For the frames of the queue that is read now. DataError for a matrix that doesn't fit them.
  // Null: nothing comes out.
  void SetMatrix(Ref<const LdaMatrix> matrix);

 private:
  struct Range {
    std::size_t begin, length;
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  const std::size_t blockSize_;
  Ref<const LdaMatrix> matrix_;
  std::vector<Range> ranges_;  // of the values that are used
  std::vector<std::int16_t> values_;
  FxMatrix weights_;
  // Frames often repeat: then so does the result.
  std::vector<std::uint8_t> lastInput_, lastOutput_;
};

}  // namespace tessal

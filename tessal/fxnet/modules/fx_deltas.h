// How features change: adds their first and second derivatives.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

// Input: n i16 values; the first is an energy. Output, three frames later: the values but the
// energy, their derivatives, their second derivatives, then the energy with both of its own, and
// the energies of the next three frames. At the end the last frames follow, one each pass.
class FxDeltas final : public FxModule {
 public:
  explicit FxDeltas(FxRate rate);

  // Only an active one takes frames.
  void SetActive(bool isActive) noexcept;
  void Restart();
  // No frame with this number or a higher one comes out.
  void EndBefore(std::uint32_t frame) noexcept { endFrame_ = frame; }

 private:
  using Row = std::vector<std::int16_t>;

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void Push(const std::int16_t* values);
  void Write(const Row& values, const Row& first, const Row& second,
             std::array<std::int16_t, 3> energies);

  const std::size_t nbrValues_;
  std::array<Row, 4> values_;  // the latest last
  std::array<Row, 3> first_;
  Row second_;
  Row zeros_;
  std::uint32_t nbrReceived_ = 0;
  std::uint32_t nextFrame_ = 0;
  std::uint32_t endFrame_ = 0xFFFFFFFF;
  bool isFlushing_ = false;
  std::uint32_t nbrToFlush_ = 0;
};

}  // namespace tessal

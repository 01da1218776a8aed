// Small modules for streams of a byte or two.
#pragma once

#include <cstdint>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

// u8 to u8: 255 from above one threshold until below another, else 0.
class FxHysteresis final : public FxModule {
 public:
  FxHysteresis();
  void Restart() noexcept { isOn_ = false; }

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  static constexpr std::uint8_t kOnAbove = 192, kOffBelow = 96;

  bool isOn_ = false;
};

// u8 to u8.
class FxFlag final : public FxModule {
 public:
  enum class Kind {
    NonZero,  // 255 for all but 0
    Sign,     // the highest bit, as 0 or 1
  };
  explicit FxFlag(Kind kind);

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  const Kind kind_;
};

// u16 to u16. Frames of all ones at the beginning say that the values come late: they are left out,
// and as many frames without a value (0x8000) follow at the end.
class FxDelayAlign final : public FxModule {
 public:
  FxDelayAlign();
  void Restart() noexcept;
  // No frame with this number or a higher one comes out.
  void EndBefore(std::uint32_t frame) noexcept { endFrame_ = frame; }

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void Write(std::uint16_t value);

  bool isLeading_ = true;
  std::uint32_t nbrPending_ = 0;
  std::uint32_t nextFrame_ = 0;
  std::uint32_t endFrame_ = 0xFFFFFFFF;
};

}  // namespace tessal

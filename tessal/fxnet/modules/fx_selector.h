// Passes on one of four streams: the cepstra of speakers with longer and shorter vocal tracts. A
// byte beside each frame says which of them fits the speaker, and which one may fit better.
#pragma once

#include <cstdint>
#include <optional>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"

namespace tessal {

// Streams are named by bits: 1, 2, 4 and 8 for the inputs 0 to 3. Input 4: u8, the stream that
// fits, times 16, and the other one. Outputs: 0 the frame that was chosen, 1 u8 the number of its
// input.
class FxSelector final : public FxModule {
 public:
  static constexpr std::size_t kNbrStreams = 4;

  explicit FxSelector(FxRate rate);

  // `inputs`: which ones get frames, bit 4 for the byte. `forced`: this stream whatever the byte
  // says; 0: none. ArgError, and nothing changes, when that isn't one of those there.
  void SetAvailable(std::uint32_t inputs, std::uint32_t forced);
  void SetEnabled(bool isEnabled) noexcept;

  // An utterance begins.
  void Restart() noexcept;
  // The same one begins again, with the stream that may fit better, and stays with it.
  void RestartWithOther() noexcept;
  // Whether that would change anything.
  bool IsOtherBetter() const noexcept;

  void SaveState(ByteWriter& out) const;
  // Looks at the record, but takes nothing from it: every frame brings its own choice.
  void LoadState(ByteReader& in) const;

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void Choose(std::uint8_t stream) noexcept;
  void ApplyDefault() noexcept;

  static constexpr std::uint8_t kNone = 255;

  const std::uint32_t frameSize_;
  std::uint8_t default_ = kNone;
  std::uint8_t forced_ = 0;
  std::uint8_t current_ = kNone;
  std::uint8_t other_ = kNone;
  std::optional<std::size_t> input_;  // that `current_` names
  bool hasChanged_ = false;
  bool isLocked_ = false;
  bool isFirst_ = true;
  bool isEnabled_ = true;
};

}  // namespace tessal

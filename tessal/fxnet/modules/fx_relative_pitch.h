// Says how high the pitch is compared with that of the speaker so far.
#pragma once

#include <cstdint>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"

namespace tessal {

// Input: a PitchContourFrame. Output: u8 percent of the average pitch, at most 250 and 0 without
// pitch, and u8 slope; {255, 255} for placeholders.
class FxRelativePitch final : public FxModule {
 public:
  FxRelativePitch();

  // Speech begins.
  void Restart() noexcept;
  // The class of speakers that was found. For another one the average begins anew: at once, or,
  // when it has begun already, with the next speech.
  void SetSpeakerClass(std::uint16_t speakerClass) noexcept;
  // Learns anew.
  void ResetState() noexcept;
  bool HasLearnt() const noexcept { return nbrAveraged_ > 1 || speakerClass_ != 0; }

  void SaveState(ByteWriter& out) const;
  // Learns anew when nothing is left to read: the state was saved without this module. Fails for
  // damaged or foreign records, and changes nothing then.
  void LoadState(ByteReader& in);

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  std::uint8_t Compute(std::uint32_t pitch) noexcept;
  void RestartAverage() noexcept;

  std::uint32_t average_;           // in 1/64 Hz
  std::uint16_t nbrAveraged_;       // up to where smoothing takes over
  std::uint16_t speakerClass_ = 0;  // 0: not known yet
  std::uint16_t nextClass_ = 0;
  bool isRestartPending_ = false;
  bool isStarted_ = false;
};

}  // namespace tessal

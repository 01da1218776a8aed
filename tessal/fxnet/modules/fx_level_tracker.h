// Follows the level of the input: that of the noise, how far levels spread, and that of speech.
//
// The noise is the level below which a seventh of the last 40 frames lie, and the spread reaches up
// to where a seventh lie above, both smoothed. The output is a level between the two, from which on
// a frame may be speech.
//
// On request it also steers the gain of the host's input: it asks for another one when the level of
// speech has strayed from its target, and once the gain has settled, it warns when that is at an
// end of its range.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"

namespace tessal {

struct GainReport {
  bool isAtLimit;      // a warning; else a request for `gain`
  std::uint16_t gain;  // 0 in a warning
  std::uint32_t frame;

  bool operator==(const GainReport&) const = default;
};

// Levels in Q25. Durations in frames.
struct LevelTrackerSettings {
  FxRate rate;
  std::int32_t targetLevel = FactsOf(rate).loudest - 61809548;  // of speech: 8 dB below the loudest
  std::int32_t firstSpeech = 82338470;  // above noise and spread, until there is speech: 11 dB
  std::uint16_t skipped = 2;            // at the beginning
  std::uint16_t loudRun = 10;           // sound that stays loud for longer is speech
  std::uint16_t hold = 40;              // and so is what follows it
  std::uint16_t updateEvery = 50;       // of speech
  std::int32_t gainStep = 6;            // how much a deviation from the target changes the gain
};

// Input: i32 log level (Q25) of a frame. Output: i32 threshold.
class FxLevelTracker final : public FxModule {
 public:
  explicit FxLevelTracker(FxRate rate);

  // Learns anew.
  void Reset() noexcept;

  // `gain` is the present one; 0: the host doesn't want to be asked. With `isLoose`, a gain that
  // has settled may later change by more.
  void SetGainTracking(std::uint16_t gain, bool isLoose) noexcept;
  // The host has set this gain.
  void AcknowledgeGain(std::uint16_t gain) noexcept;
  // What the last pass has to say to the host, if anything.
  const std::optional<GainReport>& report() const noexcept { return report_; }

  void SaveState(ByteWriter& out) const;
  // Fails for damaged or foreign records, and changes nothing then.
  void LoadState(ByteReader& in);

 private:
  static constexpr std::size_t kNbrLevels = 40;  // counted
  static constexpr std::size_t kDelay = 20;      // frames
  static constexpr std::size_t kNbrBins = 150;

  // What is kept from one session to the next. Levels in Q25.
  struct State {
    bool isInitialised = false;
    std::int32_t speech = 0;  // with gain tracking: above noise and spread
    std::int32_t spread = 0;  // Q30
    std::int32_t noise = 0;
    std::int32_t peak = 0;
    std::uint16_t loudRun = 0;
    std::uint16_t hold = 0;  // frames until speech counts as over
    std::uint16_t skip = 0;  // frames until levels count
    std::uint16_t interval = 0;
    std::array<std::int32_t, kDelay> levels{};
    std::uint32_t nextLevel = 0;
    std::array<std::uint16_t, kNbrLevels> binOf{};  // of the last levels, in a ring
    std::uint16_t nextBin = 0;
    std::uint16_t nbrBinned = 0;
    std::array<std::uint16_t, kNbrBins> bins{};
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  std::int32_t Track(std::int32_t level) noexcept;
  void Initialise(std::int32_t level) noexcept;
  std::uint32_t CountLevel(std::int32_t level) noexcept;
  void FollowSpeech(std::int32_t level, std::int32_t threshold, std::int64_t offset) noexcept;
  void TellSpeech(bool wasRelative, bool isRelative) noexcept;
  void StepGain(std::uint32_t frame) noexcept;
  void CheckGainSettled() noexcept;
  void AdjustGain(std::uint32_t frame) noexcept;
  bool isGainTracked() const noexcept { return trackedGain_ != 0; }

  const LevelTrackerSettings settings_;

  State state_;

  std::optional<GainReport> report_;
  std::uint16_t trackedGain_ = 0;  // as the host gave it; 0: off
  std::uint16_t gain_ = 0;         // 0 while the host hasn't said
  std::uint16_t lastGain_ = 0;
  std::uint16_t lockedGain_ = 0;  // 0: not settled yet
  std::uint16_t tolerance_;       // around it
  std::uint16_t waiting_ = 0;     // frames left for the host's answer
  bool isChangePending_ = false;
  std::uint16_t nbrUpdates_ = 0;  // of the speech level
  std::uint16_t nbrUpdatesBefore_ = 0;
};

}  // namespace tessal

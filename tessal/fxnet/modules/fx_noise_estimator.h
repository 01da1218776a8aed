// Estimates the background noise in each band, and takes it out of the speech.
//
// For every frame: is there speech? Then the noise estimate stays nearly as it is, else it follows
// the frame. Each band is then lowered by as much as its signal-to-noise ratio says (a
// log-spectral-amplitude gain). Band energies and levels are natural logarithms in Q25; "a sum" of
// two of them is the logarithm of the sum of what they stand for.
//
// While a microphone is muted, the noise stays as it was, also into the next recording.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"

namespace tessal {

enum class LevelWarning : std::uint32_t {
  TooQuiet = 0,   // speech stayed below what can be recognised
  TooNoisy = 1,   // it was loud enough, but hardly louder than the noise
  LevelDrop = 2,  // the background became much quieter than at the start
};
struct LevelReport {
  LevelWarning warning;
  std::uint32_t frame;
  bool operator==(const LevelReport&) const = default;
};

struct NoiseOptions {
  std::uint32_t risingFrom = 0;  // bands from here on never fall; 0: off
  bool hasFixedThresholds = false;
  bool suppresses = true;
  bool operator==(const NoiseOptions&) const = default;
};

// Logarithms in Q25. A share of something is told by its logarithm, too.
struct NoiseEstimatorSettings {
  FxRate rate;
  // The first frames are taken for noise: so many when they are shorter than 14 ms, or else.
  std::uint32_t nbrInitialShort = 5, nbrInitialLong = 4;
  std::uint32_t historyLength = 1;  // the noise follows so many frames late
  std::uint32_t oddsLength = 5;     // and freely when none of so many was like speech
  // It follows by 1 / (1 + 80 * the odds of speech), but at most by 0.1.
  std::int32_t oddsWeight = 147062619, mostFollowed = -77249649;
  // How a band stands out is smoothed: 0.67 of what it was, and 0.33 of what it is.
  std::int32_t shareBefore = -13417262, shareNow = -37217430;
  // No band is lowered further than to 0.05, and none at all when speech is 30 dB above the noise.
  std::int32_t gainFloor = -100507809, clearSnr = 231785790;
  // Speech is "too quiet" 25 dB below the loudest sound, and "too noisy" 12 dB above the noise.
  std::int32_t lowLevel = FactsOf(rate).loudest - 193154825, lowSnr = 92714316;
};

// Inputs: 0 i32 band energies, 1 u8 what FxAudioFrame says of the samples. Outputs: 0 i16 clean band
// energies (Q9), 1 u8 speech probability; the main one also 2 i32 their level, 3 u32: a background
// that had seemed to be speech was found out after so many frames, else 0, 4 i16 signal to noise
// (hundredths of a dB).
class FxNoiseEstimator final : public FxModule {
 public:
  enum class Role { Main, Extra };
  FxNoiseEstimator(FxRate rate, Role role);

  // Extra ones have their inputs attached and detached with it.
  void SetActive(bool isActive);
  // In samples. ArgError below a millisecond.
  void SetFrameShift(std::uint32_t samples);
  void SetOptions(const NoiseOptions& options) noexcept { options_ = options; }
  const NoiseOptions& options() const noexcept { return options_; }

  // New audio; the level of the speaker stays known.
  void Restart() noexcept;
  void KeepLevel() noexcept;
  void RestoreLevel() noexcept;
  // Another speaker, or another microphone.
  void Forget() noexcept { hasSpeechLevel_ = knowsNoise_ = false; }
  // Speech has ended: tells whether it was too quiet or too noisy.
  void EndSpeech();
  std::int32_t GetSignalToNoise() const noexcept;
  // Of all bands together.
  std::int32_t noiseLevel() const noexcept { return noiseLevel_; }

  // `module`: the number of this one in its graph.
  void SaveState(ByteWriter& out, std::uint8_t module) const;
  void LoadState(ByteReader& in);

  // Whether the last pass has found out that what seemed to be speech behind silence is the room.
  bool hasFoundRoom() const noexcept { return hasFoundRoom_; }
  // What the last pass, or EndSpeech, found.
  std::span<const LevelReport> reports() const noexcept { return reports_; }

 private:
  using Bands = std::vector<std::int32_t>;
  struct Probability {
    std::int32_t fast = 0, slow = 0;  // log-odds of speech
    std::uint32_t speech = 0;         // Q31
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void Reset() noexcept;

  void FillInNoise() noexcept;
  void JudgeFirstSound(bool isMuted);
  void CheckStationarity();
  void CheckLevelDrop();
  void UpdateNoise();
  void UpdateSpeechProbability() noexcept;
  std::pair<std::int32_t, std::int32_t> FindRises(std::int32_t fast,
                                                  std::int32_t slow) const noexcept;
  std::int32_t UpdateLogOdds(std::int32_t before, std::int32_t rise) const noexcept;
  void TrackNoiseUnderSpeech();
  void TrackSpeechLevel() noexcept;
  void EstimatePriorSnr();
  void ComputeGains() noexcept;
  void FillValleys(Bands& values, const Bands& ratios, std::int32_t threshold,
                   std::int32_t slope) const noexcept;
  void CheckSpeechLevel();
  void ReportTooQuiet();
  void Report(LevelWarning warning);

  const bool isMain_;
  const NoiseEstimatorSettings settings_;
  const std::size_t nbrBands_;
  NoiseOptions options_;

  bool isActive_ = false;
  std::uint32_t nbrInitialFrames_ = 0;
  std::uint32_t levelWindow_ = 0;  // frames

  const std::int32_t* x_ = nullptr;  // the bands of this frame
  Bands filled_;                     // these, where it was muted
  Bands noise_, posterior_, feedback_, clean_, ratios_;
  std::vector<Bands> history_;
  std::size_t historyAt_ = 0;
  std::size_t nbrInHistory_ = 0;
  std::vector<std::int32_t> logOdds_;
  std::size_t logOddsAt_ = 0;
  Probability probability_;
  std::uint32_t initialFrame_ = 0;
  std::uint32_t speechRun_ = 0;  // frames in which the noise was tracked under speech

  bool knowsNoise_ = false;  // has heard more than a muted microphone
  // The first sound behind silence, as if it were a room.
  Bands room_;
  std::uint32_t nbrJudged_ = 0;
  std::int64_t unsteadiness_ = 0;
  bool hasFoundRoom_ = false;

  std::int32_t noiseLevel_ = 0;
  std::int32_t speechLevel_ = 0, keptSpeechLevel_ = 0, speechLevelFloor_;
  bool hasSpeechLevel_ = false, hadSpeechLevel_ = false;
  std::int32_t signalToNoise_ = 0;
  std::int32_t maxSpeechLevel_;
  std::uint32_t nbrSpeechFrames_ = 0;
  std::uint32_t nbrBelowLevel_ = 0;

  // The background in blocks of seven frames, of which the medians are kept.
  std::vector<Bands> median_, blocks_;
  Bands reference_;
  std::size_t block_ = 0;
  std::size_t nbrBlocks_ = 0;
  std::uint32_t stationary_ = 0;
  bool isDropExpected_ = false, hasDropped_ = false;

  std::uint32_t nbrFrames_ = 0;
  std::uint32_t firstFrame_ = 0;
  bool hasEnded_ = false;
  std::vector<LevelReport> reports_;
};

}  // namespace tessal

// Makes features comparable between speakers, rooms and microphones: subtracts the mean of each
// dimension, divides by its standard deviation, and puts the result into a byte.
//
// Both are estimated all the time, beginning with statistics of much speech. Old frames count less
// and less. Which frames count is said beside them, sometimes a little late.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"

namespace tessal {

// In frames of 12 ms, where nothing else is said.
struct NormaliserSettings {
  std::uint32_t priorWeight = 100;        // the statistics of much speech count for so many
  std::uint32_t weightAfterChange = 200;  // what was learnt does, when the speaker changes
  std::uint32_t longMemory = 1000, shortMemory = 500;  // and when new speech begins
  std::uint32_t updateEvery = 10;                      // 0: what is learnt is never used
  std::uint32_t windowMs = 100;      // an onset counts with its last one or two of these
  std::uint32_t historyLength = 16;  // frames by which the speech detector may be late
  std::uint8_t usableAbove = 243;    // of 255: only such frames count
};

// Inputs: 0 i16 features, then the energies of three frames to come, 1 u8: how well the frame can
// be used, 2 u8 mode, u8 delay (frames), 3 u8 class; changes of it are a change of the speaker.
// Output: u8 features; 127 is the mean, 51 steps are a standard deviation.
class FxMeanVarNormaliser final : public FxModule {
 public:
  // DataError for statistics in which a dimension hardly varies.
  FxMeanVarNormaliser(FxRate rate, Ref<const PriorStatisticsSection> prior);

  void SetActive(bool isActive);
  // `featureKinds`: a set of FeatureKind.
  void SetModel(std::uint32_t frameShiftMs, std::uint32_t featureKinds) noexcept;
  void ReleaseModel() noexcept { frameMs_ = 0; }
  // Which of two speeds of forgetting.
  void SetUsesLongMemory(bool isLong) noexcept;
  bool usesLongMemory() const noexcept { return usesLongMemory_; }
  void SetInputUsed(std::size_t input, bool isUsed) noexcept;

  // False for kinds that don't go together.
  bool PrepareStart();
  void Start() noexcept;
  void RestoreLevel() noexcept { energy_.level = energy_.keptLevel; }
  // Another speaker: what was learnt counts little from now on.
  void Forget();
  void Freeze();
  void Unfreeze() noexcept { isFrozen_ = false; }
  // Whether enough was heard in this utterance to normalise it anew.
  bool IsReady() const noexcept;

  // `module`: the number of this one in its graph.
  void SaveState(ByteWriter& out, std::uint8_t module) const;
  // Records of versions 4 to 6.
  void LoadState(ByteReader& in, std::uint32_t version);
  void ResetState() { ResetToPrior(); }

 private:
  struct Sums {
    std::vector<std::int64_t> values;
    std::vector<std::uint64_t> squares;
    std::uint32_t nbrFrames = 0;

    void Clear(std::size_t size);
    void Add(const Sums& other);
  };
  struct Scale {
    std::int16_t mean = 0;
    std::uint16_t factor = 0;
    std::int16_t shift = 0;
  };
  // Follows the range of the energies.
  struct Energy {
    std::vector<std::int16_t> latest;
    std::size_t at = 0;
    std::int32_t floor = 32767;
    std::int32_t ceiling = 0;
    std::int32_t secondCeiling = 0;  // of the beginning of the utterance; see IsReady
    std::int32_t level = -32768;  // the loudest of this utterance, from which the next one begins
    std::int32_t keptLevel = -32768;  // that of the last one, if this one doesn't stand
    // First frames of new audio that get quieter and quieter: what fades there began before it.
    std::uint32_t nbrFading = 0;
    bool looksForFade = false;

    void FindFloor() noexcept;
    std::int32_t GuessCeiling() const noexcept;
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void Learn(std::uint32_t mode, std::uint32_t delay);
  void Accumulate(Sums& sums, const std::vector<std::int16_t>& row) const noexcept;
  void MergeWindows();
  void Update();
  void Rescale(std::uint32_t weight);
  void ResetToPrior();
  void SetKind(std::uint32_t featureKinds) noexcept;
  void DeriveTimes() noexcept;
  void TrackEnergy(const std::int16_t* x) noexcept;
  void MapEnergies(const std::int16_t* x, std::uint8_t* out) const noexcept;

  const NormaliserSettings settings_;
  const std::size_t nbrValues_;
  const Ref<const PriorStatisticsSection> prior_;

  std::uint32_t featureKinds_ = kPlainFeatures;  // that the model reads
  std::uint32_t learntKinds_ = kPlainFeatures;   // from which the statistics were made
  bool staticOnly_ = false;                      // means of derivatives are 0
  bool mapsEnergies_ = false;
  std::uint32_t frameMs_ = 0;
  bool usesLongMemory_ = true;
  std::uint32_t windowLength_ = 0, updatePeriod_ = 0, memory_ = 0;

  Sums sums_;  // nbrFrames: those since the last update
  std::vector<Scale> scales_;
  std::uint32_t weight_ = 0;       // frames for which the sums stand
  std::uint32_t totalFrames_ = 0;  // with which they were made, up to a limit
  std::array<Sums, 2> windows_;
  std::size_t window_ = 0;
  bool mergesWindows_ = false;
  std::vector<std::vector<std::int16_t>> history_;  // the newest first
  std::vector<std::uint8_t> scores_;
  Energy energy_;

  bool isActive_ = false;
  bool isFrozen_ = false;
  bool isReady_ = false;
  std::int32_t class_ = -1;
  bool hasClassChanged_ = false;
  std::uint32_t nbrLearnt_ = 0;  // in this utterance
  std::uint32_t nbrProcessed_ = 0;
};

}  // namespace tessal

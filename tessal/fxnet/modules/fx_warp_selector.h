// Finds out which layout of the bands suits the speaker: vocal tracts differ in length, and so do
// the frequencies of their resonances.
//
// There are up to four classes: 1, 2, 4 and 8, for the layouts 0 to 3. Each frame of speech is
// compared with a codebook of spectra, and each class has a table that says how badly such a
// spectrum fits it. The class with the lowest sum wins, if it wins clearly.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"

namespace tessal {

// In frames of speech.
struct WarpSelectorSettings {
  std::uint32_t dimension = 12;                         // values of a cepstrum that are compared
  std::uint32_t shortHistory = 120, longHistory = 200;  // from which their mean is taken
  std::uint32_t blockSize = 20;                         // it moves by so many at a time
  std::uint32_t seedWeight = 20;                        // what the tables say counts for so many
  std::uint8_t speechAbove = 208;                       // of 255: only such frames count
};

// Inputs: 0 u8 speech probability, 1 u8 state of the speech detector, u8 delay, 2 to 5 cepstra of
// the four layouts. Output: u8: the class decided for, times 16, and the one that it may become.
class FxWarpSelector final : public FxModule {
 public:
  static constexpr std::size_t kNbrClasses = 4;
  static constexpr bool FollowsSpeaker(std::uint32_t mode) noexcept {
    return mode == 6 || mode == 14;
  }

  // `section` is used when the model has none; null: there is none.
  FxWarpSelector(FxRate rate, Ref<const WarpSelectorSection> section);

  // `mode`: 1, 2, 4 or 8 for that class whoever speaks; 6 chooses among the first three, 14 among
  // all. DataError for a section that can't be used.
  void SetMode(std::uint32_t mode, bool hasLongHistory);
  void SetModel(std::uint32_t featureKinds, Ref<const WarpSelectorSection> section);
  void ReleaseModel() { SetModel(0, nullptr); }

  void SetActive(bool isActive) noexcept;
  void SetInputUsed(std::size_t input, bool isUsed) noexcept;
  // Which layout the bands behind an input have. REQUIRES: 2 <= input <= 5, index < 4.
  void ServeClass(std::size_t input, std::size_t index) noexcept;
  // `isSwitching`: one input, whose bands get the layout that was chosen; else `classes` have
  // inputs of their own.
  void SetSwitching(bool isSwitching, std::uint32_t classes);
  bool usesOneInput() const noexcept { return usesOneInput_; }
  std::uint32_t GetClassesInUse() const noexcept { return (available_ & mode_) | sectionDefault_; }

  // Another speaker.
  void Forget();
  // A stretch of audio is going to begin.
  void PrepareStart();
  // An utterance begins; Restore undoes what was learnt since.
  void Start();
  void Restore();

  void SaveState(ByteWriter& out) const;
  void LoadState(ByteReader& in, std::uint32_t version);
  void ResetState() { Reset(); }

  // The layouts that were chosen since the last call, in order. They hold from the next frame on.
  std::span<const std::uint32_t> TakeChanges() noexcept;
  bool isSwitching() const noexcept { return isSwitching_; }

 private:
  using Scores = std::array<std::uint32_t, kNbrClasses>;

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void LoadSection();
  void UpdateMasks() noexcept;
  void Reset();

  void AddToMean(const std::int16_t* values) noexcept;
  void UpdateMean() noexcept;
  void SeedMean(std::span<const std::int16_t> seed) noexcept;
  std::size_t Quantise(const std::int16_t* values) const noexcept;
  void Score(std::size_t layout, std::size_t word) noexcept;
  void Decide() noexcept;
  void Apply(std::uint32_t newClass);
  void ApplyCandidate();

  const WarpSelectorSettings settings_;
  const Ref<const WarpSelectorSection> ownSection_;

  std::uint32_t mode_ = 6;
  bool hasLongHistory_ = true;
  std::uint32_t featureKinds_ = 0;
  Ref<const WarpSelectorSection> modelSection_;
  Ref<const WarpSelectorSection> section_;  // in use
  std::uint32_t sectionDefault_ = 0;
  bool usesOneInput_ = false;
  bool isSwitching_ = false;
  bool isActive_ = false;
  std::array<std::size_t, kNbrClasses> inputOf_{};  // of each class; 0: none

  // Sets of classes.
  std::uint32_t requested_ = 0, available_ = 0, considered_ = 0, allowed_ = 0;
  std::uint32_t default_ = 1, current_ = 0, candidate_ = 0, decided_ = 0;
  std::uint32_t currentIndex_ = 0xFF;

  Scores scores_{};
  std::uint32_t nbrCounted_ = 0;
  std::vector<std::uint32_t> changes_, taken_;

  // The mean, over blocks of frames in a ring.
  struct Block {
    std::vector<std::int32_t> sums;
    std::uint32_t nbrFrames = 0;
  };
  std::vector<Block> blocks_;
  std::size_t block_ = 0;
  std::vector<std::int16_t> mean_;
  ByteWriter kept_;  // the state with which the utterance began
};

}  // namespace tessal

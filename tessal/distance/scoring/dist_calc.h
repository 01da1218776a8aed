// The base of the distance calculators, which turn feature vectors into acoustic scores.
//
// It owns everything that does not depend on the kind of model: the window of frames, the ring of
// scores that decoders read, the scores of group states, the parameters, and the registration as a
// user of the model. A derived class scores one direct state for all frames of the window.
//
// Scoring a frame allocates nothing: all buffers are sized by the window, and grow only when a
// larger one is asked for.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/scoring/change_detector.h"
#include "tessal/distance/scoring/feature_mean.h"
#include "tessal/distance/scoring/feature_rows.h"
#include "tessal/distance/scoring/frame_window.h"
#include "tessal/distance/scoring/group_history.h"
#include "tessal/distance/scoring/score_source.h"
#include "tessal/distance/scoring/selection_cache.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/platform/memory.h"
#include "tessal/platform/param_db.h"

namespace tessal {

inline constexpr ParamId DISTCALC_PARAM_UNITOFFSET_A = 0x3957ec85;
inline constexpr ParamId DISTCALC_PARAM_UNITOFFSET_B = 0x3957ec86;
inline constexpr ParamId DISTCALC_PARAM_LIMIT = 0x3957ec87;             // of the change detector
inline constexpr ParamId DISTCALC_PARAM_SCOREREPLAY = 0x3957ec88;       // of groups
inline constexpr ParamId DISTCALC_PARAM_MEANADAPTATION = 0x3957ec89;    // of the features
inline constexpr ParamId DISTCALC_PARAM_SPEAKERTRANSFORM = 0x3957ec8a;  // of the speaker profile
inline constexpr ParamId DISTCALC_PARAM_FORCELIMIT = 0x3957ec8b;
inline constexpr ParamId DISTCALC_PARAM_BATCHSIZE = 0x76503431;
// These three act on network models; the others accept and ignore them.
inline constexpr ParamId DISTCALC_PARAM_FRAMESTEP = 0x8147b3ec;
inline constexpr ParamId DISTCALC_PARAM_REPEATFACTOR = 0x81442a5b;
inline constexpr ParamId DISTCALC_PARAM_NETWORKBATCHING = 0x81431aa4;

inline constexpr std::uint32_t kMaxBatchSize = 24;

// The worst score that a direct state can have.
inline constexpr std::int32_t kWorstScore = 1020;

// What a calculator scores; the base's own work differs with it.
enum class ModelFamily : std::uint8_t {
  Mixtures,           // every type but the next two
  PrecisionMixtures,  // type 1
  Network,            // type 2
};

class DistCalc : public ScoreSource {
 public:
  DistCalc(const DistCalc&) = delete;
  DistCalc& operator=(const DistCalc&) = delete;

  // Unknown ids: a NotSupportedError. A refused value changes nothing.
  virtual void SetParam(ParamId id, ParamValue value);
  virtual ParamValue GetParam(ParamId id) const;

  // Registers with the model and takes over what it knows about the speaker; the next frame starts
  // afresh. EndUse hands that back.
  void BeginUse();
  void EndUse();

  // What the calculator has learnt from earlier frames, as bytes that the user keeps.
  std::size_t GetStateSize() const noexcept;
  // REQUIRES: GetStateSize() bytes; those to restore come from SaveState of the same model.
  void SaveState(std::span<std::byte> state) const noexcept;
  void RestoreState(std::span<const std::byte> state) noexcept;

  // --- ScoreSource ---
  bool SetFrameFeatures(const FrameFeatures& frame) override;
  void ResetFrame() noexcept final { frameSet_ = false; }
  bool HasFrame() const noexcept final { return frameSet_; }
  std::uint32_t GetStateCount() const noexcept final { return header_.NbrStates(); }
  std::uint32_t GetFrameValue() const noexcept final { return frameValue_; }
  std::uint32_t GetFrameIndex() const noexcept final {
    return lastFrameIndex_ == kNoFrame ? 0 : lastFrameIndex_;
  }
  std::uint32_t GetScoreShift() const noexcept final { return header_.scoreShift; }
  std::uint16_t GetScoringMode() const noexcept final { return scoringMode_; }
  std::span<const std::uint32_t> FetchProfileTransform() noexcept final;
  void SetFeatureMatrix(std::span<const std::uint16_t> factors) final;
  void RegisterFixedBatchSize(std::uint32_t size) final;
  std::uint32_t GetBatchSize() const noexcept override;

 protected:
  // Throws a NotSupportedError for a model without group tables. Allocates no window yet.
  DistCalc(Ref<AcMod> model, ModelFamily family, MemoryResource* resource);

  // --- for the kernels (ComputeStateScore of the derived class) ---

  const AcMod& model() const noexcept { return *model_; }
  const AcModHeader& header() const noexcept { return header_; }
  MemoryResource* resource() const noexcept { return resource_; }

  // The direct state of a state id. Group states and ids that don't exist give nbrDirectStates or
  // more: a kernel returns at once for them, as group states are scored when a batch starts.
  std::uint32_t DirectState(std::uint32_t stateId) const noexcept {
    return StateIndex(stateId) - header_.nbrGroupStates;
  }

  // Frames in the window; frame k of it has row k of the features and of the ring.
  std::uint32_t windowSize() const noexcept { return windowSize_; }

  // The features against which direct state `j` is scored: row k begins k * featureStride() bytes
  // behind it, at an address that is a multiple of 16. The bytes between featureDim and the stride
  // are 0; 32 bytes can be read from every multiple of 16 inside the rows.
  const std::uint8_t* BorrowStateFeatures(std::uint32_t j) const noexcept {
    return windowTransformed_ && transformSets_[j] != 0
               ? features_.Transformed(transformSets_[j] - 1u)
               : features_.Plain();
  }
  std::size_t featureStride() const noexcept { return features_.stride(); }

  // Writes the score of a state in row k. `score` lies in 0..kWorstScore.
  void StoreScore(std::uint32_t stateId, std::uint32_t k, std::int32_t score) noexcept {
    block_.ring[std::size_t{k} * block_.stride + StateIndex(stateId)] =
        static_cast<Score>(static_cast<std::uint32_t>(score) - frameValue_);
  }

  // Selections of mixture components; kernels of plain mixtures fill it, the base clears it when
  // the speech changes.
  SelectionCache selections_;

  // --- for calculators with a window of their own ---

  // Grows the window; does nothing when it is large enough.
  virtual void SetBatchSize(std::uint32_t size);
  // A ring of `rows` rows, nothing computed in it. The next frame starts afresh.
  void AllocateRing(std::uint32_t rows);
  void ClearRing() noexcept;

  // Whether the window of the last frame reaches as far as frame `f`. Flags kFrameRecording and
  // kFrameRestart together say that it does not.
  bool IsInLastBatch(std::uint32_t flags, std::uint32_t f) const noexcept;
  // The end of every SetFrameFeatures.
  void RememberFrame(std::uint32_t f, std::uint32_t flags) noexcept;

  // bests[k * nbrGroups + g] becomes the best score of group g in ring row firstRow + k (modulo the
  // rows), plus the frame value. Computes the members whose score is missing in `firstRow`.
  void ComputeGroupBests(std::uint32_t firstRow, std::uint32_t nbrRows, Score* bests) noexcept;
  // The score of a group state, from the bests of all groups in a frame; without the frame value.
  std::int32_t GroupStateScore(std::uint32_t groupState, const Score* bests) const noexcept;

  std::uint32_t frameValue_ = 0;
  std::uint32_t windowSize_ = 1;
  std::uint32_t defaultBatchSize_ = 1;
  std::uint32_t allocatedWindow_ = 0;
  std::uint32_t lastFrameIndex_ = kNoFrame;
  std::uint32_t lastFlags_ = 0;  // without those that only callers know
  ParamValue transformOn_ = 1;   // DISTCALC_PARAM_SPEAKERTRANSFORM

 private:
  void SetScoringMode();
  void BuildGroupStateOffsets() noexcept;

  bool Follows(const FrameFeatures& frame, std::uint32_t flags, std::uint32_t n) const noexcept;
  FrameWindow LocateFrame(std::uint32_t f, std::uint32_t flags, std::uint32_t n, bool reuse);
  void LoadFeatures(const FrameFeatures& frame, std::uint32_t position, std::uint32_t entered);
  void ClearRowsThatLeft(std::uint32_t left, std::uint32_t framesPerStep) noexcept;
  void RequestScoresOfStep(std::uint32_t framesPerStep) noexcept;
  void StartBatch(const FrameFeatures& frame, std::uint32_t flags, bool adjacent) noexcept;
  void ComputeGroupStates(std::uint32_t f, std::uint32_t flags) noexcept;
  std::uint32_t RowOf(std::uint32_t k) const noexcept {
    return (block_.currentRowIndex + k) % block_.rows;
  }

  Ref<AcMod> model_;
  const AcModHeader& header_;
  MemoryResource* resource_;
  ModelFamily family_;
  std::uint16_t scoringMode_;

  // --- the window ---
  FeatureRows features_;
  std::pmr::vector<std::uint8_t> transformSets_;  // of direct states: set + 1; 0: plain features
  std::pmr::vector<std::uint32_t> profileTransform_;  // a copy: other threads may teach the model
  std::pmr::vector<std::uint32_t> featureMatrix_;
  std::pmr::vector<Score> ring_;
  std::uint32_t fixedBatchSize_ = 0;
  std::uint32_t paramBatchSize_ = 0;
  std::uint32_t anchorFrame_ = kNoFrame;  // the last frame of the recording pass, or the first one
                                          // of a backward pass
  bool windowLoaded_ = false;             // the window holds the last frame
  bool windowTransformed_ = false;        // and its features for each transform set
  bool frameSet_ = false;

  // --- groups ---
  std::int16_t unitOffsetA_ = 0;
  std::int16_t unitOffsetB_ = 0;
  std::pmr::vector<std::int16_t> builtOffsets_;
  std::pmr::vector<Score> groupBests_;  // a row of nbrGroups for each frame of the batch
  GroupHistory history_;
  std::uint32_t lastRecorded_ = 0;
  std::uint32_t recordingFlags_ = 0;    // of that frame
  std::uint32_t replayEnd_ = kNoFrame;  // frames before it can be replayed; kNoFrame: still open
  bool replayOn_ = true;                // DISTCALC_PARAM_SCOREREPLAY

  // --- what is learnt from earlier frames ---
  ChangeDetector changes_;
  FeatureMean mean_;
  bool adaptationOn_ = true;  // DISTCALC_PARAM_MEANADAPTATION
  bool handBackMean_ = false;
};

}  // namespace tessal

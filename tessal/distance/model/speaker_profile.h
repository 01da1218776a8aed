// What a model has learnt about a speaker's voice.
//
// The states of a model belong to transform sets. For each set and each dimension of the features
// the profile has one factor, by which features are multiplied before they are scored, so that they
// come closer to the voices with which the model was trained. It learns from recognised utterances:
// where a state was recognised with confidence, it compares the features x with the nearest means m
// of that state and sums up m * m and x * m. The quotient of the sums is the factor from x to m
// (its inverse is the least-squares fit of x = m / factor). What is used lies two fifths of the way
// from 1.0 to there, so that little or unusual speech does no harm.
#pragma once

#include <cstdint>
#include <functional>
#include <memory_resource>
#include <mutex>
#include <span>
#include <vector>

#include "tessal/distance/model/ac_mod_header.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/distance/utterance/tag_result.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/memory.h"

namespace tessal {

struct AcModSpaClasses;  // ac_mod_tables.h

inline constexpr StreamType BINBLOCKSPEAKERPROFILE_STREAMTYPE = 0x17ac3470;

// 1.0 as a factor of the profile.
inline constexpr std::uint32_t kUnitFactor = 16384;

// What a profile needs of its model; everything must outlive the profile.
struct SpeakerProfileModel {
  const AcModHeader* header = nullptr;
  const AcModSpaClasses* spaClasses = nullptr;
  Dependency dependency{};  // AcMod::GetDependencyInfo
  // The front end has an extra output of kind 11 (FxNNConfig::extraOutput): in a model with one
  // parameter set the first two dimensions are then not learnt.
  bool hasExtraOutput = false;
  // AcMod::ComputeProfileStatistic.
  std::function<std::uint32_t(std::span<const std::uint8_t> features, std::uint32_t stateId,
                              std::span<std::uint8_t> nearest)>
      distance;
};

// Several threads may use one profile, for example to learn from one microphone while what is heard
// by another is scored.
class SpeakerProfile {
 public:
  // An empty profile: all factors are 1.0. REQUIRES: featureDim is not 0.
  SpeakerProfile(SpeakerProfileModel model, MemoryResource* resource);

  // Forgets everything.
  void Reset() noexcept;

  // Learns from the first hypothesis of `result`; nothing when there is none. `adapt` says that the
  // features were scored with this profile's factors: it then also checks whether these help, and
  // resets itself when they don't. The items of `frames` begin with the features. `result` may be
  // null.
  void Update(const ITagResult* result, const FrameArray& frames, bool adapt);

  // Rows of featureDim factors (16384 = 1.0), one for each transform set and a last one that stays
  // at 1.0. Good as long as the profile. While other threads may change it, copy them.
  std::span<const std::uint32_t> FetchTransform() const noexcept { return data_.transform; }
  // The first of them. REQUIRES: `to` has no room for more than there are.
  void CopyTransform(std::span<std::uint32_t> to) const noexcept;

  // Frames learnt.
  std::uint32_t GetSize() const noexcept;

  void Archive(OutputStream& out) const;
  // Replaces everything with what Archive wrote for the same model. When it throws, nothing was
  // changed: a DataError for what is no profile or a damaged one, a VersionError, an
  // InconsistentError for a profile of another model. Without a stream it is a Reset.
  void Load(Ref<RandomReader> stream);

 private:
  // What is kept from utterance to utterance, and archived. Row c of the sums is of transform set
  // c, the row behind them of all sets together.
  struct Data {
    Data(std::size_t sets, std::size_t dim, MemoryResource* resource);
    std::pmr::vector<std::uint32_t> sumMeanSquares;
    std::pmr::vector<std::uint32_t> sumFeatureMean;
    std::pmr::vector<std::uint32_t> transform;
    std::pmr::vector<std::uint32_t> frameCounts;  // [0]: all; [c + 1]: of set c
  };
  // The sums of one utterance; wide, since it may be long.
  struct Utterance {
    Utterance(std::size_t sets, std::size_t dim, MemoryResource* resource);
    void Clear() noexcept;
    std::pmr::vector<std::uint64_t> sumMeanSquares;
    std::pmr::vector<std::uint64_t> sumFeatureMean;
    std::pmr::vector<std::uint32_t> frameCounts;
  };

  void Forget() noexcept;
  void LearnItems(const ITagResult& result, const FrameArray& frames, bool adapt);
  void LearnFrame(std::span<const std::uint8_t> features, std::uint32_t stateId, std::uint32_t set,
                  std::uint32_t confidence, bool adapt);
  void Merge();
  void Estimate();

  SpeakerProfileModel model_;
  MemoryResource* resource_;
  std::uint32_t sets_;
  std::uint32_t dim_;

  mutable std::mutex mutex_;  // for all below
  Data data_;
  Utterance utterance_;
  std::pmr::vector<std::uint8_t> nearest_;
  std::pmr::vector<std::uint8_t> adapted_;
  // Frames on which the factors were checked; how many more of them got worse than better.
  std::uint32_t comparisons_ = 0;
  std::int32_t balance_ = 0;
};

}  // namespace tessal

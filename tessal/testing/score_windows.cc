/*
 * Checks calculators that take several frames at once against one that takes them singly. Two
 * random utterances are first scored frame by frame with a window of 1, which gives the reference.
 * For each window size, a new calculator is then led through random steps, and after each step its
 * scores for the current frame and some ahead are compared with the reference. One random
 * generator serves the frames and all walks, so a walk depends on those before it. The first
 * difference ends the run.
 */
#include "tessal/testing/score_windows.h"

#include <random>
#include <vector>

#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/testing/seed.h"

namespace tessal::testing {
namespace {

constexpr std::uint32_t kFrames = 60;
// Frames before and behind the utterance, so that windows can reach beyond it.
constexpr std::uint32_t kMargin = kMaxBatchSize;
constexpr std::uint32_t kSteps = 120;

class WindowWalk {
 public:
  WindowWalk(const Ref<AcMod>& model, std::uint32_t seed) : model_(model), random_(Seed(seed)) {
    for (Utterance& utterance : utterances_) {
      utterance.vectors.resize(kFrames + 2 * kMargin);
      for (auto& vector : utterance.vectors) {
        vector.resize(model->GetHeader().featureDim);
        for (std::uint8_t& value : vector) value = static_cast<std::uint8_t>(32 + random_() % 192);
      }
    }
    // Some frames of both differ in one value only.
    for (std::size_t f = 0; f < utterances_[0].vectors.size(); f += 1 + random_() % 3) {
      std::vector<std::uint8_t>& vector = utterances_[1].vectors[f];
      vector = utterances_[0].vectors[f];
      // Flipping the highest bit moves the value by 128, say from 40 to 168. At least half of the
      // time it is the last value, so a comparison of frames that leaves out their end would take
      // the two for the same.
      vector[random_() % 2 == 0 ? vector.size() - 1 : random_() % vector.size()] ^= 0x80;
    }
    // Needs the finished vectors of both utterances, and Compare needs its scores.
    ScoreFramesAlone();
  }

  // In windows of up to `most` frames.
  std::string Compare(std::uint32_t most) {
    std::uint32_t windowSize = most;
    proxy_ = NewProxy(windowSize);
    ScoreSource& source = proxy_->GetScoreCallbacks();
    // Later passes may replay what was recorded only if they see the same frames.
    const bool otherVectors = most % 2 != 0;
    // So odd sizes walk without replay and may change between the utterances, while even ones
    // replay and stay with utterance 0.
    proxy_->SetScoreReplay(otherVectors ? 0 : 1);

    std::uint32_t frame = 0;
    std::uint32_t flags = kFrameRecording;
    std::uint32_t frameValue = 0;
    std::uint32_t utterance = 0;
    std::string difference;
    for (std::uint32_t step = 0; step < kSteps && difference.empty(); step++) {
      if (random_() % 20 == 0) flags ^= kFrameBackward;
      const bool backward = (flags & kFrameBackward) != 0;
      // Draws of 0 and 9 to 19 take a single step; cases 1, 3, 4, 5 and 8 leave the frame where it
      // is.
      switch (random_() % 20) {
        case 1:
          flags ^= kFrameRecording;
          break;
        case 2:
          frame = random_() % kFrames;
          break;
        case 3:
          if (otherVectors) utterance = 1 - utterance;
          break;
        case 4:
          frameValue = random_() % 50;
          break;
        case 5:
          break;  // the same frame again
        case 8:
          windowSize = 1 + random_() % most;
          proxy_->SetParam(DISTCALCPROXY_PARAM_WINDOW, windowSize);
          break;
        case 6:
        case 7:
          // The walk may land within the last window, just behind it or beyond: with 4 frames from
          // frame 10 forward, 11 to 13 are within and 14 to 16 are not.
          frame = Move(frame, 1 + random_() % (windowSize + 2), backward);
          break;
        default:
          frame = Move(frame, 1, backward);
      }
      // Must not exceed windowSize, as CompareFrame expects a score for the last frame of the
      // step.
      const std::uint32_t framesPerStep = windowSize > 1 ? 1 + random_() % 2 : 1;
      source.SetFrameFeatures({.vectors = Vectors(utterance, frame, windowSize, backward),
                               .frameIndex = frame,
                               .flags = flags,
                               .framesPerStep = framesPerStep,
                               .frameValue = frameValue});
      difference = CompareFrame(source, utterance, frame, windowSize, backward, framesPerStep);
      if (!difference.empty()) {
        difference += " (window " + std::to_string(windowSize) + ", step " + std::to_string(step) +
                      ", flags " + std::to_string(flags) + ")";
      }
    }
    proxy_->EndUse();
    return difference;
  }

 private:
  struct Utterance {
    std::vector<std::vector<std::uint8_t>> vectors;  // of frames -kMargin ...
    std::vector<std::vector<Score>> scores;          // of frames 0 ... kFrames - 1
  };

  Owned<DistCalcProxy> NewProxy(std::uint32_t windowSize) const {
    MemoryResource* const resource = std::pmr::new_delete_resource();
    auto proxy = MakeOwned<DistCalcProxy>(resource, false, nullptr, resource);
    proxy->SetParam(DISTCALCPROXY_PARAM_WINDOW, windowSize);
    proxy->AttachAcMod(model_);
    proxy->BeginUse();
    proxy->SetMeanAdaptation(0);  // the mean of the speaker would depend on the walk
    return proxy;
  }

  // To the other end of the utterance where it ends.
  static std::uint32_t Move(std::uint32_t frame, std::uint32_t by, bool backward) {
    // Adding kFrames first keeps the unsigned difference from falling below zero: 3 back from
    // frame 1 is (1 + 60 - 3) % 60 = 58.
    return (backward ? frame + kFrames - by % kFrames : frame + by) % kFrames;
  }

  // The span refers to list_, so it holds only until the next call.
  std::span<const std::uint8_t* const> Vectors(std::uint32_t utterance, std::uint32_t frame,
                                               std::uint32_t count, bool backward) {
    list_.clear();
    for (std::uint32_t i = 0; i < count; i++) {
      // Backward, frame - i may wrap below zero, and adding kMargin wraps it back: frame 0 with i
      // = 5 gives kMargin - 5. As i stays below kMaxBatchSize, the index stays within the margins.
      const std::uint32_t at = kMargin + (backward ? frame - i : frame + i);
      list_.push_back(utterances_[utterance].vectors[at].data());
    }
    return list_;
  }

  void ScoreFramesAlone() {
    const Owned<DistCalcProxy> proxy = NewProxy(1);
    proxy->SetScoreReplay(0);
    ScoreSource& source = proxy->GetScoreCallbacks();
    for (std::uint32_t u = 0; u < 2; u++) {
      for (std::uint32_t f = 0; f < kFrames; f++) {
        source.SetFrameFeatures({.vectors = Vectors(u, f, 1, false), .frameIndex = f});
        std::vector<Score>& scores = utterances_[u].scores.emplace_back(source.GetStateCount());
        for (std::uint32_t s = 0; s < scores.size(); s++) scores[s] = source.GetStateScore(f, s);
      }
    }
    proxy->EndUse();
  }

  std::string CompareFrame(ScoreSource& source, std::uint32_t utterance, std::uint32_t frame,
                           std::uint32_t windowSize, bool backward, std::uint32_t framesPerStep) {
    const auto compare = [&](std::uint32_t f, std::uint32_t s, Score found) -> std::string {
      // The reference was recorded without setting a frame value, so the current one is taken off
      // here: 900 alone and a value of 30 make 870.
      const Score expected =
          static_cast<Score>(utterances_[utterance].scores[f][s] - source.GetFrameValue());
      if (found == expected) return {};
      return "frame " + std::to_string(f) + ", state " + std::to_string(s) + ": " +
             std::to_string(found) + " instead of " + std::to_string(expected);
    };
    // Backward past frame 0 this wraps to a huge number, so comparing with kFrames covers both
    // ends. Frames in the margins have vectors but no reference scores.
    const auto ahead = [&](std::uint32_t i) { return backward ? frame - i : frame + i; };
    const std::uint32_t nbrGroupStates = model_->GetHeader().nbrGroupStates;
    for (std::uint32_t s = 0; s < source.GetStateCount(); s++) {
      // Of the states behind the groups, about one in three is asked for, so the choice differs
      // from step to step.
      if (s >= nbrGroupStates && random_() % 3 != 0) continue;
      std::string difference = compare(frame, s, source.GetStateScore(frame, s));
      if (!difference.empty()) return difference;
      const std::uint32_t any = ahead(random_() % windowSize);
      if (s < nbrGroupStates) {
        // Ahead, those that have no score yet say so.
        const Score found =
            any < kFrames ? source.FetchFrameScores().Row(any)[s] : SCORE_NOT_COMPUTED;
        if (found != SCORE_NOT_COMPUTED) difference = compare(any, s, found);
        if (!difference.empty()) return difference;
        continue;
      }
      // What one step takes has been computed with the current frame.
      const std::uint32_t last = ahead(framesPerStep - 1);
      if (last < kFrames) {
        // Read from the row before GetStateScore is asked for another frame below; the other way
        // round, that call could have filled in the very score that is checked here.
        difference = compare(last, s, source.FetchFrameScores().Row(last)[s]);
        if (!difference.empty()) return difference;
      }
      if (any < kFrames) difference = compare(any, s, source.GetStateScore(any, s));
      if (!difference.empty()) return difference;
    }
    return {};
  }

  Ref<AcMod> model_;
  std::mt19937 random_;
  Utterance utterances_[2];
  std::vector<const std::uint8_t*> list_;
  Owned<DistCalcProxy> proxy_;
};

}  // namespace

std::string CompareWindowsWithSingleFrames(const Ref<AcMod>& model, std::uint32_t seed) {
  WindowWalk walk(model, seed);
  for (std::uint32_t windowSize = 1; windowSize <= kMaxBatchSize; windowSize++) {
    std::string difference = walk.Compare(windowSize);
    if (!difference.empty()) return difference + ", seed " + std::to_string(seed);
  }
  return {};
}

}  // namespace tessal::testing

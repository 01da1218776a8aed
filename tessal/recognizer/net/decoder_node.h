// A node that drives a decoder over the frames of the utterance.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "tessal/distance/scoring/score_source.h"
#include "tessal/distance/utterance/audio_type.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/recognizer/net/search_node.h"
#include "tessal/search/search_services.h"

namespace tessal {

// What all nodes of a network share. It must outlive them.
struct SearchNetSetup {
  ISearchServices* services = nullptr;
  const FrameArray* frames = nullptr;
  ScoreSource* scores = nullptr;  // null: no grammar has an acoustic model
  AudioType decoderType;          // of the items in `frames`
  std::uint32_t flagOffset = 0;   // in an item: the byte that says "don't adapt to this frame"
  std::uint32_t frameBytes = 0;   // of the features in an item
  IStatePrefetcher* prefetcher = nullptr;
  IStepObserver* observer = nullptr;
  NodeReports* reports = nullptr;
};

class DecoderNode : public SearchNode {
 public:
  ~DecoderNode() override;

  IDecoder& decoder() const noexcept { return *decoder_; }

 protected:
  // `usesPrefetcher`: only for first passes over a grammar.
  DecoderNode(Type type, IStepObserver::Pass pass, const SearchNetSetup& setup,
              std::unique_ptr<IDecoder> decoder, bool usesPrefetcher);

  void Start() override;
  void Handle(const NodeCommand& command) override;
  void Finish() override;

  // --- frames ---
  // Looks how many frames there are; call it first in Process.
  void UpdateAvailable();
  bool HasEnd() const noexcept { return endFrame_ != kOpenEnd; }
  // Whether a step can be done: a full window of frames is there, or these are the last ones.
  bool HasFramesForStep() const noexcept;
  bool IsAtEnd() const noexcept {
    return HasEnd() && (position_ >= endFrame_ || position_ >= available_);
  }
  // Ends the search at the frame, unless it ends earlier or is beyond it.
  void EndNoLaterThan(std::uint32_t frame) noexcept;
  // Moves on, and stops the decoder at its limit.
  void Advance(std::uint32_t frames) noexcept;

  // Scores and decodes a step. `flags` as in score_source.h.
  void StepFrames(std::uint32_t flags, std::uint32_t step);
  // Sets the frames of a step in the score source; false when there are none.
  bool ScoreFrames(std::uint32_t flags, std::uint32_t step);
  // One look at what was set.
  void Decode();

  // --- results ---
  // By the parameters of `parameters`, which also completes the hypotheses when `completes` says
  // so. The node is finished, unless the result says that there is more to come.
  Ref<IResult> BuildResult(ICtx* parameters, bool completes);

  // Hands over to a second search, unless the grammar wants a single one or its kind has none.
  void ReportFirstPass();

  std::uint32_t FramesPerStep() const noexcept { return framesPerStep_; }

  const SearchNetSetup& setup_;
  ScoreSource* const scores_;  // null: this search needs none
  std::unique_ptr<IDecoder> decoder_;
  // Of the context for which the decoder was made. The context may be of another one by now: guests
  // bring theirs along.
  const std::uint32_t kind_;
  std::uint32_t available_ = 0;
  std::uint32_t endFrame_ = kOpenEnd;
  bool hasNewFrames_ = false;
  bool hasBegun_ = false;  // the search may find something
  bool areAllDone_ = false;

  // Trailing silence ends the utterance once it has this length.
  std::uint32_t silenceMs_ = kOpenEnd;
  std::uint32_t frameShiftMs_ = 1;
  std::uint32_t silenceEnd_ = kOpenEnd;      // where the silence that was long enough ends
  std::uint32_t speechEndFrame_ = kOpenEnd;  // and where the search may stop because of it

 private:
  // How many frames are scored at once; a host may change it at any time.
  std::uint32_t WindowSize() const noexcept {
    return scores_ != nullptr ? scores_->GetBatchSize() : framesPerStep_;
  }
  // The window of a step, good until the next one.
  FrameFeatures CollectFrames(std::uint32_t flags, std::uint32_t step);

  bool usesPrefetcher_;
  std::uint32_t framesPerStep_;
  std::uint32_t maxFrames_ = 0;         // 0: no limit
  std::uint32_t markedEnd_ = kOpenEnd;  // the silence that is marked ends here
  bool wasResumed_ = false;
  bool isFirstStep_ = true;
  std::vector<const std::uint8_t*> vectors_;
  std::vector<std::uint8_t> zeroFrame_;
};

}  // namespace tessal

// Searches utterances of feature vectors, with the scores of a grammar's model.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <vector>

#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/search/search_services.h"

namespace tessal {

// `prefetches`: scores of all units of the grammar are computed at once, not when they are needed.
inline Ref<IResult> SearchFeatures(ISearchServices& searches, const Ref<ICtx>& grammar,
                                   const AudioType& type,
                                   const std::vector<std::vector<std::byte>>& vectors,
                                   bool prefetches) {
  // Declared before the proxy, which is given its address, so it is destroyed after the proxy.
  FrameArray frames(type.GetFrameSizeBytes(), std::pmr::new_delete_resource());
  DistCalcProxy proxy(false, &frames, std::pmr::new_delete_resource());
  proxy.AttachAcMod(Ref<AcMod>(grammar->BorrowAcMod()));
  proxy.SetSpeakerTransform(0);
  proxy.BeginUse();
  ScoreSource& scores = proxy.GetScoreCallbacks();
  // Stays null when `prefetches` is false, so both later uses test for it.
  const std::unique_ptr<IStatePrefetcher> prefetcher =
      prefetches ? searches.CreatePrefetcher(scores) : nullptr;
  if (prefetcher != nullptr) {
    prefetcher->AddContext(*grammar);
    prefetcher->Rebuild();
  }
  DecoderSetup setup;
  setup.context = grammar;
  setup.audioType = type;
  setup.scores = &scores;
  setup.frames = &frames;
  const std::unique_ptr<IDecoder> decoder = searches.CreateDecoder(setup);
  decoder->Start(0);
  // All frames are stored before the first is scored, because a batch reads ahead of the current
  // frame. Each vector is copied at its own length, so it must fit the frame size of `type`.
  for (const std::vector<std::byte>& vector : vectors) std::ranges::copy(vector, frames.Append());
  const std::uint32_t batchSize = scores.GetBatchSize();
  std::vector<const std::uint8_t*> batch(batchSize);
  const auto nbrFrames = static_cast<std::uint32_t>(vectors.size());
  for (std::uint32_t i = 0; i < nbrFrames; ++i) {
    for (std::uint32_t k = 0; k < batchSize; ++k) {
      // Past the end, the last frame is repeated to keep the batch full: with 10 frames and a
      // batch of 4, frame 8 gets frames 8, 9, 9, 9. Without vectors the loop isn't entered, so
      // `nbrFrames - 1` can't wrap.
      batch[k] =
          reinterpret_cast<const std::uint8_t*>(frames.ItemN(std::min(i + k, nbrFrames - 1)));
    }
    // Must come before prefetching and decoding, which work on the features set here. Only frame 0
    // carries the restart flag.
    scores.SetFrameFeatures({.vectors = batch,
                             .frameIndex = i,
                             .flags = kFrameRecording | (i == 0 ? kFrameRestart : 0)});
    if (prefetcher != nullptr) prefetcher->Prefetch();
    decoder->ProcessFrame();
    scores.ResetFrame();
  }
  decoder->Finish();
  // Built while the decoder still exists and before the proxy's use ends.
  Ref<IResult> result =
      searches.CreateResultBuilder(CTXKIND_FST, ResultType::NBest)->Build(*decoder, 3, kNoFrame);
  proxy.EndUse();
  return result;
}

}  // namespace tessal

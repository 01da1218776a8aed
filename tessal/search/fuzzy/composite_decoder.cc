/*
 * Passes the calls of a decoder on to its parts, in the order they were added. One step spans the
 * least common multiple of their steps, so all parts stand at the same frame after it. Without
 * parts a step is 1 frame, and the search counts as finished.
 */
#include "tessal/search/fuzzy/composite_decoder.h"

#include <algorithm>
#include <numeric>

namespace tessal {

void CompositeDecoder::Start(std::uint32_t firstFrame) {
  for (const Part& part : parts_) part.decoder->Start(firstFrame);
  isStopped_ = false;
}

void CompositeDecoder::ProcessFrame() {
  const std::uint32_t nbrFrames = GetNbrFramesPerStep();
  for (const Part& part : parts_) {
    if (part.decoder->IsFinished()) continue;
    const std::uint32_t step = part.decoder->GetNbrFramesPerStep();
    // Parts of 2 and 3 frames share a step of 6 and are called 3 times and twice. The division has
    // no remainder, so no part runs ahead.
    for (std::uint32_t done = 0; done < nbrFrames; done += step) part.decoder->ProcessFrame();
  }
}

void CompositeDecoder::Finish() {
  for (const Part& part : parts_) part.decoder->Finish();
}

void CompositeDecoder::ReleaseSearchData() {
  for (const Part& part : parts_) part.decoder->ReleaseSearchData();
}

std::uint32_t CompositeDecoder::GetNbrFramesPerStep() const {
  std::uint32_t nbrFrames = 1;
  // Finished parts count too, so the step keeps its length when one ends.
  for (const Part& part : parts_) {
    nbrFrames = std::lcm(nbrFrames, part.decoder->GetNbrFramesPerStep());
  }
  return nbrFrames;
}

bool CompositeDecoder::IsFinished() const {
  return std::ranges::all_of(parts_, [](const Part& part) { return part.decoder->IsFinished(); });
}

bool CompositeDecoder::AcceptsBatches() const {
  return std::ranges::all_of(parts_,
                             [](const Part& part) { return part.decoder->AcceptsBatches(); });
}

}  // namespace tessal

/*
 * Fills in the times of a hypothesis and its items from their frames.
 */
#include "tessal/result/time_mapper.h"

namespace tessal {
namespace {

// Begin and end are judged separately, so one unknown frame doesn't keep the other from being set.
template <class Spoken>
void SetTimes(Spoken& spoken, const IFrameMapper& mapper) {
  if (spoken.beginFrame != kNoFrame) spoken.beginTimeMs = mapper.FrameToMs(spoken.beginFrame);
  if (spoken.endFrame != kNoFrame) spoken.endTimeMs = mapper.FrameToMs(spoken.endFrame);
}

}  // namespace

void SetTimesFromFrames(NBestHypothesis& hypothesis, const IFrameMapper& mapper) {
  SetTimes(hypothesis, mapper);
  for (NBestItem& item : hypothesis.items) SetTimes(item, mapper);
}

}  // namespace tessal

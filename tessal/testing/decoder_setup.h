// What a recogniser gives to a decoder, with scores from a table.
#pragma once

#include <utility>

#include "tessal/search/decoder.h"
#include "tessal/testing/matrix_scores.h"

namespace tessal::testing {

// `scores` must outlive the decoder.
inline DecoderSetup SetupFor(Ref<ICtx> context, MatrixScores& scores) {
  DecoderSetup setup;
  setup.context = std::move(context);
  setup.scores = &scores;
  setup.frames = &scores.frames();
  setup.audioType.SetPCM16(16000, 10);
  return setup;
}

}  // namespace tessal::testing

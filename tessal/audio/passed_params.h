// What blocks tell the chain behind them at the start of an utterance: AudioConsumer::PassParam().
// Front ends also pass on some settings of their own: see front_end_params.h.
#pragma once

#include "tessal/platform/param_db.h"

namespace tessal {

// 1: a front end stands before, and says by events which speech is confirmed. Searches wait for
// that before they tell that speech has begun. Not passed: what comes is speech.
inline constexpr ParamId kWaitForConfirmedSpeech = 0x95bbd629;
// When the audio of the utterance began: ms by the logger's clock. Passed only where there is one.
inline constexpr ParamId kAudioBeganMs = 0xb164c4d6;
// A splitter stands before, so other consumers hear the same audio: a block that needs no more of
// it says so by an event, and doesn't end it for all. The value means nothing.
inline constexpr ParamId kBehindSplitter = 0xbb3a533a;

}  // namespace tessal

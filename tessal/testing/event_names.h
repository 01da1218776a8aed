// Events of audio chains in words, for tests that write down what is heard.
#pragma once

#include <string>

#include "tessal/audio/chain.h"

namespace tessal::testing {

// Such as "searched" or "result+timeout".
inline std::string NamesOf(std::uint32_t bits) {
  // The order here, not that of the bits, is the order of the names in the result.
  static constexpr std::pair<std::uint32_t, const char*> kNames[] = {
      {kEventResultReady, "result"},        {kEventSpeechStart, "speech"},
      {kEventSpeechConfirmed, "confirmed"}, {kEventSpeechWithdrawn, "withdrawn"},
      {kEventEndOfSpeech, "silence"},       {kEventSpeechEndEstimate, "decoded"},
      {kEventSearchFinished, "searched"},   {kEventUtteranceEnd, "over"},
      {kEventUtteranceRestarts, "another"}, {kEventAutoRestarted, "again"},
      {kEventRestarting, "restarting"},     {kEventTimeout, "timeout"},
      {kEventAllSearchesDone, "done"},      {kEventResultConsumer, "consumer"},
      {kEventOnlyModelFreeLeft, "plugins"}, {kEventSignalCondition, "signal"},
      {kEventGainRequested, "gain"},        {kEventFrameTimer, "timer"},
  };
  std::string names;
  for (const auto& [bit, name] : kNames) {
    if ((bits & bit) != 0) names += (names.empty() ? "" : "+") + std::string(name);
    // What is left after the loop are bits without a name, and a "?" at the end tells of them: a
    // timeout with an unknown bit gives "timeout?", an unknown bit alone "?", and no bits an empty
    // text.
    bits &= ~bit;
  }
  return bits != 0 ? names + "?" : names;
}

inline const char* NameOf(EndCode code) {
  // Without a default, a compiler can warn when an enumerator has no case. The return below serves
  // values outside the enumeration.
  switch (code) {
    case EndCode::EndOfSpeech:
      return "end of speech";
    case EndCode::EndOfAudio:
      return "end of audio";
    case EndCode::Timeout:
      return "time is up";
    case EndCode::Aborted:
      return "aborted";
    case EndCode::ByReader:
      return "by the reader";
  }
  return "?";
}

}  // namespace tessal::testing

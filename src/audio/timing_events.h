// Events that tell a time logger what goes on.
#pragma once

#include "platform/logger.h"

namespace tessal {

// --- heads of chains ---
inline constexpr EventId kEventSourceStarts = 0x41bdc8c9;
inline constexpr EventId kEventSourceEnds = 0xb283acee;
inline constexpr EventId kEventReaderStarts = 0xb283b001;
inline constexpr EventId kEventReaderEnds = 0xb283b03c;
inline constexpr EventId kEventAudioAnnounced = 0x46028514;  // ms
inline constexpr EventId kEventUtteranceEnded = 0x3e633934;  // ms
inline constexpr EventId kEventEndOfSpeechAt = 0x4267386b;   // ms; decided by a front end
inline constexpr EventId kEventSpeechEndedAt = 0x4267389d;   // ms; by a search

// --- front ends ---
inline constexpr EventId kEventFxStarts = 0x3f865585;
inline constexpr EventId kEventFxBlockBegins = 0x3e63396b;
inline constexpr EventId kEventFxBlockEnds = 0x3e6339a4;
inline constexpr EventId kEventFxEnds = 0x3e71632f;

// --- searches; `k`: the number of a context ---
inline constexpr EventId kEventUtteranceStarts = 0x403ddca7;  // number of contexts
inline constexpr EventId kEventUtteranceFinished = 0x41bdbf12;
inline constexpr EventId kEventPass1Begins = 0x40b70de1;
inline constexpr EventId kEventPass1Ends = 0x40b70e1e;
inline constexpr EventId kEventPass2Begins = 0x40b70e52;
inline constexpr EventId kEventPass2Ends = 0x40b70ea5;
inline constexpr EventId kEventPass3Begins = 0x3e633ac3;
inline constexpr EventId kEventPass3Ends = 0x3e633afa;
inline constexpr EventId kEventResultBegins = 0x40b70ee5;
inline constexpr EventId kEventResultEnds = 0x40b70f17;
inline constexpr EventId kEventContextPass1Begins = 0x3e633ac1;  // k
inline constexpr EventId kEventContextPass1Ends = 0x3e633af8;    // k
inline constexpr EventId kEventContextPass2Begins = 0x3e633ac2;  // k
inline constexpr EventId kEventContextPass2Ends = 0x3e633af9;    // k
inline constexpr EventId kEventContextSpan = 0x3e633b6e;         // k, begin and end in ms
inline constexpr EventId kEventMatchBegins = 0x48f1924c;
inline constexpr EventId kEventMatchEnds = 0x48f19254;
inline constexpr EventId kEventMatcherBuildBegins = 0x454ad1ef;
inline constexpr EventId kEventMatcherBuildEnds = 0x454ad228;

}  // namespace tessal

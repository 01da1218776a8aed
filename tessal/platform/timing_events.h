// Events that tell a time logger what goes on.
#pragma once

#include "tessal/platform/logger.h"

namespace tessal {

inline constexpr EventId RECEVENT_CHANNEL = 0x3e30bf92;  // of all these events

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
inline constexpr EventId RECEVENT_START = 0x403ddca7;  // number of contexts
inline constexpr EventId RECEVENT_READY = 0x41bdbf12;  // the utterance is over
// What a recogniser does with a call: first search, second search, results, learning from one,
// waiting for a result consumer.
inline constexpr EventId RECEVENT_RUNNING_ENTER = 0x40b70de1;
inline constexpr EventId RECEVENT_RUNNING_EXIT = 0x40b70e1e;
inline constexpr EventId RECEVENT_RUNNING2_ENTER = 0x40b70e52;
inline constexpr EventId RECEVENT_RUNNING2_EXIT = 0x40b70ea5;
inline constexpr EventId RECEVENT_RESULTREADY_ENTER = 0x40b70ee5;
inline constexpr EventId RECEVENT_RESULTREADY_EXIT = 0x40b70f17;
inline constexpr EventId RECEVENT_ADAPTING_ENTER = 0x3e633ac3;
inline constexpr EventId RECEVENT_ADAPTING_EXIT = 0x3e633afa;
inline constexpr EventId RECEVENT_WAITCONSUMER_ENTER = 0x8d83cf02;
inline constexpr EventId RECEVENT_WAITCONSUMER_EXIT = 0x8d83cf3c;
// What one context does in it.
inline constexpr EventId RECEVENT_STEP1_BEGIN = 0x3e633ac1;  // k; first search
inline constexpr EventId RECEVENT_STEP1_END = 0x3e633af8;    // k
inline constexpr EventId RECEVENT_STEP2_BEGIN = 0x3e633ac2;  // k; second search
inline constexpr EventId RECEVENT_STEP2_END = 0x3e633af9;    // k
inline constexpr EventId RECEVENT_RESULTTIMES = 0x3e633b6e;  // k, begin and end in ms
// A host says what may have been meant, and a grammar is made of that.
inline constexpr EventId RECEVENT_CBMATCHER_GIVE_ENTER = 0x48f1924c;
inline constexpr EventId RECEVENT_CBMATCHER_GIVE_EXIT = 0x48f19254;
inline constexpr EventId RECEVENT_CBMATCHER_BUILD_ENTER = 0x454ad1ef;
inline constexpr EventId RECEVENT_CBMATCHER_BUILD_EXIT = 0x454ad228;

}  // namespace tessal

// An audio chain: blocks in a line on one thread, from a source of samples to a recogniser.
//
// A producer calls its consumer; nothing is ever called back. What a consumer has to say comes back
// as the answer of PushData. The calls of an utterance:
//
//   Start  (PassParam | Notify | SetFrameOffset)*  PushData*  [Stop]
//
// * PushData brings exactly one frame of the announced type, or nothing. When the answer says
//   `more`, the producer calls again WITHOUT new data until it doesn't: the consumer has something
//   left to hand on, and at most one event fits into an answer.
// * `ended` wins over `more`: the utterance is over for this consumer, which is ready for the next
//   Start and gets no Stop.
// * A notice that the audio ended overtakes nothing: blocks hand it on after the last frame. Then
//   the consumer ends within finitely many calls.
// * Start undoes what it started when something fails; Stop reaches everybody, then throws the
//   first failure.
// * Whoever is called may stop a block before it: see consumer_slot.h.
//
// Frames are counted from the start of the stream, in the frame rate of the consumer's input. The
// frame offset is the number of the first frame of the running utterance.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "tessal/distance/utterance/audio_type.h"
#include "tessal/platform/param_db.h"
#include "tessal/platform/processing_node.h"

namespace tessal {

// What an event says, as bits; several may come together. Blocks and recognisers share the word.
enum AudioEventBits : std::uint32_t {
  kEventSpeechConfirmed = 0x00000001,
  kEventEndOfSpeech = 0x00000002,        // decided by the front end, or reported by a search
  kEventSpeechEndEstimate = 0x00000004,  // reported by a search
  kEventResultReady = 0x00000008,
  kEventGainRequested = 0x00000010,
  kEventSignalCondition = 0x00000020,  // too loud, too soft, too noisy ...
  kEventSpeechStart = 0x00000800,
  kEventSpeechWithdrawn = 0x00001000,  // the start that was announced doesn't stand
  kEventFrameTimer = 0x00002000,
  kEventSearchFinished = 0x00004000,     // one of several
  kEventUtteranceEnd = 0x00008000,       // whoever hears this from its consumer ends the utterance
  kEventTimeout = 0x00010000,            // longest speech reached, or none heard in time
  kEventUtteranceRestarts = 0x00100000,  // as kEventUtteranceEnd, but the chain goes on listening
  kEventResultConsumer = 0x00200000,     // asked for by the result consumer, which is the source
  kEventGateOpened = 0x00400000,         // a wake-up word was heard
  kEventAnotherFollows = 0x00800000,     // with kEventUtteranceEnd: the consumer wants another one
  kEventOnlyModelFreeLeft = 0x01000000,  // only contexts without an acoustic model still search
  kEventAllSearchesDone = 0x10000000,
  kEventMarker = 0x20000000,
  kEventAutoRestarted = 0x40000000,  // the next utterance began by itself
  kEventRestarting = 0x80000000,     // with kEventResultReady: the utterance restarts by itself
};

// Whoever raises events. The receiver may look for the type behind it.
class AudioEventSource {
 public:
  virtual ~AudioEventSource() = default;
};

struct AudioEvent {
  std::uint32_t bits = 0;             // 0: no event
  std::uint32_t timeMs = 0xFFFFFFFF;  // from the start of the stream; all ones: none
  AudioEventSource* source = nullptr;

  explicit operator bool() const noexcept { return bits != 0; }
};

// Why an utterance is over.
enum class EndCode : std::uint32_t {
  EndOfSpeech = 1,  // or a consumer has decided
  EndOfAudio = 2,
  Timeout = 3,   // speech went on for too long, none was heard in time, or the source's time is up
  Aborted = 4,   // by a Stop, which the consumers got, too
  ByReader = 5,  // the thread behind has finished before the audio ended
};

struct PushResult {
  std::optional<EndCode> ended{};  // none: it goes on
  bool more = false;
  AudioEvent event{};
};

// What happens to an utterance, passed down the chain with a value. Blocks hand on what they don't
// know, unless their own header says otherwise.
enum class Notice : std::uint32_t {
  EndOfSpeech = 0,    // an endpointer decided; value: its frame
  Restarted = 1,      // one of several consumers begins its next utterance
  Withdrawn = 2,      // the speech so far doesn't stand; the utterance begins anew
  Ended = 3,          // by the end of the audio, or by a decision of a consumer
  SourceTimeout = 4,  // ended by the time limit of the source
  NoSpeech = 5,       // ended: none was heard in time
  LongestSpeech = 6,  // ended: speech went on for too long
  Reset = 7,          // what was learnt of the channel is to count little
  // How time without speech counts: every frame; not at all; by the flag that comes with a frame.
  CountAllFrames = 8,
  CountNoFrames = 9,
  CountByFrameInfo = 10,
  CountAnew = 11,        // from now on; the longest speech, too
  AllSearchesDone = 13,  // of all consumers
};

constexpr bool IsEnd(Notice notice) noexcept {
  return notice == Notice::EndOfSpeech ||
         (notice >= Notice::Ended && notice <= Notice::LongestSpeech);
}

// REQUIRES: IsEnd(notice).
constexpr EndCode EndCodeOf(Notice notice) noexcept {
  return notice == Notice::EndOfSpeech ? EndCode::EndOfSpeech
         : notice == Notice::Ended     ? EndCode::EndOfAudio
                                       : EndCode::Timeout;
}

// Observations with their times, passed down the chain.
enum class Observation : std::uint32_t {
  TrailingSilence = 0,  // a: the frame where the silence begins; b: two lengths in frames, 16 bits
  SpeechConfirmed = 1,  // a: the frame of the confirmation; b: the first frame of speech
  SpeechResumed = 2,    // a: the frame
};

class AudioConsumer {
 public:
  virtual ~AudioConsumer() = default;

  // The format of what will come; the consumer copies it. Empty: none is known.
  virtual void SetAudioType(const AudioType& type) = 0;
  virtual void Start() = 0;
  // One frame, or nothing.
  virtual PushResult PushData(std::span<const std::byte> frame) = 0;
  // The utterance ends by the producer's decision.
  virtual void Stop() = 0;
  virtual void SetFrameOffset(std::uint32_t frames) = 0;
  // Called when the consumer is attached to a producer, and when it is detached.
  virtual void Open() = 0;
  virtual void Close() = 0;
  virtual void Notify(Notice notice, std::uint32_t value) = 0;
  virtual void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) = 0;
  virtual void PassParam(ParamId id, ParamValue value) = 0;
  // The node on which the consumer times its work; null: it doesn't.
  virtual ProcessingNode* BorrowProcessingNode() { return nullptr; }
};

// REQUIRES, of both: no utterance runs. A consumer must be released before it goes.
class AudioProducer {
 public:
  virtual ~AudioProducer() = default;
  // Opens the consumer and tells it the producer's output type, if there is one.
  virtual void SetConsumer(AudioConsumer& consumer) = 0;
  // Closes and forgets it.
  virtual void ReleaseConsumer() = 0;
};

}  // namespace tessal

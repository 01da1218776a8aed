// Decoders: each searches one context, frame by frame, in step with the scores.
//
//   Start  ProcessFrame*  Finish  (a builder reads the result)  ReleaseSearchData
//
// ProcessFrame is called once for each step of frames, while there are frames and IsFinished() says
// no. After a failure a decoder refuses frames until the next Start.
#pragma once

#include <cstdint>

#include "tessal/context/ctx.h"
#include "tessal/distance/scoring/score_source.h"
#include "tessal/distance/utterance/audio_type.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/result/result.h"

namespace tessal {

class IDecoder {
 public:
  virtual ~IDecoder() = default;

  // Begins an utterance. `firstFrame` is the index of its first frame in the frame array. Whether
  // frames come forward or backward is a matter of the context: GetDecodingStrategy().
  virtual void Start(std::uint32_t firstFrame) = 0;
  // Searches the frame that is set in the score source, and as many as GetNbrFramesPerStep() says.
  virtual void ProcessFrame() = 0;
  virtual void Finish() = 0;
  // The result has been read; what was needed for it may go.
  virtual void ReleaseSearchData() = 0;

  // Null for a decoder without context.
  virtual ICtx* BorrowContext() const = 0;
  virtual std::uint32_t GetNbrFramesPerStep() const = 0;

  virtual bool IsFinished() const = 0;       // nothing more to do in this utterance
  virtual bool IsLimitExceeded() const = 0;  // ended because it grew too large
  // Ends the search soon, as if it were out of time.
  virtual void Stop() noexcept = 0;
  virtual bool IsStopped() const noexcept = 0;
  // Whether frames may be scored several at a time while this decoder runs.
  virtual bool AcceptsBatches() const = 0;
  // Whether frames have to be scored for this decoder at all.
  virtual bool UsesScores() const { return true; }
};

// What decoders get. All of it must outlive the decoder.
struct DecoderSetup {
  Ref<ICtx> context;              // may be null for decoders that need none
  AcMod* model = nullptr;         // used without a context
  AudioType audioType;            // of the frames in `frames`
  ScoreSource* scores = nullptr;  // shared with the other decoders of a recogniser
  const FrameArray* frames = nullptr;
};

// Turns a finished search into a result.
class IResultBuilder {
 public:
  virtual ~IResultBuilder() = default;
  // At most `nbrHypotheses` of them. `endOfSpeechFrame` is where the front end saw the end of
  // speech; kNoFrame: it didn't. Null when the search found nothing that makes a result.
  virtual Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                             std::uint32_t endOfSpeechFrame) = 0;
};

// Turns a finished first search into the small grammar of a second, finer one.
class ISecondPassBuilder {
 public:
  virtual ~ISecondPassBuilder() = default;
  // Null when the first search found nothing.
  virtual Ref<ICtx> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                          std::uint32_t endOfSpeechFrame) = 0;
};

}  // namespace tessal

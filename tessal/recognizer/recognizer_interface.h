// How hosts and the blocks of an audio chain talk to a recogniser, whatever stands behind it.
#pragma once

#include <cstdint>

#include "tessal/context/ctx.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/result/result.h"

namespace tessal {

class FrameArray;
class NBestResult;

// The states of a recogniser.
inline constexpr std::uint32_t RECSTATE_IDLE = 0x3392e469;       // no grammar, no audio chain
inline constexpr std::uint32_t RECSTATE_OPEN = 0x3392e489;       // in an audio chain, no grammar
inline constexpr std::uint32_t RECSTATE_CTXLOADED = 0x3392e49e;  // grammars, no audio chain
inline constexpr std::uint32_t RECSTATE_READY = 0x3392e514;      // both: an utterance may start
inline constexpr std::uint32_t RECSTATE_RUNNING = 0x3392e546;
inline constexpr std::uint32_t RECSTATE_RESULTREADY = 0x3392e559;
inline constexpr std::uint32_t RECSTATE_ADAPTING = 0x3392e5f8;      // learns from the last result
inline constexpr std::uint32_t RECSTATE_WAITCONSUMER = 0x8d769c3e;  // a result consumer still works

// Failures: StateError where the state forbids a call.
class IRecognizer {
 public:
  virtual ~IRecognizer() = default;

  virtual std::uint32_t GetState() const = 0;

  // Refusals are InconsistentErrors which tell why, and go to the logger too.
  virtual void AddCtx(Ref<ICtx> context) = 0;
  // Whether the context may be added now. It may not as long as it lacks something, such as phrases;
  // then nothing else is checked. Throws as AddCtx when it never may.
  virtual bool CheckCtx(ICtx& context) = 0;
  virtual void RemoveCtx(ICtx& context) = 0;
  virtual std::uint32_t GetNbrCtx() const = 0;
  // What the front end must do for the models of all grammars. Null: no grammar has one.
  // InconsistentError when nothing serves all.
  virtual Ref<FxNNSections> CheckCtxCompatibility() = 0;

  // The result that is ready. It stays until the recogniser is called again.
  virtual Ref<IResult> FetchResult() = 0;
  // Which hypothesis is the right one: the model learns from it. Null: from none.
  virtual void ReturnResult(NBestResult* result, std::size_t hypothesis) = 0;
  // The next result that is taken ends the utterance for all searches.
  virtual void SetUtteranceFlag() = 0;

  // The frames of the utterance, as the searches see them.
  virtual const FrameArray* BorrowFeatureBuffer() const = 0;
};

// How hosts talk to what waits for a wake-up phrase.
class IGateControl {
 public:
  virtual ~IGateControl() = default;

  // Whether the grammar may become the gate's now; throws an InconsistentError when it never may.
  virtual bool CheckCtx(ICtx& context) = 0;
  virtual void SetCtx(Ref<ICtx> context) = 0;
  virtual void RemoveCtx() = 0;
  // The phrase that opened the gate; while its event is being handled.
  virtual Ref<IResult> FetchResult() = 0;
  // The next utterance waits for the phrase.
  virtual void Arm() = 0;
  // The same, said while the event of the last phrase is being handled: that one doesn't count.
  virtual void Rearm() = 0;
};

}  // namespace tessal

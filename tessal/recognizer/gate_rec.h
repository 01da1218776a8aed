// Keeps the audio from its consumer until a wake-up phrase is spoken.
//
// While the gate is armed, only a recogniser of its own listens, to the gate's grammar. Tags in a
// result say what the phrase was for: "#WUW" opens the gate for what is spoken behind it, "#GC" for
// the whole utterance, "#GCSTOP" is a command to the gate's owner alone. Then the consumer starts
// with the frames that it has missed, and gets the live ones after them.
//
// Phrase and command can be said in one breath: the consumer gets what is said behind the phrase.
// It does where the model has a phone "#" that stands for any speech, as models of
// authoring/phone_trainer.h do. Where "#" is a pause, only WuwType::BeforePhrase hears both; the
// command is in the gate's result, then.
//
// After a pause, the command comes in the next utterance, so the run must go on behind the phrase.
// Without kFxContinuous it does when the gate's grammar ends the phrase (ZR_CTX_PARAM_TSILENCE_FX,
// 400 ms for wake-up words), not the front end: set a longer kFxEndSilenceMs.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "tessal/audio/chain_block.h"
#include "tessal/platform/config.h"
#include "tessal/recognizer/rec_plus_backend_fx.h"
#include "tessal/recognizer/recognizer_interface.h"

namespace tessal {

// The state is a word of flags.
inline constexpr std::uint32_t GATESTATE_OPEN = 0x01;
inline constexpr std::uint32_t GATESTATE_CONSUMER = 0x02;
inline constexpr std::uint32_t GATESTATE_CTX = 0x04;
inline constexpr std::uint32_t GATESTATE_ARMED = 0x08;
inline constexpr std::uint32_t GATESTATE_RUNNING = 0x10;
inline constexpr std::uint32_t GATESTATE_RESULT = 0x20;

// Parameters of the gate's recogniser. Those of its grammar are GATE_CTXPARAM_....
inline constexpr ParamId GATE_PARAM_EXTRAEVENT = 0xa1bdd873;
inline constexpr ParamId GATE_PARAM_UNITOFFSET = 0xa1bdd8bd;
inline constexpr ParamId GATE_PARAM_LIMIT = 0xa1bdd9ab;
inline constexpr ParamId GATE_PARAM_BATCHSIZE_ONE = 0xa2f57060;

class GateRec final : public ChainBlock, public IGateControl, public ConfigObject {
 public:
  // For the first two see RecPlusBackendFX. `reportsMarkers`: an event tells when the consumer's
  // speech was confirmed.
  GateRec(ISearchServices& services, Ref<RandomReader> tables, bool reportsMarkers = false);
  ~GateRec() override;

  void SetGateLogger(EventLogger* logger) noexcept;

  // --- IGateControl ---
  bool CheckCtx(ICtx& context) override;
  void SetCtx(Ref<ICtx> context) override;
  void RemoveCtx() override;
  Ref<IResult> FetchResult() override;
  void Arm() override;
  void Rearm() override;
  // The next utterance is for the consumer, without any phrase.
  void Disarm() noexcept { isArmed_ = false; }
  // For others who want the results of the gate.
  IResultProducer& Results() noexcept { return inner_; }

  // --- AudioConsumer ---
  void Open() override;
  void Close() override;
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;

  std::uint32_t GetState() const noexcept override;

 private:
  enum class Mode { Gate, Replay, PassThrough };
  // Everything of one utterance.
  struct Utterance {
    bool isResultPending = false;  // its event has been handed out
    bool hasGateWord = false;
    bool isJumpbackDue = false;
    bool isStopWord = false;
    std::uint32_t jumpbackFrame = 0;  // where the phrase ended; 0: all of it is for the consumer
    std::uint32_t speechEndMs = 0xFFFFFFFF;
    std::optional<std::uint32_t> silenceStart{};  // of the silence that lasts
    std::uint32_t frameOffset = 0;
    bool isMarkerPending = false;
    std::pair<std::uint32_t, std::uint32_t> marker{};  // the last confirmation of speech
    bool isResetWanted = false;
    ParamValue isContinuous = 0;
    std::optional<std::pair<Notice, std::uint32_t>> end{};
    std::vector<std::pair<ParamId, ParamValue>> params{};
    std::uint32_t nextReplayed = 0;
    bool wantsMore = false;  // the consumer, while frames are replayed
  };

  PushResult Push(std::span<const std::byte> frame) override;
  const AudioType* BorrowOutputType() const noexcept override {
    return type_.HasFormat() ? &type_ : nullptr;
  }
  void CheckCanModifyParam(ParamId) const override { CheckNotRunning(); }
  void OnParamSet(ParamId id) override;

  bool EndsForGood() const noexcept;
  AudioEvent TakeMarkerEvent();
  PushResult PushGate(std::span<const std::byte> frame);
  PushResult AfterResult();
  PushResult PushReplay();
  void ScanGateWords();
  void OpenGate();

  RecPlusBackendFX inner_;
  ConsumerSlot listener_{&inner_};  // the same, in an utterance
  const bool reportsMarkers_;
  AudioType type_;
  Ref<ICtx> context_;
  bool isArmed_ = false;
  bool hasResult_ = false;
  Mode mode_ = Mode::PassThrough;
  ParamValue tagScore_ = 0, wordScore_ = 0;
  Utterance utterance_;
};

}  // namespace tessal

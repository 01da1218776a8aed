// The back end: makes the features of a front end into those that an acoustic model reads.
//
// What is left to do follows from the components of the input. Whether it can be done is told by
// Start, not by the call that brought the model or the format.
//
// What it learns of the speaker lies in the model between utterances, so that it stays with the
// voice.
#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "tessal/audio/chain_block.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/platform/config.h"

namespace tessal {

class BackEndGraph;

inline constexpr ParamId kBackEndIsPrompt = 0xa2f8015e;  // its network never waits for a batch

// What can be done with a back end beside pushing audio through it.
class AcModBinding {
 public:
  virtual ~AcModBinding() = default;
  // Both: no utterance runs.
  virtual void AttachAcMod(Ref<AcMod> model) = 0;
  virtual void DetachAcMod() = 0;
  // Whether all frames of this utterance should come again, because more is known of the speaker
  // now. If so, the block is ready for them.
  virtual bool PollRestart() = 0;
};

class BackendFeatureExtractor final : public ChainBlock, public AcModBinding, public ConfigObject {
 public:
  // `tables`: a stream as FxConfigData reads it.
  explicit BackendFeatureExtractor(Ref<RandomReader> tables);
  ~BackendFeatureExtractor() override;

  // --- AcModBinding ---
  void AttachAcMod(Ref<AcMod> model) override;
  void DetachAcMod() override;
  bool PollRestart() override;

  // --- AudioProducer ---
  void SetConsumer(AudioConsumer& consumer) override;
  void ReleaseConsumer() override;

  // --- AudioConsumer ---
  void Open() override;
  void Close() override;
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  PushResult PushData(std::span<const std::byte> frame) override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;

  // Bits: 1 has a consumer, 2 is open, 4 has a model, 8 runs.
  std::uint32_t GetState() const noexcept override;

 private:
  enum class Phase { Stopped, Running, Draining };
  // As the chain above passed them.
  struct Settings {
    ParamValue stage = 1;
    ParamValue usesLongMemory = 1;
    ParamValue isBatched = 1;
    ParamValue frameStep = 2;
    ParamValue isAdaptive = 1;
    ParamValue threshold = static_cast<ParamValue>(-1);
  };

  PushResult Push(std::span<const std::byte> frame) override;
  const AudioType* BorrowOutputType() const noexcept override { return &outputType_; }
  void CheckCanModifyParam(ParamId) const override { CheckNotRunning(); }

  void UpdateTypes();
  const char* ConfigureInput();
  void ApplySettings();
  void StopGraph();
  void CheckDrained();
  void EndInput(Notice notice, std::uint32_t value);
  void StoreState();
  void PutBackState() { model_->StoreFrontEndState(stateBefore_.data, stateBefore_.version); }

  const BlockStreamReader tables_;
  Ref<AcMod> model_;
  Ref<const FxNNDescriptor> descriptor_;
  std::unique_ptr<BackEndGraph> graph_;  // null: no rate is active
  std::uint32_t activeHz_ = 0;
  AudioType inputType_, outputType_;
  const char* problem_ = nullptr;  // with the input; Start throws it

  Settings settings_;
  Phase phase_ = Phase::Stopped;
  std::optional<std::pair<Notice, std::uint32_t>> heldNotice_;  // until all frames are out
  bool hasData_ = false;
  bool wantsConsumerMore_ = false;
  bool isSecondPass_ = false;
  bool isEndPending_ = false;
  // As the model had it. The first user of it stores what it has learnt.
  AcMod::FrontEndState stateBefore_;
};

}  // namespace tessal

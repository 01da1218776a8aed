// A recogniser that takes features as a front end gives them.
//
// Frames that fit the model of its grammars go straight to the recogniser; others through a back
// end. Then the frames of the utterance are kept: when a second search is to begin and the back end
// knows the speaker better by now, all frames go through it once more.
//
//   frames --> [back end] --> recogniser          which way: decided with each format and grammar
#pragma once

#include <optional>
#include <utility>

#include "tessal/audio/backend/backend_feature_extractor.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/recognizer/recognizer.h"

namespace tessal {

class RecPlusBackendFX final : public AudioConsumer,
                               public IRecognizer,
                               public IResultProducer,
                               public AudioEventSource {
 public:
  // `services` must outlive the recogniser. `tables`: see BackendFeatureExtractor.
  RecPlusBackendFX(ISearchServices& services, Ref<RandomReader> tables);
  ~RecPlusBackendFX() override;

  IConfig& Config() noexcept { return recognizer_.Config(); }
  void SetLogger(EventLogger* logger) noexcept;
  // BorrowFeatureBuffer() shall give the frames as they came, whether they fit the model or not.
  // REQUIRES: no format was set yet.
  void KeepInputFrames() noexcept { keepsInput_ = true; }

  // --- AudioConsumer ---
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  PushResult PushData(std::span<const std::byte> frame) override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Open() override;
  void Close() override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;
  ProcessingNode* BorrowProcessingNode() override { return &node_; }

  // --- IRecognizer ---
  std::uint32_t GetState() const override { return recognizer_.GetState(); }
  void AddCtx(Ref<ICtx> context) override;
  bool CheckCtx(ICtx& context) override { return recognizer_.CheckCtx(context); }
  void RemoveCtx(ICtx& context) override;
  std::uint32_t GetNbrCtx() const override { return recognizer_.GetNbrCtx(); }
  Ref<FxNNSections> CheckCtxCompatibility() override { return recognizer_.CheckCtxCompatibility(); }
  Ref<IResult> FetchResult() override { return recognizer_.FetchResult(); }
  void ReturnResult(NBestResult* result, std::size_t hypothesis) override {
    recognizer_.ReturnResult(result, hypothesis);
  }
  void SetUtteranceFlag() override { recognizer_.SetUtteranceFlag(); }
  const FrameArray* BorrowFeatureBuffer() const override {
    return input_ ? &*input_ : recognizer_.BorrowFeatureBuffer();
  }

  // --- IResultProducer ---
  void SetResultConsumer(IResultConsumer& consumer) override {
    recognizer_.SetResultConsumer(consumer);
  }
  void ReleaseResultConsumer() override { recognizer_.ReleaseResultConsumer(); }
  bool HasResultConsumer() const override { return recognizer_.HasResultConsumer(); }

 private:
  AudioConsumer& Target() noexcept {
    return usesBackEnd_ ? static_cast<AudioConsumer&>(backEnd_) : recognizer_;
  }
  void RequireState(std::initializer_list<std::uint32_t> states, const char* message) const;
  void RequireIdle();
  void Connect();
  void Disconnect();
  void Route();
  void FollowModel();
  PushResult Push(std::span<const std::byte> frame);
  PushResult Replay(std::span<const std::byte> frame);
  void DropBefore(std::uint32_t frame);

  Recognizer recognizer_;
  BackendFeatureExtractor backEnd_;
  ProcessingNode node_{"RecPlusBackendFX", this};
  AudioType type_;
  Ref<AcMod> model_;  // to which the back end is bound
  bool keepsInput_ = false;
  bool usesBackEnd_ = false;
  bool isOpen_ = false;

  // The utterance.
  std::optional<FrameArray> input_;  // as the frames came; nothing when they aren't kept
  std::uint32_t firstFrame_ = 0;     // number of the first one
  bool isReplaying_ = false;
  std::uint32_t nextReplayed_ = 0;  // behind the last frame once the back end knows that it was
  bool wantsMore_ = false;          // the target, while frames come again
  std::pair<Notice, std::uint32_t> endNotice_;  // what the back end hears behind them
  std::optional<std::pair<Notice, std::uint32_t>> lateNotice_;  // came while frames came again
};

}  // namespace tessal

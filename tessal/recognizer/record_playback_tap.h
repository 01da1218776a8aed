// Stands in a chain and hands everything on; when it has a recording, it writes utterances down
// there, or plays what is in it.
//
// When an utterance ends in silence, its frames are kept up to the end of speech. The features of
// the last ones were made with a look at those behind them: played, it scores a little differently.
#pragma once

#include "tessal/audio/chain_block.h"
#include "tessal/audio/recorded_audio.h"

namespace tessal {

class RecordPlaybackTap final : public ChainBlock {
 public:
  // States. "Closed" and "open" as seen by the producer.
  static constexpr std::uint32_t kClosed = 0, kOpen = 1, kClosedWithConsumer = 2, kReady = 3,
                                 kLive = 4, kHasEmptyRecording = 5, kHasRecording = 6,
                                 kRecording = 7, kPlaying = 8;

  RecordPlaybackTap() : ChainBlock("RecordPlaybackTap") {}

  // From now on utterances go into the recording. Each replaces what is there; with AllUtterances
  // only the first one does, and the others follow it. If the recording has audio, the consumer gets
  // the format of that, until the recording is released. It must live until then. Its owner may read
  // or clear it meanwhile. REQUIRES, of both: no utterance runs.
  enum class Keeps { LastUtterance, AllUtterances };
  void SetRecording(RecordedAudio& recording, Keeps keeps = Keeps::LastUtterance);
  void ReleaseRecording();

  // Plays the selected range of the recording, one utterance after the other: call PlaybackStep
  // until it has ended. Each step brings a frame, or nothing while the consumer still works on the
  // last one.
  // StateError without a consumer or audio.
  void StartPlayback();
  PushResult PlaybackStep();
  void StopPlayback();

  // How many utterances the consumer has heard of.
  std::uint32_t GetNbrUtterances() const noexcept { return nbrUtterances_; }

  // --- AudioConsumer ---
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;

  std::uint32_t GetState() const noexcept override;

 private:
  PushResult Push(std::span<const std::byte> frame) override;
  const AudioType* BorrowOutputType() const noexcept override {
    return outputType_.HasFormat() ? &outputType_ : nullptr;
  }
  void SetOutputType(const AudioType& type);
  void CheckIdle() const;
  void CheckNotPlaying() const { Require(!isPlaying_, "A recording is being played"); }
  void PlayUtterance();
  void LoadNextFrame();
  RecordedAudio* GetWritten();

  RecordedAudio* recording_ = nullptr;
  Keeps keeps_ = Keeps::LastUtterance;
  bool hasRecorded_ = false;  // since the recording is there
  AudioType type_;
  AudioType outputType_;  // that the consumer was told
  std::uint32_t nbrUtterances_ = 0;
  std::uint32_t nextFrame_ = 0;  // that is recorded; counts from the start of the stream
  RecordedAudio::Place place_;   // that is played
  bool isPlaying_ = false;
  bool wantsMore_ = false;             // the consumer, while playing
  std::span<const std::byte> loaded_;  // the frame that is played next
};

}  // namespace tessal

// Lets an utterance begin before it was noticed.
//
// Keeps the last frames of up to twelve streams. When speech is detected, they are played again
// from where it began, all in step; then the streams just pass through, until the utterance ends.
#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

// Input k comes out at output k.
class FxStreamSync final : public FxModule {
 public:
  static constexpr std::size_t kNbrStreams = 12;
  static constexpr std::size_t kSamples = 8;  // and the next one

  explicit FxStreamSync(FxRate rate);

  // Of the two streams of samples.
  void SetFrameShift(std::uint32_t samples);
  // Begins to record those streams that somebody reads now.
  void BeginRecording();
  // Waits for the next utterance.
  void Idle() noexcept;
  // The utterance begins with this frame, or the oldest one there is. Returns which.
  std::uint32_t StartAt(std::uint32_t frame);
  // It ends behind so many frames since the recording began, or now.
  void StopBehind(std::uint32_t nbrFrames);
  void Stop() noexcept;

  // The audio ended while no utterance had begun; true once.
  bool TakeEndOfWaiting() noexcept { return std::exchange(hasEndedWaiting_, false); }

 private:
  enum class State { Recording, Replaying, Live, Finished };
  struct Stream {
    std::uint32_t frameSize = 0;
    bool isUsed = false;
    // Frame f at f modulo the length of the history. Empty until the stream is used.
    std::vector<std::byte> frames;
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void SetStreamSize(std::size_t stream, std::uint32_t bytes);
  std::byte* FrameOf(Stream& stream, std::uint32_t frame) noexcept {
    return stream.frames.data() + std::size_t{frame % kHistoryLength} * stream.frameSize;
  }
  void Pass(std::size_t stream, const std::byte* frame);

  static constexpr std::uint32_t kHistoryLength = 70;  // frames

  std::array<Stream, kNbrStreams> streams_;
  State state_ = State::Recording;
  std::uint32_t nbrSeen_ = 0;
  std::uint32_t nbrHeld_ = 0;  // in the history
  std::uint32_t startFrame_ = 0;
  std::uint32_t replayed_ = 0;   // the next frame to replay
  std::uint32_t stopFrame_ = 0;  // 0: none
  bool hasEndedWaiting_ = false;
};

}  // namespace tessal

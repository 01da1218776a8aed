/*
 * Records the frames of the streams in use in rings and plays them out once an utterance has
 * begun. Idle and BeginRecording prepare for an utterance, StartAt picks its first frame, and
 * StopBehind or Stop ends it. Each pass of Process counts the incoming frame, sends out at most
 * one frame per stream as the state demands, and stores the incoming one last. The counters are
 * shared by all streams, which therefore stay in step.
 */
#include "tessal/fxnet/modules/fx_stream_sync.h"

#include <algorithm>

#include "tessal/fxnet/modules/band_layout.h"
#include "tessal/fxnet/modules/fx_feature_quantiser.h"

namespace tessal {

FxStreamSync::FxStreamSync(FxRate rate) : FxModule(kNbrStreams, kNbrStreams) {
  const RateFacts facts = FactsOf(rate);
  const std::uint32_t sizes[kNbrStreams] = {1,
                                            4 * (kSpectrumSize + 1),
                                            4 * facts.nbrBands,
                                            1,
                                            2 * facts.nbrBands,
                                            1,
                                            2,
                                            2,
                                            2 * facts.frameShift,
                                            2 * facts.frameShift,
                                            DetectorFrameBytes(rate),
                                            4};
  for (std::size_t k = 0; k < kNbrStreams; ++k) SetStreamSize(k, sizes[k]);
}

void FxStreamSync::SetStreamSize(std::size_t stream, std::uint32_t bytes) {
  if (streams_[stream].frameSize == bytes) return;
  streams_[stream].frameSize = bytes;
  SetInputSize(stream, bytes);
  SetOutputSize(stream, bytes);
}

void FxStreamSync::SetFrameShift(std::uint32_t samples) {
  SetStreamSize(kSamples, 2 * samples);
  SetStreamSize(kSamples + 1, 2 * samples);
}

void FxStreamSync::BeginRecording() {
  for (std::size_t k = 0; k < kNbrStreams; ++k) {
    Stream& stream = streams_[k];
    stream.isUsed = IsOutputRead(k);
    // A history gets its room here and nowhere else, so a new frame size has to be set before.
    // Frames of an earlier recording may stay in memory, but with nbrHeld_ at 0 StartAt can't
    // reach them.
    if (stream.isUsed) stream.frames.resize(std::size_t{stream.frameSize} * kHistoryLength);
    SetInputAttached(k, stream.isUsed);
  }
  nbrSeen_ = nbrHeld_ = 0;
}

void FxStreamSync::Idle() noexcept {
  state_ = State::Recording;
  startFrame_ = stopFrame_ = 0;
}

std::uint32_t FxStreamSync::StartAt(std::uint32_t frame) {
  if (state_ == State::Recording) {
    // With 150 frames seen and 70 held, the oldest is 80, and a request for frame 0 gives 80. A
    // frame still to come is allowed: Live then drops what comes before it.
    startFrame_ = std::max(frame, nbrSeen_ - nbrHeld_);
    replayed_ = startFrame_;
    state_ = startFrame_ < nbrSeen_ ? State::Replaying : State::Live;
  }
  return startFrame_;
}

void FxStreamSync::StopBehind(std::uint32_t nbrFrames) {
  stopFrame_ = nbrFrames;
  // Ends at once if that many frames have come, even when a replay hasn't reached them yet.
  if (nbrSeen_ >= nbrFrames) Stop();
}

void FxStreamSync::Stop() noexcept {
  MarkOutputsEnded();
  state_ = State::Finished;
  startFrame_ = stopFrame_ = 0;
}

void FxStreamSync::Pass(std::size_t stream, const std::byte* frame) {
  if (auto* const out = Append<std::byte>(stream)) {
    std::copy_n(frame, streams_[stream].frameSize, out);
  }
}

void FxStreamSync::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  bool isAnyUsed = false;
  bool isComplete = true;
  for (std::size_t k = 0; k < kNbrStreams; ++k) {
    if (!streams_[k].isUsed) continue;
    isAnyUsed = true;
    isComplete = isComplete && inputs.Has(k);
  }
  // Without any stream every pass counts, but for the last ones.
  if (!isAnyUsed) isComplete = !hasEnded;
  if (isComplete) ++nbrSeen_;

  const auto forEachUsed = [&](const auto& visit) {
    for (std::size_t k = 0; k < kNbrStreams; ++k) {
      if (streams_[k].isUsed) visit(k);
    }
  };
  switch (state_) {
    case State::Recording:
      if (hasEnded) {
        MarkOutputsEnded();
        hasEndedWaiting_ = true;
        state_ = State::Finished;
      }
      break;
    case State::Replaying: {
      // The frame that came now isn't in the history yet: a slot is read before it is written.
      const std::uint32_t frame = replayed_++;
      // After 150 frames a replay from 80 reads slot 80 % 70 = 10, and only then does frame 150
      // overwrite it. Once the replay has caught up, the frame it needs is the input itself.
      const bool isNow = isComplete && frame + 1 == nbrSeen_;
      forEachUsed([&](std::size_t k) {
        Pass(k, isNow ? inputs.As<std::byte>(k) : FrameOf(streams_[k], frame));
      });
      // hasEnded isn't looked at here: what is held is played first, one frame a pass, and Live
      // then marks the end.
      if (replayed_ == stopFrame_) {
        Stop();
      } else if (replayed_ == nbrSeen_) {
        state_ = State::Live;
      }
      break;
    }
    case State::Live:
      if (isComplete && nbrSeen_ > startFrame_) {
        forEachUsed([&](std::size_t k) { Pass(k, inputs.As<std::byte>(k)); });
      }
      if (isComplete && nbrSeen_ == stopFrame_) {
        Stop();
        break;
      }
      if (hasEnded) {
        MarkOutputsEnded();
        state_ = State::Finished;
      }
      break;
    case State::Finished:
      break;
  }
  if (!isComplete) return;
  // Done in every state, so that the history has no gap when Idle lets the next utterance begin.
  forEachUsed([&](std::size_t k) {
    std::copy_n(inputs.As<std::byte>(k), streams_[k].frameSize, FrameOf(streams_[k], nbrSeen_ - 1));
  });
  nbrHeld_ = std::min(nbrHeld_ + 1, kHistoryLength);
}

}  // namespace tessal

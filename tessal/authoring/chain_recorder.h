// The ends of audio chains: a consumer that writes everything down, and a source.
#pragma once

#include <cstring>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "tessal/audio/chain.h"
#include "tessal/platform/block_stream.h"

namespace tessal::authoring {

// Ends when it is told that the audio did.
class ChainRecorder final : public AudioConsumer {
 public:
  // What a consumer may throw; nobody else does.
  struct Failure {};

  std::string log;                      // all calls but those of frames
  std::size_t nbrCallsLeft = SIZE_MAX;  // the one behind them fails; type, Open, Close and Stop not
  std::function<void()> onCall = [] {};  // of the same calls
  std::function<void()> onStop = [] {};
  bool refusesTypes = false;
  std::vector<std::vector<std::byte>> frames;
  std::vector<ParamId> params;
  AudioType type;

  void SetAudioType(const AudioType& newType) override {
    if (refusesTypes) throw Failure();
    type = newType;
  }
  void Start() override {
    Log("Start");
    hasEnded_ = false;
  }
  PushResult PushData(std::span<const std::byte> frame) override {
    CountCall();
    if (!frame.empty()) frames.emplace_back(frame.begin(), frame.end());
    PushResult result;
    if (hasEnded_) result.ended = EndCode::EndOfAudio;
    return result;
  }
  void Stop() override {
    log += log.empty() ? "Stop" : " Stop";
    onStop();
  }
  void SetFrameOffset(std::uint32_t offset) override { Log("Offset" + std::to_string(offset)); }
  void Open() override {}
  void Close() override { type = AudioType(); }
  void Notify(Notice notice, std::uint32_t value) override {
    Log("Notice" + std::to_string(static_cast<std::uint32_t>(notice)) + "/" +
        std::to_string(value));
    if (IsEnd(notice)) hasEnded_ = true;
  }
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override {
    Log("Event" + std::to_string(static_cast<std::uint32_t>(observation)) + "/" +
        std::to_string(a) + "/" + std::to_string(b));
  }
  void PassParam(ParamId id, ParamValue) override {
    CountCall();
    params.push_back(id);
  }

  std::string TakeLog() { return std::exchange(log, std::string()); }

 private:
  void CountCall() {
    if (nbrCallsLeft-- == 0) throw Failure();
    onCall();
  }
  void Log(const std::string& call) {
    CountCall();
    log += (log.empty() ? "" : " ") + call;
  }

  bool hasEnded_ = false;
};

// Pushes samples frame by frame, says that they have ended, and goes on until the consumer has,
// too. Returns all events. REQUIRES: the type has nothing but samples.
inline std::vector<AudioEvent> PushAll(AudioConsumer& consumer, const AudioType& type,
                                       std::span<const std::int16_t> samples) {
  std::vector<AudioEvent> events;
  const auto push = [&](std::span<const std::byte> frame) {
    PushResult result = consumer.PushData(frame);
    if (result.event) events.push_back(result.event);
    while (result.more && !result.ended) {
      result = consumer.PushData({});
      if (result.event) events.push_back(result.event);
    }
    return result.ended.has_value();
  };
  const std::size_t shift = type.GetFrameShift();
  for (std::size_t at = 0; at + shift <= samples.size(); at += shift) {
    if (push(std::as_bytes(samples.subspan(at, shift)))) return events;
  }
  consumer.Notify(Notice::Ended, 0);
  for (int i = 0; i < 1000000; ++i) {
    if (push({})) return events;
  }
  return events;
}

}  // namespace tessal::authoring

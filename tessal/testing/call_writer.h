// The end of an audio chain that writes down every call in its place, and answers as a test wants.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <span>
#include <string>
#include <utility>

#include "tessal/audio/chain.h"

namespace tessal::testing {

// Unless the test answers for it, it ends when it is told that the audio did.
class CallWriter final : public AudioConsumer {
 public:
  std::string log;  // such as "Start Param8dcee508=2 Offset7 F F - Notice3/0 Stop"; -: no frame
  std::function<PushResult(std::span<const std::byte>)> answer;
  // What stands for a frame.
  std::function<std::string(std::span<const std::byte>)> name = [](auto) { return "F"; };
  AudioType type;

  void Write(const std::string& call) { log += (log.empty() ? "" : " ") + call; }
  std::string TakeLog() { return std::exchange(log, std::string()); }

  void SetAudioType(const AudioType& newType) override { type = newType; }
  void Start() override {
    Write("Start");
    hasEnded_ = false;
  }
  PushResult PushData(std::span<const std::byte> frame) override {
    Write(frame.empty() ? "-" : name(frame));
    if (answer) return answer(frame);
    PushResult result;
    if (hasEnded_) result.ended = EndCode::EndOfAudio;
    return result;
  }
  void Stop() override { Write("Stop"); }
  void SetFrameOffset(std::uint32_t frames) override { Write("Offset" + std::to_string(frames)); }
  void Open() override { Write("Open"); }
  void Close() override { Write("Close"); }
  void Notify(Notice notice, std::uint32_t value) override {
    Write("Notice" + std::to_string(static_cast<std::uint32_t>(notice)) + "/" +
          std::to_string(value));
    hasEnded_ = hasEnded_ || IsEnd(notice);
  }
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override {
    Write("Event" + std::to_string(static_cast<std::uint32_t>(observation)) + "/" +
          std::to_string(a) + "/" + std::to_string(b));
  }
  void PassParam(ParamId id, ParamValue value) override {
    char text[32];
    std::snprintf(text, sizeof text, "Param%x=%u", id, value);
    Write(text);
  }

 private:
  bool hasEnded_ = false;
};

}  // namespace tessal::testing

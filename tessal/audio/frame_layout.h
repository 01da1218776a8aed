// Where in a frame of audio the samples lie, and what comes with them.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/distance/utterance/audio_type.h"

namespace tessal {

struct FrameLayout {
  AudioType::Place samples;
  // Side values; nothing when there are none. The kind says how they are to be read.
  AudioType::Place speechProb;
  std::uint16_t speechProbKind = 0;  // 1: u16, 2: i8, 3: i8 of another scale
  AudioType::Place frameInfo;
  std::uint16_t frameInfoKind = 0;  // 1, 2

  FrameLayout() = default;
  explicit FrameLayout(const AudioType& type) {
    if (const auto place = type.FindComponent(kSamples)) samples = *place;
    constexpr std::uint16_t kProbs[] = {kSpeechProb, kSpeechProbV2, kSpeechProbV3};
    for (std::uint16_t i = 0; i < 3; ++i) {
      if (const auto place = type.FindComponent(kProbs[i])) {
        speechProb = *place;
        speechProbKind = static_cast<std::uint16_t>(i + 1);
      }
    }
    constexpr std::uint16_t kInfos[] = {kFrameInfo, kFrameInfoV2};
    for (std::uint16_t i = 0; i < 2; ++i) {
      if (const auto place = type.FindComponent(kInfos[i])) {
        frameInfo = *place;
        frameInfoKind = static_cast<std::uint16_t>(i + 1);
      }
    }
  }

  // Whether the frame's own info says that somebody speaks. REQUIRES: there is such an info.
  bool SaysSpeech(std::span<const std::byte> frame) const noexcept {
    const int bit = frameInfoKind == 2 ? 2 : 0;
    return (std::to_integer<int>(frame[frameInfo.offset]) >> bit & 1) != 0;
  }

  static std::span<const std::byte> Of(std::span<const std::byte> frame,
                                       const AudioType::Place& place) noexcept {
    return frame.subspan(place.offset, place.Bytes());
  }
};

}  // namespace tessal

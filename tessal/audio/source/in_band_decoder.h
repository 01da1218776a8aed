// Some preprocessors hide what they know of a frame in the lowest bits of its samples. This takes
// it out again.
//
// A frame carries a packet, one bit in each sample: 0x7E, a synchronisation word, then the values,
// lowest bits first. Five ones in a row are followed by a 0 that doesn't count.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/utterance/audio_type.h"

namespace tessal {

class InBandDataDecoder {
 public:
  struct Result {
    std::span<const std::byte> frame{};  // good until the next call; empty: none is ready
    bool isSkipping = false;             // samples without packets were dropped, for the first time
    bool hasStopped = false;             // by a packet that isn't valid
  };

  // InternalError for frames that have hidden values and anything but one block of samples, or
  // fewer samples than a packet needs.
  void Configure(const AudioType& input);
  const AudioType& outputType() const noexcept { return outputType_; }

  // `resynchronises`: behind a packet that isn't valid it looks for the next one.
  void Start(bool resynchronises) noexcept;
  bool HasBufferedSamples() const noexcept { return !samples_.empty(); }
  // REQUIRES: one frame of the input type. Frames without hidden values pass through.
  Result Feed(std::span<const std::byte> frame);

 private:
  struct Field {
    std::size_t offset;  // in an output frame
    std::size_t bytes;
  };

  std::size_t FindSync();
  bool DecodePacket();

  AudioType outputType_;
  std::size_t nbrSamples_ = 0;  // of a frame
  std::vector<Field> fields_;   // none: nothing is hidden
  std::vector<std::uint16_t> samples_;
  std::vector<std::byte> frame_;
  bool resynchronises_ = false;
  bool isSynchronised_ = false;
  bool isActive_ = true;
  bool wasSkipping_ = false;
};

}  // namespace tessal

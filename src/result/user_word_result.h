// The result of a new word that was spoken to be learnt.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tessal {

class IUserWordResult {
 public:
  virtual ~IUserWordResult() = default;

  // Keeps a copy of the part of `samples` in which the word was spoken. `samples` begins with the
  // stream. InternalError when it ends before the word does.
  virtual void SetAudio(std::span<const std::byte> samples, std::uint32_t samplingFrequency) = 0;
  // Moves the word from the frames of its utterance to those of the stream. InternalError once it
  // has its samples.
  virtual void ShiftFrames(std::uint32_t frames) = 0;
};

}  // namespace tessal

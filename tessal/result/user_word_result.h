// What a recogniser has learnt from a word that a user spoke: how it is pronounced, and the sound
// from which that was learnt.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/distance/phones/transcription.h"
#include "tessal/distance/utterance/audio_type.h"
#include "tessal/distance/utterance/frame_array.h"
#include "tessal/result/result.h"

namespace tessal {

class UserWordResult final : public IResult {
 public:
  enum class Status : std::uint32_t {
    Valid = 0,
    TooShort = 1,  // less speech than the context asks for
    NoSpeech = 2,  // there is no pronunciation
  };
  struct Word {
    Status status = Status::NoSpeech;
    std::uint32_t beginFrame = 0, endFrame = 0;
    // States of the model with kUnitOfUserWord set, in their order. A state stands there once for
    // each two frames that it lasted, so that the word can't be heard in much less time.
    std::vector<std::uint16_t> units;
  };
  static constexpr std::uint16_t kUnitOfUserWord = 0x8000;

  // Copies the frames, which are of type `type`.
  UserWordResult(Word word, const FrameArray& frames, const AudioType& type, Ref<ICtx> context);

  Status GetStatus() const noexcept { return word_.status; }
  // The pronunciation, with which the word can be put on a list. Good as long as the result. None:
  // nothing was heard.
  std::optional<TranscriptionItem> GetTranscription() const noexcept;

  // Keeps a copy of the part of `samples` in which the word was spoken. `samples` begins with the
  // stream. InternalError when it ends before the word does.
  void SetAudio(std::span<const std::byte> samples, std::uint32_t samplingFrequency);
  bool HasAudio() const noexcept { return !audio_.empty(); }
  struct Audio {
    std::uint32_t samplingFrequency;
    std::span<const std::byte> samples;
  };
  // NotSupportedError when there is none.
  Audio BorrowAudio() const;
  // Moves the word from the frames of its utterance to those of the stream. InternalError once it
  // has its samples.
  void ShiftFrames(std::uint32_t frames);

  // All of the utterance, as the search saw it.
  const FrameArray& frames() const noexcept { return frames_; }
  const AudioType& audioType() const noexcept { return audioType_; }

  // --- IResult ---
  ICtx* BorrowCtx() const override { return context_.get(); }
  Times GetTimesMs() const override;
  FxFrames GetFxFrameIndices() const override;

 private:
  Word word_;
  FrameArray frames_;
  AudioType audioType_;
  Ref<ICtx> context_;
  std::vector<std::byte> audio_;
  std::uint32_t samplingFrequency_ = 0;
};

}  // namespace tessal

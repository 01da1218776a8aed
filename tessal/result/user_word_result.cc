/*
 * Holds a learnt word with the frames it came from and, later, its sound. The word's frame numbers
 * tie it together: they are first moved to the stream by ShiftFrames, then SetAudio cuts the
 * samples by them, and GetTimesMs turns them into times.
 */
#include "tessal/result/user_word_result.h"

#include <algorithm>
#include <memory_resource>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint32_t kAudioTooShort = 0x7de65132;
constexpr std::uint32_t kShiftedWithAudio = 0x29a4b9bb;

}  // namespace

UserWordResult::UserWordResult(Word word, const FrameArray& frames, const AudioType& type,
                               Ref<ICtx> context)
    : word_(std::move(word)),
      frames_(frames.itemSize(), std::pmr::new_delete_resource()),
      audioType_(type),
      context_(std::move(context)) {
  for (std::uint32_t i = 0; i < frames.size(); ++i) {
    std::copy_n(frames.ItemN(i), frames.itemSize(), frames_.Append());
  }
}

std::optional<TranscriptionItem> UserWordResult::GetTranscription() const noexcept {
  // Without units there is no pronunciation, whatever the status says.
  if (word_.units.empty()) return std::nullopt;
  return TranscriptionItem{.type = TranscriptionType::Units, .text = {}, .phones = word_.units};
}

void UserWordResult::SetAudio(std::span<const std::byte> samples, std::uint32_t samplingFrequency) {
  AudioType type;
  // The samples may have another rate than the frames, but the shift in ms is the same, so frame
  // numbers hold for both. At 8000 Hz and 10 ms a frame has 80 samples of 2 bytes, and frame 5
  // begins at byte 800.
  type.SetPCM16(samplingFrequency, audioType_.GetFrameShiftMs());
  const std::size_t frameSize = type.GetFrameSizeBytes();
  const std::size_t begin = word_.beginFrame * frameSize;
  const std::size_t end = word_.endFrame * frameSize;
  // Checked before anything is assigned, so a failed call leaves the result as it was.
  if (end > samples.size()) throw InternalError(kAudioTooShort, "The audio ends before the word");
  audio_.assign(samples.begin() + static_cast<std::ptrdiff_t>(begin),
                samples.begin() + static_cast<std::ptrdiff_t>(end));
  samplingFrequency_ = samplingFrequency;
}

UserWordResult::Audio UserWordResult::BorrowAudio() const {
  if (!HasAudio()) throw NotSupportedError("No audio buffer is available!");
  return {samplingFrequency_, audio_};
}

void UserWordResult::ShiftFrames(std::uint32_t frames) {
  // The samples were cut by the old frame numbers and would no longer belong to the new ones.
  if (HasAudio()) throw InternalError(kShiftedWithAudio, "The word has its audio already");
  word_.beginFrame += frames;
  word_.endFrame += frames;
}

IResult::Times UserWordResult::GetTimesMs() const {
  const std::uint32_t shift = audioType_.GetFrameShiftMs();
  return {word_.beginFrame * shift, word_.endFrame * shift};
}

IResult::FxFrames UserWordResult::GetFxFrameIndices() const {
  throw NotSupportedError("This functionality is not supported for UserWordResult");
}

}  // namespace tessal

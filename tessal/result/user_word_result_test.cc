/*
 * Takes one word from its construction through the shift to its audio, and then looks at a word in
 * which nothing was heard. The calls come in the order that the class demands, and those out of
 * order must throw.
 */
#include "tessal/result/user_word_result.h"

#include <gtest/gtest.h>

#include <memory_resource>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

TEST(UserWordResultTest, HasTheAudioOfTheWord) {
  FrameArray frames(2, std::pmr::new_delete_resource());
  for (const int value : {1, 2, 3}) std::fill_n(frames.Append(), 2, std::byte(value));
  AudioType type;
  type.SetPCM16(16000, 10);
  UserWordResult result({UserWordResult::Status::Valid, 1, 3, {5, 6}}, frames, type, nullptr);
  // The result must have its own copy of the frames, not a view of these.
  frames.Clear();
  EXPECT_EQ(result.frames().size(), 3u);
  EXPECT_EQ(result.frames().ItemN(2)[1], std::byte(3));
  EXPECT_EQ(result.GetTranscription()->phones.size(), 2u);
  EXPECT_THROW(result.BorrowAudio(), NotSupportedError);

  // Frames 1 to 3 become 5 to 7, which at 10 ms each is 50 to 70 ms.
  result.ShiftFrames(4);
  EXPECT_EQ(result.GetTimesMs().beginMs, 50u);
  EXPECT_EQ(result.GetTimesMs().endMs, 70u);
  // Frames of 10 ms, at another rate than the frames above.
  std::vector<std::byte> samples(7 * 160);
  // Each byte holds the number of its frame, so the ends of the cut show which frames it took.
  for (std::size_t i = 0; i != samples.size(); ++i) samples[i] = std::byte(i / 160);
  EXPECT_THROW(result.SetAudio(std::span(samples).first(samples.size() - 1), 8000), InternalError);
  EXPECT_FALSE(result.HasAudio());
  result.SetAudio(samples, 8000);
  const UserWordResult::Audio audio = result.BorrowAudio();
  EXPECT_EQ(audio.samplingFrequency, 8000u);
  ASSERT_EQ(audio.samples.size(), 320u);
  EXPECT_EQ(audio.samples.front(), std::byte(5));
  EXPECT_EQ(audio.samples.back(), std::byte(6));
  EXPECT_THROW(result.ShiftFrames(1), InternalError);

  const UserWordResult silent({}, frames, type, nullptr);
  EXPECT_EQ(silent.GetStatus(), UserWordResult::Status::NoSpeech);
  EXPECT_FALSE(silent.GetTranscription());
}

}  // namespace
}  // namespace tessal

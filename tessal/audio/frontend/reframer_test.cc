/*
 * Pushes random frames through the reframer and keeps beside it a plain list with an entry for
 * each waiting sample. Each round chooses a layout and two frame lengths, then pushes 60 frames
 * and takes all that can be taken. Each frame that comes out is compared with what the first
 * entries of the list give together, worked out in another way than the reframer does; then these
 * entries are removed.
 */
#include "tessal/audio/frontend/reframer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// Each sample with what was said beside it; a frame says what holds for its samples together.
struct Sample {
  std::int16_t value;
  std::int32_t prob;
  std::uint8_t info;
};

TEST(ReframerTest, SumsUpWhatIsSaidOfTheSamples) {
  constexpr std::uint16_t kProbs[] = {kNoComponent, kSpeechProb, kSpeechProbV2, kSpeechProbV3};
  constexpr std::uint16_t kInfos[] = {kNoComponent, kFrameInfo, kFrameInfoV2};
  std::mt19937 random(testing::Seed(1));
  Reframer reframer;
  for (int round = 0; round < 200; ++round) {
    SCOPED_TRACE(round);
    // 4 and 3 have no common factor, so 12 rounds go through all pairs of the two kinds, also with
    // neither of them.
    const std::uint16_t prob = kProbs[round % 4], info = kInfos[round % 3];
    const std::uint32_t from = 1 + random() % 40, to = 1 + random() % 40;
    AudioTypeRecord record{};
    record.samplingFrequency = 16000;
    record.frameShift = from;
    record.byteOrder = kNativeByteOrder;
    record.nbrChannels = 1;
    AudioComponent* component = record.components;
    // The probability comes first and the info last, which is why the checks below read them at
    // the front and the back of a frame. In rounds with remainder 1 it is kSpeechProb, which takes
    // two bytes.
    if (prob != 0) *component++ = {prob, static_cast<std::uint16_t>(round % 4 == 1 ? 2 : 1), 1, 0};
    *component++ = {kSamples, 2, static_cast<std::uint16_t>(from), 0};
    if (info != 0) *component++ = {info, 1, 1, 0};
    AudioType type;
    type.SetRecord(record);
    reframer.SetTypes(type, to);
    ASSERT_EQ(reframer.isActive(), from != to);
    // Equal lengths leave the reframer inactive, so it has no frames to give.
    if (from == to) continue;
    ASSERT_EQ(reframer.outputType().GetFrameShift(), to);

    std::vector<Sample> waiting;
    for (int i = 0; i < 60; ++i) {
      // Now and then what waits is dropped, so that nothing of it may show up in later frames.
      if (random() % 40 == 0) {
        reframer.Clear();
        waiting.clear();
      }
      std::vector<std::byte> frame(type.GetFrameSizeBytes());
      for (std::byte& byte : frame) byte = static_cast<std::byte>(random());
      Sample sample{};
      // The place is used only where the type has a probability; otherwise it stays 0.
      if (const auto place = type.FindComponent(prob); prob != 0) {
        const std::byte* const at = &frame[place->offset];
        sample.prob = prob == kSpeechProb ? LoadLe<std::uint16_t>(at) : LoadLe<std::int8_t>(at);
      }
      if (info != 0) sample.info = std::to_integer<std::uint8_t>(frame.back());
      for (std::size_t k = 0; k < from; ++k) {
        std::memcpy(&sample.value, &frame[type.FindComponent(kSamples)->offset + 2 * k], 2);
        waiting.push_back(sample);
      }
      reframer.Push(frame);
      while (reframer.HasFrame()) {
        // HasFrame() must not promise more samples than have come.
        ASSERT_GE(waiting.size(), to);
        const std::span<const std::byte> got = reframer.Take();
        const AudioType& output = reframer.outputType();
        ASSERT_EQ(got.size(), output.GetFrameSizeBytes());
        double sum = 0;
        std::int32_t most = INT32_MIN;
        std::uint32_t nbrSet[8] = {};
        for (std::size_t k = 0; k < to; ++k) {
          std::int16_t value = 0;
          std::memcpy(&value, &got[output.FindComponent(kSamples)->offset + 2 * k], 2);
          ASSERT_EQ(value, waiting[k].value);
          sum += waiting[k].prob;
          most = std::max(most, waiting[k].prob);
          for (int bit = 0; bit < 8; ++bit) nbrSet[bit] += waiting[k].info >> bit & 1;
        }
        // Halves go up, also below 0: -2.5 gives -2.
        const auto mean = static_cast<std::int32_t>(std::floor(sum / to + 0.5));
        if (prob == kSpeechProb) {
          ASSERT_EQ(LoadLe<std::uint16_t>(got.data()), mean);
        } else if (prob != 0) {
          ASSERT_EQ(LoadLe<std::int8_t>(got.data()), prob == kSpeechProbV2 ? mean : most);
        }
        for (int bit = 0; bit < 8 && info != 0; ++bit) {
          // Exactly half isn't enough: 5 of 10 leave the bit at 0.
          ASSERT_EQ(std::to_integer<int>(got.back()) >> bit & 1, 2 * nbrSet[bit] > to ? 1 : 0);
        }
        waiting.erase(waiting.begin(), waiting.begin() + to);
      }
      // Nor may HasFrame() stop while there are samples for another frame.
      ASSERT_LT(waiting.size(), to);
    }
  }
}

}  // namespace
}  // namespace tessal

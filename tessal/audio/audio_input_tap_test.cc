#include "tessal/audio/audio_input_tap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>
#include <vector>

#include "tessal/audio/passed_params.h"
#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// What a host takes out of a tap: an event, or a frame, which is all of one byte.
struct Taken {
  TapEvent event;
  int frame = -1;
  std::uint32_t timeMs = 0;
  bool operator==(const Taken&) const = default;
};

// In every utterance anew, however the last one went.
TEST(AudioInputTapTest, PassesOnEverythingInItsOrder) {
  constexpr std::pair<Notice, std::uint32_t> kNotices[] = {
      {Notice::Restarted, 0x8ddaf08e},     {Notice::Withdrawn, 0x8ddab393},
      {Notice::Reset, 0x8ddaf828},         {Notice::CountAllFrames, 0x8ddaf9b8},
      {Notice::CountNoFrames, 0x8ddafa08}, {Notice::CountByFrameInfo, 0x8ddafa4f},
      {Notice::CountAnew, 0x8ddafa98}};
  constexpr std::pair<Observation, std::uint32_t> kObservations[] = {
      {Observation::TrailingSilence, 0x949a3ca2},
      {Observation::SpeechConfirmed, 0x8dd9103b},
      {Observation::SpeechResumed, 0x94f65330}};
  constexpr std::pair<Notice, EndCode> kEnds[] = {{Notice::EndOfSpeech, EndCode::EndOfSpeech},
                                                  {Notice::Ended, EndCode::EndOfAudio},
                                                  {Notice::SourceTimeout, EndCode::Timeout},
                                                  {Notice::NoSpeech, EndCode::Timeout},
                                                  {Notice::LongestSpeech, EndCode::Timeout}};
  AudioType type;
  type.SetPCM16(16000, 10);
  AudioInputTap tap;
  tap.Open();
  tap.SetAudioType(type);
  std::mt19937 random(testing::Seed(1));
  for (int utterance = 0; utterance < 100; ++utterance) {
    SCOPED_TRACE(utterance);
    std::vector<Taken> expected, got;
    std::size_t nbrDated = 0;  // of the expected ones
    std::uint32_t nbrFrames = 0;
    bool hasAudio = false;
    int nbrMarkers = 0;
    std::optional<EndCode> ended;
    const auto drain = [&](std::span<const std::byte> frame) {
      // Things have the time at which they are told.
      for (; nbrDated < expected.size(); ++nbrDated) expected[nbrDated].timeMs = 10 * nbrFrames;
      for (PushResult answer = tap.PushData(frame);; answer = tap.PushData({})) {
        const auto [bits, ms, source] = answer.event;
        EXPECT_EQ(source != nullptr, bits != 0);
        nbrMarkers += (bits & kEventAllSearchesDone) != 0;
        if ((bits & kTapHasEvent) != 0) got.push_back({tap.FetchEvent(), -1, ms});
        if ((bits & kTapHasFrame) != 0) {
          const std::span<const std::byte> taken = tap.BorrowFrame();
          ASSERT_EQ(taken.size(), type.GetFrameSizeBytes());
          got.push_back({{}, std::to_integer<int>(taken.back()), ms});
        }
        EXPECT_TRUE(tap.BorrowFrame().empty());
        EXPECT_EQ(tap.FetchEvent(), TapEvent());
        ended = answer.ended;
        if (answer.ended || !answer.more) return;
      }
    };
    tap.Start();
    const bool isBehindSplitter = random() % 2 != 0;
    if (isBehindSplitter) tap.PassParam(kBehindSplitter, 0);
    for (std::size_t i = random() % 40; i != 0; --i) {
      const std::uint32_t a = random() % 1000, b = random() % 1000;
      switch (random() % 6) {
        case 0: {
          const auto [notice, id] = kNotices[a % std::size(kNotices)];
          tap.Notify(notice, b);
          expected.push_back({{id, b, 0}});
          if (notice == Notice::Withdrawn) hasAudio = false;
          break;
        }
        case 1: {
          const auto [observation, id] = kObservations[a % std::size(kObservations)];
          tap.ReportEvent(observation, a, b);
          expected.push_back({{id, a, b}});
          break;
        }
        case 2:
          tap.Notify(Notice::AllSearchesDone, 0);  // concerns searches only
          if (hasAudio) {
            EXPECT_THROW(tap.PassParam(a, b), InternalError);
            EXPECT_THROW(tap.SetFrameOffset(a), InternalError);
          } else if (b % 2 == 0) {
            tap.PassParam(a, b);
            expected.push_back({{a, b, 0}});
          } else {
            tap.SetFrameOffset(a);
            expected.push_back({{0x8dda94c4, a, 0}});
            nbrFrames = a;
          }
          break;
        default: {
          expected.push_back({{}, static_cast<int>(a % 256)});
          drain(std::vector<std::byte>(320, static_cast<std::byte>(a)));
          ++nbrFrames;
          hasAudio = true;
        }
      }
    }
    if (utterance % 4 == 0) {  // with all that is still there
      if (random() % 2 != 0) tap.PushData(std::vector<std::byte>(320, std::byte{1}));
      tap.Stop();
      EXPECT_TRUE(tap.BorrowFrame().empty());
      EXPECT_EQ(tap.FetchEvent(), TapEvent());
      continue;
    }
    const auto [notice, code] = kEnds[utterance % std::size(kEnds)];
    tap.Notify(notice, 7);
    drain({});
    EXPECT_EQ(got, expected);
    EXPECT_EQ(ended, code);
    EXPECT_EQ(nbrMarkers, isBehindSplitter);
    EXPECT_EQ(tap.GetState(), AUDIOTAPSTATE_READY);
  }
  tap.SetAudioType(AudioType());
  EXPECT_EQ(tap.GetState(), AUDIOTAPSTATE_OPEN);
  type.SetFrameShiftMs(20);
  tap.SetAudioType(type);
  tap.Start();
  tap.PushData(std::vector<std::byte>(640));
  EXPECT_EQ(tap.BorrowFrame().size(), 640u);
  tap.Stop();
  tap.Close();
  tap.Open();
  EXPECT_EQ(tap.GetState(), AUDIOTAPSTATE_OPEN);
  EXPECT_THROW(tap.Start(), StateError);
  EXPECT_THROW(tap.GetAudioType(), StateError);
}

}  // namespace
}  // namespace tessal

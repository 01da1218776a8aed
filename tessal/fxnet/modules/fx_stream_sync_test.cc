/*
 * Checks that each stream which is read gives back its frames in order, from the chosen start to
 * the chosen stop, and that the end of the audio is reported once if no utterance began. The
 * frames carry their own number, so a lost, repeated or shifted frame shows at once.
 */
#include "tessal/fxnet/modules/fx_stream_sync.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "tessal/testing/module_harness.h"

namespace tessal {
namespace {

// Has to equal kHistoryLength, which is private to FxStreamSync.
constexpr std::uint32_t kHistory = 70;
constexpr std::size_t kStreams[] = {1, 8, 11};  // those that are read

// Every frame holds its own number.
TEST(FxStreamSyncTest, PlaysWhatWentIn) {
  FxStreamSync sync(FxRate::Hz16000);
  testing::ModuleHarness harness(sync);
  sync.SetFrameShift(160);
  for (std::size_t k = 0; k < FxStreamSync::kNbrStreams; ++k) {
    if (std::ranges::find(kStreams, k) == std::end(kStreams)) harness.DetachOutput(k);
  }
  // 69, 70 and 71 lie around the length of the history; with 150 the ring has been overwritten,
  // and frame 80 is the oldest left.
  for (const std::uint32_t noticed : {1u, 3u, 69u, 70u, 71u, 150u}) {
    for (const std::uint32_t start : {0u, noticed / 2, noticed - 1, noticed, noticed + 2}) {
      for (const std::uint32_t stop : {0u, noticed + 1, noticed + 30}) {
        SCOPED_TRACE(std::to_string(noticed) + ' ' + std::to_string(start) + ' ' +
                     std::to_string(stop));
        harness.ResetQueues();
        sync.Idle();
        sync.BeginRecording();
        std::uint32_t nbrFrames = 0;
        const auto push = [&] {
          for (const std::size_t k : kStreams) harness.Push<std::uint32_t>(k, {nbrFrames});
          ++nbrFrames;
          harness.Run();
        };
        while (nbrFrames < noticed) push();
        for (const std::size_t k : kStreams) EXPECT_TRUE(harness.Read<std::uint32_t>(k).empty());
        const std::uint32_t first =
            std::max(start, noticed - std::min(noticed, kHistory));  // the oldest that is there
        EXPECT_EQ(sync.StartAt(start), first);
        if (stop != 0) sync.StopBehind(stop);
        while (nbrFrames < noticed + 40) push();
        harness.End();
        // Up to 70 frames may still be waiting; each run plays one, and another run marks the end.
        for (std::uint32_t i = 0; i <= kHistory + 1; ++i) harness.Run();
        for (const std::size_t k : kStreams) {
          // With a start of noticed + 2 and a stop of noticed + 1 no frame is expected, just the
          // end.
          for (std::uint32_t i = first; i < (stop != 0 ? stop : nbrFrames); ++i) {
            const std::vector<std::uint32_t> frame = harness.Read<std::uint32_t>(k);
            ASSERT_FALSE(frame.empty()) << k << ' ' << i;
            ASSERT_EQ(frame[0], i) << k;
          }
          EXPECT_TRUE(harness.HasEnded(k)) << k;
        }
      }
    }
  }
}

TEST(FxStreamSyncTest, TellsWhenAudioEndsBeforeSpeech) {
  FxStreamSync sync(FxRate::Hz16000);
  testing::ModuleHarness harness(sync);
  sync.BeginRecording();
  harness.Run();
  EXPECT_FALSE(sync.TakeEndOfWaiting());
  harness.End();
  harness.Run();
  EXPECT_TRUE(sync.TakeEndOfWaiting());
  EXPECT_FALSE(sync.TakeEndOfWaiting());
}

}  // namespace
}  // namespace tessal

/*
 * Feeds the plugin decoder frames filled with one letter each and compares what the host wrote
 * down with what was said. For abc that is the audio type, a space, abc, then a dot and a space
 * for the end. Refused frames, surplus steps and a second Finish are mixed in and must leave no
 * trace.
 */
#include "tessal/search/plugin_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

// 10 ms at 16000 samples per second are 160 samples of two bytes.
constexpr std::uint32_t kFrameBytes = 320;

// Writes down what it gets: a letter for each frame.
struct Host {
  std::string calls;
  bool isRefusing = false;

  static std::uint32_t Begin(void* user, const char* type) {
    static_cast<Host*>(user)->calls += std::string(type) + " ";
    return 0;
  }
  static std::uint32_t Send(void* user, const void* samples, std::size_t size) {
    Host& self = *static_cast<Host*>(user);
    // Refuses before writing, so a frame that is sent twice appears once.
    if (self.isRefusing) return 1;
    EXPECT_EQ(size, kFrameBytes);
    self.calls += *static_cast<const char*>(samples);
    return 0;
  }
  static std::uint32_t End(void* user) {
    static_cast<Host*>(user)->calls += ". ";
    return 0;
  }
  static std::uint32_t Ignore(void*) { return 0; }
  static std::uint32_t IgnoreEvent(void*, std::uint32_t) { return 0; }

  Ref<ICtx> MakeContext() {
    using Functions = ZR_PLUGINCTX_INTERFACE;
    return NewRef<PluginContext>(
        Functions{
            .pfversion = IgnoreEvent,
            .pfbeginaudio = Begin,
            .pfsendaudio = Send,
            .pfevent = IgnoreEvent,
            .pfendaudio = End,
            .pfcancel = IgnoreEvent,
            .pfhasresult = [](void*, std::uint32_t*) -> std::uint32_t { return 0; },
            .pffetchresult = [](void*, Functions::Result*) -> std::uint32_t { return 0; },
            .pfreturnresult = [](void*, const Functions::Result*) -> std::uint32_t { return 0; },
            .pfsleep = Ignore},
        this);
  }
};

TEST(PluginDecoderTest, SendsEachUtteranceOnce) {
  Host host;
  FrameArray frames(kFrameBytes, std::pmr::new_delete_resource());
  DecoderSetup setup;
  setup.context = host.MakeContext();
  setup.frames = &frames;
  setup.audioType.SetPCM16(16000, 10);
  PluginDP search(setup);
  for (const std::string said : {"abc", "", "de"}) {
    frames.Clear();
    std::memset(frames.Append(), 'x', kFrameBytes);  // said before the utterance
    host.calls.clear();
    // Begins behind the frame of x, so an x among the calls would mean that the decoder started
    // too early.
    search.Start(1);
    EXPECT_FALSE(search.IsStopped());
    search.ProcessFrame();  // nothing was said yet
    for (const char letter : said) {
      std::memset(frames.Append(), letter, kFrameBytes);
      host.isRefusing = true;
      // With the first letter, the audio has begun by the time its frame is refused; the next step
      // must not begin it again.
      EXPECT_THROW(search.ProcessFrame(), CallbackError);
      host.isRefusing = false;
      search.ProcessFrame();
      // Nothing is left to send, so this step must not repeat the last frame.
      search.ProcessFrame();
    }
    search.Stop();
    // Stopping doesn't keep Finish from ending the audio. When nothing was said the audio never
    // began, and neither Finish reaches the host.
    search.Finish();
    search.Finish();
    EXPECT_EQ(host.calls, said.empty() ? "" : "audio/L16;rate=16000 " + said + ". ");
  }
}

TEST(PluginDecoderTest, SendsNothingButSamples) {
  Host host;
  FrameArray frames(kFrameBytes, std::pmr::new_delete_resource());
  frames.Append();
  DecoderSetup setup;
  setup.context = host.MakeContext();
  setup.frames = &frames;
  // The audio type was left without samples, so the frame is passed over and Finish has nothing to
  // end.
  PluginDP search(setup);
  search.Start(0);
  search.ProcessFrame();
  search.Finish();
  EXPECT_EQ(host.calls, "");
}

}  // namespace
}  // namespace tessal

#include "tessal/audio/source/in_band_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <random>
#include <regex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/audio/source/audio_source.h"
#include "tessal/platform/error.h"
#include "tessal/platform/processing_node.h"
#include "tessal/testing/call_writer.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// Packets as they are described, made by hand.
class PacketWriter {
 public:
  explicit PacketWriter(std::vector<std::uint16_t>& samples) : samples_(samples) {
    for (std::uint16_t& sample : samples_) sample &= 0xFFFE;
    Put(0x7E, 8);
    Put(0x46bca6e2, 32);
    nbrOnes_ = 0;
    isStuffing_ = true;
  }
  void Put(std::uint32_t value, int nbrBits) {
    for (int i = 0; i < nbrBits; ++i) {
      const std::uint16_t bit = value >> i & 1;
      samples_[at_++] |= bit;
      nbrOnes_ = bit != 0 ? nbrOnes_ + 1 : 0;
      if (!isStuffing_ || nbrOnes_ < 5) continue;
      ++at_;
      nbrOnes_ = 0;
    }
  }

 private:
  std::vector<std::uint16_t>& samples_;
  std::size_t at_ = 0;
  int nbrOnes_ = 0;
  bool isStuffing_ = false;
};

AudioType MakeType(std::uint16_t kind, std::uint16_t nbrSamples = 160) {
  AudioTypeRecord record{};
  record.samplingFrequency = 16000;
  record.frameShift = nbrSamples;
  record.byteOrder = kNativeByteOrder;
  record.nbrChannels = 1;
  record.components[0] = {kind, 2, nbrSamples, 0};
  AudioType type;
  type.SetRecord(record);
  return type;
}

// One frame with a packet of these bytes.
std::vector<std::uint16_t> MakeFrame(std::mt19937& random, const std::vector<std::uint8_t>& values,
                                     std::size_t nbrSamples = 160) {
  std::vector<std::uint16_t> frame(nbrSamples);
  for (std::uint16_t& sample : frame) sample = static_cast<std::uint16_t>(random());
  PacketWriter packet(frame);
  for (const std::uint8_t value : values) packet.Put(value, 8);
  return frame;
}

TEST(InBandDataDecoderTest, FindsWhatIsHiddenInSamples) {
  AudioTypeRecord record{};
  record.samplingFrequency = 16000;
  record.frameShift = 160;
  record.byteOrder = kNativeByteOrder;
  record.nbrChannels = 1;
  record.components[0] = {kSamplesWithSpeechProbV2AndFrameInfo, 2, 160, 0};
  AudioType type;
  type.SetRecord(record);
  std::mt19937 random(testing::Seed(5));
  std::vector<std::uint16_t> stream(13);  // before the first packet
  std::vector<std::pair<int, int>> expected;
  for (int i = 0; i < 50; ++i) {
    std::vector<std::uint16_t> frame(160);
    for (std::uint16_t& sample : frame) sample = static_cast<std::uint16_t>(random());
    const int prob = i % 3 == 0 ? 0xFF : static_cast<int>(random() % 256);
    const int info = static_cast<int>(random() % 256);
    PacketWriter packet(frame);
    packet.Put(static_cast<std::uint32_t>(prob), 8);
    packet.Put(static_cast<std::uint32_t>(info), 8);
    if (i == 20) frame[3] ^= 1;  // damaged
    if (i != 20) expected.emplace_back(prob, info);
    stream.insert(stream.end(), frame.begin(), frame.end());
  }
  InBandDataDecoder decoder;
  decoder.Configure(type);
  decoder.Start(true);
  std::vector<std::pair<int, int>> got;
  int nbrSkips = 0;
  for (std::size_t at = 0; at + 160 <= stream.size(); at += 160) {
    const auto result = decoder.Feed(std::as_bytes(std::span(stream).subspan(at, 160)));
    nbrSkips += result.isSkipping;
    if (result.frame.empty()) continue;
    ASSERT_EQ(result.frame.size(), 322u);
    got.emplace_back(std::to_integer<int>(result.frame[320]),
                     std::to_integer<int>(result.frame[321]));
  }
  expected.resize(got.size());
  EXPECT_GE(got.size(), 48u);
  EXPECT_EQ(got, expected);
  EXPECT_EQ(nbrSkips, 2);
}

// The frames of a source: samples without the bits, and the values behind them.
TEST(InBandDataDecoderTest, TakesOutWhatEachFormatHides) {
  struct Row {
    std::uint16_t kind;
    std::vector<AudioComponent> beside;
  };
  const Row rows[] = {
      {17, {{kSpeechProb, 2, 1, 0}}},
      {20, {{kSpeechProbV2, 1, 1, 0}}},
      {22, {{kFrameInfo, 1, 1, 0}}},
      {23, {{kSpeechProbV2, 1, 1, 0}, {kFrameInfo, 1, 1, 0}}},
      {39, {{kSpeechProbV3, 1, 1, 0}, {kFrameInfoV2, 1, 1, 0}}},
  };
  std::mt19937 random(testing::Seed(1));
  InBandDataDecoder decoder;
  for (const Row& row : rows) {
    SCOPED_TRACE(row.kind);
    // As few samples as a packet may need: 16 bits and a 0 behind each five.
    constexpr std::size_t kSamples = 40 + 16 + 3;
    decoder.Configure(MakeType(row.kind, kSamples));
    EXPECT_TRUE(std::ranges::equal(
        row.beside,
        std::span(decoder.outputType().record().components).subspan(1, row.beside.size())));
    const std::size_t nbrBytes = decoder.outputType().GetFrameSizeBytes() - 2 * kSamples;
    decoder.Start(false);
    for (int i = 0; i < 300; ++i) {
      std::vector<std::uint8_t> values(nbrBytes);
      for (std::uint8_t& value : values) {
        value = static_cast<std::uint8_t>(random() | (i % 2 != 0 ? random() | random() : 0));
      }
      std::vector<std::uint16_t> frame = MakeFrame(random, values, kSamples);
      const auto result = decoder.Feed(std::as_bytes(std::span(frame)));
      ASSERT_EQ(result.frame.size(), 2 * kSamples + nbrBytes);
      for (std::uint16_t& sample : frame) sample &= 0xFFFE;
      EXPECT_EQ(std::memcmp(result.frame.data(), frame.data(), 2 * kSamples), 0);
      EXPECT_EQ(std::memcmp(&result.frame[2 * kSamples], values.data(), nbrBytes), 0);
    }
  }
  EXPECT_THROW(decoder.Configure(MakeType(17, 39)), InternalError);
}

// Keeps the node on which the source tells how much it has handed on.
struct NodeKeeper final : EventLogger {
  ProcessingNode* node = nullptr;
  void Log(std::string_view) override {}
  void StartHead(EventId, EventId, ProcessingNode& head) override { node = &head; }
};

// Packets may begin anywhere, and be damaged in three ways: x, y, z. Other frames are named by what
// they hide; that of b says something to the host.
TEST(InBandDataDecoderTest, TellsTheChainWhatIsMissing) {
  struct Row {
    bool resynchronises;
    std::size_t nbrSamplesBefore;
    const char* frames;
    const char* expected;
    std::uint32_t handedOnMs;
  };
  const Row rows[] = {
      {false, 0, "abm", "Start Notice8/0 a b 40000@20 m 80000@30 Notice3/0 8000@30 ended2", 30},
      {false, 13, "aeim", "Start Notice8/0 20000@10 Offset1 a e i m Notice3/0 8000@50 ended2", 40},
      {false, 13, "aexim", "Start Notice8/0 20000@10 Offset1 a e Stop 28000@40 ended4", 20},
      {true, 13, "aexim",
       "Start Notice8/0 20000@10 Offset1 a e 20000@40 i m Notice3/0 8000@60 ended2", 40},
      {true, 0, "aeyi", "Start Notice8/0 a e 20000@30 i Notice3/0 8000@40 ended2", 30},
      {true, 0, "aezi", "Start Notice8/0 a e 20000@30 i Notice3/0 8000@40 ended2", 30},
      {true, 0, "xxae", "Start Notice8/0 20000@10 Offset2 a e Notice3/0 8000@40 ended2", 20},
      {false, 121, "ae", "Start Notice8/0 20000@10 Offset1 a e Notice3/0 8000@30 ended2", 20},
      {false, 173, "ae", "Start Notice8/0 20000@10 Offset2 a e Notice3/0 8000@40 ended2", 20},
      {false, 160, "", "Start Notice8/0 20000@10 Notice3/0 8000@10 ended2", 0},
  };
  std::mt19937 random(testing::Seed(1));
  NodeKeeper keeper;
  AudioSource source;
  testing::CallWriter consumer;
  consumer.name = [](std::span<const std::byte> frame) {
    return std::string(1, static_cast<char>(frame.back()));
  };
  source.SetLogger(&keeper);
  source.SetConsumer(consumer);
  AudioTypeRecord record = MakeType(kSamplesWithFrameInfo).record();
  record.byteOrder = 0x03040102;  // of another machine
  AudioType type;
  type.SetRecord(record);
  source.SetAudioType(type);
  EXPECT_TRUE(consumer.type.FindComponent(kFrameInfo));
  const auto makeStream = [&](std::size_t nbrSamplesBefore, const char* frames) {
    std::vector<std::uint16_t> stream(nbrSamplesBefore, 1);
    for (const char* name = frames; *name != 0; ++name) {
      const std::uint8_t value = *name == 'y' ? 0xFF : static_cast<std::uint8_t>(*name);
      std::vector<std::uint16_t> frame = MakeFrame(random, {value});
      if (*name == 'x') frame[3] ^= 1;
      if (*name == 'y') frame[45] |= 1;  // a sixth one
      if (*name == 'z') frame.back() |= 1;
      stream.insert(stream.end(), frame.begin(), frame.end());
    }
    for (std::uint16_t& sample : stream) {
      sample = static_cast<std::uint16_t>(sample << 8 | sample >> 8);
    }
    return stream;
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(std::string(row.frames) + std::to_string(row.nbrSamplesBefore) +
                 std::to_string(row.resynchronises));
    source.SetParam(kSourceResynchronises, row.resynchronises);
    // Broken off in the middle of a packet.
    const std::vector<std::uint16_t> before = makeStream(13, "aa");
    source.Start();
    source.PushData(std::as_bytes(std::span(before)));
    source.Process();
    source.Process();
    source.Stop();

    const std::vector<std::uint16_t> stream = makeStream(row.nbrSamplesBefore, row.frames);
    consumer.TakeLog();
    source.Start();
    auto rest = std::as_bytes(std::span(stream));
    while (source.GetState() != AUDIOSRCSTATE_READY) {
      if (source.GetState() == AUDIOSRCSTATE_WAITINGFORDATA && !rest.empty()) {
        const std::size_t size = std::min<std::size_t>(rest.size(), 640 + random() % 100);
        source.PushData(rest.first(size));
        rest = rest.subspan(size);
      } else if (source.GetState() == AUDIOSRCSTATE_WAITINGFORDATA) {
        source.EndOfData();
      }
      const AudioSource::Answer answer = source.Process();
      char text[40];
      std::snprintf(text, sizeof text, "%x@%u", answer.event.bits, answer.event.timeMs);
      if (answer.event) consumer.Write(text);
      if (answer.ended) consumer.Write("ended" + std::to_string(static_cast<int>(*answer.ended)));
    }
    // Calls without a frame come as the blocks are cut.
    const std::string log = std::regex_replace(consumer.log, std::regex(" -"), "");
    EXPECT_EQ(log, row.expected);
    EXPECT_EQ(keeper.node->GetValue("utteranceTimeMs"), row.handedOnMs);
  }
  source.SetLogger(nullptr);
  source.ReleaseConsumer();
}

}  // namespace
}  // namespace tessal

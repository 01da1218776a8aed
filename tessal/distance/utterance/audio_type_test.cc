#include "tessal/distance/utterance/audio_type.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

std::vector<std::byte> SSEBlock(std::vector<std::array<std::uint16_t, 3>> components) {
  ByteWriter out;
  for (const std::uint32_t word :
       {0x46bca6e2u, 1u, 16000u, static_cast<std::uint32_t>(components.size())}) {
    out.U32(word);
  }
  components.resize(4);
  for (const auto& component : components) {
    for (const std::uint16_t value : component) out.U16(value);
  }
  return {out.bytes().begin(), out.bytes().end()};
}

TEST(AudioTypeTest, SetsUpSamplesOnce) {
  AudioType type;
  EXPECT_FALSE(type.HasFormat());
  EXPECT_FALSE(type.IsSampleOnlyStream());
  type.SetPCM16(16000, 10);
  EXPECT_EQ(type.record().components[0], (AudioComponent{kSamples, 2, 160, 0}));
  EXPECT_EQ(type.GetFrameSizeBytes(), 320u);
  EXPECT_EQ(type.GetUpperBandLimit(), 8000u);
  EXPECT_TRUE(type.IsMonoSampleStream());
  type.SetPCM16(16000, 10);
  const AudioType before = type;
  EXPECT_THROW(type.SetPCM16(8000, 10), InternalError);
  EXPECT_THROW(type.SetPCM16(16000, 20), InternalError);
  EXPECT_THROW(type.SetMultiChannelPCM16(16000, 10, std::vector<std::uint32_t>(2)), InternalError);
  EXPECT_THROW(type.SetRecord(type.record()), InternalError);
  EXPECT_EQ(type, before);
  type.SetUpperBandLimit(7000);
  EXPECT_EQ(type.GetUpperBandLimit(), 7000u);
  type.SetUpperBandLimit(9000);
  EXPECT_EQ(type.GetUpperBandLimit(), 8000u) << "there is nothing above";
  type.SetFrameShift(80);
  EXPECT_EQ(type.GetFrameSizeBytes(), 160u);
  type.Reset();
  EXPECT_EQ(type, AudioType());
  EXPECT_EQ(type.GetFrameSizeBytes(), 0u);

  AudioType stereo;
  const std::uint32_t channels[] = {1, 0}, none[] = {1, 1}, unknown[] = {0, 2};
  EXPECT_THROW(stereo.SetMultiChannelPCM16(8000, 10, none), ArgError);
  EXPECT_THROW(stereo.SetMultiChannelPCM16(8000, 10, unknown), ArgError);
  EXPECT_THROW(stereo.SetMultiChannelPCM16(8000, 10, std::vector<std::uint32_t>(17)), ArgError);
  EXPECT_FALSE(stereo.HasFormat());
  stereo.SetMultiChannelPCM16(8000, 10, channels);
  EXPECT_EQ(stereo.GetFrameSizeBytes(), 320u);
  stereo.SetFrameShift(40);
  EXPECT_EQ(stereo.GetFrameSizeBytes(), 160u);
  EXPECT_FALSE(stereo.IsMonoSampleStream());
  EXPECT_THROW(AudioType().SetPCM16(48000, 1000), InternalError)
      << "frames that 16 bits can't size";
}

TEST(AudioTypeTest, RatesMatchWithinHalfAPercent) {
  for (const auto& [hz, nominal] :
       std::vector<std::pair<std::uint32_t, std::uint32_t>>{{8039, 8000},
                                                            {8040, 8040},
                                                            {10944, 10944},
                                                            {10945, 11025},
                                                            {11054, 11025},
                                                            {11055, 11055},
                                                            {16079, 16000},
                                                            {44100, 44100}}) {
    AudioType type;
    type.SetSamplingFrequency(hz);
    EXPECT_EQ(type.GetNominalSamplingFrequency(), nominal) << hz;
  }
  AudioType type;
  type.SetPCM16(8000, 10);
  EXPECT_TRUE(type.IsSamplingFrequencyCompatible(8040));
  EXPECT_FALSE(type.IsSamplingFrequencyCompatible(8041));
  EXPECT_EQ(type.CheckSamplingFrequency(8000), std::nullopt);
  EXPECT_NE(type.CheckSamplingFrequency(16000)->find("8000Hz, acoustic model sampling frequency: "
                                                     "16000Hz."),
            std::string::npos);
}

TEST(AudioTypeTest, ReadsDescriptionsOfAudioWithSideValues) {
  const struct {
    const char* name;
    std::vector<std::array<std::uint16_t, 3>> components;
    bool isGood;
  } kCases[] = {
      {"samples", {{1, 2, 160}}, true},
      {"values before samples", {{2, 2, 1}, {1, 2, 160}, {11, 1, 1}}, true},
      {"two speech probabilities", {{2, 2, 1}, {1, 2, 160}, {4, 1, 1}}, false},
      {"values alone", {{2, 2, 1}}, false},
      {"inside the samples", {{12, 2, 160}}, true},
      {"inside the samples, and others", {{12, 2, 160}, {9, 1, 1}}, false},
      {"unknown code", {{1, 2, 160}, {13, 1, 1}}, false},
      {"element size", {{1, 1, 160}}, false},
      {"nothing", {}, false},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const std::vector<std::byte> block = SSEBlock(c.components);
    AudioType type;
    if (!c.isGood) {
      EXPECT_THROW(type.SetSSEAudioTypeData(block, nullptr), DataError);
      EXPECT_FALSE(type.HasFormat());
      continue;
    }
    type.SetSSEAudioTypeData(block, nullptr);
    EXPECT_EQ(type.GetFrameShift(), 160u);
    EXPECT_TRUE(type.IsSampleStream());
    EXPECT_TRUE(type.HasFlag());
    EXPECT_EQ(type.record().byteOrder, kNativeByteOrder);

    // The same, written by a machine with the other byte order.
    std::vector<std::byte> reversed = block;
    for (std::size_t i = 0; i < 16; i += 4) std::reverse(&reversed[i], &reversed[i] + 4);
    for (std::size_t i = 16; i < 40; i += 2) std::reverse(&reversed[i], &reversed[i] + 2);
    AudioType other;
    other.SetSSEAudioTypeData(reversed, nullptr);
    EXPECT_EQ(other.record().byteOrder, 0x01020304u);
    EXPECT_THROW(other.CheckByteOrder(), InternalError);
    std::vector<std::byte> frame(other.GetFrameSizeBytes());
    const std::size_t samples =
        other.FindComponent(kSamples) ? other.FindComponent(kSamples)->offset : 0;
    frame[samples] = std::byte{1};
    other.SwapFrameByteOrder(frame);
    EXPECT_EQ(frame[samples + 1], std::byte{1});
    other.SetNativeByteOrder();
    EXPECT_EQ(other, type);
  }
  std::vector<std::byte> block = SSEBlock({{1, 2, 160}});
  block.resize(39);
  EXPECT_THROW(AudioType().SetSSEAudioTypeData(block, nullptr), ArgError);
  block[0] = std::byte{0};
  EXPECT_THROW(AudioType().SetSSEAudioTypeData(block, nullptr), ArgError);
}

TEST(AudioTypeTest, ArchivesOfAllVersionsLoad) {
  MemoryResource* const resource = std::pmr::new_delete_resource();
  const auto load = [&](std::span<const std::byte> stream) {
    AudioType type;
    type.LoadArchive(OpenMemoryReader(stream, resource), resource);
    return type;
  };
  AudioType type;
  type.SetPCM16(16000, 10);
  MemoryOutputStream archive;
  {
    BlockStreamWriter writer(archive, resource);
    type.Archive(writer);
    writer.Close();
  }
  EXPECT_EQ(load(archive.bytes()), type);

  // Where an older version has its components, which is all that sets it apart here.
  const struct {
    StreamVersion version;
    std::size_t size, components, byteOrder, channels;
  } kVersions[] = {{0x20000, 92, 12, 0, 0},      {0x30000, 96, 12, 92, 0},
                   {0x40000, 100, 16, 96, 0},    {0x50000, 168, 16, 96, 100},
                   {0x60000, 172, 16, 96, 100},  {0x60100, 172, 16, 96, 100},
                   {0x70000, 176, 20, 100, 104}, {0x80000, 180, 28, 108, 112}};
  for (const auto& v : kVersions) {
    SCOPED_TRACE(v.version);
    std::vector<std::byte> record(v.size);
    StoreLe<std::uint32_t>(&record[0], 16000);
    StoreLe<std::uint32_t>(&record[4], 160);
    std::memcpy(&record[v.components], type.record().components, 8);
    if (v.byteOrder != 0) StoreLe<std::uint32_t>(&record[v.byteOrder], kNativeByteOrder);
    if (v.channels != 0) StoreLe<std::uint32_t>(&record[v.channels], 1);
    if (v.version == 0x80000) StoreLe<std::uint32_t>(&record[24], 4000);
    const auto store = [&](std::size_t size) {
      MemoryOutputStream out;
      BlockStreamWriter writer(out, resource, 0xacbf9fa7, 0x10000);
      writer.WriteSection(0xacbf9fa8, v.version, std::span(record).first(size));
      writer.Close();
      return std::vector<std::byte>(out.bytes().begin(), out.bytes().end());
    };
    const AudioType loaded = load(store(v.size));
    EXPECT_EQ(loaded.GetFrameSizeBytes(), 320u);
    EXPECT_EQ(loaded.GetUpperBandLimit(), v.version == 0x80000 ? 4000u : 8000u);
    EXPECT_EQ(loaded.record().nbrChannels, v.channels != 0 ? 1u : 0u);
    EXPECT_TRUE(loaded.IsMonoSampleStream());
    EXPECT_THROW(load(store(v.size - 1)), DataError);
  }
}

TEST(AudioTypeTest, TellsWhyFeaturesDontSuitAModel) {
  AudioTypeRecord record{};
  record.samplingFrequency = 16000;
  record.frameShift = 160;
  record.components[0] = {kTransformedFeatures, 1, 24, 0};
  record.components[1] = {kSpeechFlag, 1, 1, 0};
  FxNNConfig model;
  model.samplingFrequency = 16000;
  model.frameShift = 160;
  model.featureFrameBytes = 25;
  model.featureKinds = kPlainFeatures;
  const auto check = [&](const auto& change) {
    AudioTypeRecord changed = record;
    FxNNConfig changedModel = model;
    change(changed, changedModel);
    AudioType type;
    type.SetRecord(changed);
    const char* const problem = type.CheckAgainstAcMod(changedModel);
    return std::string(problem != nullptr ? problem : "");
  };
  EXPECT_EQ(check([](auto&, auto&) {}), "");
  EXPECT_NE(check([](auto& type, auto&) { type.samplingFrequency = 8000; }).find("frequency"),
            std::string::npos);
  for (const auto& change : std::vector<void (*)(AudioTypeRecord&, FxNNConfig&)>{
           [](AudioTypeRecord& type, FxNNConfig&) { type.components[1].kind = 0; },
           [](AudioTypeRecord&, FxNNConfig& m) { m.featureKinds = kRangedFeatures; },
           [](AudioTypeRecord&, FxNNConfig& m) { m.extraOutput = 1; }}) {
    EXPECT_NE(check(change).find("It expected features"), std::string::npos);
  }
  EXPECT_NE(check([](auto&, auto& m) { m.frameShift = 200; }).find("frame-shift"),
            std::string::npos);
  EXPECT_EQ(check([](auto& type, auto& m) {
              m.frameShift = 200;
              type.largerFrameShiftAccepted = 1;
            }),
            "");
  EXPECT_THROW(check([](auto&, auto& m) { m.featureFrameBytes = 24; }), InternalError);

  // Which pitch the model wants, and which matrix.
  for (const std::uint32_t wanted : {1, 2}) {
    for (const std::uint16_t kind : {kPitch, kRelativePitch}) {
      const bool isWanted = kind == (wanted == 1 ? kPitch : kRelativePitch);
      EXPECT_EQ(check([&](auto& type, auto& m) {
                  type.components[2] = {kind, 2, 1, 0};
                  m.extraOutput = wanted;
                  m.featureFrameBytes = 27;
                }).empty(),
                isWanted)
          << wanted << ", " << kind;
    }
  }
  const std::byte noMatrix[8] = {};
  model.lda = NewRef<LdaMatrix>(Buffer::CopyOf(std::pmr::new_delete_resource(), noMatrix));
  model.ldaIdentity = record.ldaIdentity = 5;
  EXPECT_EQ(check([](auto&, auto&) {}), "");
  EXPECT_NE(check([](auto& type, auto&) { type.ldaIdentity = 6; }).find("LDA matrix"),
            std::string::npos);
}

}  // namespace
}  // namespace tessal

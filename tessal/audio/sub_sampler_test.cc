#include "tessal/audio/sub_sampler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/testing/call_writer.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

struct Frame {
  std::vector<std::int16_t> samples;
  std::int32_t prob = 0;
  std::uint8_t info = 0;
  bool operator==(const Frame&) const = default;
};

// Which values stand beside the samples, if any do.
struct SideKinds {
  std::uint16_t prob = kNoComponent, info = kNoComponent;
};

AudioType MakeType(std::uint32_t shift, SideKinds kinds) {
  AudioTypeRecord record{};
  record.samplingFrequency = 16000;
  record.frameShift = shift;
  record.upperBandLimit = 4000;
  record.byteOrder = kNativeByteOrder;
  record.nbrChannels = 1;
  AudioComponent* component = record.components;
  if (kinds.info != 0) *component++ = {kinds.info, 1, 1, 0};
  *component++ = {kSamples, 2, static_cast<std::uint16_t>(shift), 0};
  const std::uint16_t probBytes = kinds.prob == kSpeechProb ? 2 : 1;
  if (kinds.prob != 0) *component++ = {kinds.prob, probBytes, 1, 0};
  AudioType type;
  type.SetRecord(record);
  return type;
}

std::vector<std::byte> Write(const Frame& frame, const AudioType& type, SideKinds kinds) {
  std::vector<std::byte> bytes(type.GetFrameSizeBytes());
  const AudioType::Place samples = *type.FindComponent(kSamples);
  std::memcpy(&bytes[samples.offset], frame.samples.data(), samples.Bytes());
  if (const auto place = type.FindComponent(kinds.prob); kinds.prob != 0) {
    std::memcpy(&bytes[place->offset], &frame.prob, place->Bytes());
  }
  if (kinds.info != 0) bytes[type.FindComponent(kinds.info)->offset] = std::byte{frame.info};
  return bytes;
}

Frame Read(std::span<const std::byte> bytes, const AudioType& type, SideKinds kinds) {
  const AudioType::Place samples = *type.FindComponent(kSamples);
  Frame frame{std::vector<std::int16_t>(samples.count)};
  std::memcpy(frame.samples.data(), &bytes[samples.offset], samples.Bytes());
  if (kinds.prob != 0) {
    const std::byte* const at = &bytes[type.FindComponent(kinds.prob)->offset];
    frame.prob = kinds.prob == kSpeechProb ? LoadLe<std::uint16_t>(at) : LoadLe<std::int8_t>(at);
  }
  if (kinds.info != 0) {
    frame.info = std::to_integer<std::uint8_t>(bytes[type.FindComponent(kinds.info)->offset]);
  }
  return frame;
}

// By the definition: zeros between the samples, and for each output sample the sum over the filter,
// whose middle lies on it. What was said beside a frame counts for all samples that it completes:
// the highest probability, and the flags of most.
class Judge {
 public:
  Judge(const ResamplingFilter& filter, std::size_t shift, const std::vector<Frame>& input)
      : filter_(filter), shift_(shift), input_(input) {}

  std::vector<Frame> Convert() const {
    const std::size_t outputShift = shift_ * filter_.up / filter_.down;
    std::vector<Frame> frames;
    for (std::size_t n = 0; n * outputShift * filter_.down / filter_.up < input_.size() * shift_;
         ++n) {
      Frame frame;
      std::optional<std::int32_t> prob;
      std::size_t nbrCounted = 0, nbrSet[8] = {};
      for (std::size_t i = n * outputShift; i < (n + 1) * outputShift; ++i) {
        std::size_t last = 0;
        frame.samples.push_back(SampleAt(i, last));
        if (last >= input_.size()) continue;
        ++nbrCounted;
        prob = std::max(prob.value_or(INT32_MIN), input_[last].prob);
        for (int bit = 0; bit < 8; ++bit) nbrSet[bit] += input_[last].info >> bit & 1;
      }
      frame.prob = prob.value_or(0);
      for (int bit = 0; bit < 8; ++bit) {
        if (nbrCounted != 0 && 2 * nbrSet[bit] >= nbrCounted) {
          frame.info |= static_cast<std::uint8_t>(1 << bit);
        }
      }
      frames.push_back(frame);
    }
    return frames;
  }

 private:
  // `last`: the frame without which the sample can't be made.
  std::int16_t SampleAt(std::size_t i, std::size_t& last) const {
    const auto nbrTaps = static_cast<std::int64_t>(filter_.coefficients.size());
    const std::int64_t begin = static_cast<std::int64_t>(i * filter_.down) - (nbrTaps - 1) / 2;
    std::int64_t sum = 0;
    for (std::int64_t k = 0; k < nbrTaps; ++k) {
      if (begin + k < 0 || (begin + k) % filter_.up != 0) continue;
      const auto at = static_cast<std::size_t>((begin + k) / filter_.up);
      if (at / shift_ >= input_.size()) continue;
      sum += std::int64_t{filter_.coefficients[static_cast<std::size_t>(k)]} *
             input_[at / shift_].samples[at % shift_];
    }
    last = static_cast<std::size_t>(begin + nbrTaps - 1) / filter_.up / shift_;
    const double exact = static_cast<double>(sum) / static_cast<double>(1ull << filter_.shift);
    return static_cast<std::int16_t>(std::clamp(std::floor(exact + 0.5), -32768.0, 32767.0));
  }

  const ResamplingFilter& filter_;
  const std::size_t shift_;
  const std::vector<Frame>& input_;
};

// One converter for all: nothing of an utterance is left in the next one, also when it was broken
// off.
TEST(SubSamplerTest, FollowsTheDefinitionWithAnyFilter) {
  constexpr SideKinds kKinds[] = {{},
                                  {kSpeechProb, kNoComponent},
                                  {kSpeechProbV2, kFrameInfo},
                                  {kSpeechProbV3, kFrameInfoV2},
                                  {kNoComponent, kFrameInfo}};
  SubSampler sampler;
  testing::CallWriter consumer;
  sampler.SetConsumer(consumer);
  sampler.Open();
  sampler.SetOutputRate(16000);  // a filter does what it does for any rate
  std::mt19937 random(testing::Seed(1));
  const auto draw = [&random](std::uint32_t from, std::uint32_t to) {
    return from + static_cast<std::uint32_t>(random() % (to - from + 1));
  };
  for (int round = 0; round < 200; ++round) {
    const SideKinds kinds = kKinds[round % std::size(kKinds)];
    ResamplingFilter filter{draw(1, 5), draw(1, 7), draw(0, 1) * draw(12, 16), {}};
    const std::uint32_t shift = draw((filter.down + filter.up - 1) / filter.up, 40);
    SCOPED_TRACE(::testing::Message()
                 << round << ": " << filter.up << "/" << filter.down << " of frames of " << shift);
    const std::uint32_t nbrTaps = draw(1, 60);
    const int most = std::min<int>(32767, 60000 / static_cast<int>(nbrTaps / filter.up + 1));
    for (std::uint32_t k = 0; k < nbrTaps; ++k) {
      filter.coefficients.push_back(
          static_cast<std::int16_t>(static_cast<int>(random() % (2 * most + 1)) - most));
    }
    const AudioType type = MakeType(shift, kinds);
    if (round % 2 == 0) sampler.SetFilter(filter);
    sampler.SetAudioType(type);
    if (round % 2 != 0) sampler.SetFilter(filter);
    std::vector<Frame> input(draw(0, 30));
    for (Frame& frame : input) {
      for (std::uint32_t i = 0; i < shift; ++i) {
        frame.samples.push_back(static_cast<std::int16_t>(random()));
      }
      frame.prob = kinds.prob == kSpeechProb ? static_cast<std::uint16_t>(random())
                                             : static_cast<std::int8_t>(random());
      frame.info = static_cast<std::uint8_t>(random());
    }
    std::vector<Frame> got;
    consumer.name = [&](std::span<const std::byte> frame) {
      got.push_back(Read(frame, consumer.type, kinds));
      return "F";
    };
    const auto push = [&](std::span<const std::byte> frame) {
      PushResult answer = sampler.PushData(frame);
      while (answer.more && !answer.ended) answer = sampler.PushData({});
      return answer.ended.has_value();
    };
    const std::vector<Frame> expected = Judge(filter, shift, input).Convert();
    for (const bool isWhole : {false, true}) {
      got.clear();
      consumer.TakeLog();
      sampler.Start();
      const std::uint32_t outputShift = consumer.type.GetFrameShift();
      EXPECT_EQ(consumer.type.GetUpperBandLimit(),
                std::min(type.GetUpperBandLimit(), consumer.type.GetSamplingFrequency() / 2));
      const std::uint32_t offset = draw(0, 1000) * (round % 3 == 0 ? 300'000 : 1);  // after days
      sampler.SetFrameOffset(offset);
      const double samples =
          std::floor(static_cast<double>(offset) * shift * filter.up / filter.down + 0.5);
      EXPECT_EQ(consumer.TakeLog(),
                "Start Offset" + std::to_string(static_cast<std::uint64_t>(samples) / outputShift));
      const std::size_t nbrHeard = isWhole ? input.size() : random() % (input.size() + 1);
      for (std::size_t i = 0; i < nbrHeard; ++i) push(Write(input[i], type, kinds));
      if (!isWhole) {
        if (random() % 2 != 0) sampler.Notify(Notice::Ended, 0);
        sampler.Stop();
        continue;
      }
      sampler.Notify(Notice::SourceTimeout, 7);
      for (int i = 0; !push({}); ++i) ASSERT_LT(i, 100);
      EXPECT_EQ(consumer.log.substr(consumer.log.find("Notice")), "Notice4/7 -");
      // Values that aren't there stay 0.
      std::vector<Frame> visible = expected;
      for (Frame& frame : visible) {
        if (kinds.prob == 0) frame.prob = 0;
        if (kinds.info == 0) frame.info = 0;
      }
      ASSERT_EQ(got.size(), visible.size());
      for (std::size_t i = 0; i < got.size(); ++i) {
        ASSERT_EQ(got[i].samples, visible[i].samples) << i;
        ASSERT_EQ(got[i].prob, visible[i].prob) << i;
        ASSERT_EQ(got[i].info, visible[i].info) << i;
      }
    }
  }
  sampler.Close();
  sampler.ReleaseConsumer();
}

// Each letter is a call, also while the consumer is still busy.
TEST(SubSamplerTest, TellsTheEndBehindTheLastSample) {
  struct Row {
    const char* name;
    std::uint32_t from;
    std::string_view calls;
    const char* expected;  // +: there is more
    std::vector<PushResult> answers = {};
  };
  constexpr PushResult kBusy{.more = true};
  const Row rows[] = {
      {"the filter is late", 16000, "FFFe--", "Start - F F F Notice3/0+ - Stop"},
      {"speech ends where it ended", 16000, "FFFs-", "Start - F F Notice0/7 - Stop"},
      {"nothing came", 16000, "e-", "Start Notice3/0 - Stop"},
      {"nothing to convert", 8000, "FFe-", "Start F F Notice3/0 - Stop"},
      {"nearly nothing", 8040, "FFe-", "Start F F Notice3/0 - Stop"},
      {"a busy consumer",
       16000,
       "FF--FFe---",
       "Start - F+ -+ - F F F Notice3/0+ - - Stop",
       {{}, kBusy, kBusy, {}}},
      {"observations and settings", 16000, "rpFtr",
       "Start Event1/4/5 Param1=2 - Notice2/8 Event1/4/5 Stop"},
  };
  SubSampler sampler;
  testing::CallWriter consumer;
  sampler.SetConsumer(consumer);
  sampler.Open();
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    sampler.SetOutputRate(8000);
    AudioType type;
    type.SetPCM16(row.from, 10);
    sampler.SetAudioType(type);
    const std::vector<std::byte> frame(type.GetFrameSizeBytes());
    consumer.TakeLog();
    consumer.answer = [&, next = std::size_t{0}](auto) mutable {
      return next < row.answers.size() ? row.answers[next++] : PushResult();
    };
    sampler.Start();
    for (const char call : row.calls) {
      if (call == 'F' || call == '-') {
        const PushResult answer =
            sampler.PushData(call == 'F' ? std::span(frame) : std::span<const std::byte>());
        if (answer.more) consumer.log += "+";
      }
      if (call == 'e') sampler.Notify(Notice::Ended, 0);
      if (call == 's') sampler.Notify(Notice::EndOfSpeech, 7);
      if (call == 't') sampler.Notify(Notice::Withdrawn, 8);
      if (call == 'r') sampler.ReportEvent(Observation::SpeechConfirmed, 4, 5);
      if (call == 'p') sampler.PassParam(1, 2);
    }
    sampler.Stop();
    EXPECT_EQ(consumer.log, row.expected);
  }
  // Nor may a frame come then.
  const std::vector<std::byte> frame(320);
  AudioType type;
  type.SetPCM16(16000, 10);
  sampler.SetAudioType(type);
  consumer.answer = [&](auto) { return kBusy; };
  sampler.Start();
  sampler.PushData(frame);
  EXPECT_THROW(sampler.PushData(frame), InternalError);
  sampler.Stop();
  sampler.Close();
  EXPECT_FALSE(consumer.type.HasFormat());
  sampler.ReleaseConsumer();
}

// Rates within half a percent are as good as the nominal ones.
TEST(SubSamplerTest, KnowsWhichRatesItConverts) {
  struct Row {
    std::uint32_t from, to;
    bool mayUpsample, isSupported;
  };
  SubSampler sampler;
  for (const auto& [from, to, mayUpsample, isSupported] : {Row{16000, 8000, false, true},
                                                           {15920, 8000, false, true},
                                                           {15919, 8000, false, false},
                                                           {16080, 8040, false, true},
                                                           {16081, 8000, false, false},
                                                           {8040, 8000, false, true},
                                                           {7961, 8000, false, true},
                                                           {7960, 8000, true, false},
                                                           {8000, 16000, false, false},
                                                           {8000, 16000, true, true},
                                                           {12000, 8000, true, false}}) {
    SCOPED_TRACE(::testing::Message() << from << " to " << to);
    sampler.SetParam(kUpsamplingEnabled, mayUpsample);
    sampler.SetOutputRate(to);
    EXPECT_EQ(sampler.IsInputRateSupported(from), isSupported);
  }
  // Its sums must not overflow: these are just small enough.
  ResamplingFilter filter{1, 1, 14, {32767, -32767, 1}};
  sampler.SetFilter(filter);
  EXPECT_TRUE(sampler.IsInputRateSupported(12345));
  filter.coefficients[2] = 2;
  EXPECT_THROW(sampler.SetFilter(filter), ArgError);
  sampler.SetFilter(std::nullopt);
  EXPECT_FALSE(sampler.IsInputRateSupported(12345));
}

}  // namespace
}  // namespace tessal

#include "tessal/audio/frontend/fx.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <numbers>
#include <numeric>
#include <optional>
#include <random>
#include <regex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tessal/audio/passed_params.h"
#include "tessal/authoring/chain_recorder.h"
#include "tessal/authoring/front_end_builder.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/testing/call_writer.h"
#include "tessal/testing/plain_bands.h"
#include "tessal/testing/seed.h"
#include "tessal/testing/test_sound.h"

namespace tessal {
namespace {

using authoring::ChainRecorder;
using testing::TestSound;

constexpr std::uint32_t kMsPerFrame = 12;

class FxTest : public ::testing::Test {
 protected:
  FxTest() { Make(16000); }
  ~FxTest() override { Release(); }

  // A fresh one, for a model of this rate.
  void Make(std::uint32_t hz, Fx::Options options = {},
            std::span<const authoring::FxConfigSpec> tables = kSpecs) {
    Release();
    tables_ = fst::MakeBufferReader(authoring::BuildFxConfig(tables));
    fx_.emplace(tables_, options);
    authoring::ModelSpec spec;
    spec.frontEnd.samplingFrequency = hz;
    spec.frontEnd.frameShift = hz == 11000 ? 132 : hz / 1000 * kMsPerFrame;
    model_ = authoring::LoadModel(spec);
    fx_->SetFxConfig(model_->BorrowFxNNSections());
    fx_->SetConsumer(consumer_);
    fx_->Open();
    type_.Reset();
    type_.SetPCM16(hz, kMsPerFrame);
    fx_->SetAudioType(type_);
  }
  void Release() {
    if (!fx_) return;
    fx_->Close();
    fx_->ReleaseConsumer();
    fx_.reset();
  }

  // Of one utterance, or of all in a stream.
  struct Heard {
    std::string log;
    std::vector<std::vector<std::byte>> frames;
    std::vector<AudioEvent> events;
    friend bool operator==(const Heard& a, const Heard& b) {
      return a.log == b.log && a.frames == b.frames;
    }
  };
  Heard Listen(std::span<const std::int16_t> samples, std::uint32_t frameOffset = 0) {
    consumer_.log.clear();
    consumer_.frames.clear();
    fx_->Start();
    fx_->PassParam(kAudioBeganMs, 0);
    fx_->SetFrameOffset(frameOffset);
    std::vector<AudioEvent> events = authoring::PushAll(*fx_, type_, samples);
    return {consumer_.log, consumer_.frames, std::move(events)};
  }
  static std::uint32_t TimeOf(const Heard& heard, std::uint32_t bit, std::size_t which = 0) {
    for (const AudioEvent& event : heard.events) {
      if ((event.bits & bit) != 0 && which-- == 0) return event.timeMs;
    }
    return 0xFFFFFFFF;
  }

  static inline const authoring::FxConfigSpec kSpecs[] = {
      {.rate = FxRate::Hz8000}, {.rate = FxRate::Hz11000}, {.rate = FxRate::Hz16000}};
  Ref<RandomReader> tables_;
  ChainRecorder consumer_;
  std::optional<Fx> fx_;
  Ref<AcMod> model_;
  AudioType type_;
};

TEST_F(FxTest, WithoutEndpointingEveryFrameBecomesFeatures) {
  TestSound sound(16000, 1);
  sound.Vowel(1000, 120);
  const Heard heard = Listen(sound.samples());
  EXPECT_EQ(heard.log, "Start Event1/0/0 Offset0 Notice3/0");
  EXPECT_EQ(heard.frames.size(), 83u);
}

// Usual noise is taken for speech now and then when it begins, until that is withdrawn.
constexpr double kFaintNoise = 5;

// A phrase with pauses round it, in whole frames of all lengths that tests use.
std::vector<std::int16_t> SayPhrase(std::uint32_t hz, std::size_t phrase, std::uint32_t seed = 1,
                                    std::uint32_t pauseMs = 700, double noise = 20) {
  TestSound sound(hz, seed, noise);
  sound.Pause(pauseMs);
  sound.Phrase(phrase);
  sound.Pause(1500);
  const std::size_t unit = hz * 60 / 1000;
  return {
      sound.samples().begin(),
      sound.samples().begin() + static_cast<std::ptrdiff_t>(sound.samples().size() / unit * unit)};
}

// The first and the last sample that is louder than the noise, also in a soft sound.
std::pair<std::uint32_t, std::uint32_t> FindLoudMs(std::span<const std::int16_t> samples,
                                                   std::uint32_t hz) {
  std::uint32_t first = 0xFFFFFFFF, last = 0;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    if (std::abs(samples[i]) < 200) continue;
    const auto ms = static_cast<std::uint32_t>(i * 1000 / hz);
    first = std::min(first, ms);
    last = ms;
  }
  return {first, last};
}

// The value of a call in a log: "Notice0/102" gives 102 for "Notice0/".
std::uint32_t ValueOf(const std::string& log, const std::string& call) {
  const std::size_t at = log.find(call);
  return at == std::string::npos
             ? 0xFFFFFFFF
             : static_cast<std::uint32_t>(std::stoul(log.substr(at + call.size())));
}

TEST_F(FxTest, FindsPhrasesAtAllRates) {
  for (const std::uint32_t hz : {8000u, 11000u, 16000u}) {
    Make(hz);
    fx_->SetParam(kFxEndpointing, 1);
    fx_->SetParam(kFxEndSilenceMs, 500);
    for (const std::size_t phrase : {3u, 17u, 24u}) {
      SCOPED_TRACE(std::to_string(hz) + " " + std::to_string(phrase));
      const std::vector<std::int16_t> samples = SayPhrase(hz, phrase);
      const auto [begin, end] = FindLoudMs(samples, hz);
      const Heard heard = Listen(samples);
      const std::uint32_t found = TimeOf(heard, kEventSpeechConfirmed);
      EXPECT_LE(found, begin);
      EXPECT_GE(found + 150, begin);
      const std::string offset = heard.log.substr(heard.log.rfind("Offset"));
      EXPECT_EQ(ValueOf(offset, "Offset") * kMsPerFrame, found) << "features begin elsewhere";
      const std::string confirmed = heard.log.substr(heard.log.rfind("Event1/"));
      EXPECT_GE(ValueOf(confirmed, "Event1/") * kMsPerFrame, found + 60);
      const std::uint32_t foundEnd = ValueOf(heard.log, "Notice0/") * kMsPerFrame;
      EXPECT_GE(foundEnd, end);
      EXPECT_LE(foundEnd, end + 250);
      const std::uint32_t decided = TimeOf(heard, kEventUtteranceEnd);
      EXPECT_GE(decided, end + 500);
      EXPECT_LE(decided, end + 700);
      EXPECT_GE(heard.frames.size() * kMsPerFrame, foundEnd - found);
    }
  }
}

// The cepstra of a frame in floating point: filter, window, transform, bands, logarithm, cosines.
class PlainCepstra {
 public:
  PlainCepstra(FxRate rate, std::span<const std::int16_t> samples)
      : rate_(rate), window_(authoring::MakeFxConfigData({.rate = rate}).window) {
    const double pole = 1 - 2 * std::numbers::pi * 50 / HzOf(rate);
    double x1 = 0, y1 = 0;
    for (const double x : samples) {
      y1 = x - x1 + pole * y1;
      x1 = x;
      filtered_.push_back(y1);
    }
  }
  // `begin`: of the segment round the frame. Also tells how loud it is, as a natural logarithm.
  std::vector<double> At(std::size_t begin, double& loudness) const {
    std::vector<double> logs;
    double total = 0;
    for (const double energy : testing::FindBandEnergies(rate_, 0, *window_, &filtered_[begin])) {
      total += energy;
      logs.push_back(std::log(energy));
    }
    loudness = std::log(total);
    logs.erase(logs.begin(), logs.end() - FactsOf(rate_).nbrCepstra);
    std::vector<double> cepstra;
    for (std::size_t k = 0; k < 13; ++k) {
      double sum = 0;
      for (std::size_t j = 0; j < logs.size(); ++j) {
        sum += logs[j] * std::cos(std::numbers::pi * static_cast<double>(k * (2 * j + 1)) /
                                  static_cast<double>(2 * logs.size()));
      }
      cepstra.push_back(sum);
    }
    return cepstra;
  }

 private:
  const FxRate rate_;
  const Ref<const AnalysisWindowSection> window_;
  std::vector<double> filtered_;
};

double Correlate(std::span<const double> a, std::span<const double> b) {
  const auto n = static_cast<double>(a.size());
  const double meanA = std::accumulate(a.begin(), a.end(), 0.0) / n;
  const double meanB = std::accumulate(b.begin(), b.end(), 0.0) / n;
  double ab = 0, aa = 0, bb = 0;
  for (std::size_t i = 0; i < a.size(); ++i) {
    ab += (a[i] - meanA) * (b[i] - meanB);
    aa += (a[i] - meanA) * (a[i] - meanA);
    bb += (b[i] - meanB) * (b[i] - meanB);
  }
  return ab / std::sqrt(aa * bb);
}

// Each coefficient, in all frames that are less than 30 dB below the loudest.
TEST_F(FxTest, CepstraFollowTheFormula) {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    const std::uint32_t hz = HzOf(rate);
    Make(hz);
    fx_->SetParam(kFxSuppressesNoise, 0);
    fx_->SetParam(kFxOutputMask, 1 << 6);
    TestSound sound(hz, 1);
    sound.Pause(100);
    sound.Phrase(17);
    sound.Vowel(500, 110, 220);
    const std::span<const std::int16_t> samples = sound.samples();
    const Heard heard = Listen(samples);
    const PlainCepstra plain(rate, samples);
    const std::size_t shift = type_.GetFrameShift();
    const std::size_t context = (FactsOf(rate).windowSize - shift) / 2;
    std::vector<std::vector<double>> expected;
    std::vector<double> loudness;
    for (std::size_t i = 1; i + 2 < heard.frames.size(); ++i) {
      expected.push_back(plain.At(i * shift - context, loudness.emplace_back()));
    }
    const double least = std::ranges::max(loudness) - 3 * std::numbers::ln10;
    for (std::size_t k = 0; k < 13; ++k) {
      std::vector<double> ours, theirs;
      for (std::size_t i = 0; i < expected.size(); ++i) {
        if (loudness[i] < least) continue;
        std::int16_t value = 0;
        std::memcpy(&value, &heard.frames[i + 1][2 * k], 2);
        ours.push_back(value);
        theirs.push_back(expected[i][k]);
      }
      ASSERT_GT(ours.size(), 60u);
      // Weak bands are rounded.
      EXPECT_GT(Correlate(ours, theirs), 0.985) << hz << " " << k;
    }
  }
}

// Frames that are shorter or longer than the model's make no difference, also after days.
TEST_F(FxTest, TakesFramesOfAnyLength) {
  constexpr std::uint32_t kThreeDaysAndMoreMs = 80 * 3600 * 1000;
  fx_->SetParam(kFxEndpointing, 1);
  const std::vector<std::int16_t> samples = SayPhrase(16000, 17);
  const Heard expected = Listen(samples, kThreeDaysAndMoreMs / kMsPerFrame);
  ASSERT_GT(expected.frames.size(), 50u);
  for (const std::uint32_t ms : {5u, 20u, 30u}) {
    SCOPED_TRACE(ms);
    Make(16000);
    fx_->SetParam(kFxEndpointing, 1);
    type_.Reset();
    type_.SetPCM16(16000, ms);
    fx_->SetAudioType(type_);
    EXPECT_TRUE(Listen(samples, kThreeDaysAndMoreMs / ms) == expected);
    // The end of an utterance that is broken off isn't that of the next one.
    fx_->Start();
    fx_->PushData(std::vector<std::byte>(type_.GetFrameSizeBytes()));
    fx_->Notify(Notice::Ended, 0);
    fx_->Stop();
    EXPECT_GT(Listen(samples).frames.size(), 50u);
  }
  // Nor are there calls left of it that bring no new frame.
  fx_->SetParam(kFxEndpointing, 0);
  fx_->LoadSession(nullptr);
  const Heard all = Listen(samples);
  for (int nbrCalls = 0; nbrCalls < 5; ++nbrCalls) {
    fx_->Start();
    fx_->PushData(std::vector<std::byte>(type_.GetFrameSizeBytes()));
    for (int i = 0; i < nbrCalls; ++i) fx_->PushData({});
    fx_->Stop();
    fx_->LoadSession(nullptr);
    EXPECT_TRUE(Listen(samples) == all) << nbrCalls;
  }
}

// Digital silence at the beginning isn't analysed, but it takes time.
TEST_F(FxTest, CountsALeadInOfNothing) {
  fx_->SetParam(kFxEndpointing, 1);
  std::vector<std::int16_t> samples = SayPhrase(16000, 17);
  const Heard expected = Listen(samples);
  constexpr std::uint32_t kFrames = 10;
  samples.insert(samples.begin(), kFrames * 192, 0);
  Make(16000);
  fx_->SetParam(kFxEndpointing, 1);
  const Heard later = Listen(samples);
  EXPECT_TRUE(later.frames == expected.frames);
  EXPECT_EQ(ValueOf(later.log, "Offset"), ValueOf(expected.log, "Offset") + kFrames);
  EXPECT_EQ(TimeOf(later, kEventSpeechStart),
            TimeOf(expected, kEventSpeechStart) + kFrames * kMsPerFrame);
  // Where the search confirms speech, in frames of the stream too.
  EXPECT_EQ(ValueOf(later.log, "Event1/"), ValueOf(expected.log, "Event1/") + kFrames);
}

// Devices put out a constant while they are muted or start, or hardly more than that. The room behind
// it is no speech, but a phrase is. Nor is a quiet room muted.
TEST_F(FxTest, FindsPhrasesBehindAMutedMicrophone) {
  struct Muted {
    std::uint32_t beginMs, endMs;
    std::int16_t value;
  };
  struct Case {
    const char* what;
    std::vector<Muted> muted;
    std::uint32_t phraseMs = 4000;
    std::int16_t offset = 0;  // of the room
    int ownNoise = 0;         // of the muted microphone, up and down
    double gain = 1;
  };
  const Case cases[] = {
      {"within a frame", {{1003, 2009, 0}}},
      {"stuck", {{1003, 2009, 5000}}},
      {"with an offset", {{1003, 2009, 0}}, 4000, 700},
      {"again and again", {{503, 700, 0}, {1203, 1500, 0}, {2001, 2600, 0}, {3100, 3203, 0}}},
      {"at the beginning", {{0, 300, 0}}},
      {"for long", {{0, 2009, 0}}},
      {"up to the phrase", {{0, 1000, 0}}, 1000},
      {"with some noise", {{1003, 2009, 0}}, 4000, 0, 1},
      {"with more noise", {{1003, 2009, -200}}, 4000, 0, 3},
      {"not at all, but with little gain", {}, 1000, 0, 0, 0.01},
  };
  for (const std::uint32_t hz : {8000u, 11000u, 16000u}) {
    for (const Case& c : cases) {
      Make(hz);
      fx_->SetParam(kFxEndpointing, 1);
      fx_->SetParam(kFxSensitivity, 100);
      for (const std::size_t phrase : {3u, 17u, 24u}) {
        SCOPED_TRACE(std::to_string(hz) + " " + std::to_string(phrase) + " " + c.what);
        TestSound sound(hz, 1, 200);
        sound.Pause(c.phraseMs);
        sound.Phrase(phrase);
        sound.Pause(500);
        std::vector<std::int16_t> samples(sound.samples().begin(), sound.samples().end());
        double dull = 0;  // most of the noise of rooms is low
        for (std::int16_t& sample : samples) {
          dull += 0.1 * (sample - dull);
          sample = static_cast<std::int16_t>(std::lround(c.gain * dull + c.offset));
        }
        for (const Muted& muted : c.muted) {
          for (std::size_t i = muted.beginMs * hz / 1000; i < muted.endMs * hz / 1000; ++i) {
            const int noise = static_cast<int>(i * 7919 % 1009) % (2 * c.ownNoise + 1) - c.ownNoise;
            samples[i] = static_cast<std::int16_t>(muted.value + noise);
          }
        }
        const std::uint32_t found = TimeOf(Listen(samples), kEventSpeechConfirmed);
        // Noise just before it may be taken for its beginning.
        EXPECT_GE(found + 300, c.phraseMs);
        EXPECT_LE(found, c.phraseMs + 200);
      }
    }
  }
}

// What the searches get of each utterance, and when, is as if the audio had never been cut.
TEST_F(FxTest, ListensOnBehindAnUtterance) {
  std::vector<std::int16_t> samples;
  std::vector<std::uint32_t> begins;
  for (const std::size_t phrase : {17u, 3u, 24u}) {
    std::vector<std::int16_t> one = SayPhrase(16000, phrase);
    begins.push_back(static_cast<std::uint32_t>(samples.size() / 16) +
                     FindLoudMs(one, 16000).first);
    if (phrase == 24) {  // too loud
      for (std::int16_t& sample : one) {
        if (std::abs(sample) >= 200) sample = sample > 0 ? 32767 : -32768;
      }
    }
    samples.insert(samples.end(), one.begin(), one.end());
  }
  constexpr ParamValue kBandsAndSamples = 1 << 15 | 1 << 17;
  fx_->SetParam(kFxOutputMask, kBandsAndSamples);
  const std::vector<std::vector<std::byte>> all = Listen(samples).frames;
  const std::size_t nbrFrames = samples.size() / 192;
  ASSERT_EQ(all.size(), nbrFrames);
  const AudioType::Place place = *consumer_.type.FindComponent(kSamples);
  for (std::size_t i = 0; i < nbrFrames; ++i) {
    ASSERT_EQ(std::memcmp(&all[i][place.offset], &samples[i * 192], place.Bytes()), 0) << i;
  }

  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(kFxEndSilenceMs, 500);
  fx_->SetParam(kFxContinuous, 1);
  consumer_.params.clear();
  const Heard heard = Listen(samples);
  EXPECT_EQ(std::ranges::count(consumer_.params, kAudioBeganMs),
            std::ranges::count(consumer_.params, kFxContinuous))
      << "what the source says holds for each utterance";
  auto frame = heard.frames.begin();
  for (std::size_t at = 0; (at = heard.log.find("Offset", at)) != std::string::npos; ++at) {
    auto expected = all.begin() + ValueOf(heard.log.substr(at), "Offset");
    while (frame != heard.frames.end() && expected != all.end() && *frame == *expected) {
      ++frame;
      ++expected;
    }
  }
  EXPECT_EQ(frame - heard.frames.begin(), std::ssize(heard.frames)) << heard.log;
  for (std::size_t i = 0; i < begins.size(); ++i) {
    const std::uint32_t found = TimeOf(heard, kEventSpeechConfirmed, i);
    EXPECT_LE(found, begins[i]);
    EXPECT_GE(found + 150, begins[i]);
    EXPECT_TRUE(i == 0 || TimeOf(heard, kEventUtteranceRestarts, i - 1) != 0xFFFFFFFF);
  }
  EXPECT_NEAR(TimeOf(heard, kEventSignalCondition), begins[2], 100);
  EXPECT_NE(TimeOf(heard, kEventUtteranceEnd), 0xFFFFFFFF);
}

// Ends utterances by itself, with a given frame.
class Decider final : public AudioConsumer {
 public:
  explicit Decider(std::size_t frame) : frame_(frame) {}
  std::string log;
  std::vector<std::size_t> begins;  // of the utterances with features
  bool saysWhere = true;            // or only that it ended
  bool endsAll = false;             // or only the first one, and wants another
  std::function<void()> onStart = [] {};

  void SetAudioType(const AudioType&) override {}
  void Start() override {
    log += "Start ";
    onStart();
    hasEnded_ = false;
    if (endsAll) nbrFrames_ = 0;
  }
  PushResult PushData(std::span<const std::byte> frame) override {
    if (hasEnded_) return {.ended = EndCode::EndOfSpeech};
    if (frame.empty()) return {};
    if (++nbrFrames_ == 1) begins.push_back(offset_);
    if (nbrFrames_ != frame_) return {};
    hasEnded_ = true;
    if (!saysWhere) return {.ended = EndCode::EndOfSpeech};
    const std::uint32_t bits = kEventUtteranceEnd | (endsAll ? 0u : kEventAnotherFollows);
    const auto end = static_cast<std::uint32_t>(offset_ + nbrFrames_);
    return {.more = true, .event = {bits, end * kMsPerFrame, nullptr}};
  }
  void Stop() override { log += "Stop "; }
  void SetFrameOffset(std::uint32_t offset) override { offset_ = offset; }
  void Open() override {}
  void Close() override {}
  void Notify(Notice notice, std::uint32_t) override {
    log += "Notice" + std::to_string(static_cast<std::uint32_t>(notice)) + " ";
    hasEnded_ = hasEnded_ || IsEnd(notice);
  }
  void ReportEvent(Observation, std::uint32_t, std::uint32_t) override {}
  void PassParam(ParamId, ParamValue) override {}

 private:
  const std::size_t frame_;
  std::size_t nbrFrames_ = 0;
  std::size_t offset_ = 0;
  bool hasEnded_ = false;
};

// A search may say where the utterance ended, or only that it did. The next one begins where it would
// have begun anyway.
TEST_F(FxTest, ListensOnBehindASearchThatEndsByItself) {
  TestSound sound(16000, 1, kFaintNoise);
  for (const std::uint32_t pauseMs : {1000u, 500u, 1000u}) {
    sound.Pause(pauseMs);
    sound.Vowel(400, 120);
  }
  sound.Pause(1000);
  // Returns where utterances begin when each is ended behind so many frames.
  const auto listen = [&](std::size_t nbrFrames, bool saysWhere, std::uint32_t firstFrame) {
    Make(16000);
    fx_->SetParam(kFxEndpointing, 1);
    fx_->SetParam(kFxContinuous, 1);
    Decider decider(nbrFrames);
    decider.endsAll = true;
    decider.saysWhere = saysWhere;
    fx_->ReleaseConsumer();
    fx_->SetConsumer(decider);
    fx_->Start();
    fx_->SetFrameOffset(firstFrame);
    bool isEndless = false;
    for (auto rest = sound.samples(); rest.size() >= 192 && !isEndless; rest = rest.subspan(192)) {
      PushResult answer = fx_->PushData(std::as_bytes(rest.first(192)));
      for (int i = 0; i != 1000 && answer.more; ++i) answer = fx_->PushData({});
      isEndless = answer.more;
    }
    EXPECT_FALSE(isEndless);
    fx_->Stop();
    fx_->ReleaseConsumer();
    fx_->SetConsumer(consumer_);
    for (std::size_t& begin : decider.begins) begin -= firstFrame;
    return decider.begins;
  };
  const std::vector<std::size_t> expected = listen(60, true, 0);
  EXPECT_EQ(expected.size(), 3u);
  EXPECT_EQ(listen(60, false, 0), expected);
  // In the middle of a sound, and after 50 days, when times have begun anew.
  EXPECT_EQ(listen(20, true, 360'000'000), listen(20, true, 0));
}

// Also when it did so in digital silence, behind which the utterance begins anew.
TEST_F(FxTest, TellsNothingToASearchThatHasEnded) {
  std::vector<std::int16_t> samples = SayPhrase(16000, 17);
  samples.insert(samples.begin(), std::size_t{10} * 192, 0);
  fx_->SetParam(kFxIgnoresEndOfSearch, 1);
  Decider decider(4);
  decider.saysWhere = false;
  fx_->ReleaseConsumer();
  fx_->SetConsumer(decider);
  fx_->Start();
  authoring::PushAll(*fx_, type_, samples);
  EXPECT_EQ(decider.log, "Start ");
  fx_->ReleaseConsumer();
  fx_->SetConsumer(consumer_);
}

// The audio has ended, but its last frames are still on their way when the consumer decides.
TEST_F(FxTest, TellsTheNextUtteranceThatTheAudioHasEnded) {
  TestSound sound(16000, 1);
  sound.Vowel(1000, 120);
  const std::size_t nbrFrames = Listen(sound.samples()).frames.size();
  for (std::size_t i = 0; i < 8; ++i) {
    SCOPED_TRACE(i);
    const Notice notice = i % 2 == 0 ? Notice::Ended : Notice::SourceTimeout;
    Decider decider(nbrFrames - i % 4);
    fx_->SetParam(kFxIgnoresEndOfSearch, i < 4);  // one that wants another utterance gets it
    fx_->ReleaseConsumer();
    fx_->SetConsumer(decider);
    fx_->Start();
    for (std::size_t at = 0; at + 192 <= sound.samples().size(); at += 192) {
      PushResult answer = fx_->PushData(std::as_bytes(sound.samples().subspan(at, 192)));
      for (int k = 0; k < 1000 && answer.more; ++k) answer = fx_->PushData({});
    }
    fx_->Notify(notice, 0);
    for (int k = 0; k < 1000 && fx_->GetState() == kFxRunning; ++k) fx_->PushData({});
    EXPECT_EQ(fx_->GetState(), kFxReady);
    EXPECT_EQ(decider.log, "Start Start Notice" + std::to_string(static_cast<int>(notice)) + " ");
    if (fx_->GetState() == kFxRunning) fx_->Stop();
    fx_->ReleaseConsumer();
    fx_->SetConsumer(consumer_);
  }
}

// The same when the front end itself has found the end of speech. A host may stop it then.
TEST_F(FxTest, EndsWhenTheAudioEndsBetweenTwoUtterances) {
  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(kFxContinuous, 1);
  fx_->SetParam(kFxEndSilenceMs, 400);
  const std::vector<std::int16_t> samples = SayPhrase(16000, 17);
  const std::size_t shift = type_.GetFrameShift();
  for (const bool isStopped : {false, true}) {
    SCOPED_TRACE(isStopped);
    fx_->Start();
    bool isTold = false;
    PushResult answer;
    for (std::size_t at = 0; !isTold; at += shift) {
      ASSERT_LT(at + shift, samples.size());
      answer = fx_->PushData(std::as_bytes(std::span(samples).subspan(at, shift)));
      for (; answer.more && !isTold; answer = fx_->PushData({})) {
        isTold = (answer.event.bits & kEventUtteranceRestarts) != 0;
        if (!isTold) continue;
        fx_->Notify(Notice::Ended, 0);
        if (isStopped) consumer_.onCall = [&] { fx_->Stop(); };
      }
    }
    for (int i = 0; i < 1000 && !answer.ended; ++i) answer = fx_->PushData({});
    EXPECT_EQ(answer.ended, isStopped ? EndCode::Aborted : EndCode::EndOfSpeech);
    if (!answer.ended) fx_->Stop();
  }
}

TEST_F(FxTest, WithdrawsAnOnsetThatWasNone) {
  fx_->SetParam(kFxEndpointing, 1);
  TestSound sound(16000, 1, kFaintNoise);
  sound.Pause(700);
  sound.Vowel(10, 120);  // a click
  sound.Pause(1200);
  const auto begin = static_cast<std::uint32_t>(sound.samples().size() / 16);
  sound.Vowel(900, 130, 160);
  sound.Pause(1500);
  fx_->SetParam(ZR_FX_PARAM_ENABLEFETCHPCMAUDIO, 1);
  const Heard heard = Listen(sound.samples());
  ASSERT_NE(TimeOf(heard, kEventSpeechWithdrawn), 0xFFFFFFFF) << heard.log;
  EXPECT_LT(TimeOf(heard, kEventSpeechWithdrawn), begin);
  EXPECT_GT(TimeOf(heard, kEventSpeechWithdrawn), 710u);
  const std::size_t withdrawn = heard.log.find("Notice2/");
  ASSERT_NE(withdrawn, std::string::npos);
  const std::uint32_t offset = ValueOf(heard.log.substr(withdrawn), "Offset") * kMsPerFrame;
  EXPECT_LE(offset, begin);
  EXPECT_GE(offset + 150, begin);
  // Nor is it in the copy of the audio.
  const PCMBufferPool::Audio audio = fx_->FetchPCMAudio();
  EXPECT_EQ(audio.startMs, offset);
  EXPECT_TRUE(std::ranges::equal(audio.samples,
                                 sound.samples().subspan(offset * 16, audio.samples.size())));
  fx_->ReturnPCMAudio(audio.samples.data());
}

// Also with bands that no speaker needs.
TEST_F(FxTest, ReadsAllSessionsThatItWrites) {
  for (const ParamValue bands : {0, 1, 3, 6, 8, 99}) {
    SCOPED_TRACE(bands);
    fx_->SetParam(kFxBandClass, bands);
    Listen(SayPhrase(16000, 17));
    MemoryOutputStream out;
    fx_->SaveSession(out);
    const std::vector<std::byte> session(out.bytes().begin(), out.bytes().end());
    EXPECT_NO_THROW(fx_->LoadSession(fst::MakeBufferReader(session)));
  }
}

TEST_F(FxTest, GoesOnWhereASessionEnded) {
  const std::vector<std::int16_t> first = SayPhrase(16000, 17), second = SayPhrase(16000, 3);
  const Heard fresh = Listen(first);
  const Heard expected = Listen(second);
  fx_->LoadSession(nullptr);
  EXPECT_TRUE(Listen(first) == fresh);
  MemoryOutputStream out;
  fx_->SaveSession(out);
  const std::vector<std::byte> session(out.bytes().begin(), out.bytes().end());
  EXPECT_FALSE(Listen(second) == fresh);

  Make(16000);
  fx_->LoadSession(fst::MakeBufferReader(session));
  EXPECT_TRUE(Listen(second) == expected);

  // What can't be read changes nothing.
  fx_->LoadSession(fst::MakeBufferReader(session));
  std::mt19937 random(testing::Seed(1));
  std::size_t nbrRefused = 0;
  for (int i = 0; i < 300; ++i) {
    std::vector<std::byte> damaged = session;
    if (i % 2 == 0) {
      damaged.resize(random() % damaged.size());
    } else {
      for (int k = 0; k < 20; ++k) damaged[random() % damaged.size()] = std::byte(random());
    }
    try {
      fx_->LoadSession(fst::MakeBufferReader(damaged));
      fx_->LoadSession(fst::MakeBufferReader(session));  // the damage was in values
    } catch (const Error&) {
      ++nbrRefused;
    }
  }
  EXPECT_GT(nbrRefused, 150u);
  EXPECT_TRUE(Listen(second) == expected);

  // It may come before the model, but only to one of its rate.
  Fx early(tables_);
  early.LoadSession(fst::MakeBufferReader(session));
  early.SetFxConfig(model_->BorrowFxNNSections());
  MemoryOutputStream kept;
  early.SaveSession(kept);
  EXPECT_TRUE(std::ranges::equal(kept.bytes(), session));
  Make(8000);
  EXPECT_THROW(fx_->LoadSession(fst::MakeBufferReader(session)), DataError);
}

TEST_F(FxTest, TellsAtTheStartWhatDoesNotFit) {
  constexpr ParamValue kTenFeatures = 0xff0 | 3 << 16;
  struct Case {
    const char* problem;
    std::function<void(Fx&)> prepare;
  };
  const auto setParam = [](ParamId id, ParamValue value) {
    return [=](Fx& fx) { fx.SetParam(id, value); };
  };
  const auto setType = [](std::uint32_t hz) {
    return [=](Fx& fx) {
      AudioType type;
      type.SetPCM16(hz, 10);
      fx.SetAudioType(type);
    };
  };
  const Case cases[] = {
      {"DNN parameters: adaptive frame skip is available only if batch processing is enabled.",
       setParam(kFxBatches, 0)},
      {"NN speech detector is not available for the current configuration.",
       setParam(kFxUsesNetworkDetector, 1)},
      {"The specified output features require the presence of a LDA matrix in the FxConfig.",
       setParam(kFxOutputMask, 2)},
      {"The specified output features require the presence of a NeuralNetwork in the FxConfig.",
       setParam(kFxOutputMask, 1 << 22)},
      {"The specified output features don't exist.", setParam(kFxOutputMask, 1 << 28)},
      {"The specified output features don't have the bands of the specified class.",
       setParam(kFxOutputMask, 1 << 13 | 1 << 8)},
      {"Too many features", setParam(kFxOutputMask, kTenFeatures | 1 << 18)},
      {"8000", setType(8000)},  // the text names the rates
  };
  for (const Case& c : cases) {
    Make(16000);
    c.prepare(*fx_);
    EXPECT_FALSE(consumer_.type.HasFormat()) << c.problem;
    try {
      fx_->Start();
      ADD_FAILURE() << c.problem;
      fx_->Stop();
    } catch (const InconsistentError& error) {
      EXPECT_NE(std::string(error.what()).find(c.problem), std::string::npos) << error.what();
    }
    EXPECT_EQ(fx_->GetState(), kFxReady);
  }
  Make(16000);
  fx_->SetParam(kFxOutputMask, kTenFeatures);
  EXPECT_EQ(std::ranges::count(consumer_.type.record().components, 0, &AudioComponent::kind), 0);
  Make(16000);
  EXPECT_THROW(fx_->SetParam(kFxLowestHz, 9000), InconsistentError);
  fx_->SetParam(kFxLowestHz, 300);
  fx_->SetParam(kFxBatches, 0);
  fx_->ResetAllParamsToFactorySetting();
  EXPECT_EQ(fx_->GetParam(kFxLowestHz), 0u);
  EXPECT_TRUE(consumer_.type.HasFormat());
  EXPECT_THROW(fx_->SetGain(100), StateError);
  fx_->SetParam(kFxGain, 100);
  EXPECT_THROW(fx_->SetGain(0), ArgError);
  // Without a format of audio, the rate of the model says how far the band reaches.
  Fx unconnected(tables_);
  unconnected.SetFxConfig(model_->BorrowFxNNSections());
  EXPECT_THROW(unconnected.SetParam(kFxLowestHz, 8001), InconsistentError);
  unconnected.SetParam(kFxLowestHz, 7000);
  // A rate that it doesn't know leaves the model as it was.
  authoring::ModelSpec spec;
  spec.frontEnd.samplingFrequency = 22050;
  const Ref<AcMod> other = authoring::LoadModel(spec);
  EXPECT_THROW(fx_->SetFxConfig(other->BorrowFxNNSections()), ArgError);
}

TEST_F(FxTest, StaysAsItWasWhenAChangeIsRefused) {
  const std::vector<std::int16_t> samples = SayPhrase(16000, 17);
  fx_->SetParam(kFxLongMemory, 0);
  const Heard expected = Listen(samples);
  const auto checkNothingChanged = [&] {
    EXPECT_EQ(fx_->GetParam(kFxLongMemory), 0u);
    fx_->LoadSession(nullptr);
    EXPECT_TRUE(Listen(samples) == expected);
  };
  EXPECT_THROW(fx_->SetParam(kFxLowestHz, 9000), InconsistentError);
  checkNothingChanged();
  for (const std::uint32_t hz : {16000u, 8000u}) {
    authoring::ModelSpec spec;
    spec.frontEnd.samplingFrequency = hz;
    spec.frontEnd.featureKinds = 5;  // nobody knows them
    EXPECT_THROW(fx_->SetFxConfig(authoring::LoadModel(spec)->BorrowFxNNSections()), InternalError);
    checkNothingChanged();
  }
  // By a consumer, at first or also when it hears of the way back.
  authoring::ModelSpec spec;
  spec.frontEnd.frameShift = 160;
  AudioType type;
  type.SetPCM16(16000, 20);
  const ParamValue before = fx_->GetParam(kFxOutputMask);
  const std::function<void()> changes[] = {
      [&] { fx_->SetParam(kFxOutputMask, 1 << 15); },
      [&] { fx_->SetAudioType(type); },
      [&] { fx_->ResetParamToFactorySetting(kFxOutputMask); },
      [&] { fx_->ResetAllParamsToFactorySetting(); },
  };
  for (const std::function<void()>& change : changes) {
    consumer_.refusesTypes = true;
    EXPECT_THROW(change(), ChainRecorder::Failure);
    consumer_.refusesTypes = false;
    EXPECT_FALSE(fx_->IsConsistent());
    EXPECT_EQ(fx_->GetParam(kFxOutputMask), before);
    fx_->SetFxConfig(model_->BorrowFxNNSections());
    checkNothingChanged();
  }
  // By a host that only now hears of the start.
  Decider decider(SIZE_MAX);
  decider.onStart = [&] { fx_->SetParam(kFxSensitivity, 60); };
  fx_->ReleaseConsumer();
  fx_->SetConsumer(decider);
  EXPECT_THROW(fx_->Start(), StateError);
  EXPECT_EQ(fx_->GetState(), kFxReady);
  fx_->ReleaseConsumer();
  fx_->SetConsumer(consumer_);
  checkNothingChanged();
}

TEST_F(FxTest, WatchesTheClock) {
  Make(16000, {.timeoutMs = 1000, .timerPeriodMs = 400});
  fx_->SetParam(kFxEndpointing, 1);
  TestSound sound(16000, 1);
  sound.Pause(3000);
  const Heard heard = Listen(sound.samples());
  for (std::uint32_t i = 0; i < 2; ++i) {
    EXPECT_NEAR(TimeOf(heard, kEventFrameTimer, i), 400 * (i + 1), kMsPerFrame);
  }
  EXPECT_NEAR(TimeOf(heard, kEventTimeout), 1000, 4 * kMsPerFrame);
  EXPECT_NE(heard.log.find("Notice5/0"), std::string::npos) << heard.log;
}

// The time without speech is counted from the end of the last utterance on.
TEST_F(FxTest, WaitsAnewBehindAnUtterance) {
  Make(16000, {.timeoutMs = 1500});
  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(kFxEndSilenceMs, 500);
  fx_->SetParam(kFxContinuous, 1);
  TestSound sound(16000, 1);
  sound.Pause(1200);
  sound.Phrase(17);
  sound.Pause(4000);
  const Heard heard = Listen(sound.samples());
  EXPECT_NEAR(TimeOf(heard, kEventTimeout), TimeOf(heard, kEventUtteranceRestarts) + 1500,
              4 * kMsPerFrame);
}

// What has begun may turn out to be speech, even if that is late.
TEST_F(FxTest, WaitsForASoundThatHasBegun) {
  Make(16000, {.timeoutMs = 1000});
  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(kFxOnsetMs, 300);
  TestSound sound(16000, 1);
  sound.Pause(900);
  sound.Vowel(900, 120);
  const Heard heard = Listen(sound.samples());
  EXPECT_EQ(TimeOf(heard, kEventTimeout), 0xFFFFFFFF);
  EXPECT_NE(TimeOf(heard, kEventSpeechConfirmed), 0xFFFFFFFF);
}

// A search that wants another utterance gets it, with all that it was told before.
TEST_F(FxTest, BeginsAnotherUtteranceForASearch) {
  fx_->SetParam(kFxIgnoresEndOfSearch, 1);
  fx_->ReleaseConsumer();
  testing::CallWriter writer;
  fx_->SetConsumer(writer);
  AudioEventSource search;
  writer.answer = [&, next = 0](auto) mutable {
    ++next;
    if (next == 20) return PushResult{.ended = EndCode::EndOfSpeech};
    if (next != 19) return PushResult();
    return PushResult{.more = true,
                      .event = {kEventUtteranceEnd | kEventAnotherFollows, 120, &search}};
  };
  fx_->Start();
  fx_->PassParam(1, 2);
  std::uint32_t bits = 0;
  TestSound sound(16000, 1);
  sound.Vowel(600, 120);
  for (std::size_t at = 0; at + 192 <= sound.samples().size(); at += 192) {
    PushResult answer = fx_->PushData(std::as_bytes(sound.samples().subspan(at, 192)));
    for (;; answer = fx_->PushData({})) {
      bits |= answer.event.bits;
      if (!answer.more) break;
    }
  }
  EXPECT_NE(bits & kEventUtteranceRestarts, 0u);
  EXPECT_EQ(bits & kEventUtteranceEnd, 0u);
  const std::size_t again = writer.log.find(" Start");
  ASSERT_NE(again, std::string::npos) << writer.log;
  EXPECT_NE(writer.log.find("Param1=2 Offset", again), std::string::npos) << writer.log;
  fx_->Stop();
  fx_->ReleaseConsumer();
  fx_->SetConsumer(consumer_);
}

// All features of the sound until now come at once, but for those that need frames to come.
TEST_F(FxTest, IsNeverLate) {
  fx_->SetParam(kFxEndpointing, 1);
  const std::vector<std::int16_t> samples = SayPhrase(16000, 17, 1, 700, kFaintNoise);
  fx_->Start();
  consumer_.frames.clear();
  std::set<std::size_t> delays;
  for (std::size_t i = 0; i < samples.size() / 192; ++i) {
    PushResult answer = fx_->PushData(std::as_bytes(std::span(samples).subspan(i * 192, 192)));
    while (answer.more) answer = fx_->PushData({});
    const std::size_t offset = consumer_.log.rfind("Offset");
    if (offset == std::string::npos) continue;
    delays.insert(i + 1 - ValueOf(consumer_.log.substr(offset), "Offset") -
                  consumer_.frames.size());
  }
  fx_->Stop();
  EXPECT_EQ(delays.size(), 1u);
  EXPECT_LE(*delays.begin(), 5u);
}

// Frames of samples with what hosts say beside them: one byte for each flag or probability.
struct SaidBeside {
  AudioComponentKind prob = kNoComponent, info = kNoComponent;
  std::uint8_t probValue = 0, infoValue = 0;

  AudioType Type(std::uint32_t shift) const {
    AudioTypeRecord record{};
    record.samplingFrequency = 16000;
    record.frameShift = shift;
    record.upperBandLimit = 8000;
    record.flags = 1;
    record.byteOrder = kNativeByteOrder;
    record.nbrChannels = 1;
    record.components[0] = {kSamples, 2, static_cast<std::uint16_t>(shift), 0};
    AudioComponent* component = &record.components[1];
    const std::uint16_t probBytes = prob == kSpeechProb ? 2 : 1;
    if (prob != kNoComponent) *component++ = {prob, probBytes, 1, 0};
    if (info != kNoComponent) *component++ = {info, 1, 1, 0};
    AudioType type;
    type.SetRecord(record);
    return type;
  }
  std::vector<std::byte> Frame(std::span<const std::int16_t> samples) const {
    std::vector<std::byte> frame(
        Type(static_cast<std::uint32_t>(samples.size())).GetFrameSizeBytes());
    std::memcpy(frame.data(), samples.data(), samples.size_bytes());
    std::byte* at = frame.data() + samples.size_bytes();
    if (prob != kNoComponent) *at = std::byte{probValue};
    if (info != kNoComponent) frame.back() = std::byte{infoValue};
    return frame;
  }
};

// Times are exact to the frame. The stream has only zeros, in which nobody can hear speech.
TEST_F(FxTest, CountsTimeWithoutSpeechAsItIsTold) {
  constexpr std::uint32_t kNone = 0xFFFFFFFF;
  struct Row {
    Notice mode;
    std::uint32_t timeoutMs;
    SaidBeside said = {};
    Notice later = Notice::Restarted, andThen = Notice::Restarted;  // after 50 frames
  };
  constexpr SaidBeside kSilent{.info = kFrameInfo, .infoValue = 0xFE},
      kSpeaking{.info = kFrameInfo, .infoValue = 1};
  const Row rows[] = {
      {Notice::CountAllFrames, 1032},  // one frame behind 84, and the next one tells
      {Notice::CountNoFrames, kNone},
      {Notice::CountByFrameInfo, 1032},
      {Notice::CountByFrameInfo, 1032, kSilent},
      {Notice::CountByFrameInfo, kNone, kSpeaking},
      {Notice::CountByFrameInfo, 1032, {.info = kFrameInfoV2, .infoValue = 0xFB}},
      {Notice::CountByFrameInfo, kNone, {.info = kFrameInfoV2, .infoValue = 4}},
      {Notice::CountAllFrames, 1032, kSpeaking},
      {Notice::CountAllFrames, 1632, {}, Notice::CountAnew},
      {Notice::CountAllFrames, kNone, {}, Notice::CountNoFrames},
      {Notice::CountNoFrames, 1632, {}, Notice::CountAllFrames},
      {Notice::CountAllFrames, 1632, {}, Notice::CountNoFrames, Notice::CountAllFrames},
      {Notice::CountAllFrames, 1032, kSilent, Notice::CountByFrameInfo},
      {Notice::CountAllFrames, kNone, kSpeaking, Notice::CountByFrameInfo},
  };
  Make(16000, {.timeoutMs = 1008, .timerPeriodMs = 400});
  fx_->SetParam(kFxEndpointing, 1);
  for (const Row& row : rows) {
    SCOPED_TRACE(&row - rows);
    fx_->SetAudioType(row.said.Type(192));
    fx_->Start();
    fx_->Notify(row.mode, 0);
    std::vector<std::uint32_t> timers;
    std::uint32_t timeoutMs = kNone;
    const std::vector<std::byte> frame = row.said.Frame(std::vector<std::int16_t>(192));
    for (int i = 0; i < 180 && fx_->GetState() == kFxRunning; ++i) {
      if (i == 50) fx_->Notify(row.later, 0);
      if (i == 50) fx_->Notify(row.andThen, 0);
      PushResult answer = fx_->PushData(frame);
      for (;; answer = fx_->PushData({})) {
        if ((answer.event.bits & kEventFrameTimer) != 0) timers.push_back(answer.event.timeMs);
        if ((answer.event.bits & kEventTimeout) != 0) timeoutMs = answer.event.timeMs;
        if (answer.ended || !answer.more) break;
      }
    }
    EXPECT_EQ(timeoutMs, row.timeoutMs);
    // Every 400 ms, with the first frame that is so late.
    std::vector<std::uint32_t> expected = {408, 804, 1200, 1608, 2004};
    std::erase_if(expected, [&](std::uint32_t ms) { return ms > timeoutMs; });
    EXPECT_EQ(timers, expected);
    if (fx_->GetState() == kFxRunning) fx_->Stop();
  }
}

// Hosts that know who speaks may say so, with frames of any length.
TEST_F(FxTest, BelievesWhatIsSaidBesideTheSamples) {
  struct Row {
    SaidBeside said;
    bool isSpeech;
  };
  const Row rows[] = {
      {{}, true},
      {{.prob = kSpeechProb, .probValue = 0}, false},
      {{.prob = kSpeechProb, .probValue = 0x80}, true},
      {{.prob = kSpeechProbV2, .probValue = 0x80}, false},
      {{.prob = kSpeechProbV2, .probValue = 0}, true},
      {{.prob = kSpeechProbV3, .probValue = 0xFF}, false},
      {{.prob = kSpeechProbV3, .probValue = 1}, true},
      // Somebody else may be speaking.
      {{.prob = kSpeechProbV3, .info = kFrameInfoV2, .probValue = 0, .infoValue = 8}, false},
      {{.prob = kSpeechProbV3, .info = kFrameInfoV2, .probValue = 1, .infoValue = 8}, true},
      {{.prob = kSpeechProbV3, .info = kFrameInfoV2, .probValue = 0, .infoValue = 0}, true},
  };
  fx_->SetParam(kFxEndpointing, 1);
  const std::vector<std::int16_t> samples = SayPhrase(16000, 17);
  for (const Row& row : rows) {
    for (const std::size_t shift : {192u, 160u, 320u}) {
      SCOPED_TRACE(::testing::Message() << &row - rows << " " << shift);
      fx_->LoadSession(nullptr);
      fx_->SetAudioType(row.said.Type(static_cast<std::uint32_t>(shift)));
      EXPECT_TRUE(consumer_.type.HasFlag());
      fx_->Start();
      bool isSpeech = false;
      for (std::size_t at = 0; at + shift <= samples.size(); at += shift) {
        PushResult answer = fx_->PushData(row.said.Frame(std::span(samples).subspan(at, shift)));
        for (;; answer = fx_->PushData({})) {
          isSpeech |= (answer.event.bits & kEventSpeechConfirmed) != 0;
          if (!answer.more) break;
        }
      }
      fx_->Stop();
      EXPECT_EQ(isSpeech, row.isSpeech);
    }
  }
}

TEST_F(FxTest, TellsWhatIsWrongWithTheSignal) {
  TestSound loud(16000, 1);
  loud.Vowel(1000, 120, 0, 60000);
  const Heard heard = Listen(loud.samples(), 500);
  EXPECT_NE(TimeOf(heard, kEventSignalCondition), 0xFFFFFFFF);
  EXPECT_EQ(fx_->GetSignalCondition(), static_cast<std::uint32_t>(SignalCondition::Saturated));
  EXPECT_GT(fx_->GetNetInfo().level, -1000);
  EXPECT_NEAR(fx_->GetNetInfo().durationMs, 1000, kMsPerFrame);

  // What was loud before the last question doesn't count.
  fx_->Start();
  for (const int amplitude : {20000, 100}) {
    std::vector<std::int16_t> frame(type_.GetFrameShift());
    for (std::size_t i = 0; i < frame.size(); ++i) {
      frame[i] = static_cast<std::int16_t>(i % 16 < 8 ? amplitude : -amplitude);
    }
    for (int i = 0; i < 20; ++i) {
      if (i == 10) fx_->GetNetInfo();
      PushResult answer = fx_->PushData(std::as_bytes(std::span(frame)));
      while (answer.more) answer = fx_->PushData({});
    }
    EXPECT_EQ(fx_->GetNetInfo().level > -3000, amplitude == 20000);
  }
  fx_->Stop();

  // The host may turn the microphone up.
  fx_->SetParam(kFxGain, 100);
  TestSound quiet(16000, 1, 2);
  for (int i = 0; i < 10; ++i) {
    quiet.Vowel(600, 120, 0, 30);
    quiet.Pause(300);
  }
  EXPECT_NE(TimeOf(Listen(quiet.samples()), kEventGainRequested), 0xFFFFFFFF);
  EXPECT_GT(fx_->GetRequestedGain(), 100);
  const std::uint16_t gain = fx_->GetRequestedGain();
  fx_->SetGain(gain);
  Listen(quiet.samples());
  EXPECT_GT(fx_->GetRequestedGain(), gain);
}

// By a host that does as it is told. Hosts may want it to move further.
TEST_F(FxTest, KeepsAGainThatHasSettled) {
  constexpr int kFirstGain = 16384;
  const std::size_t shift = type_.GetFrameShift();
  int farthest[2] = {};
  for (const ParamValue isLoose : {0, 1}) {
    Make(16000);
    fx_->SetParam(kFxGainIsLoose, isLoose);
    fx_->SetParam(kFxGain, kFirstGain);
    fx_->Start();
    int gain = kFirstGain, settled = 0;
    // Words of 60 frames, and then much softer ones.
    for (int i = 0; i < 5000; ++i) {
      if (i == 3000) settled = gain;
      const double loudness = (i % 100 < 60 ? 4000 : 40) * (i < 3000 ? 1 : 0.1) * gain / kFirstGain;
      std::vector<std::int16_t> frame(shift);
      for (std::size_t k = 0; k < shift; ++k) {
        frame[k] = static_cast<std::int16_t>(k % 16 < 8 ? loudness : -loudness);
      }
      bool isAsked = false;
      PushResult answer = fx_->PushData(std::as_bytes(std::span(frame)));
      for (;; answer = fx_->PushData({})) {
        isAsked |= (answer.event.bits & kEventGainRequested) != 0;
        if (!answer.more) break;
      }
      if (!isAsked) continue;
      gain = fx_->GetRequestedGain();
      fx_->SetGain(static_cast<std::uint16_t>(gain));
    }
    fx_->Stop();
    farthest[isLoose] = gain - settled;
  }
  EXPECT_EQ(farthest[0], 7864);
  EXPECT_EQ(farthest[1], 13107);
}

TEST_F(FxTest, KeepsACopyOfTheSpeech) {
  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(kFxEndSilenceMs, 1000);
  fx_->SetParam(kFxContinuous, 1);
  fx_->SetParam(ZR_FX_PARAM_ENABLEFETCHPCMAUDIO, 1);
  std::vector<std::int16_t> samples = SayPhrase(16000, 3);
  const std::vector<std::int16_t> last = SayPhrase(16000, 17);
  samples.insert(samples.end(), last.begin(), last.end() - 1500 * 16);  // it ends with the audio
  const auto isInPlace = [&](const PCMBufferPool::Audio& audio) {
    return std::ranges::equal(audio.samples,
                              std::span(samples).subspan(audio.startMs * 16, audio.samples.size()));
  };
  // Whenever it is asked for, also when the next utterance begins, and by whoever borrows it, too.
  fx_->SetParam(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM, 1);
  consumer_.onCall = [&] {
    bool wasRestarted = false;
    ASSERT_TRUE(isInPlace(fx_->BorrowBufferedPCM(wasRestarted)));
    const PCMBufferPool::Audio audio = fx_->FetchPCMAudio();
    ASSERT_TRUE(isInPlace(audio));
    fx_->ReturnPCMAudio(audio.samples.data());
  };
  const Heard heard = Listen(samples);
  consumer_.onCall = [] {};
  const PCMBufferPool::Audio audio = fx_->FetchPCMAudio();
  EXPECT_EQ(audio.startMs, TimeOf(heard, kEventSpeechConfirmed, 1));
  ASSERT_GT(audio.samples.size(), 10000u);
  EXPECT_TRUE(isInPlace(audio));
  fx_->ReturnPCMAudio(audio.samples.data());
  EXPECT_THROW(fx_->ReturnPCMAudio(audio.samples.data()), ArgError);
  const PCMBufferPool::Audio kept = fx_->FetchPCMAudio();
  Release();
  EXPECT_TRUE(isInPlace(kept));
}

// What has nothing in the upper half of its band is kept with half of the samples.
TEST_F(FxTest, KeepsNoMoreSamplesThanTheBandNeeds) {
  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM, 1);
  const std::vector<std::int16_t> samples = SayPhrase(16000, 17);
  for (const std::uint32_t limit : {3400u, 4000u, 4001u, 8000u}) {
    SCOPED_TRACE(limit);
    const std::size_t step = limit <= 4000 ? 2 : 1;
    type_.SetUpperBandLimit(limit);
    fx_->SetAudioType(type_);
    EXPECT_EQ(fx_->GetPCMSamplingFrequency(), 16000 / step);
    EXPECT_EQ(fx_->GetPCMBandLimit(), limit);
    EXPECT_EQ(consumer_.type.GetUpperBandLimit(), limit);
    std::size_t nbrBorrowed = 0;
    std::optional<std::uint32_t> endMs;
    consumer_.onCall = [&] {
      bool wasRestarted = false;
      const PCMBufferPool::Audio audio = fx_->BorrowBufferedPCM(wasRestarted);
      if (wasRestarted) endMs.reset();
      if (audio.samples.empty()) return;
      if (endMs) {
        ASSERT_EQ(audio.startMs, *endMs) << "there is a gap";
      }
      for (std::size_t i = 0; i < audio.samples.size(); ++i) {
        ASSERT_EQ(audio.samples[i], samples[audio.startMs * 16 + step * i]);
      }
      endMs = audio.startMs + static_cast<std::uint32_t>(audio.samples.size() * step / 16);
      nbrBorrowed += audio.samples.size();
    };
    Listen(samples);
    consumer_.onCall = [] {};
    EXPECT_GT(nbrBorrowed, 16000 / step);
  }
}

// Wherever the consumer fails: its own error arrives, and the next utterance is as good as any.
TEST_F(FxTest, RecoversFromAFailureOfItsConsumer) {
  fx_->SetParam(kFxEndpointing, 1);
  const std::vector<std::int16_t> samples = SayPhrase(16000, 17);
  const Heard expected = Listen(samples);
  std::size_t nbrFailures = 0;
  for (std::size_t i = 0;; i += 1 + i / 8) {
    SCOPED_TRACE(i);
    fx_->LoadSession(nullptr);
    consumer_.nbrCallsLeft = i;
    bool hasFailed = false;
    try {
      Listen(samples);
    } catch (const ChainRecorder::Failure&) {
      hasFailed = true;
    }
    consumer_.nbrCallsLeft = SIZE_MAX;
    if (!hasFailed) break;
    ++nbrFailures;
    if (fx_->GetState() == kFxRunning) fx_->Stop();
    ASSERT_EQ(fx_->GetState(), kFxReady);
    fx_->LoadSession(nullptr);
    ASSERT_TRUE(Listen(samples) == expected);
  }
  EXPECT_GT(nbrFailures, 15u);
}

// A setting changes what is heard, and nothing is left of it when it is as before.
TEST_F(FxTest, HearsWhatItsSettingsSay) {
  constexpr ParamValue kFeatures = 1 << 3 | 1 << 15;  // normalised ones, and the bands
  struct Setting {
    ParamId id;
    ParamValue value;
    std::size_t nbrTimes = 1;  // the sound must be heard until it matters
  };
  constexpr Setting kSettings[] = {
      {kFxEndSilenceMs, 0},
      {kFxLongestSpeechMs, 400},
      {kFxSensitivity, 100},
      {kFxOnsetMs, 400},
      {kFxLevelFloor, static_cast<ParamValue>(-1500)},
      {kFxRisingBands, 5},
      {kFxSuppressesNoise, 0},
      {kFxLowestHz, 1000},
      {kFxHighestHz, 2000},
      {kFxBandClass, 2},
      {kFxLongMemory, 0, 5},
      {kFxKeepsSamples, 1},
      {kFxContinuous, 1},
  };
  // Bands outside the range of the audio are made of those inside.
  authoring::CodebookSpec codebook;
  codebook.rowSize = 33;
  codebook.fullShift = codebook.clusteredShift = codebook.centreShift = 3;
  codebook.selectorThreshold = 100;
  for (int i = 0; i < 330; ++i) codebook.fullRows.push_back(static_cast<std::int8_t>(i * i % 50));
  codebook.centreRows = codebook.clusteredRows = codebook.fullRows;
  for (std::uint16_t i = 0; i < 10; ++i) codebook.members.push_back({i, 1});
  const authoring::FxConfigSpec tables[] = {{.rate = FxRate::Hz16000, .codebook = codebook}};
  Make(16000, {}, tables);

  TestSound sound(16000, 1);
  sound.Pause(700);
  sound.Noise(300, 500);
  for (const std::size_t phrase : {17u, 3u, 24u}) {
    sound.Pause(700);
    sound.Phrase(phrase);
  }
  sound.Pause(1000);
  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(kFxEndSilenceMs, 500);
  const auto listen = [&](ParamValue mask, std::size_t nbrTimes) {
    fx_->SetParam(kFxOutputMask, mask);
    fx_->LoadSession(nullptr);
    for (std::size_t i = 1; i < nbrTimes; ++i) Listen(sound.samples());
    return Listen(sound.samples());
  };
  for (const auto& [id, value, nbrTimes] : kSettings) {
    SCOPED_TRACE(::testing::Message() << std::hex << id);
    const ParamValue before = fx_->GetParam(id);
    const Heard usual[] = {listen(0, 1), listen(kFeatures, nbrTimes)};
    ASSERT_GT(usual[0].frames.size(), 50u);
    fx_->SetParam(id, value);
    EXPECT_FALSE(listen(0, 1) == usual[0] && listen(kFeatures, nbrTimes) == usual[1]);
    fx_->SetParam(id, before);
    EXPECT_TRUE(listen(0, 1) == usual[0]);
    EXPECT_TRUE(listen(kFeatures, nbrTimes) == usual[1]);
  }
  // Noise is left in all layouts of the bands.
  constexpr ParamValue kOtherLayouts = 14 << 7;
  const auto clean = listen(kOtherLayouts, 1).frames;
  fx_->SetParam(kFxSuppressesNoise, 0);
  EXPECT_NE(listen(kOtherLayouts, 1).frames, clean);
  // Unless the host says how far the band reaches, the type of the audio does.
  fx_->SetParam(kFxHighestHz, 2000);
  const Heard narrow = listen(kFeatures, 1);
  fx_->SetParam(kFxHighestHz, 0);
  type_.SetUpperBandLimit(2000);
  fx_->SetAudioType(type_);
  EXPECT_TRUE(listen(kFeatures, 1) == narrow);
  // Another speaker begins with less of what was learnt.
  const auto second = Listen(sound.samples()).frames;
  listen(kFeatures, 1);
  fx_->RequestReset();
  EXPECT_NE(Listen(sound.samples()).frames, second);
}

// The searches count frames from the start of the stream, whatever came before the utterance.
TEST_F(FxTest, TellsEverythingInFramesOfTheStream) {
  constexpr std::uint32_t kBefore = 1000;
  TestSound sound(16000, 1);
  sound.Pause(700);
  sound.Vowel(10, 120);  // a click
  sound.Pause(1000);
  for (const std::size_t phrase : {17u, 3u, 24u}) {
    sound.Phrase(phrase);
    sound.Pause(phrase == 17 ? 400 : 1500);
  }
  std::vector<std::int16_t> samples(std::size_t{10} * 192);  // nothing at first
  samples.insert(samples.end(), sound.samples().begin(), sound.samples().end());
  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(kFxEndSilenceMs, 800);
  for (const ParamValue isContinuous : {0, 1}) {
    fx_->SetParam(kFxContinuous, isContinuous);
    fx_->LoadSession(nullptr);
    const Heard expected = Listen(samples);
    fx_->LoadSession(nullptr);
    const Heard later = Listen(samples, kBefore);
    // All numbers but lengths and those of ends without a place.
    const std::regex call("(Offset|Notice0/|Event[012]/)([0-9]+)(?:/([0-9]+))?");
    std::string moved;
    auto at = expected.log.cbegin();
    for (std::sregex_iterator i(expected.log.begin(), expected.log.end(), call), end; i != end;
         ++i) {
      moved.append(at, (*i)[0].first);
      moved += (*i)[1].str() + std::to_string(std::stoul((*i)[2]) + kBefore);
      if ((*i)[3].matched) {
        const bool isFrame = (*i)[1] == "Event1/";
        moved += "/" + std::to_string(std::stoul((*i)[3]) + (isFrame ? kBefore : 0));
      }
      at = (*i)[0].second;
    }
    moved.append(at, expected.log.cend());
    EXPECT_EQ(later.log, moved);
    for (const char* const told : {"Notice2/", "Event0/", "Event1/", "Event2/"}) {
      EXPECT_NE(later.log.find(told), std::string::npos) << told;
    }
    ASSERT_EQ(later.events.size(), expected.events.size());
    for (std::size_t i = 0; i < later.events.size(); ++i) {
      EXPECT_EQ(later.events[i].bits, expected.events[i].bits);
      EXPECT_EQ(later.events[i].timeMs, expected.events[i].timeMs + kBefore * kMsPerFrame);
    }
  }
}

TEST_F(FxTest, TellsTheSearchesItsSettings) {
  fx_->ReleaseConsumer();
  testing::CallWriter writer;
  fx_->SetConsumer(writer);
  const auto start = [&] {
    writer.TakeLog();
    fx_->Start();
    fx_->Stop();
    return writer.TakeLog();
  };
  EXPECT_EQ(start(),
            "Start Param95bbd629=1 Param33acf7f6=1 Param2b7d5638=1 Param6e648860=0 Param8dcee508=2 "
            "Param8dcee661=1 Param8dcee743=1 Param8dcee822=4294967295 Stop");
  fx_->SetParam(kFxFeatureStage, 2);
  fx_->SetParam(kFxLongMemory, 0);
  fx_->SetParam(kFxContinuous, 1);
  fx_->SetParam(kFxFrameStep, 3);
  fx_->SetParam(kFxAdaptiveStep, 0);
  fx_->SetParam(kFxBatches, 0);
  fx_->SetParam(kFxStepThreshold, 7);
  fx_->RequestReset();
  const std::string expected =
      "Start Param95bbd629=1 Param33acf7f6=2 Param2b7d5638=0 Param6e648860=1 Param8dcee508=3 "
      "Param8dcee661=0 Param8dcee743=0 Param8dcee822=7 ";
  EXPECT_EQ(start(), expected + "Notice7/0 Stop");
  EXPECT_EQ(start(), expected + "Stop") << "a reset is asked for once";
  fx_->RequestReset();
  fx_->LoadSession(nullptr);
  EXPECT_EQ(start(), expected + "Stop") << "nothing is left that could be reset";
  fx_->ReleaseConsumer();
  fx_->SetConsumer(consumer_);
}

// What others say goes on to the searches while they listen.
TEST_F(FxTest, PassesOnWhatItIsTold) {
  fx_->ReleaseConsumer();
  testing::CallWriter writer;
  fx_->SetConsumer(writer);
  const std::vector<std::byte> frame(type_.GetFrameSizeBytes(), std::byte{1});
  for (const bool hasEnded : {false, true}) {
    fx_->SetParam(kFxIgnoresEndOfSearch, 1);
    writer.answer = [&](auto) {
      return hasEnded ? PushResult{.ended = EndCode::EndOfSpeech} : PushResult();
    };
    fx_->Start();
    fx_->PushData(frame);
    writer.TakeLog();
    fx_->Notify(Notice::Restarted, 3);
    fx_->Notify(Notice::AllSearchesDone, 4);
    fx_->ReportEvent(Observation::SpeechResumed, 5, 6);
    EXPECT_THROW(fx_->Notify(Notice::Withdrawn, 0), InternalError);
    fx_->Stop();
    EXPECT_EQ(writer.log, hasEnded ? "" : "Notice1/3 Notice13/4 Event2/5/6 Stop");
  }
  fx_->ReleaseConsumer();
  fx_->SetConsumer(consumer_);
}

// The end comes while frames of the model's length are still to be cut out of the last one.
TEST_F(FxTest, EndsBehindTheLastSample) {
  TestSound sound(16000, 1);
  sound.Vowel(960, 120);
  const std::size_t nbrFrames = Listen(sound.samples()).frames.size();
  type_.Reset();
  type_.SetPCM16(16000, 96);
  fx_->SetAudioType(type_);
  consumer_.frames.clear();
  fx_->Start();
  const std::size_t shift = type_.GetFrameShift();
  for (std::size_t at = 0; at < sound.samples().size(); at += shift) {
    PushResult answer = fx_->PushData(std::as_bytes(sound.samples().subspan(at, shift)));
    if (at + shift == sound.samples().size()) fx_->Notify(Notice::SourceTimeout, 0);
    while (answer.more && !answer.ended) answer = fx_->PushData({});
    EXPECT_EQ(answer.ended.has_value(), at + shift == sound.samples().size());
  }
  EXPECT_EQ(consumer_.frames.size(), nbrFrames);
  EXPECT_TRUE(consumer_.log.ends_with(" Notice4/0"));
}

// Unless the host wants it, constant samples at the beginning are no part of the utterance; but 16
// frames of them are no beginning any more.
TEST_F(FxTest, LeavesOutALeadInOfConstantSamples) {
  struct Row {
    const char* name;
    std::size_t nbrConstant, nbrFrames;
    ParamValue isKept;
    const char* expected;
    std::size_t nbrLeftOut;
  };
  const Row rows[] = {
      {"left out", 10, 80, 0, "Start Offset0 Notice2/0 Event1/10/10 Offset10 Notice3/0", 10},
      {"kept", 10, 80, 1, "Start Event1/0/0 Offset0 Notice3/0", 0},
      {"a long one", 15, 80, 0, "Start Offset0 Notice2/0 Event1/15/15 Offset15 Notice3/0", 15},
      {"too long", 16, 80, 0, "Start Offset0 Event1/0/0 Notice3/0", 0},
      {"nothing else", 10, 0, 0, "Start Offset0 Event1/0/0 Notice3/0", 0},
  };
  fx_->SetParam(ZR_FX_PARAM_ENABLEFETCHPCMAUDIO, 1);
  TestSound sound(16000, 1);
  sound.Vowel(960, 120, 180);  // behind silence, a steady one would be the room
  for (const Row& row : rows) {
    SCOPED_TRACE(row.name);
    fx_->SetParam(kFxKeepsLeadIn, row.isKept);
    std::vector<std::int16_t> samples(row.nbrConstant * 192, 7);
    samples.insert(samples.end(), sound.samples().begin(),
                   sound.samples().begin() + static_cast<std::ptrdiff_t>(row.nbrFrames * 192));
    const Heard heard = Listen(samples);
    EXPECT_EQ(heard.log, row.expected);
    EXPECT_EQ(TimeOf(heard, kEventSpeechWithdrawn),
              row.nbrLeftOut != 0 ? row.nbrLeftOut * kMsPerFrame : 0xFFFFFFFF);
    const PCMBufferPool::Audio audio = fx_->FetchPCMAudio();
    EXPECT_EQ(audio.startMs, row.nbrLeftOut * kMsPerFrame);
    EXPECT_TRUE(
        std::ranges::equal(audio.samples, std::span(samples).subspan(row.nbrLeftOut * 192)));
    fx_->ReturnPCMAudio(audio.samples.data());
  }
  // What is heard behind it has the times of the stream, also when their beginning is told late.
  Make(16000, {.timeoutMs = 1008, .timerPeriodMs = 400});
  fx_->SetParam(kFxEndpointing, 1);
  std::vector<std::int16_t> samples(10 * 192);
  for (int i = 0; i < 150 * 192; ++i) samples.push_back(i % 2 == 0 ? 1 : -1);
  const Heard heard = Listen(samples);
  for (std::size_t i = 0; i < 2; ++i) {
    EXPECT_EQ(TimeOf(heard, kEventFrameTimer, i), i == 0 ? 408u : 804u);
  }
  EXPECT_EQ(TimeOf(heard, kEventTimeout), 10 * kMsPerFrame + 1032);
  for (const ParamValue isKept : {0, 1}) {
    fx_->SetParam(kFxKeepsLeadIn, isKept);
    fx_->Start();
    std::uint32_t timeoutMs = 0;
    for (std::size_t i = 0; i < 160 && fx_->GetState() == kFxRunning; ++i) {
      if (i == 20) fx_->SetFrameOffset(1000);
      PushResult answer = fx_->PushData(std::as_bytes(std::span(samples).subspan(i * 192, 192)));
      for (;; answer = fx_->PushData({})) {
        if ((answer.event.bits & kEventTimeout) != 0) timeoutMs = answer.event.timeMs;
        if (answer.ended || !answer.more) break;
      }
    }
    EXPECT_EQ(timeoutMs, 1000 * kMsPerFrame + 1032 + (isKept != 0 ? 0 : 10 * kMsPerFrame));
  }
}

// A sound that is cut off before it was taken for speech is none.
TEST_F(FxTest, TakesBackWhatIsCutOff) {
  fx_->SetParam(kFxEndpointing, 1);
  TestSound sound(16000, 1);
  sound.Pause(1200);
  sound.Vowel(36, 120);
  for (const Notice notice :
       {Notice::Ended, Notice::SourceTimeout, Notice::NoSpeech, Notice::LongestSpeech}) {
    consumer_.log.clear();
    fx_->LoadSession(nullptr);
    fx_->Start();
    const auto push = [&](std::span<const std::byte> frame) {
      PushResult answer = fx_->PushData(frame);
      while (answer.more && !answer.ended) answer = fx_->PushData({});
    };
    for (std::size_t at = 0; at + 192 <= sound.samples().size(); at += 192) {
      push(std::as_bytes(sound.samples().subspan(at, 192)));
    }
    fx_->Notify(notice, 0);
    push({});
    const std::string end = " Notice" + std::to_string(static_cast<int>(notice)) + "/0";
    EXPECT_TRUE(consumer_.log.ends_with(end)) << consumer_.log;
    // Whoever ends it for the sake of what was said knows better.
    const bool isTakenBack = notice == Notice::Ended || notice == Notice::SourceTimeout;
    EXPECT_EQ(consumer_.log.ends_with(" Notice2/0" + end), isTakenBack) << consumer_.log;
  }
}

// Hosts may want to hear more of a speech that is worth it.
TEST_F(FxTest, CountsTheLongestSpeechAnew) {
  fx_->SetParam(kFxEndpointing, 1);
  fx_->SetParam(kFxLongestSpeechMs, 600);
  TestSound sound(16000, 1);
  sound.Pause(600);
  sound.Vowel(2000, 120);
  std::uint32_t timeoutMs[2] = {};
  for (const bool isAnew : {false, true}) {
    fx_->LoadSession(nullptr);
    fx_->Start();
    for (std::size_t at = 0; at + 192 <= sound.samples().size(); at += 192) {
      if (isAnew && at == 75 * 192) fx_->Notify(Notice::CountAnew, 0);  // at 900 ms
      PushResult answer = fx_->PushData(std::as_bytes(sound.samples().subspan(at, 192)));
      for (;; answer = fx_->PushData({})) {
        if ((answer.event.bits & kEventTimeout) != 0) timeoutMs[isAnew] = answer.event.timeMs;
        if (answer.ended || !answer.more) break;
      }
      if (answer.ended) break;
    }
  }
  EXPECT_NEAR(timeoutMs[0], 1200, 100);
  EXPECT_NEAR(timeoutMs[1], 1500, 50);
}

}  // namespace
}  // namespace tessal

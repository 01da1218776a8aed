/*
 * Runs random calls on a recording and on a model made of plain lists, and compares them as text.
 * A recorded frame has the same number in all its bytes, so the model needs one integer for it,
 * and a frame put together wrongly shows at once. After each step made while a type is set, both
 * are played from the start and their ranges are compared, while a second reader goes on from a
 * place of its own. A separate test checks how many bytes of earlier utterances are kept.
 */
#include "tessal/audio/recorded_audio.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

AudioType MakeType(std::uint32_t hz, std::uint32_t msPerFrame) {
  AudioType type;
  type.SetPCM16(hz, msPerFrame);
  return type;
}

// The same with plain lists: a frame is one number, which all bytes of the recorded one are.
struct PlainRecording {
  struct Utterance {
    std::uint32_t first = 0;
    std::vector<int> frames{};
    std::string params{}, events{};
    std::uint32_t end() const { return first + static_cast<std::uint32_t>(frames.size()); }
  };
  std::vector<Utterance> utterances{1};
  // Without a value, that end of the range is the recording's own.
  std::optional<std::uint32_t> begin, end;  // what was selected

  std::uint32_t First() const { return utterances.front().first; }
  std::uint32_t End() const {
    // A last utterance without frames has a number, but must not stretch the range; the one before
    // it counts.
    const bool isLastEmpty = utterances.back().frames.empty() && utterances.size() > 1;
    return (utterances.end() - (isLastEmpty ? 2 : 1))->end();
  }
  // What lies in the range, such as "7: 12 13 param4=5"; utterances without frames aren't played.
  std::string Play() const {
    std::string played;
    for (const Utterance& utterance : utterances) {
      std::string part;
      for (std::uint32_t i = utterance.first; i < utterance.end(); ++i) {
        if (i < begin.value_or(First()) || i >= end.value_or(End())) continue;
        if (part.empty()) part = std::to_string(i) + ":";
        part += " " + std::to_string(utterance.frames[i - utterance.first]);
      }
      if (!part.empty()) played += part + utterance.params + utterance.events + "\n";
    }
    return played;
  }
};

std::string ToText(const RecordedAudio::Param& param) {
  return " param" + std::to_string(param.id) + "=" + std::to_string(param.value);
}
std::string ToText(const RecordedAudio::Event& event) {
  return " event" + std::to_string(event.kind) + "/" + std::to_string(event.a) + "/" +
         std::to_string(event.b);
}

std::string Play(RecordedAudio& recording) {
  std::string played;
  for (recording.StartReading();; recording.ReadNextUtterance()) {
    // Read before the first frame, as reading moves the position on. It is the number of the first
    // frame to be played.
    std::string part = std::to_string(recording.GetReadPosition()) + ":";
    const std::size_t size = part.size();
    for (auto frame = recording.ReadNextFrame(); !frame.empty();
         frame = recording.ReadNextFrame()) {
      part += " " + std::to_string(std::to_integer<int>(frame[0]));
      // A frame pieced together from wrong places would mix bytes of different frames.
      EXPECT_TRUE(std::ranges::all_of(frame, [&](std::byte byte) { return byte == frame[0]; }));
    }
    // Others have nothing to play.
    EXPECT_TRUE(part.size() != size || played.empty());
    if (part.size() != size) {
      for (const RecordedAudio::Param& param : recording.params()) part += ToText(param);
      for (const RecordedAudio::Event& event : recording.events()) part += ToText(event);
      played += part + "\n";
    }
    if (!recording.HasNextUtterance()) return played;
  }
}

TEST(RecordedAudioTest, KeepsWhatAPlainListWould) {
  const AudioType types[] = {MakeType(16000, 10), MakeType(8000, 10)};
  std::mt19937 random(testing::Seed(1));
  // Frames here take 320 or 160 bytes. Neither divides 500, so some of them lie across two pieces.
  RecordedAudio recording(500);
  PlainRecording plain;
  const AudioType* type = nullptr;
  RecordedAudio::Place place;  // of somebody who reads on, whatever happens
  // The audio and the numbering go, but params and events of the last utterance stay, as in
  // SetAudioType().
  const auto clear = [&] {
    plain.utterances.erase(plain.utterances.begin(), plain.utterances.end() - 1);
    plain.utterances[0].frames.clear();
    plain.utterances[0].first = 0;
  };
  for (int step = 0; step < 5000; ++step) {
    SCOPED_TRACE(step);
    PlainRecording::Utterance& last = plain.utterances.back();
    const std::uint32_t value = random() % 100;
    // Without a type only the first four kinds are possible, as the others count in frames.
    const std::uint32_t kind = random() % (type ? 20 : 4);
    if (kind == 3 && value < 80) continue;  // rarely
    // Whatever changes the audio selects all of it again; params and events leave the selection
    // alone.
    if (kind != 1 && kind != 2) plain.begin = plain.end = {};
    switch (kind) {
      case 0:
        type = &types[value % 2];
        recording.SetAudioType(*type);
        clear();
        break;
      case 1:
        recording.AddParamRecord(value, value + 1);
        last.params += ToText(RecordedAudio::Param{value, value + 1});
        break;
      case 2:
        recording.AddEventRecord(value, value + 1, value + 2);
        last.events += ToText(RecordedAudio::Event{value, value + 1, value + 2});
        break;
      case 3:
        recording.Clear();
        type = nullptr;
        clear();
        // Unlike a new type, Clear() also takes the params and events.
        plain.utterances[0] = {};
        EXPECT_FALSE(recording.audioType().HasFormat());
        EXPECT_THROW(recording.AppendData(std::vector<std::byte>(1)), StateError);
        break;
      case 4: {
        const std::uint32_t first = plain.First(), length = plain.End() - first;
        // Both may lie on the end itself, so empty ranges come up too.
        std::uint32_t begin = first + random() % (length + 1),
                      end = first + random() % (length + 1);
        if (begin > end) std::swap(begin, end);
        const FrameTiming timing = type->Timing();
        // Every fourth value leaves the beginning open and every fifth the end, so 0 leaves both.
        // The frames last 10 ms, so their times stand for whole frames.
        recording.SelectRangeMs(value % 4 == 0 ? RecordedAudio::kUnset : timing.FramesToMs(begin),
                                value % 5 == 0 ? RecordedAudio::kUnset : timing.FramesToMs(end));
        plain.begin = value % 4 == 0 ? first : begin;
        plain.end = value % 5 == 0 ? plain.End() : end;
        break;
      }
      case 5:
        recording.Reset();
        last.frames.clear();
        // Alone, the utterance starts at 0 again, as Reset() leaves it. Otherwise it must be
        // numbered behind the earlier ones, here with a gap of up to 99 frames.
        last.first = plain.utterances.size() == 1 ? 0 : plain.End() + value;
        if (last.first != 0) recording.SetFirstFrame(last.first);
        break;
      case 6:
      case 7: {
        const std::uint32_t end = plain.End();
        recording.BeginNextUtterance();
        if (last.frames.empty()) {
          last = {};
        } else {
          plain.utterances.emplace_back();
        }
        recording.SetFirstFrame(end + value);
        // `last` may point to moved memory after emplace_back(), so the utterance is looked up
        // anew.
        plain.utterances.back().first = end + value;
        break;
      }
      case 8: {
        // Aims from 10 frames before the start to 29 behind it. With a start of 0 and a value of
        // 3, 3 - 10 wraps around to a huge number, which lies behind the end and cuts nothing off.
        const std::uint32_t frame = last.first + value % 40;
        recording.TruncateAt(frame - 10);
        if (frame - 10 < last.end()) {
          last.frames.resize(frame < last.first + 10 ? 0 : frame - 10 - last.first);
        }
        break;
      }
      default:
        recording.AppendData(
            std::vector<std::byte>(type->GetFrameSizeBytes(), static_cast<std::byte>(value)));
        last.frames.push_back(static_cast<int>(value));
    }
    if (type == nullptr) continue;
    const std::span<const std::byte> frame = recording.ReadNextFrame(place);
    // The place may by now belong to another utterance, so only this is sure: there is no frame,
    // or a whole one.
    ASSERT_TRUE(frame.empty() || frame.size() == type->GetFrameSizeBytes());
    ASSERT_TRUE(std::ranges::all_of(frame, [&](std::byte byte) { return byte == frame[0]; }));
    if (value % 10 == 0) recording.StartReading(place);
    if (value % 10 == 1 && recording.HasNextUtterance(place)) recording.ReadNextUtterance(place);
    // Play() uses the recording's own place, so it doesn't move the other reader.
    ASSERT_EQ(Play(recording), plain.Play());
    const RecordedAudio::Range range = recording.GetRangeMs();
    EXPECT_EQ(range.beginMs, type->Timing().FramesToMs(plain.begin.value_or(plain.First())));
    EXPECT_EQ(range.endMs, type->Timing().FramesToMs(plain.end.value_or(plain.End())));
  }
}

// As many bytes as there may be stay, but not one frame more.
TEST(RecordedAudioTest, DropsTheOldestUtterancesWhenTheyTakeTooMuch) {
  const AudioType type = MakeType(8000, 16);
  // 16 ms at 8000 Hz are 128 samples of 2 bytes.
  constexpr std::size_t kFrame = 256;
  for (const std::size_t nbrMore : {0u, 1u}) {
    RecordedAudio recording(1 << 20);
    recording.SetAudioType(type);
    std::vector<std::byte> data(RecordedAudio::kMaxEarlierBytes / 2);
    for (std::uint32_t i = 0; i < 2; ++i) {
      recording.BeginNextUtterance();
      recording.SetFirstFrame(i * 100'000);
      recording.AppendData(data);
      // For `nbrMore` 1 the second utterance is a frame longer, so both take 256 bytes more than
      // may stay.
      data.resize(data.size() + nbrMore * kFrame);
    }
    // The limit is applied here, when a further utterance begins.
    recording.BeginNextUtterance();
    // If the first one had to go, the range begins with frame 100000 of 16 ms: 1600000 ms.
    EXPECT_EQ(recording.GetRangeMs().beginMs, nbrMore == 0 ? 0u : 1'600'000u);
    recording.StartReading();
    // The newest utterance has no audio and isn't played, so there is a next one only if both
    // earlier ones were kept.
    EXPECT_EQ(recording.HasNextUtterance(), nbrMore == 0);
  }
}

}  // namespace
}  // namespace tessal

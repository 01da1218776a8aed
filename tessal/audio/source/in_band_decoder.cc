#include "tessal/audio/source/in_band_decoder.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::size_t kSyncBits = 40;

// Of a packet's begin.
constexpr auto kSync = [] {
  std::array<std::uint16_t, kSyncBits> bits{};
  constexpr std::uint64_t kValue = 0x7E | std::uint64_t{0x46bca6e2} << 8;
  for (std::size_t i = 0; i < kSyncBits; ++i) bits[i] = kValue >> i & 1;
  return bits;
}();

struct HiddenValues {
  std::uint16_t sampleKind;
  AudioComponent components[2];
};
constexpr HiddenValues kHidden[] = {
    {kSamplesWithSpeechProb, {{kSpeechProb, 2, 1, 0}, {}}},
    {kSamplesWithSpeechProbV2, {{kSpeechProbV2, 1, 1, 0}, {}}},
    {kSamplesWithFrameInfo, {{kFrameInfo, 1, 1, 0}, {}}},
    {kSamplesWithSpeechProbV2AndFrameInfo, {{kSpeechProbV2, 1, 1, 0}, {kFrameInfo, 1, 1, 0}}},
    {kSamplesWithSpeechProbV3AndFrameInfoV2, {{kSpeechProbV3, 1, 1, 0}, {kFrameInfoV2, 1, 1, 0}}},
};

}  // namespace

void InBandDataDecoder::Configure(const AudioType& input) {
  input.CheckByteOrder();
  AudioTypeRecord record = input.record();
  std::vector<Field> fields;
  for (const AudioComponent& component : record.components) {
    if (component.kind == kNoComponent) break;
    const auto* const hidden =
        std::ranges::find(kHidden, component.kind, &HiddenValues::sampleKind);
    if (hidden == std::end(kHidden)) continue;
    if (&component != record.components || record.components[1].kind != kNoComponent) {
      throw InternalError(0x7de6504f, "Values are hidden in a part of the frame");
    }
    if (component.count < kSyncBits) throw InternalError(0x7de65051, "Frames are too short");
    std::size_t offset = component.Bytes();
    record.components[0].kind = kSamples;
    for (std::size_t i = 0; i < 2 && hidden->components[i].kind != kNoComponent; ++i) {
      record.components[i + 1] = hidden->components[i];
      fields.push_back({offset, hidden->components[i].Bytes()});
      offset += fields.back().bytes;
    }
    break;
  }
  AudioType output;
  output.SetRecord(record);
  outputType_ = output;
  nbrSamples_ = record.components[0].count;
  fields_ = std::move(fields);
  frame_.assign(outputType_.GetFrameSizeBytes(), std::byte{0});
  samples_.clear();
}

void InBandDataDecoder::Start(bool resynchronises) noexcept {
  resynchronises_ = resynchronises;
  isActive_ = true;
  wasSkipping_ = false;
  isSynchronised_ = fields_.empty();
  samples_.clear();
}

// Returns how many samples were dropped.
std::size_t InBandDataDecoder::FindSync() {
  if (samples_.size() < kSyncBits) return 0;
  const auto found = std::search(samples_.begin(), samples_.end(), kSync.begin(), kSync.end(),
                                 [](std::uint16_t a, std::uint16_t b) { return (a & 1) == b; });
  isSynchronised_ = found != samples_.end();
  const auto end = isSynchronised_ ? found : samples_.end() - (kSyncBits - 1);
  const auto nbrDropped = static_cast<std::size_t>(end - samples_.begin());
  samples_.erase(samples_.begin(), end);
  return nbrDropped;
}

// The oldest frame. False, and it stays, when it has no valid packet.
bool InBandDataDecoder::DecodePacket() {
  std::size_t at = 0;
  const auto take = [&] {
    if (at == nbrSamples_) throw InternalError(0x7de65052, "A packet doesn't fit into its frame");
    std::uint16_t sample = samples_[at];
    const std::uint16_t bit = sample & 1;
    sample &= 0xFFFE;
    std::memcpy(frame_.data() + 2 * at++, &sample, 2);
    return bit;
  };
  for (const std::uint16_t bit : kSync) {
    if (take() != bit) return false;
  }
  int nbrOnes = 0;
  for (const Field& field : fields_) {
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < 8 * field.bytes; ++i) {
      const std::uint32_t bit = take();
      value |= bit << i;
      nbrOnes = bit != 0 ? nbrOnes + 1 : 0;
      if (nbrOnes < 5) continue;
      if (take() != 0) return false;
      nbrOnes = 0;
    }
    std::memcpy(frame_.data() + field.offset, &value, field.bytes);
  }
  while (at < nbrSamples_) {
    if (take() != 0) return false;
  }
  samples_.erase(samples_.begin(), samples_.begin() + static_cast<std::ptrdiff_t>(nbrSamples_));
  return true;
}

InBandDataDecoder::Result InBandDataDecoder::Feed(std::span<const std::byte> frame) {
  if (!isActive_) throw InternalError(0xa888cc66, "The decoder has stopped");
  if (fields_.empty()) return {frame};
  const std::size_t size = samples_.size();
  samples_.resize(size + frame.size() / 2);
  std::memcpy(samples_.data() + size, frame.data(), frame.size());

  Result result;
  std::size_t nbrSkipped = isSynchronised_ ? 0 : FindSync();
  while (isSynchronised_ && samples_.size() >= nbrSamples_) {
    if (DecodePacket()) {
      result.frame = frame_;
      break;
    }
    if (!resynchronises_) {
      isActive_ = false;
      result.hasStopped = true;
      nbrSkipped += samples_.size();
      samples_.clear();
      break;
    }
    samples_[1] &= 0xFFFE;  // not here again
    nbrSkipped += FindSync();
  }
  result.isSkipping = nbrSkipped != 0 && !wasSkipping_;
  wasSkipping_ = nbrSkipped != 0;
  return result;
}

}  // namespace tessal

/*
 * Describes what one frame of an audio stream consists of: a record with rate, frame shift,
 * channels, byte order and a list of components, and the frame size that follows from them. The
 * record comes from PCM parameters, SSE data, an archive or another record, and new formats pass
 * through Install(), which checks them before anything is replaced. Most ways of setting a format
 * refuse an object that already has one. The remaining methods read the record: they find
 * components in a frame, tell kinds of streams apart, compare the stream with an acoustic model
 * and convert frames to the native byte order.
 */
#include "tessal/distance/utterance/audio_type.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr SectionId kRecordSection = 0xacbf9fa8;
// Archive() writes the record as it lies in memory under this version. A change to the layout of
// AudioTypeRecord therefore needs a new version here and an entry for the old one in
// kStoredLayouts.
constexpr StreamVersion kRecordVersion = 0x90000;
constexpr EventId kUsingFlag = 0x607d251f;
// Four slots of 6 bytes, from byte 16 on, end at byte 40, the least size that SSE data must have.
constexpr std::uint32_t kMaxSSEComponents = 4;

// Markers of byte orders: their bytes tell where each byte of a word has gone.
constexpr std::uint32_t kAllReversed = 0x01020304;
constexpr std::uint32_t kHalvesSwapped = 0x02010403;
constexpr std::uint32_t kBytesInHalvesSwapped = 0x03040102;

std::uint16_t SwapBytes(std::uint16_t value) noexcept {
  return static_cast<std::uint16_t>(value << 8 | value >> 8);
}

// Undoes the order in two independent steps. With kAllReversed, 0x0A0B0C0D becomes 0x0C0D0A0B and
// then 0x0D0C0B0A. Each step is its own inverse, so the same call also leads back. The native
// marker, like any unknown one, changes nothing.
std::uint32_t ToNative(std::uint32_t value, std::uint32_t marker) noexcept {
  const bool swapsHalves = marker == kAllReversed || marker == kHalvesSwapped;
  const bool swapsBytes = marker == kAllReversed || marker == kBytesInHalvesSwapped;
  if (swapsHalves) value = value << 16 | value >> 16;
  if (swapsBytes) value = (value & 0x00FF00FF) << 8 | (value >> 8 & 0x00FF00FF);
  return value;
}

// Swapped halves concern only words of 32 bits; a value of 16 bits keeps its bytes in that order.
std::uint16_t ToNative(std::uint16_t value, std::uint32_t marker) noexcept {
  const bool swapsBytes = marker == kAllReversed || marker == kBytesInHalvesSwapped;
  return swapsBytes ? SwapBytes(value) : value;
}

bool IsSampleKind(std::uint16_t kind) noexcept {
  return kind == kSamples || kind == kSamplesWithSpeechProb || kind == kSamplesWithSpeechProbV2 ||
         kind == kSamplesWithFrameInfo || kind == kSamplesWithSpeechProbV2AndFrameInfo ||
         kind == kSamplesWithSpeechProbV3AndFrameInfoV2;
}

// Kinds of features, such as kPitch, are in neither of the two groups, which is how the checks of
// streams below notice them.
bool IsSideKind(std::uint16_t kind) noexcept {
  return kind == kSpeechProb || kind == kSpeechProbV2 || kind == kFrameInfo || kind == kSideValue ||
         kind == kSpeechProbV3 || kind == kFrameInfoV2;
}

// The list ends at the first kNoComponent, or with the array when all places are taken. The result
// points into the record, which must outlive it.
std::span<const AudioComponent> ComponentsOf(const AudioTypeRecord& record) noexcept {
  const auto end = std::ranges::find(record.components, kNoComponent, &AudioComponent::kind);
  return {record.components, end};
}

// InternalError for a frame that 16 bits can't measure.
std::uint16_t FrameSizeOf(const AudioTypeRecord& record) {
  // Added up in a wider type, so that a sum beyond 16 bits is seen before the cast would cut it
  // off.
  std::size_t size = 0;
  for (const AudioComponent& component : ComponentsOf(record)) size += component.Bytes();
  if (size > 0xFFFF) throw InternalError(0x7de650c3, "Frames too large");
  return static_cast<std::uint16_t>(size);
}

// What SSE codes mean.
struct SSECode {
  // The kind that the record gets for this code. The element size beside it must be repeated
  // exactly in the data.
  AudioComponentKind kind;
  std::uint16_t elementBytes;
  bool isAlone;  // the only component of the frame
  bool isSide;   // one value a frame
  char family;   // of which a frame has at most one: 's' speech probability, 'i' frame information
  const char* log;
};
// The code in the data is the place in this table plus one, so entries must keep their order and
// new ones go to the end. Code 0 marks an unused slot.
constexpr SSECode kSSECodes[] = {
    {kSamples, 2, false, false, 0, nullptr},
    {kSpeechProb, 2, false, true, 's', "Using SSE flag SpeechProb"},
    {kSamplesWithSpeechProb, 2, true, false, 0, "Using SSE flag SpeechProb"},
    {kSpeechProbV2, 1, false, true, 's', "Using SSE flag SpeechProbV2"},
    {kSamplesWithSpeechProbV2, 2, true, false, 0, "Using SSE flag SpeechProbV2"},
    {kFrameInfo, 1, false, true, 'i', "Using SSE flag FrameInfo"},
    {kSamplesWithFrameInfo, 2, true, false, 0, "Using SSE flag FrameInfo"},
    {kSamplesWithSpeechProbV2AndFrameInfo, 2, true, false, 0,
     "Using SSE flags SpeechProbV2 and FrameInfo"},
    {kSideValue, 1, false, false, 0, nullptr},
    {kSpeechProbV3, 1, false, true, 's', "Using SSE flag SpeechProbV3"},
    {kFrameInfoV2, 1, false, true, 'i', "Using SSE flag FrameInfoV2"},
    {kSamplesWithSpeechProbV3AndFrameInfoV2, 2, true, false, 0,
     "Using SSE flags SpeechProbV3 and FrameInfoV2"},
};

[[noreturn]] void FailSSE() {
  throw DataError("Data in input argument pSSEAudioTypeData is not as expected.");
}

// Where the stored record of an older version has its fields; kNone: it hasn't them.
struct StoredLayout {
  // Can't be mistaken for an offset, as the largest one in the table is 172.
  static constexpr std::uint8_t kNone = 0xFF;
  StreamVersion version;
  std::size_t size;
  std::uint8_t fmmi, network, flags, upperBand, components, byteOrder, channels;
};
constexpr std::uint8_t kNone = StoredLayout::kNone;
// The current version has no entry, and ReadRecord() relies on that to tell a wrong size from an
// unknown version.
constexpr StoredLayout kStoredLayouts[] = {
    {0x20000, 92, kNone, kNone, kNone, kNone, 12, kNone, kNone},
    {0x30000, 96, kNone, kNone, kNone, kNone, 12, 92, kNone},
    {0x40000, 100, 12, kNone, kNone, kNone, 16, 96, kNone},
    {0x50000, 168, 12, kNone, kNone, kNone, 16, 96, 100},
    {0x60000, 172, 12, kNone, 168, kNone, 16, 96, 100},
    {0x60100, 172, 12, kNone, 168, kNone, 16, 96, 100},
    {0x70000, 176, 12, 16, 172, kNone, 20, 100, 104},
    {0x80000, 180, 12, 16, 20, 24, 28, 108, 112},
};

// Brings a stored record of any known version into today's form. What an older version lacks keeps
// the value set here: native byte order, half the sampling frequency as band limit, and 0
// elsewhere. Before 0x50000 that includes the number of channels, so 0 must be read as one channel
// later on.
AudioTypeRecord ReadRecord(std::span<const std::byte> stored, StreamVersion version) {
  AudioTypeRecord record{};
  record.byteOrder = kNativeByteOrder;
  if (version == kRecordVersion && stored.size() == sizeof record) {
    std::memcpy(&record, stored.data(), sizeof record);
    return record;
  }
  const auto layout = std::ranges::find(kStoredLayouts, version, &StoredLayout::version);
  // An unknown version is a VersionError. The current version with a wrong size passes this check
  // and fails in the next one, as damaged data.
  if (version != kRecordVersion && layout == std::end(kStoredLayouts)) {
    throw VersionError(kRecordVersion, version);
  }
  if (layout == std::end(kStoredLayouts) || stored.size() != layout->size) {
    throw DataError("Incompatible AudioType archive!");
  }
  const auto copy = [&](std::uint8_t offset, void* field, std::size_t size) {
    if (offset != kNone) std::memcpy(field, stored.data() + offset, size);
  };
  // The first 12 bytes are the same in all older versions.
  copy(0, &record.samplingFrequency, 4);
  copy(4, &record.frameShift, 4);
  copy(8, &record.ldaIdentity, 4);
  copy(layout->fmmi, &record.fmmiIdentity, 4);
  copy(layout->network, &record.networkIdentity, 4);
  copy(layout->flags, &record.flags, 4);
  // Between the two copies on purpose: it needs the frequency, and a stored limit must be able to
  // replace it.
  record.upperBandLimit = record.samplingFrequency / 2;
  copy(layout->upperBand, &record.upperBandLimit, 4);
  copy(layout->components, record.components, sizeof record.components);
  copy(layout->byteOrder, &record.byteOrder, 4);
  // The number of channels and their types are copied as one piece, so the two fields have to stay
  // next to each other in the record.
  copy(layout->channels, &record.nbrChannels, 4 + sizeof record.channelTypes);
  return record;
}

}  // namespace

void AudioType::Reset() noexcept {
  record_ = AudioTypeRecord{};
  record_.byteOrder = kNativeByteOrder;
  record_.nbrChannels = 1;
  frameSize_ = 0;
}

// One channel of type 0. The number passed along goes into the error, where it tells this caller
// from the one with several channels.
void AudioType::SetPCM16(std::uint32_t samplingFrequency, std::uint32_t frameShiftMs) {
  const std::uint32_t channelType = 0;
  SetSamples(samplingFrequency, frameShiftMs, {&channelType, 1}, 0x7de650c3);
}

void AudioType::SetMultiChannelPCM16(std::uint32_t samplingFrequency, std::uint32_t frameShiftMs,
                                     std::span<const std::uint32_t> channelTypes) {
  const auto isUnknown = [](std::uint32_t type) { return type > 1; };
  // Types are 0 or 1, and at least one channel must be of type 0. This turns down {1, 1} and also
  // an empty list.
  if (channelTypes.size() > kMaxAudioChannels || std::ranges::any_of(channelTypes, isUnknown) ||
      std::ranges::count(channelTypes, 0u) == 0) {
    throw ArgError("pChannelType");
  }
  SetSamples(samplingFrequency, frameShiftMs, channelTypes, 0x7de650c2);
}

void AudioType::SetSamples(std::uint32_t samplingFrequency, std::uint32_t frameShiftMs,
                           std::span<const std::uint32_t> channelTypes, std::uint32_t site) {
  const auto nbrChannels = static_cast<std::uint32_t>(channelTypes.size());
  // Compared and stored in samples: 10 ms at 16000 Hz are 160.
  const std::uint32_t frameShift = FrameTiming{samplingFrequency, 0}.MsToSamples(frameShiftMs);
  // A format may be set again if the rate, the number of channels and the frame shift agree. The
  // record then stays as it was; anything else is an error.
  if (HasFormat()) {
    const bool isSame = record_.components[0].kind == kSamples &&
                        record_.samplingFrequency == samplingFrequency &&
                        record_.nbrChannels == nbrChannels && record_.frameShift == frameShift;
    if (!isSame) throw InternalError(site);
    return;
  }
  // Multiplied in 64 bits, as the product could wrap in 32. At most 32767 values of 2 bytes are
  // 65534 bytes, which a frame size of 16 bits can still hold, and the count fits its field as
  // well.
  if (std::uint64_t{frameShift} * nbrChannels > 0x7FFF)
    throw InternalError(site, "Frames too large");
  AudioTypeRecord record{};
  record.samplingFrequency = samplingFrequency;
  record.frameShift = frameShift;
  record.upperBandLimit = samplingFrequency / 2;
  record.byteOrder = kNativeByteOrder;
  record.nbrChannels = nbrChannels;
  std::ranges::copy(channelTypes, record.channelTypes);
  // The count covers all channels: 160 samples of two channels are 320 values.
  record.components[0] = {kSamples, 2, static_cast<std::uint16_t>(frameShift * nbrChannels), 0};
  Install(record);
}

// Does all that can throw before it changes the object, so after an error the old format is still
// in place, with the frame size that belongs to it.
void AudioType::Install(const AudioTypeRecord& record) {
  if (record.nbrChannels > kMaxAudioChannels) throw InternalError(0x7de650c2, "Too many channels");
  frameSize_ = FrameSizeOf(record);
  record_ = record;
}

void AudioType::SetRecord(const AudioTypeRecord& record) {
  if (HasFormat()) throw InternalError(0x7de650c1);
  Install(record);
}

// Unlike SetRecord() it replaces a format that is already there. Bytes beyond the size of a record
// are ignored.
void AudioType::SetRecordChecked(std::span<const std::byte> bytes) {
  if (bytes.size() < sizeof(AudioTypeRecord)) throw InternalError(0x7de650bc);
  Install(LoadLe<AudioTypeRecord>(bytes.data()));
}

// Reads words of 32 bits for magic number, version, sampling frequency and number of components,
// then four slots of three 16-bit values: code, element size and count. Data that is too short or
// lacks the magic number is an ArgError, while contents that contradict the table of codes are a
// DataError.
void AudioType::SetSSEAudioTypeData(std::span<const std::byte> data, EventLogger* logger) {
  constexpr std::uint32_t kMagic = 0x46bca6e2;
  if (HasFormat()) throw InternalError(0x7de650c0);
  if (data.size() < 8) throw ArgError("pSSEAudioTypeData");
  AudioTypeRecord record{};
  const auto word = LoadLe<std::uint32_t>(data.data());
  // Finds the order in which the first word becomes the magic number. Its four bytes all differ,
  // so no more than one order fits. The marker stays in the record, because the frames of the
  // stream come in that order too.
  for (const std::uint32_t marker :
       {kNativeByteOrder, kAllReversed, kHalvesSwapped, kBytesInHalvesSwapped}) {
    if (ToNative(word, marker) == kMagic) record.byteOrder = marker;
  }
  if (record.byteOrder == 0) throw ArgError("pSSEAudioTypeData");
  const auto u32 = [&](std::size_t at) {
    return ToNative(LoadLe<std::uint32_t>(data.data() + at), record.byteOrder);
  };
  const auto u16 = [&](std::size_t at) {
    return ToNative(LoadLe<std::uint16_t>(data.data() + at), record.byteOrder);
  };
  // Checked before the full size, as the first 8 bytes are enough for it; another version may have
  // another length.
  if (u32(4) != 1) {
    throw DataError("Data in input argument pSSEAudioTypeData has non-supported version.");
  }
  if (data.size() < 40) throw ArgError("dataSize");
  record.samplingFrequency = u32(8);
  record.upperBandLimit = record.samplingFrequency / 2;
  record.flags = 1;
  record.nbrChannels = 1;

  const std::uint32_t nbrComponents = u32(12);
  if (nbrComponents == 0 || nbrComponents > kMaxSSEComponents) FailSSE();
  std::string families;
  std::vector<const char*> lines;
  bool hasSamples = false;
  // Looks at all four slots, not just those in use: the ones behind the last component must have
  // code 0.
  for (std::uint32_t i = 0; i < kMaxSSEComponents; ++i) {
    const std::size_t at = 16 + std::size_t{i} * 6;
    const std::uint16_t code = u16(at);
    if (i >= nbrComponents) {
      if (code != 0) FailSSE();
      continue;
    }
    if (code == 0 || code > std::size(kSSECodes)) FailSSE();
    const SSECode& known = kSSECodes[code - 1];
    const std::uint16_t count = u16(at + 4);
    // A code that stands alone allows no second component, a side component has just one value for
    // each frame, and a family occurs once. Codes 2 and 4 together fail, for instance, since both
    // are speech probabilities.
    if (u16(at + 2) != known.elementBytes || (known.isAlone && nbrComponents != 1) ||
        (known.isSide && count != 1) ||
        (known.family != 0 && families.find(known.family) != std::string::npos)) {
      FailSSE();
    }
    if (known.family != 0) families += known.family;
    // There is one channel, so the number of samples in a frame is also its shift.
    if (IsSampleKind(known.kind)) {
      hasSamples = true;
      record.frameShift = count;
    }
    // Kept until all slots have passed, so that data turned down halfway leaves nothing in the
    // log.
    if (known.log != nullptr) lines.push_back(known.log);
    record.components[i] = {known.kind, known.elementBytes, count, 0};
  }
  // Side components alone make no stream, and without samples there would be no frame shift.
  if (!hasSamples) FailSSE();
  if (logger != nullptr) {
    for (const char* const line : lines) logger->LogText(kUsingFlag, line);
  }
  Install(record);
}

// The type of the stream is checked before the section is looked for. The section's own version
// then decides how its bytes are read, and a missing section is reported as incompatible data.
void AudioType::LoadArchive(Ref<RandomReader> source, MemoryResource* resource) {
  if (HasFormat()) throw InternalError(0x7de650bf);
  const BlockStreamReader stream(std::move(source), resource);
  stream.CheckType(kAudioTypeStream, 0x10000, "Invalid type of AudioType archive");
  const std::optional<Section> section = stream.OpenSection(kRecordSection, 0);
  if (!section) throw DataError("Incompatible AudioType archive!");
  Install(ReadRecord(section->bytes(), section->version()));
}

void AudioType::Archive(BlockStreamWriter& writer) const {
  // A stream that already has a type keeps it, so the record can also be one section of a larger
  // archive.
  if (!writer.IsTypeSet()) writer.SetStreamType(kAudioTypeStream, 0x10000);
  writer.WriteSection(kRecordSection, kRecordVersion, AsBytes(&record_, sizeof record_));
}

void AudioType::SetUpperBandLimit(std::uint32_t hz) noexcept {
  // Half the sampling frequency is the most that samples can represent: at 16000 Hz a limit of
  // 9000 becomes 8000.
  record_.upperBandLimit = std::min(hz, record_.samplingFrequency / 2);
}

// Works on a copy, so that an error leaves the present format as it is.
void AudioType::SetFrameShift(std::uint16_t samples) {
  AudioTypeRecord record = record_;
  record.frameShift = samples;
  // Records from older archives may have 0 channels, which counts as one here. Otherwise their
  // frames would end up without samples.
  const std::uint32_t count = std::max(record.nbrChannels, 1u) * samples;
  if (count > 0x7FFF) throw InternalError(0x7d10000b, "Frames too large");
  for (AudioComponent& component : record.components) {
    if (component.kind == kSamples) component.count = static_cast<std::uint16_t>(count);
  }
  Install(record);
}

void AudioType::SetFrameShiftMs(std::uint16_t ms) {
  const auto samples = static_cast<std::uint16_t>(Timing().MsToSamples(ms));
  // A shift that comes to no samples, as 0 ms does, would make empty frames.
  if (samples == 0) throw InternalError(0x7de650be);
  SetFrameShift(samples);
}

// Rounds to steps of about one percent, so that rates slightly off still count as the usual ones:
// 7960 to 8039 give 8000, 10945 to 11054 give 11025, and 15920 to 16079 give 16000. Other rates
// are returned unchanged.
std::uint32_t AudioType::GetNominalSamplingFrequency() const noexcept {
  const std::uint32_t hz = record_.samplingFrequency;
  if ((hz + 40) / 80 == 100) return 8000;
  if ((hz + 55) / 110 == 100) return 11025;
  if ((hz + 80) / 160 == 100) return 16000;
  return hz;
}

// Components lie in the frame in the order of the list, so the offset is the size of all those
// before. Behind 160 samples of 2 bytes, a side value is found at 320. If a kind occurs twice, the
// first one is returned.
std::optional<AudioType::Place> AudioType::FindComponent(std::uint16_t kind) const noexcept {
  std::size_t offset = 0;
  for (const AudioComponent& component : ComponentsOf(record_)) {
    if (component.kind == kind) return Place{offset, component.count, component.elementBytes};
    offset += component.Bytes();
  }
  return std::nullopt;
}

bool AudioType::IsSamplingFrequencyCompatible(std::uint32_t hz) const noexcept {
  const std::uint32_t own = record_.samplingFrequency;
  // Half a percent of the stream's own rate either way, rounded down: 80 Hz at 16000. The smaller
  // value is subtracted from the larger because both are unsigned.
  return (hz > own ? hz - own : own - hz) <= own * 5 / 1000;
}

bool AudioType::IsFrameShiftCompatible(std::uint32_t samples) const noexcept {
  const std::uint32_t own = GetFrameShift();
  // With the flag set, a stream of 160 samples also suits a model that wants 320, but not one that
  // wants 80.
  return samples == own || (record_.largerFrameShiftAccepted != 0 && samples >= own);
}

bool AudioType::IsSampleStream() const noexcept {
  const auto components = ComponentsOf(record_);
  // The first condition also turns down an empty list, for which the second one alone would hold.
  return std::ranges::any_of(components, IsSampleKind, &AudioComponent::kind) &&
         std::ranges::all_of(
             components, [](std::uint16_t kind) { return IsSampleKind(kind) || IsSideKind(kind); },
             &AudioComponent::kind);
}

bool AudioType::IsSampleOnlyStream() const noexcept {
  const auto components = ComponentsOf(record_);
  // Without the check for an empty list, a stream that has no format would pass.
  return !components.empty() &&
         std::ranges::all_of(components, IsSampleKind, &AudioComponent::kind);
}

bool AudioType::IsMonoSampleStream() const noexcept {
  const auto components = ComponentsOf(record_);
  // Only plain samples count here, not the kinds that carry side information within the samples.
  // Channels may be 0, as in records from older archives.
  return FindComponent(kSamples) && record_.nbrChannels <= 1 &&
         std::ranges::all_of(
             components, [](std::uint16_t kind) { return kind == kSamples || IsSideKind(kind); },
             &AudioComponent::kind);
}

// Each stage of the model that is present changes what its features are, and the last stage
// decides. A network comes first, and then FMMI goes before LDA. Without a network, FMMI matters
// only for ranged features.
std::uint16_t FeatureComponentOf(const FxNNConfig& model) noexcept {
  if (model.network != nullptr) {
    return model.fmmi != nullptr  ? kNetworkPosteriorFeatures
           : model.lda != nullptr ? kNetworkTransformedFeatures
                                  : kNetworkFeatures;
  }
  if (model.featureKinds != kRangedFeatures) return kTransformedFeatures;
  return model.fmmi != nullptr ? kPosteriorFeatures : kRangedTransformedFeatures;
}

// For streams of features. Returns null if the model can use them, else the text for the first
// mismatch found, which is a literal and needs no owner.
const char* AudioType::CheckAgainstAcMod(const FxNNConfig& model) const {
  if (!IsSamplingFrequencyCompatible(model.samplingFrequency)) {
    return "Inconsistency in an audiochain object. The sampling frequency of its input audio does "
           "not match the sampling frequency of the loaded acoustic model.";
  }
  // 0 means no extra component, 1 pitch and 2 relative pitch.
  if (model.extraOutput > 2) throw InternalError(0x8413d299);
  bool isComplete = true;
  std::size_t size = 0;
  // Collects the size along the way, though it is used only once all expected components were
  // found. Their order in the frame doesn't matter.
  const auto expect = [&](std::uint16_t kind) {
    const std::optional<Place> place = FindComponent(kind);
    if (place) size += place->Bytes();
    isComplete = isComplete && place;
  };
  if (model.extraOutput != 0) expect(model.extraOutput == 1 ? kPitch : kRelativePitch);
  expect(FeatureComponentOf(model));
  expect(kSpeechFlag);
  if (!isComplete) {
    return "Inconsistency in an audiochain object. It expected features as input audio format, but "
           "something else was given as input.";
  }
  // Identities are compared only for the stages that the model has; what the record says about
  // others is ignored.
  if (model.lda != nullptr && model.ldaIdentity != record_.ldaIdentity) {
    return "Inconsistency in an audiochain object. Its input audio features are not compatible "
           "with the loaded acoustic model. Check LDA matrix.";
  }
  if (model.fmmi != nullptr && model.fmmi->identity != record_.fmmiIdentity) {
    return "Inconsistency in an audiochain object. Its input audio features are not compatible "
           "with the loaded acoustic model. Check FMMI data.";
  }
  if (model.network != nullptr && model.network->net.info().identity != record_.networkIdentity) {
    return "Inconsistency in an audiochain object. Its input audio features are not compatible "
           "with the loaded acoustic model. Check NN data.";
  }
  if (!IsFrameShiftCompatible(model.frameShift)) {
    return "Inconsistency in an audiochain object. Its input audio features are not compatible "
           "with the loaded acoustic model. Check frame-shift.";
  }
  // All kinds are right at this point, so a different size is an internal error and not a mismatch
  // to tell the user about.
  if (size != model.featureFrameBytes) throw InternalError(0x7de650b8);
  return nullptr;
}

// The counterpart of CheckAgainstAcMod() for streams of samples. No value means that the stream
// fits. The text is built here, as it names both rates, and so it is returned by value.
std::optional<std::string> AudioType::CheckSamplingFrequency(std::uint32_t modelFrequency) const {
  if (!IsMonoSampleStream()) {
    return "Inconsistency in an audiochain object. It expected samples as input audio format, but "
           "something else was given as input.";
  }
  if (IsSamplingFrequencyCompatible(modelFrequency)) return std::nullopt;
  return "Inconsistency in an audiochain object. The sampling frequency of its input audio does "
         "not "
         "match the sampling frequency of the loaded acoustic model. Input sampling frequency: " +
         std::to_string(record_.samplingFrequency) +
         "Hz, acoustic model sampling frequency: " + std::to_string(modelFrequency) + "Hz.";
}

void AudioType::CheckByteOrder() const {
  if (record_.byteOrder != kNativeByteOrder) throw InternalError(0x7de650ba);
}

// Converts a frame in place, value by value, as the element size decides how bytes are swapped.
// REQUIRES: the frame holds all components of the record, as its length isn't looked at. The
// record keeps its marker, so a second call would bring back the foreign order.
void AudioType::SwapFrameByteOrder(std::span<std::byte> frame) const {
  std::byte* at = frame.data();
  for (const AudioComponent& component : ComponentsOf(record_)) {
    for (std::uint32_t i = 0; i < component.count; ++i, at += component.elementBytes) {
      if (component.elementBytes == 2) {
        StoreLe(at, ToNative(LoadLe<std::uint16_t>(at), record_.byteOrder));
      } else if (component.elementBytes == 4) {
        // Single bytes have no order and are stepped over. Any other size is an error, raised when
        // its component is reached, with the ones before it already converted.
        StoreLe(at, ToNative(LoadLe<std::uint32_t>(at), record_.byteOrder));
      } else if (component.elementBytes != 1) {
        throw InternalError(0x7de650c4);
      }
    }
  }
}

}  // namespace tessal

// What flows along an audio chain: at which rate, and how one frame is laid out.
//
// A frame is a list of components laid one after the other: samples, values that came with them, or
// features. The type also names the transforms that made the features, so that a consumer can tell
// whether they suit its acoustic model.
//
// An AudioType is a value: blocks copy what they are given. Its record goes into archives and
// shared memory as it lies, in the byte order of the machine that wrote it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <type_traits>

#include "tessal/platform/block_stream.h"
#include "tessal/platform/frame_timing.h"
#include "tessal/platform/logger.h"

namespace tessal {

struct FxNNConfig;  // frontend/fxnn_sections.h

// Kinds of components. What a front end makes has the names of its features there.
enum AudioComponentKind : std::uint16_t {
  kNoComponent = 0,  // ends the list
  kSamples = 1,      // 16-bit PCM, all channels

  // Made by a front end. Of some there is a second kind, for models of kRangedFeatures.
  kTransformedFeatures = 2,
  kNormalisedFeatures = 3,
  kDeltaFeatures = 4,
  kCepstrum = 5,
  kCepstrumOfLayout0 = 6,  // of the bands
  kCepstrumOfLayout1 = 7,
  kCepstrumOfLayout2 = 8,
  kCepstrumOfLayout3 = 9,
  kFoundSpeechProb = 10,
  kPitch = 11,
  kUnusedFeature = 12,
  kSignedSpeech = 13,  // the highest bit says that there is speech
  kSpeechFlag = 14,
  kBandChoice = 15,
  kPosteriorFeatures = 18,
  kRangedTransformedFeatures = 25,
  kRangedNormalisedFeatures = 26,
  kCleanBands = 27,
  kBands = 28,
  kDetectorState = 29,
  kBandLayout = 30,
  kRelativePitch = 31,
  kLatePitch = 32,
  kLateRelativePitch = 33,
  kNetworkFeatures = 34,
  kNetworkTransformedFeatures = 35,
  kNetworkPosteriorFeatures = 36,
  kDetectorInput = 40,
  kDetectorOutput = 41,

  // Given by hosts beside samples, or in their lowest bits.
  kSpeechProb = 16,
  kSamplesWithSpeechProb = 17,
  kSpeechProbV2 = 19,
  kSamplesWithSpeechProbV2 = 20,
  kFrameInfo = 21,
  kSamplesWithFrameInfo = 22,
  kSamplesWithSpeechProbV2AndFrameInfo = 23,
  kSideValue = 24,
  kSpeechProbV3 = 37,
  kFrameInfoV2 = 38,
  kSamplesWithSpeechProbV3AndFrameInfoV2 = 39,
};

struct AudioComponent {
  std::uint16_t kind;
  std::uint16_t elementBytes;
  std::uint16_t count;
  std::uint16_t reserved;

  std::size_t Bytes() const noexcept { return std::size_t{elementBytes} * count; }
  friend bool operator==(const AudioComponent&, const AudioComponent&) = default;
};

inline constexpr std::size_t kMaxAudioComponents = 10;
inline constexpr std::size_t kMaxAudioChannels = 16;

inline constexpr StreamType kAudioTypeStream = 0xacbf9fa7;

// The byte order of frames. Which bytes of a 32-bit word change places can be read off the values.
inline constexpr std::uint32_t kNativeByteOrder = 0x04030201;

struct AudioTypeRecord {
  std::uint32_t samplingFrequency;
  std::uint32_t frameShift;  // samples
  std::uint32_t ldaIdentity;
  std::uint32_t fmmiIdentity;
  std::uint32_t networkIdentity;
  std::uint32_t flags;
  std::uint32_t upperBandLimit;  // Hz
  std::uint32_t largerFrameShiftAccepted;
  AudioComponent components[kMaxAudioComponents];
  std::uint32_t byteOrder;
  std::uint32_t nbrChannels;
  std::uint32_t channelTypes[kMaxAudioChannels];

  friend bool operator==(const AudioTypeRecord&, const AudioTypeRecord&) = default;
};
static_assert(sizeof(AudioTypeRecord) == 184 && std::is_trivially_copyable_v<AudioTypeRecord>);
static_assert(offsetof(AudioTypeRecord, components) == 32);
static_assert(offsetof(AudioTypeRecord, byteOrder) == 112);
static_assert(offsetof(AudioTypeRecord, channelTypes) == 120);

// Which component has the features that a model reads.
std::uint16_t FeatureComponentOf(const FxNNConfig& model) noexcept;

// Setters that build a type work on an empty one only; SetPCM16 and SetMultiChannelPCM16 also
// accept the values that are set already. All of them build and check a new record before they take
// it over: a refused call changes nothing.
class AudioType {
 public:
  // Empty: one channel, no components.
  AudioType() noexcept { Reset(); }
  void Reset() noexcept;

  bool HasFormat() const noexcept { return record_.components[0].kind != kNoComponent; }
  const AudioTypeRecord& record() const noexcept { return record_; }

  void SetPCM16(std::uint32_t samplingFrequency, std::uint32_t frameShiftMs);
  void SetMultiChannelPCM16(std::uint32_t samplingFrequency, std::uint32_t frameShiftMs,
                            std::span<const std::uint32_t> channelTypes);
  // From a block that describes audio with values beside its samples. What it uses goes to `logger`
  // (null: nowhere).
  void SetSSEAudioTypeData(std::span<const std::byte> data, EventLogger* logger);
  // For an empty type.
  void SetRecord(const AudioTypeRecord& record);
  // At any time. REQUIRES: bytes of a record; an InternalError for fewer.
  void SetRecordChecked(std::span<const std::byte> record);
  void LoadArchive(Ref<RandomReader> stream, MemoryResource* resource);
  void Archive(BlockStreamWriter& writer) const;

  // These change a type at any time.
  void SetSamplingFrequency(std::uint32_t hz) noexcept { record_.samplingFrequency = hz; }
  void SetUpperBandLimit(std::uint32_t hz) noexcept;
  void SetFrameShift(std::uint16_t samples);
  void SetFrameShiftMs(std::uint16_t ms);
  void SetNativeByteOrder() noexcept { record_.byteOrder = kNativeByteOrder; }

  std::uint32_t GetSamplingFrequency() const noexcept { return record_.samplingFrequency; }
  // 8000, 11025 or 16000 for what lies within half a percent of them.
  std::uint32_t GetNominalSamplingFrequency() const noexcept;
  std::uint32_t GetUpperBandLimit() const noexcept { return record_.upperBandLimit; }
  std::span<const std::uint32_t> GetChannelTypes() const noexcept {
    return {record_.channelTypes, record_.nbrChannels};
  }
  std::uint16_t GetFrameShift() const noexcept {
    return static_cast<std::uint16_t>(record_.frameShift);
  }
  std::uint32_t GetFrameShiftMs() const noexcept { return Timing().SamplesToMs(GetFrameShift()); }
  // 0: no format.
  std::uint16_t GetFrameSizeBytes() const noexcept { return frameSize_; }
  // For all that converts between frames, samples and milliseconds.
  FrameTiming Timing() const noexcept { return {record_.samplingFrequency, GetFrameShift()}; }
  bool HasFlag() const noexcept { return record_.flags != 0; }

  // Where a component lies in a frame.
  struct Place {
    std::size_t offset = 0;
    std::size_t count = 0;
    std::size_t elementBytes = 0;
    std::size_t Bytes() const noexcept { return count * elementBytes; }
  };
  std::optional<Place> FindComponent(std::uint16_t kind) const noexcept;

  // Within half a percent of this type's own frequency.
  bool IsSamplingFrequencyCompatible(std::uint32_t hz) const noexcept;
  bool IsFrameShiftCompatible(std::uint32_t samples) const noexcept;
  bool IsSampleStream() const noexcept;      // samples, perhaps with side values
  bool IsSampleOnlyStream() const noexcept;  // nothing but samples
  bool IsMonoSampleStream() const noexcept;

  // Why features of this type don't suit a model; null when they do.
  const char* CheckAgainstAcMod(const FxNNConfig& model) const;
  // Why this audio doesn't suit a model of that frequency.
  std::optional<std::string> CheckSamplingFrequency(std::uint32_t modelFrequency) const;

  // Throws an InternalError (0x7de650ba) for frames in a foreign byte order.
  void CheckByteOrder() const;
  // Turns one frame into native byte order. REQUIRES: frame.size() == GetFrameSizeBytes().
  void SwapFrameByteOrder(std::span<std::byte> frame) const;

  friend bool operator==(const AudioType&, const AudioType&) = default;

 private:
  void SetSamples(std::uint32_t samplingFrequency, std::uint32_t frameShiftMs,
                  std::span<const std::uint32_t> channelTypes, std::uint32_t site);
  void Install(const AudioTypeRecord& record);

  AudioTypeRecord record_;
  std::uint16_t frameSize_;
};

}  // namespace tessal

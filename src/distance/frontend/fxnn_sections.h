// The front-end configuration of an acoustic model: for which features it was trained, and the
// tables and the network that make them.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>

#include "distance/frontend/config_sections.h"
#include "platform/block_stream.h"
#include "platform/memory.h"
#include "platform/ref.h"

namespace tessal {

inline constexpr StreamType BINBLOCKFXNN_STREAMTYPE = 0x3b344dfd;

// Its sections, beside those of config_sections.h. All but the first may be absent.
inline constexpr SectionId kFrontEndConfigSection = 0x10180410;
inline constexpr SectionId kLdaSection = 0x10180300;
inline constexpr SectionId kFmmiSection = 0x4e6a7b18;
inline constexpr SectionId kNetworkInputSection = 0x531967ba;
inline constexpr SectionId kNetworkWithInputSection = 0x204ab3d0;

// A linear transform of feature vectors (LDA).
class LdaMatrix final : public SharedRefCounted {
 public:
  explicit LdaMatrix(Buffer section);

  std::uint16_t rows = 0, columns = 0;
  std::uint16_t head2 = 0, head3 = 0;     // kept as stored
  std::span<const std::uint16_t> values;  // rows * columns

 private:
  Buffer section_;
};

// Data of a discriminatively trained feature transform (FMMI): counts, seven arrays whose sizes
// follow from them, and an identity.
class FmmiData final : public SharedRefCounted {
 public:
  explicit FmmiData(Section section);

  std::uint16_t a = 0, b = 0, c = 0, d = 0, e = 0, f = 0;
  std::uint16_t g = 0, h[5] = {};         // kept as stored
  std::span<const std::uint8_t> array1;   // a * b
  std::span<const std::uint8_t> array2;   // a * b
  std::span<const std::uint16_t> array3;  // a * b
  std::span<const std::uint32_t> array4;  // b
  std::span<const std::uint16_t> array5;  // a * e
  std::span<const std::uint8_t> array6;   // b * ceil((a + 1) * f * c * a / 8)
  std::span<const std::uint16_t> array7;  // a * c * d
  std::uint32_t identity = 0;

 private:
  Section section_;
};

// How the network is fed: it sees a window of frames and gives one output frame.
class NetworkInputInfo final : public SharedRefCounted {
 public:
  std::uint32_t valuesPerFrame = 0;
  std::uint32_t leftContext = 0, rightContext = 0;  // frames
  std::uint32_t nbrOutputs = 0;
  std::uint32_t format = 0;  // 0, or 2: each frame ends with two bytes of an extra output
  std::uint32_t scale = 0;   // unit of the measure of change between outputs
  std::uint32_t wideOutput = 0;
  std::span<const std::uint32_t> selection;  // the input values that are used; empty: the usual
  Buffer storage;                            // where the selection lies
};

// What a front end must do for the model. Sections that the model lacks are null.
struct FxNNConfig {
  std::uint32_t samplingFrequency = 0;         // Hz, never 0
  std::uint32_t frameShift = 0;                // samples
  std::uint32_t largerFrameShiftAccepted = 0;  // 1: features with a larger shift will do
  std::uint32_t featureFrameBytes = 0;
  std::uint32_t extraOutput = 0;   // 0: none, 1: of kind 11, 2: of kind 31; also a bit set
  std::uint32_t noiseMode = 0;     // how the spectrum treats noise: 1 to 6
  std::uint32_t featureKinds = 0;  // what features the model reads, a bit set: 1, 2, 4; merged 3, 6
  // 1 when this was merged from configurations that differ in their network, LDA or FMMI data, and
  // so has none.
  std::uint32_t networkDiffers = 0;
  std::uint32_t ldaDiffers = 0;
  std::uint32_t fmmiDiffers = 0;
  std::uint32_t ldaIdentity = 0;  // 0 without a matrix

  Ref<const LdaMatrix> lda;
  Ref<const WarpSelectorSection> warpSelector;
  Ref<const FmmiData> fmmi;
  Ref<const CodebookSection> codebook;
  Ref<const NeuralNetSection> network;
  Ref<const NetworkInputInfo> networkInput;
};

// A configuration that clients share.
class FxNNDescriptor final : public SharedRefCounted, public FxNNConfig {
 public:
  explicit FxNNDescriptor(FxNNConfig config) : FxNNConfig(std::move(config)) {}
};

// Holds the current configuration. Clients that keep a descriptor see it unchanged, whatever is
// merged into the holder afterwards; only SetRate writes in place.
//
// Reading, fetching and copying are safe from several threads at once; Merge and SetRate are for
// the one thread that owns the holder, never for the holder inside a shared model: change a copy.
class FxNNSections final : public SharedRefCounted {
 public:
  // Reads the sections of a model or of a stream of its own. Nothing of `stream` is kept.
  // Throws a VersionError, InternalError or DataError for what is damaged or unknown.
  static Ref<FxNNSections> FromStream(const BlockStreamReader& stream, MemoryResource* resource);
  // A holder of the same configuration; the sections themselves are shared.
  static Ref<FxNNSections> Copy(const FxNNSections& source, MemoryResource* resource);

  // Called through the two above.
  FxNNSections(Ref<FxNNDescriptor> descriptor, MemoryResource* resource)
      : descriptor_(std::move(descriptor)), resource_(resource) {}

  // Good until the next Merge, or the holder's end.
  const FxNNDescriptor& BorrowDescriptor() const noexcept { return *descriptor_; }
  // Good as long as it is held.
  Ref<const FxNNDescriptor> FetchDescriptor() const noexcept { return descriptor_; }

  std::uint32_t GetSamplingFrequency() const noexcept { return descriptor_->samplingFrequency; }
  // Rounded to the nearest.
  std::uint32_t GetFrameShiftMs() const noexcept;
  // Also sets the size of a frame to that of frameShift samples. Clients see it at once. ArgError
  // for a samplingFrequency of 0.
  void SetRate(std::uint32_t samplingFrequency, std::uint32_t frameShift);

  // Merges the other configuration into this one, so that features made for the result serve both:
  // what differs is dropped. False, and nothing changes, when no features can serve both.
  [[nodiscard]] bool Merge(const FxNNSections& other);

  // Writes the sections into `writer`, as a stream of their own when none has begun.
  void Archive(BlockStreamWriter& writer) const;

 private:
  Ref<FxNNDescriptor> descriptor_;
  MemoryResource* resource_;
};

}  // namespace tessal

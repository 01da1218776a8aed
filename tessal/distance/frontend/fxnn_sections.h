// The front-end configuration of an acoustic model: for which features it was trained, and the
// tables and the network that make them.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/memory.h"
#include "tessal/platform/ref.h"

namespace tessal {

inline constexpr StreamType BINBLOCKFXNN_STREAMTYPE = 0x3b344dfd;

// Its sections, beside those of config_sections.h. All but the first may be absent.
inline constexpr SectionId kFrontEndConfigSection = 0x10180410;
inline constexpr SectionId kLdaSection = 0x10180300;
inline constexpr SectionId kFmmiSection = 0x4e6a7b18;
inline constexpr SectionId kNetworkInputSection = 0x531967ba;
inline constexpr SectionId kNetworkWithInputSection = 0x204ab3d0;

// A linear transform of feature vectors (LDA). Output o is
//
//     (((sum of values[o][i] * input[i]) >> firstShift) + values[o][columns - 1]) >> secondShift
class LdaMatrix final : public SharedRefCounted {
 public:
  explicit LdaMatrix(Buffer section);

  std::uint16_t rows = 0;     // outputs
  std::uint16_t columns = 0;  // for each output: the weights of the inputs, and a bias
  std::uint16_t firstShift = 0, secondShift = 0;
  std::span<const std::int16_t> values;  // rows * columns

 private:
  Buffer section_;
};

// Data of a discriminatively trained feature transform (FMMI). It adds to a frame what the
// Gaussians near it tell about it: the difference from each of them goes through a matrix of its
// own, and the result is spread over the frames around. The elements of the matrices are numbers of
// levels; each value of a frame has levels of its own, which all Gaussians share.
class FmmiData final : public SharedRefCounted {
 public:
  explicit FmmiData(Section section);

  std::uint16_t valuesPerFrame = 0;
  std::uint16_t nbrGaussians = 0;
  std::uint16_t projections = 0;    // for each value
  std::uint16_t contextLength = 0;  // frames
  std::uint16_t nbrLevels = 0;
  std::uint16_t bitsPerElement = 0;

  std::span<const std::uint8_t> means;        // valuesPerFrame for each Gaussian, as the next two
  std::span<const std::uint8_t> precisions;   // weights of squared distances
  std::span<const std::uint16_t> scales;      // of differences
  std::span<const std::uint32_t> constants;   // of each Gaussian: where its distance begins
  std::span<const std::int16_t> levels;       // nbrLevels for each value
  std::span<const std::uint8_t> matrices;     // all that is stored, see MatrixRowBytes
  std::span<const std::int16_t> timeWeights;  // [frame][value][projection]
  // The element types of means, precisions, scales, constants, levels and timeWeights.
  std::uint16_t typeCodes[6] = {};
  std::uint32_t identity = 0;

  // Bytes of a row: valuesPerFrame + 1 elements. Each Gaussian has a row for every value and
  // projection. Where rows end in the middle of a byte or pair, `matrices` may be too short for
  // that: whoever reads it has to check.
  std::size_t MatrixRowBytes() const noexcept {
    const std::size_t bytes = (std::size_t{bitsPerElement} * (valuesPerFrame + 1u) + 7) / 8;
    return bitsPerElement == 2 ? (bytes + 1) / 2 * 2 : bytes;
  }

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

// How features are made, as a bit. A model has one; merged descriptions may have two.
enum FeatureKind : std::uint32_t {
  kPlainFeatures = 1,   // energies are normalised like all other values
  kRangedFeatures = 2,  // they are told within their range in the utterance
  kFixedFeatures = 4,   // the same, and the bands never follow the speaker
};

// What a front end must do for the model. Sections that the model lacks are null.
struct FxNNConfig {
  std::uint32_t samplingFrequency = 0;         // Hz, never 0
  std::uint32_t frameShift = 0;                // samples
  std::uint32_t largerFrameShiftAccepted = 0;  // 1: features with a larger shift will do
  std::uint32_t featureFrameBytes = 0;
  std::uint32_t extraOutput = 0;   // 0: none, 1: the pitch, 2: the relative pitch; also a bit set
  std::uint32_t noiseMode = 0;     // how the spectrum treats noise: 1 to 6
  std::uint32_t featureKinds = 0;  // a set of FeatureKind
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

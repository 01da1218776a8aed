// Configuration sections: the constant tables that signal-processing modules work with.
//
// Each kind of section is a class that holds the section's bytes and shows them as named fields and
// spans. Its constructor checks every size and index; afterwards it never changes and is shared by
// references. The spans are good as long as one is held. The stored layouts are described in
// config_sections.cc.
//
//     auto codebook = ReadSection<CodebookSection>(source, kCodebookSection, 0, resource);
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/platform/memory.h"
#include "tessal/platform/neural_net.h"
#include "tessal/platform/ref.h"

namespace tessal {

inline constexpr SectionId kCodebookSection = 0x6100fb3c;
inline constexpr SectionId kWarpSelectorSection = 0x10180b00;
inline constexpr SectionId kNeuralNetSection = 0x50143210;

// From where sections are read: a stream, or configuration data of another form.
class SectionSource {
 public:
  virtual ~SectionSource() = default;
  // Section `key` of `id`, in memory of its own. Throws a DataError when there is none, a
  // VersionError when its version is not accepted.
  virtual Section FetchSection(SectionId id, std::uint32_t key, StreamVersion accepted) const = 0;
};

// The sections of a stream; `key` is the index among those of the same id.
class StreamSectionSource final : public SectionSource {
 public:
  // `stream` must outlive this.
  explicit StreamSectionSource(const BlockStreamReader& stream) : stream_(stream) {}
  Section FetchSection(SectionId id, std::uint32_t key, StreamVersion accepted) const override;

 private:
  const BlockStreamReader& stream_;
};

// The base of all kinds.
class ConfigSection : public SharedRefCounted {
 protected:
  explicit ConfigSection(Section section) : section_(std::move(section)) {}
  const Section& section() const noexcept { return section_; }

 private:
  Section section_;
};

// Reads a section of the kind `T`. Throws what the source throws, and a DataError when the section
// is damaged.
template <class T>
Ref<const T> ReadSection(const SectionSource& source, SectionId id, std::uint32_t key,
                         MemoryResource* resource) {
  return MakeRef<T>(resource, source.FetchSection(id, key, T::kVersion), resource);
}

// The kinds, as modules name them when they ask for a section.
enum class SectionReaderType : std::uint32_t {
  AnalysisWindow = 0xbf9880dc,
  NeuralNet = 0xc0439876,
  WarpSelector = 0xc0881973,
  Codebook = 0xc118d8f6,
  PriorStatistics = 0xc14ae0a6,
};

// Reads a section of the kind `type`; the object is of the class of this kind. An unknown kind is
// an InternalError, 0xbf997be4.
Ref<const ConfigSection> ReadSectionOfType(SectionReaderType type, const SectionSource& source,
                                           SectionId id, std::uint32_t key,
                                           MemoryResource* resource);

// A trained codebook of spectral shapes. Each codeword is a row of differences between neighbouring
// channels, to be shifted left. There are two codebooks: a full one, to be searched whole, and a
// clustered one, where a search looks at the cluster centres first.
class CodebookSection final : public ConfigSection {
 public:
  static constexpr StreamVersion kVersion = 0x10000;

  CodebookSection(Section section, MemoryResource* resource);
  void WriteSection(BlockStreamWriter& writer, MemoryResource* resource) const;

  std::uint16_t rowSize = 0;  // differences of a codeword
  std::uint16_t clusteredShift = 0;
  std::uint16_t centreShift = 0;
  std::uint16_t fullShift = 0;
  std::span<const std::int8_t> clusteredRows;  // codeword by codeword
  std::span<const std::int8_t> centreRows;     // one for each cluster
  std::span<const std::int8_t> fullRows;
  std::pmr::vector<std::span<const std::uint16_t>> members;  // of each cluster: clustered codewords
  std::uint8_t selectorThreshold = 0;  // up to this selector value the full codebook is used
  std::uint32_t identity = 0;
};

// What chooses a speaker's frequency warping: a coarse and a fine codebook of spectra and, for each
// input and warp class, a score for every codeword.
class WarpSelectorSection final : public ConfigSection {
 public:
  static constexpr StreamVersion kVersion = 0x10100;
  static constexpr std::size_t kMaxInputs = 4;
  static constexpr std::size_t kMaxClasses = 4;

  WarpSelectorSection(Section section, MemoryResource* resource);
  void WriteSection(BlockStreamWriter& writer, MemoryResource* resource) const;

  std::uint16_t defaultClass = 0;
  std::uint16_t nbrFineWords = 0;  // 0: the section holds nothing else
  std::uint16_t nbrCoarseWords = 0;
  std::uint16_t dimension = 0;
  std::span<const std::int16_t> fineWords;                      // rows of `dimension` values
  std::span<const std::int16_t> coarseWords;                    // rows of `dimension` values
  std::pmr::vector<std::span<const std::uint16_t>> candidates;  // fine words near each coarse one
  std::pmr::vector<std::int16_t> initialMean;  // `dimension` values; empty: no mean is subtracted
  std::uint8_t minSpread = 50;
  std::uint8_t class8Bonus = 0;
  std::uint16_t class8Initial = 0;

  // Score tables: one byte for each fine word, then one for each coarse word.
  std::uint16_t nbrInputs = 0;
  std::uint16_t nbrClasses = 0;
  std::uint16_t inputCodes[kMaxInputs] = {};
  std::uint16_t classCodes[kMaxClasses] = {};
  std::span<const std::uint8_t> scores[kMaxInputs][kMaxClasses];
  std::uint32_t identity = 0;  // the first bytes of the first table
};

// The statistics with which the normalisation of features starts.
class PriorStatisticsSection final : public ConfigSection {
 public:
  static constexpr StreamVersion kVersion = 0x10000;

  PriorStatisticsSection(Section section, MemoryResource* resource);

  std::span<const std::int16_t> means;           // one for each dimension
  std::span<const std::uint32_t> secondMoments;  // one for each dimension
  // Numbers of dimensions.
  std::span<const std::uint16_t> staticDimensions;
  std::span<const std::uint16_t> firstDerivatives;
  std::span<const std::uint16_t> secondDerivatives;
};

class AnalysisWindowSection final : public ConfigSection {
 public:
  static constexpr StreamVersion kVersion = 0x10000;

  AnalysisWindowSection(Section section, MemoryResource* resource);

  std::span<const std::int16_t> values;
};

class NeuralNetSection final : public ConfigSection {
 public:
  static constexpr StreamVersion kVersion = 0x10000;

  NeuralNetSection(Section section, MemoryResource* resource);
  void WriteSection(BlockStreamWriter& writer) const;

  const NeuralNet net;
};

}  // namespace tessal

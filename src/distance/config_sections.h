// Configuration sections: the constant tables that signal-processing modules work with.
//
// Each kind of section is a class that holds the section's bytes and shows them as named fields and
// spans. It is made by Read, which checks every size, never changes afterwards, and is shared by
// references; its spans are good as long as one is held. The stored layouts are described in
// config_sections.cc.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "platform/block_stream.h"
#include "platform/memory.h"
#include "platform/neural_net.h"
#include "platform/ref.h"

namespace tessal {

inline constexpr SectionId kCodebookSection = 0x6100fb3c;
inline constexpr SectionId kWarpSelectorSection = 0x10180b00;
inline constexpr SectionId kNeuralNetSection = 0x50143210;

// From where sections are read: a stream, or configuration data of another form.
class SectionSource {
 public:
  virtual ~SectionSource() = default;
  // Section `key` of `id` in memory of its own. Nothing when there is none; a VersionError when its
  // version is not accepted.
  virtual std::optional<Section> FetchSection(SectionId id, std::uint32_t key,
                                              StreamVersion accepted) const = 0;
};

// The sections of a stream, which must outlive this.
class StreamSectionSource final : public SectionSource {
 public:
  explicit StreamSectionSource(const BlockStreamReader& stream) : stream_(stream) {}
  std::optional<Section> FetchSection(SectionId id, std::uint32_t key,
                                      StreamVersion accepted) const override;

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

// A trained codebook of filter-bank shapes: each codeword is a row of differences between adjacent
// channels. Codewords are clustered, so that a search looks at the cluster centres first.
class CodebookSection final : public ConfigSection {
 public:
  explicit CodebookSection(Section section, MemoryResource* resource);
  static Ref<const CodebookSection> Read(const SectionSource& source, SectionId id,
                                         std::uint32_t key, MemoryResource* resource);

  std::uint16_t rowSize = 0;  // differences in a row
  std::uint16_t nbrClusteredRows = 0;
  std::uint16_t nbrClusters = 0;
  std::uint16_t nbrRows = 0;
  std::uint16_t clusteredShift = 0;
  std::uint16_t centreShift = 0;
  std::uint16_t shift = 0;
  std::span<const std::uint16_t> memberCounts;                   // one for each cluster
  std::pmr::vector<std::span<const std::uint16_t>> members;      // codeword numbers, by cluster
  std::span<const std::int8_t> clusteredRows, centreRows, rows;  // rowSize values each
  std::uint8_t selectorThreshold = 0;
  std::uint32_t identity = 0;
};

// What chooses a speaker's frequency warping: two codebooks of spectra (a coarse and a fine one)
// and, for each input and warp class, a score for every codeword.
class WarpSelectorSection final : public ConfigSection {
 public:
  static constexpr std::size_t kMaxGroups = 4;
  static constexpr std::size_t kMaxRecords = 4;

  explicit WarpSelectorSection(Section section, MemoryResource* resource);
  static Ref<const WarpSelectorSection> Read(const SectionSource& source, SectionId id,
                                             std::uint32_t key, MemoryResource* resource);

  std::uint32_t identity = 0;  // the first bytes of the first record
  std::uint16_t defaultClass = 0;
  std::uint16_t nbrFineWords = 0;  // 0: the section holds nothing else
  std::uint16_t nbrCoarseWords = 0;
  std::uint16_t dimension = 0;
  std::span<const std::int16_t> fineWords, coarseWords;         // rows of `dimension` values
  std::span<const std::uint16_t> candidateCounts;               // one for each coarse word
  std::pmr::vector<std::span<const std::uint16_t>> candidates;  // fine words, by coarse word
  std::span<const std::int16_t> initialMean;                    // `dimension` values, or none
  std::uint8_t minSpread = 50;
  std::uint8_t class8Bonus = 0;
  std::uint16_t class8Initial = 0;
  std::uint16_t nbrRecords = 0;  // in each group
  std::uint16_t nbrGroups = 0;
  std::uint16_t recordIndexes[kMaxRecords] = {};  // the same in each group
  std::uint16_t groupKeys[kMaxGroups] = {};
  // One byte for each fine, then each coarse word.
  std::span<const std::uint8_t> records[kMaxGroups][kMaxRecords];
};

// The statistics with which the normalisation of features starts.
class PriorStatisticsSection final : public ConfigSection {
 public:
  explicit PriorStatisticsSection(Section section);
  static Ref<const PriorStatisticsSection> Read(const SectionSource& source, SectionId id,
                                                std::uint32_t key, MemoryResource* resource);

  std::span<const std::int16_t> means;           // one for each dimension
  std::span<const std::uint32_t> secondMoments;  // one for each dimension
  std::span<const std::uint16_t> staticDimensions, firstDerivatives, secondDerivatives;
};

class AnalysisWindowSection final : public ConfigSection {
 public:
  explicit AnalysisWindowSection(Section section);
  static Ref<const AnalysisWindowSection> Read(const SectionSource& source, SectionId id,
                                               std::uint32_t key, MemoryResource* resource);

  std::span<const std::int16_t> values;
};

class NeuralNetSection final : public ConfigSection {
 public:
  explicit NeuralNetSection(Section section, MemoryResource* resource);
  static Ref<const NeuralNetSection> Read(const SectionSource& source, SectionId id,
                                          std::uint32_t key, MemoryResource* resource);

  NeuralNet net;
};

}  // namespace tessal

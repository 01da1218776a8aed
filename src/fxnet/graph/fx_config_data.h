// The constant data that front ends and back ends work with: windows, statistics, codebooks.
//
// A block stream. For each kind of graph and each rate that it supports it has a section, which is
// a stream again; in that, each module finds its own section by an id that the tables of the graph
// tell. testing/fx_config_builder.h writes such data.
#pragma once

#include <cstdint>
#include <optional>

#include "distance/frontend/config_sections.h"
#include "fxnet/graph/fx_params.h"
#include "platform/block_stream.h"

namespace tessal {

enum class FxGraphKind : std::uint8_t { FrontEnd, BackEnd };

// The section with the data of a graph.
constexpr SectionId ConfigSectionOf(FxGraphKind kind, FxRate rate) noexcept {
  return 0xbf733f12 + 3 * static_cast<SectionId>(kind) + static_cast<SectionId>(rate);
}

class FxConfigData {
 public:
  static constexpr StreamType kStreamType = 0xbf733f10;
  static constexpr StreamVersion kVersion = 0x10000;

  // Throws a DataError or a VersionError for anything else.
  FxConfigData(Ref<RandomReader> source, MemoryResource* resource);

  bool Has(FxGraphKind kind, FxRate rate) const noexcept {
    return stream_.HasSection(ConfigSectionOf(kind, rate));
  }
  // Nothing when the rate isn't supported.
  std::optional<BlockStreamReader> Open(FxGraphKind kind, FxRate rate) const {
    return stream_.OpenSubStream(ConfigSectionOf(kind, rate), 0);
  }
  MemoryResource* resource() const noexcept { return resource_; }

 private:
  BlockStreamReader stream_;
  MemoryResource* resource_;
};

// Reads the section of a module; null when there is none.
template <class T>
Ref<const T> ReadOptionalSection(const BlockStreamReader& stream, SectionId id,
                                 MemoryResource* resource) {
  if (!stream.HasSection(id)) return {};
  return ReadSection<T>(StreamSectionSource(stream), id, 0, resource);
}

}  // namespace tessal

// The tables with which graphs are made: trained once, the same for all acoustic models.
#pragma once

#include <cstdint>
#include <optional>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/fxnet/graph/fx_rate.h"

namespace tessal {

inline constexpr StreamType kFxConfigStream = 0xbf733f00;
inline constexpr StreamVersion kFxConfigVersion = 0x10000;

enum class FxGraphKind : std::uint8_t { FrontEnd, BackEnd };

// For one sampling rate. What is null isn't there; only codebook, warp selector and detector may
// be.
struct FxConfigData {
  Ref<const AnalysisWindowSection> window;
  Ref<const PriorStatisticsSection> priors;  // of features with their derivatives
  Ref<const CodebookSection> codebook;
  Ref<const WarpSelectorSection> warpSelector;
  Ref<const NeuralNetSection> detector;  // of speech

  // Where the tables stand in the data of a rate.
  static constexpr SectionId kWindow = 0xc0026dde;
  static constexpr SectionId kPriors = 0xc14a8ce3;
  static constexpr SectionId kCodebook = 0xc1170efd;
  static constexpr SectionId kWarpSelector = 0xc085236a;
  static constexpr SectionId kDetector = 0xc0391b46;
  static constexpr SectionId RateSection(FxRate rate,
                                         FxGraphKind kind = FxGraphKind::FrontEnd) noexcept {
    return 0xbf733f12 + 3 * static_cast<std::uint32_t>(kind) + static_cast<std::uint32_t>(rate);
  }

  // Nothing when the data lack the rate. DataError when they lack a table that must be there: a
  // back end has priors only.
  static std::optional<FxConfigData> FromStream(const BlockStreamReader& stream, FxRate rate,
                                                MemoryResource* resource,
                                                FxGraphKind kind = FxGraphKind::FrontEnd);
};

}  // namespace tessal

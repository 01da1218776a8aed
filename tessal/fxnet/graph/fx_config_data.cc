/*
 * Opens the part of a stream that belongs to one rate and kind of graph and reads the tables found
 * there. A table that is absent leaves its reference null, and only at the end is it decided
 * whether that is an error.
 */
#include "tessal/fxnet/graph/fx_config_data.h"

#include "tessal/platform/error.h"

namespace tessal {

std::optional<FxConfigData> FxConfigData::FromStream(const BlockStreamReader& stream, FxRate rate,
                                                     MemoryResource* resource, FxGraphKind kind) {
  stream.CheckType(kFxConfigStream, kFxConfigVersion, "Not the tables of a front end");
  // The kind moves the section by 3 and the rate by 0 to 2: a back end at 16000 Hz has 0xbf733f12
  // + 3 + 2 = 0xbf733f17.
  const std::optional<BlockStreamReader> part = stream.OpenSubStream(RateSection(rate, kind), 0);
  if (!part) return std::nullopt;
  const StreamSectionSource source(*part);
  const auto read = [&]<class T>(Ref<const T>& to, SectionId id) {
    if (part->HasSection(id)) to = ReadSection<T>(source, id, 0, resource);
  };
  FxConfigData data;
  read(data.window, kWindow);
  read(data.priors, kPriors);
  read(data.codebook, kCodebook);
  read(data.warpSelector, kWarpSelector);
  read(data.detector, kDetector);
  if (!data.priors || (kind == FxGraphKind::FrontEnd && !data.window)) {
    throw DataError("The tables of the front end are incomplete");
  }
  return data;
}

}  // namespace tessal

/*
 * Opens the configuration stream and checks its type and version before anything can be read from
 * it.
 */
#include "fxnet/graph/fx_config_data.h"

#include <utility>

namespace tessal {

FxConfigData::FxConfigData(Ref<RandomReader> source, MemoryResource* resource)
    : stream_(std::move(source), resource), resource_(resource) {
  stream_.CheckType(kStreamType, kVersion, "invalid ASR configuration data");
}

}  // namespace tessal

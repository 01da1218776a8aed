// Describes the stream of an acoustic model without loading it.
#pragma once

#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/model/stream_info.h"

namespace tessal {

// Reads the texts that describe a model from its stream. versionText stays empty: only a loaded
// model has one. Throws a DataError when a section is missing.
AcModLanguageInfo ReadLanguageInfo(const BlockStreamReader& stream, MemoryResource* resource);

// The model's stream; its texts can be read whatever its version.
class AcModStreamInfo final : public ConfigStreamInfo {
 public:
  using ConfigStreamInfo::ConfigStreamInfo;

  VersionInfo GetVersion() const override { return VersionFor(0x10600); }
  AcModLanguageInfo FetchLanguageInfo() const { return ReadLanguageInfo(stream(), resource()); }

 private:
  void AddParams(ParamDB& params) const override;
};

}  // namespace tessal

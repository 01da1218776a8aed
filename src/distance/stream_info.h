// Descriptions of stored streams: what a stream holds and whether this engine can read it, without
// loading the object.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <string>
#include <vector>

#include "platform/block_stream.h"
#include "platform/config.h"
#include "platform/memory.h"
#include "platform/ref.h"

namespace tessal {

// Describes any stream; the base of the descriptions of known ones.
class StreamInfo : public RefCounted {
 public:
  explicit StreamInfo(BlockStreamReader stream, MemoryResource* resource)
      : stream_(std::move(stream)), resource_(resource) {}

  struct VersionInfo {
    StreamVersion version = 0;
    bool accepted = false;  // this engine can read it
  };
  struct StoredDependency {
    StreamType type;
    std::pmr::string identity;
  };

  StreamType GetType() const noexcept { return stream_.Type(); }
  virtual VersionInfo GetVersion() const { return {stream_.Version(), true}; }
  virtual std::uint16_t GetNbrSections() const {
    return static_cast<std::uint16_t>(stream_.NbrSections());
  }
  std::pmr::vector<StoredDependency> FetchDependencies() const;

  // The parameters stored in the stream; null for streams without any. Throws when they are
  // damaged.
  virtual IConfig* Config() { return nullptr; }

  // Writes the stream again, with its parameters as they are now.
  virtual void Archive(OutputStream& out);

 protected:
  VersionInfo VersionFor(StreamVersion accepted) const noexcept {
    return {stream_.Version(), IsVersionAccepted(stream_.Version(), accepted)};
  }
  const BlockStreamReader& stream() const noexcept { return stream_; }
  MemoryResource* resource() const noexcept { return resource_; }

 private:
  BlockStreamReader stream_;
  MemoryResource* resource_;
};

}  // namespace tessal

// Descriptions of stored streams: what a stream holds and whether this engine can read it, without
// loading the object. AsrStreamInfoFactory makes the right one.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <string>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/platform/config.h"
#include "tessal/platform/memory.h"
#include "tessal/platform/ref.h"

namespace tessal {

// Describes any stream; the base of the descriptions of known ones.
class StreamInfo : public RefCounted {
 public:
  StreamInfo(BlockStreamReader stream, MemoryResource* resource)
      : stream_(std::move(stream)), resource_(resource) {}

  struct VersionInfo {
    StreamVersion version;
    bool accepted;  // this engine can read it
  };
  struct StoredDependency {
    StreamType type;
    std::pmr::string identity;
  };

  StreamType GetType() const noexcept { return stream_.Type(); }
  virtual VersionInfo GetVersion() const { return {stream_.Version(), true}; }
  // The sections of the object itself, as a stream of this kind has them when it is complete.
  virtual std::uint32_t GetNbrSections() const { return stream_.NbrSections(); }
  // What must be there for the object to be loaded.
  std::pmr::vector<StoredDependency> FetchDependencies() const;

  // The parameters of the stored object; null for objects without any. Throws a DataError when the
  // stored ones are damaged.
  virtual IConfig* BorrowConfig() { return nullptr; }

  // Writes the stream again: the sections as they are stored, but changed parameters in place of
  // the stored ones.
  void Archive(OutputStream& out);

 protected:
  struct ChangedSection {
    SectionId id;
    StreamVersion version;
    Buffer bytes;
  };
  // The section that Archive must not copy but write anew, if there is one.
  virtual std::optional<ChangedSection> FetchChangedSection() { return std::nullopt; }

  VersionInfo VersionFor(StreamVersion accepted) const noexcept {
    return {stream_.Version(), IsVersionAccepted(stream_.Version(), accepted)};
  }
  const BlockStreamReader& stream() const noexcept { return stream_; }
  MemoryResource* resource() const noexcept { return resource_; }

 private:
  BlockStreamReader stream_;
  MemoryResource* resource_;
};

// The description of an object with parameters. A host may change the public ones here; the stored
// object is not touched.
class ConfigStreamInfo : public StreamInfo {
 public:
  using StreamInfo::StreamInfo;

  IConfig* BorrowConfig() final { return &Params(); }

 protected:
  // Adds the parameters of the stored object to an empty database. Called once, when somebody asks
  // for them, so that a stream with damaged ones can still be described.
  virtual void AddParams(ParamDB& params) const = 0;
  // Acts on a change by the host.
  virtual void OnParamSet(ParamDB&, ParamId) const {}

  // Takes over the parameters that `stream` holds in section `id`; none when it has no such
  // section.
  static void LoadParams(const BlockStreamReader& stream, SectionId id, ParamDB& params);

  class StreamParams final : public ConfigObject {
   public:
    StreamParams(const ConfigStreamInfo& info, MemoryResource* resource)
        : ConfigObject(resource), info_(info) {
      info.AddParams(params_);
    }
    const ParamDB& params() const noexcept { return params_; }

   private:
    void OnParamSet(ParamId id) override { info_.OnParamSet(params_, id); }
    const ConfigStreamInfo& info_;
  };
  StreamParams& Params() {
    if (!params_) params_ = MakeOwned<StreamParams>(resource(), *this, resource());
    return *params_;
  }
  bool HasParams() const noexcept { return params_ != nullptr; }

 private:
  Owned<StreamParams> params_;
};

}  // namespace tessal

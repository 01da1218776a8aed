// Makes descriptions of the engine's stored objects, by their stream type.
#pragma once

#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/distance/model/stream_info.h"

namespace tessal {

inline constexpr StreamType BINBLOCKSPELLTREE_STREAMTYPE = 0x17ac8d77;
inline constexpr SectionId kSpellTreeParamsSection = 0x470d95c1;
inline constexpr StreamType BINBLOCKTABLECONTEXT_TYPE = 0x64741a36;
inline constexpr StreamVersion kTableStreamVersion = 0x20600;
inline constexpr StreamType kTreeCtxStream = 0x13497d2e;

// How many rows an interpretation has, and up to how many of them get one of their own.
inline constexpr ParamId kMaxRowsOfInterpretation = 0x75e9470c;
inline constexpr ParamId kMaxSingleRowInterpretations = 0x76d465de;
// Hosts can set them, both in tables and in their descriptions.
inline constexpr CtxParamDefault kTableParams[] = {
    {kMaxRowsOfInterpretation, 100, ParameterCheck_NonNegative},
    {kMaxSingleRowInterpretations, 0, ParameterCheck_NonNegative}};

class TableStreamInfo final : public CtxStreamInfo {
 public:
  using CtxStreamInfo::CtxStreamInfo;
  VersionInfo GetVersion() const override { return VersionFor(kTableStreamVersion); }

 private:
  void AddParams(ParamDB& params) const override {
    CtxStreamInfo::AddParams(params);
    SetChecks(params, kTableParams);
  }
  std::optional<ChangedSection> FetchChangedSection() override { return FetchChangedParams(); }
};

class SpellTreeStreamInfo final : public ConfigStreamInfo {
 public:
  using ConfigStreamInfo::ConfigStreamInfo;
  VersionInfo GetVersion() const override { return VersionFor(0x20000); }
  std::uint32_t GetNbrSections() const override { return 3; }

 private:
  void AddParams(ParamDB& params) const override;
};

class SpeakerProfileStreamInfo final : public StreamInfo {
 public:
  using StreamInfo::StreamInfo;
  VersionInfo GetVersion() const override { return VersionFor(0x10000); }
  std::uint32_t GetNbrSections() const override { return 5; }
};

// The front-end sections of a model, stored alone (fxnn_sections.h).
class FxNNStreamInfo final : public StreamInfo {
 public:
  using StreamInfo::StreamInfo;
  VersionInfo GetVersion() const override { return VersionFor(0x10500); }
  std::uint32_t GetNbrSections() const override;
};

// The format of stored audio.
class AudioTypeStreamInfo final : public StreamInfo {
 public:
  using StreamInfo::StreamInfo;
  VersionInfo GetVersion() const override { return VersionFor(0x10000); }
  std::uint32_t GetNbrSections() const override { return 1; }
};

class AsrStreamInfoFactory {
 public:
  // Descriptions take their memory from `resource`.
  explicit AsrStreamInfoFactory(MemoryResource* resource) : resource_(resource) {}

  // A stream of type 0 says nothing about itself and gets a plain description. Throws an ArgError
  // for a type that is none of this engine's.
  Ref<StreamInfo> CreateStreamInfo(BlockStreamReader stream) const;

  // Whether streams of `type` are this engine's.
  static bool IsSupportedType(StreamType type) noexcept;

 private:
  MemoryResource* resource_;
};

}  // namespace tessal

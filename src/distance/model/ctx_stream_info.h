// Descriptions of stored grammars (contexts). A host can read and change the parameters of a
// grammar here without loading it.
#pragma once

#include "distance/model/stream_info.h"

namespace tessal {

// Where a stored context keeps its parameters.
inline constexpr SectionId BINBLOCKCTX_SECTIONID_PARAMS = 0x196c1739;

// Parameters that every context has. Their factory settings and checks stand below.

// How many places in the network a search keeps at a frame. Grammars compute it from their size.
inline constexpr ParamId ZR_CTX_PARAM_MAXACTIVE = 0x154d5340;
// How many sentences a result has, and how many a second search may choose from. A grammar with a
// table in its slots has at least 50 of them looked through, also when the second one says less.
inline constexpr ParamId ZR_CTX_PARAM_MAXNBEST = 0x154d53ee;
inline constexpr ParamId ZR_CTX_PARAM_MAXNBEST_SECONDPASS = 0x154d5443;
// So many ms of silence behind a complete sentence end a search; 0: none do.
inline constexpr ParamId ZR_CTX_PARAM_MAXDURATION = 0x16ef5416;
// So many ms of silence, as the front end hears it, end an utterance; 0: none do.
inline constexpr ParamId ZR_CTX_PARAM_TSILENCE_FX = 0x214c4d1a;
// How much worse than the best path others may be.
inline constexpr ParamId ZR_CTX_PARAM_BEAM = 0x17df0963;
// Confidences, of 10,000.
inline constexpr ParamId ZR_CTX_PARAM_INGRAMMAR_THRESHOLD = 0x5237a0a4;
inline constexpr ParamId ZR_CTX_PARAM_LOWCONF_THRESHOLD = 0x5237a110;

template <ParamValue Low, ParamValue High>
constexpr bool IsBetween(ParamValue value) {
  return value >= Low && value <= High;
}
template <ParamValue Low, ParamValue High>
constexpr bool IsZeroOrBetween(ParamValue value) {
  return value == 0 || IsBetween<Low, High>(value);
}
struct CtxParamDefault {
  ParamId id;
  ParamValue value;
  ParameterCheck check = ParameterCheck_NoCheck;
};
inline constexpr CtxParamDefault kCommonCtxParams[] = {
    {ZR_CTX_PARAM_MAXACTIVE, 10000, IsBetween<100, 50000>},
    {ZR_CTX_PARAM_MAXNBEST, 3, IsBetween<1, 1000>},
    {ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 5, IsBetween<1, 1000>},
    {ZR_CTX_PARAM_MAXDURATION, 0, IsZeroOrBetween<10, 10000>},
    {ZR_CTX_PARAM_TSILENCE_FX, 0, IsZeroOrBetween<100, 5000>},
    {ZR_CTX_PARAM_BEAM, 2500, IsBetween<0, 10000>},
    {ZR_CTX_PARAM_INGRAMMAR_THRESHOLD, 5000, IsBetween<0, 10000>},
    {ZR_CTX_PARAM_LOWCONF_THRESHOLD, 5000, IsBetween<0, 10000>}};

// Parameters of contexts that are built on FSTs.
inline constexpr ParamId kReadFstOnDemand = 0x2a455fda;  // 0; 1: states are read as they are needed
inline constexpr ParamId kFstCacheSize = 0x2a455fd9;     // then so many are kept: 2000
inline constexpr ParamId kReadIdStringsOnDemand = 0x48feb59d;  // 0; 1: texts stay in the stream
// What a word costs: as much as the model says; 100 without one.
inline constexpr ParamId ZR_LISTCTX_PARAM_WORDPENALTY = 0x17dfe9b0;

// Any context; its common parameters can be read, not changed.
class CtxStreamInfo : public ConfigStreamInfo {
 public:
  using ConfigStreamInfo::ConfigStreamInfo;

 protected:
  void AddParams(ParamDB& params) const override;
  // Adds what the stream itself says about its parameters.
  virtual void LoadStoredParams(ParamDB& params) const;
};

inline constexpr StreamType kListCtxStream = 0x35cc4cdc;
inline constexpr StreamType kLayeredFstCtxStream = 0x35d6283c;
inline constexpr StreamType kSmallLayeredFstCtxStream = 0x3506f4c8;
inline constexpr StreamType kCbMatcherCtxStream = 0x3b9e822a;
// Stored like a layered FST context.
inline constexpr StreamType BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE = 0x822c435e;

// Contexts that are built on FSTs. How their FSTs are read can be changed and archived.
class FstCtxStreamInfo final : public CtxStreamInfo {
 public:
  using CtxStreamInfo::CtxStreamInfo;

  VersionInfo GetVersion() const override;
  std::uint32_t GetNbrSections() const override;

 private:
  void AddParams(ParamDB& params) const override;
  void OnParamSet(ParamDB& params, ParamId id) const override;
  std::optional<ChangedSection> FetchChangedSection() override;
};

// Trees of pronunciations.
class TreeCtxStreamInfo final : public CtxStreamInfo {
 public:
  using CtxStreamInfo::CtxStreamInfo;
  VersionInfo GetVersion() const override { return VersionFor(0x20000); }
  std::uint32_t GetNbrSections() const override { return 9; }
};

inline constexpr StreamType kLexTreeCtxStream = 0x15a9a6ef;
inline constexpr StreamType kWrappedLexTreeCtxStream = 0x18b34cf6;

// Lexical trees, as they are or wrapped in another stream.
class LexTreeCtxStreamInfo final : public CtxStreamInfo {
 public:
  using CtxStreamInfo::CtxStreamInfo;
  VersionInfo GetVersion() const override;
  std::uint32_t GetNbrSections() const override;

 private:
  void LoadStoredParams(ParamDB& params) const override;
};

}  // namespace tessal

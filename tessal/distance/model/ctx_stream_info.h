// Descriptions of stored grammars (contexts). A host can read and change the parameters of a
// grammar here without loading it.
#pragma once

#include <optional>
#include <span>

#include "tessal/distance/model/stream_info.h"

namespace tessal {

// Where a stored context keeps its parameters.
inline constexpr SectionId BINBLOCKCTX_SECTIONID_PARAMS = 0x196c1739;
// Where it has a network of words; a list its phrases, unless it was stored as a packed network.
inline constexpr SectionId BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX = 0x35d763bb;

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

// Parameters of contexts that are built on FSTs. "Private": hosts don't see it.
inline constexpr ParamId kReadFstOnDemand = 0x2a455fda;  // 0; 1: states are read as they are needed
inline constexpr ParamId kFstCacheSize = 0x2a455fd9;     // then so many are kept: 2000
inline constexpr ParamId kReadIdStringsOnDemand = 0x48feb59d;  // 0; 1: texts stay in the stream
// With kReadFstOnDemand: the states that a search has fetched outlive the utterance. 0.
inline constexpr ParamId kKeepSearchStates = 0x59385170;
// 0; 1: in a final state "#" counts as silence, not only the pause.
inline constexpr ParamId kCountsBoundaryUnit = 0xa013c1bb;
inline constexpr ParamId kMaxSearchMs = 0xade2f00f;  // a search ends after so much audio; 0: never
// What tag and words of a wake-up phrase must score to open a GateRec: confidences of 10,000. 5000
// and 0.
inline constexpr ParamId GATE_CTXPARAM_TAGSCORE = 0xa3caa6a7;
inline constexpr ParamId GATE_CTXPARAM_WORDSCORE = 0xa3caa6ff;

// The language-model factor, in percent: how much the weights of the grammar count. Unset. The
// second one holds for grammars without parent that go through two passes; private. The second pass
// takes it back from all weights alike, so guests need the same one: see kFollowLmFactor in
// context/fst_ctx_params.h.
inline constexpr ParamId kLmFactor = 0xb13a636c;
inline constexpr ParamId kFirstPassLmFactor = 0xb13a63ec;
// From where it counts, in percent. Unset: then the factor can't be set. Private.
inline constexpr ParamId kLmFactorBase = 0xab0be714;
inline constexpr ParamValue kLmFactorUnset = static_cast<ParamValue>(-100000);

// 1, in which words cost ZR_LISTCTX_PARAM_WORDPENALTY; 2 and 3 take the factor of the model, where
// none is set.
inline constexpr ParamId ZR_FSTCTX_PARAM_WORDSCORE_MODE = 0xb025a2f4;
// What a word costs: as much as the model says; 100 without one.
inline constexpr ParamId ZR_LISTCTX_PARAM_WORDPENALTY = 0x17dfe9b0;
// What a word costs in the compiled network. Unset: as much as the model says. Private.
inline constexpr ParamId ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY = 0x4115e79c;
inline constexpr ParamValue kWordPenaltyUnset = 0x0FFFFFFF;

constexpr bool IsPercentOrUnset(ParamValue value) {
  return ParameterCheck_NonNegative(value) || value == kLmFactorUnset;
}
// Those that hosts can set, both in grammars and in their descriptions.
inline constexpr CtxParamDefault kFstCtxParams[] = {
    {kCountsBoundaryUnit, 0, ParameterCheck_Boolean},
    {GATE_CTXPARAM_TAGSCORE, 5000, IsBetween<0, 0x7FFF>},
    {GATE_CTXPARAM_WORDSCORE, 0, IsBetween<0, 0x7FFF>},
    {kMaxSearchMs, 0, IsBetween<0, 0x7FFF>},
    {kKeepSearchStates, 0, ParameterCheck_Boolean},
    {kLmFactor, kLmFactorUnset, IsPercentOrUnset},
    {ZR_FSTCTX_PARAM_WORDSCORE_MODE, 1, IsBetween<1, 3>}};

// How much a list is packed, from 0 to 3: see ListContext.
inline constexpr ParamId ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL = 0x355ffb25;

constexpr bool IsListWordPenalty(ParamValue value) {
  const auto penalty = static_cast<std::int32_t>(value);
  return penalty >= -3000 && penalty <= 3000;
}
// What lists have besides, or with other values.
inline constexpr CtxParamDefault kListCtxParams[] = {
    {ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, 0, IsBetween<0, 3>},
    {ZR_FSTCTX_PARAM_WORDSCORE_MODE, 1, IsBetween<1, 2>},
    {ZR_LISTCTX_PARAM_WORDPENALTY, 100, IsListWordPenalty}};

// Any context; its common parameters can be read, not changed.
class CtxStreamInfo : public ConfigStreamInfo {
 public:
  using ConfigStreamInfo::ConfigStreamInfo;

 protected:
  void AddParams(ParamDB& params) const override;
  // Adds what the stream itself says about its parameters.
  virtual void LoadStoredParams(ParamDB& params) const;
  // Gives the parameters that are there the checks of the grammar.
  static void SetChecks(ParamDB& params, std::span<const CtxParamDefault> settings);
  // The section of the parameters, for those that hosts can change. Nothing: nobody has looked at
  // them.
  std::optional<ChangedSection> FetchChangedParams();
};

inline constexpr StreamType kListCtxStream = 0x35cc4cdc;
inline constexpr StreamType kLayeredFstCtxStream = 0x35d6283c;
inline constexpr StreamType kSmallLayeredFstCtxStream = 0x3506f4c8;
inline constexpr StreamType kCbMatcherCtxStream = 0x3b9e822a;
// Stored like a layered FST context.
inline constexpr StreamType BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE = 0x822c435e;

// Contexts that are built on FSTs. Their own parameters, and how their FSTs are read, can be changed
// and archived.
class FstCtxStreamInfo final : public CtxStreamInfo {
 public:
  using CtxStreamInfo::CtxStreamInfo;

  VersionInfo GetVersion() const override;
  std::uint32_t GetNbrSections() const override;

 private:
  void AddParams(ParamDB& params) const override;
  void OnParamSet(ParamDB& params, ParamId id) const override;
  std::optional<ChangedSection> FetchChangedSection() override { return FetchChangedParams(); }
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

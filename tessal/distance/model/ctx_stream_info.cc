/*
 * Describes stored grammars by type: format version, number of sections, and the parameters that a
 * host may see or change. AddParams builds these in layers: FST contexts put their own reading
 * options first, then come the common defaults, then what the stream stores, and last the checks
 * and locks that depend on stored values. The order matters, since checks and locks reach just the
 * parameters present by then. In this chain lexical trees replace only the loading step, through
 * the virtual LoadStoredParams.
 */
#include "tessal/distance/model/ctx_stream_info.h"

#include <initializer_list>

namespace tessal {
namespace {

// Accepts the two settings that don't scale anything, 100 percent and unset; 150 gives false.
constexpr bool LeavesWeightsAlone(ParamValue lmFactor) {
  return lmFactor == 100 || lmFactor == kLmFactorUnset;
}

}  // namespace

void CtxStreamInfo::AddParams(ParamDB& params) const {
  for (const CtxParamDefault& param : kCommonCtxParams) {
    params.AddPublicReadOnlyParam(param.id, param.value);
  }
  LoadStoredParams(params);
}

void CtxStreamInfo::LoadStoredParams(ParamDB& params) const {
  LoadParams(stream(), BINBLOCKCTX_SECTIONID_PARAMS, params);
}

// The `value` of a setting isn't used here: the stored one stays, and a parameter that the
// description lacks isn't added.
void CtxStreamInfo::SetChecks(ParamDB& params, std::span<const CtxParamDefault> settings) {
  for (const CtxParamDefault& setting : settings) {
    if (params.HasParam(setting.id)) params.SetCheck(setting.id, setting.check);
  }
}

std::optional<StreamInfo::ChangedSection> CtxStreamInfo::FetchChangedParams() {
  if (!HasParams()) return std::nullopt;
  return ChangedSection{BINBLOCKCTX_SECTIONID_PARAMS, 0x10000,
                        Params().params().WriteBinaryBuffer()};
}

StreamInfo::VersionInfo FstCtxStreamInfo::GetVersion() const {
  switch (GetType()) {
    case kListCtxStream:
      return VersionFor(0x10100);
    case kSmallLayeredFstCtxStream:
      return VersionFor(0x20100);
    case kLayeredFstCtxStream:
    case kCbMatcherCtxStream:
    case BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE:
      return VersionFor(0x20000);
  }
  throw InternalError(0x7d120001, "Not an FST context");
}

std::uint32_t FstCtxStreamInfo::GetNbrSections() const {
  switch (GetType()) {
    case kListCtxStream:
      return 10;
    case kLayeredFstCtxStream:
    case kCbMatcherCtxStream:
    case BINBLOCKFUZZYMATCHHOSTCONTEXT_TYPE:
      return 9;
    case kSmallLayeredFstCtxStream:
      return CtxStreamInfo::GetNbrSections();
  }
  throw InternalError(0x7d120002, "Not an FST context");
}

void FstCtxStreamInfo::AddParams(ParamDB& params) const {
  params.AddPublicParam(kFstCacheSize, 2000, ParameterCheck_NonNegative);
  params.AddPublicParam(kReadFstOnDemand, 0, ParameterCheck_Boolean);
  params.AddPublicParam(kReadIdStringsOnDemand, 0, ParameterCheck_Boolean);
  CtxStreamInfo::AddParams(params);
  SetChecks(params, kFstCtxParams);
  const auto fix = [&params](std::initializer_list<ParamId> ids) {
    for (const ParamId id : ids) {
      if (params.HasParam(id)) params.MakeReadOnly(id);
    }
  };
  if (GetType() != kListCtxStream) {
    // With a base stored the factor can be set, so nothing is locked and the checks of
    // kFstCtxParams stand.
    if (params.GetParamOr(kLmFactorBase, kLmFactorUnset) != kLmFactorUnset) return;
    fix({kFirstPassLmFactor, ZR_FSTCTX_PARAM_WORDSCORE_MODE});
    // A missing mode counts as 1. Other modes lock the factor; mode 1 leaves it open, but just for
    // values that change nothing.
    if (params.GetParamOr(ZR_FSTCTX_PARAM_WORDSCORE_MODE, 1) != 1) {
      fix({kLmFactor});  // without one, that of the model counts, which isn't known here
    } else if (params.HasParam(kLmFactor)) {
      params.SetCheck(kLmFactor, LeavesWeightsAlone);
    }
    return;
  }
  // This has to follow kFstCtxParams, so that the tighter check wins: mode 3 passes the first
  // table and fails this one.
  SetChecks(params, kListCtxParams);
  if (stream().HasSection(BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX)) return;
  // What words cost is in the network. Where that is a penalty, it can still be scaled.
  fix({ZR_FSTCTX_PARAM_WORDSCORE_MODE});
  const ParamValue penalty =
      params.GetParamOr(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, kWordPenaltyUnset);
  // A penalty of 0 stays 0 however it is scaled, and an unset one gives nothing to scale. With a
  // stored 50 the list's word penalty stays open, from -3000 to 3000.
  if (penalty == 0 || penalty == kWordPenaltyUnset) fix({ZR_LISTCTX_PARAM_WORDPENALTY});
}

// Contexts can't change these while they are loaded, so the stored setting is the one that counts.
void FstCtxStreamInfo::OnParamSet(ParamDB& params, ParamId id) const {
  if (id == kReadFstOnDemand || id == kReadIdStringsOnDemand ||
      id == ZR_FSTCTX_PARAM_WORDSCORE_MODE) {
    params.SetFactoryParam(id, params.GetParam(id));
  }
}

StreamInfo::VersionInfo LexTreeCtxStreamInfo::GetVersion() const {
  if (GetType() != kLexTreeCtxStream && GetType() != kWrappedLexTreeCtxStream) {
    throw InternalError(0x7de650d9, "Not a lexical tree");
  }
  return VersionFor(0x20000);
}

std::uint32_t LexTreeCtxStreamInfo::GetNbrSections() const {
  switch (GetType()) {
    case kLexTreeCtxStream:
      return 12;
    case kWrappedLexTreeCtxStream:
      return 2;
  }
  throw InternalError(0x7df1e2c2, "Not a lexical tree");
}

void LexTreeCtxStreamInfo::LoadStoredParams(ParamDB& params) const {
  // The stream's own section goes first; without one, the lexical tree wrapped inside is asked.
  // With neither, the defaults from AddParams remain.
  if (stream().HasSection(BINBLOCKCTX_SECTIONID_PARAMS)) {
    LoadParams(stream(), BINBLOCKCTX_SECTIONID_PARAMS, params);
  } else if (const auto wrapped = stream().OpenSubStream(kLexTreeCtxStream, 0)) {
    LoadParams(*wrapped, BINBLOCKCTX_SECTIONID_PARAMS, params);
  }
  // The tree was built with this penalty: it can't be changed any more.
  if (params.HasParam(ZR_LISTCTX_PARAM_WORDPENALTY)) {
    // The value must be read before the parameter is removed; adding it again is what makes it
    // read-only.
    const ParamValue value = params.GetParam(ZR_LISTCTX_PARAM_WORDPENALTY);
    params.RemoveParam(ZR_LISTCTX_PARAM_WORDPENALTY);
    params.AddPublicReadOnlyParam(ZR_LISTCTX_PARAM_WORDPENALTY, value);
  }
}

}  // namespace tessal

#include "tessal/search/fst/fst_decoder.h"

#include <algorithm>
#include <utility>

#include "tessal/context/fst_context.h"
#include "tessal/platform/error.h"
#include "tessal/search/fst/hash_space.h"

namespace tessal {
namespace {

constexpr std::int32_t kBeamReserve = 512;
// Paths that are so much worse than the best one never win.
constexpr std::int32_t kMostBeam = 30000;

std::uint32_t ChooseSpace(ICtx& context) {
  ICtx* const parent = context.BorrowParentCtx();
  if (parent != nullptr) {
    return ParamOr(parent->Config(), ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE, FSTSEARCH_DEFAULT);
  }
  if (!context.Config().HasParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE)) return FSTSEARCH_DEFAULT;
  const std::uint32_t kind = context.Config().GetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE);
  const AcMod* const model = context.BorrowAcMod();
  const bool isNetwork = model != nullptr && model->GetHeader().IsSearchedAsNetwork();
  return kind == FSTSEARCH_DEFAULT && isNetwork ? FSTSEARCH_TWOFRAME : kind;
}

std::unique_ptr<IFstSearchSpace> MakeSpace(ICtx& context) {
  switch (ChooseSpace(context)) {
    case FSTSEARCH_TWOFRAME:
      return std::make_unique<FstSearchSpace<2>>();
    case FSTSEARCH_HASH:
      return std::make_unique<FstHashSearchSpace>();
    default:
      return std::make_unique<FstSearchSpace<1>>();
  }
}

std::int32_t ToBeam(ParamValue value) {
  return static_cast<std::int32_t>(std::min<ParamValue>(value, kMostBeam - kBeamReserve)) +
         kBeamReserve;
}

}  // namespace

ICtx& RootOf(ICtx& context) {
  ICtx* root = &context;
  while (root->BorrowParentCtx() != nullptr) root = root->BorrowParentCtx();
  return *root;
}

const HMMDict* FindHmmDict(ICtx& context) {
  for (ICtx* at = &context; at != nullptr; at = at->BorrowParentCtx()) {
    auto* const view = at->QueryInterface<ICtxFstView>();
    if (view != nullptr && view->BorrowHmmDict() != nullptr) return view->BorrowHmmDict();
  }
  return nullptr;
}

FSTDP::FSTDP(const DecoderSetup& setup, std::unique_ptr<IFstSearchSpace> space)
    : DecoderBase(setup), space_(space ? std::move(space) : MakeSpace(*setup.context)) {}

void FSTDP::OnStart() {
  hasBegun_ = false;
  space_->Reset();
}

// Everything is read anew: hosts edit grammars between utterances.
void FSTDP::StartSpace(std::uint32_t step) {
  hasBegun_ = true;
  ICtx& context = *BorrowContext();
  IConfig& config = context.Config();
  auto* const view = context.QueryInterface<ICtxFstView>();
  FstSearchSettings settings;
  settings.network = view->FetchSearchFst();
  settings.dictionary = FindHmmDict(context);
  if (settings.dictionary == nullptr) throw DataError("The grammar has no dictionary");
  ICtx* const parent = context.BorrowParentCtx();
  settings.beam =
      ToBeam(parent != nullptr ? parent->Config().GetParam(ZR_FSTCTX_PRIVPARAM_GUESTBEAM)
                               : config.GetParam(ZR_CTX_PARAM_BEAM));
  settings.maxActive = config.GetParam(ZR_CTX_PARAM_MAXACTIVE);
  settings.latticeBeam = config.GetParam(ZR_FSTCTX_PRIVPARAM_LATTICEBEAM);
  // Where its words stand tells where the table in its slots has to look for rows.
  settings.keepsTimes = context.GetKind() == CTXKIND_FUZZYMATCHHOST;
  settings.isBackward = IsBackward();
  settings.nbrSentences = GetNbrSentencesToKeep();
  settings.keepsAlignments =
      (parent != nullptr || ParamOr(config, ZR_CTX_PRIVPARAM_SINGLEPASS, 0) != 0) &&
      ParamOr(config, ZR_CTX_PRIVPARAM_ALIGNMENT, 0) != 0;
  settings.countsBoundaryUnit = ParamOr(config, kCountsBoundaryUnit, 0) != 0;
  if (settings.countsBoundaryUnit) {
    settings.boundaryEntry = settings.dictionary->FindBoundaryEntry().value_or(0);
  }
  space_->Start(std::move(settings), step);
}

std::uint32_t FSTDP::Step(std::uint32_t frame) {
  const std::uint32_t step = frame / space_->framesPerStep();
  if (!hasBegun_) StartSpace(step);
  space_->Process(step, *scores_);
  return 0;
}

void FSTDP::Finish() {
  if (!hasBegun_) StartSpace(0);
}

void FSTDP::ReleaseSearchData() {
  hasBegun_ = true;  // Finish() must not fetch the network again
  space_->Release();
}

std::uint32_t FSTDP::GetNbrSentencesToKeep() const {
  ICtx& context = *BorrowContext();
  if (ParamOr(context.Config(), ZR_CTX_PRIVPARAM_SINGLEPASS, 0) != 0) {
    return context.Config().GetParam(ZR_CTX_PARAM_MAXNBEST);
  }
  if (ICtx* const parent = context.BorrowParentCtx()) {
    return parent->Config().GetParam(ZR_CTX_PARAM_MAXNBEST);
  }
  return context.Config().GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS);
}

}  // namespace tessal

#include "tessal/search/fst/fst_second_pass.h"

#include <algorithm>
#include <memory>

#include "tessal/context/simple_fst_context.h"
#include "tessal/fst/operators/context_expand.h"
#include "tessal/fst/toolkit/compact.h"
#include "tessal/fst/toolkit/normalize.h"
#include "tessal/fst/toolkit/remove_epsilon.h"
#include "tessal/fst/views/scale_weights.h"
#include "tessal/search/fst/fst_decoder.h"
#include "tessal/search/fst/lattice_fst.h"

namespace tessal {
namespace {

Ref<fst::FST> Tidy(fst::FST& source) { return fst::FSTCompact(*fst::FSTNormalize(source)); }

// The second search has the parameters of the first one, so its factor counts from where that one
// ended.
void SetLmFactors(IConfig& config, const IConfig& first) {
  ParamValue base = kLmFactorUnset;
  for (const ParamId id : {kFirstPassLmFactor, kLmFactor, kLmFactorBase}) {
    if (base == kLmFactorUnset) base = ParamOr(first, id, kLmFactorUnset);
  }
  // Weights that counted for nothing in the first search are 0 by now. No factor counts from there.
  if (static_cast<std::int32_t>(base) <= 0) base = 100;
  config.SetParam(kLmFactorBase, base);
  config.SetParam(kLmFactor, ParamOr(first, kLmFactor, kLmFactorUnset));
}

// The weights of the grammar have the factor of the first search, and get another one in the second
// search. This makes them count as in a single one.
std::int32_t FindWeightScale(const SimpleFstContext& second, ICtx& first) {
  constexpr std::int64_t kOne = fst::FSTScaleWeights::kOne;
  const auto factorOf = [&first](bool isFirstOfTwo) -> std::int64_t {
    return GetLmFactor(first.Config(), first.BorrowAcMod(), isFirstOfTwo);
  };
  const std::int64_t counted = factorOf(true) * second.ComputeScoreFactor();
  if (counted == 0) return kOne;
  const std::int64_t scale = (factorOf(false) * kOne * kOne + counted / 2) / counted;
  return static_cast<std::int32_t>(std::min<std::int64_t>(scale, INT32_MAX));
}

}  // namespace

Ref<ICtx> FstSecondPassBuilder::Build(IDecoder& decoder, std::uint32_t, std::uint32_t) {
  auto& search = dynamic_cast<FSTDP&>(decoder);
  if (!search.CloseLattice()) return nullptr;
  ICtx& first = *search.BorrowContext();
  const bool isBackward = search.IsBackward();
  const std::vector<LatticePath> paths = FindLatticePaths(
      search.lattice(),
      {.count = search.GetNbrSentencesToKeep(), .isBackward = isBackward, .keepsWordless = true});
  if (paths.empty()) return nullptr;

  AcMod& model = *first.BorrowAcMod();
  const HMMDict& firstDictionary = *FindHmmDict(first);
  const std::vector<bool> isUsed = FindUsedEntries(firstDictionary, search.lattice(), paths);
  auto dictionary = std::make_shared<HMMDict>(firstDictionary, isUsed);
  // The second search goes forward.
  if (isBackward) dictionary = std::make_shared<HMMDict>(*dictionary, 0);
  Ref<fst::FST> grammar =
      Tidy(*MakePathGrammar(search.lattice(), paths, isBackward, HMMDict::NumberKept(isUsed)));
  grammar = Tidy(*fst::FSTRemoveEpsilonLocal(*grammar));
  const PhoneticTree& tree = model.BorrowPhoneticTree();
  const Ref<fst::FST> expanded = NewRef<fst::FSTContextExpand>(
      grammar, *dictionary, fst::NeutralUnits{tree.pausePhone, tree.anyPhone},
      fst::CTXEXPAND_MODE_BOUNDARYUNIT | fst::CTXEXPAND_MODE_NULLARCS);

  const Ref<SimpleFstContext> context = NewRef<SimpleFstContext>(Ref<AcMod>(&model));
  SetLmFactors(context->Config(), first.Config());
  context->SetFst(Tidy(*NewRef<fst::FSTScaleWeights>(expanded, FindWeightScale(*context, first))));
  context->SetHmmDict(dictionary);
  if (first.Config().HasParam(kUnreadInherited)) {
    context->Config().SetParam(kUnreadInherited, first.Config().GetParam(kUnreadInherited));
  }
  context->SetParentCtx(Ref<ICtx>(&first));
  return context;
}

}  // namespace tessal

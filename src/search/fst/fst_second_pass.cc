#include "search/fst/fst_second_pass.h"

#include <memory>

#include "context/simple_fst_context.h"
#include "fst/operators/context_expand.h"
#include "fst/toolkit/compact.h"
#include "fst/toolkit/normalize.h"
#include "fst/toolkit/remove_epsilon.h"
#include "search/fst/fst_decoder.h"
#include "search/fst/lattice_fst.h"

namespace tessal {
namespace {

Ref<fst::FST> Tidy(fst::FST& source) { return fst::FSTCompact(*fst::FSTNormalize(source)); }

bool IsSet(IConfig& config, ParamId id) {
  return config.HasParam(id) && config.GetParam(id) != kLmFactorUnset;
}

// How much the weights of the grammar count: in the second search as in the first one, whose
// weights it has got.
void SetLmFactors(IConfig& config, IConfig& first) {
  ParamValue base = 100;
  if (IsSet(first, kFirstPassLmFactor)) {
    base = first.GetParam(kFirstPassLmFactor);
  } else if (IsSet(first, kLmFactor)) {
    base = first.GetParam(kLmFactor);
  } else if (IsSet(first, kLmFactorBase) &&
             static_cast<std::int32_t>(first.GetParam(kLmFactorBase)) >= 0) {
    base = first.GetParam(kLmFactorBase);
  }
  // Weights that counted for nothing in the first search are 0 by now. No factor counts from there.
  if (base == 0) base = 100;
  config.SetParam(kLmFactorBase, base);
  config.SetParam(kLmFactor, IsSet(first, kLmFactor) ? first.GetParam(kLmFactor) : kLmFactorUnset);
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
  const auto dictionary = std::make_shared<HMMDict>(*FindHmmDict(first), 0);
  Ref<fst::FST> grammar = Tidy(*MakePathGrammar(search.lattice(), paths, isBackward));
  grammar = Tidy(*fst::FSTRemoveEpsilonLocal(*grammar));
  const PhoneticTree& tree = model.BorrowPhoneticTree();
  const Ref<fst::FST> expanded = NewRef<fst::FSTContextExpand>(
      grammar, *dictionary, fst::NeutralUnits{tree.pausePhone, tree.anyPhone},
      fst::CTXEXPAND_MODE_BOUNDARYUNIT | fst::CTXEXPAND_MODE_NULLARCS);

  const Ref<SimpleFstContext> context = NewRef<SimpleFstContext>(Ref<AcMod>(&model));
  context->SetFst(Tidy(*expanded));
  context->SetHmmDict(dictionary);
  SetLmFactors(context->Config(), first.Config());
  if (first.Config().HasParam(kUnreadInherited)) {
    context->Config().SetParam(kUnreadInherited, first.Config().GetParam(kUnreadInherited));
  }
  context->SetParentCtx(Ref<ICtx>(&first));
  return context;
}

}  // namespace tessal

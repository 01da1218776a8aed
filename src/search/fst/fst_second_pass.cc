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

// The weights of the grammar count as if there was only one search: they have got the factor of the
// first one already.
void SetLmFactors(IConfig& config, ICtx& first) {
  const ParamValue base = GetLmFactor(first.Config(), first.BorrowAcMod(), true);
  // Weights that counted for nothing in the first search are 0 by now. No factor counts from there.
  config.SetParam(kLmFactorBase, base != 0 ? base : 100);
  config.SetParam(kLmFactor, GetLmFactor(first.Config(), first.BorrowAcMod(), false));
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
  SetLmFactors(context->Config(), first);
  if (first.Config().HasParam(kUnreadInherited)) {
    context->Config().SetParam(kUnreadInherited, first.Config().GetParam(kUnreadInherited));
  }
  context->SetParentCtx(Ref<ICtx>(&first));
  return context;
}

}  // namespace tessal

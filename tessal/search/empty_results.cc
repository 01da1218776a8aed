/*
 * Makes results without content for first searches that leave nothing to a second one. Each refers
 * to the context of the search it is made from.
 */
#include "tessal/search/empty_results.h"

#include "tessal/context/layers/host_slots.h"
#include "tessal/result/fm_sem_result.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/tablectx/table_ctx.h"

namespace tessal {

Ref<IResult> MakeEmptyWords(const IDecoder& search) {
  return MakeEmptyNBestResult(Ref<ICtx>(search.BorrowContext()), search.IsLimitExceeded(),
                              search.IsStopped());
}

Ref<IResult> MakeEmptyLetters(const IDecoder& search) {
  auto letters = NewRef<SpelledLettersResult>(0u, 0u, 0u, LetterScale::Cost,
                                              Ref<ICtx>(search.BorrowContext()));
  letters->Finalize();
  return letters;
}

Ref<IResult> MakeEmptyRows(const IDecoder& search) {
  const Ref<ICtx> context(search.BorrowContext());
  const bool isTable = context->GetKind() == CTXKIND_FUZZYMATCHGUEST;
  // A table that is searched by itself is the context; else the guest in slot 0 is taken as the
  // table, and its start rule goes into the result.
  ICtx& table = isTable ? *context : *context->QueryInterface<ICtxHostSlots>()->BorrowGuest(0);
  auto rows = NewRef<FMSemResult>(context);
  rows->SetStartRule(table.QueryInterface<ITableCtxData>()->GetStartRuleName());
  return rows;
}

}  // namespace tessal

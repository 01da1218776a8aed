/*
 * Makes one result out of those of a composite's parts. Each part builds its own, n-best results
 * then get their texts, and the merge comes last. Texts can't wait for the merge, since they
 * depend on the context that each part searched.
 */
#include "tessal/search/fuzzy/fuzzy_match_result_builder.h"

#include <vector>

#include "tessal/context/fst_context.h"
#include "tessal/platform/error.h"
#include "tessal/search/fst/fst_hyp_info.h"
#include "tessal/search/fuzzy/part_results.h"
#include "tessal/search/search_factory.h"

namespace tessal {
namespace {

// Words that the grammar inside a table has no text for are those of the table.
class TableTexts final : public IHypothesisTransform {
 public:
  TableTexts(ICtx& table, bool keepsTexts) : table_(table), keepsTexts_(keepsTexts) {}

  // With keepsTexts_, an empty text counts as missing, and just the missing ones are looked up in
  // the table. Otherwise the table's text replaces the item's. In both cases a label the table
  // doesn't know changes nothing further.
  void Transform(NBestHypothesis& hypothesis) override {
    for (NBestItem& item : hypothesis.items) {
      if (keepsTexts_ && item.text && item.text->empty()) item.text.reset();
      if (keepsTexts_ && item.text) continue;
      if (auto text = table_.FetchString(item.label)) item.text = std::move(text);
    }
  }

 private:
  ICtx& table_;
  const bool keepsTexts_;
};

void Complete(NBestResult& result, ICtx& searched, ICtx& context) {
  // A result that belongs to another context than the searched one is left as it is.
  if (result.BorrowCtx() != &searched) return;
  const std::uint32_t kind = searched.GetKind();
  const bool isGrammar = kind == CTXKIND_FST || kind == CTXKIND_FUZZYMATCHHOST;
  if (isGrammar) {
    FstHypInfo info(searched);
    result.TransformHypotheses(info);
  } else if (const auto info = SearchFactory().CreateHypInfo(searched)) {
    result.TransformHypotheses(*info);
  }
  // Runs after the first transform, because it fills in or replaces what that one left. The
  // context tested is that of the whole composite, not of the part.
  if (context.GetKind() == CTXKIND_FUZZYMATCHGUEST) {
    TableTexts texts(context, isGrammar);
    result.TransformHypotheses(texts);
  }
}

}  // namespace

Ref<IResult> FuzzyMatchResultBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                            std::uint32_t endOfSpeechFrame) {
  auto& search = dynamic_cast<CompositeDecoder&>(decoder);
  ICtx& context = *search.BorrowContext();
  // At 1 this search counts as the last, so the number of hypotheses is governed by the parameter
  // of the second pass.
  const bool isLast = context.Config().GetParam(ZR_CTX_PRIVPARAM_SINGLEPASS) == 1;
  const ParamId countParam = isLast ? ZR_CTX_PARAM_MAXNBEST_SECONDPASS : ZR_CTX_PARAM_MAXNBEST;
  std::vector<Ref<IResult>> results;
  for (const CompositeDecoder::Part& part : search.parts()) {
    Ref<IResult> result =
        BuildPartResult(part, CountFor(part, countParam, nbrHypotheses), endOfSpeechFrame);
    // A part without a result doesn't spoil the others. If none has one, the merge gets an empty
    // list and returns null.
    if (!result) continue;
    // Results of other types go into the merge unchanged.
    if (auto* const words = result->As<NBestResult>()) {
      Complete(*words, *part.decoder->BorrowContext(), context);
    }
    results.push_back(std::move(result));
  }
  return MergeNBestResults(results, context);
}

}  // namespace tessal

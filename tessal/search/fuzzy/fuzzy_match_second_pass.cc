#include "tessal/search/fuzzy/fuzzy_match_second_pass.h"

#include <algorithm>

#include "tessal/context/fst_context.h"
#include "tessal/platform/error.h"
#include "tessal/search/decoder_base.h"
#include "tessal/search/fst/fst_result_builder.h"
#include "tessal/search/fuzzy/fuzzy_match_decoders.h"
#include "tessal/search/fuzzy/part_results.h"
#include "tessal/tablectx/fuzzy_search_context.h"
#include "tessal/tablectx/search/fst_first_pass.h"
#include "tessal/tablectx/table_ctx.h"

namespace tessal {
namespace {

// Of a grammar around a table. Its words are also heard inside of names, and there may be many
// places for each of them.
constexpr std::uint32_t kLeastSentences = 50;

// How well words fit is measured by what other units cost in the same frames.
void AddFrameTotals(NBestResult& result, const DecoderBase& search) {
  if (search.nbrFramesDone() == 0) return;
  const UnitTotals& totals = search.totals();
  const std::pair<std::uint32_t, ScoreTotals> lists[] = {
      {RESULT_FRAMESCORES_SILENCE, totals.silence()},
      {RESULT_FRAMESCORES_ANYSPEECH, totals.anySpeech()},
      {RESULT_FRAMESCORES_GARBAGE, totals.garbage()}};
  for (const auto& [id, list] : lists) {
    if (result.FindFrameScores(id) != nullptr) continue;
    result.AddFrameScores(id, 0, list.first(search.nbrFramesDone() + 1));
  }
}

// The labels stay as the search left them: the table asks the context that was searched what they
// mean. Null: there is no result.
Ref<NBestResult> FetchWords(const CompositeDecoder::Part& part, const Ref<IResult>& result) {
  if (!result) return nullptr;
  Ref<NBestResult> words(result->As<NBestResult>());
  if (!words) throw InternalError(CodeOf(ErrorKind::Internal), "The first search heard no words");
  if (const auto* const search = dynamic_cast<const DecoderBase*>(part.decoder.get())) {
    AddFrameTotals(*words, *search);
  }
  return words;
}

// Gives what a table heard to its search for rows, which may be nothing.
FuzzySearchContext& CollectWords(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                 std::uint32_t endOfSpeechFrame) {
  auto& search = dynamic_cast<CompositeDecoder&>(decoder);
  ICtx& context = *search.BorrowContext();
  FuzzySearchContext& rows = context.QueryInterface<ITableCtx>()->BorrowFuzzySearchCtx();
  FuzzyFirstPass& heard = rows.BorrowFirstPass();
  heard.ReleaseSearchRecords();  // of a search that was broken off
  for (const CompositeDecoder::Part& part : search.parts()) {
    Ref<NBestResult> words = FetchWords(
        part, BuildPartResult(part, CountFor(part, ZR_CTX_PARAM_MAXNBEST_SECONDPASS, nbrHypotheses),
                              endOfSpeechFrame));
    if (!words || words->GetNbrHypotheses() == 0) continue;
    if (part.kind == CTXKIND_TREE) {
      heard.MatchResult(std::move(words), PassFlag::Table, CTXKIND_TREE, &context);
    } else if (part.kind == CTXKIND_FST) {
      MatchFstResult(rows, *words, context);
    } else {
      throw InternalError(CodeOf(ErrorKind::Internal), "No words from this kind of context");
    }
  }
  return rows;
}

// Null: there is nothing to search in.
Ref<ICtx> ToSecondPass(FuzzySearchContext& rows) {
  return rows.BorrowFirstPass().BorrowFirstPassRecords().empty() ? nullptr : Ref<ICtx>(&rows);
}

}  // namespace

Ref<ICtx> FuzzyMatchGuestSecondPassBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                                  std::uint32_t endOfSpeechFrame) {
  return ToSecondPass(CollectWords(decoder, nbrHypotheses, endOfSpeechFrame));
}

Ref<ICtx> FuzzyMatchHostSecondPassBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                                 std::uint32_t endOfSpeechFrame) {
  auto& search = dynamic_cast<FuzzyMatchHostDP&>(decoder);
  const CompositeDecoder::Part& table = search.table();
  FuzzySearchContext& rows =
      CollectWords(*table.decoder, CountFor(table, ZR_CTX_PARAM_MAXNBEST_SECONDPASS, nbrHypotheses),
                   endOfSpeechFrame);
  const CompositeDecoder::Part* const grammar = search.grammar();
  if (grammar == nullptr) return ToSecondPass(rows);
  const std::uint32_t nbrSentences = std::max(
      CountFor(*grammar, ZR_CTX_PARAM_MAXNBEST_SECONDPASS, nbrHypotheses), kLeastSentences);
  const Ref<IResult> heard =
      FstResultBuilder(true).Build(*grammar->decoder, nbrSentences, endOfSpeechFrame);
  if (Ref<NBestResult> words = FetchWords(*grammar, heard)) {
    rows.BorrowFirstPass().MatchResult(std::move(words), PassFlag::Grammar, CTXKIND_FST,
                                       search.BorrowContext());
  }
  return ToSecondPass(rows);
}

}  // namespace tessal

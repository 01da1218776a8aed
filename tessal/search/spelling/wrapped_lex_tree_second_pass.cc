#include "tessal/search/spelling/wrapped_lex_tree_second_pass.h"

#include <algorithm>
#include <memory_resource>
#include <utility>
#include <vector>

#include "tessal/distance/utterance/confidence.h"
#include "tessal/search/spelling/letter_places.h"
#include "tessal/search/spelling/two_ctx_context.h"
#include "tessal/search/spelling/wrapped_lex_tree_decoder.h"

namespace tessal {
namespace {

constexpr std::uint32_t kShortestLetterMs = 120;

// Of all letters as one, behind the silence at the beginning.
std::uint32_t GetConfidence(const LexTreeDP& search, const LexTreeSentence& sentence) {
  const AcModHeader& header = search.model().GetHeader();
  const ScoreTotals garbage = search.totals().garbage();
  const std::uint32_t end = sentence.words.back().end;
  ConfidenceWordInContext letters;
  letters.score = static_cast<std::uint32_t>(std::max<std::int64_t>(sentence.score, 0));
  letters.frames = end;
  letters.garbage = garbage[end];
  letters.before = sentence.words.front().end;
  letters.outerScore = search.totals().extra()[letters.before];
  return Confidence_OfWordInContext(letters, header.scoreShift, header.confidenceScale,
                                    search.totals().silence(), garbage, end);
}

}  // namespace

Ref<ICtx> WrappedLexTreeSecondPassBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                                 std::uint32_t) {
  LexTreeDP& search = dynamic_cast<WrappedLexTreeDP&>(decoder).search();
  const std::vector<LexTreeSentence> sentences = search.FetchBest(nbrHypotheses);
  if (sentences.empty()) return nullptr;

  ICtx* const wrapped = decoder.BorrowContext();
  TwoCtxContext::Plan plan;
  plan.letters = Ref<ICtx>(search.BorrowContext());
  plan.singleLetter =
      Ref<WordPairContext>(&wrapped->QueryInterface<WrappedLexTreeContext>()->GetWordPairCtx());
  plan.lease = search.grammar().LeaseForSearch();
  plan.places =
      FindLetterPlaces(sentences, search.audioType().Timing().MsToFrames(kShortestLetterMs));
  plan.confidence = GetConfidence(search, sentences.front());
  plan.score = static_cast<std::uint32_t>(std::max<std::int64_t>(sentences.front().score, 0));
  auto context = NewRef<TwoCtxContext>(std::move(plan));
  context->SetParentCtx(Ref<ICtx>(wrapped));
  return context;
}

}  // namespace tessal

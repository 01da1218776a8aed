#include "tessal/search/tree/tree_result_builder.h"

#include <algorithm>
#include <memory_resource>
#include <utility>
#include <vector>

#include "tessal/distance/utterance/confidence.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/tree/tree_decoder.h"

namespace tessal {
namespace {

std::uint32_t ToScore(std::int64_t cost) {
  return static_cast<std::uint32_t>(std::max<std::int64_t>(cost, 0));
}

// How much better the word or phrase fits its frames than garbage does.
std::uint32_t GetConfidence(const TreeDP& search, const TreeWordEnd& word) {
  constexpr std::uint32_t kUnscaled = 1000;
  return Confidence_OfSegment(search.model().GetHeader().scoreShift, kUnscaled,
                              search.totals().garbage(), static_cast<std::uint32_t>(word.cost),
                              word.begin, word.end);
}

NBestHypothesis ToHypothesis(const TreeDP& search, const TreeWordEnd& found) {
  NBestHypothesis hypothesis;
  hypothesis.score = ToScore(found.score);
  hypothesis.conf = GetConfidence(search, found);  // by which hosts tell whether to believe it
  std::vector<std::uint32_t> words;
  search.grammar().GetTree().FetchWords(found.value, words);
  for (const std::uint32_t word : words) hypothesis.items.emplace_back().label = word;
  // When each word of a phrase was said isn't known.
  if (WordTree::IsPhrase(found.value)) return hypothesis;
  NBestItem& item = hypothesis.items.front();
  item.beginFrame = found.begin;
  item.endFrame = found.end;
  item.score = ToScore(found.cost);
  item.conf = hypothesis.conf;
  return hypothesis;
}

}  // namespace

Ref<IResult> TreeResultBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                      std::uint32_t endOfSpeechFrame) {
  auto& search = dynamic_cast<TreeDP&>(decoder);
  const std::vector<TreeWordEnd> best = search.FetchBest(nbrHypotheses);
  const auto result = NewRef<NBestResult>(best.size(), Ref<ICtx>(search.BorrowContext()));
  result->SetFxFrames({0, endOfSpeechFrame});
  result->SetScoreShift(search.model().GetHeader().scoreShift);
  if (search.IsStopped()) result->SetTimeoutState(NBestResult::TimeoutState::Stopped);
  for (const TreeWordEnd& found : best) {
    NBestHypothesis hypothesis = ToHypothesis(search, found);
    hypothesis.endFrame = std::min(search.nbrFramesDone(), endOfSpeechFrame);
    if (!result->AddHypothesis(std::move(hypothesis))) break;
  }
  return result;
}

}  // namespace tessal

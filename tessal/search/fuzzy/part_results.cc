/*
 * Turns what the searches of single parts found into results, and several such results into one.
 * The kind of a part picks the builder for its result. The merge only borrows the hypotheses while
 * it collects and sorts them, then copies them into a new result that belongs to the given
 * context.
 */
#include "tessal/search/fuzzy/part_results.h"

#include <algorithm>
#include <memory_resource>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/search/search_factory.h"

namespace tessal {

std::uint32_t CountFor(const CompositeDecoder::Part& part, ParamId countParam,
                       std::uint32_t nbrHypotheses) {
  IConfig& config = part.decoder->BorrowContext()->Config();
  return config.HasParam(countParam) ? config.GetParam(countParam) : nbrHypotheses;
}

Ref<IResult> BuildPartResult(const CompositeDecoder::Part& part, std::uint32_t nbrHypotheses,
                             std::uint32_t endOfSpeechFrame) {
  const auto builder = SearchFactory().CreateResultBuilder(part.kind, ResultType::NBest);
  if (builder == nullptr)
    throw InternalError(CodeOf(ErrorKind::Internal), "No words from this kind of context");
  return builder->Build(*part.decoder, nbrHypotheses, endOfSpeechFrame);
}

Ref<IResult> MergeNBestResults(std::span<const Ref<IResult>> results, ICtx& context) {
  if (results.empty()) return nullptr;
  // This comes before the check of the type, so one result alone may be of any kind.
  if (results.size() == 1) return results.front();
  std::vector<const NBestHypothesis*> hypotheses;
  for (const Ref<IResult>& result : results) {
    const auto* const words = dynamic_cast<const NBestResult*>(result.get());
    if (words == nullptr) {
      throw NotSupportedError("MergeNBestResults called with a non-NBestResult");
    }
    for (std::size_t i = 0; i != words->GetNbrHypotheses(); ++i) {
      hypotheses.push_back(&words->BorrowHypothesis(i));
    }
  }
  // A lower score is better. Only a stable sort is sure to keep equal ones in the order in which
  // they were collected.
  std::ranges::stable_sort(hypotheses, {}, &NBestHypothesis::score);
  const auto merged = NewRef<NBestResult>(hypotheses.size(), Ref<ICtx>(&context));
  for (const NBestHypothesis* const hypothesis : hypotheses) {
    NBestHypothesis copy = *hypothesis;
    for (NBestItem& item : copy.items) {
      item.states.clear();  // they belong to one search
      item.units.clear();
    }
    if (!merged->AddHypothesis(std::move(copy))) break;
  }
  return merged;
}

}  // namespace tessal

/*
 * Turns the candidates of a search for rows into an n-best result. FillNBestResult walks through
 * them in order; MakeHypothesis lays out the items of one as words and tags, with names from
 * FetchCandidateDetails, and CandidateConfidence adds the numbers. The same index picks the items
 * and the assessment, so both loops of thought stay on one candidate.
 */
#include "tessal/search/fuzzy/candidate_n_best.h"

#include <algorithm>
#include <memory_resource>
#include <span>
#include <utility>

#include "tessal/search/fuzzy/candidate_confidence.h"
#include "tessal/tablectx/search/heard_words.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

constexpr std::uint32_t kNoConfidence = 0xFFFFFFFF;

// Where the words of a field begin, or where they end.
NBestItem MakeFieldMarker(const FuzzyCandidateDetails& details, bool isOpening) {
  // Starts as a copy of the neighbouring word and shrinks to one of its edges: a word from 10 to
  // 20 gives an opening marker at 10 to 10 and a closing one at 20 to 20.
  NBestItem marker = details.item;
  marker.kind = ItemKind::Tag;
  marker.score = 0;
  marker.conf = kNoConfidence;
  marker.text = details.tableText;
  (isOpening ? marker.endFrame : marker.beginFrame) =
      isOpening ? marker.beginFrame : marker.endFrame;
  return marker;
}

NBestHypothesis MakeHypothesis(const CandidateNames& names,
                               std::span<const FuzzySearchItem> items) {
  // Looks at the kind of k alone, so i must already be known as a word of a row. The bound on k
  // lets callers ask about i + 1 at the end.
  const auto isSameField = [&](std::size_t i, std::size_t k) {
    return k < items.size() && items[k].kind == FUZZYWORD_ROW &&
           items[k].cellKey == items[i].cellKey;
  };
  NBestHypothesis hypothesis;
  hypothesis.beginFrame = kNoFrame;
  std::optional<NBestItem> lastMarker;
  for (std::size_t i = 0; i != items.size(); ++i) {
    FuzzyCandidateDetails details = FetchCandidateDetails(names, items[i]);
    const bool isMarker = items[i].kind == FUZZYWORD_RULE;
    // A rule in front names the whole sentence and becomes no item. If it has no name, startRule
    // stays empty and the table's rule steps in below.
    if (i == 0 && isMarker) {
      hypothesis.startRule = std::move(details.item.text);
      continue;
    }
    if (!details.item.text) continue;
    // Markers carry no frames of their own and must not widen the range of the sentence.
    if (!isMarker) {
      hypothesis.beginFrame = std::min(hypothesis.beginFrame, details.item.beginFrame);
      hypothesis.endFrame = std::max(hypothesis.endFrame, details.item.endFrame);
    }
    const bool isOfRow = items[i].kind == FUZZYWORD_ROW;
    // Words with the cell keys 7, 7, 9 become open, word, word, close, then open, word, close.
    if (isOfRow && (i == 0 || !isSameField(i, i - 1))) {
      hypothesis.items.push_back(MakeFieldMarker(details, true));
    }
    // Copied, not moved: the closing marker and lastMarker still need these details.
    hypothesis.items.push_back(details.item);
    if (isOfRow && !isSameField(i, i + 1)) {
      hypothesis.items.push_back(MakeFieldMarker(details, false));
    }
    // The marker of a value has no partner among the items.
    if (isMarker) lastMarker = details.item;
    // Repeats the marker behind the last of a run of parts, so marker, part, part becomes marker,
    // part, part, marker.
    if (lastMarker && items[i].kind == FUZZYWORD_PART &&
        (i + 1 == items.size() || items[i + 1].kind != FUZZYWORD_PART)) {
      hypothesis.items.push_back(*lastMarker);
    }
  }
  if (!hypothesis.startRule) hypothesis.startRule = names.GetTableRule();
  // The grammar's name is what stands before the first '#': "menu#main" gives "menu". Without a
  // '#' it is left unset.
  const std::size_t end = hypothesis.startRule->find('#');
  if (end != std::string::npos) hypothesis.grammarName = hypothesis.startRule->substr(0, end);
  return hypothesis;
}

}  // namespace

// The cell key has two uses: for a rule it is the label of a marker, for a word in a row the id of
// the field's name. A rule returns before item.word is touched; other kinds must have a word.
FuzzyCandidateDetails FetchCandidateDetails(const CandidateNames& names,
                                            const FuzzySearchItem& item) {
  FuzzyCandidateDetails details{
      .tableText = {}, .item = {}, .cellLength = item.cellLength, .position = item.position};
  if (item.kind == FUZZYWORD_RULE) {
    details.item.kind = ItemKind::Tag;
    if (!names.HasMarkers()) return details;
    CandidateNames::Marker marker = names.FindMarker(item.cellKey);
    details.item.text = std::move(marker.name);
    details.item.userId = marker.userId;
    return details;
  }
  const FuzzySearchWord& word = *item.word;
  details.item.text = names.FindText(word);
  details.item.conf = word.confidence;
  details.item.score = static_cast<std::uint32_t>(word.wordScore);
  details.item.beginFrame = word.startFrame;
  details.item.endFrame = word.endFrame;
  if (item.kind == FUZZYWORD_ROW) {
    details.tableText = names.FindTableText(item.cellKey);
  } else {
    details.item.userId = word.userId;
  }
  return details;
}

Ref<NBestResult> FillNBestResult(const FuzzySearch& search, std::uint32_t confidenceScale) {
  const CandidateNames names(search.BorrowContext());
  const auto candidates = search.GetCandidates();
  auto result = NewRef<NBestResult>(candidates.size(), Ref<ICtx>());
  // Must return before the confidence is set up, since Assess relies on a first candidate.
  if (candidates.empty()) return result;
  // Made once for all candidates, because the marks of the first one serve the others too.
  CandidateConfidence confidence(search, search.GetWords().frameCount,
                                 names.FindConfidenceScale(confidenceScale));
  for (std::size_t i = 0; i != candidates.size(); ++i) {
    NBestHypothesis hypothesis = MakeHypothesis(names, candidates[i].items);
    const CandidateConfidence::Assessment found = confidence.Assess(i);
    hypothesis.conf = found.conf;
    hypothesis.score = found.score;
    hypothesis.lmScore = found.lmScore;
    hypothesis.speechCoverage = found.speechCoverage;
    // Once the result refuses a hypothesis the rest are dropped, so it holds an unbroken run from
    // the first candidate on.
    if (!result->AddHypothesis(std::move(hypothesis))) break;
  }
  return result;
}

}  // namespace tessal

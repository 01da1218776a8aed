/*
 * Turns the paths a finished word-pair search fetches into an n-best list with scores, times and
 * confidences. Build runs the paths in order through a single HypothesisMaker, which picks out the
 * word ends, takes differences of running scores, and carries the word count of the first usable
 * path over to the later ones. Paths without shown words are dropped, and so are repeated word
 * sequences unless the search records units. In that case a tag result with the unit-level path is
 * attached as a companion.
 */
#include "tessal/search/wordpair/word_pair_result_builder.h"

#include <algorithm>
#include <memory_resource>
#include <optional>
#include <utility>
#include <vector>

#include "tessal/platform/wrap.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/tag_result.h"
#include "tessal/search/wordpair/word_pair_decoder.h"

namespace tessal {
namespace {

// Units are counted from 0, so a pronunciation of three units ends at unit 2.
bool IsWordEnd(const WordPairContext& grammar, const HistoryElement& element) {
  const auto& pronunciations = grammar.words()[element.place.word].pronunciations;
  return element.place.unit + 1u == pronunciations[element.place.pronunciation].size();
}

// Keeps references into the search, which must outlive it. Use one instance per list and feed it
// the paths in list order, because nbrInBest_ is set by the first path that shows a word.
class HypothesisMaker {
 public:
  explicit HypothesisMaker(const WordPairDP& search)
      : search_(search), grammar_(search.grammar()), header_(search.model().GetHeader()) {}

  // Nothing for a path without words that are shown.
  std::optional<NBestHypothesis> Make(const HistoryPath& path) {
    words_.clear();
    std::uint32_t nbrShown = 0;
    for (const HistoryElement& element : path.elements) {
      if (!IsWordEnd(grammar_, element)) continue;
      // Words that are not shown are kept too: their end frames and scores mark where the next
      // word begins.
      words_.push_back(element);
      nbrShown += IsShown(element) ? 1 : 0;
    }
    if (nbrShown == 0) return std::nullopt;
    // Must be set before the score below and OfHypothesis(), which both use it.
    if (nbrInBest_ == 0) nbrInBest_ = nbrShown;

    const std::uint32_t penalty = header_.wordPenalty;
    NBestHypothesis hypothesis;
    // The same count is taken off each path, so the order by cost holds. With penalty 50 and two
    // words in the first path, 1000 becomes 900; a later three-word path at 1040 becomes 990 - 50
    // = 940. With its own count it would get 890 and overtake the first.
    hypothesis.score = ToScore(path.score - std::int64_t{penalty} * nbrInBest_);
    hypothesis.lmScore = nbrShown * penalty;
    hypothesis.beginFrame = kNoFrame;
    hypothesis.endFrame = search_.nbrFramesDone();
    std::uint32_t begin = 0;
    std::int64_t before = 0;
    for (const HistoryElement& word : words_) {
      if (IsShown(word)) {
        // Begin frames do not fall along the path, so the first shown word decides; unshown words
        // ahead of it are left out.
        hypothesis.beginFrame = std::min(hypothesis.beginFrame, begin);
        // Scores run on along the path: word ends at 300 and 700 give the second word 400.
        hypothesis.items.push_back(MakeItem(word, begin, word.score - before, penalty));
      }
      begin = word.frame;
      before = word.score;
    }
    hypothesis.conf = OfHypothesis();
    return hypothesis;
  }

 private:
  bool IsShown(const HistoryElement& element) const {
    return (grammar_.words()[element.place.word].flags & WordPairContext::kIsShown) != 0;
  }
  // A cost below zero becomes 0; the cast to unsigned would otherwise wrap it to a huge value.
  std::uint32_t ToScore(std::int64_t cost) const {
    return ShiftLeft(static_cast<std::uint32_t>(std::max<std::int64_t>(cost, 0)),
                     header_.scoreShift);
  }

  NBestItem MakeItem(const HistoryElement& element, std::uint32_t begin, std::int64_t score,
                     std::uint32_t penalty) const {
    const WordPairContext::Word& word = grammar_.words()[element.place.word];
    NBestItem item;
    item.label = word.id;
    item.beginFrame = begin;
    item.endFrame = element.frame;
    // A word without frames has no segment to rate and keeps the item's default confidence.
    if (begin != element.frame) {
      // Only the sound counts. The penalty would ruin short words.
      const auto sound = static_cast<std::uint32_t>(score - word.penalty);
      item.conf = Confidence_OfSegment(header_.scoreShift, header_.confidenceScale,
                                       search_.totals().reference(), sound, begin, element.frame);
    }
    item.score = ToScore(score - penalty);
    item.lmScore = penalty;
    for (const UnitId unit : word.pronunciations[element.place.pronunciation]) {
      item.states.push_back(static_cast<std::uint16_t>(StateIndex(unit)));
    }
    return item;
  }

  // Words that stand for any speech count for nothing.
  std::uint32_t OfHypothesis() const {
    const ScoreTotals garbage = search_.totals().garbage();
    const std::uint32_t last = search_.nbrFramesDone();
    std::uint32_t fillerFrames = 0;
    std::uint32_t fillerGarbage = 0;
    std::int64_t fillerScore = 0;
    HistoryElement before{{}, 0, 0};
    HistoryElement beforeLast = before;
    for (const HistoryElement& word : words_) {
      const auto& units =
          grammar_.words()[word.place.word].pronunciations[word.place.pronunciation];
      // The last unit alone decides whether a word is filler. If words end at frames 10, 30 and 50
      // and the second is filler, 20 frames are taken off and 30 of 50 remain.
      if (StateIndex(units.back()) == header_.anySpeechState) {
        fillerFrames += word.frame - before.frame;
        fillerScore += word.score - before.score;
        fillerGarbage += garbage[word.frame] - garbage[before.frame];
      }
      // After the loop this holds the end of the last word but one, or the zero element if there
      // is a single word. For ends at 10, 30 and 50 it is 30, so the last word spans 20 frames.
      beforeLast = before;
      before = word;
    }
    const std::int64_t trailing = words_.back().score - beforeLast.score;
    const std::int64_t penalties = std::int64_t{header_.wordPenalty} * nbrInBest_;
    ConfidenceWordInContext word;
    word.score = static_cast<std::uint32_t>(words_.back().score - fillerScore - penalties);
    word.frames = last - fillerFrames;
    word.garbage = garbage[last] - fillerGarbage;
    word.before = words_.front().frame;
    word.after = last - beforeLast.frame;
    word.outerScore = static_cast<std::uint32_t>(trailing + words_.front().score);
    return Confidence_OfWordInContext(word, header_.scoreShift, header_.confidenceScale,
                                      search_.totals().silence(), garbage, last);
  }

  const WordPairDP& search_;
  const WordPairContext& grammar_;
  const AcModHeader& header_;
  std::uint32_t nbrInBest_ = 0;        // words shown of the best path that has any
  std::vector<HistoryElement> words_;  // of the path at hand
};

// Compares labels in order, and the number of items. Times, scores, pronunciations and unshown
// words make no difference.
bool HasSameWords(const NBestHypothesis& a, const NBestHypothesis& b) {
  return std::ranges::equal(a.items, b.items, {}, &NBestItem::label, &NBestItem::label);
}

// The number by which the context knows a word that stands in a grammar made for it.
std::uint64_t GetWordId(const WordPairContext& grammar, std::uint32_t word) {
  ICtx* const parent = grammar.BorrowParentCtx();
  if (parent == nullptr) return word;
  const std::uint32_t id = grammar.words()[word].id;
  // User ids are consulted only if the parent context has a parent of its own.
  return parent->BorrowParentCtx() != nullptr && parent->HasUserIds() ? parent->GetUserId(id).low
                                                                      : id;
}

Ref<TagResult> MakeTagResult(const WordPairDP& search, std::span<const HistoryPath> paths) {
  const WordPairContext& grammar = search.grammar();
  const ScoreTotals totals = search.totals().reference();
  const auto result =
      NewRef<TagResult>(paths.size(), std::vector<std::uint32_t>(totals.begin(), totals.end()),
                        Ref<ICtx>(grammar.BorrowParentCtx()));
  for (const HistoryPath& path : paths) {
    // The first record is a header, filled in once the number of records after it is known: three
    // units with one word end make four.
    std::vector<TagRecord> records(1);
    for (const HistoryElement& element : path.elements) {
      const auto score = static_cast<std::uint32_t>(element.score);
      const auto& [word, pronunciation, unit] = element.place;
      const UnitId state = grammar.words()[word].pronunciations[pronunciation][unit];
      records.push_back({TagType::State, element.frame, score, StateIndex(state)});
      if (!IsWordEnd(grammar, element)) continue;
      // Follows the state record of the word's last unit, with the same frame and score.
      records.push_back({TagType::Word, element.frame, score, GetWordId(grammar, word)});
    }
    records[0].value = records.size() - 1;
    if (!result->AddHypothesis(std::move(records))) break;
  }
  return result;
}

}  // namespace

Ref<IResult> WordPairResultBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                          std::uint32_t endOfSpeechFrame) {
  // Throws std::bad_cast if the decoder is of another kind.
  auto& search = dynamic_cast<WordPairDP&>(decoder);
  ICtx* const parent = search.grammar().BorrowParentCtx();
  // Set apart from nbrHypotheses, since some of the fetched paths may be dropped below.
  const std::uint32_t nbrPaths =
      parent != nullptr ? parent->Config().GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS) : 1;
  const std::span<const HistoryPath> paths = search.FetchNBest().Fetch(nbrPaths);

  const auto result = NewRef<NBestResult>(nbrHypotheses, Ref<ICtx>(parent));
  result->SetFxFrames({0, endOfSpeechFrame});
  if (search.IsStopped()) result->SetTimeoutState(NBestResult::TimeoutState::Stopped);
  HypothesisMaker maker(search);
  for (const HistoryPath& path : paths) {
    if (result->GetNbrHypotheses() >= nbrHypotheses) break;
    std::optional<NBestHypothesis> hypothesis = maker.Make(path);
    if (!hypothesis) continue;
    bool isKnown = false;
    // When units are recorded the loop body never runs, so paths with the same words but different
    // units stay as separate entries.
    for (std::size_t n = 0; !search.RecordsUnits() && n < result->GetNbrHypotheses(); ++n) {
      isKnown |= HasSameWords(result->BorrowHypothesis(n), *hypothesis);
    }
    if (isKnown) continue;
    // Down the list they never rise.
    if (const std::size_t nbrAdded = result->GetNbrHypotheses(); nbrAdded != 0) {
      // Looking at one neighbour is enough, as it has been capped already: 70, 85, 60 becomes 70,
      // 70, 60.
      hypothesis->conf = std::min(hypothesis->conf, result->BorrowHypothesis(nbrAdded - 1).conf);
    }
    if (!result->AddHypothesis(std::move(*hypothesis))) break;
  }
  if (search.RecordsUnits()) result->AddCompanion(MakeTagResult(search, paths));
  return result;
}

}  // namespace tessal

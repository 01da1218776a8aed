/*
 * Collects the words of first-pass results and rates them by how much less they cost than any
 * speech in the same frames. AddFirstPassResult() gives each hypothesis to a Hypothesis object,
 * which sorts the words into row words, extra words and parts of values, and undoes its own
 * additions if they fit too badly as a whole. ScoreWords() comes after all results: it turns
 * scores into evidence, drops weak row words and joins the parts of a value into one extra word.
 * Values refer to parts by index, so parts must keep their places.
 */
#include "tessal/tablectx/search/heard_words.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

constexpr std::uint32_t kMinTreeFrames = 5;  // shorter words of word lists are noise

// What any speech would have cost in the frames of a word.
std::int64_t AnySpeechOf(const FirstPassEntry& entry, std::uint32_t start, std::uint32_t end) {
  const FrameTotals& totals = entry.anySpeech;
  // Totals run up from the first frame, so the difference covers both ends: for frames 3 to 5 it
  // is At(5) - At(2). A start of 0 counts as 1, which keeps the index from wrapping.
  return std::int64_t{totals.At(end)} - totals.At(std::max(start, 1u) - 1);
}

void Score(FuzzySearchWord& word, std::int32_t frameBonus) {
  const FirstPassEntry& entry = *word.firstPassEntry;
  const std::int64_t bonus = std::int64_t{word.duration} * frameBonus;
  if (entry.contextKind != CTXKIND_TREE) {
    // Above 0, the word fits better than any speech: with 500 for any speech, a score of 420 and
    // no bonus, the evidence is 80.
    word.evidence = Saturate<std::int32_t>(AnySpeechOf(entry, word.startFrame, word.endFrame) +
                                           bonus - word.wordScore);
    return;
  }
  // The score is that of the whole utterance, in which any speech stands around the word.
  const std::int64_t total = entry.anySpeech.Last();
  const std::uint32_t start = word.startFrame > 1 ? word.startFrame - 1 : word.startFrame;
  word.evidence = Saturate<std::int32_t>(bonus + total - word.wordScore);
  // Leaves the word's own share of the score. With a total of 1000, a score of 900 and totals of
  // 400 and 600 around the word, 100 remains, against 200 for any speech there. The evidence must
  // be taken before, as it needs the score of the whole utterance; scoring a word twice would take
  // the rest off again.
  word.wordScore =
      Saturate<std::int32_t>(word.wordScore + std::int64_t{entry.anySpeech.At(word.endFrame)} -
                             entry.anySpeech.At(start) - total);
}

}  // namespace

// One sentence, which may have to be taken back.
class HeardWords::Hypothesis {
 public:
  Hypothesis(HeardWords& words, const FirstPassEntry& entry, IFuzzySearchCtx& table,
             std::int32_t frameBonus)
      : words_(words),
        entry_(entry),
        table_(table),
        firstPass_(table.BorrowFirstPass()),
        isTree_(entry.contextKind == CTXKIND_TREE),
        frameBonus_(frameBonus),
        nbrRowWords_(words.rowWords.size()),
        nbrExtraWords_(words.extraWords.size()),
        nbrParts_(words.parts.size()),
        nbrValues_(words.values.size()),
        earliestStart_(words.earliestStart),
        latestEnd_(words.latestEnd) {}

  void Add(const NBestHypothesis& hypothesis) {
    for (const NBestItem& item : hypothesis.items) {
      if (IsWord(item)) {
        AddWord(item, isTree_ ? hypothesis.score : item.score);
      } else if (item.text) {
        MeetMarker(*item.text);
      }
    }
    // Comes before the check below, so that a value closed here is taken back as well.
    if (!open_.empty()) CloseInnermost();
    // The sum decides, so a word that fits badly stays if the others make up for it. For a word
    // list nothing is summed up, and the hypothesis stays.
    if (evidence_ < 0) TakeBack();
  }

 private:
  void AddWord(const NBestItem& item, std::uint32_t score) {
    std::uint32_t start = item.beginFrame;
    const std::uint32_t end = item.endFrame;
    // In a grammar result, the begin frame isn't counted as part of the word: 10 to 15 becomes 11
    // to 15, with a duration of 5. If both are equal, the word keeps that one frame.
    if (!isTree_ && start < end) ++start;
    // The order matters: with start after end, the unsigned difference would wrap. In a word list,
    // 10 to 14 is too short and 10 to 15 is just long enough.
    if (start > end || (isTree_ && end - start < kMinTreeFrames)) return;
    if (end > kMaxFrame) throw InternalError(0x82472d5b);

    const FuzzyWordKind kind = KindOf(item);
    FuzzySearchWord word{.firstPassWordId = item.label,
                         .wordScore = Saturate<std::int32_t>(score),
                         .startFrame = start,
                         .endFrame = end,
                         .duration = end - start + (isTree_ ? 0 : 1),
                         .userId = item.userId,
                         .confidence = item.conf,
                         .firstPassEntry = &entry_};
    // A word that is dropped here adds no evidence and doesn't open or close a value either.
    if (!Name(word, item, kind)) return;
    if (!isTree_) {
      evidence_ += AnySpeechOf(entry_, start, end) + std::int64_t{word.duration} * frameBonus_ -
                   word.wordScore;
    }
    const std::uint32_t index = Take(word, kind);
    if (kind == FUZZYWORD_PART) {
      // Values can be nested, and a word belongs to all that are open around it.
      for (ValueSequence& sequence : open_) sequence.parts.push_back(index);
    } else if (item.text) {
      MeetMarker(*item.text);
    }
  }

  FuzzyWordKind KindOf(const NBestItem& item) const {
    // Asked first, as a marker from the tree would otherwise be taken for a word to look for in
    // rows.
    if (isTree_ && firstPass_.IsMarker(item.label)) return FUZZYWORD_HOST;
    if (entry_.passFlag == PassFlag::Table) return FUZZYWORD_ROW;
    return open_.empty() ? FUZZYWORD_HOST : FUZZYWORD_PART;
  }

  // Finds out which word it is. False when the table doesn't know it.
  bool Name(FuzzySearchWord& word, const NBestItem& item, FuzzyWordKind kind) {
    const bool isOfTable = entry_.passFlag == PassFlag::Table;
    // Only the tree itself tells which text of the table a word of it is.
    if (kind != FUZZYWORD_PART && entry_.resultCtx != nullptr &&
        (!isOfTable || table_.HasCompiledTree())) {
      word.userId = entry_.resultCtx->GetUserId(item.label);
    }
    word.wordId = word.userId.low;
    if (isOfTable) {
      if (item.text) word.wordId = table_.FindWord(*item.text).value_or(FuzzySearchWord::kNone);
      // Only row words need an id in the table. A marker is kept without one.
      return word.wordId != FuzzySearchWord::kNone || kind != FUZZYWORD_ROW;
    }
    if (!item.text) return true;
    word.text = *item.text;
    // Without a label from the result, the word is looked up by its text and user id; if that
    // fails too, it stays kNoLabel.
    if (item.label == kNoLabel && kind != FUZZYWORD_PART && entry_.firstPassCtx != nullptr) {
      word.firstPassWordId = firstPass_.BorrowHostWords()
                                 .Find(*entry_.firstPassCtx, word.text, word.userId)
                                 .value_or(kNoLabel);
    }
    return true;
  }

  // The index of the word in its list, also when it was there before.
  std::uint32_t Take(const FuzzySearchWord& word, FuzzyWordKind kind) {
    auto& list = words_.ListOf(kind);
    const bool isRow = kind == FUZZYWORD_ROW;
    // For row words, user and first-pass ids are left out, so the same table word with the same
    // score and frames is taken once, whatever ids it came with. The score is still the raw one:
    // from a word list, the same word in hypotheses with 900 and 950 is taken twice.
    const Key key(kind, word.wordId, word.wordScore, isRow ? 0 : word.userId.high,
                  isRow ? 0 : word.userId.low, word.startFrame, word.endFrame,
                  isRow ? 0 : word.firstPassWordId);
    // The size before the word is added is the index it will get.
    const auto [known, isNew] = words_.known_.emplace(key, static_cast<std::uint32_t>(list.size()));
    if (isNew) {
      taken_.push_back(key);
      list.push_back(word);
      words_.earliestStart = std::min(words_.earliestStart, word.startFrame);
      words_.latestEnd = std::max(words_.latestEnd, word.endFrame);
    }
    return known->second;
  }

  // The first marker of a value opens it, the next one with the same name closes it.
  void MeetMarker(std::string_view name) {
    const auto slot = firstPass_.FindSuperword(name);
    if (!slot) return;
    // Only the innermost value is compared. In A B x B A, the second B closes B and the last A
    // closes A, and both values have x as a part.
    if (!open_.empty() && open_.back().slot == *slot) {
      CloseInnermost();
    } else {
      open_.push_back({*slot, {}});
    }
  }

  void CloseInnermost() {
    // Values without parts are left out, as JoinValues() reads the first part of each.
    if (!open_.back().parts.empty()) words_.values.push_back(std::move(open_.back()));
    open_.pop_back();
  }

  void TakeBack() {
    words_.rowWords.resize(nbrRowWords_);
    words_.extraWords.resize(nbrExtraWords_);
    words_.parts.resize(nbrParts_);
    words_.values.resize(nbrValues_);
    words_.earliestStart = earliestStart_;
    words_.latestEnd = latestEnd_;
    // Otherwise the keys would lead to indexes that are gone or belong to other words, and a later
    // hypothesis couldn't add these words. Words known from earlier hypotheses aren't in `taken_`
    // and stay.
    for (const Key& key : taken_) words_.known_.erase(key);
  }

  HeardWords& words_;
  const FirstPassEntry& entry_;
  IFuzzySearchCtx& table_;
  FuzzyFirstPass& firstPass_;
  const bool isTree_;
  const std::int32_t frameBonus_;
  std::int64_t evidence_ = 0;
  std::vector<ValueSequence> open_;
  std::vector<Key> taken_;
  // As it was before.
  const std::size_t nbrRowWords_, nbrExtraWords_, nbrParts_, nbrValues_;
  const std::uint32_t earliestStart_, latestEnd_;
};

HeardWords::HeardWords(std::pmr::memory_resource* arena)
    : rowWords(arena), extraWords(arena), parts(arena), values(arena), known_(arena) {}

std::pmr::vector<FuzzySearchWord>& HeardWords::ListOf(FuzzyWordKind kind) noexcept {
  if (kind == FUZZYWORD_ROW) return rowWords;
  return kind == FUZZYWORD_PART ? parts : extraWords;
}

void HeardWords::AddFirstPassResult(const FirstPassEntry& entry, IFuzzySearchCtx& table,
                                    std::int32_t frameBonus) {
  const auto nbrTotals = static_cast<std::uint32_t>(entry.anySpeech.All().size());
  // An empty list never gets past this, so Last() is read only where there is a total.
  if (nbrTotals > frameCount) {
    frameCount = nbrTotals;
    totalAnySpeech = entry.anySpeech.Last();
  }
  for (std::size_t i = 0; i != entry.result->GetNbrHypotheses(); ++i) {
    const NBestHypothesis& hypothesis = entry.result->BorrowHypothesis(i);
    largestEndFrame = std::max(largestEndFrame, hypothesis.endFrame);
    if (entry.passFlag == PassFlag::Table) {
      largestOwnEndFrame = std::max(largestOwnEndFrame, hypothesis.endFrame);
    }
    // A new object for each hypothesis, so that taking back goes no further than the words this
    // one added.
    Hypothesis(*this, entry, table, frameBonus).Add(hypothesis);
  }
  lastEntry = &entry;
}

void HeardWords::ScoreWords(std::int32_t frameBonus) {
  for (auto* const list : {&rowWords, &extraWords, &parts}) {
    for (FuzzySearchWord& word : *list) Score(word, frameBonus);
  }
  // Evidence of exactly 0 isn't enough. This shifts the indexes in `known_`, so no results may be
  // added afterwards. Extra words and parts stay however badly they fit.
  std::erase_if(rowWords, [](const FuzzySearchWord& word) { return word.evidence < 1; });
  // Needs the parts scored, as it adds up their evidence and scores.
  JoinValues();
}

void HeardWords::JoinValues() {
  // Puts equal values next to each other, as unique() removes only neighbours. Values with fewer
  // parts come first, then those with the lower slot.
  std::ranges::sort(values, [](const ValueSequence& a, const ValueSequence& b) {
    const auto size = [](const ValueSequence& value) { return value.parts.size(); };
    return std::tuple(size(a), a.slot) != std::tuple(size(b), b.slot)
               ? std::tuple(size(a), a.slot) < std::tuple(size(b), b.slot)
               : a.parts < b.parts;
  });
  values.erase(std::unique(values.begin(), values.end()), values.end());
  for (std::uint32_t i = 0; i != values.size(); ++i) {
    // `wordId` is the index in `values`, so that list must keep its order from here on. The start
    // frame begins at the maximum so that the first part sets it.
    FuzzySearchWord value{.wordId = i,
                          .firstPassWordId = kValueWord,
                          .startFrame = kMaxFrame,
                          .userId = {0, 0},
                          .firstPassEntry = parts[values[i].parts.front()].firstPassEntry};
    std::int64_t evidence = 0;
    std::int64_t score = 0;
    for (const std::uint32_t index : values[i].parts) {
      const FuzzySearchWord& part = parts[index];
      value.startFrame = std::min(value.startFrame, part.startFrame);
      value.endFrame = std::max(value.endFrame, part.endFrame);
      // Gaps between parts don't count: 11 to 15 and 21 to 23 give 8, not 13.
      value.duration += part.duration;
      evidence += part.evidence;
      score += part.wordScore;
    }
    // Parts can make up for each other: 120 and -50 give 70, and the value is kept, as it would be
    // with 0. One that is skipped stays in `values`, so the other indexes still fit.
    if (evidence < 0) continue;
    value.evidence = Saturate<std::int32_t>(evidence);
    value.wordScore = Saturate<std::int32_t>(score);
    extraWords.push_back(value);
  }
}

}  // namespace tessal

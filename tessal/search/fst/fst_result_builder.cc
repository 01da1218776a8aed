/*
 * Turns the lattice of a finished FSTDP search into an NBestResult. Build closes the lattice,
 * takes its paths, and for each one calls PutStartRuleFirst, ToHypothesis and Judge::Assess in
 * that order; Assess needs items and path elements to match index by index. One Judge serves all
 * the hypotheses, because it carries the confidence ceiling and the frame marks on from the first
 * one to the later ones. Frame totals, and a lattice if the root context asks for it, are added
 * even if no path was found.
 */
#include "tessal/search/fst/fst_result_builder.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <ranges>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/context/fst_context.h"
#include "tessal/context/grammarinfo/ext_info_interfaces.h"
#include "tessal/platform/error.h"
#include "tessal/result/lattice_result.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/tag_pairs.h"
#include "tessal/search/fst/fst_decoder.h"
#include "tessal/search/fst/lattice_fst.h"
#include "tessal/search/fst/lattice_paths.h"

namespace tessal {
namespace {

constexpr std::uint32_t kMostConfidence = 10000;
// States. Shorter words are often unsure, also when they are right.
constexpr std::size_t kLongWord = 8;
// A word that was said costs less than this against any other place for it. With more, rows are
// found in sentences that lack a part.
constexpr std::int64_t kWordBeam = 600;
// But the last word of "to gate two" can fit "to" better than that one itself does. So words may cost
// this much where all of the sentence fits better than any speech.
constexpr std::int64_t kFittingWordBeam = 2500;

bool IsRule(const IExtInfo* grammar, fst::Label label) {
  if (grammar == nullptr) return false;
  for (std::uint32_t i = 0; i < grammar->GetNbrRules(); ++i) {
    if (grammar->GetRuleByIndex(i).label == label) return true;
  }
  return false;
}

// A search that runs backward meets the name of the start rule at the wrong end.
void PutStartRuleFirst(LatticePath& path, ICtx& context) {
  // After a second search the rules belong to the grammar of the parent, not to the small one that
  // was searched.
  ICtx* const parent = context.BorrowParentCtx();
  ICtx& first = parent != nullptr ? *parent : context;
  auto* const view = first.QueryInterface<ICtxFstView>();
  std::vector<LatticeElement>& elements = path.elements;
  if (first.GetDecodingStrategy() == 0 || view == nullptr || !view->HasRules() ||
      elements.size() < 2 || elements.back().isWord) {
    return;
  }
  if (parent != nullptr) {
    if (!IsRule(view->BorrowExtInfo(), elements.back().label)) return;
    elements.back().entryCost = elements.back().exitCost;
  }
  // The last element goes to the front and the others keep their order: A B R becomes R A B.
  std::ranges::rotate(elements, elements.end() - 1);
  // The marker gets no length of its own; elements[1] exists because shorter paths have returned
  // above.
  elements[0].beginFrame = elements[0].endFrame = elements[1].beginFrame;
}

// The states through which the words go, with silence in the gaps: one for each frame where the
// search knows that, else each once.
class StateWriter {
 public:
  StateWriter(const SearchLattice& lattice, const HMMDict& dictionary)
      : lattice_(lattice), dictionary_(dictionary), lastFrame_(lattice.GetLargestFrame()) {}

  // Elements have to come in the order of the path, since nextFrame_ remembers where the one
  // before ended.
  std::vector<std::uint16_t> Write(const LatticeElement& element, bool isLast) {
    std::vector<std::uint16_t> states;
    const std::uint16_t silence = dictionary_[0].units()[0];
    // A gap gives a single silence state, however long it is. After a word that ended at 10,
    // nextFrame_ is 11: a begin of 11 adds nothing, a begin of 15 adds one state.
    if (element.beginFrame > nextFrame_) states.push_back(silence);
    for (std::size_t i = 0; i < element.entries.size(); ++i) {
      std::span<const UnitId> units = lattice_.AlignmentOf(element.entryArcs[i]);
      if (units.empty()) units = dictionary_[element.entries[i]].units();
      states.insert(states.end(), units.begin(), units.end());
    }
    if (isLast && element.endFrame < lastFrame_) states.push_back(silence);
    nextFrame_ = element.endFrame + 1;
    return states;
  }

 private:
  const SearchLattice& lattice_;
  const HMMDict& dictionary_;
  std::uint32_t lastFrame_;
  std::uint32_t nextFrame_ = 0;
};

// Tells how sure the parts of hypotheses are.
class Judge {
 public:
  // `marksSpeech`: frames between the words that look like speech count against them.
  Judge(const FSTDP& decoder, std::uint32_t lastFrame, const IExtInfoLookup* lookup,
        bool marksSpeech, std::uint32_t endOfSpeechFrame)
      : shift_(decoder.model().GetHeader().scoreShift),
        scale_(decoder.model().GetHeader().confidenceScale),
        silence_(decoder.totals().silence()),
        garbage_(decoder.totals().garbage()),
        reference_(decoder.totals().reference().begin(), decoder.totals().reference().end()),
        lastFrame_(lastFrame),
        endOfSpeech_(endOfSpeechFrame),
        lookup_(lookup),
        marksSpeech_(marksSpeech && silence_[0] == 0) {  // only with totals that run forward
    // Words are compared with totals that run forward.
    if (reference_[0] != 0) {
      // Backward totals begin with the full sum and fall to 0. Taken from that sum, 30, 18, 0
      // becomes 0, 12, 30, and the first step counts 12 either way.
      const std::uint32_t all = reference_[0];
      for (std::uint32_t& total : reference_) total = all - total;
    }
  }

  // Hypotheses must come in best first, and the elements must be those that the items were made
  // from. Of confidences 7000, 8000 and 5000 in a row, the second is lowered to 7000.
  void Assess(NBestHypothesis& hypothesis, std::span<const LatticeElement> elements) {
    std::vector<NBestItem>& items = hypothesis.items;
    CollectWords(items);
    const std::uint32_t conf = OfHypothesis(hypothesis);
    // Down the list they never rise.
    hypothesis.conf = mostConfidence_ = std::min(conf, mostConfidence_);

    hypothesis.minLongWordConf = kMostConfidence;
    if (lookup_ != nullptr) FindPartners(items);
    for (std::size_t i = 0; i < items.size(); ++i) {
      NBestItem& item = items[i];
      if (item.kind != ItemKind::Word) {
        if (lookup_ != nullptr) AssessTag(items, i, elements);
        continue;
      }
      // A word without length has no frames to be compared over, so it gets 0.
      item.conf = item.beginFrame == item.endFrame
                      ? 0
                      : Confidence_OfSegment(shift_, scale_, reference_, item.score,
                                             item.beginFrame, item.endFrame);
      // Only hypotheses made with hasStates have states here. For the others no word counts as
      // long, and minLongWordConf stays at kMostConfidence.
      if (item.states.size() >= kLongWord) {
        hypothesis.minLongWordConf = std::min(hypothesis.minLongWordConf, item.conf);
      }
    }
  }

 private:
  void CollectWords(std::span<const NBestItem> items) {
    begins_.clear();
    ends_.clear();
    scores_.clear();
    // Tags keep 0, which is no word index of theirs: tag, word, word, tag gives 0, 0, 1, 0.
    wordOfItem_.assign(items.size(), 0);
    for (std::size_t i = 0; i < items.size(); ++i) {
      if (items[i].kind != ItemKind::Word) continue;
      wordOfItem_[i] = static_cast<std::uint32_t>(begins_.size());
      begins_.push_back(items[i].beginFrame);
      ends_.push_back(items[i].endFrame);
      scores_.push_back(items[i].score);
    }
    // The frames of the best hypothesis hold for all.
    if (marksSpeech_ && flags_.empty()) {
      const std::size_t nbrFrames = silence_.size() - 1;
      flags_.resize(nbrFrames);
      perFrame_.resize(nbrFrames);
      Confidence_MarkFrames(silence_, garbage_, std::min(endOfSpeech_, lastFrame_), Words(),
                            Frames());
    }
  }
  ConfidenceSegments Words() const { return {begins_, ends_, scores_}; }
  ConfidenceFrames Frames() { return {flags_, perFrame_}; }
  bool IsBackward() const { return silence_[lastFrame_] < silence_[0]; }

  std::uint32_t OfHypothesis(NBestHypothesis& hypothesis) {
    if (marksSpeech_) {
      std::uint32_t gapFrames = 0;
      std::uint32_t score = 0;
      return Confidence_OfHypothesis(shift_, scale_, silence_, garbage_, Words(), Frames(),
                                     gapFrames, score);
    }
    // front() and back() need a hypothesis with at least one word.
    const std::uint32_t first = begins_.front();
    const std::uint32_t last = ends_.back();
    ConfidenceWordInContext word;
    word.score = hypothesis.score;
    word.frames = lastFrame_;
    word.before = first;
    word.after = lastFrame_ - last;
    // The outer score is the silence before the first word plus that after the last. Say these are
    // 40 and 30: forward totals at 0, first, last and lastFrame_ of 0, 40, 300, 330 give 330 - 300
    // + 40 = 70, and backward ones of 330, 290, 30, 0 give 30 + (330 - 290) = 70.
    if (IsBackward()) {
      word.outerScore = silence_[last] + (silence_[0] - silence_[first]);
      word.garbage = garbage_[0];
    } else {
      word.outerScore = silence_[lastFrame_] - silence_[last] + silence_[first];
      word.garbage = garbage_[lastFrame_];
    }
    return Confidence_OfWordInContext(word, shift_, scale_, silence_, garbage_, lastFrame_);
  }

  // An item of another kind still counts as a word if the lookup knows neither a tag name nor a
  // rule for its label. Needs lookup_, which Assess checks before any call leads here.
  bool IsWord(const NBestItem& item) const {
    if (item.kind == ItemKind::Word) return true;
    const IExtInfoLookup::RuleNames rule = lookup_->LookupRule(item.label);
    return !lookup_->LookupTag(std::nullopt, item.label).name && !rule.grammar && !rule.rule;
  }

  void FindPartners(std::span<const NBestItem> items) {
    std::vector<IExtInfoLookup::TagName> tags(items.size());
    for (std::size_t i = 0; i < items.size(); ++i) {
      if (items[i].kind == ItemKind::Word) continue;
      tags[i] = lookup_->LookupTag(std::nullopt, items[i].label);
    }
    // Markers are partners if both name and user id agree. Items without a tag name take no part.
    partners_ = PairTags(
        items.size(), TagNesting::MayCross, [&](std::size_t i) { return tags[i].name.has_value(); },
        [&](std::size_t i, std::size_t k) {
          return tags[i].name == tags[k].name && tags[i].userId == tags[k].userId;
        });
  }

  // A marker tells of all the words in the tag.
  void AssessTag(std::vector<NBestItem>& items, std::size_t index,
                 std::span<const LatticeElement> elements) {
    // A marker without a partner keeps the confidence that ToHypothesis gave it.
    if (partners_[index] == kNoPartner) return;
    // index may be the opening or the closing marker; both work on the same span and get the same
    // score.
    const auto [low, high] = std::minmax(index, partners_[index]);
    // Other markers at either end are skipped, so that first and last are words. With markers at 2
    // and 6 and words at 4 and 5, first becomes 4 and last 5.
    std::size_t first = low + 1;
    while (first < high && !IsWord(items[first])) ++first;
    std::size_t last = high - 1;
    while (last > low && !IsWord(items[last])) --last;
    if (first >= high || last <= low) return;

    const LatticeElement& firstElement = elements[first];
    const LatticeElement& lastElement = elements[last];
    // The cost from entering the first word to leaving the last, less the weight in it. Costs of
    // 900 and 400 with weights of 120 and 70 give 500 - 50 = 450.
    const std::int64_t score = firstElement.entryCost - lastElement.exitCost -
                               (firstElement.entryWeight - lastElement.exitWeight);
    ConfidenceWord word;
    word.score = static_cast<std::uint32_t>(score);
    word.first = items[first].beginFrame;
    word.end = items[last].endFrame;
    word.frames = word.end - word.first;
    word.before = word.first;
    // Counts the frames back to the nearest word before the tag; without one, all frames from the
    // start stay in. A first word at 50 after one that ended at 42 gives 8, else 50.
    for (std::size_t i = first; i-- > 0;) {
      if (!IsWord(items[i])) continue;
      word.before = word.first - items[i].endFrame;
      break;
    }
    word.after = lastFrame_ - word.end;
    for (std::size_t i = last + 1; i < items.size(); ++i) {
      if (!IsWord(items[i])) continue;
      word.after = items[i].beginFrame - word.end;
      break;
    }
    word.garbage = IsBackward() ? garbage_[word.first] - garbage_[word.end]
                                : garbage_[word.end] - garbage_[word.first];

    NBestItem& item = items[index];
    item.conf = marksSpeech_
                    ? Confidence_OfSegments(shift_, scale_, silence_, garbage_, Words(), Frames(),
                                            wordOfItem_[first], wordOfItem_[last])
                    : Confidence_OfWord(word, shift_, scale_, silence_, garbage_);
    item.score = word.score;
    // A marker is a point in time: the opening one sits where the first word begins, the closing
    // one where the last word ends.
    item.beginFrame = item.endFrame = index == low ? word.first : word.end;
  }

  std::uint16_t shift_;
  std::uint32_t scale_;
  // Must stay declared before marksSpeech_, whose initializer reads silence_[0].
  ScoreTotals silence_;
  ScoreTotals garbage_;
  std::vector<std::uint32_t> reference_;
  std::uint32_t lastFrame_;
  std::uint32_t endOfSpeech_;
  const IExtInfoLookup* lookup_;
  bool marksSpeech_;
  std::uint32_t mostConfidence_ = 0xFFFFFFFF;

  // The words of the hypothesis.
  std::vector<std::uint32_t> begins_, ends_, scores_;
  std::vector<std::uint32_t> wordOfItem_;
  std::vector<std::size_t> partners_;  // see PairTags
  std::vector<std::uint32_t> flags_;
  std::vector<std::int32_t> perFrame_;
};

// Gives one item per path element at the same index, as Judge expects. The path must not be empty.
NBestHypothesis ToHypothesis(const LatticePath& path, const SearchLattice& lattice,
                             const HMMDict& dictionary, bool hasStates) {
  NBestHypothesis hypothesis;
  hypothesis.score = static_cast<std::uint32_t>(path.cost - path.weight);
  hypothesis.lmScore = static_cast<std::uint32_t>(path.weight);
  hypothesis.beginFrame = path.elements.front().beginFrame;
  hypothesis.endFrame = lattice.GetLargestFrame();
  StateWriter states(lattice, dictionary);
  for (const LatticeElement& element : path.elements) {
    NBestItem item;
    item.label = element.label;
    item.kind = element.isWord ? ItemKind::Word : ItemKind::Tag;
    item.conf = kMostConfidence;
    item.beginFrame = element.beginFrame;
    item.endFrame = element.endFrame;
    item.score = static_cast<std::uint32_t>(element.cost() - element.weight());
    item.lmScore = static_cast<std::uint32_t>(element.weight());
    if (hasStates && !element.entries.empty()) {
      item.states = states.Write(element, &element == &path.elements.back());
    }
    for (const PhoneId phone : dictionary.FetchCentreUnits(element.entries)) {
      item.units.push_back(phone);
    }
    hypothesis.items.push_back(std::move(item));
  }
  return hypothesis;
}

// Sentences with each word in all places where it may have been said.
std::vector<LatticePath> FindWords(FSTDP& search, LatticePathOptions options) {
  // The wider beam lets in candidates that the erasing below then checks one by one.
  options.beam = kFittingWordBeam;
  std::vector<LatticePath> paths = FindLatticeWords(search.lattice(), options);
  if (paths.empty()) return paths;
  const ScoreTotals anySpeech = search.totals().anySpeech();
  const auto fits = [&](const LatticeElement& element) {
    const std::int64_t other =
        std::int64_t{anySpeech[element.endFrame]} - anySpeech[element.beginFrame];
    return !element.isWord || element.cost() - element.weight() < other;
  };
  // With a best cost of 5000, paths up to 5600 stay in any case; one of 6000 stays only if each of
  // its words costs less than any speech in the same frames.
  const std::int64_t limit = paths.front().cost + kWordBeam;
  std::erase_if(paths, [&](const LatticePath& path) {
    return path.cost > limit && !std::ranges::all_of(path.elements, fits);
  });
  return paths;
}

}  // namespace

Ref<IResult> FstResultBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                     std::uint32_t endOfSpeechFrame) {
  if (nbrHypotheses == 0) return nullptr;
  auto& search = dynamic_cast<FSTDP&>(decoder);
  ICtx& context = *search.BorrowContext();
  ICtx& root = RootOf(context);
  const HMMDict& dictionary = *FindHmmDict(context);
  // If this fails, paths stays empty and the caller gets an empty result rather than null.
  const bool isComplete = search.CloseLattice();
  std::vector<LatticePath> paths;
  if (isComplete) {
    const LatticePathOptions options{.count = nbrHypotheses, .isBackward = search.IsBackward()};
    paths = findsWords_ ? FindWords(search, options) : FindLatticePaths(search.lattice(), options);
  }

  Ref<NBestResult> result;
  if (paths.empty()) {
    result = MakeEmptyNBestResult(Ref<ICtx>(&root), search.IsLimitExceeded(), search.IsStopped());
  } else {
    ICtx* const parent = context.BorrowParentCtx();
    result = NewRef<NBestResult>(paths.size(), Ref<ICtx>(parent != nullptr ? parent : &context));
    auto* const view = root.QueryInterface<ICtxFstView>();
    const bool marksSpeech =
        root.Config().HasParam(kMarksSpeech) && root.Config().GetParam(kMarksSpeech) != 0;
    const std::uint32_t lastFrame = search.lattice().GetLargestFrame();
    Judge judge(search, lastFrame, view != nullptr ? view->BorrowExtInfoLookup() : nullptr,
                marksSpeech, endOfSpeechFrame);
    for (LatticePath& path : paths) {
      // Must come before ToHypothesis, or items and elements would differ in order.
      PutStartRuleFirst(path, context);
      const bool hasStates = parent != nullptr && &path == &paths.front();
      NBestHypothesis hypothesis = ToHypothesis(path, search.lattice(), dictionary, hasStates);
      judge.Assess(hypothesis, path.elements);
      // A refused hypothesis ends the list; the ones after it are not tried.
      if (!result->AddHypothesis(std::move(hypothesis))) break;
    }
    if (search.IsStopped()) result->SetTimeoutState(NBestResult::TimeoutState::Stopped);
  }

  // Totals have one entry more than there are frames: 100 frames hand over 101 totals. Without a
  // frame there is nothing to hand over.
  if (const std::uint32_t nbrFrames = search.nbrFramesDone(); nbrFrames != 0) {
    const UnitTotals& totals = search.totals();
    result->AddFrameScores(RESULT_FRAMESCORES_SILENCE, 0, totals.silence().first(nbrFrames + 1));
    result->AddFrameScores(RESULT_FRAMESCORES_GARBAGE, 0, totals.garbage().first(nbrFrames + 1));
    result->AddFrameScores(RESULT_FRAMESCORES_ANYSPEECH, 0,
                           totals.anySpeech().first(nbrFrames + 1));
  }
  result->SetFxFrames({0, endOfSpeechFrame});
  result->SetContrastMapScale(search.model().GetHeader().confidenceScale);
  result->SetScoreShift(search.model().GetHeader().scoreShift);

  // The result type is read from the root, as the context of a second search has a configuration
  // of its own.
  const auto type = static_cast<ResultType>(root.Config().GetParam(ZR_CTX_PRIVPARAM_RESULTTYPE));
  if (type == ResultType::Lattice) {
    SearchLatticeView lattice(search.lattice(), search.IsBackward());
    result->AddCompanion(NewRef<LatticeResult>(lattice, dictionary, Ref<ICtx>(&root)));
  }
  return result;
}

}  // namespace tessal

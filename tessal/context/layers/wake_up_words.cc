/*
 * Builds the network, rules, tags and parameters of a wake-up word grammar and extends it with
 * phrases. The constructor lays a fixed frame of states; AddWords() first turns texts into words
 * with pronunciations, and then hangs them as paths between states of that frame. The input label
 * of a word's arc is also the index of its transcription, so both must grow together. The network
 * is changed in a copy, so that a failure can put the former one back.
 */
#include "tessal/context/layers/wake_up_words.h"

#include <algorithm>
#include <memory_resource>
#include <utility>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/word_transcription.h"
#include "tessal/distance/lexicon/transcription_expansion.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr fst::Label kWuwRule = 0x40000001;
constexpr fst::Label kKeywordRule = 0x40000002;
constexpr fst::Label kWuwTag = 0x40000003;
constexpr fst::Label kSlot = 0x40000004;

// States 0 to 5 and 9 belong to the frame. Those inside phrases come from lastState_, which starts
// at 10 and is raised before use, so the first is 11.
constexpr fst::StateId kWordsBegin = 2;
constexpr fst::StateId kWordsEnd = 3;
constexpr fst::StateId kEnd = 4;
constexpr fst::StateId kRestEnd = 5;
constexpr fst::StateId kKeywordsBegin = 9;

// Words of phrases take their labels from nextLabel_, from 10 on, and so never meet these two.
constexpr fst::Label kBoundaryWord = 8;
constexpr fst::Label kPauseWord = 9;

constexpr bool IsTypeWord(ParamValue word) {
  const std::uint32_t kind = word & 0xFF;
  const std::uint32_t variant = word >> 8 & 0xFF;
  return (kind >= 1 && kind <= 3) || variant == 1 || variant == 2;
}

// The runs of characters between separators.
std::vector<std::string> Split(std::string_view text, char separator) {
  std::vector<std::string> runs;
  while (!text.empty()) {
    const std::string_view run = text.substr(0, text.find(separator));
    if (!run.empty()) runs.emplace_back(run);
    // The last run has no separator behind it, hence the minimum. Empty runs are dropped: "a__b"
    // gives "a" and "b".
    text.remove_prefix(std::min(text.size(), run.size() + 1));
  }
  return runs;
}

// Without "#"; of two in a row the second one stays.
std::string WithoutMarks(std::string_view phrase) {
  phrase = phrase.substr(0, phrase.find('\0'));
  std::string text;
  for (std::size_t i = 0; i < phrase.size(); ++i) {
    // The character behind a mark is taken as it is, so "#d#d##a" becomes "dd#a". A mark at the
    // very end is dropped.
    if (phrase[i] == '#' && ++i == phrase.size()) break;
    text += phrase[i];
  }
  return text;
}

std::vector<std::string> WordsOf(std::string_view phrase) {
  return Split(WithoutMarks(phrase), '_');
}

// The parts of all words; the last part of each word but the last one ends with "_".
std::vector<std::string> PartsOf(const std::vector<std::string>& words) {
  std::string all;
  // The words "a.b" and "c" become "a.b_.c", which splits into "a", "b_" and "c".
  for (const std::string& word : words) all += (all.empty() ? "" : "_.") + word;
  return Split(all, '.');
}

// The same states, to be changed apart from these.
Ref<fst::FSTBuild> CopyOf(fst::FSTBuild& source) {
  const auto copy = NewRef<fst::FSTBuild>(source.statePool());
  const fst::StateId initial = source.GetInitialStateId();
  copy->AddState(initial, source.GetStateFlags(initial), 0, true);
  // The numbers have gaps, such as 6 to 8, so states that aren't there are passed over.
  for (fst::StateId id = 0; id <= source.GetMaxStateId(); ++id) {
    if (fst::FSTState state = source.FetchState(id, fst::kQueryAny)) copy->PutState(state);
  }
  return copy;
}

}  // namespace

// The lowest byte is the kind, the next is 2 with keywords and 1 without, the third is 1 with
// spellings, and the highest must be 0. So 0x201 is Alone with keywords, while 0x202 is refused,
// since keywords go only with Alone.
WuwType WuwType::FromWord(std::uint32_t word) {
  const std::uint32_t kind = word & 0xFF;
  const std::uint32_t variant = word >> 8 & 0xFF;
  const std::uint32_t maxVariant = kind == Alone ? 2 : 1;
  if (word >> 24 != 0 || kind < Alone || kind > BeforePhrase || variant < 1 ||
      variant > maxVariant) {
    throw ArgError("ctxType");
  }
  return {static_cast<Kind>(kind), variant == 2, (word >> 16 & 0xFF) == 1};
}

std::uint32_t WuwType::ToWord() const noexcept {
  return kind | (hasKeywords ? 2u : 1u) << 8 | (hasSpellings ? 1u : 0u) << 16;
}

// Sending the type through ToWord() and FromWord() refuses keywords for the other kinds than
// Alone. nextLabel_ is declared before transcriptions_, and so is already 10 when that is made.
WakeUpWords::WakeUpWords(const Target& target, const WuwType& type, std::optional<std::string> slot,
                         std::optional<std::string> base, std::function<void()> onChange)
    : target_(target),
      type_(WuwType::FromWord(type.ToWord())),
      onChange_(std::move(onChange)),
      anyPhone_(target.model.BorrowPhoneticTree().anyPhone),
      fst_(NewRef<fst::FSTBuild>()),
      transcriptions_(NewRef<FstTranscriptions>(nextLabel_)) {
  SetParams();
  const AcModPhonemeSet& phones = target.model.BorrowPhonemeSet();
  PhoneId hash = 0;
  for (std::size_t phone = 0; phone < phones.nbrSymbols; ++phone) {
    if (phones.NameOf(phone) == "#") hash = static_cast<PhoneId>(phone);
  }
  // The pause and "#" are the first entries of the dictionary.
  constexpr PhonePosition kWord = kStartsWord | kEndsWord;
  const PhoneId pause = target.model.BorrowPhoneticTree().pausePhone;
  const auto pauseEntry = target.dictionary.GetContextUnitEntry(anyPhone_, pause, anyPhone_, kWord);
  const auto hashEntry = target.dictionary.GetContextUnitEntry(anyPhone_, hash, anyPhone_, kWord);
  SetTranscription(kPauseWord, {&pauseEntry, 1});
  if (type_.kind == WuwType::BeforePause) SetTranscription(kBoundaryWord, {&hashEntry, 1});
  AddFrame(base.value_or("wuw"), slot);
}

void WakeUpWords::SetParams() {
  ParamDB& params = target_.params;
  params.AddPrivateParam(kWuwType, 0x101, IsTypeWord);
  params.SetParam(kWuwType, type_.ToWord());
  struct Thresholds {
    ParamValue word, keyword;
  };
  // Keywords exist only for Alone, so the other two kinds are decided first.
  const Thresholds thresholds = type_.kind == WuwType::BeforePause    ? Thresholds{4800, 0}
                                : type_.kind == WuwType::BeforePhrase ? Thresholds{4080, 0}
                                : type_.hasKeywords                   ? Thresholds{4300, 500}
                                                                      : Thresholds{4500, 1000};
  params.SetFactoryParam(ZR_CTX_PARAM_TSILENCE_FX, 400);
  params.SetFactoryParam(ZR_CTX_PARAM_MAXDURATION, 800);
  params.SetFactoryParam(kCountsBoundaryUnit, 1);
  params.SetFactoryParam(GATE_CTXPARAM_TAGSCORE, thresholds.word);
  params.SetFactoryParam(GATE_CTXPARAM_WORDSCORE, thresholds.keyword);
  params.SetParam(ZR_CTX_PARAM_MAXACTIVE, type_.kind == WuwType::BeforePhrase ? 5000 : 100);
}

void WakeUpWords::AddFrame(const std::string& base, const std::optional<std::string>& slot) {
  constexpr std::uint32_t kBoundary = fst::FSTFlagStateIsTagged;
  constexpr std::uint32_t kInner =
      kBoundary | fst::FSTFlagStateHasEpsilonArcs | fst::FSTFlagStateLabelsSlot;
  constexpr std::uint32_t kFinal = kBoundary | fst::FSTFlagStateIsFinal;
  const auto epsilon = [this](fst::StateId from, fst::Label output, fst::StateId to) {
    fst_->AddArc(from, {to, fst::FST_LABEL_EPSILON, output, 0});
  };
  fst_->AddState(0, kInner, 0, true);
  fst_->AddState(1, kInner);
  fst_->AddState(kWordsBegin, kBoundary);
  fst_->AddState(kWordsEnd, kInner);
  // Before a phrase this state can't be final, or the grammar could end with its slot unfilled.
  // Before a pause it stays final, and the arc to kRestEnd adds a second way to end.
  fst_->AddState(kEnd, type_.kind == WuwType::BeforePhrase ? kInner : kFinal);
  epsilon(0, kWuwRule, 1);
  epsilon(1, kWuwTag, kWordsBegin);
  epsilon(kWordsEnd, kWuwTag, kEnd);
  if (type_.hasKeywords) {
    fst_->AddState(kKeywordsBegin, kBoundary);
    epsilon(0, kKeywordRule, kKeywordsBegin);
  }
  if (type_.kind != WuwType::Alone) fst_->AddState(kRestEnd, kFinal);
  if (type_.kind == WuwType::BeforePause) {
    fst_->AddArc(kEnd, {kRestEnd, kBoundaryWord, 1, 0});
  } else if (type_.kind == WuwType::BeforePhrase) {
    if (!slot) throw ArgError("Slot name is missing\n");
    fst_->AddArc(kEnd, {kRestEnd, fst::kLabelNoInput, kSlot, 0});
    const ExtInfo::SlotEntry place{kEnd, kRestEnd, 0};
    target_.extInfo.AddSlot(kSlot, base + "#" + *slot, {&place, 1});
  }
  // The first rule is the one by which results call the grammar.
  target_.extInfo.AddRule(kWuwRule, base + "#wuw", kWordsBegin);
  if (type_.hasKeywords) target_.extInfo.AddRule(kKeywordRule, base + "#akw", kKeywordsBegin);
  // Also true for BeforePause, whose tag is "#WUW" as well; only BeforePhrase has "#GC".
  const bool isAlone = type_.kind != WuwType::BeforePhrase;
  target_.extInfo.AddTag(kWuwTag, base + (isAlone ? "#WUW" : "#GC"), {});
}

void WakeUpWords::SetTranscription(fst::Label label, fst::Transcription symbols) {
  if (label >= transcriptions_->size()) transcriptions_->Resize(label + 1);
  transcriptions_->Set(label, symbols);
}

// Only the first transcription of the expansion is used. An incomplete expansion counts as a
// failure, even if it holds something.
std::optional<std::vector<HMMDict::EntryId>> WakeUpWords::Pronounce(const std::string& word) const {
  const TranscriptionItem text{TranscriptionType::Text, word, {}};
  const PronunciationRecord record{{&text, 1}};
  const TranscriptionExpansion expansion({&record, 1}, target_.model,
                                         std::pmr::new_delete_resource());
  if (!expansion.status().complete || expansion.size() == 0) return std::nullopt;
  return MakeWordTranscription(expansion[0][0], anyPhone_, target_.dictionary);
}

// One word that can't be spoken spoils the whole path. No words give an empty path, which is no
// failure here; AddWords() refuses it itself.
std::optional<std::vector<WakeUpWords::Word>> WakeUpWords::MakePath(
    const std::vector<std::string>& words, std::string_view name) const {
  std::vector<Word> path;
  for (const std::string& word : words) {
    auto symbols = Pronounce(word);
    if (!symbols) return std::nullopt;
    path.push_back({std::string(name), std::move(*symbols)});
  }
  return path;
}

// In a new grammar, two words from state 2 to 3 take one more state: 2 to 11 with label 10, then
// 11 to 3 with label 11. A single word leads straight to `to`. Each word gets its own label, even
// when the same text comes twice.
void WakeUpWords::AddPath(fst::StateId from, const std::vector<Word>& words, fst::StateId to) {
  for (std::size_t i = 0; i < words.size(); ++i) {
    const bool isLast = i + 1 == words.size();
    const fst::StateId next = isLast ? to : ++lastState_;
    if (!isLast) fst_->AddState(next, fst::FSTFlagStateIsTagged);
    SetTranscription(nextLabel_, words[i].symbols);
    fst_->AddArc(from, {next, nextLabel_, target_.words.Add(words[i].text), 0});
    ++nextLabel_;
    from = next;
  }
}

void WakeUpWords::AddWords(const WuwPhrases* phrases) {
  if (isComplete_) throw StateError(kCtxStateReady, "The phrases are complete");
  target_.owner.CheckCanChangeGrammar();
  if (phrases == nullptr && !type_.hasSpellings) throw ArgError("pWUW");
  // With spellings only a null pointer completes the grammar; an empty list is allowed and adds
  // nothing.
  const bool isLast = phrases == nullptr || !type_.hasSpellings;
  if (isLast && !hasPhrases_ && (phrases == nullptr || phrases->phrases.empty())) {
    throw ArgError("pWUW : There are no phrases");
  }

  // Phrases are refused in this part, before the network or its labels are touched.
  std::vector<std::vector<Word>> paths;
  std::vector<std::vector<Word>> keywords;
  for (const std::string_view phrase :
       phrases != nullptr ? phrases->phrases : std::span<const std::string_view>()) {
    const std::vector<std::string> words = WordsOf(phrase);
    auto path = MakePath(words, "wuw_X");
    if (!path) throw ArgError("pWUW : A phrase can't be spoken");
    if (path->empty()) throw ArgError("pWUW : A phrase has no words");
    if (type_.hasSpellings) {
      const std::vector<std::string> spellings = Split(phrases->spellings, ' ');
      // Words beyond the spellings keep the name "wuw_X", and spellings beyond the words are
      // ignored.
      const std::size_t spelled = std::min(spellings.size(), path->size());
      for (std::size_t i = 0; i < spelled; ++i) (*path)[i].text = spellings[i];
    }
    paths.push_back(std::move(*path));
    if (!type_.hasKeywords) continue;
    const std::vector<std::string> parts = PartsOf(words);
    // For "a.b_c" the variants are "...b_c", "a..._c" and "ab_...". A replaced part keeps its "_",
    // so that the words stay apart.
    for (std::size_t replaced = 0; replaced < parts.size(); ++replaced) {
      std::string variant;
      for (std::size_t i = 0; i < parts.size(); ++i) {
        if (i != replaced) {
          variant += parts[i];
        } else {
          variant += parts[i].ends_with('_') ? "..._" : "...";
        }
      }
      auto keyword = MakePath(Split(variant, '_'), "akw_X");
      // A variant that can't be spoken is left out, while the phrase itself would have failed.
      if (keyword) keywords.push_back(std::move(*keyword));
    }
  }

  // The word strings are left to AllOrNothing(), the rest to the catch: the former network is put
  // back, and the transcriptions, which grow in place, are cut to the former label. onChange_()
  // stands inside the try, so that its failure undoes the words, too.
  target_.words.AllOrNothing([&] {
    const Ref<fst::FSTBuild> formerFst = fst_;
    const fst::StateId formerState = lastState_;
    const fst::Label formerLabel = nextLabel_;
    try {
      fst_ = CopyOf(*fst_);
      for (const auto& path : paths) AddPath(kWordsBegin, path, kWordsEnd);
      for (const auto& path : keywords) AddPath(kKeywordsBegin, path, kEnd);
      // Also before the last ones: the words of guests have numbers behind ours.
      onChange_();
    } catch (...) {
      fst_ = formerFst;
      lastState_ = formerState;
      nextLabel_ = formerLabel;
      transcriptions_->Resize(nextLabel_);
      throw;
    }
  });
  hasPhrases_ |= !paths.empty();
  isComplete_ = isLast;
}

// The best rating needs 4 to 7 parts in each phrase, and no more phrases than the longest has
// words. "a.b_c.d" alone has 2 words and 4 parts and gives 0. A shortest phrase of 3 parts gives
// 5; 8 parts or only 2 give 10.
std::uint32_t WakeUpWords::RateWords(const WuwPhrases& phrases) const {
  std::size_t mostWords = 0;
  std::size_t mostParts = 0;
  std::size_t fewestParts = 1000;
  for (const std::string_view phrase : phrases.phrases) {
    const std::vector<std::string> words = WordsOf(phrase);
    const std::size_t nbrParts = PartsOf(words).size();
    mostWords = std::max(mostWords, words.size());
    mostParts = std::max(mostParts, nbrParts);
    fewestParts = std::min(fewestParts, nbrParts);
  }
  if (mostWords < phrases.phrases.size() || mostParts > 7 || fewestParts < 3) return 10;
  return fewestParts == 3 ? 5 : 0;
}

}  // namespace tessal

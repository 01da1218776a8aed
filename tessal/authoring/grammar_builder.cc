/*
 * Turns words and phrases into a network that a search can follow. Pronunciations become sequences
 * of dictionary entries, which the arcs name by their input labels, while output labels stand for
 * words or slots. Phrases run from one start state to one end state and share states where they
 * begin alike, and slots become arcs without input that are also recorded in the ExtInfo.
 * TurnRound works on a finished grammar: it turns the arcs about, exchanges the roles of start and
 * end, and gives the grammar a reversed dictionary to go with them.
 */
#include "tessal/authoring/grammar_builder.h"

#include <algorithm>
#include <map>
#include <sstream>
#include <stdexcept>
#include <tuple>

#include "tessal/distance/lexicon/transcription_expansion.h"
#include "tessal/fst/flat.h"

namespace tessal::authoring {
namespace {

using Symbols = std::vector<std::uint16_t>;

// The entries of a word's phones. Its neighbours are unknown, so the boundary stands for them.
Symbols EntriesOf(std::span<const PhoneId> phones, PhoneId boundary, HMMDict& dictionary) {
  Symbols entries;
  for (std::size_t i = 0; i < phones.size(); ++i) {
    const PhoneId left = i == 0 ? boundary : phones[i - 1];
    const PhoneId right = i + 1 == phones.size() ? boundary : phones[i + 1];
    // Bit 1 marks the first phone and bit 2 the last; a word of one phone gets both, 3.
    const auto position =
        static_cast<PhonePosition>((i == 0 ? 1 : 0) | (i + 1 == phones.size() ? 2 : 0));
    entries.push_back(dictionary.GetContextUnitEntry(left, phones[i], right, position));
  }
  return entries;
}

// Every way to say the word.
std::vector<Symbols> Pronounce(const GrammarWord& word, const AcMod& model, PhoneId boundary,
                               HMMDict& dictionary) {
  std::vector<Symbols> ways;
  for (const std::string& text : word.pronunciations) {
    const TranscriptionUnits units = model.FetchTranscriptionUnits(text);
    if (units.empty())
      throw std::runtime_error("The model lacks phones of " + word.text + ": " + text);
    // Of the sequences that the text yields, the first is taken.
    ways.push_back(EntriesOf(units[0], boundary, dictionary));
  }
  return ways;
}

// Slots are labelled in the order in which they are met.
class Slots {
 public:
  // Slot labels carry the tag bit, which sets them apart from the word labels, places in the list.
  static bool IsSlot(fst::Label label) { return (label & fst::kLabelTagBit) != 0; }

  fst::Label LabelOf(const std::string& name) {
    const auto found = std::ranges::find(names_, name);
    // Worked out before push_back, which may leave `found` dangling. A name met again gets its
    // earlier label; the first name gets the tag bit + 1.
    const auto index = static_cast<fst::Label>(found - names_.begin());
    if (found == names_.end()) names_.push_back(name);
    return fst::kLabelTagBit + 1 + index;
  }
  // Nobody gets from one state to the other until the slot is filled.
  void Add(fst::FSTFlatBuilder& builder, fst::StateId from, fst::StateId to, fst::Label slot,
           fst::Weight weight) {
    builder.AddArc(from, {to, fst::kLabelNoInput, slot, weight});
    const ExtInfo::SlotEntry place{from, to, static_cast<std::uint32_t>(weight)};
    if (!extInfo_) extInfo_ = std::make_shared<ExtInfo>();
    // Undoes LabelOf, so the slot must be a label that it gave out. A slot that stands on several
    // arcs is added once for each of them.
    extInfo_->AddSlot(slot, names_[slot - fst::kLabelTagBit - 1], {&place, 1});
  }
  // Null: there are no slots.
  const std::shared_ptr<ExtInfo>& extInfo() const { return extInfo_; }

 private:
  std::vector<std::string> names_;
  std::shared_ptr<ExtInfo> extInfo_;
};

}  // namespace

std::optional<std::string> FindSlotName(const std::string& word) {
  // The next bracket after the opening one must be the last character: in "<a>:<b>" it stands at
  // 2, not at 6, so that is no slot. The length rules out "<>", whose name would be empty.
  if (word.size() < 3 || word.front() != '<' || word.find_first_of("<>", 1) != word.size() - 1) {
    return std::nullopt;
  }
  return word.substr(1, word.size() - 2);
}

Ref<SimpleFstContext> MakeGrammar(Ref<AcMod> model, const GrammarSpec& spec) {
  if (!model->BorrowPhonemeSet().hasSymbols) {
    throw std::runtime_error("The model doesn't name its phones");
  }
  const auto dictionary = std::make_shared<HMMDict>(model.get());
  const PhoneId boundary = model->BorrowPhoneticTree().pausePhone;
  const PhoneId anyPhone = model->BorrowPhoneticTree().anyPhone;
  // Made before the entries of any word, so that the pause becomes entry 0.
  dictionary->GetContextUnitEntry(anyPhone, boundary, anyPhone, kStartsWord | kEndsWord);

  // Input labels name pronunciations, output labels words.
  WordStrings texts = WordStrings::FlatList();
  texts.Add("");  // label 0 is no word
  // Indexed by word label, so label 0 needs an entry here as well.
  std::vector<std::uint32_t> userIds = {0xFFFFFFFF};
  std::map<std::string, std::uint32_t> wordOf;
  std::vector<std::vector<fst::Label>> inputsOf;
  std::vector<Symbols> transcriptions;
  for (const GrammarWord& word : spec.words) {
    // Of two words with the same text, wordOf keeps the first. The second still takes its place in
    // userIds and inputsOf, which keeps both in step with the list.
    wordOf.emplace(word.text, texts.Add(word.text));
    userIds.push_back(word.userId.value_or(0xFFFFFFFF));
    std::vector<fst::Label>& inputs = inputsOf.emplace_back();
    for (Symbols& way : Pronounce(word, *model, boundary, *dictionary)) {
      // An input label is the pronunciation's index in `transcriptions`, under which it is stored
      // at the end.
      inputs.push_back(static_cast<fst::Label>(transcriptions.size()));
      transcriptions.push_back(std::move(way));
    }
  }

  constexpr fst::StateId kStart = 0;
  constexpr fst::StateId kEnd = 1;
  fst::StateId nbrStates = 2;
  fst::FSTFlatBuilder builder;
  builder.AddState(kStart, fst::FSTFlagStateIsTagged);
  builder.AddState(kEnd, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
  builder.SetInitialState(kStart);
  if (spec.isLoop) {
    builder.AddArc(kEnd, {kStart, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 0});
  }
  Slots slots;
  // Phrases share their beginnings: otherwise, after the first word, a search would follow each of
  // the phrases that begin with it. By state, word and weight.
  std::map<std::tuple<fst::StateId, fst::Label, fst::Weight>, fst::StateId> behind;
  for (std::size_t i = 0; i < spec.phrases.size(); ++i) {
    std::istringstream words(spec.phrases[i]);
    std::vector<fst::Label> phrase;
    for (std::string text; words >> text;) {
      const auto word = wordOf.find(text);
      const auto slot = word == wordOf.end() ? FindSlotName(text) : std::nullopt;
      if (word == wordOf.end() && !slot) throw std::runtime_error("Unknown word: " + text);
      phrase.push_back(slot ? slots.LabelOf(*slot) : word->second);
    }
    fst::StateId from = kStart;
    for (std::size_t at = 0; at < phrase.size(); ++at) {
      // A phrase's weight lies on its first word, so it is paid once. Phrases beyond the end of
      // the weights get 0.
      const fst::Weight weight = at == 0 && i < spec.weights.size() ? spec.weights[i] : 0;
      fst::StateId to = kEnd;
      if (at + 1 != phrase.size()) {
        // After "call ann" and "call bob", both of weight 0, there is one state 2 behind "call".
        // Had the second weight 5, it would get a state of its own, since an arc can't carry both
        // weights.
        const auto [known, isNew] = behind.try_emplace({from, phrase[at], weight}, nbrStates);
        to = known->second;
        // The arcs to a known state were added when it was new; adding them again would double the
        // paths.
        if (!isNew) {
          from = to;
          continue;
        }
        builder.AddState(nbrStates++, fst::FSTFlagStateIsTagged);
      }
      if (Slots::IsSlot(phrase[at])) {
        slots.Add(builder, from, to, phrase[at], weight);
      } else {
        // Pronunciations are parallel arcs with the same output label. Labels count from 1 and
        // inputsOf from 0.
        for (const fst::Label input : inputsOf[phrase[at] - 1]) {
          builder.AddArc(from, {to, input, phrase[at], weight});
        }
      }
      from = to;
    }
  }

  const auto pronunciations =
      NewRef<FstTranscriptions>(static_cast<std::uint32_t>(transcriptions.size()));
  for (std::uint32_t i = 0; i < transcriptions.size(); ++i) {
    pronunciations->Set(i, transcriptions[i]);
  }
  // The model is given away this late because Pronounce and the dictionary work with it above.
  const auto context = NewRef<SimpleFstContext>(std::move(model), std::move(texts));
  context->SetHmmDict(dictionary);
  context->SetSyntaxFst(builder.Finish(), pronunciations);
  context->SetExtInfo(slots.extInfo());
  context->SetIdTable(std::move(userIds));
  return context;
}

void TurnRound(SimpleFstContext& grammar) {
  const Ref<fst::FSTFlat> network = fst::FSTFlat::FromFST(*grammar.FetchSearchFst());
  // A network has one initial state but may have several final ones, so a new state past the
  // highest id becomes the start and leads to each of them by an empty arc.
  const fst::StateId end = network->GetMaxStateId() + 1;
  fst::FSTFlatBuilder builder;
  builder.AddState(end, fst::FSTFlagStateIsTagged);
  for (fst::StateId id = 0; id < end; ++id) {
    const fst::FSTState state = network->FetchState(id, fst::kQueryAny);
    const bool isFirst = id == network->GetInitialStateId();
    // The old initial state becomes final. The old final flags aren't carried over, because those
    // states are now where the search sets out.
    builder.AddState(
        id, (state.flags() & fst::FSTFlagStateIsTagged) | (isFirst ? fst::FSTFlagStateIsFinal : 0));
    if (state.IsFinal()) {
      builder.AddArc(end, {id, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 0});
    }
    for (const fst::FSTArc& arc : state.Arcs()) {
      // Labels and weight stay while the ends change places: a loop's arc from 1 to 0 now leads
      // from 0 to 1.
      builder.AddArc(arc.target, {id, arc.input, arc.output, arc.weight});
    }
  }
  builder.SetInitialState(end);
  // The units within an entry must run backwards too, or words would be met in reverse order but
  // spoken forwards.
  grammar.SetHmmDict(std::make_shared<HMMDict>(*grammar.BorrowHmmDict(), HMMDICT_FLAG_REVERSED));
  grammar.SetFst(builder.Finish());
}

}  // namespace tessal::authoring

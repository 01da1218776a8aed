/*
 * Turns a JSON text into an NBestResult in one pass over its tokens. For each token the reader
 * first checks whether it may stand where it does, which also moves the current place, and then
 * stores its value among the hypotheses, items and score lists. Storing relies on that order,
 * because it looks at the place the check has just set. An error of form stops both, a wrong value
 * only the storing. After the last token, Parse either reports the problems or has the result made
 * from what was gathered.
 */
#include "tessal/result/json/n_best_builder.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "tessal/result/n_best_json.h"

namespace tessal {
namespace {

using Kind = JSONToken::Kind;
using Type = JSONToken::Type;

// Where a token stands.
enum class Place {
  Outside,
  Result,
  Hypotheses,
  Hypothesis,
  Items,
  Item,
  States,
  Units,
  GarbageScores,
  SilenceScores,
  AnySpeechScores,
  // Set when the outermost object ends. A token that still follows is an error of form.
  Finished,
};

// What is said of a token that a place doesn't take.
const char* UnexpectedToken(Place place) {
  switch (place) {
    case Place::Outside:
      return "Type of token received in JSONNBESTRESULTBUILDER_PARSER_STATE_CONSTRUCTED state "
             "differs from JSONPARSER_TOKEN_TYPE_OBJECT_START";
    case Place::Result:
      return "Received unexpected token type in JSONNBESTRESULTBUILDER_PARSER_STATE_RESULT state";
    case Place::Hypotheses:
      return "Received unexpected token type in "
             "JSONNBESTRESULTBUILDER_PARSER_STATE_HYPOTHESIS_ARRAY state";
    case Place::Hypothesis:
      return "Received unexpected token type in JSONNBESTRESULTBUILDER_PARSER_STATE_HYPOTHESIS "
             "state";
    case Place::Items:
      return "Received unexpected token type in "
             "JSONNBESTRESULTBUILDER_PARSER_STATE_HYPOTHESIS_ITEM_ARRAY state";
    case Place::Item:
      return "Received unexpected token type in "
             "JSONNBESTRESULTBUILDER_PARSER_STATE_HYPOTHESIS_ITEM state";
    case Place::States:
      return "Received unexpected token type in "
             "JSONNBESTRESULTBUILDER_PARSER_STATE_HYPOTHESIS_ITEM_STATE_ARRAY state";
    case Place::Units:
      return "Received unexpected token type in "
             "JSONNBESTRESULTBUILDER_PARSER_STATE_HYPOTHESIS_ITEM_UNIT_ARRAY state";
    case Place::GarbageScores:
      return "Received unexpected token type in "
             "JSONNBESTRESULTBUILDER_PARSER_STATE_FRAMEPROPERTY_GARBAGESCORE_ARRAY state";
    case Place::SilenceScores:
      return "Received unexpected token type in "
             "JSONNBESTRESULTBUILDER_PARSER_STATE_FRAMEPROPERTY_SILENCESCORE_ARRAY state";
    case Place::AnySpeechScores:
      return "Received unexpected token type in "
             "JSONNBESTRESULTBUILDER_PARSER_STATE_FRAMEPROPERTY_ANYSPEECHSCORE_ARRAY state";
    case Place::Finished:
      return "Received token in JSONNBESTRESULTBUILDER_PARSER_STATE_FINISHED state";
  }
  return "Received token in an unexpected state";
}

// What isn't in the text stays like this.
NBestHypothesis UnsetHypothesis() {
  NBestHypothesis hypothesis;
  hypothesis.conf = hypothesis.score = 0xFFFFFFFF;
  hypothesis.beginTimeMs = hypothesis.endTimeMs = kNoFrame;
  hypothesis.beginFrame = hypothesis.endFrame = kNoFrame;
  hypothesis.lmScore = 0x7FFFFFFF;
  hypothesis.minLongWordConf = 10000;
  return hypothesis;
}

// Without frames the times in the text stand.
NBestItem UnsetNBestItem() {
  NBestItem item;
  item.beginFrame = item.endFrame = kNoFrame;
  return item;
}

// What is gathered for one list of scores: the place where its values stand, its JSON keys and
// list id, and the message for a second array. Start frame and scores are kept apart until
// MakeResult joins them, so the text may give them in either order.
struct ScoreList {
  Place place;
  const FrameScoresKeys& keys;
  const char* readTwice;
  // Not the same as having scores: an empty array counts as read too, and a second one after it is
  // refused.
  bool isRead = false;
  std::uint32_t startFrame = 0;
  std::vector<std::uint32_t> scores = {};
};

// Reads one text. There are two kinds of problems. What is no n-best result at all ends the reading
// and is told alone. A value that can't be used, below, is told only when the rest of the text has
// the right form: so the form is checked on after it, and nothing more is stored.
class NBestReader final : public JSONHandler {
 public:
  void OnToken(const JSONToken& token) override {
    // The first error of form stays. After it no token is checked or stored, so the place doesn't
    // move any more either.
    if (wrongForm == nullptr) wrongForm = CheckForm(token);
    if (wrongForm != nullptr || !wrongValues.empty()) return;
    Store(token);
  }

  bool IsComplete() const noexcept { return wrongForm == nullptr && place_ == Place::Finished; }
  // REQUIRES: the text is complete and has no wrong values.
  Ref<NBestResult> MakeResult();

  const char* wrongForm = nullptr;
  std::vector<const char*> wrongValues;  // of the first token that has any
  bool hasResultType = false;

 private:
  // An item whose object hasn't ended yet, with the keys seen so far. EndItem needs them, as it
  // can judge them only when all are known.
  struct OpenItem {
    // An index stays right when the items inside this one are appended to the same list; a pointer
    // or reference need not.
    std::size_t index;  // in the hypothesis
    bool hasType = false;
    bool hasName = false;
    bool hasOrthography = false;
  };

  const char* CheckForm(const JSONToken& token);
  const char* CheckPair(const JSONToken& token);
  const char* OpenArray(std::string_view key);
  // Returns null, which means "no problem", so that CheckForm can return the move itself as its
  // answer.
  const char* Enter(Place place) {
    around_.push_back(place_);
    place_ = place;
    return nullptr;
  }
  // The counterpart of Enter. There is a place to go back to, since it is called only in places
  // that Enter led to. The place that ends is kept in left_, because Store runs after the move and
  // couldn't tell otherwise which object has ended.
  const char* Leave() {
    left_ = place_;
    place_ = around_.back();
    around_.pop_back();
    return nullptr;
  }

  void Store(const JSONToken& token);
  void StoreArrayValue(const JSONToken& token);
  void StoreResultPair(const JSONToken& token);
  void StoreVerdict(const JSONToken& token);
  void StoreHypothesisPair(const JSONToken& token);
  void StoreItemPair(const JSONToken& token);
  void EndItem();
  void Refuse(const char* message) { wrongValues.push_back(message); }
  void RefuseUnless(bool condition, const char* message) {
    if (!condition) Refuse(message);
  }

  // The innermost open item. It needs one to be open, and the reference shouldn't be held while
  // items are appended.
  NBestItem& item() { return hypotheses_.back().items[openItems_.back().index]; }
  // Gives the end of scoreLists_ for a place that isn't a score list.
  ScoreList* FindList(Place place) {
    return std::ranges::find(scoreLists_, place, &ScoreList::place);
  }

  Place place_ = Place::Outside;
  Place left_ = Place::Outside;  // the place that the last end token left
  // The places around place_, outermost first. Among the units of an item these are Outside,
  // Result, Hypotheses, Hypothesis, Items and Item.
  std::vector<Place> around_;

  std::vector<NBestHypothesis> hypotheses_;
  // A stack, innermost last, because an item can have "_items" of its own. All items of a
  // hypothesis still go into one flat list, in the order in which they begin.
  std::vector<OpenItem> openItems_;
  ScoreList scoreLists_[3] = {
      {Place::SilenceScores, kFrameScoresKeys[0],
       "It looks like silence scores have been read; there should only be one silence score "
       "array!"},
      {Place::AnySpeechScores, kFrameScoresKeys[1],
       "It looks like anySpeech scores have been read; there should only be one anySpeech score "
       "array!"},
      {Place::GarbageScores, kFrameScoresKeys[2],
       "It looks like garbage scores have been read; there should only be one garbage score "
       "array!"}};
  bool isSpeechTimeout_ = false;
  bool isGrammarTimeout_ = false;
  bool isNotSpeech_ = false;
  IResult::FxFrames fxFrames_;
  std::uint32_t contrastMapScale_ = 0;
};

// --- the form ---

const char* NBestReader::CheckForm(const JSONToken& token) {
  if (token.kind == Kind::Error) {
    return "Type of received token is JSONPARSER_TOKEN_TYPE_ERROR";
  }
  if (token.kind == Kind::Value) {
    return "Type of received token is JSONPARSER_TOKEN_TYPE_VALUE";
  }
  // Asked before the place is looked at: a value of such a type spoils the form anywhere, even
  // under a key that would otherwise only be refused as a wrong value.
  if (token.type == Type::Other) {
    return "Type of received token should be one of the following: "
           "JSONPARSER_TOKEN_VALUE_TYPE_STRING, JSONPARSER_TOKEN_VALUE_TYPE_INTEGER, "
           "JSONPARSER_TOKEN_VALUE_TYPE_NONE";
  }
  switch (place_) {
    case Place::Outside:
      if (token.kind == Kind::ObjectStart) return Enter(Place::Result);
      break;
    case Place::Result:
    case Place::Hypothesis:
    case Place::Item:
      if (token.kind == Kind::Pair) return CheckPair(token);
      if (token.kind == Kind::ArrayStart) return OpenArray(token.key);
      if (token.kind == Kind::ObjectEnd) {
        Leave();
        // Back outside means that the result's own object has ended. If the place stayed Outside,
        // a second object would be taken for a result too and add its hypotheses to the first.
        if (place_ == Place::Outside) place_ = Place::Finished;
        return nullptr;
      }
      break;
    case Place::Hypotheses:
      if (token.kind == Kind::ObjectStart) return Enter(Place::Hypothesis);
      if (token.kind == Kind::ArrayEnd) return Leave();
      break;
    case Place::Items:
      if (token.kind == Kind::ObjectStart) return Enter(Place::Item);
      if (token.kind == Kind::ArrayEnd) return Leave();
      break;
    case Place::States:
    case Place::Units:
    case Place::GarbageScores:
    case Place::SilenceScores:
    case Place::AnySpeechScores:
      if (token.kind == Kind::ArrayValue) return nullptr;
      if (token.kind == Kind::ArrayEnd) return Leave();
      break;
    case Place::Finished:
      break;
  }
  return UnexpectedToken(place_);
}

// Only "_resultType" and an item's "_type" belong to the form. Other pairs pass here, whatever
// their key, and are judged when they are stored. So an item of an unknown type is an error of
// form, while an unknown key is a wrong value.
const char* NBestReader::CheckPair(const JSONToken& token) {
  if (place_ == Place::Result && token.key == "_resultType") {
    if (token.type != Type::String) {
      return "ResultState/PairObject: value type of _resultType attribute is not STRING";
    }
    if (token.string != "NBest") {
      return "ResultState/PairObject: value of _resultType attribute is not supported";
    }
    // Noted even when a wrong value has already stopped the storing. After an unknown key, a
    // "_resultType" that follows still counts, and Parse reports the key rather than a wrong
    // result type.
    hasResultType = true;
  }
  if (place_ == Place::Item && token.key == "_type") {
    if (token.type != Type::String) return "ItemState/PairObject: TYPE value type is not STRING";
    if (token.string != "tag" && token.string != "terminal") {
      return "ItemState/PairObject/StringTokenValue: unexpected value for TYPE attribute";
    }
  }
  return nullptr;
}

const char* NBestReader::OpenArray(std::string_view key) {
  if (place_ == Place::Result) {
    if (key == "_hypotheses") return Enter(Place::Hypotheses);
    for (const ScoreList& list : scoreLists_) {
      if (key == list.keys.scores) return Enter(list.place);
    }
    return "Unexpected array type encountered: only array type allowed at highest parsing level "
           "is hypotheses array";
  }
  // Taken in a hypothesis and in an item alike, which is what lets items stand inside items.
  if (key == "_items") return Enter(Place::Items);
  if (place_ == Place::Hypothesis) {
    return "Unexpected array type encountered: only array type allowed at hypothesis parsing "
           "level is items array";
  }
  if (key == "__states") return Enter(Place::States);
  if (key == "__units") return Enter(Place::Units);
  return "ItemState/StartOfArray: unexpected array name";
}

// --- the values; place_ is already where the token led ---

void NBestReader::Store(const JSONToken& token) {
  switch (token.kind) {
    case Kind::ObjectStart:
      if (place_ == Place::Hypothesis) {
        hypotheses_.push_back(UnsetHypothesis());
      } else if (place_ == Place::Item) {
        // The index is taken before the item is appended: with two items in the list the new one
        // gets index 2.
        openItems_.push_back({.index = hypotheses_.back().items.size()});
        hypotheses_.back().items.push_back(UnsetNBestItem());
      }
      break;
    case Kind::ObjectEnd:
      // place_ is already the list around the item here, so only left_ tells what has ended.
      if (left_ == Place::Item) EndItem();
      if (left_ == Place::Hypothesis) {
        RefuseUnless(!hypotheses_.back().items.empty(),
                     "A hypothesis is expected to contain at least 1 word");
      }
      break;
    case Kind::ArrayStart:
      if (ScoreList* const list = FindList(place_); list != std::end(scoreLists_)) {
        // One array for each list in a text, since the scores of a second would be appended to
        // those of the first.
        RefuseUnless(!list->isRead, list->readTwice);
        list->isRead = true;
      }
      break;
    case Kind::ArrayValue:
      StoreArrayValue(token);
      break;
    case Kind::Pair:
      if (place_ == Place::Result) StoreResultPair(token);
      if (place_ == Place::Hypothesis) StoreHypothesisPair(token);
      if (place_ == Place::Item) StoreItemPair(token);
      break;
    default:
      break;
  }
}

void NBestReader::StoreArrayValue(const JSONToken& token) {
  const bool isInteger = token.type == Type::Integer;
  // States and units are kept in 16 bits. 65535 is taken; 65536 is refused with the same message
  // as a string, rather than cut to 0.
  const bool isShort = isInteger && token.integer <= 0xFFFF;
  if (place_ == Place::States) {
    if (!isShort) return Refuse("StateArrayState: state value type is not INTEGER");
    item().states.push_back(static_cast<std::uint16_t>(token.integer));
  } else if (place_ == Place::Units) {
    if (!isShort) return Refuse("UnitArrayState: unit value type is not INTEGER");
    item().units.push_back(static_cast<std::uint16_t>(token.integer));
  } else {
    if (!isInteger) return Refuse("StateArrayState: score type is not INTEGER");
    // Needs no test for the end: the form lets array values through only in states, units and the
    // three score lists.
    FindList(place_)->scores.push_back(token.integer);
  }
}

void NBestReader::StoreResultPair(const JSONToken& token) {
  if (token.key == "_isSpeech" || token.key == "_isInGrammar") return StoreVerdict(token);
  // CheckPair has dealt with it; without this line it would be refused as an unexpected key.
  if (token.key == "_resultType") return;

  // The values refer to members of this reader, so the loop below writes straight into them.
  const struct {
    std::string_view key;
    std::uint32_t& value;
    const char* noInteger;
  } kNumbers[] = {
      {"__FxBOSFrameIndx", fxFrames_.beginOfSpeech,
       "StateArrayState: FxBOSFrameInx is not INTEGER"},
      {"__FxEOSFrameIndx", fxFrames_.endOfSpeech, "StateArrayState: FxEOSFrameInx is not INTEGER"},
      {"__contrastMapScale", contrastMapScale_, "contrastMapScale is not INTEGER"},
  };
  for (const auto& number : kNumbers) {
    if (token.key != number.key) continue;
    RefuseUnless(token.type == Type::Integer, number.noInteger);
    // Written even if it was refused just before. That does no harm, since no result is made once
    // there is a wrong value.
    number.value = token.integer;
    return;
  }
  for (ScoreList& list : scoreLists_) {
    if (token.key != list.keys.startFrame) continue;
    RefuseUnless(token.type == Type::Integer, "StateArrayState: score start frame is not INTEGER");
    list.startFrame = token.integer;
    return;
  }
  Refuse("ResultState/PairObject: unexpected key");
}

// Only "timeout" under either key and "no" for speech are kept. "yes" for both, and "no" and
// "lowConf" for the grammar, are merely accepted. "lowConf" for speech is refused.
void NBestReader::StoreVerdict(const JSONToken& token) {
  const bool isSpeechVerdict = token.key == "_isSpeech";
  if (token.type != Type::String) {
    return Refuse(isSpeechVerdict ? "Type of IsSpeech token is not STRING"
                                  : "Type of IsInGrammar token is not STRING");
  }
  // What else is said follows from the confidences.
  if (token.string == "timeout") {
    (isSpeechVerdict ? isSpeechTimeout_ : isGrammarTimeout_) = true;
  } else if (token.string == "no") {
    if (isSpeechVerdict) isNotSpeech_ = true;
  } else if (token.string != "yes" && (isSpeechVerdict || token.string != "lowConf")) {
    Refuse(isSpeechVerdict ? "Unexpected value for IsSpeech token "
                           : "Unexpected value for IsInGrammar token ");
  }
}

void NBestReader::StoreHypothesisPair(const JSONToken& token) {
  NBestHypothesis& hypothesis = hypotheses_.back();
  if (token.type == Type::Integer) {
    // The internal keys are tried only when the first table doesn't take the token; the key is
    // refused when neither does.
    return RefuseUnless(SetNumber(hypothesis, kNBestHypothesisNumbers, token) ||
                            SetNumber(hypothesis, kInternalNBestHypothesisNumbers, token),
                        "HypothesisState/PairObject/IntegerTokenValue: unexpected key");
  }
  if (token.key == "_grammarName") {
    hypothesis.grammarName = token.string;
  } else if (token.key == "_startRule") {
    hypothesis.startRule = token.string;
  } else {
    Refuse("HypothesisState/PairObject/StringTokenValue: unexpected key");
  }
}

void NBestReader::StoreItemPair(const JSONToken& token) {
  OpenItem& open = openItems_.back();
  if (token.type == Type::Integer) {
    if (SetNumber(item().userId, kUserIdNumbers, token)) {
      // Copied after each number of the user id, so the label ends up as the low part in whatever
      // order those keys come.
      item().label = item().userId.low;
    } else {
      RefuseUnless(SetNumber(item(), kNBestItemNumbers, token) ||
                       SetNumber(item(), kInternalNBestItemNumbers, token),
                   "ItemState/PairObject/IntegerTokenValue: unexpected key");
    }
    return;
  }
  if (token.key == "_type") {
    open.hasType = true;
    // Whatever isn't "tag" is "terminal" here, as CheckPair lets no other type through.
    item().kind = token.string == "tag" ? ItemKind::Tag : ItemKind::Word;
    return;
  }
  // Which of the two keys is right depends on the type, and that may come later in the object. So
  // the key is only noted here, and EndItem compares it with the type.
  const bool isName = token.key == "_name";
  if (!isName && token.key != "_orthography") {
    return Refuse("ItemState/PairObject/StringTokenValue: unexpected key");
  }
  (isName ? open.hasName : open.hasOrthography) = true;
  // Both keys fill the same text, so an item can have only one of them, and that only once.
  if (item().text) {
    return Refuse(isName ? "ItemState/PairObject/StringTokenValue: trying to set NAME attribute "
                           "while ORTHOGRAPHY attribute has already been set"
                         : "ItemState/PairObject/StringTokenValue: trying to set ORTHOGRAPHY "
                           "attribute while NAME attribute has already been set");
  }
  item().text = token.string;
}

// Checks the keys of the innermost item against its type and closes it. A tag becomes two items,
// one where it begins and one where it ends, with the items inside it between them. A tag from 100
// to 500 ms around one word gives a tag at 100 to 100, the word, and a tag at 500 to 500.
void NBestReader::EndItem() {
  const OpenItem open = openItems_.back();
  const bool isTag = item().kind == ItemKind::Tag;
  RefuseUnless(open.hasType, "ItemState/EndOfItem: item type has not been set");
  RefuseUnless(isTag || !open.hasName,
               "ItemState/EndOfItem: name key present while Word is not a Slot");
  RefuseUnless(!isTag || !open.hasOrthography,
               "ItemState/EndOfItem: orthography key present while Word is a Slot");
  if (isTag) {
    // Copied before the opening item is changed below, because the end time is lost there. States
    // and units stay with the opening item alone.
    NBestItem closing = item();
    closing.beginTimeMs = closing.endTimeMs;
    closing.states.clear();
    closing.units.clear();
    item().endTimeMs = item().beginTimeMs;
    hypotheses_.back().items.push_back(std::move(closing));
  }
  // Comes last, since item() finds the item through this entry.
  openItems_.pop_back();
}

// Can be called once only, as it moves the hypotheses out of the reader.
Ref<NBestResult> NBestReader::MakeResult() {
  const Ref<NBestResult> result = NewRef<NBestResult>(hypotheses_.size(), nullptr);
  for (NBestHypothesis& hypothesis : hypotheses_) {
    (void)result->AddHypothesis(std::move(hypothesis));
  }
  for (const ScoreList& list : scoreLists_) {
    // An empty array, or a start frame without scores, leaves no trace in the result.
    if (!list.scores.empty())
      result->AddFrameScores(list.keys.listId, list.startFrame, list.scores);
  }
  // Only speech that came too late gets no answer to whether it was speech.
  if (isSpeechTimeout_ || isGrammarTimeout_) {
    // If both verdicts are "timeout", the one on speech counts.
    result->SetTimeoutState(isSpeechTimeout_ ? NBestResult::TimeoutState::NoSpeech
                                             : NBestResult::TimeoutState::SourceTimeout);
  }
  if (isNotSpeech_) result->RejectAsNotSpeech();
  // Begins with the frames that the result has by now and replaces just those that the text gave;
  // one that is still kNoFrame changes nothing.
  IResult::FxFrames fxFrames = result->GetFxFrameIndices();
  if (fxFrames_.beginOfSpeech != kNoFrame) fxFrames.beginOfSpeech = fxFrames_.beginOfSpeech;
  if (fxFrames_.endOfSpeech != kNoFrame) fxFrames.endOfSpeech = fxFrames_.endOfSpeech;
  result->SetFxFrames(fxFrames);
  result->SetContrastMapScale(contrastMapScale_);
  return result;
}

}  // namespace

Ref<IResult> JSONNBestResultBuilder::Parse(std::string_view text) {
  NBestReader reader;
  ParseJSON(text, reader);
  // Followed by the general message below, since a text of the wrong form is never complete. A
  // text that merely breaks off without an error token gets the general message alone.
  if (reader.wrongForm != nullptr) ReportError(reader.wrongForm);
  if (!reader.IsComplete()) {
    ReportError("Initial parsing failed", text);
    return nullptr;
  }
  // Asked before the wrong values, which aren't told for a text that doesn't say it is an n-best
  // result.
  if (!reader.hasResultType) {
    ReportError("Incorrect result type", text);
    return nullptr;
  }
  if (!reader.wrongValues.empty()) {
    // One token can leave several problems, as the end of an item without a type may.
    for (const char* const problem : reader.wrongValues) ReportError(problem);
    ReportError("Build parsing failed", text);
    return nullptr;
  }
  return reader.MakeResult();
}

}  // namespace tessal

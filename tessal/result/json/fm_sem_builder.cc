/*
 * Turns the JSON text of a "Table" result into an FMSemResult in one pass over the tokens.
 * FMSemReader is a state machine that knows in which object or array it stands; it fills an item,
 * a slot or an interpretation, and hands each to the one around it when its object ends.
 * SlotReader gathers a slot's value, which may come as one key or as two halves of 64-bit ids.
 * Each step returns a message or null, and the first message stops the reading. Parse() returns a
 * result only if the outermost object was closed without a problem.
 */
#include "tessal/result/json/fm_sem_builder.h"

#include <memory_resource>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tessal/result/fm_sem_json.h"
#include "tessal/result/fm_sem_result.h"

namespace tessal {
namespace {

using Kind = JSONToken::Kind;
using Type = JSONToken::Type;

// How many versions are known, counted from 0: 0 and 1 pass, 2 is refused.
constexpr std::uint32_t kVersions = 2;

// All that follows takes a token and tells what is wrong with it; null: nothing.
using Problem = const char*;

// Reads a slot, whose value may be spread over several keys.
class SlotReader {
 public:
  // Takes the tokens between the start and the end of the slot's object, except for the "_items"
  // array. A list comes as a start, its values and an end, so the reader has to remember in
  // between which list is open.
  Problem Take(const JSONToken& token);
  void AddItem(FMItem item) { slot_.items.push_back(std::move(item)); }
  // Call it at the end of the slot. `names` are those of the slots before.
  Problem Finish(std::set<std::string>& names);
  // Moves the slot out, so Finish() has to come first.
  FMSlot Get() && { return std::move(slot_); }

 private:
  // Both halves must have the same form: two numbers make one id, two lists make a list of ids.
  struct Half {  // of 64-bit ids: one, or a list of them
    bool isRead = false;
    bool isList = false;
    std::vector<std::uint32_t> words;
  };

  // A half that still waits for the other is no value yet; callers that care test isRead as well.
  bool HasValue() const noexcept {
    return !std::holds_alternative<std::monostate>(slot_.value) || isListRead_;
  }
  Half* FindHalf(std::string_view key) noexcept {
    return key == "_value.hi32" ? &high_ : key == "_value.lo32" ? &low_ : nullptr;
  }
  Problem TakeText(const JSONToken& token);
  Problem TakeNumber(const JSONToken& token);
  Problem TakeUserId(const JSONToken& token);
  Problem BeginList(std::string_view key);
  Problem TakeListValue(const JSONToken& token);
  Problem EndList();
  Problem JoinHalves();

  FMSlot slot_{.name = {}, .userId = {}, .value = {}, .items = {}};
  bool hasName_ = false;
  Half high_, low_;
  Half* openHalf_ = nullptr;  // whose list is being read; null: the list is the value itself
  // Needed for an empty "_value" list: it leaves slot_.value unset, yet the slot has been given a
  // value.
  bool isListRead_ = false;
  std::vector<std::uint32_t> numbers_;
  std::vector<FMText> texts_;
};

Problem SlotReader::Take(const JSONToken& token) {
  switch (token.kind) {
    case Kind::Pair:
      if (token.type == Type::String) return TakeText(token);
      if (token.type == Type::Integer) return TakeNumber(token);
      return "ParseFmSlotPair: unexpected token type received";
    case Kind::ArrayStart:
      return BeginList(token.key);
    case Kind::ArrayValue:
      return TakeListValue(token);
    case Kind::ArrayEnd:
      return EndList();
    case Kind::ObjectStart:
      return "Received token in JSONPARSER_TOKEN_TYPE_OBJECT_START state";
    case Kind::Value:
      return "Received token in JSONPARSER_TOKEN_TYPE_VALUE state";
    case Kind::Error:
      return "Received token in JSONPARSER_TOKEN_TYPE_ERROR state";
    default:
      return "Received token in an unexpected state";
  }
}

Problem SlotReader::TakeText(const JSONToken& token) {
  if (token.key == "_name") {
    // Sets the flag and tests its old state at once. A flag is used because an empty name also
    // counts as given.
    if (std::exchange(hasName_, true)) return "ParseFmSlotPairStrings: only 1 slot name allowed";
    slot_.name = token.string;
    return nullptr;
  }
  if (token.key != "_value") return "ParseFmSlotPairStrings: unexpected key for string value type";
  // A half that was read rules out a text, even if its partner hasn't come.
  if (HasValue() || high_.isRead || low_.isRead) {
    return "ParseFmSlotPairStrings: other value has already been set";
  }
  slot_.value = FMText(token.string);
  return nullptr;
}

Problem SlotReader::TakeNumber(const JSONToken& token) {
  if (token.key == "_value") {
    if (HasValue() || high_.isRead || low_.isRead) {
      return "ParseFmSlotPairIntegers: value has already been set";
    }
    slot_.value = token.integer;
    return nullptr;
  }
  Half* const half = FindHalf(token.key);
  // Keys that belong to no value can still be those of the user id, which has the last word on
  // unknown keys.
  if (half == nullptr) return TakeUserId(token);
  if (HasValue()) return "ParseFmSlotPairIntegers: hi32/lo32: value has already been set";
  // Refuses the same half twice, and a single number next to a list.
  if (half->isRead || high_.isList || low_.isList) {
    return "ParseFmSlotPairIntegers: hi32/lo32: unexpected column attribute configuration";
  }
  *half = {.isRead = true, .isList = false, .words = {token.integer}};
  // Whichever half comes second completes the id; for the first one this does nothing.
  return JoinHalves();
}

Problem SlotReader::TakeUserId(const JSONToken& token) {
  // Copied because the checks below need the id as it was before SetNumber wrote to it.
  const CtxUserId before = slot_.userId;
  if (!SetNumber(slot_.userId, kUserIdNumbers, token)) {
    return "ParseFmSlotPairIntegers: unexpected key for integer value type";
  }
  if (token.key == "_userID.hi32" && before.high != CtxUserId().high) {
    return "ParseFmSlotPairIntegers: the userId (Hi32) has already been added";
  }
  if (token.key == "_userID.lo32" && before.low != CtxUserId().low) {
    return "ParseFmSlotPairIntegers: the userId (Lo32) has already been added";
  }
  return nullptr;
}

Problem SlotReader::BeginList(std::string_view key) {
  // Null is right for "_value", whose list is the value itself; for other keys it is a problem.
  openHalf_ = FindHalf(key);
  if (openHalf_ == nullptr && key != "_value") {
    return "ParseFmSlotStartElementArray: unexpected array in the slot";
  }
  // A half that was read fits if it is a list and the new list is the other half. After
  // "_value.hi32": [5] a list for "_value.lo32" is accepted; after "_value.hi32": 5 it isn't, nor
  // is a second "_value.hi32".
  const auto fits = [&](const Half& half) {
    return !half.isRead || (half.isList && openHalf_ != nullptr && &half != openHalf_);
  };
  if (HasValue() || !fits(high_) || !fits(low_)) {
    return "ParseFmSlotStartElementArray: the current array has a name that has been parsed";
  }
  // Marked at the start of the list, so that an empty one counts as read too.
  if (openHalf_ != nullptr) openHalf_->isRead = openHalf_->isList = true;
  return nullptr;
}

// The first value settles the type of a "_value" list: in [1, "a"] the text is refused because
// numbers_ is no longer empty. Lists of halves take integers alone.
Problem SlotReader::TakeListValue(const JSONToken& token) {
  if (openHalf_ != nullptr && token.type == Type::Integer) {
    openHalf_->words.push_back(token.integer);
  } else if (openHalf_ == nullptr && token.type == Type::Integer && texts_.empty()) {
    numbers_.push_back(token.integer);
  } else if (openHalf_ == nullptr && token.type == Type::String && numbers_.empty()) {
    texts_.emplace_back(token.string);
  } else {
    return "ParseFmSlotElementArrayItem: token value type should be INTEGER or STRING";
  }
  return nullptr;
}

Problem SlotReader::EndList() {
  // The id list is made when the second half ends; the first leaves its words waiting in its Half.
  if (openHalf_ != nullptr) return JoinHalves();
  isListRead_ = true;
  if (!numbers_.empty()) slot_.value = std::move(numbers_);
  if (!texts_.empty()) slot_.value = std::move(texts_);
  return nullptr;
}

Problem SlotReader::JoinHalves() {
  // Not an error here, as the other half may still come. If it never does, or if a list is empty,
  // no value is set and Finish() reports it.
  if (!high_.isRead || !low_.isRead || high_.words.empty() || low_.words.empty()) return nullptr;
  if (high_.words.size() != low_.words.size()) {
    return "ParseFmSlotEndElementArray: items hi32 and lo32 arrays have different sizes";
  }
  std::vector<std::uint64_t> ids;
  for (std::size_t i = 0; i != high_.words.size(); ++i) {
    // Widened before the shift, since shifting a 32-bit number by 32 is undefined. High 1 and low
    // 2 give 4294967298.
    ids.push_back(std::uint64_t{high_.words[i]} << 32 | low_.words[i]);
  }
  // One flag is enough, because a list is never paired with a number. A list with one id stays a
  // list.
  if (high_.isList) {
    slot_.value = std::move(ids);
  } else {
    slot_.value = ids.front();
  }
  return nullptr;
}

// These checks wait for the end because the keys of a slot may come in any order.
Problem SlotReader::Finish(std::set<std::string>& names) {
  if ((high_.isRead || low_.isRead) && !HasValue()) {
    return "Check64bitDataIntegrity: ID pointer is NULL while slot should contain 64bit integer";
  }
  if (!hasName_) return "SetFmSlot: a FM slot must have a name";
  // Places in the grammar around the table may share a name. They have words, but no value.
  const bool isPlace = !slot_.items.empty() && !HasValue();
  // The name is entered even for a place. So a place may repeat an earlier name, but a slot with a
  // value may not follow a place of the same name.
  if (!names.insert(slot_.name).second && !isPlace) {
    return "SetFmSlot: cannot create a new fm slot, the slot name has already been used";
  }
  return nullptr;
}

// What was read says when things happened, not in which frames.
class ReadFMSemResult final : public FMSemResult {
 public:
  ReadFMSemResult() : FMSemResult(nullptr) {}
  void MapFrames(const IFrameMapper&) override {}
};

// What a text doesn't tell of a word is unset.
FMItem UnsetFMItem() {
  FMItem item;
  // A word can begin at 0 ms, so 0 couldn't stand for a missing time.
  item.score = item.beginTimeMs = item.endTimeMs = FMItem::kUnset;
  return item;
}

// Holds one interpretation, one slot and one item at a time, the ones being read. Each is moved
// into its owner at the end of its object and made anew before the next begins.
class FMSemReader final : public JSONHandler {
 public:
  void OnToken(const JSONToken& token) override {
    // Tokens after the first problem are dropped, so the message kept is that of the cause and not
    // of what follows from it.
    if (problem == nullptr) problem = Take(token);
  }

  Problem problem = nullptr;  // the first one
  // REQUIRES: a whole text was read, without a problem; null: only a part of one.
  Ref<FMSemResult> TakeResult() && {
    return place_ == Place::Finished ? std::move(result_) : nullptr;
  }

 private:
  // The way in is Outside, Result, Interpretations, Interpretation, Slots, Slot, Items, Item, and
  // the way out is the same backwards, up to Result, which leads to Finished. The plural places
  // stand in an array, between its objects.
  enum class Place {
    Outside,
    Result,
    Interpretations,
    Interpretation,
    Slots,
    Slot,
    Items,
    Item,
    Finished,
  };

  Problem Take(const JSONToken& token);
  Problem TakeInResult(const JSONToken& token);
  Problem TakeResultPair(const JSONToken& token);
  Problem TakeInInterpretation(const JSONToken& token);
  Problem TakeInSlot(const JSONToken& token);
  Problem TakeInItem(const JSONToken& token);
  // The token begins what stands in an array, or ends the array; else it is a problem.
  Problem TakeInArray(const JSONToken& token, Place inside, Place around, Problem otherwise);
  // Returns null, so that a step can change place and report success in one statement.
  Problem Enter(Place place) {
    place_ = place;
    return nullptr;
  }

  Place place_ = Place::Outside;
  Ref<FMSemResult> result_ = NewRef<ReadFMSemResult>();
  FMInterpretation interpretation_;
  // Kept for a whole interpretation, while slot_ is replaced for each slot.
  std::set<std::string> slotNames_;  // in interpretation_
  SlotReader slot_;
  FMItem item_;
};

Problem FMSemReader::Take(const JSONToken& token) {
  switch (place_) {
    case Place::Outside:
      if (token.kind == Kind::ObjectStart) return Enter(Place::Result);
      return "Received unexpected token type in JSONFMSEMRESULTBUILDER_PARSER_STATE_CONSTRUCTED "
             "state";
    case Place::Result:
      return TakeInResult(token);
    case Place::Interpretations:
      // Runs at each token between interpretations, thus also before the first. Clearing the names
      // lets another interpretation use the same slot names again.
      interpretation_ = {};
      slotNames_.clear();
      return TakeInArray(token, Place::Interpretation, Place::Result,
                         "Received unexpected token type in "
                         "JSONFMSEMRESULTBUILDER_PARSER_STATE_INTERPRETATIONS state");
    case Place::Interpretation:
      return TakeInInterpretation(token);
    case Place::Slots:
      // The new reader's openHalf_ is null, so assigning it leaves no pointer into the temporary.
      slot_ = {};
      return TakeInArray(
          token, Place::Slot, Place::Interpretation,
          "Received unexpected token type in JSONFMSEMRESULTBUILDER_PARSER_STATE_SLOTS state");
    case Place::Slot:
      return TakeInSlot(token);
    case Place::Items:
      // Starts from unset numbers, so that keys which the item lacks stay recognisable.
      item_ = UnsetFMItem();
      return TakeInArray(
          token, Place::Item, Place::Slot,
          "Received unexpected token type in JSONFMSEMRESULTBUILDER_PARSER_STATE_ITEMS state");
    case Place::Item:
      return TakeInItem(token);
    case Place::Finished:
      return "Received token in JSONFMSEMRESULTBUILDER_PARSER_STATE_FINISHED state";
  }
  return "Received token in an unexpected state";
}

Problem FMSemReader::TakeInArray(const JSONToken& token, Place inside, Place around,
                                 Problem otherwise) {
  if (token.kind == Kind::ObjectStart) return Enter(inside);
  if (token.kind == Kind::ArrayEnd) return Enter(around);
  return otherwise;
}

Problem FMSemReader::TakeInResult(const JSONToken& token) {
  if (token.kind == Kind::Pair) return TakeResultPair(token);
  if (token.kind == Kind::ArrayStart) {
    if (token.key == "_interpretations") return Enter(Place::Interpretations);
    return "ParseFMSemResult: Unexpected array type encountered: only expecting Interpretations "
           "array type at this parsing level.";
  }
  if (token.kind != Kind::ObjectEnd) return "ParseFMSemResult: Unexpected token type received";
  // Checked at the end, since the key may come after the interpretations. "_resultType",
  // "_version" and "_interpretations" may be missing altogether.
  if (result_->GetStartRule() == nullptr) {
    return "ParseFMSemResult: _startRule attribute is missing";
  }
  return Enter(Place::Finished);
}

Problem FMSemReader::TakeResultPair(const JSONToken& token) {
  if (token.key == "_resultType") {
    const bool isTable = token.type == Type::String && token.string == "Table";
    return isTable ? nullptr : "Result type is not correct";
  }
  if (token.key == "_startRule") {
    if (token.type != Type::String) {
      return "ParseFMSemResultPairs: Token value type of _startRule is not STRING";
    }
    result_->SetStartRule(std::string(token.string));
    return nullptr;
  }
  if (token.key == "_version") {
    const bool isKnown = token.type == Type::Integer && token.integer < kVersions;
    return isKnown ? nullptr : "ParseFMSemResultPairs: Wrong version";
  }
  return "ParseFMSemResultPairs: Unexpected key";
}

// Numbers go straight into interpretation_ by way of a table of keys; an unknown key is refused,
// not skipped.
Problem FMSemReader::TakeInInterpretation(const JSONToken& token) {
  switch (token.kind) {
    case Kind::Pair:
      if (token.type != Type::Integer) {
        return "ParseFmInterpretationPairs: token value type is not INTEGER";
      }
      return SetNumber(interpretation_, kFMInterpretationNumbers, token)
                 ? nullptr
                 : "ParseFmInterpretationPairs: unknown key";
    case Kind::ArrayStart:
      if (token.key == "_slots") return Enter(Place::Slots);
      return "ParseFmInterpretation: Unexpected array type: at this parsing level only the Slots "
             "array is expected.";
    case Kind::ObjectEnd:
      // interpretation_ is left moved-from here; the next token, read in Interpretations, resets
      // it.
      result_->AddInterpretation(std::move(interpretation_));
      return Enter(Place::Interpretations);
    default:
      return "ParseFmInterpretation: Received unexpected token type";
  }
}

Problem FMSemReader::TakeInSlot(const JSONToken& token) {
  // "_items" is the one array that changes the place, as it holds objects. Lists of values are
  // read without leaving Slot, so their tokens go on to slot_.
  if (token.kind == Kind::ArrayStart && token.key == "_items") return Enter(Place::Items);
  if (token.kind != Kind::ObjectEnd) return slot_.Take(token);
  // Before the slot is moved out, because the check needs its name, value and items.
  if (const Problem found = slot_.Finish(slotNames_)) return found;
  interpretation_.slots.push_back(std::move(slot_).Get());
  return Enter(Place::Slots);
}

// An object without keys still gives an item, with its numbers unset.
Problem FMSemReader::TakeInItem(const JSONToken& token) {
  if (token.kind == Kind::ObjectEnd) {
    slot_.AddItem(std::move(item_));
    return Enter(Place::Items);
  }
  if (token.kind != Kind::Pair) {
    return "Received unexpected token type in JSONFMSEMRESULTBUILDER_PARSER_STATE_ITEM state";
  }
  if (token.key == "_orthography") {
    if (token.type != Type::String) {
      return "ParseFmItem: token value type of _orthography is not STRING";
    }
    item_.text = token.string;
    return nullptr;
  }
  if (token.type != Type::Integer) {
    return "ParseFmItem: unexpected token value type: all tokens, except for the _orthography "
           "token, are supposed to be of the INTEGER type";
  }
  // The tables are tried in turn and the first that knows the key takes the number, so the user id
  // and the extended numbers stand beside the plain ones in the same object.
  if (SetNumber(item_, kFMItemNumbers, token) || SetNumber(item_.userId, kUserIdNumbers, token) ||
      SetNumber(item_, kFMExtendedItemNumbers, token)) {
    return nullptr;
  }
  return "ParseFmItem: received INTEGER token with unknown key";
}

}  // namespace

Ref<IResult> JSONFMSemResultBuilder::Parse(std::string_view text) {
  FMSemReader reader;
  ParseJSON(text, reader);
  // Without a problem the text may still have stopped short of the outer object's end.
  // TakeResult() then gives null, and just the general message below is reported.
  if (reader.problem == nullptr) {
    if (Ref<FMSemResult> result = std::move(reader).TakeResult()) return result;
  } else {
    ReportError(reader.problem);
  }
  ReportError("Parsing failed", text);
  return nullptr;
}

}  // namespace tessal

/*
 * Turns the interpretations of a table into a tree for the JSON text, and sets their order and
 * times. The tree goes down from interpretation to slot to item; each level hands the next to
 * JSONItems as a count and a function that makes the n-th object, and these functions refer to the
 * result instead of copying it. So the result must live and stay unchanged while its tree is in
 * use. Methods that change it call ReleaseJSONString last, so that the text is made anew.
 */
#include "tessal/result/fm_sem_result.h"

#include <algorithm>
#include <string_view>
#include <variant>

#include "tessal/platform/error.h"
#include "tessal/result/fm_sem_json.h"

namespace tessal {
namespace {

constexpr std::uint32_t kSortedInterpretations = 1000;

std::uint32_t HighWord(std::uint64_t id) { return static_cast<std::uint32_t>(id >> 32); }
std::uint32_t LowWord(std::uint64_t id) { return static_cast<std::uint32_t>(id); }

JSONObject MakeItem(const FMItem& item) {
  JSONObject object;
  if (item.text) object.strings.push_back({"_orthography", *item.text});
  AddNumbers(object, item, kFMItemNumbers);
  AddUserId(object, item.userId);
  // Unset is all ones, and such a number is left out rather than written as 4294967295.
  for (const auto& [key, field] : kFMExtendedItemNumbers) {
    if (item.*field != FMItem::kUnset) object.numbers.push_back({key, item.*field});
  }
  return object;
}

// A text that the table didn't have is an empty one, so that the others keep their places.
std::vector<std::string_view> ToViews(const std::vector<FMText>& texts) {
  std::vector<std::string_view> views;
  for (const FMText& text : texts) views.push_back(text ? std::string_view(*text) : "");
  return views;
}
// Numbers need no views; this overload lets the templates below treat both kinds of list alike.
const std::vector<std::uint32_t>& ToViews(const std::vector<std::uint32_t>& numbers) {
  return numbers;
}

// Puts a value into the object of its slot.
struct ValueWriter {
  JSONObject& object;

  void operator()(std::monostate) const {}
  void operator()(std::uint32_t number) const { object.numbers.push_back({"_value", number}); }
  // A number of the tree takes 32 bits here, so an id is written in two halves: 0x100000002 gives
  // hi32 = 1 and lo32 = 2.
  void operator()(std::uint64_t id) const {
    object.numbers.push_back({"_value.hi32", HighWord(id)});
    object.numbers.push_back({"_value.lo32", LowWord(id)});
  }
  void operator()(const FMText& text) const {
    if (text) object.strings.push_back({"_value", *text});
  }
  // Not a template, so it is chosen before the one for vector<T>; lists of lists go to the last
  // one, which is more specialised.
  void operator()(const std::vector<std::uint64_t>& ids) const {
    std::vector<std::uint32_t> high, low;
    std::ranges::transform(ids, std::back_inserter(high), HighWord);
    std::ranges::transform(ids, std::back_inserter(low), LowWord);
    object.arrays.push_back({"_value.hi32", std::move(high)});
    object.arrays.push_back({"_value.lo32", std::move(low)});
  }
  template <class T>
  void operator()(const std::vector<T>& values) const {
    object.arrays.push_back({"_value", ToViews(values)});
  }
  template <class T>
  void operator()(const std::vector<std::vector<T>>& lists) const {
    object.arrays.push_back({"_value", JSONItems{lists.size(), [&lists](std::size_t n) {
                                                   return JSONArray{.key = {},
                                                                    .content = ToViews(lists[n])};
                                                 }}});
  }
};

JSONObject MakeSlot(const FMSlot& slot) {
  JSONObject object{.strings = {{"_name", slot.name}}, .numbers = {}, .arrays = {}};
  if (!slot.items.empty()) {
    object.arrays.push_back({"_items", JSONItems{slot.items.size(), [&slot](std::size_t n) {
                                                   return MakeItem(slot.items[n]);
                                                 }}});
  }
  std::visit(ValueWriter{object}, slot.value);
  AddUserId(object, slot.userId);
  return object;
}

JSONObject MakeInterpretation(const FMInterpretation& interpretation) {
  const std::vector<FMSlot>& slots = interpretation.slots;
  JSONObject object;
  AddNumbers(object, interpretation, kFMInterpretationNumbers);
  object.arrays.push_back(
      {"_slots", JSONItems{slots.size(), [&slots](std::size_t n) { return MakeSlot(slots[n]); }}});
  return object;
}

}  // namespace

void FMSemResult::AddInterpretation(FMInterpretation interpretation) {
  interpretations_.push_back(std::move(interpretation));
  ReleaseJSONString();
}

void FMSemResult::SetStartRule(std::optional<std::string> name) {
  startRule_ = std::move(name);
  ReleaseJSONString();
}

void FMSemResult::SortInterpretations(std::uint32_t limit) {
  // A limit of 1000 or more leaves the interpretations in the order in which they were added.
  if (limit >= kSortedInterpretations) return;
  // The lowest score comes first, read as signed: 0xFFFFFFFF counts as -1 and goes before 0. Equal
  // scores keep their order.
  std::ranges::stable_sort(interpretations_, {}, [](const FMInterpretation& interpretation) {
    return static_cast<std::int32_t>(interpretation.score);
  });
  ReleaseJSONString();
}

void FMSemResult::MapFrames(const IFrameMapper& mapper) {
  for (FMInterpretation& interpretation : interpretations_) {
    for (FMSlot& slot : interpretation.slots) {
      for (FMItem& item : slot.items) {
        item.beginTimeMs = mapper.FrameToMs(item.beginFrame);
        item.endTimeMs = mapper.FrameToMs(item.endFrame);
      }
    }
    // An interpretation begins at frame 0, wherever its first word begins.
    interpretation.beginTimeMs = mapper.FrameToMs(0);
    interpretation.endTimeMs = mapper.FrameToMs(interpretation.endFrame);
    // The first interpretation whose times aren't both 0 gives those of the whole result; once
    // set, they stay, also when frames are mapped again.
    if (times_.beginMs == 0 && times_.endMs == 0) {
      times_ = {interpretation.beginTimeMs, interpretation.endTimeMs};
    }
  }
  ReleaseJSONString();
}

IResult::FxFrames FMSemResult::GetFxFrameIndices() const {
  throw NotSupportedError("This functionality is not supported for FMSemResult");
}

JSONObject FMSemResult::MakeJSONTree() const {
  JSONObject root{
      .strings = {{"_resultType", "Table"}},
      .numbers = {{"_version", 1}},
      .arrays = {{"_interpretations", JSONItems{interpretations_.size(), [this](std::size_t n) {
                                                  return MakeInterpretation(interpretations_[n]);
                                                }}}}};
  if (startRule_) root.strings.push_back({"_startRule", *startRule_});
  return root;
}

}  // namespace tessal

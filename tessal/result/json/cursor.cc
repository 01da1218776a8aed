/*
 * Walks depth first through a tree that is made while it is walked. A stack of levels holds the
 * open objects and arrays, each with the index of its next child, and the path grows and shrinks
 * with it. Next() does every move; the two Advance methods repeat it until their goal is reached.
 * The reading methods look at the innermost level and fail when it is of the wrong kind.
 */
#include "tessal/result/json/cursor.h"

#include <algorithm>

namespace tessal {

// The item comes by value, so it has left the level that held it before push_back can move the
// levels about. Callers add the path segment first; the root has none, so the path is one shorter
// than the stack.
void JSONCursor::Enter(JSONItem item) {
  position_ = std::holds_alternative<JSONObject>(item) ? JSONPosition::ObjectStart
                                                       : JSONPosition::ArrayStart;
  levels_.push_back({std::move(item), 0});
}

void JSONCursor::Leave() noexcept {
  levels_.pop_back();
  path_.pop_back();
}

void JSONCursor::Next() {
  if (!HasNext()) Fail("zr_JSONCursorNext");
  if (levels_.empty()) return Enter(makeRoot_());
  // An ended level stays on the stack until the next step, so that it can be read at its end. The
  // step then goes on in the level around it. The root is never left, as HasNext() is false at its
  // end.
  if (position_ == JSONPosition::ObjectEnd || position_ == JSONPosition::ArrayEnd) Leave();

  Level& level = levels_.back();
  if (JSONObject* const object = std::get_if<JSONObject>(&level.item)) {
    if (level.next == object->arrays.size()) {
      position_ = JSONPosition::ObjectEnd;
      return;
    }
    JSONArray& array = object->arrays[level.next++];
    path_.emplace_back(array.key);
    // Moves the array out of its object, whose strings and numbers remain for its end position.
    // The vector keeps its size, so the comparison with `next` still holds.
    return Enter(std::move(array));
  }
  const auto* const items = std::get_if<JSONItems>(&std::get<JSONArray>(level.item).content);
  // Numbers and strings have no positions of their own, so their array ends right after its start.
  if (items == nullptr || level.next == items->size) {
    position_ = JSONPosition::ArrayEnd;
    return;
  }
  // Added before the item is made: if make throws, the path has a segment without a level, and the
  // cursor needs a Reset().
  path_.emplace_back(level.next);
  Enter(items->make(level.next++));
}

bool JSONCursor::AdvanceTo(const JSONPath& path, JSONPosition position) {
  while (HasNext()) {
    // Steps before it compares, so the place where the cursor already stands doesn't count.
    Next();
    if (position_ == position && path_ == path) return true;
  }
  return false;
}

bool JSONCursor::AdvanceToNextArrayItem() {
  std::size_t depth = levels_.size();
  while (depth != 0 && !std::holds_alternative<JSONArray>(levels_[depth - 1].item)) --depth;
  if (depth == 0) return false;
  while (levels_.size() != depth || position_ != JSONPosition::ArrayEnd) {
    // The array's own index changes just when a step enters a new item; steps within an item leave
    // it alone. It is looked up by depth each time because Next() may reallocate the levels.
    const std::size_t next = levels_[depth - 1].next;
    Next();
    if (levels_[depth - 1].next != next) return true;
  }
  return false;
}

void JSONCursor::Reset() noexcept {
  position_ = JSONPosition::None;
  path_.clear();
  levels_.clear();
}

void JSONCursor::Fail(const char* operation) const {
  if (onError_.function != nullptr) onError_.function(onError_.user, operation);
  throw JSONCursorError(operation);
}

template <class T>
const T& JSONCursor::Get(const char* operation) const {
  // Before the first step there is no level, which fails like an item of the wrong kind.
  const T* const item = levels_.empty() ? nullptr : std::get_if<T>(&levels_.back().item);
  if (item == nullptr) Fail(operation);
  return *item;
}

std::size_t JSONCursor::ArrayGetSize() const {
  const auto& content = Get<JSONArray>("zr_JSONCursorArrayGetSize").content;
  if (const auto* const items = std::get_if<JSONItems>(&content)) return items->size;
  if (const auto* const numbers = std::get_if<std::vector<std::uint32_t>>(&content)) {
    return numbers->size();
  }
  return std::get<std::vector<std::string_view>>(content).size();
}

JSONItemsType JSONCursor::ArrayGetItemsType() const {
  // Indexed by the variant's index, so the order must follow that of the alternatives of
  // `content`.
  constexpr JSONItemsType kTypes[] = {JSONItemsType::Items, JSONItemsType::Numbers,
                                      JSONItemsType::Strings};
  return kTypes[Get<JSONArray>("zr_JSONCursorArrayGetItemsType").content.index()];
}

std::span<const std::uint32_t> JSONCursor::ArrayBorrowNumberValues() const {
  constexpr const char* kName = "zr_JSONCursorArrayBorrowNumberValues";
  const auto* const numbers =
      std::get_if<std::vector<std::uint32_t>>(&Get<JSONArray>(kName).content);
  if (numbers == nullptr) Fail(kName);
  return *numbers;
}

std::span<const std::string_view> JSONCursor::ArrayBorrowStringValues() const {
  constexpr const char* kName = "zr_JSONCursorArrayBorrowStringValues";
  const auto* const strings =
      std::get_if<std::vector<std::string_view>>(&Get<JSONArray>(kName).content);
  if (strings == nullptr) Fail(kName);
  return *strings;
}

namespace {

// Searches in order, so of equal keys the first one counts.
template <class Value>
std::optional<Value> Find(const std::vector<JSONPair<Value>>& pairs, std::string_view key) {
  const auto found = std::ranges::find(pairs, key, &JSONPair<Value>::key);
  return found != pairs.end() ? std::optional<Value>(found->value) : std::nullopt;
}

}  // namespace

std::optional<std::uint32_t> JSONCursor::ObjectGetNumberValue(std::string_view key) const {
  return Find(Get<JSONObject>("zr_JSONCursorObjectGetNumberValue").numbers, key);
}

std::optional<std::string_view> JSONCursor::ObjectBorrowStringValue(std::string_view key) const {
  return Find(Get<JSONObject>("zr_JSONCursorObjectBorrowStringValue").strings, key);
}

std::span<const JSONPair<std::string_view>> JSONCursor::ObjectBorrowStrings() const {
  return Get<JSONObject>("zr_JSONCursorObjectBorrowStringKeys").strings;
}

std::span<const JSONPair<std::uint32_t>> JSONCursor::ObjectBorrowNumbers() const {
  return Get<JSONObject>("zr_JSONCursorObjectBorrowNumberKeys").numbers;
}

}  // namespace tessal

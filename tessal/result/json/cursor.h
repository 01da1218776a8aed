// Walks through the JSON form of a result, position by position.
//
// Every object and every array has two positions, its start and its end. At both its keys or
// values can be read. What stands in between: in an object its arrays, in an array its objects or
// arrays; numbers and texts are read from their array as a whole.
//
//   {"_resultType": "NBest", "_hypotheses": [{"_conf": 5, "_items": []}]}
//
//   object start                           path: none
//     array start                          _hypotheses
//       object start                       _hypotheses 0
//         array start, array end           _hypotheses 0 _items
//       object end                         _hypotheses 0
//     array end                            _hypotheses
//   object end                             none
#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/result/json/tree.h"

namespace tessal {

// The cursor stands where an operation makes no sense. what() names the operation.
class JSONCursorError : public Error {
 public:
  explicit JSONCursorError(const char* operation) noexcept
      : Error(ErrorKind::State, CodeOf(ErrorKind::State), operation) {}
};

// Hears of each JSONCursorError before it is thrown.
struct JSONErrorCallback {
  void (*function)(void* user, const char* operation) = nullptr;
  void* user = nullptr;
};

// A key, or the index of an item in its array.
using JSONSegment = std::variant<std::string_view, std::size_t>;
using JSONPath = std::vector<JSONSegment>;

enum class JSONPosition : std::uint32_t {
  None = 0,  // before the first step
  ObjectStart = 1,
  ObjectEnd = 2,
  ArrayStart = 3,
  ArrayEnd = 4,
};

// What an array holds.
enum class JSONItemsType : std::uint32_t {
  Items = 0x5295b29a,  // objects, or arrays
  Numbers = 0x544c6d87,
  Strings = 0x544c32b1,
};

class JSONCursor {
 public:
  // `makeRoot` is called at the first step, and again after a reset; it also keeps alive what the
  // tree points to.
  explicit JSONCursor(std::function<JSONObject()> makeRoot, JSONErrorCallback onError = {})
      : makeRoot_(std::move(makeRoot)), onError_(onError) {}

  bool HasNext() const noexcept {
    return levels_.size() != 1 || position_ != JSONPosition::ObjectEnd;
  }
  // Throws a JSONCursorError at the end. After a failure of the result itself the cursor can only
  // be reset.
  void Next();

  JSONPosition GetPosition() const noexcept { return position_; }
  // Good until the cursor moves.
  const JSONPath& BorrowPath() const noexcept { return path_; }

  // Goes on until it stands there. False: it came to the end without.
  bool AdvanceTo(const JSONPath& path, JSONPosition position);
  // Goes to the start of the next item of the innermost array around the cursor, or at which it
  // stands. False: there was no further item, and the cursor is at the array's end, or it was in
  // no array and didn't move.
  bool AdvanceToNextArrayItem();
  // Starts anew, with what the result says now.
  void Reset() noexcept;

  // At an array.
  std::size_t ArrayGetSize() const;
  JSONItemsType ArrayGetItemsType() const;
  // At an array of numbers, or of strings.
  std::span<const std::uint32_t> ArrayBorrowNumberValues() const;
  std::span<const std::string_view> ArrayBorrowStringValues() const;

  // At an object. Nothing for a key that it doesn't have.
  std::optional<std::uint32_t> ObjectGetNumberValue(std::string_view key) const;
  std::optional<std::string_view> ObjectBorrowStringValue(std::string_view key) const;
  // All of its keys, with their values.
  std::span<const JSONPair<std::string_view>> ObjectBorrowStrings() const;
  std::span<const JSONPair<std::uint32_t>> ObjectBorrowNumbers() const;

 private:
  struct Level {
    JSONItem item;
    std::size_t next;  // array of the object, or item of the array
  };

  void Enter(JSONItem item);
  void Leave() noexcept;
  [[noreturn]] void Fail(const char* operation) const;
  template <class T>
  const T& Get(const char* operation) const;

  std::function<JSONObject()> makeRoot_;
  JSONErrorCallback onError_;
  JSONPosition position_ = JSONPosition::None;
  JSONPath path_;
  std::vector<Level> levels_;  // around the cursor, the outermost first; the last is where it is
};

}  // namespace tessal

/*
 * Feeds a JSONHandler with tokens from two sources: a text, which Boost's parser reads and Events
 * translates, or a result, which a cursor walks. A simple value in an object becomes one Pair
 * token together with its key, while objects and arrays send a token at each end. Events gathers a
 * key until the token that it belongs to goes out, and keeps the open objects and arrays to tell
 * which kind a value is. Tokens view its buffers, which are cleared right after the call.
 */
#include "tessal/result/json/push_parser.h"

#include <boost/json/basic_parser_impl.hpp>
#include <limits>
#include <string>
#include <vector>

#include "tessal/result/json/cursor.h"

namespace tessal {
namespace {

using Kind = JSONToken::Kind;
using Type = JSONToken::Type;

// Replaces Boost's default limit, which is 32.
constexpr std::size_t kMaxDepth = 500;

// Turns the events of Boost's parser into tokens. Its values would do the work for us, but they
// drop repeated keys.
class Events {
 public:
  // Boost's parser demands these four limits of its handler. The largest value means that none
  // applies.
  static constexpr std::size_t max_object_size = std::numeric_limits<std::size_t>::max();
  static constexpr std::size_t max_array_size = max_object_size;
  static constexpr std::size_t max_key_size = max_object_size;
  static constexpr std::size_t max_string_size = max_object_size;

  using Code = boost::system::error_code;
  using Text = boost::json::string_view;

  explicit Events(JSONHandler& handler) : handler_(handler) {}

  bool on_document_begin(Code&) { return true; }
  bool on_document_end(Code&) { return true; }
  bool on_object_begin(Code&) { return Open(Kind::ObjectStart); }
  bool on_object_end(std::size_t, Code&) { return Close(Kind::ObjectEnd); }
  bool on_array_begin(Code&) { return Open(Kind::ArrayStart); }
  bool on_array_end(std::size_t, Code&) { return Close(Kind::ArrayEnd); }
  // A long key may come in pieces, the last of them through on_key, so both append. Strings work
  // the same way.
  bool on_key_part(Text text, std::size_t, Code&) { return Append(key_, text); }
  bool on_key(Text text, std::size_t, Code&) { return Append(key_, text); }
  bool on_string_part(Text text, std::size_t, Code&) { return Append(string_, text); }
  bool on_string(Text text, std::size_t, Code&) {
    Append(string_, text);
    OnValue({.type = Type::String, .string = string_});
    string_.clear();
    return true;
  }
  bool on_number_part(Text, Code&) { return true; }
  // The cast wraps negative numbers: -1 becomes 4294967295. 4294967296 doesn't fit and goes out as
  // Other, without its value.
  bool on_int64(std::int64_t value, Text, Code&) {
    const bool fits = value >= std::numeric_limits<std::int32_t>::min() &&
                      value <= std::numeric_limits<std::uint32_t>::max();
    return fits ? OnValue({.type = Type::Integer, .integer = static_cast<std::uint32_t>(value)})
                : OnOther();
  }
  bool on_uint64(std::uint64_t, Text, Code&) { return OnOther(); }  // too large for an int64
  bool on_double(double, Text, Code&) { return OnOther(); }
  bool on_bool(bool, Code&) { return OnOther(); }
  bool on_null(Code&) { return OnOther(); }
  bool on_comment_part(Text, Code&) { return true; }
  bool on_comment(Text, Code&) { return true; }

 private:
  struct Value {
    Type type;
    std::string_view string = {};
    std::uint32_t integer = 0;
  };

  static bool Append(std::string& to, Text text) {
    to.append(text.data(), text.size());
    return true;
  }
  // The key is empty unless the object or array stands in an object. It is cleared at once, so
  // that the first value inside doesn't inherit it.
  bool Open(Kind kind) {
    handler_.OnToken({.kind = kind, .key = key_});
    key_.clear();
    open_.push_back(kind);
    return true;
  }
  // Popping brings back what is around: in {"a":[1],"b":2} the 2 is a Pair again.
  bool Close(Kind kind) {
    open_.pop_back();
    handler_.OnToken({.kind = kind});
    return true;
  }
  bool OnOther() { return OnValue({.type = Type::Other}); }
  // The innermost open container decides. In {"a":[1]} the 1 is an ArrayValue with an empty key,
  // as "a" went out with the ArrayStart; a lone 5 is a Value.
  bool OnValue(const Value& value) {
    const Kind kind = open_.empty()                       ? Kind::Value
                      : open_.back() == Kind::ObjectStart ? Kind::Pair
                                                          : Kind::ArrayValue;
    handler_.OnToken({kind, key_, value.type, value.string, value.integer});
    key_.clear();
    return true;
  }

  JSONHandler& handler_;
  std::string key_;
  std::string string_;
  // Holds ObjectStart and ArrayStart only, the innermost last.
  std::vector<Kind> open_;
};

}  // namespace

void ParseJSON(std::string_view text, JSONHandler& handler) {
  boost::json::parse_options options;
  options.max_depth = kMaxDepth;
  boost::json::basic_parser<Events> parser(options, handler);
  // The body runs at least once, so an empty text reaches the parser and gives an Error token
  // instead of silence.
  do {
    // Readies the parser for the next value. Events needs no reset: a value that was read to its
    // end leaves its buffers and open_ empty.
    parser.reset();
    boost::system::error_code error;
    // `false` says that no more input will come, so a text that breaks off is an error.
    text.remove_prefix(parser.write_some(false, text.data(), text.size(), error));
    if (error) return handler.OnToken({.kind = Kind::Error});
    // With nothing but white space left, the search gives npos; the minimum turns that into the
    // rest of the text, which ends the loop.
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  } while (!text.empty());
}

void PushJSON(JSONCursor& cursor, JSONHandler& handler) {
  while (cursor.HasNext()) {
    cursor.Next();
    const JSONPath& path = cursor.BorrowPath();
    // The last step of the path is a name when the object or array stands in an object. Otherwise,
    // and at the root, the key stays empty.
    const std::string_view* const name =
        path.empty() ? nullptr : std::get_if<std::string_view>(&path.back());
    const std::string_view key = name != nullptr ? *name : std::string_view();
    switch (cursor.GetPosition()) {
      case JSONPosition::None:
        break;
      case JSONPosition::ObjectStart:
        handler.OnToken({.kind = Kind::ObjectStart, .key = key});
        // Strings and numbers belong to the object's start and go out with it, strings first. Its
        // arrays follow as the cursor moves on.
        for (const auto& pair : cursor.ObjectBorrowStrings()) {
          handler.OnToken({Kind::Pair, pair.key, Type::String, pair.value});
        }
        for (const auto& pair : cursor.ObjectBorrowNumbers()) {
          handler.OnToken({Kind::Pair, pair.key, Type::Integer, {}, pair.value});
        }
        break;
      case JSONPosition::ObjectEnd:
        handler.OnToken({.kind = Kind::ObjectEnd});
        break;
      case JSONPosition::ArrayStart:
        handler.OnToken({.kind = Kind::ArrayStart, .key = key});
        if (cursor.ArrayGetItemsType() == JSONItemsType::Numbers) {
          for (const std::uint32_t number : cursor.ArrayBorrowNumberValues()) {
            handler.OnToken({Kind::ArrayValue, {}, Type::Integer, {}, number});
          }
        } else if (cursor.ArrayGetItemsType() == JSONItemsType::Strings) {
          for (const std::string_view string : cursor.ArrayBorrowStringValues()) {
            handler.OnToken({Kind::ArrayValue, {}, Type::String, string});
          }
        }
        break;
      case JSONPosition::ArrayEnd:
        handler.OnToken({.kind = Kind::ArrayEnd});
        break;
    }
  }
}

}  // namespace tessal

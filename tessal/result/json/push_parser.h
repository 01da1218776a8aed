// JSON as a stream of tokens, whether it comes from a text or from a result.
#pragma once

#include <cstdint>
#include <string_view>

namespace tessal {

class JSONCursor;  // cursor.h

struct JSONToken {
  enum class Kind : std::uint32_t {
    ObjectStart = 0,
    ObjectEnd = 1,
    Pair = 2,  // a key and its value, in an object
    ArrayStart = 3,
    ArrayEnd = 4,
    ArrayValue = 5,
    Value = 6,  // a text that is a single value
    Error = 7,  // the text is no JSON; nothing follows
  };
  enum class Type : std::uint32_t { None = 0, String = 1, Integer = 5, Other = 6 };

  Kind kind;
  std::string_view key = {};  // of a pair, and of an array or object that stands in an object
  Type type = Type::None;     // of the value
  std::string_view string = {};
  // Integers from -2^31 to 2^32 - 1, modulo 2^32. Numbers outside are of type Other.
  std::uint32_t integer = 0;
};

class JSONHandler {
 public:
  virtual ~JSONHandler() = default;
  // What the token views is good during the call. What is thrown here ends the parsing and is
  // passed on.
  virtual void OnToken(const JSONToken& token) = 0;
};

// Reads a text. When more follows behind its first value, that comes too, as if it were a text of
// its own. More than 500 objects and arrays in each other are an error.
void ParseJSON(std::string_view text, JSONHandler& handler);

// Reads a result, from where its cursor stands.
void PushJSON(JSONCursor& cursor, JSONHandler& handler);

}  // namespace tessal

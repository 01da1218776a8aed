/*
 * Tests the cursor on a small tree made on demand, then the JSON parser and writer against each
 * other. The fixture counts the items made and collects the operations that the error callback
 * names, so that a test can check both how lazily the cursor works and what it complains about.
 * The text tests send what the parser reads straight to the writer and compare the result.
 */
#include "tessal/result/json/cursor.h"

#include <gtest/gtest.h>

#include "tessal/result/json/push_parser.h"
#include "tessal/result/json/writer.h"

namespace tessal {
namespace {

// Makes the items of a list, and counts how often.
JSONItems Items(std::size_t size, int& nbrMade) {
  // Item 0 is an array of strings, the others are objects with a number and an array, so both
  // kinds of item occur. The counter is held by reference and must outlive the list.
  return {size, [&nbrMade](std::size_t i) {
            ++nbrMade;
            if (i == 0) return JSONItem(JSONArray{"", std::vector<std::string_view>{"a", "b"}});
            JSONObject object;
            object.numbers = {{"n", static_cast<std::uint32_t>(i)}};
            object.arrays.push_back({"values", std::vector<std::uint32_t>{7}});
            return JSONItem(std::move(object));
          }};
}

class JSONCursorTest : public testing::Test {
 protected:
  JSONCursorTest()
      : cursor_(
            [this] {
              JSONObject root;
              root.strings = {{"s", "t"}};
              root.arrays.push_back({"list", Items(3, nbrMade_)});
              return root;
            },
            {[](void* test, const char* operation) {
               // The lambda captures nothing, so that it converts to a plain function pointer; the
               // fixture comes back through `user`.
               static_cast<JSONCursorTest*>(test)->failures_.emplace_back(operation);
             },
             this}) {}

  int nbrMade_ = 0;
  std::vector<std::string> failures_;
  // Declared last and so destroyed first, as its functions point to the members above.
  JSONCursor cursor_;
};

TEST_F(JSONCursorTest, TellsAllOfTheTree) {
  JSONWriter writer;
  PushJSON(cursor_, writer);
  EXPECT_EQ(std::move(writer).Take(),
            R"({"s":"t","list":[["a","b"],{"n":1,"values":[7]},{"n":2,"values":[7]}]})");
}

TEST_F(JSONCursorTest, MakesOnlyWhatIsReached) {
  // A std::size_t, because std::variant doesn't accept the narrowing conversion from an int to its
  // index type.
  const std::size_t one = 1;
  EXPECT_FALSE(cursor_.AdvanceToNextArrayItem()) << "in no array";
  EXPECT_TRUE(cursor_.AdvanceTo({"list"}, JSONPosition::ArrayStart));
  EXPECT_EQ(cursor_.ArrayGetSize(), 3u);
  // The size is known from the list itself, before an item is made.
  EXPECT_EQ(nbrMade_, 0);
  EXPECT_TRUE(cursor_.AdvanceTo({"list", one, "values"}, JSONPosition::ArrayStart));
  // Items 0 and 1: the walk passes through the first to reach the second.
  EXPECT_EQ(nbrMade_, 2);
  EXPECT_EQ(cursor_.ArrayBorrowNumberValues()[0], 7u);
  // The innermost array is now "values", not "list"; its one step leads to its end.
  EXPECT_FALSE(cursor_.AdvanceToNextArrayItem()) << "numbers are no items";
  EXPECT_EQ(cursor_.GetPosition(), JSONPosition::ArrayEnd);
  cursor_.Next();  // the end of the object around them
  // Around the cursor is now "list" again, so this goes from item 1 to item 2.
  EXPECT_TRUE(cursor_.AdvanceToNextArrayItem());
  EXPECT_EQ(cursor_.ObjectGetNumberValue("n"), 2u);
  EXPECT_FALSE(cursor_.AdvanceToNextArrayItem());
  EXPECT_EQ(cursor_.BorrowPath(), JSONPath{"list"});
  // The search runs forward to the end of the root, which is why HasNext() is false after it.
  EXPECT_FALSE(cursor_.AdvanceTo({"list"}, JSONPosition::ArrayStart)) << "it lies behind";
  EXPECT_FALSE(cursor_.HasNext());
  cursor_.Reset();
  EXPECT_TRUE(cursor_.AdvanceTo({"list"}, JSONPosition::ArrayStart));
}

TEST_F(JSONCursorTest, NamesTheOperationThatMakesNoSense) {
  EXPECT_THROW(cursor_.ObjectGetNumberValue("s"), JSONCursorError) << "before the first step";
  cursor_.Next();
  EXPECT_EQ(cursor_.ObjectBorrowStringValue("s"), "t");
  // A missing key is an answer, not an error, and so isn't among the failures below.
  EXPECT_EQ(cursor_.ObjectBorrowStringValue("n"), std::nullopt);
  EXPECT_THROW(cursor_.ArrayGetSize(), JSONCursorError);
  // At "list" now, whose items are neither strings nor an object.
  cursor_.Next();
  EXPECT_THROW(cursor_.ArrayBorrowStringValues(), JSONCursorError);
  EXPECT_THROW(cursor_.ObjectBorrowStrings(), JSONCursorError);
  // At item 0, the array of strings.
  cursor_.Next();
  EXPECT_EQ(cursor_.ArrayGetItemsType(), JSONItemsType::Strings);
  EXPECT_EQ(cursor_.ArrayBorrowStringValues().size(), 2u);
  while (cursor_.HasNext()) cursor_.Next();
  EXPECT_THROW(cursor_.Next(), JSONCursorError);
  EXPECT_EQ(failures_, (std::vector<std::string>{
                           "zr_JSONCursorObjectGetNumberValue", "zr_JSONCursorArrayGetSize",
                           "zr_JSONCursorArrayBorrowStringValues",
                           "zr_JSONCursorObjectBorrowStringKeys", "zr_JSONCursorNext"}));
}

// What the parser reads, the writer writes.
std::string Rewrite(std::string_view text) {
  struct Filter final : JSONHandler {
    void OnToken(const JSONToken& token) override {
      // The writer still gets the tokens, but what it wrote is dropped after an error.
      if (token.kind == JSONToken::Kind::Error) isJSON = false;
      writer.OnToken(token);
    }
    JSONWriter writer;
    bool isJSON = true;
  } filter;
  ParseJSON(text, filter);
  return filter.isJSON ? std::move(filter.writer).Take() : "error";
}

// Integers come back as unsigned 32-bit numbers, so -1 turns into 4294967295. Numbers with a
// fraction or exponent, those out of range, and true all become null. Arrays may nest 500 deep but
// not 501, and a million open brackets must end in the same plain error.
TEST(JSONTextTest, IsWrittenAsItIsRead) {
  const struct {
    std::string text;
    std::string again;
  } kCases[] = {
      {R"( { "a" : [ 1 , -1 , 4294967295 ] , "b" : { "" : "\u00e4\"\\\n\u0001" } } )",
       "{\"a\":[1,4294967295,4294967295],\"b\":{\"\":\"\xC3\xA4\\\"\\\\\\n\\u0001\"}}"},
      {"[[],{},[[]],\"x\",{}]", "[[],{},[[]],\"x\",{}]"},
      {"[1.0,4294967296,-2147483649,1e2,true,null]", "[null,null,null,null,null,null]"},
      {"\"\xFF\"", "error"},
      {"[1,]", "error"},
      {"{\"a\":1", "error"},
      {std::string(500, '[') + std::string(500, ']'),
       std::string(500, '[') + std::string(500, ']')},
      {std::string(501, '[') + std::string(501, ']'), "error"},
      {std::string(1000000, '['), "error"},
  };
  for (const auto& c : kCases) EXPECT_EQ(Rewrite(c.text), c.again) << c.text.substr(0, 100);
}

// Each byte that isn't part of a well-formed character becomes one U+FFFD. The first case has
// characters at the edges of the valid ranges, such as U+10FFFF and U+D7FF, and loses nothing. In
// the last case the literal is split, since "\x82a" would be read as a single escape.
TEST(JSONTextTest, BytesThatAreNoTextAreReplaced) {
  const struct {
    std::string text;
    int nbrReplaced;
  } kCases[] = {{"\xF4\x8F\xBF\xBF\xED\x9F\xBF\xE0\xA0\x80\xC2\x80\x7F", 0},
                {"\xC0\x80", 2},              // longer than need be
                {"\xE0\x9F\xBF", 3},          // the same
                {"\xF0\x8F\xBF\xBF", 4},      // the same
                {"\xED\xA0\x80", 3},          // half a pair
                {"\xF4\x90\x80\x80\xF5", 5},  // behind the last character
                {"\xE2\x82", 2},              // cut
                {"\xE2\x82"
                 "a",
                 2}};
  for (const auto& c : kCases) {
    JSONWriter writer;
    writer.OnToken(
        {.kind = JSONToken::Kind::Value, .type = JSONToken::Type::String, .string = c.text});
    const std::string text = std::move(writer).Take();
    int nbrReplaced = 0;
    // U+FFFD takes three bytes in UTF-8, hence the step of 3.
    for (std::size_t i = 0; (i = text.find("\xEF\xBF\xBD", i)) != std::string::npos; i += 3) {
      ++nbrReplaced;
    }
    EXPECT_EQ(nbrReplaced, c.nbrReplaced) << text;
    // What was written is valid text, so a second pass doesn't change it.
    EXPECT_EQ(Rewrite(text), text);
  }
}

}  // namespace
}  // namespace tessal

/*
 * Checks the builder that keeps a JSON text whole: which "_resultType" it picks, what it logs when
 * a text is refused, and how long log lines are cut. The refusals are read back through a LineLog
 * that is set as the builder's logger.
 */
#include "tessal/result/json/basic_result.h"

#include <gtest/gtest.h>

#include "tessal/testing/line_log.h"

namespace tessal {
namespace {

using Lines = std::vector<std::string>;

TEST(JSONBasicResultBuilderTest, KeepsTheWholeText) {
  const struct {
    std::string text;
    // In the second case the number at the outer level comes last, yet the string found deeper
    // down stays; in the third the later of two strings wins.
    std::string type;
  } kCases[] = {{R"( {"_resultType":"Plugin","_status":null} )", "Plugin"},
                {R"({"a":[{"_resultType":"deep"}],"_resultType":5})", "deep"},
                {R"({"_resultType":"a","_resultType":"b","x":"c"})", "b"}};
  JSONBasicResultBuilder builder;
  for (const auto& c : kCases) {
    const Ref<IResult> result = builder.Parse(c.text);
    ASSERT_TRUE(result) << c.text;
    EXPECT_EQ(builder.GetParsedResultType(), c.type);
    EXPECT_EQ(result->GetFlag(), 1u);
    EXPECT_EQ(result->GetTimesMs().endMs, 0u);
    EXPECT_THROW(result->GetFxFrameIndices(), NotSupportedError);
    IJSONResult& json = *result->As<IJSONResult>();
    // Released before it is borrowed, to show that the text survives this.
    json.ReleaseJSONString();
    EXPECT_EQ(json.BorrowJSONString(), c.text);
  }
  // An empty object is good JSON but has no type, and the "b" of the last case must be gone after
  // it.
  EXPECT_EQ(builder.Parse("{}"), nullptr);
  EXPECT_EQ(builder.GetParsedResultType(), std::nullopt);
}

TEST(JSONBasicResultBuilderTest, SaysWhatIsWrong) {
  const struct {
    std::string text;
    Lines lines;  // without the text
  } kCases[] = {
      {"{", {"Type of received token is JSONPARSER_TOKEN_TYPE_ERROR", "Parsing failed"}},
      {"[]",
       {"Type of token received in JSONBASICRESULTBUILDER_PARSER_STATE_CONSTRUCTED state differs "
        "from JSONPARSER_TOKEN_TYPE_OBJECT_START",
        "Parsing failed"}},
      {R"({"_resultType":"a"}{"_resultType":"b"})",
       {"Received token in JSONBASICRESULTBUILDER_PARSER_STATE_FINISHED state", "Parsing failed"}},
      {R"({"_resultType":5})", {"No _resultType attribute present"}},
  };
  for (const auto& c : kCases) {
    LineLog log;
    JSONBasicResultBuilder builder;
    // The same failure has to work while nobody listens; the logger is set after this.
    EXPECT_EQ(builder.Parse(c.text), nullptr) << "without a logger";
    builder.SetLogger(&log);
    EXPECT_EQ(builder.Parse(c.text), nullptr) << c.text;
    EXPECT_EQ(builder.GetParsedResultType(), std::nullopt);
    Lines expected = c.lines;
    // The text is appended to the last message alone; the one about the token goes without it.
    expected.back() += "; JSON = " + c.text;
    EXPECT_EQ(log.lines, expected);
  }
}

TEST(JSONBasicResultBuilderTest, LongLinesAreLoggedInPieces) {
  const std::string head = "Parsing failed; JSON = ";
  for (const std::size_t size : {2000, 2001, 4000, 5000}) {
    // Sized so that head and text together give exactly `size` characters.
    const std::string text(size - head.size(), '[');
    LineLog log;
    JSONBasicResultBuilder builder;
    builder.SetLogger(&log);
    (void)builder.Parse(text);
    Lines expected = {
        "Type of token received in JSONBASICRESULTBUILDER_PARSER_STATE_CONSTRUCTED "
        "state differs from JSONPARSER_TOKEN_TYPE_OBJECT_START"};
    // A piece holds 2000 characters, its prefix not counted: 2000 gives one piece, 2001 a second
    // one with a single bracket, 5000 gives 2000, 2000 and 1000.
    for (std::size_t i = 0; i < size; i += 2000) {
      expected.push_back((i == 0 ? "" : "Continuation of the previous log line : ") +
                         (head + text).substr(i, 2000));
    }
    EXPECT_EQ(log.lines, expected) << size;
  }
}

}  // namespace
}  // namespace tessal

/*
 * Feeds small texts to JSONNBestResultBuilder and compares either the parsed result or, when the
 * text is refused, the exact log lines. The helpers nest, Item in Hypothesis in NBest, so a case
 * spells out just the attributes it is about. Read parses and hands back a view into the result,
 * which the caller's holder keeps alive. The error test pairs a text with the problem that is
 * logged first and the general failure that follows it.
 */
#include "tessal/result/json/n_best_builder.h"

#include <gtest/gtest.h>

#include "tessal/result/n_best_result.h"
#include "tessal/result/time_mapper.h"
#include "tessal/testing/line_log.h"

namespace tessal {
namespace {

using Lines = std::vector<std::string>;

// `text` is a text's root without its result type.
std::string NBest(const std::string& text) { return R"({"_resultType":"NBest",)" + text + "}"; }
// The text goes inside the braces of a single hypothesis. It must bring its own "_items" if the
// parse is to succeed, as a hypothesis without a word is refused.
std::string Hypothesis(const std::string& text) {
  return NBest(R"("_hypotheses":[{)" + text + "}]");
}
// The text goes inside the braces of a single item. The hypothesis around it has no attribute but
// "_items", so its other fields keep what they have when nothing is said.
std::string Item(const std::string& text) { return Hypothesis(R"("_items":[{)" + text + "}]"); }

// REQUIRES: the text parses, since the result is used without a look for null. The reference
// points into the object that `result` holds, so it is good until `result` gets another one or
// goes out of scope.
const NBestResult& Read(Ref<IResult>& result, const std::string& text) {
  result = JSONNBestResultBuilder().Parse(text);
  return *result->As<NBestResult>();
}

// Attributes that are missing must give fixed values, not an error. Just the root needs its type,
// a hypothesis an item and an item its type.
TEST(JSONNBestResultBuilderTest, ReadsWhatTheTextLeavesOpen) {
  Ref<IResult> holder;
  const NBestHypothesis& hypothesis =
      Read(holder, Item(R"("_type":"terminal","_conf":-1)")).BorrowHypothesis(0);
  // Whole records are compared, so a field that isn't set here must have the same default in the
  // parsed hypothesis as in a fresh one.
  NBestHypothesis expected;
  // The text has no "_conf" for the hypothesis itself: the -1 stands in the item. Both numbers
  // must come out as 0xFFFFFFFF without being told.
  expected.conf = expected.score = 0xFFFFFFFF;
  expected.beginTimeMs = expected.endTimeMs = expected.beginFrame = expected.endFrame = kNoFrame;
  expected.lmScore = 0x7FFFFFFF;
  expected.minLongWordConf = 10000;
  expected.items.resize(1);
  // This one is told: -1 is taken modulo 2^32 and so arrives as 0xFFFFFFFF.
  expected.items[0].conf = 0xFFFFFFFF;
  expected.items[0].beginFrame = expected.items[0].endFrame = kNoFrame;
  EXPECT_EQ(hypothesis, expected);
  EXPECT_EQ(holder->BorrowCtx(), nullptr);
  // A root without "_hypotheses" is a valid result with none in it, unlike a hypothesis without
  // items.
  EXPECT_EQ(Read(holder, R"({"_resultType":"NBest"})").GetNbrHypotheses(), 0u);
}

// Results of a host's own recogniser have no frames. Mapping them all the same leaves the times.
TEST(JSONNBestResultBuilderTest, TimesWithoutFramesStay) {
  // The item tells its times but no frames, so both its frames are kNoFrame, as the test above
  // shows for an item that leaves them open.
  const Ref<IResult> holder = JSONNBestResultBuilder().Parse(
      Item(R"("_type":"terminal","_orthography":"one","_beginTimeMs":510,"_endTimeMs":790)"));
  ResultTimeMapper mapper;
  mapper.SetTiming({16000, 160});
  // With an offset other than 0, a mapping that took kNoFrame for a real frame would not go
  // unnoticed: 510 and 790 must come back unchanged.
  mapper.SetFrameOffset(7);
  holder->As<NBestResult>()->MapFrames(mapper);
  EXPECT_EQ(holder->GetTimesMs().beginMs, 510u);
  EXPECT_EQ(holder->GetTimesMs().endMs, 790u);
}

// One tag around one word gives three items in a flat list: opening marker, word, closing marker.
// The tag's span of 10 to 50 is split, so that the opening marker is at 10 and the closing one at
// 50, neither with any length.
TEST(JSONNBestResultBuilderTest, TagsBecomeTwoMarkers) {
  Ref<IResult> holder;
  const NBestHypothesis& hypothesis =
      Read(holder, Item(R"("_type":"tag","_name":"t","_beginTimeMs":10,"_endTimeMs":50,)"
                        R"("_userID.hi32":1,"_userID.lo32":7,"__states":[1,2],"_items":[)"
                        R"({"_type":"terminal","_orthography":"w"}])"))
          .BorrowHypothesis(0);
  ASSERT_EQ(hypothesis.items.size(), 3u);
  const NBestItem& open = hypothesis.items[0];
  const NBestItem& close = hypothesis.items[2];
  EXPECT_EQ(hypothesis.items[1].text, "w");
  EXPECT_EQ(open.beginTimeMs, 10u);
  EXPECT_EQ(open.endTimeMs, 10u);
  // The user id is 1 in the high word and 7 in the low one; the label takes the low word alone.
  EXPECT_EQ(open.label, 7u);
  EXPECT_EQ(open.states.size(), 2u);
  // The closing marker is a copy of the opening one but for its times and its states, which stay
  // with the opening marker. Comparing whole items also catches a field that is set on one of the
  // two only.
  NBestItem expected = open;
  expected.beginTimeMs = expected.endTimeMs = 50;
  expected.states.clear();
  EXPECT_EQ(close, expected);
}

// The two verdicts are read independently of each other, so the cases mix them. "lowConf" counts
// as in the grammar; as a value of "_isSpeech" it is refused, which the error test checks.
TEST(JSONNBestResultBuilderTest, Verdicts) {
  using IsSpeech = NBestResult::IsSpeech;
  using IsInGrammar = NBestResult::IsInGrammar;
  const struct {
    const char* speech;
    const char* grammar;
    IsSpeech isSpeech;
    IsInGrammar isInGrammar;
  } kCases[] = {{"yes", "yes", IsSpeech::Yes, IsInGrammar::Yes},
                {"no", "lowConf", IsSpeech::No, IsInGrammar::Yes},
                {"timeout", "timeout", IsSpeech::Timeout, IsInGrammar::Timeout},
                {"yes", "timeout", IsSpeech::Yes, IsInGrammar::Timeout},
                {"no", "timeout", IsSpeech::No, IsInGrammar::Timeout}};
  for (const auto& c : kCases) {
    Ref<IResult> holder;
    // The hypothesis carries an item because the text would be refused without one, whatever the
    // verdicts say.
    const NBestResult& result =
        Read(holder, NBest(std::string(R"("_isSpeech":")") + c.speech + R"(","_isInGrammar":")" +
                           c.grammar + R"(","_hypotheses":[{"_conf":5000,"_score":0,)" +
                           R"("_items":[{"_type":"terminal"}]}])"));
    EXPECT_EQ(result.GetIsSpeech(), c.isSpeech) << c.speech << ' ' << c.grammar;
    EXPECT_EQ(result.GetIsInGrammar(), c.isInGrammar) << c.speech << ' ' << c.grammar;
  }
}

// Attributes of the root that have nothing to do with hypotheses. "_hypotheses" is left out, which
// is allowed.
TEST(JSONNBestResultBuilderTest, ReadsWhatTheRootTellsBesides) {
  Ref<IResult> holder;
  const NBestResult& result =
      Read(holder, NBest(R"("__FxBOSFrameIndx":3,"__FxEOSFrameIndx":9,"__contrastMapScale":11,)"
                         R"("__garbageScoresStartFrame":2,"__garbageScores":[5,4294967295],)"
                         R"("__silenceScores":[])"));
  EXPECT_EQ(result.GetFxFrameIndices().beginOfSpeech, 3u);
  EXPECT_EQ(result.GetFxFrameIndices().endOfSpeech, 9u);
  EXPECT_EQ(result.GetContrastMapScale(), 11u);
  const NBestResult::FrameScores* const garbage =
      result.FindFrameScores(RESULT_FRAMESCORES_GARBAGE);
  ASSERT_NE(garbage, nullptr);
  EXPECT_EQ(garbage->startFrame, 2u);
  // 4294967295 is the largest integer that a token can carry, and it must arrive unchanged.
  EXPECT_EQ(garbage->scores, (std::vector<std::uint32_t>{5, 0xFFFFFFFF}));
  // An empty array of scores is no error, but it leaves the result without scores of that kind:
  // null, not an empty record.
  EXPECT_EQ(result.FindFrameScores(RESULT_FRAMESCORES_SILENCE), nullptr);
  // The frames are copied out of the result. `result` must not be used from here on, since the
  // holder now has another object. With the begin alone in the text, the end stays kNoFrame.
  const IResult::FxFrames begun =
      Read(holder, NBest(R"("__FxBOSFrameIndx":3)")).GetFxFrameIndices();
  EXPECT_EQ(std::pair(begun.beginOfSpeech, begun.endOfSpeech), std::pair(3u, kNoFrame));
}

// A text can fail in its form ("Initial parsing failed") or in its values ("Build parsing
// failed"). The form is judged for the whole text first, so a wrong form near the end wins over a
// wrong value before it, as the last case shows. Messages are compared letter by letter, odd
// spelling and trailing spaces included.
TEST(JSONNBestResultBuilderTest, SaysWhatIsWrong) {
  const std::string initial = "Initial parsing failed";
  const std::string type = "Incorrect result type";
  const std::string build = "Build parsing failed";
  // What a token of type Other leads to. The cases are a fraction and the integers just outside
  // the range on either side, 4294967296 and -2147483649.
  const std::string other =
      "Type of received token should be one of the following: JSONPARSER_TOKEN_VALUE_TYPE_STRING, "
      "JSONPARSER_TOKEN_VALUE_TYPE_INTEGER, JSONPARSER_TOKEN_VALUE_TYPE_NONE";
  // A valid start for an item, so that the attribute behind it is the one that fails.
  const std::string item = R"("_type":"terminal",)";
  const struct {
    std::string text;
    // Empty when just the failure is logged: "{}" has a fine form and no bad value, but lacks its
    // result type.
    std::string problem;
    std::string failure;
  } kCases[] = {
      {"", "Type of received token is JSONPARSER_TOKEN_TYPE_ERROR", initial},
      {"{} x", "Type of received token is JSONPARSER_TOKEN_TYPE_ERROR", initial},
      {"5", "Type of received token is JSONPARSER_TOKEN_TYPE_VALUE", initial},
      {"[]",
       "Type of token received in JSONNBESTRESULTBUILDER_PARSER_STATE_CONSTRUCTED state differs "
       "from JSONPARSER_TOKEN_TYPE_OBJECT_START",
       initial},
      {"{}{}", "Received token in JSONNBESTRESULTBUILDER_PARSER_STATE_FINISHED state", initial},
      {"{}", "", type},
      {R"({"_resultType":"Table"})",
       "ResultState/PairObject: value of _resultType attribute is not supported", initial},
      {R"({"_resultType":1})",
       "ResultState/PairObject: value type of _resultType attribute is not STRING", initial},
      {NBest(R"("a":{})"),
       "Received unexpected token type in JSONNBESTRESULTBUILDER_PARSER_STATE_RESULT state",
       initial},
      {NBest(R"("a":[])"),
       "Unexpected array type encountered: only array type allowed at highest parsing level is "
       "hypotheses array",
       initial},
      {Hypothesis(R"("_conf":1.5)"), other, initial},
      {Hypothesis(R"("_conf":4294967296)"), other, initial},
      {Hypothesis(R"("_conf":-2147483649)"), other, initial},
      {Hypothesis(R"("__states":[])"),
       "Unexpected array type encountered: only array type allowed at hypothesis parsing level is "
       "items array",
       initial},
      {Item(R"("_type":"x")"),
       "ItemState/PairObject/StringTokenValue: unexpected value for TYPE attribute", initial},
      {Item(R"("x":[])"), "ItemState/StartOfArray: unexpected array name", initial},

      {NBest(R"("x":1)"), "ResultState/PairObject: unexpected key", build},
      {NBest(R"("_isSpeech":"")"), "Unexpected value for IsSpeech token ", build},
      {NBest(R"("_isSpeech":"lowConf")"), "Unexpected value for IsSpeech token ", build},
      {NBest(R"("_isSpeech":1)"), "Type of IsSpeech token is not STRING", build},
      {NBest(R"("_isInGrammar":"x")"), "Unexpected value for IsInGrammar token ", build},
      {NBest(R"("__FxEOSFrameIndx":"1")"), "StateArrayState: FxEOSFrameInx is not INTEGER", build},
      {NBest(R"("__garbageScoresStartFrame":"2")"),
       "StateArrayState: score start frame is not INTEGER", build},
      {NBest(R"("__garbageScores":[1],"__garbageScores":[2])"),
       "It looks like garbage scores have been read; there should only be one garbage score array!",
       build},
      {NBest(R"("__silenceScores":["1"])"), "StateArrayState: score type is not INTEGER", build},
      {Hypothesis(R"("_items":[])"), "A hypothesis is expected to contain at least 1 word", build},
      {Hypothesis(R"("_conf":"1","_items":[{"_type":"tag"}])"),
       "HypothesisState/PairObject/StringTokenValue: unexpected key", build},
      {Item(item + R"("_conf":1,"x":1)"), "ItemState/PairObject/IntegerTokenValue: unexpected key",
       build},
      {Item(item + R"("__states":[65536])"), "StateArrayState: state value type is not INTEGER",
       build},
      {Item(item + R"("__units":["a"])"), "UnitArrayState: unit value type is not INTEGER", build},
      {Item(item + R"("_orthography":"a","_orthography":"b")"),
       "ItemState/PairObject/StringTokenValue: trying to set ORTHOGRAPHY attribute while NAME "
       "attribute has already been set",
       build},
      {Item(R"("_type":"tag","_orthography":"a")"),
       "ItemState/EndOfItem: orthography key present while Word is a Slot", build},
      {Item(item + R"("_name":"a")"),
       "ItemState/EndOfItem: name key present while Word is not a Slot", build},
      {Item(R"("_conf":1)"), "ItemState/EndOfItem: item type has not been set", build},
      // The form counts before the values, wherever it goes wrong.
      {NBest(R"("x":1,"_hypotheses":[5])"),
       "Received unexpected token type in JSONNBESTRESULTBUILDER_PARSER_STATE_HYPOTHESIS_ARRAY "
       "state",
       initial},
  };
  for (const auto& c : kCases) {
    LineLog log;
    JSONNBestResultBuilder builder;
    // The log lives in the same round of the loop and is declared before the builder, so it
    // outlives it, as SetLogger demands.
    builder.SetLogger(&log);
    EXPECT_EQ(builder.Parse(c.text), nullptr) << c.text;
    Lines expected;
    if (!c.problem.empty()) expected.push_back(c.problem);
    // The second line carries the whole text. The texts must stay short: past 2000 bytes
    // ReportError would split the line and the comparison would fail.
    expected.push_back(c.failure + "; JSON = " + c.text);
    EXPECT_EQ(log.lines, expected) << c.text;
  }
}

}  // namespace
}  // namespace tessal

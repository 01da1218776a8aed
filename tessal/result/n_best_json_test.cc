/*
 * The tests pin down the JSON form of n-best results, first with exact texts for results made by
 * hand and then with laws on random ones. The laws say that a cursor visits what another parser
 * finds in the text, that a text read back gives the same text, and that a damaged text gives
 * either a result or a logged error. The last test stores a result in an archive and expects an
 * equal hypothesis back. MakeResult, Word, Marker and Sentence build the results, and
 * RandomResults puts them together from a seed.
 */
#include "tessal/result/n_best_json.h"

#include <gtest/gtest.h>

#include <boost/json/parse.hpp>
#include <random>
#include <string>

#include "tessal/context/context.h"
#include "tessal/result/json/n_best_builder.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/line_log.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// The limit is the number of hypotheses given, so each of them must fit. Without a context,
// GetIsInGrammar uses its built-in thresholds of 5000.
Ref<NBestResult> MakeResult(std::vector<NBestHypothesis> hypotheses, Ref<ICtx> ctx = nullptr) {
  Ref<NBestResult> result = NewRef<NBestResult>(hypotheses.size(), std::move(ctx));
  for (NBestHypothesis& hypothesis : hypotheses) {
    EXPECT_TRUE(result->AddHypothesis(std::move(hypothesis)));
  }
  return result;
}

// A word that lasts from 10 * n to 10 * n + 5 ms.
NBestItem Word(std::optional<std::string> text, std::uint32_t n) {
  // Each number follows from `n`, so the text shows which item a value came from: for 5 these are
  // conf 5005, score 75 and 50 to 55 ms. The states include 0xFFFF, the largest value 16 bits can
  // hold. User id and label keep their defaults.
  NBestItem item;
  item.text = std::move(text);
  item.conf = 5000 + n;
  item.score = 70 + n;
  item.beginTimeMs = 10 * n;
  item.endTimeMs = 10 * n + 5;
  item.beginFrame = n;
  item.endFrame = n + 1;
  item.states = {1, 0xFFFF};
  item.units = {3};
  item.lmScore = 9;
  return item;
}

// Opening and closing markers look the same. Two of them with the same name are what makes a
// closed tag in these tests.
NBestItem Marker(std::optional<std::string> name, std::uint32_t n) {
  NBestItem item = Word(std::move(name), n);
  item.kind = ItemKind::Tag;
  return item;
}

NBestHypothesis Sentence(std::vector<NBestItem> items) {
  NBestHypothesis hypothesis;
  // Just enough for "yes" in "_isInGrammar" without a context, since a confidence equal to the
  // threshold is accepted.
  hypothesis.conf = 5000;
  hypothesis.score = 100;
  hypothesis.endTimeMs = 200;
  hypothesis.endFrame = 20;
  hypothesis.lmScore = 4;
  hypothesis.minLongWordConf = 10000;
  hypothesis.items = std::move(items);
  return hypothesis;
}

TEST(NBestJSONTest, TextIsTheStoredForm) {
  // Without hypotheses the result is not in the grammar, but it counts as speech as long as
  // nothing has rejected it.
  EXPECT_EQ(MakeResult({})->BorrowJSONString(),
            R"({"_resultType":"NBest","_isSpeech":"yes","_isInGrammar":"no","_hypotheses":[]})");

  // An empty tag, a tag in which another one is left open, and a word without text.
  NBestHypothesis hypothesis = Sentence({Marker("empty", 0), Marker("empty", 1), Marker("t", 2),
                                         Word("a\"b", 3), Marker("", 4), Word({}, 5)});
  // The high half is 0 and still has to be written, because the user id as a whole is set.
  hypothesis.items[5].userId = {0, 7};
  hypothesis.grammarName = "g";
  hypothesis.startRule = "r";
  // The second hypothesis has neither names nor items: the name keys vanish, while "_items" stays
  // as an empty array.
  const Ref<NBestResult> result = MakeResult({hypothesis, Sentence({})});
  // The first tag ends at 15 ms, the end of its closing marker. The two open ones both end at 55
  // ms, the end of the last item, and the inner one has no "_name" because its text is empty.
  EXPECT_EQ(
      result->BorrowJSONString(),
      R"({"_resultType":"NBest","_isSpeech":"yes","_isInGrammar":"yes","_hypotheses":[)"
      R"({"_grammarName":"g","_startRule":"r","_conf":5000,"_score":100,"_beginTimeMs":0,"_endTimeMs":200,)"
      R"("_lmScore":4,"_items":[)"
      R"({"_type":"tag","_name":"empty","_conf":5000,"_score":70,"_beginTimeMs":0,)"
      R"("_endTimeMs":15},)"
      R"({"_type":"tag","_name":"t","_conf":5002,"_score":72,"_beginTimeMs":20,"_endTimeMs":55,)"
      R"("_items":[{"_type":"terminal","_orthography":"a\"b","_conf":5003,"_score":73,)"
      R"("_beginTimeMs":30,"_endTimeMs":35},)"
      R"({"_type":"tag","_conf":5004,"_score":74,"_beginTimeMs":40,"_endTimeMs":55,)"
      R"("_items":[{"_type":"terminal","_conf":5005,"_score":75,"_beginTimeMs":50,)"
      R"("_endTimeMs":55,"_userID.hi32":0,"_userID.lo32":7}]}]}]},)"
      R"({"_conf":5000,"_score":100,"_beginTimeMs":0,"_endTimeMs":200,"_lmScore":4,"_items":[]}]})");
}

TEST(NBestJSONTest, InternalKeysAreThereWhenAskedFor) {
  const Ref<CtxDouble> ctx = NewRef<CtxDouble>();
  NBestItem word = Word("a", 1);
  // As an unsigned number this is 4294967287. The text is expected to show it as -9.
  word.lmScore = static_cast<std::uint32_t>(-9);
  const Ref<NBestResult> result = MakeResult({Sentence({word})}, ctx);
  result->SetFxFrames({3, 9});
  result->SetContrastMapScale(11);
  // Added in another order than the text has them, where any-speech scores come before garbage
  // scores.
  result->AddFrameScores(RESULT_FRAMESCORES_GARBAGE, 2, std::vector<std::uint32_t>{5, 6});
  result->AddFrameScores(RESULT_FRAMESCORES_ANYSPEECH, 0, std::vector<std::uint32_t>{7});
  // An empty list must leave no trace, not even its start frame.
  result->AddFrameScores(RESULT_FRAMESCORES_SILENCE, 0, {});
  // The result keeps its text, and changing a parameter of the context doesn't drop it. Without
  // the release, later checks would see the old text.
  const auto text = [&] {
    result->ReleaseJSONString();
    return result->BorrowJSONString();
  };
  // Frames, scale and scores are set by now, but neither the context nor the logged flag asks for
  // them.
  EXPECT_EQ(text().find("__"), std::string::npos);

  ctx->params().AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTFLAGS, 0, ParameterCheck_NoCheck);
  // 7 is 1 + 2 + 4 and asks for all three lists.
  ctx->params().AddPrivateParam(ZR_CTX_PRIVPARAM_FRAMESCORES, 7, ParameterCheck_NoCheck);
  EXPECT_TRUE(text().ends_with(R"("__anySpeechScores":[7],"__garbageScores":[5,6]})")) << text();
  EXPECT_NE(text().find(R"("__anySpeechScoresStartFrame":0,"__garbageScoresStartFrame":2,)"),
            std::string::npos);
  EXPECT_EQ(text().find("silence"), std::string::npos);
  ctx->params().SetParam(ZR_CTX_PRIVPARAM_FRAMESCORES, 0);
  // 3 is 1 + 2 and asks for the frames as well as the scale.
  ctx->params().SetParam(ZR_CTX_PRIVPARAM_RESULTFLAGS, 3);
  EXPECT_NE(
      text().find(R"("__FxBOSFrameIndx":3,"__FxEOSFrameIndx":9,"__contrastMapScale":11,"_hyp)"),
      std::string::npos);
  // Turned off again, so that the keys found below come from the logged flag alone.
  ctx->params().SetParam(ZR_CTX_PRIVPARAM_RESULTFLAGS, 0);

  result->SetLoggedFlag(true);
  EXPECT_NE(text().find(R"("_lmScore":4,"__beginTimeFrames":0,"__endTimeFrames":20,)"
                        R"("__minLongWordConf":10000,"_items":[)"),
            std::string::npos);
  EXPECT_TRUE(text().ends_with(R"("__beginTimeFrames":1,"__endTimeFrames":2,"__lmScore":-9,)"
                               R"("__states":[1,65535],"__units":[3]}]}]})"))
      << text();
}

TEST(NBestJSONTest, TextIsKeptUntilItIsReleasedOrOutdated) {
  const Ref<NBestResult> result = NewRef<NBestResult>(1u, nullptr);
  const std::string before = result->BorrowJSONString();
  // A new timeout state leaves the kept text as it is. The change shows after the explicit
  // release.
  result->SetTimeoutState(NBestResult::TimeoutState::NoSpeech);
  EXPECT_EQ(result->BorrowJSONString(), before);
  result->ReleaseJSONString();
  EXPECT_NE(result->BorrowJSONString().find("timeout"), std::string::npos);
  // AddHypothesis drops the kept text by itself, so no release is needed before the next check.
  ASSERT_TRUE(result->AddHypothesis(Sentence({})));
  EXPECT_NE(result->BorrowJSONString().find("_score"), std::string::npos);
}

// --- laws, on random results ---

class RandomResults {
 public:
  explicit RandomResults(std::uint32_t seed) : random_(testing::Seed(seed)) {}

  Ref<NBestResult> Next() {
    // Zero to three hypotheses, so results without any are among them.
    std::vector<NBestHypothesis> hypotheses(Below(4));
    for (NBestHypothesis& hypothesis : hypotheses) {
      hypothesis.conf = Number();
      hypothesis.score = Number();
      hypothesis.beginFrame = Number();
      hypothesis.grammarName = Name();
      hypothesis.startRule = Name();
      hypothesis.items.resize(1 + Below(12));
      for (NBestItem& item : hypothesis.items) item = Item();
    }
    Ref<NBestResult> result = MakeResult(std::move(hypotheses));
    result->SetLoggedFlag(Below(2) == 0);
    // Comes after the hypotheses are in, because it compares with the score of the first one and
    // does nothing when there is none.
    if (Below(2) == 0) result->UpdateIsSpeech(Number());
    if (Below(3) == 0) result->SetTimeoutState(NBestResult::TimeoutState(Below(4)));
    return result;
  }

 private:
  std::uint32_t Below(std::uint32_t end) { return static_cast<std::uint32_t>(random_() % end); }
  std::uint32_t Number() {
    // Values at both ends of the signed and unsigned ranges, where a wrong sign or a conversion
    // would show.
    constexpr std::uint32_t kNumbers[] = {0, 1, 5000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
    return kNumbers[Below(std::size(kNumbers))];
  }
  std::optional<std::string> Name() {
    // Characters that JSON has to escape, UTF-8 sequences of two and four bytes, one that is cut
    // short, and bytes that aren't valid UTF-8.
    constexpr const char* kNames[] = {
        "a", "b \"\\/", "\x01\n\t", "\xC3\xA4\xF0\x9F\x98\x80", "cut \xE2\x82", "\xED\xA0\x80\xFF"};
    if (Below(4) == 0) return std::nullopt;
    return kNames[Below(std::size(kNames))];
  }
  NBestItem Item() {
    NBestItem item = Word(Name(), Below(100));
    if (Below(2) == 0) item.kind = ItemKind::Tag;
    if (Below(2) == 0) item.userId = {Number(), Number()};
    // Word gives two states, and this keeps none, one or both of them.
    item.states.resize(Below(3), 4);
    if (item.kind == ItemKind::Tag && Below(2) == 0) item = Marker("a", 3);  // so that some close
    return item;
  }

  std::mt19937 random_;
};

// The positions of a cursor, written down from a text that another parser has read: of every object
// first the start, then its arrays, then the end.
void Flatten(const boost::json::value& value, const std::string& path,
             std::vector<std::string>& positions) {
  if (value.is_object()) {
    std::string keys;
    // Boost keeps keys in the order of the text. PositionOf lists strings before numbers, so the
    // two agree only if the text has them in that order too.
    for (const auto& pair : value.get_object()) {
      if (pair.value().is_string()) keys += " " + std::string(pair.key());
      if (pair.value().is_number()) {
        // to_number throws if the value doesn't fit, so this also demands that numbers are written
        // unsigned: 0xFFFFFFFF has to be 4294967295, not -1.
        keys += " " + std::string(pair.key()) + "=" +
                std::to_string(pair.value().to_number<std::uint32_t>());
      }
    }
    positions.push_back(path + " {" + keys);
    // Arrays follow in a second loop because the cursor reports all strings and numbers at the
    // start of an object, before it goes into any array.
    for (const auto& pair : value.get_object()) {
      if (pair.value().is_array()) {
        Flatten(pair.value(), path + "/" + std::string(pair.key()), positions);
      }
    }
    positions.push_back(path + " }");
  } else {
    const boost::json::array& array = value.get_array();
    positions.push_back(path + " [" + std::to_string(array.size()));
    for (std::size_t i = 0; i < array.size(); ++i) {
      // The numbers in an array are no positions of their own. Such an array shows up with its
      // size and its end.
      if (!array[i].is_number()) Flatten(array[i], path + "/" + std::to_string(i), positions);
    }
    positions.push_back(path + " ]");
  }
}

// Writes the place of the cursor in the same form as Flatten, so the two lists can be compared
// line by line.
std::string PositionOf(const JSONCursor& cursor) {
  std::string position;
  for (const JSONSegment& segment : cursor.BorrowPath()) {
    // A segment is either a key or an index. A null pointer here means that it is an index.
    const auto* const key = std::get_if<std::string_view>(&segment);
    position +=
        "/" + (key != nullptr ? std::string(*key) : std::to_string(std::get<std::size_t>(segment)));
  }
  switch (cursor.GetPosition()) {
    case JSONPosition::ObjectStart:
      position += " {";
      for (const auto& pair : cursor.ObjectBorrowStrings()) position += " " + std::string(pair.key);
      for (const auto& pair : cursor.ObjectBorrowNumbers()) {
        position += " " + std::string(pair.key) + "=" + std::to_string(pair.value);
      }
      break;
    case JSONPosition::ObjectEnd:
      position += " }";
      break;
    case JSONPosition::ArrayStart:
      position += " [" + std::to_string(cursor.ArrayGetSize());
      break;
    default:
      position += " ]";
  }
  return position;
}

boost::json::value ParseWithBoost(const std::string& text) {
  boost::json::parse_options options;
  // Every tag left open adds an object and an array. With twelve items, eleven open tags around a
  // word with internal keys reach depth 28, and the limit leaves plenty of room above that.
  options.max_depth = 1000;
  return boost::json::parse(text, {}, options);
}

TEST(NBestJSONTest, CursorGoesWhereTheTextSays) {
  for (std::uint32_t seed = 0; seed < 500; ++seed) {
    const Ref<NBestResult> result = RandomResults(seed).Next();
    std::vector<std::string> expected;
    Flatten(ParseWithBoost(result->BorrowJSONString()), "", expected);
    JSONCursor cursor = result->CreateJSONCursor();
    // The second round shows that Reset leads back to the start and that objects can be made a
    // second time with the same content.
    for (int round = 0; round < 2; ++round) {
      std::vector<std::string> positions;
      while (cursor.HasNext()) {
        cursor.Next();
        positions.push_back(PositionOf(cursor));
      }
      ASSERT_EQ(positions, expected) << seed;
      cursor.Reset();
    }
  }
}

TEST(NBestJSONTest, TextsGiveBackTheirResults) {
  for (std::uint32_t seed = 0; seed < 500; ++seed) {
    const Ref<NBestResult> result = RandomResults(seed).Next();
    LineLog log;
    JSONNBestResultBuilder builder;
    builder.SetLogger(&log);
    const Ref<IResult> read = builder.Parse(result->BorrowJSONString());
    // The log is read just when the check fails, and then the builder is expected to have written
    // a line.
    ASSERT_TRUE(read) << seed << log.lines[0];
    NBestResult& again = *read->As<NBestResult>();
    // The text doesn't hold this flag, yet it decides whether internal keys are written. Without
    // the copy, the second text could lack keys that the first one has.
    again.SetLoggedFlag(result->GetLoggedFlag());
    // Texts are compared, not hypotheses, because the text drops some things: of a closing marker
    // it keeps no more than the end time.
    ASSERT_EQ(again.BorrowJSONString(), result->BorrowJSONString()) << seed;
  }
}

TEST(NBestJSONTest, DamagedTextsGiveNoResultOrAnother) {
  std::mt19937 random(testing::Seed(1));
  for (std::uint32_t seed = 0; seed < 300; ++seed) {
    const Ref<NBestResult> result = RandomResults(seed).Next();
    std::string text = result->BorrowJSONString();
    // A third of the texts is cut to a shorter length, possibly to nothing. The others get one or
    // two bytes replaced.
    if (seed % 3 == 0) {
      text.resize(random() % text.size());
    } else {
      for (std::uint32_t i = 0; i < seed % 3; ++i) {
        // The literal has 15 characters, so index 15 picks its terminating zero byte.
        text[random() % text.size()] = "{}[]\",:0-9ae\\ \xFF"[random() % 16];
      }
    }
    LineLog log;
    JSONNBestResultBuilder builder;
    builder.SetLogger(&log);
    const Ref<IResult> read = builder.Parse(text);
    // No result and a logged line go together: a failure must not be silent, and a success must
    // not log anything.
    EXPECT_EQ(read == nullptr, !log.lines.empty()) << text;
    // Whatever the parser accepts must also be fit for writing again.
    if (read) read->As<NBestResult>()->BorrowJSONString();
  }
}

TEST(NBestJSONTest, ArchiveHoldsEverything) {
  NBestHypothesis hypothesis = Sentence({Word("a", 1), Word("b", 2)});
  for (NBestItem& item : hypothesis.items) {
    // The label has no key of its own in the text. It gets the same number as the user id, 71 and
    // 72 here, so that the comparison at the end can hold.
    item.userId = {0, item.score};
    item.label = item.score;
  }
  const Ref<NBestResult> result = MakeResult({hypothesis});
  MemoryOutputStream stream;
  BlockStreamWriter writer(stream, std::pmr::new_delete_resource());
  IResult& any = *result;
  any.As<IArchivable>()->Archive(writer);
  writer.Close();
  // The archive holds the internal keys without this flag being switched on for it.
  EXPECT_FALSE(result->GetLoggedFlag());

  const BlockStreamReader reader(OpenMemoryReader(stream.bytes(), std::pmr::new_delete_resource()),
                                 std::pmr::new_delete_resource());
  reader.CheckType(kNBestResultStream, kNBestResultVersion, "");
  const auto text = reader.FetchSection(kNBestResultText, 0, kNBestResultVersion);
  ASSERT_TRUE(text);
  const Ref<IResult> read =
      JSONNBestResultBuilder().Parse({reinterpret_cast<const char*>(text->data()), text->size()});
  ASSERT_TRUE(read);
  // Compares whole hypotheses, including frames, states and units, which are found under internal
  // keys alone.
  EXPECT_EQ(read->As<NBestResult>()->BorrowHypothesis(0), hypothesis);
}

}  // namespace
}  // namespace tessal

#include "search/fuzzy/fuzzy_search_result_builder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory_resource>

#include "context/grammarinfo/ext_info.h"
#include "search/fuzzy/candidate_n_best.h"
#include "tablectx/compiled_table.h"
#include "testing/ctx_double.h"

namespace tessal {
namespace {

constexpr std::uint32_t kSpeakable = ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE;

struct Said {
  const char* text;
  std::uint32_t begin, end;
  PassFlag flag = PassFlag::Table;
  ItemKind kind = ItemKind::Word;
};

// Speech costs 100 a frame, silence 130, garbage 110, and words that are heard 60.
constexpr std::uint32_t kNbrFrames = 100;

std::vector<std::uint32_t> TotalsOf(std::uint32_t cost, std::uint32_t size = kNbrFrames + 1) {
  std::vector<std::uint32_t> totals(size);
  for (std::uint32_t i = 0; i != size; ++i) totals[i] = i * cost;
  return totals;
}

class FuzzySearchResultBuilderTest : public ::testing::Test {
 protected:
  FuzzySearchResultBuilderTest() {
    const PlainTable table = {.columns = {{"street", kSpeakable | ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY},
                                          {"town", kSpeakable},
                                          {"number", ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER},
                                          {"id", ZR_FUZZYMATCHCTXCPL_COLUMN_INT64}},
                              .rows = {{{"long", "lane"}, {"york"}, {"1"}, {"100000002"}},
                                       {{"long", "lane"}, {"york"}, {"2"}, {"7"}},
                                       {{"long", "lane"}, {"bath"}, {"1"}, {"8"}},
                                       {{"high", "road"}, {"bath"}, {"4"}, {"9"}}}};
    bytes_ = CompileTable(table);
    table_ = LoadTable(bytes_);
    search_.emplace(Ref<ICtx>(&table_->BorrowFuzzySearchCtx()));
  }

  void Hear(const std::vector<Said>& words, ICtx* host = nullptr) {
    for (const PassFlag flag : {PassFlag::Table, PassFlag::Grammar}) {
      const auto heard = NewRef<NBestResult>(1u, Ref<ICtx>(host));
      NBestHypothesis hypothesis;
      hypothesis.endFrame = kNbrFrames;
      for (const Said& said : words) {
        if (said.flag != flag) continue;
        NBestItem& item = hypothesis.items.emplace_back();
        item.label = static_cast<std::uint32_t>(said.text[0]);
        item.text = said.text;
        item.kind = said.kind;
        item.userId = {1, 5};
        item.beginFrame = said.begin;
        item.endFrame = said.end;
        item.score = 60 * (said.end - said.begin);
      }
      ASSERT_TRUE(heard->AddHypothesis(std::move(hypothesis)));
      heard->AddFrameScores(RESULT_FRAMESCORES_ANYSPEECH, 0, TotalsOf(100));
      for (const auto& [list, totals] : outerTotals_) heard->AddFrameScores(list, 0, totals);
      table_->BorrowFuzzySearchCtx().BorrowFirstPass().MatchResult(heard, flag, CTXKIND_FST, host);
    }
    search_->Start();
    search_->Run();
  }

  // Name, value and words of each slot.
  static std::string Show(const FMInterpretation& interpretation) {
    std::string text = std::to_string(interpretation.nbrRows) + ":";
    for (const FMSlot& slot : interpretation.slots) {
      text += " " + slot.name;
      if (const auto* const number = std::get_if<std::uint32_t>(&slot.value)) {
        text += "=" + std::to_string(*number);
      } else if (const auto* const id = std::get_if<std::uint64_t>(&slot.value)) {
        text += "=#" + std::to_string(*id);
      } else if (const auto* const value = std::get_if<FMText>(&slot.value)) {
        text += "=" + value->value_or("?");
      } else if (const auto* const values = std::get_if<std::vector<FMText>>(&slot.value)) {
        for (const FMText& part : *values) text += "/" + part.value_or("?");
      }
      text += "(";
      for (const FMItem& item : slot.items) text += item.text.value_or("?") + ",";
      text += ")";
    }
    return text;
  }
  std::vector<std::string> ShowAll(std::uint32_t nbrCandidates = 1) {
    const auto result = FillSemResult(*search_, nbrCandidates, kNoFrame);
    std::vector<std::string> shown;
    for (std::size_t i = 0; i != result->GetNbrInterpretations(); ++i) {
      shown.push_back(Show(result->BorrowInterpretation(i)));
    }
    return shown;
  }

  std::vector<std::pair<std::uint32_t, std::vector<std::uint32_t>>> outerTotals_ = {
      {RESULT_FRAMESCORES_SILENCE, TotalsOf(130)}, {RESULT_FRAMESCORES_GARBAGE, TotalsOf(110)}};
  std::vector<std::byte> bytes_;
  Ref<TableContext> table_;
  std::optional<FuzzySearch> search_;
};

TEST_F(FuzzySearchResultBuilderTest, TellsWhatAllRowsHave) {
  Hear({{"long", 10, 30}, {"lane", 30, 50}, {"york", 60, 80}});
  const std::string both = "2: street/long/lane(long,lane,) town=york(york,)";
  EXPECT_EQ(ShowAll(), std::vector{both});
  const std::string first =
      "1: street/long/lane(long,lane,) town=york(york,) number=1() id=#4294967298()";
  const std::string second = "1: street/long/lane(long,lane,) town=york(york,) number=2() id=#7()";

  // And the rows alone, when there are few enough, or some are wanted in any case.
  const struct {
    std::uint32_t together, alone, keepsSome;
    std::vector<std::string> expected;
  } kCases[] = {{100, 2, 0, {both, first, second}},
                {100, 1, 0, {both}},
                {100, 1, 1, {both, first}},
                {1, 1, 0, {"2" + first.substr(1), first}}};
  for (const auto& c : kCases) {
    table_->SetParam(kMaxRowsOfInterpretation, c.together);
    table_->SetParam(kMaxSingleRowInterpretations, c.alone);
    table_->SetParam(kKeepsSomeSingleRows, c.keepsSome);
    EXPECT_EQ(ShowAll(), c.expected) << c.together << " " << c.alone << " " << c.keepsSome;
  }
}

TEST_F(FuzzySearchResultBuilderTest, SaysHowSureItIs) {
  Hear({{"long", 10, 30}, {"lane", 30, 50}, {"york", 60, 70}});
  const auto result = FillSemResult(*search_, 100, kNoFrame, 1000);
  EXPECT_EQ(result->BorrowCtx(), table_.get());
  EXPECT_EQ(*result->GetStartRule(), "start");
  const FMInterpretation& best = result->BorrowInterpretation(0);
  // 50 frames of words are 70 a frame better than silence.
  EXPECT_EQ(best.score, 100 * 130 - 50 * 70u);
  EXPECT_EQ(best.endFrame, kNbrFrames);
  EXPECT_GT(best.conf, 5000u);
  EXPECT_LE(best.conf, 10000u);
  EXPECT_GT(best.speechCoverage, 0u);
  EXPECT_EQ(static_cast<std::int32_t>(best.lmScore), search_->GetCandidates()[0].penalty);
  ASSERT_GT(result->GetNbrInterpretations(), 1u);
  // Without "york", silence stands there.
  const FMInterpretation& other = result->BorrowInterpretation(1);
  EXPECT_EQ(other.score, 100 * 130 - 40 * 70u);
  EXPECT_LT(other.speechCoverage, best.speechCoverage);
}

TEST_F(FuzzySearchResultBuilderTest, NeedsNoScoresOfFrames) {
  const std::vector<Said> words = {{"long", 10, 30}, {"lane", 30, 50}};
  for (const std::size_t size : {0u, 1u, 20u}) {
    outerTotals_ = {{RESULT_FRAMESCORES_SILENCE, TotalsOf(130, 20)}};
    if (size != 0) outerTotals_.push_back({RESULT_FRAMESCORES_GARBAGE, TotalsOf(110, size)});
    Hear(words);
    const auto result = FillSemResult(*search_, 1, 40);
    ASSERT_EQ(result->GetNbrInterpretations(), 1u);
    EXPECT_EQ(result->BorrowInterpretation(0).conf == 0, size == 0);
    search_->ReleaseSearchData();
  }
  Hear({});
  EXPECT_EQ(FillSemResult(*search_, 1, kNoFrame)->GetNbrInterpretations(), 0u);
  EXPECT_EQ(FillNBestResult(*search_)->GetNbrHypotheses(), 0u);
}

TEST_F(FuzzySearchResultBuilderTest, AddsWhatTheSearchKnowsOfWords) {
  Hear({{"road", 10, 30}});
  const auto find = [&] {
    return FillSemResult(*search_, 1, kNoFrame)->BorrowInterpretation(0).slots.front().items.at(0);
  };
  FMItem expected;
  expected.text = "road";
  expected.score = 20 * 60;
  expected.beginFrame = 11;
  expected.endFrame = 30;
  EXPECT_EQ(find(), expected);
  table_->SetParam(kHasExtendedItems, 1);
  const auto evidence = search_->GetCandidates()[0].items[0].word->evidence;
  expected.fmScore = static_cast<std::uint32_t>(evidence);
  expected.wordId = *table_->BorrowFuzzySearchCtx().FindWord("road");
  expected.lexId = 'r';
  expected.wordType = 1;
  EXPECT_EQ(find(), expected);
}

// `go <street> <count> please [when: now] [none:]` in a rule, with all labels that a grammar has.
class Host final : public CtxDouble, public ICtxSyntaxFstCache, public ICtxFst {
 public:
  static constexpr fst::Label kRule = 0x40000001, kSlot = 0x40000002, kTag = 0x40000003,
                              kEmpty = 0x40000004, kCount = 0x40000005;

  Host() : CtxDouble(CTXKIND_FUZZYMATCHHOST) {
    info_->AddRule(kRule, "g#main", 0);
    info_->AddTag(kTag, "when", {3, 4});
    info_->AddTag(kEmpty, "none", {});
    info_->AddSlot(kCount, "count", {});
    words['g'] = {"go", {1, 5}};
    words['n'] = {"now", {1, 5}};
    fst::FSTFlatBuilder grammar;
    const std::pair<fst::Label, fst::Label> kPath[] = {{fst::FST_LABEL_EPSILON, kRule},
                                                       {'g', 'g'},
                                                       {kSlot, kSlot},
                                                       {kCount, kCount},
                                                       {'p', 'p'},
                                                       {fst::FST_LABEL_EPSILON, kTag},
                                                       {'n', 'n'},
                                                       {fst::FST_LABEL_EPSILON, kTag},
                                                       {fst::FST_LABEL_EPSILON, kEmpty},
                                                       {fst::FST_LABEL_EPSILON, kEmpty}};
    const auto nbrArcs = static_cast<fst::StateId>(std::size(kPath));
    for (fst::StateId i = 0; i <= nbrArcs; ++i) {
      grammar.AddState(i, i == nbrArcs ? fst::FSTFlagStateIsFinal : 0);
    }
    grammar.SetInitialState(0);
    for (fst::StateId i = 0; i != nbrArcs; ++i) {
      grammar.AddArc(i, {i + 1, kPath[i].first, kPath[i].second, 0});
    }
    grammar_ = std::move(grammar).Finish();
  }

  Syntax FetchFst() const override { return {info_, grammar_}; }
  SearchFst FetchSearchFst() override { return {}; }
  const HMMDict* BorrowHmmDict() const override { return nullptr; }
  const IExtInfo* BorrowExtInfo() const override { return info_.get(); }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return info_.get(); }
  bool HasRules() const override { return true; }

 protected:
  void* QueryInterfaceById(InterfaceId id) override {
    if (id == ICtxSyntaxFstCache::kInterfaceId) return static_cast<ICtxSyntaxFstCache*>(this);
    return nullptr;
  }

 private:
  std::shared_ptr<ExtInfo> info_ = std::make_shared<ExtInfo>();
  Ref<fst::FST> grammar_;
};

TEST_F(FuzzySearchResultBuilderTest, WordsOfAGrammarStandInItsTags) {
  const auto host = NewRef<Host>();
  const FuzzyFirstPass::SlotAssignment columns[] = {{Host::kSlot, "street"}};
  const FuzzyFirstPass::SlotAssignment values[] = {{Host::kCount, "count"}};
  table_->SetFirstPassContext(*host, columns, values);
  constexpr PassFlag kGrammar = PassFlag::Grammar;
  Hear({{"go", 0, 20, kGrammar},
        {"high", 20, 30},
        {"road", 30, 40},
        {"count", 40, 40, kGrammar, ItemKind::Tag},
        {"twenty", 40, 50, kGrammar},
        {"two", 50, 60, kGrammar},
        {"count", 60, 60, kGrammar, ItemKind::Tag},
        {"please", 60, 70, kGrammar},
        {"now", 70, 80, kGrammar}},
       host.get());
  const auto result = FillSemResult(*search_, 1, kNoFrame);
  EXPECT_EQ(result->BorrowCtx(), host.get());
  EXPECT_EQ(*result->GetStartRule(), "g#main");
  ASSERT_EQ(result->GetNbrInterpretations(), 1u);
  const FMInterpretation& found = result->BorrowInterpretation(0);
  EXPECT_EQ(Show(found),
            "1: street/high/road(high,road,) town=bath() number=4() id=#9() g#main(go,please,) "
            "count(twenty,two,) when(now,) none()");
  const auto when = std::ranges::find(found.slots, "when", &FMSlot::name);
  EXPECT_EQ(when->userId, (CtxUserId{3, 4}));
  EXPECT_EQ(when->items.at(0).userId, (CtxUserId{1, 5}));

  const auto sentences = FillNBestResult(*search_);
  const NBestHypothesis& sentence = sentences->BorrowHypothesis(0);
  EXPECT_EQ(sentence.startRule, "g#main");
  EXPECT_EQ(sentence.grammarName, "g");
  std::string text;
  for (const NBestItem& item : sentence.items) {
    text += item.kind == ItemKind::Tag ? "<" + item.text.value_or("?") + "> " : *item.text + " ";
  }
  EXPECT_EQ(text,
            "go <street> high road <street> <count> twenty two <count> please <when> now <when> "
            "<none> <none> ");
  EXPECT_EQ(sentence.endFrame, 80u);
  search_->ReleaseSearchData();
  table_->ResetFirstPassContext();
}

}  // namespace
}  // namespace tessal

#include "tessal/search/fuzzy/fuzzy_search_result_builder.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tessal/context/grammarinfo/ext_info.h"
#include "tessal/result/json/fm_sem_builder.h"
#include "tessal/search/fuzzy/candidate_n_best.h"
#include "tessal/testing/compiled_table.h"
#include "tessal/testing/ctx_double.h"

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
    Load(table);
  }

  // The second table is merged into the first one, if it has rows.
  void Load(const PlainTable& table, const PlainTable& other = {}) {
    search_.reset();
    table_ = nullptr;
    bytes_ = CompileTable(table, {.startRule = startRule_});
    table_ = LoadTable(bytes_);
    if (!other.rows.empty()) {
      otherBytes_ = CompileTable(other);
      table_->AddMergeCtx(LoadTable(otherBytes_));
    }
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
  std::string startRule_ = "start";
  std::vector<std::byte> bytes_;
  std::vector<std::byte> otherBytes_;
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
                {1, 1, 0, {both, first}}};
  for (const auto& c : kCases) {
    table_->SetParam(kMaxRowsOfInterpretation, c.together);
    table_->SetParam(kMaxSingleRowInterpretations, c.alone);
    table_->SetParam(kKeepsSomeSingleRows, c.keepsSome);
    EXPECT_EQ(ShowAll(), c.expected) << c.together << " " << c.alone << " " << c.keepsSome;
  }
}

// Outside the words, all sounds like speech: 20 a frame better as garbage than as silence. Words
// are 50 a frame better than garbage, and 70 better than silence.
TEST_F(FuzzySearchResultBuilderTest, SaysHowSureItIs) {
  Hear({{"long", 10, 30}, {"lane", 30, 50}, {"york", 60, 70}});
  const struct {
    std::uint32_t endOfSpeech;
    std::size_t n;
    std::uint32_t nbrWordFrames;
    std::uint32_t nbrGapFrames;  // all but the first and the last one
    std::uint32_t endFrame;
    std::int32_t lmScore;
  } kCases[] = {{kNoFrame, 0, 50, 9 + 10 + 29, kNbrFrames, 200},  // for going on to another column
                {75, 0, 50, 9 + 10 + 5, 75, 200},
                {65, 0, 50, 9 + 10, 70, 200},
                // Without "york". A frame of a word is worth 60 to the search, and 70 here.
                {kNoFrame, 1, 40, 9 + 49, kNbrFrames, 200 + (60 * 10 - 200) - 70 * 10}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(::testing::Message() << c.endOfSpeech << " " << c.n);
    const auto result = FillSemResult(*search_, 100, c.endOfSpeech, 1000);
    EXPECT_EQ(result->BorrowCtx(), table_.get());
    EXPECT_EQ(*result->GetStartRule(), "start");
    const FMInterpretation& found = result->BorrowInterpretation(c.n);
    EXPECT_EQ(found.score, kNbrFrames * 130 - c.nbrWordFrames * 70);
    EXPECT_EQ(found.endFrame, c.endFrame);
    EXPECT_EQ(static_cast<std::int32_t>(found.lmScore), c.lmScore);
    // Near 0 the confidence is a line, and 16 times the difference of a frame its argument.
    const double difference =
        (20.0 * c.nbrGapFrames - 50.0 * c.nbrWordFrames) / (c.nbrGapFrames + c.nbrWordFrames);
    EXPECT_NEAR(found.conf, (1040 - 16 * difference) * 2461 / 512, 5);
    EXPECT_NEAR(found.speechCoverage,
                10000.0 * c.nbrWordFrames / (1.5 * (c.nbrGapFrames + 40) + c.nbrWordFrames), 1);
  }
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

// What these rows have in one column. Different values are those of the first `nbrShown` rows.
FMValue ValueOf(const PlainTable& table, std::size_t column, std::span<const std::uint32_t> rows,
                std::size_t nbrShown) {
  const std::uint32_t attributes = table.columns[column].attributes;
  if ((attributes & kFMCollects) != 0) rows = rows.first(std::min(rows.size(), nbrShown));
  std::vector<PlainTable::Cell> cells;
  for (const std::uint32_t row : rows) {
    const PlainTable::Cell& cell = table.rows[row][column];
    if (std::ranges::count(cells, cell) == 0) cells.push_back(cell);
  }
  if ((attributes & kFMCollects) == 0 && cells.size() > 1) return {};
  std::erase(cells, PlainTable::Cell());
  if (cells.empty()) return {};

  const bool isList = (attributes & kFMList) != 0;
  const auto toValue = [&](const auto& read) -> FMValue {
    using Value = decltype(read(std::string()));
    std::vector<std::vector<Value>> lists;
    std::vector<Value> all;
    for (const PlainTable::Cell& cell : cells) {
      lists.emplace_back();
      for (const std::string& text : cell) lists.back().push_back(read(text));
      all.insert(all.end(), lists.back().begin(), lists.back().end());
    }
    if constexpr (!std::is_same_v<Value, std::uint64_t>) {
      if (isList && cells.size() > 1) return lists;
    }
    if (isList || cells.size() > 1) return all;
    return all.front();
  };
  if ((attributes & kFMNumber) != 0) {
    return toValue([](const std::string& text) { return NumberOf(text); });
  }
  if ((attributes & kFMId64) != 0) {
    return toValue(
        [](const std::string& text) -> std::uint64_t { return std::stoull(text, nullptr, 16); });
  }
  return toValue([](const std::string& text) { return FMText(text); });
}

struct TenMsFrames final : IFrameMapper {
  std::uint32_t FrameToMs(std::uint32_t frame) const override { return 10 * frame; }
  std::uint32_t MapFrame(std::uint32_t frame) const override { return frame; }
};

// Of several lists in one column nothing can be read again.
void ExpectSameFromJSON(FMSemResult& result) {
  result.MapFrames(TenMsFrames());
  const Ref<IResult> read = JSONFMSemResultBuilder().Parse(result.BorrowJSONString());
  bool hasLists = false;
  std::vector<FMInterpretation> expected;
  for (std::size_t i = 0; i != result.GetNbrInterpretations(); ++i) {
    FMInterpretation& copy = expected.emplace_back(result.BorrowInterpretation(i));
    copy.endFrame = 0;
    for (FMSlot& slot : copy.slots) {
      hasLists |= std::holds_alternative<std::vector<std::vector<FMText>>>(slot.value);
      for (FMItem& item : slot.items) item.beginFrame = item.endFrame = 0;
    }
  }
  ASSERT_EQ(static_cast<bool>(read), !hasLists);
  if (!read) return;
  const auto& rows = *read->As<IFMSemResult>();
  EXPECT_EQ(*rows.GetStartRule(), *result.GetStartRule());
  ASSERT_EQ(rows.GetNbrInterpretations(), expected.size());
  for (std::size_t i = 0; i != expected.size(); ++i) {
    EXPECT_EQ(rows.BorrowInterpretation(i), expected[i]);
  }
}

TEST_F(FuzzySearchResultBuilderTest, TellsWhatStandsInTheRowsAlsoAsJSON) {
  constexpr std::size_t kTogether = 7;
  std::size_t nbrShown = 0;
  for (std::uint32_t seed = 0; seed != 60; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    PlainTable plain = MakePlainTable(random, {.nbrRows = 60, .nbrDomains = 0, .nbrWords = 6});
    for (PlainTable::Column& column : plain.columns) {
      const bool isStreet = column.name == "street";
      if (random.Percent(isStreet ? 10 : 50)) column.attributes |= kFMCollects;
    }
    PlainTable other = MakePlainTable(random, {.nbrRows = seed % 3 * 20, .nbrDomains = 0});
    other.columns = plain.columns;
    startRule_ = seed % 4 == 0 ? "" : "start";
    Load(plain, other);
    plain.rows.insert(plain.rows.end(), other.rows.begin(), other.rows.end());
    table_->SetParam(kMaxRowsOfInterpretation, kTogether);
    table_->SetParam(kMaxSingleRowInterpretations, 2);
    table_->SetParam(kKeepsSomeSingleRows, 1);
    table_->SetParam(kHasExtendedItems, seed % 2);
    std::vector<Said> words;
    for (const std::string& word : plain.rows[random() % plain.rows.size()][0]) {
      const auto begin = static_cast<std::uint32_t>(words.size()) * 20;
      words.push_back({word.c_str(), begin, begin + 20});
    }
    Hear(words);
    const auto result = FillSemResult(*search_, 5, kNoFrame);
    EXPECT_EQ(*result->GetStartRule(), startRule_);
    std::size_t n = 0;
    const auto expectRows = [&](std::span<const std::uint32_t> rows) {
      const std::vector<FMSlot>& slots = result->BorrowInterpretation(n++).slots;
      for (std::size_t column = 0; column != plain.columns.size(); ++column) {
        const auto slot = std::ranges::find(slots, plain.columns[column].name, &FMSlot::name);
        EXPECT_EQ(slot != slots.end() ? slot->value : FMValue(),
                  ValueOf(plain, column, rows, kTogether))
            << plain.columns[column].name;
      }
    };
    for (const FuzzySearchCandidate& candidate : search_->GetCandidates().first(
             std::min<std::size_t>(search_->GetCandidates().size(), 5))) {
      expectRows(candidate.rows);
      for (std::size_t i = 0; i != std::min<std::size_t>(candidate.rows.size(), 2); ++i) {
        expectRows(candidate.rows.subspan(i, 1));
      }
    }
    EXPECT_EQ(n, result->GetNbrInterpretations());
    nbrShown += n;
    ExpectSameFromJSON(*result);
    search_->ReleaseSearchData();
    if (HasFailure()) return;
  }
  EXPECT_GT(nbrShown, 200u);
}

// `go <street> <count> please [when: now] [none:]` in a rule, with all labels that a grammar has.
class Host final : public CtxDouble, public ICtxSyntaxFstCache, public ICtxFstView {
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
                                                       // One of several, as in a list.
                                                       {fst::FST_LABEL_EPSILON, fst::kLabelAnyTag},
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
    if (id == ICtxFstView::kInterfaceId) return static_cast<ICtxFstView*>(this);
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
        {"lane", 31, 40},  // another street
        {"count", 40, 40, kGrammar, ItemKind::Tag},
        {"twenty", 37, 50, kGrammar},  // which ends the street early
        {"two", 50, 60, kGrammar},
        {"count", 60, 60, kGrammar, ItemKind::Tag},
        {"please", 60, 70, kGrammar},
        {"now", 70, 80, kGrammar}},
       host.get());
  const auto result = FillSemResult(*search_, 2, kNoFrame);
  EXPECT_EQ(result->BorrowCtx(), host.get());
  EXPECT_EQ(*result->GetStartRule(), "g#main");
  ASSERT_EQ(result->GetNbrInterpretations(), 2u);
  const FMInterpretation& found = result->BorrowInterpretation(0);
  EXPECT_EQ(Show(found),
            "1: street/high/road(high,road,) town=bath() number=4() id=#9() g#main(go,please,) "
            "count(twenty,two,) when(now,) none()");
  EXPECT_EQ(Show(result->BorrowInterpretation(1)),
            "3: street/long/lane(lane,) g#main(go,please,) count(twenty,two,) when(now,) none()");
  constexpr double kStreetFrames = 17, kGapFrames = 19;
  EXPECT_NEAR(found.speechCoverage,
              10000 * kStreetFrames / (1.5 * (kGapFrames + 40) + kStreetFrames), 1);
  const auto when = std::ranges::find(found.slots, "when", &FMSlot::name);
  EXPECT_EQ(when->userId, (CtxUserId{3, 4}));
  EXPECT_EQ(when->items.at(0).userId, (CtxUserId{1, 5}));

  const auto sentences = FillNBestResult(*search_);
  const NBestHypothesis& sentence = sentences->BorrowHypothesis(0);
  EXPECT_EQ(sentence.startRule, "g#main");
  EXPECT_EQ(sentence.grammarName, "g");
  std::string text;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> frames;  // of the markers around the street
  for (const NBestItem& item : sentence.items) {
    text += item.kind == ItemKind::Tag ? "<" + item.text.value_or("?") + "> " : *item.text + " ";
    if (item.text != "street") continue;
    frames.push_back({item.beginFrame, item.endFrame});
    EXPECT_EQ(item.score, 0u);
    EXPECT_EQ(item.conf, 0xFFFFFFFF);
  }
  EXPECT_EQ(frames, (std::vector<std::pair<std::uint32_t, std::uint32_t>>{{21, 21}, {40, 40}}));
  EXPECT_EQ(text,
            "go <street> high road <street> <count> twenty two <count> please <when> now <when> "
            "<none> <none> ");
  EXPECT_EQ(sentence.endFrame, 80u);
  EXPECT_EQ(sentences->BorrowHypothesis(1).items[2].text, "lane");
  search_->ReleaseSearchData();
  table_->ResetFirstPassContext();
}

}  // namespace
}  // namespace tessal

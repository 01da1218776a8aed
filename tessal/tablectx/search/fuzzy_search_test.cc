#include "tessal/tablectx/search/fuzzy_search.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <numeric>
#include <ranges>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/tablectx/search/first_pass.h"
#include "tessal/testing/host_double.h"
#include "tessal/testing/indexed_table.h"
#include "tessal/testing/random_fst.h"
#include "tessal/testing/row_judge.h"

namespace tessal {
namespace {

using fst::TestRandom;
using testing::HeardWord;
using testing::HostDouble;
using testing::IndexedTable;
using testing::RowJudge;

constexpr std::uint32_t kKeyWord = 100;  // that of the first column

std::uint32_t NumberOf(TestRandom& random, int first, int last) {
  return static_cast<std::uint32_t>(random.Between(first, last));
}

// How many random cases to try; more of them by hand.
std::uint32_t NbrCases(std::uint32_t usual) {
  const char* const wanted = std::getenv("TESSAL_ROW_CASES");
  return wanted != nullptr ? static_cast<std::uint32_t>(std::strtoul(wanted, nullptr, 10)) : usual;
}

// Few words, so that they repeat in a cell, and stand in several columns.
IndexedTable::Spec MakeSpec(TestRandom& random) {
  IndexedTable::Spec spec;
  const std::uint32_t nbrWords = NumberOf(random, 4, 8);
  spec.nbrWords = 200;
  const std::uint32_t nbrColumns = NumberOf(random, 1, 3);
  for (std::uint32_t i = 0; i != nbrColumns; ++i) spec.keyWords.push_back(kKeyWord + i);
  if (random.Percent(30)) spec.nbrDomains = NumberOf(random, 1, 3);
  const std::uint32_t nbrRows = NumberOf(random, 3, 12);
  for (std::uint32_t row = 0; row != nbrRows; ++row) {
    IndexedTable::Row& added = spec.rows.emplace_back();
    added.domain = row * std::max(spec.nbrDomains, 1u) / nbrRows;
    for (std::size_t column = 0; column != spec.keyWords.size(); ++column) {
      auto& cell = added.cells.emplace_back();
      const int length = random.Percent(2) ? 18 : random.Between(random.Percent(20) ? 0 : 1, 4);
      for (int i = 0; i != length; ++i)
        cell.push_back(NumberOf(random, 1, static_cast<int>(nbrWords)));
    }
  }
  for (std::uint32_t domain = 0; domain != spec.nbrDomains; ++domain) {
    if (random.Percent(50))
      spec.domainWords.push_back({NumberOf(random, 1, 8), kKeyWord + 50, domain});
  }
  if (random.Percent(20)) {
    const std::uint32_t part = NumberOf(random, 1, 4);
    const std::uint32_t whole = NumberOf(random, 5, 8);
    spec.superWords[part] = {whole | NumberOf(random, 0, 2) << 24};
    spec.wordLengths = {{part, 3}, {whole, 5}};
  }
  return spec;
}

constexpr std::int64_t kFrameBonus = 20;

// An utterance of some words, with other words over and beside them.
struct Utterance {
  std::vector<std::uint32_t> anySpeech{0};  // up to each boundary
  std::vector<HeardWord> heard;
  std::vector<NBestHypothesis> hypotheses;

  std::int64_t CostOf(std::uint32_t begin, std::uint32_t end) const {
    return std::int64_t{anySpeech[end]} - anySpeech[begin];
  }
  // A word that fits better than any speech by `gain` in each frame.
  void AddWord(NBestHypothesis& hypothesis, std::uint32_t word, std::uint32_t begin,
               std::uint32_t end, int gain) const {
    NBestItem& item = hypothesis.items.emplace_back();
    item.label = word;
    item.text = "w" + std::to_string(word);
    item.score = static_cast<std::uint32_t>(
        std::max<std::int64_t>(CostOf(begin, end) - gain * std::int64_t{end - begin}, 0));
    item.beginFrame = begin;
    item.endFrame = end;
    hypothesis.endFrame = end;
  }
  // What fits worse than any speech as a whole isn't heard, nor is a word heard twice.
  void AddHypothesis(NBestHypothesis hypothesis, bool isOfHost) {
    std::vector<HeardWord> words;
    std::int64_t sum = 0;
    for (const NBestItem& item : hypothesis.items) {
      const std::int64_t length = item.endFrame - item.beginFrame;
      const std::int64_t evidence =
          CostOf(item.beginFrame, item.endFrame) + length * kFrameBonus - item.score;
      sum += evidence;
      words.push_back(
          {item.label, item.beginFrame + 1, item.endFrame, length, evidence, isOfHost, item.label});
    }
    for (std::size_t i = 0; sum >= 0 && i != words.size(); ++i) {
      const NBestItem& item = hypothesis.items[i];
      const bool isNew =
          known.emplace(item.label, item.score, item.beginFrame, item.endFrame).second;
      if (isNew) heard.push_back(words[i]);
    }
    hypotheses.push_back(std::move(hypothesis));
  }

 private:
  std::set<std::tuple<std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t>> known;
};

// From the search of a grammar: sentences of words, each with its own score.
Utterance SpeakSentences(TestRandom& random, std::uint32_t nbrWords, bool isOfHost = false) {
  Utterance spoken;
  const std::uint32_t nbrFrames = NumberOf(random, 20, 90);
  for (std::uint32_t i = 0; i != nbrFrames; ++i) {
    spoken.anySpeech.push_back(spoken.anySpeech.back() + NumberOf(random, 20, 60));
  }
  for (std::uint32_t i = NumberOf(random, 1, 3); i != 0; --i) {
    NBestHypothesis hypothesis;
    std::uint32_t begin = NumberOf(random, 0, 9);
    while (begin + 4 < nbrFrames && hypothesis.items.size() < 4) {
      const std::uint32_t end = std::min(begin + NumberOf(random, 3, 25), nbrFrames);
      const std::uint32_t word = NumberOf(random, 1, static_cast<int>(nbrWords));
      // Now and then a word that fits worse than any speech.
      spoken.AddWord(hypothesis, word, begin, end, random.Between(-25, 40));
      begin = end + (random.Percent(20) ? NumberOf(random, 0, 5) : 0);
    }
    spoken.AddHypothesis(std::move(hypothesis), isOfHost);
  }
  return spoken;
}

// The words of a table may have other numbers in the grammar that hears them.
Ref<NBestResult> MakeResult(const Utterance& spoken, std::uint32_t firstLabel = 0) {
  auto result = NewRef<NBestResult>(spoken.hypotheses.size(), nullptr);
  for (NBestHypothesis hypothesis : spoken.hypotheses) {
    for (NBestItem& item : hypothesis.items) item.label += firstLabel;
    EXPECT_TRUE(result->AddHypothesis(std::move(hypothesis)));
  }
  result->AddFrameScores(RESULT_FRAMESCORES_ANYSPEECH, 0, spoken.anySpeech);
  return result;
}

Ref<IndexedTable> MakeTable(IndexedTable::Spec spec) {
  const auto table = NewRef<IndexedTable>(std::move(spec));
  for (std::uint32_t word = 1; word != 20; ++word) table->texts["w" + std::to_string(word)] = word;
  for (const std::uint32_t keyWord : table->spec().keyWords) {
    table->texts["column" + std::to_string(keyWord - kKeyWord)] = keyWord;
  }
  // Nothing is dropped, and every row is found by itself.
  table->Config().SetParam(kFuzzyBeam, 0);
  table->Config().SetParam(kMaxFuzzyCandidates, 0);
  table->BorrowParentCtx()->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 100000);
  return table;
}

// Gives some rows another weight, and says what each row then begins with; nothing: excluded.
std::vector<std::optional<std::int64_t>> Activate(TestRandom& random, IndexedTable& table) {
  std::vector<std::optional<std::int64_t>> scores(table.GetNbrEntries(), 0);
  const auto pickRows = [&] {
    RowRanges rows;
    for (std::uint32_t row = 0; row != scores.size(); ++row) {
      if (random.Percent(60)) rows.Append(row);
    }
    return rows;
  };
  const auto has = [](const RowRanges& rows, std::uint32_t row) {
    for (const RowRange range : rows.View()) {
      if (range.first <= row && row <= range.last) return true;
    }
    return false;
  };
  if (random.Percent(30)) {
    table.defaultScore = random.Percent(50) ? IFuzzySearchCtx::kExcluded : random.Between(0, 300);
    const std::optional<std::int64_t> score = table.defaultScore;
    scores.assign(scores.size(), *score == IFuzzySearchCtx::kExcluded ? std::nullopt : score);
  }
  for (std::uint32_t i = NumberOf(random, 0, 2); i != 0; --i) {
    const std::int32_t weight =
        random.Percent(30) ? IFuzzySearchCtx::kExcluded : random.Between(-100, 300);
    table.weights.emplace_back(weight, pickRows());
    for (std::uint32_t row = 0; row != scores.size(); ++row) {
      if (!has(table.weights.back().second, row)) continue;
      if (weight == IFuzzySearchCtx::kExcluded) {
        scores[row].reset();
      } else {
        scores[row] = scores[row].value_or(0) + weight;
      }
    }
  }
  if (random.Percent(30)) {
    table.restriction = pickRows();
    for (std::uint32_t row = 0; row != scores.size(); ++row) {
      if (!has(*table.restriction, row)) scores[row].reset();
    }
  }
  return scores;
}

// The rows that were found, each once.
std::map<std::uint32_t, std::int64_t> ListRows(const FuzzySearch& search) {
  std::map<std::uint32_t, std::int64_t> rows;
  for (const FuzzySearchCandidate& candidate : search.GetCandidates()) {
    for (const std::uint32_t row : candidate.rows) {
      EXPECT_TRUE(rows.emplace(row, candidate.score).second) << "row " << row << " twice";
    }
  }
  return rows;
}

// Each word of a candidate stands in the column that it names, in all of its rows.
void ExpectWordsInTheirCells(const IndexedTable& table, const FuzzySearch& search) {
  const IndexedTable::Spec& spec = table.spec();
  for (const FuzzySearchCandidate& candidate : search.GetCandidates()) {
    if (candidate.rows.empty()) continue;
    for (const FuzzySearchItem& item : candidate.items) {
      if (item.kind != FuzzyWordKind::FUZZYWORD_ROW) continue;
      const auto column = std::ranges::find(spec.keyWords, item.cellKey) - spec.keyWords.begin();
      ASSERT_LT(column, std::ssize(spec.keyWords));
      for (const std::uint32_t row : candidate.rows) {
        const auto& cell = spec.rows[row].cells[static_cast<std::size_t>(column)];
        EXPECT_NE(std::ranges::count(cell, item.indexedWord), 0) << "row " << row;
      }
    }
  }
}

// Where almost nothing speaks for a row, the search may stop before it.
constexpr std::int64_t kTooLittle = 20;

// `maxWords`: judging rows that have more of them would take too long.
void ExpectAsJudged(IndexedTable& table, const FuzzySearch& search, RowJudge& judge,
                    const std::vector<std::optional<std::int64_t>>& scores,
                    std::size_t maxWords = 12) {
  ExpectWordsInTheirCells(table, search);
  for (const FuzzySearchCandidate& candidate : search.GetCandidates()) {
    // Rows that have the same score in the end may owe it to different weights.
    const auto isOf = [&](std::uint32_t row) { return candidate.blockScore == scores[row]; };
    EXPECT_TRUE(candidate.rows.empty() || std::ranges::any_of(candidate.rows, isOf));
  }
  const auto rows = ListRows(search);
  for (std::uint32_t row = 0; row != table.GetNbrEntries(); ++row) {
    const auto found = rows.find(row);
    if (!scores[row]) {
      EXPECT_EQ(found, rows.end()) << "row " << row;
      continue;
    }
    if (judge.CountWords(row) > maxWords) continue;
    const std::optional<std::int64_t> verdict = judge.Judge(row, *scores[row]);
    ASSERT_EQ(found != rows.end(), verdict.has_value()) << "row " << row;
    if (verdict) {
      EXPECT_EQ(found->second, *verdict) << "row " << row;
    }
  }
}

// Searches again, with a beam that ends just where one of the rows is.
void ExpectAllWithinTheBeam(TestRandom& random, IndexedTable& table, FuzzySearch& search) {
  auto rows = ListRows(search);
  if (rows.empty()) return;
  const std::int64_t best = std::ranges::max(rows | std::views::values);
  const std::int64_t beam = best - std::next(rows.begin(), random() % rows.size())->second;
  if (beam == 0) return;
  std::erase_if(rows, [&](const auto& row) { return row.second <= best - beam; });
  table.Config().SetParam(kFuzzyBeam, static_cast<ParamValue>(beam));
  search.Start();
  search.Run();
  EXPECT_EQ(ListRows(search), rows) << "beam " << beam;
  table.Config().SetParam(kFuzzyBeam, 0);
}

// Of the rows that have a heard word.
std::int64_t FindBestWeight(RowJudge& judge,
                            const std::vector<std::optional<std::int64_t>>& scores) {
  std::int64_t best = IFuzzySearchCtx::kExcluded;
  for (std::uint32_t row = 0; row != scores.size(); ++row) {
    if (judge.HasRowWord(row)) best = std::max(best, scores[row].value_or(best));
  }
  return best;
}

TEST(FuzzySearchTest, FindsTheRowsThatAJudgeFindsOneByOne) {
  std::size_t nbrRowsFound = 0;
  for (std::uint32_t seed = 0; seed != NbrCases(3000); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    TestRandom random(seed);
    IndexedTable::Spec spec = MakeSpec(random);
    spec.hasPlaces = random.Percent(50);
    const auto table = MakeTable(std::move(spec));
    FuzzySearch search(table);
    for (int i = 0; i != 2; ++i) {  // nothing stays from one utterance to the next
      const Utterance spoken = SpeakSentences(random, 8);
      const auto scores = i == 0
                              ? std::vector<std::optional<std::int64_t>>(table->GetNbrEntries(), 0)
                              : Activate(random, *table);
      table->firstPass.MatchResult(MakeResult(spoken, 1000), PassFlag::Table, CTXKIND_FST, nullptr);
      search.Start();
      search.Run();
      RowJudge judge(*table, spoken.heard);
      ExpectAsJudged(*table, search, judge, scores);
      EXPECT_EQ(search.GetBestBlockScore(), FindBestWeight(judge, scores));
      nbrRowsFound += ListRows(search).size();
      if (HasFailure()) return;
      ExpectAllWithinTheBeam(random, *table, search);
      search.ReleaseSearchData();
    }
  }
  EXPECT_GT(nbrRowsFound, 1000u);
}

// Words 1 to 3 belong to the host grammar, and 4 and 5 are slots for the first two columns.
TEST(FuzzySearchTest, FindsTheRowsThatSentencesOfAHostName) {
  std::size_t nbrRowsFound = 0;
  for (std::uint32_t seed = 0; seed != NbrCases(2000); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    TestRandom random(seed + 1000000);
    fst::RandomFSTOptions options = random.Percent(50) ? fst::AcyclicFST() : fst::CyclicFST();
    options.nbrStates = NumberOf(random, 3, 8);
    options.maxInput = 5;
    options.percentEpsilon = 20;
    options.percentFinal = 40;
    options.maxWeight = 60;
    options.maxFinalWeight = 60;
    const Ref<fst::FST> grammar = fst::MakeRandomFST(seed, options);
    const auto host = NewRef<HostDouble>(grammar);
    IndexedTable::Spec spec = MakeSpec(random);
    spec.hasPlaces = random.Percent(50);
    const auto table = MakeTable(std::move(spec));
    const FuzzyFirstPass::SlotAssignment columns[] = {{4, "column0"}, {5, "column1"}};
    table->firstPass.SetFirstPassContext(*host, *table, columns, {}, {});

    Utterance spoken = SpeakSentences(random, 8);
    table->firstPass.MatchResult(MakeResult(spoken), PassFlag::Table, CTXKIND_FST, nullptr);
    const Utterance ofHost = SpeakSentences(random, 3, true);
    spoken.heard.insert(spoken.heard.end(), ofHost.heard.begin(), ofHost.heard.end());
    table->firstPass.MatchResult(MakeResult(ofHost), PassFlag::Grammar, CTXKIND_FST, host.get());
    FuzzySearch search(table);
    search.Start();
    search.Run();
    RowJudge judge(*table, spoken.heard, grammar.get(), {{kKeyWord, 4}, {kKeyWord + 1, 5}});
    ExpectAsJudged(*table, search, judge,
                   std::vector<std::optional<std::int64_t>>(table->GetNbrEntries(), 0));
    nbrRowsFound += ListRows(search).size();
    search.ReleaseSearchData();
    if (HasFailure()) return;
  }
  EXPECT_GT(nbrRowsFound, 1000u);
}

// Long sentences that leave hardly a choice, with slots 4 and 5 for the first two columns. Each of
// their words was heard at one or two places.
TEST(FuzzySearchTest, FindsTheRowsWithinLongSentencesOfAHost) {
  constexpr std::uint32_t kFirstWord = 20;
  std::size_t nbrRowsFound = 0;
  for (std::uint32_t seed = 0; seed != NbrCases(1000); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    TestRandom random(seed + 2000000);
    IndexedTable::Spec spec = MakeSpec(random);
    spec.hasPlaces = random.Percent(50);
    const auto table = MakeTable(std::move(spec));

    const std::uint32_t length = NumberOf(random, 6, 12);
    fst::FSTFlatBuilder builder;
    std::vector<std::uint32_t> sentence;
    for (fst::StateId state = 0; state <= length; ++state) {
      builder.AddState(state, state == length ? fst::FSTFlagStateIsFinal : 0);
      if (state == length) break;
      const bool isSlot = random.Percent(25);
      const bool isRepeated = random.Percent(10) && state > 0;
      sentence.push_back(isSlot       ? NumberOf(random, 4, 5)
                         : isRepeated ? sentence[random() % state]
                                      : kFirstWord + state);
      builder.AddArc(state, {state + 1, sentence.back(), sentence.back(), random.Between(0, 60)});
      if (random.Percent(10)) {
        builder.AddArc(state, {state + 1, fst::FST_LABEL_EPSILON, 100 + state, 30});
      }
    }
    builder.SetInitialState(0);
    const Ref<fst::FST> grammar = std::move(builder).Finish();
    const auto host = NewRef<HostDouble>(grammar);
    const FuzzyFirstPass::SlotAssignment columns[] = {{4, "column0"}, {5, "column1"}};
    table->firstPass.SetFirstPassContext(*host, *table, columns, {}, {});

    Utterance ofTable;
    for (std::uint32_t i = 0; i != 1000; ++i) {
      ofTable.anySpeech.push_back(ofTable.anySpeech.back() + NumberOf(random, 20, 60));
    }
    Utterance ofHost = ofTable;
    const auto& cells = table->spec().rows[random() % table->GetNbrEntries()].cells;
    for (const int percentHeard : {95, 20}) {
      NBestHypothesis words;
      NBestHypothesis rowWords;
      std::uint32_t place = 0;
      const auto hear = [&](const Utterance& spoken, NBestHypothesis& hypothesis,
                            std::uint32_t word) {
        const std::uint32_t begin = 10 + 12 * place++;
        if (!random.Percent(percentHeard)) return;
        spoken.AddWord(hypothesis, word, begin - NumberOf(random, 0, 3),
                       begin + NumberOf(random, 8, 14), random.Between(-10, 40));
      };
      for (const std::uint32_t label : sentence) {
        if (label >= kFirstWord) {
          hear(ofHost, words, label);
        } else if (label - 4 < cells.size()) {
          for (const std::uint32_t word :
               std::span(cells[label - 4])
                   .first(std::min<std::size_t>(cells[label - 4].size(), 2))) {
            hear(ofTable, rowWords, word);
          }
        }
      }
      ofHost.AddHypothesis(std::move(words), true);
      ofTable.AddHypothesis(std::move(rowWords), false);
    }
    table->firstPass.MatchResult(MakeResult(ofTable), PassFlag::Table, CTXKIND_FST, nullptr);
    table->firstPass.MatchResult(MakeResult(ofHost), PassFlag::Grammar, CTXKIND_FST, host.get());
    std::vector<HeardWord> heard = ofTable.heard;
    heard.insert(heard.end(), ofHost.heard.begin(), ofHost.heard.end());
    FuzzySearch search(table);
    search.Start();
    search.Run();
    RowJudge judge(*table, heard, grammar.get(), {{kKeyWord, 4}, {kKeyWord + 1, 5}});
    ExpectAsJudged(*table, search, judge,
                   std::vector<std::optional<std::int64_t>>(table->GetNbrEntries(), 0), 18);
    nbrRowsFound += ListRows(search).size();
    search.ReleaseSearchData();
    if (HasFailure()) return;
  }
  EXPECT_GT(nbrRowsFound, 1000u);
}

// Words said one after the other, each with an evidence of 600; before the last one is a pause.
Utterance Pronounce(const std::vector<std::uint32_t>& words, std::uint32_t pause = 0) {
  constexpr std::uint32_t kLength = 30;
  Utterance spoken;
  NBestHypothesis& hypothesis = spoken.hypotheses.emplace_back();
  for (const std::uint32_t word : words) {
    if (hypothesis.items.size() + 1 == words.size()) hypothesis.endFrame += pause;
    NBestItem& item = hypothesis.items.emplace_back();
    item.label = word;
    item.text = "w" + std::to_string(word);
    item.beginFrame = hypothesis.endFrame;
    item.endFrame = hypothesis.endFrame += kLength;
    spoken.heard.push_back(
        {word, item.beginFrame + 1, item.endFrame, kLength, kLength * kFrameBonus});
  }
  spoken.anySpeech.assign(hypothesis.endFrame + 1, 0);
  return spoken;
}
Ref<NBestResult> Say(const std::vector<std::uint32_t>& words) {
  return MakeResult(Pronounce(words));
}

using Found = std::vector<std::pair<std::int32_t, std::vector<std::uint32_t>>>;

Found SearchHeard(IndexedTable& table, const Utterance& spoken) {
  table.firstPass.MatchResult(MakeResult(spoken, 1000), PassFlag::Table, CTXKIND_FST, nullptr);
  FuzzySearch search{Ref<ICtx>(&table)};
  search.Start();
  search.Run();
  Found found;
  for (const FuzzySearchCandidate& candidate : search.GetCandidates()) {
    EXPECT_EQ(candidate.representativeRow, candidate.rows.front());
    EXPECT_TRUE(std::ranges::all_of(candidate.rows, [&](std::uint32_t row) {
      return table.GetDomainValue(row).value_or(FuzzySearchCandidate::kNone) ==
             candidate.domainValue;
    }));
    found.emplace_back(candidate.score,
                       std::vector<std::uint32_t>(candidate.rows.begin(), candidate.rows.end()));
  }
  EXPECT_THROW(search.GetCandidateRows(found.size()), InternalError);
  search.ReleaseSearchData();
  EXPECT_TRUE(search.GetCandidates().empty());
  return found;
}
Found Search(IndexedTable& table, const std::vector<std::uint32_t>& words,
             std::uint32_t pause = 0) {
  return SearchHeard(table, Pronounce(words, pause));
}

// All rows have the same few words, so that only their order tells them apart.
TEST(FuzzySearchTest, BestRowComesFirstWhateverTheLimits) {
  for (std::uint32_t seed = 0; seed != NbrCases(60); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    TestRandom random(seed);
    IndexedTable::Spec spec{.nbrWords = 200, .keyWords = {kKeyWord, kKeyWord + 1}, .rows = {}};
    spec.hasPlaces = random.Percent(80);
    for (int row = 0; row != 100; ++row) {
      auto& cells = spec.rows.emplace_back().cells;
      for (const int length : {2, random.Between(2, 3)}) {
        auto& cell = cells.emplace_back();
        while (std::ssize(cell) != length) cell.push_back(NumberOf(random, 1, 4));
      }
    }
    const auto table = MakeTable(std::move(spec));
    table->Config().SetParam(kFuzzyBeam, 1000);

    std::vector<std::uint32_t> said;
    for (const auto& cell : table->spec().rows[random() % 100].cells) {
      said.insert(said.end(), cell.begin(), cell.end());
    }
    const bool isExact = random.Percent(50);
    if (!isExact) said[random() % said.size()] = NumberOf(random, 1, 5);
    RowJudge judge(*table, Pronounce(said).heard);
    std::int64_t bestScore = 0;
    std::vector<std::uint32_t> bestRows;
    for (std::uint32_t row = 0; row != table->GetNbrEntries(); ++row) {
      const std::optional<std::int64_t> verdict = judge.Judge(row, 0);
      if (!verdict || *verdict < bestScore) continue;
      if (*verdict > bestScore) bestRows.clear();
      bestScore = *verdict;
      bestRows.push_back(row);
    }
    for (const std::uint32_t nbrWanted : {1u, 3u, 100u}) {
      table->BorrowParentCtx()->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, nbrWanted);
      // Whoever says a row exactly gets it even if hardly any may be looked at.
      table->Config().SetParam(kMaxFuzzyCandidates, isExact ? 3 : 1000);
      const Found found = Search(*table, said);
      ASSERT_FALSE(found.empty());
      EXPECT_EQ(found.front().first, bestScore) << nbrWanted << " wanted";
      // Of several, the one with the fewest words stays.
      const std::uint32_t row = found.front().second.front();
      EXPECT_TRUE(nbrWanted == 100 ? row == bestRows.front()
                                   : std::ranges::count(bestRows, row) == 1);
    }
    if (HasFailure()) return;
  }
}

// Nearly every row has some of the many words that were heard, and only their places in the
// sentence `1 <4> <5>` tell the rows apart.
TEST(FuzzySearchTest, BestRowComesFirstInASentenceAmongManyHeardWords) {
  constexpr std::uint32_t kLength = 12;  // frames of a word
  fst::FSTFlatBuilder builder;
  for (const fst::StateId state : {0u, 1u, 2u, 3u}) {
    builder.AddState(state, state == 3 ? fst::FSTFlagStateIsFinal : 0);
  }
  builder.SetInitialState(0);
  builder.AddArc(0, {1, 1, 1, 0});
  builder.AddArc(1, {2, 4, 4, 0});
  builder.AddArc(2, {3, 5, 5, 0});
  const Ref<fst::FST> grammar = std::move(builder).Finish();
  const auto host = NewRef<HostDouble>(grammar);
  for (std::uint32_t seed = 0; seed != NbrCases(20); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    TestRandom random(seed);
    IndexedTable::Spec spec{.nbrWords = 200, .keyWords = {kKeyWord, kKeyWord + 1}, .rows = {}};
    for (int row = 0; row != 300; ++row) {
      auto& cells = spec.rows.emplace_back().cells;
      for (int column = 0; column != 2; ++column) {
        cells.push_back({NumberOf(random, 6, 13), NumberOf(random, 6, 13)});
      }
    }
    const auto table = MakeTable(std::move(spec));
    table->Config().SetParam(kFuzzyBeam, 1000);
    table->Config().SetParam(kMaxFuzzyCandidates, 20);
    const FuzzyFirstPass::SlotAssignment columns[] = {{4, "column0"}, {5, "column1"}};
    table->firstPass.SetFirstPassContext(*host, *table, columns, {}, {});

    Utterance ofTable;
    for (std::uint32_t i = 0; i != 7 * kLength; ++i) ofTable.anySpeech.push_back(100 * (i + 1));
    Utterance ofHost = ofTable;
    const auto hear = [](Utterance& spoken, std::uint32_t word, std::uint32_t begin,
                         std::uint32_t length, int gain) {
      NBestHypothesis hypothesis;
      spoken.AddWord(hypothesis, word, begin, begin + length, gain);
      spoken.AddHypothesis(std::move(hypothesis), word == 1);
    };
    hear(ofHost, 1, kLength, kLength, 50);
    std::uint32_t begin = kLength;
    for (const auto& cell : table->spec().rows[random() % 300].cells) {
      for (const std::uint32_t word : cell) {
        hear(ofTable, word, begin += kLength, kLength, random.Between(40, 55));
      }
    }
    for (int i = 0; i != 16; ++i) {
      hear(ofTable, NumberOf(random, 6, 13), NumberOf(random, 12, 60), NumberOf(random, 7, 14),
           random.Between(15, 38));
    }
    table->firstPass.MatchResult(MakeResult(ofTable), PassFlag::Table, CTXKIND_FST, nullptr);
    table->firstPass.MatchResult(MakeResult(ofHost), PassFlag::Grammar, CTXKIND_FST, host.get());
    std::vector<HeardWord> heard = ofTable.heard;
    heard.insert(heard.end(), ofHost.heard.begin(), ofHost.heard.end());
    RowJudge judge(*table, heard, grammar.get(), {{kKeyWord, 4}, {kKeyWord + 1, 5}});
    std::int64_t bestScore = INT64_MIN;
    for (std::uint32_t row = 0; row != table->GetNbrEntries(); ++row) {
      const std::optional<std::int64_t> verdict = judge.Judge(row, 0);
      if (verdict) bestScore = std::max(bestScore, *verdict);
    }
    FuzzySearch search(table);
    search.Start();
    search.Run();
    ASSERT_FALSE(search.GetCandidates().empty());
    EXPECT_EQ(search.GetCandidates().front().score, bestScore);
    search.ReleaseSearchData();
    if (HasFailure()) return;
  }
}

// When a few rows of a large table are left, their cells are read, although the index knows where
// the words stand.
TEST(FuzzySearchTest, ReadsTheLastFewRowsOfALargeTable) {
  std::uint32_t nbrTimesRead = 0;
  for (std::uint32_t seed = 0; seed != NbrCases(20); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    TestRandom random(seed);
    IndexedTable::Spec spec{.nbrWords = 200, .keyWords = {kKeyWord, kKeyWord + 1}, .rows = {}};
    for (int row = 0; row != 3000; ++row) {
      auto& cells = spec.rows.emplace_back().cells;
      for (const int length : {3, random.Between(1, 2)}) {
        auto& cell = cells.emplace_back();
        while (std::ssize(cell) != length) cell.push_back(NumberOf(random, 1, 19));
      }
    }
    const auto table = MakeTable(std::move(spec));
    table->Config().SetParam(kFuzzyBeam, 500);

    std::vector<std::uint32_t> said;
    for (const auto& cell : table->spec().rows[random() % 3000].cells) {
      said.insert(said.end(), cell.begin(), cell.end());
    }
    if (random.Percent(50)) std::swap(said[0], said[random() % said.size()]);
    RowJudge judge(*table, Pronounce(said).heard);
    std::map<std::int64_t, std::vector<std::uint32_t>> expected;  // by score
    for (std::uint32_t row = 0; row != table->GetNbrEntries(); ++row) {
      const std::optional<std::int64_t> verdict = judge.Judge(row, 0);
      if (verdict) expected[*verdict].push_back(row);
    }
    const Found found = Search(*table, said);
    ASSERT_FALSE(found.empty());
    EXPECT_EQ(found.front().first, expected.rbegin()->first);
    // Those with the words in other columns are a candidate of their own.
    EXPECT_TRUE(std::ranges::includes(expected.rbegin()->second, found.front().second));
    nbrTimesRead += table->nbrCellsRead != 0;
    if (HasFailure()) return;
  }
  EXPECT_GT(nbrTimesRead, 0u);
}

class FuzzySearchCases : public ::testing::TestWithParam<bool> {
 protected:
  // Cells of one column.
  Ref<IndexedTable> MakeColumn(const std::vector<std::vector<std::uint32_t>>& cells,
                               std::uint32_t nbrDomains = 0) {
    IndexedTable::Spec spec{.nbrWords = 200, .keyWords = {kKeyWord}, .rows = {}};
    spec.hasPlaces = GetParam();
    spec.nbrDomains = nbrDomains;
    for (std::uint32_t row = 0; row != cells.size(); ++row) {
      const auto nbrRows = static_cast<std::uint32_t>(cells.size());
      spec.rows.push_back({{cells[row]}, row * nbrDomains / nbrRows});
    }
    return MakeTable(std::move(spec));
  }
};
INSTANTIATE_TEST_SUITE_P(BothIndexes, FuzzySearchCases, ::testing::Bool());

// The same digits in another order are another number.
TEST_P(FuzzySearchCases, TellsNumbersWithTheSameDigitsApart) {
  const auto table = MakeColumn({{1, 2, 1, 3}, {1, 1, 2, 3}, {3, 1, 2, 1}, {1, 2, 1, 3, 4}, {5}});
  EXPECT_EQ(Search(*table, {1, 2, 1, 3}), (Found{{2400, {0}}, {2200, {1, 2}}, {2100, {3}}}));
}

// A faint word in the pause behind them fits the words of the first row, but not the row.
TEST_P(FuzzySearchCases, FindsWhatWasSaidAlsoWhenMoreWasHeard) {
  const auto table = MakeColumn({{1, 2, 3}, {5, 2, 3}});
  table->Config().SetParam(kMaxFuzzyCandidates, 1000);
  Utterance spoken = Pronounce({1, 2, 3});
  spoken.anySpeech.resize(200);
  spoken.AddWord(spoken.hypotheses.emplace_back(), 5, 0, 30, -5);
  spoken.AddWord(spoken.hypotheses.emplace_back(), 1, 120, 140, -19);
  EXPECT_EQ(SearchHeard(*table, spoken), (Found{{1800, {0}}, {1650, {1}}}));

  // A host has the slot of the column in a dozen rules.
  fst::FSTFlatBuilder grammar;
  for (fst::StateId state = 0; state != 14; ++state) {
    grammar.AddState(state, state == 13 ? fst::FSTFlagStateIsFinal : 0);
  }
  grammar.SetInitialState(0);
  for (fst::StateId rule = 1; rule != 13; ++rule) {
    grammar.AddArc(0, {rule, fst::FST_LABEL_EPSILON, 100 + rule, 0});
    grammar.AddArc(rule, {13, 4, 4, 0});
  }
  const auto host = NewRef<HostDouble>(std::move(grammar).Finish());
  const FuzzyFirstPass::SlotAssignment columns[] = {{4, "column0"}};
  table->firstPass.SetFirstPassContext(*host, *table, columns, {}, {});
  EXPECT_EQ(SearchHeard(*table, spoken), (Found{{1800, {0}}, {1650, {1}}}));
}

TEST_P(FuzzySearchCases, KeepsWhatLiesInTheBeamAndIsWanted) {
  const auto table = MakeColumn({{1, 2}, {1, 3}, {1, 2}, {4}});
  EXPECT_EQ(Search(*table, {1, 2}), (Found{{1200, {0, 2}}, {300, {1}}}));
  table->Config().SetParam(kFuzzyBeam, 900);
  EXPECT_EQ(Search(*table, {1, 2}), (Found{{1200, {0, 2}}}));
  table->Config().SetParam(kFuzzyBeam, 901);
  EXPECT_EQ(Search(*table, {1, 2}).size(), 2u);
  table->BorrowParentCtx()->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 1);
  EXPECT_EQ(Search(*table, {1, 2}).size(), 1u);
  EXPECT_TRUE(Search(*table, {9}).empty());
  EXPECT_TRUE(Search(*table, {}).empty());
}

// Two words fit one row as well as one word fits each of the others. Where not all of them are
// wanted, those with the fewest words stay.
TEST_P(FuzzySearchCases, CutsEquallyGoodRowsByTheirNumberOfWords) {
  const auto table = MakeColumn({{1, 2}, {4}, {3}});
  Utterance spoken = Pronounce({1, 2});
  for (const std::uint32_t word : {4u, 3u}) {
    spoken.AddWord(spoken.hypotheses.emplace_back(), word, 0, 60, 0);
  }
  const struct {
    std::uint32_t nbrWanted, nbrSorted;
    std::vector<std::uint32_t> rows;
  } kCases[] = {
      {1, 0, {1}}, {2, 0, {1, 2}}, {3, 0, {0, 1, 2}}, {3, 3, {0, 1, 2}}, {3, 2, {1, 2, 0}}};
  for (const auto& c : kCases) {
    table->BorrowParentCtx()->Config().SetParam(ZR_CTX_PARAM_MAXNBEST, c.nbrWanted);
    table->Config().SetParam(kMaxFuzzyCandidates, c.nbrSorted);
    Found expected;
    for (const std::uint32_t row : c.rows) expected.push_back({1200, {row}});
    EXPECT_EQ(SearchHeard(*table, spoken), expected) << c.nbrWanted << ' ' << c.nbrSorted;
  }
}

TEST_P(FuzzySearchCases, TakesPausesOfAnyLength) {
  const auto table = MakeColumn({{1, 2, 3}, {1, 4}, {5}});
  for (const std::uint32_t pause : {0u, 3000u, 70000u}) {
    EXPECT_EQ(Search(*table, {1, 2, 3, 5}, pause), (Found{{1800, {0}}, {600, {2}}, {300, {1}}}))
        << pause;
  }
}

TEST_P(FuzzySearchCases, GivesEachDomainACandidateOfItsOwn) {
  // The better rows come last, so that the first ones don't speak for them.
  std::vector<std::vector<std::uint32_t>> cells(3000, {1, 2});
  for (std::size_t row = 0; row != 600; ++row) cells[row] = {2, 1};
  const auto table = MakeColumn(cells, 3);
  const auto rows = [](std::uint32_t first, std::uint32_t end) {
    std::vector<std::uint32_t> list(end - first);
    std::iota(list.begin(), list.end(), first);
    return list;
  };
  EXPECT_EQ(Search(*table, {1, 2}), (Found{{1200, rows(600, 1000)},
                                           {1200, rows(1000, 2000)},
                                           {1200, rows(2000, 3000)},
                                           {1000, rows(0, 600)}}));
}

// Without penalties, only leaving a column costs something: 1.
TEST_P(FuzzySearchCases, LooksAtNoCellsWithoutPenalties) {
  const auto table = MakeColumn({{1, 2}, {2, 1}, {1, 3, 2}, {1}});
  table->Config().SetParam(kRowPenalty, 0);
  EXPECT_EQ(Search(*table, {1, 2}), (Found{{1198, {0, 1, 2}}, {598, {3}}}));
  // A word that was heard at either of two places is one word.
  Utterance spoken = Pronounce({1, 9});
  spoken.AddWord(spoken.hypotheses.emplace_back(), 1, 10, 40, 0);
  EXPECT_EQ(SearchHeard(*table, spoken), (Found{{598, {0, 1, 2, 3}}}));
}

// Sentences of the host grammar `1 <4> [7: 2] | 3`, where 4 is the slot of the column, and 7 a tag.
TEST_P(FuzzySearchCases, ShowsSentencesOfAHostWithTheirMarkers) {
  fst::FSTFlatBuilder grammar;
  for (fst::StateId state = 0; state != 5; ++state) {
    grammar.AddState(state, state == 2 || state == 4 ? fst::FSTFlagStateIsFinal : 0);
  }
  grammar.SetInitialState(0);
  grammar.AddArc(0, {1, 1, 1, 10});
  grammar.AddArc(1, {2, 4, 4, 20});
  grammar.AddArc(2, {3, fst::FST_LABEL_EPSILON, 7, 5});
  grammar.AddArc(3, {2, fst::FST_LABEL_EPSILON, 7, 0});  // a circle
  grammar.AddArc(3, {4, 2, 2, 0});
  grammar.AddArc(0, {4, 3, 3, 10});
  const auto host = NewRef<HostDouble>(std::move(grammar).Finish());
  const auto table = MakeColumn({{11, 12}, {12, 13}, {14}});
  const FuzzyFirstPass::SlotAssignment columns[] = {{4, "column0"}};
  table->firstPass.SetFirstPassContext(*host, *table, columns, {}, {});
  const auto search = [&](const std::vector<std::uint32_t>& words) {
    Utterance ofTable;
    for (const PassFlag flag : {PassFlag::Table, PassFlag::Grammar}) {
      const Ref<NBestResult> all = Say(words);
      const auto part = NewRef<NBestResult>(1, nullptr);
      NBestHypothesis hypothesis = all->BorrowHypothesis(0);
      std::erase_if(hypothesis.items, [&](const NBestItem& item) {
        return (item.label > 10) != (flag == PassFlag::Table);
      });
      EXPECT_TRUE(part->AddHypothesis(std::move(hypothesis)));
      table->firstPass.MatchResult(part, flag, CTXKIND_FST, host.get());
    }
    FuzzySearch found(table);
    found.Start();
    found.Run();
    std::string text;
    for (const FuzzySearchCandidate& candidate : found.GetCandidates()) {
      for (const FuzzySearchItem& item : candidate.items) {
        text += item.kind == FuzzyWordKind::FUZZYWORD_RULE
                    ? "<" + std::to_string(item.cellKey) + "> "
                    : std::to_string(item.word->firstPassWordId) + " ";
      }
      text += "score " + std::to_string(candidate.score) + " rows " +
              std::to_string(candidate.rows.size()) + "; ";
    }
    found.ReleaseSearchData();
    return text;
  };
  EXPECT_EQ(search({1, 11, 12, 2}),
            "1 11 12 <7> 2 score 1965 rows 1; 1 12 <7> 2 score 1065 rows 1; ");
  // The slot must be filled, and nothing of the table fills it.
  EXPECT_EQ(search({1, 2, 99}), "");
  // Other sentences need no table.
  EXPECT_EQ(search({3}), "3 score 590 rows 0; ");
}

}  // namespace
}  // namespace tessal

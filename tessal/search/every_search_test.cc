// What holds for the searches of all kinds of grammars.
#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/fst_context.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/search/spelling/wrapped_lex_tree_context.h"
#include "tessal/testing/compiled_table.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/hear.h"
#include "tessal/testing/matcher_host.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;

// Runs searches of several kinds of grammars through the same checks. The tests make a sound, run
// a first search over it, build a second from that, and mostly compare texts in which Hear and
// Describe put down what a search tells. The searches from MakeSearch share scores_, so what
// MakeSound or PutOffSound puts there is heard by old and new ones alike.
class EverySearchTest : public ::testing::Test {
 protected:
  EverySearchTest() {
    const authoring::GrammarSpec spec{
        .words = {{"one", {"ab"}, 1}, {"two", {"cd", "c"}, 2}, {"three", {"dab"}, 3}},
        .phrases = {"one", "one two", "three", "two three one"}};
    // Three search spaces, each forward and backward, give "grammar 0" to "grammar 5"; the odd
    // ones are backward.
    for (const std::uint32_t space : {FSTSEARCH_DEFAULT, FSTSEARCH_TWOFRAME, FSTSEARCH_HASH}) {
      for (const bool isBackward : {false, true}) {
        const auto grammar = authoring::MakeGrammar(model_, spec);
        if (isBackward) authoring::TurnRound(*grammar);
        grammar->Config().SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, space);
        grammar->Config().SetParam(ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE, space);
        grammars_.emplace_back("grammar " + std::to_string(grammars_.size()), grammar);
      }
    }
    grammars_.emplace_back("list", authoring::MakeWordList(model_, spec));
    grammars_.emplace_back("tree", authoring::MakeLexTree(model_, spec));
    const authoring::GrammarSpec letters{
        .words = {{"A", {"a"}, 10}, {"B", {"b"}, 20}, {"C", {"c"}, 30}},
        .phrases = {"A", "B", "C"},
        .isLoop = true};
    grammars_.emplace_back("letters",
                           NewRef<WrappedLexTreeContext>(authoring::MakeLexTree(model_, letters)));
    const PlainTable names{{{"name", ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE}},
                           {{{"ab"}}, {{"cd"}}, {{"dab"}}}};
    table_ = CompileTable(names, {.hasTree = true});
    grammars_.emplace_back("table", LoadTable(table_, model_));
    host_.matches = {{{"x", {"ab"}}}, {{"y", {"cd"}}}};
    for (const ParamValue givesLetters : {0, 1}) {
      const auto matcher =
          testing::MakeMatcher(*authoring::MakeGrammar(model_, spec), model_, {1, 2, 3, 4});
      matcher->Config().SetParam(kGivesSpelledLetters, givesLetters);
      host_.Serve(*matcher);
      grammars_.emplace_back("matcher " + std::to_string(givesLetters), matcher);
    }
  }

  // Some frames of noise, and mostly silence behind them.
  void MakeSound() {
    const std::uint32_t nbrStates = model_->GetHeader().NbrStates();
    // From 8 to 46 rows. All row counts here are even, so that a search that takes two frames a
    // step gets whole steps.
    MatrixScores::Matrix matrix(2 * (4 + random_() % 20));
    for (auto& row : matrix) {
      while (row.size() != nbrStates) row.push_back(static_cast<Score>(random_() % 200));
    }
    matrix.insert(matrix.end(), 14, matrix.back());  // no letter is shorter
    std::vector<Score> silence(nbrStates, 150);
    silence[model_->GetHeader().silenceState] = 10;
    matrix.insert(matrix.end(), 2 * (random_() % 10), silence);
    sound_ = matrix;
    scores_ = MatrixScores(matrix, 1 + random_() % 3);
  }
  // The same sound behind another one, which nobody listens to.
  void PutOffSound(std::uint32_t nbrFrames) {
    // The offset has to be a multiple of the frames in a step, or Run couldn't begin a step just
    // there; its caller gives 2 to 10, by twos.
    MatrixScores::Matrix matrix(nbrFrames, std::vector<Score>(sound_[0].size(), 77));
    matrix.insert(matrix.end(), sound_.begin(), sound_.end());
    scores_ = MatrixScores(matrix);
    firstFrame_ = nbrFrames;
  }

  void ChangeSettings(IConfig& config) {
    // 0 as a duration lifts the limit, so a later search must not keep an earlier one's.
    const std::pair<ParamId, std::vector<ParamValue>> kSettings[] = {
        {ZR_CTX_PARAM_MAXDURATION, {0, 40, 100}},
        {ZR_CTX_PARAM_BEAM, {0, 300, 10000}},
        {ZR_CTX_PRIVPARAM_ALIGNMENT, {0, 1}}};
    for (const auto& [id, values] : kSettings) {
      if (config.HasParam(id)) config.SetParam(id, values[random_() % values.size()]);
    }
  }

  // Null: only a second search has a result.
  Ref<IResult> BuildResult(IDecoder& search) const {
    const std::uint32_t kind = search.BorrowContext()->GetKind();
    // CTXKIND_TWOCTX asks for spelled letters, the others for an n-best list. Where the factory
    // has no builder for a kind, there is no result to compare.
    const auto builder = SearchFactory().CreateResultBuilder(
        kind, kind == CTXKIND_TWOCTX ? ResultType::SpelledLetters : ResultType::NBest);
    const Ref<IResult> result = builder ? builder->Build(search, 3, endOfSpeech_) : nullptr;
    auto* const sentences = result ? result->As<NBestResult>() : nullptr;
    // Phrases of lists and rows of tables are as sure as they are by themselves.
    const bool isSentence = kind == CTXKIND_FST || kind == CTXKIND_WORDPAIR;
    if (sentences != nullptr && isSentence) CheckList(*sentences);
    return result;
  }
  // Down the list nothing gets surer.
  static void CheckList(NBestResult& sentences) {
    EXPECT_LE(sentences.GetNbrHypotheses(), 3u);
    for (std::size_t n = 1; n < sentences.GetNbrHypotheses(); ++n) {
      EXPECT_LE(sentences.BorrowHypothesis(n).conf, sentences.BorrowHypothesis(n - 1).conf);
    }
  }
  std::unique_ptr<IDecoder> MakeSearch(const Ref<ICtx>& context) {
    return SearchFactory().CreateDecoder(testing::SetupFor(context, scores_));
  }
  // Null: there is nothing to search for.
  std::unique_ptr<IDecoder> MakeSecondSearch(IDecoder& first) {
    // REQUIRES: `first` is finished and its data not yet released, as the builder reads from it.
    const auto builder = SearchFactory().CreateSecondPassBuilder(first.BorrowContext()->GetKind());
    const Ref<ICtx> context = builder->Build(first, 5, endOfSpeech_);
    return context ? MakeSearch(context) : nullptr;
  }

  // `step` is called at the beginning, and behind each step.
  template <class Step>
  void Run(IDecoder& search, const Step& step) {
    const bool isBackward = search.BorrowContext()->GetDecodingStrategy() != 0;
    const std::uint32_t framesPerStep = search.GetNbrFramesPerStep();
    search.Start(firstFrame_);
    step();
    testing::ForEachStep(scores_, framesPerStep, isBackward, [&](std::uint32_t number) {
      // Skips the part nobody listens to. With steps of two frames and firstFrame_ 4, numbers 0
      // and 1 are skipped and 2 is the first.
      if (number * framesPerStep < firstFrame_) return;
      search.ProcessFrame();
      step();
    });
    search.ProcessFrame();  // there are no more frames
    step();
  }

  // All that others get to know of an utterance.
  std::string Hear(IDecoder& search, ICtx& grammar) {
    // A letter for each call of `step`, so texts differ, too, when a search finishes earlier.
    // "..xx" is a search of two steps that finished with the second: the first letter comes after
    // Start, the last after the call past the end.
    std::string text;
    Run(search, [&] { text += search.IsFinished() ? 'x' : '.'; });
    search.Finish();
    return text + Describe(BuildResult(search), grammar);
  }
  static std::string Describe(const Ref<IResult>& result, ICtx& grammar) {
    std::string text;
    if (!result) return text;
    if (auto* const sentences = result->As<NBestResult>()) {
      if (const auto info = SearchFactory().CreateHypInfo(grammar)) {
        sentences->TransformHypotheses(*info);
      }
      sentences->SetLoggedFlag(true);  // so that the text has all numbers
      text += std::to_string(static_cast<int>(sentences->GetStatus()));
      for (const NBestResult::FrameScores& list : sentences->GetFrameScores()) {
        for (const std::uint32_t score : list.scores) text += " " + std::to_string(score);
      }
    }
    return text + result->As<IJSONResult>()->BorrowJSONString() + "\n";
  }
  // Puts down both searches of an utterance, then an utterance without frames. The second search
  // is heard twice, with a broken-off run between, and has to tell the same both times.
  std::string HearTwice(IDecoder& search, ICtx& grammar) {
    std::string text = Hear(search, grammar);
    if (const auto second = MakeSecondSearch(search)) {
      const std::string heard = Hear(*second, grammar);
      std::uint32_t nbrSteps = 0;
      second->Start(0);
      testing::ForEachStep(scores_, second->GetNbrFramesPerStep(), false, [&](std::uint32_t) {
        // At most 14 steps and no Finish: the search is given up with its data still there, and
        // the next Start has to clear that away.
        if (++nbrSteps < 15) second->ProcessFrame();
      });
      EXPECT_EQ(Hear(*second, grammar), heard);
      second->ReleaseSearchData();
      text += heard;
    }
    text += host_.spelled;
    // Somebody may end an utterance before it has begun.
    search.Start(0);
    // No frame comes between Start and Finish, and still the builder is asked; what it makes of
    // that goes into the text.
    search.Finish();
    text += Describe(BuildResult(search), grammar);
    search.ReleaseSearchData();
    return text;
  }

  Ref<AcMod> model_ = TableModel();
  // table_ and host_ stand before grammars_, so they are destroyed after the grammars that were
  // made from the one and served by the other.
  std::vector<std::byte> table_;
  testing::MatcherHost host_;
  std::vector<std::pair<std::string, Ref<ICtx>>> grammars_;
  std::mt19937 random_{testing::Seed(1)};
  MatrixScores::Matrix sound_;
  MatrixScores scores_{MatrixScores::Matrix(1, {0})};
  std::uint32_t firstFrame_ = 0;
  std::uint32_t endOfSpeech_ = 20;
};

// Whatever was searched before: a whole utterance, one that was given up, or one that was stopped,
// with other settings.
TEST_F(EverySearchTest, TellsWhatANewOneTells) {
  for (const auto& [name, grammar] : grammars_) {
    // Stays in use for all 30 utterances, while the expected text comes from a new search each
    // time.
    const auto used = MakeSearch(grammar);
    std::set<std::string> heard;
    for (int utterance = 0; utterance != 30; ++utterance) {
      SCOPED_TRACE(name + " " + std::to_string(utterance));
      // By the remainder: 0 goes straight on from the last HearTwice, 1 first leaves a search
      // given up without Finish, 2 one that was stopped, finished and released.
      if (utterance % 3 != 0) {
        ChangeSettings(grammar->Config());
        MakeSound();
        Run(*used, [] {});
      }
      if (utterance % 3 == 2) {
        used->Stop();
        used->Finish();
        used->ReleaseSearchData();
      }
      // Changed once more, so that the run before may have had other settings: a used search has
      // to take up the new ones at Start.
      ChangeSettings(grammar->Config());
      MakeSound();
      const std::string expected = HearTwice(*MakeSearch(grammar), *grammar);
      ASSERT_EQ(HearTwice(*used, *grammar), expected);
      heard.insert(expected);
    }
    // Guards against a test that says little: of 30 texts at least 26 have to differ, or sounds
    // and settings hardly matter.
    EXPECT_GT(heard.size(), 25u) << name;
  }
}

// In a stream with several utterances, times and scores are those of the utterance.
TEST_F(EverySearchTest, TellsTheSameWhereverAnUtteranceBegins) {
  for (const auto& [name, grammar] : grammars_) {
    if (grammar->GetDecodingStrategy() != 0) continue;  // those begin where the sound ends
    for (int utterance = 0; utterance != 5; ++utterance) {
      SCOPED_TRACE(name + " " + std::to_string(utterance));
      // Both calls make new searches, so nothing is carried over from the first hearing to the
      // second.
      const auto hear = [&] {
        const auto first = MakeSearch(grammar);
        std::string text = Hear(*first, *grammar);
        if (const auto second = MakeSecondSearch(*first)) {
          text += Hear(*second, *grammar);
          second->ReleaseSearchData();
        }
        first->ReleaseSearchData();
        return text;
      };
      firstFrame_ = 0;
      MakeSound();
      const std::string expected = hear();
      PutOffSound(2 + 2 * utterance);
      ASSERT_EQ(hear(), expected);
    }
  }
}

// Between two utterances it may lose those that others brought along, but not while it is searched.
TEST_F(EverySearchTest, HearsTheRowsThatATableHasNow) {
  const PlainTable names{{{"name", ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE}}, {{{"cb"}}, {{"bad"}}}};
  const std::vector<std::byte> stored = CompileTable(names, {.hasTree = true});
  const auto table = LoadTable(table_, model_);
  const auto other = LoadTable(stored, model_);
  // The sound is "cb", a row of the other table only, so the text depends on whether that table is
  // merged.
  scores_ = MatrixScores(testing::Say(*model_, "#" + PronunciationOf("cb") + "#"));
  table->AddMergeCtx(other);
  const auto used = MakeSearch(table);
  std::set<std::string> heard;
  for (int utterance = 0; utterance != 3; ++utterance) {
    SCOPED_TRACE(utterance);
    used->Start(0);
    if (table->GetNbrMergedCtx() != 0) {
      EXPECT_THROW(table->ClearMerge(), StateError);
    }
    // Without this the search would still hold the merged table, and ClearMerge would throw in
    // utterance 1.
    used->ReleaseSearchData();
    if (utterance == 1) table->ClearMerge();
    const std::string expected = HearTwice(*MakeSearch(table), *table);
    EXPECT_EQ(HearTwice(*used, *table), expected);
    heard.insert(expected);
  }
  // One text with the merged table, in utterance 0, and one without, shared by 1 and 2.
  EXPECT_EQ(heard.size(), 2u);
}

TEST_F(EverySearchTest, ResultsTellHowItEnded) {
  // Returns 1 for a result whose ending was checked and 0 for one that has no sentences or comes
  // from the search of a table, so the sum tells how many were checked.
  const auto check = [&](IDecoder& search, bool isStopped) {
    const Ref<IResult> result = BuildResult(search);
    auto* const sentences = result ? result->As<NBestResult>() : nullptr;
    // The parts of a table's search aren't told to stop.
    const std::uint32_t kind = search.BorrowContext()->GetKind();
    if (sentences == nullptr || kind == CTXKIND_FUZZYMATCHGUEST) return 0;
    EXPECT_NE(sentences->GetNbrHypotheses(), 0u);
    EXPECT_EQ(sentences->GetStatus(),
              isStopped ? NBestResult::Status::Stopped : NBestResult::Status::Normal);
    EXPECT_EQ(sentences->GetTimeoutState(),
              isStopped ? NBestResult::TimeoutState::Stopped : NBestResult::TimeoutState::None);
    EXPECT_EQ(sentences->GetFxFrameIndices().endOfSpeech, endOfSpeech_);
    EXPECT_LE(sentences->BorrowHypothesis(0).endFrame, scores_.nbrFrames());
    if (kind != CTXKIND_TREE) return 1;
    // When each word of a phrase was said a list doesn't know.
    for (std::size_t n = 0; n != sentences->GetNbrHypotheses(); ++n) {
      const std::vector<NBestItem>& items = sentences->BorrowHypothesis(n).items;
      // Both sides are truth values: a phrase of one word has the end of that word, one of several
      // has 0 there.
      EXPECT_EQ(items[0].endFrame != 0, items.size() == 1);
    }
    return 1;
  };
  int nbrChecked = 0;
  MakeSound();
  for (const auto& [name, grammar] : grammars_) {
    for (const bool isStopped : {true, false}) {
      endOfSpeech_ = isStopped ? 20 : kNoFrame;
      SCOPED_TRACE(name + (isStopped ? " stopped" : ""));
      const auto first = MakeSearch(grammar);
      Run(*first, [] {});
      // After the last frame, so that there are hypotheses and yet the ending is Stopped.
      if (isStopped) first->Stop();
      first->Finish();
      nbrChecked += check(*first, isStopped);
      const auto second = MakeSecondSearch(*first);
      ASSERT_TRUE(second);
      Run(*second, [] {});
      if (isStopped) second->Stop();
      second->Finish();
      nbrChecked += check(*second, isStopped);
      second->ReleaseSearchData();
      first->ReleaseSearchData();
    }
  }
  // The 6 grammars count with both searches, 12, and the other kinds add 6; that twice, stopped
  // and not, makes 36. A search that ceased to give sentences would lower the sum.
  EXPECT_EQ(nbrChecked, 2 * (6 * 2 + 2 + 1 + 0 + 2 + 1));
}

}  // namespace
}  // namespace tessal

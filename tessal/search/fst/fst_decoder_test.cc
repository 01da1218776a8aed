#include "tessal/search/fst/fst_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/context/fst_context.h"
#include "tessal/context/layered_fst_context.h"
#include "tessal/context/layers/fields.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/layers/rules.h"
#include "tessal/context/layers/wake_up_words.h"
#include "tessal/context/list/list_context.h"
#include "tessal/distance/utterance/confidence.h"
#include "tessal/distance/utterance/tag_result.h"
#include "tessal/platform/error.h"
#include "tessal/result/lattice_result.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/fst/fst_result_builder.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/hear.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/phrases.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;
using testing::SetupFor;

constexpr Score kGood = 20;
constexpr Score kBad = 300;

// A model in which each phone has a unit of its own, and grammars of its words.
class FstSearchTest : public ::testing::Test {
 protected:
  void SetUp() override {
    spec_.phones = {"a", "e", "k", "l", "n", "o", "s", "t", "#"};
    spec_.nbrDirectStates = 9;
    random_.FillIn(spec_);
    // What words are compared with.
    spec_.groups.assign(3, {3});
    spec_.groupStates = {{{0}}, {{1}}, {{2}}};
    spec_.referenceState = 1;
    spec_.garbageState = 2;
    model_ = authoring::LoadModel(spec_);
  }

  UnitId UnitOf(char phone) const {
    const auto found = std::ranges::find(spec_.phones, std::string(1, phone));
    return static_cast<UnitId>(model_->GetHeader().nbrGroupStates + (found - spec_.phones.begin()));
  }

  // Says each phone for as many frames.
  MatrixScores::Matrix Say(const std::string& phones, std::uint32_t frames) const {
    MatrixScores::Matrix matrix;
    for (const char phone : phones) {
      std::vector<Score> row(model_->GetHeader().NbrStates(), kBad);
      row[UnitOf(phone)] = kGood;
      matrix.insert(matrix.end(), frames, row);
    }
    return matrix;
  }

  Ref<SimpleFstContext> MakeGrammar(std::vector<std::string> phrases, bool isLoop = false) {
    return authoring::MakeGrammar(model_, {.words = {{"one", {"on"}, 101},
                                                     {"two", {"to"}, 102},
                                                     {"ten", {"ten"}, 110},
                                                     {"cat", {"kat"}, 200},
                                                     {"tall", {"tal"}, 300}},
                                           .phrases = std::move(phrases),
                                           .isLoop = isLoop});
  }

  // Two searches where the grammar wants them.
  Ref<NBestResult> Recognise(ICtx& context, const MatrixScores::Matrix& matrix) {
    MatrixScores scores(matrix);
    DecoderSetup setup = SetupFor(Ref<ICtx>(&context), scores);
    const auto first = factory_.CreateDecoder(setup);
    testing::Decode(*first, scores, context.GetDecodingStrategy() != 0);
    std::unique_ptr<IDecoder> second;
    if (context.Config().GetParam(ZR_CTX_PRIVPARAM_SINGLEPASS) == 0) {
      setup.context =
          factory_.CreateSecondPassBuilder(context.GetKind())->Build(*first, 5, kNoFrame);
      if (!setup.context) return nullptr;
      secondContext_ = setup.context;
      IConfig& config = setup.context->Config();
      config.UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
      config.SetParam(ZR_CTX_PRIVPARAM_ALIGNMENT,
                      context.Config().GetParam(ZR_CTX_PRIVPARAM_ALIGNMENT));
      second = factory_.CreateDecoder(setup);
      testing::Decode(*second, scores);
    }
    const Ref<IResult> result = factory_.CreateResultBuilder(context.GetKind(), ResultType::NBest)
                                    ->Build(second ? *second : *first, 3, kNoFrame);
    NBestResult* const nBest = result->As<NBestResult>();
    nBest->TransformHypotheses(*factory_.CreateHypInfo(context));
    return Ref<NBestResult>(nBest);
  }

  static std::string Describe(const NBestResult& result) {
    std::string text;
    for (std::size_t n = 0; n < result.GetNbrHypotheses(); ++n) {
      const NBestHypothesis& hypothesis = result.BorrowHypothesis(n);
      text += n == 0 ? "" : " | ";
      if (hypothesis.startRule) text += *hypothesis.startRule + ": ";
      for (const NBestItem& item : hypothesis.items) {
        if (item.kind == ItemKind::Tag) text += "tag ";
        text += item.text.value_or("?") + "/" + std::to_string(item.userId.low) + "[" +
                std::to_string(item.beginFrame) + "," + std::to_string(item.endFrame) + ") ";
      }
      text += std::to_string(hypothesis.score) + " " + std::to_string(hypothesis.conf);
    }
    return text;
  }

  authoring::ModelSpec spec_;
  authoring::RandomMixtures random_{1, 9, 1, 24};
  Ref<AcMod> model_;
  SearchFactory factory_;
  Ref<ICtx> secondContext_;  // of the latest second search
};

TEST_F(FstSearchTest, HearsAPhraseInOnePassAndInTwo) {
  const auto grammar = MakeGrammar({"one cat", "two cat", "ten tall"});
  for (const ParamValue isSinglePass : {1u, 0u}) {
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
    const auto result = Recognise(*grammar, Say("##to#kat##", 4));
    ASSERT_TRUE(result);
    EXPECT_EQ(Describe(*result),
              "two/102[8,16) cat/200[20,32) 800 10000 | one/101[12,17) cat/200[20,32) 2200 10000");
    EXPECT_EQ(result->BorrowHypothesis(0).beginFrame, 8u);
    EXPECT_EQ(result->BorrowHypothesis(0).endFrame, 40u);
  }
  // The second search gets as many sentences as it shall, and the lattice has the good ones.
  const auto countSentences = [&](ParamId id, ParamValue value, ParamValue isSinglePass) {
    const auto other = MakeGrammar({"one cat", "two cat", "ten tall"});
    other->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
    other->Config().SetParam(id, value);
    return Recognise(*other, Say("##to#kat##", 4))->GetNbrHypotheses();
  };
  EXPECT_EQ(countSentences(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 1, 0), 1u);
  EXPECT_EQ(countSentences(ZR_FSTCTX_PRIVPARAM_LATTICEBEAM, 100, 1), 1u);
}

// Each of the two has a beam of its own.
TEST_F(FstSearchTest, SearchesAsMuchAsItMay) {
  authoring::GrammarSpec words;
  for (std::size_t i = 0; i != 200; ++i) {
    const std::string sounds{"aeklnost"[i % 8], "nost"[i / 8 % 4], "aekl"[i / 32 % 4], 't'};
    words.phrases.push_back(std::to_string(i));
    words.words.push_back({words.phrases.back(), {sounds}});
  }
  const auto countSlots = [&](ParamId id, ParamValue value) {
    const auto grammar = authoring::MakeGrammar(model_, words);
    grammar->Config().SetParam(id, value);
    MatrixScores scores(Say("##to#kat##", 4));
    FSTDP first(SetupFor(grammar, scores));
    testing::Decode(first, scores);
    FSTDP second(
        SetupFor(factory_.CreateSecondPassBuilder(CTXKIND_FST)->Build(first, 5, kNoFrame), scores));
    testing::Decode(second, scores);
    return std::pair(first.GetNbrSlotsVisited(), second.GetNbrSlotsVisited());
  };
  const auto [first, second] = countSlots(kMarksSpeech, 1);
  EXPECT_LT(countSlots(ZR_CTX_PARAM_BEAM, 0).first, first);
  EXPECT_LT(countSlots(ZR_CTX_PARAM_MAXACTIVE, 100).first, first);
  const auto [sameFirst, narrowSecond] = countSlots(ZR_FSTCTX_PRIVPARAM_GUESTBEAM, 0);
  EXPECT_EQ(sameFirst, first);
  EXPECT_LT(narrowSecond, second);
  EXPECT_GE(countSlots(ZR_FSTCTX_PRIVPARAM_GUESTBEAM, 0x7FFFFFFF).second, second);
}

// What is speech beside the words is decided with the best sentence, and up to the end of speech.
// Else the silence round them counts, as always in searches that go backward.
TEST_F(FstSearchTest, ComparesSentencesWithSilenceAndGarbage) {
  constexpr std::uint32_t kShift = 1, kScale = 900, kEndOfSpeech = 34;
  spec_.scoreShift = kShift;
  spec_.confidenceScale = kScale;
  model_ = authoring::LoadModel(spec_);
  std::mt19937 random(testing::Seed(1));
  MatrixScores::Matrix matrix = Say("##to#kat##", 4);
  std::vector<std::uint32_t> silence = {0}, garbage = {0};
  for (std::vector<Score>& row : matrix) {
    row[0] = static_cast<Score>(20 + random() % 40);
    row[2] = static_cast<Score>(15 + random() % 40);
    silence.push_back(silence.back() + row[0]);
    garbage.push_back(garbage.back() + row[2]);
  }
  const auto last = static_cast<std::uint32_t>(matrix.size());
  for (const auto& [isBackward, marksSpeech] :
       {std::pair(false, true), {false, false}, {true, true}}) {
    SCOPED_TRACE(::testing::Message() << isBackward << marksSpeech);
    const auto grammar = MakeGrammar({"one cat", "two cat", "ten tall"});
    if (isBackward) authoring::TurnRound(*grammar);
    grammar->Config().SetParam(kMarksSpeech, marksSpeech);
    MatrixScores scores(matrix);
    FSTDP search(SetupFor(grammar, scores));
    testing::Decode(search, scores, isBackward);
    EXPECT_FALSE(FstResultBuilder().Build(search, 0, kEndOfSpeech));
    const Ref<IResult> result = FstResultBuilder().Build(search, 3, kEndOfSpeech);
    NBestResult& found = *result->As<NBestResult>();
    ASSERT_EQ(found.GetNbrHypotheses(), 2u);
    std::vector<std::uint32_t> flags(last);
    std::vector<std::int32_t> perFrame(last);
    std::uint32_t expected = 10000;
    for (std::size_t n = 0; n != 2; ++n) {
      const NBestHypothesis& hypothesis = found.BorrowHypothesis(n);
      std::vector<std::uint32_t> begins, ends, costs;
      for (const NBestItem& item : hypothesis.items) {
        begins.push_back(item.beginFrame);
        ends.push_back(item.endFrame);
        costs.push_back(item.score);
      }
      std::uint32_t conf = 0;
      if (marksSpeech && !isBackward) {
        const ConfidenceSegments words{begins, ends, costs};
        const ConfidenceFrames frames{flags, perFrame};
        if (n == 0) Confidence_MarkFrames(silence, garbage, kEndOfSpeech, words, frames);
        std::uint32_t gapFrames = 0, cost = 0;
        conf = Confidence_OfHypothesis(kShift, kScale, silence, garbage, words, frames, gapFrames,
                                       cost);
      } else {
        const std::uint32_t outside =
            silence[begins.front()] + silence[last] - silence[ends.back()];
        conf = Confidence_OfWordInContext({.score = hypothesis.score,
                                           .frames = last,
                                           .garbage = garbage[last],
                                           .before = begins.front(),
                                           .after = last - ends.back(),
                                           .outerScore = outside},
                                          kShift, kScale, silence, garbage, last);
      }
      EXPECT_GT(conf, 0u);
      EXPECT_LT(conf, 10000u);
      expected = std::min(expected, conf);
      EXPECT_EQ(hypothesis.conf, expected) << n;
    }
    if (!isBackward) {
      EXPECT_EQ(found.FindFrameScores(RESULT_FRAMESCORES_SILENCE)->scores, silence);
      EXPECT_EQ(found.FindFrameScores(RESULT_FRAMESCORES_GARBAGE)->scores, garbage);
    }
    EXPECT_EQ(found.GetContrastMapScale(), kScale);
    // The threshold is as fine as scores were before they were shifted.
    const std::uint32_t score = found.BorrowHypothesis(0).score << kShift;
    found.UpdateIsSpeech(score - 1);
    EXPECT_EQ(found.GetStatus(), NBestResult::Status::NotSpeech);
    found.UpdateIsSpeech(score);
    EXPECT_EQ(found.GetStatus(), NBestResult::Status::Normal);
  }
}

// Beside each other, words have sounds that the grammar hasn't, and a full dictionary has no room.
TEST_F(FstSearchTest, HearsWordsBesideEachOtherWhateverElseTheGrammarHas) {
  model_ = testing::LoadNeighbourModel("abcdefgh");
  const auto grammar = authoring::MakeGrammar(
      model_, {.words = {{"one", {"abc"}}, {"two", {"de"}}}, .phrases = {"one two", "two one"}});
  const auto dictionary = std::make_shared<HMMDict>(*grammar->BorrowHmmDict(), 0);
  testing::FillUp(*dictionary);
  grammar->SetHmmDict(dictionary);
  const MatrixScores::Matrix said = testing::Say(*model_, "#abc de#");
  for (const bool isBackward : {false, true}) {
    SCOPED_TRACE(isBackward);
    if (isBackward) authoring::TurnRound(*grammar);
    const auto result = Recognise(*grammar, said);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->FetchHypothesisText(0), "one two");
    EXPECT_EQ(result->BorrowHypothesis(0).score, testing::kGood * said.size());
  }
}

TEST_F(FstSearchTest, HearsPhrasesWhoseWeightsDontCount) {
  for (const ParamId id : {kLmFactor, kFirstPassLmFactor}) {
    const auto grammar = MakeGrammar({"one cat", "two cat", "ten tall"});
    grammar->Config().SetParam(kLmFactorBase, 100);
    grammar->Config().SetParam(kLmFactor, 50);
    grammar->Config().SetParam(id, 0);
    const auto result = Recognise(*grammar, Say("##to#kat##", 4));
    ASSERT_TRUE(result);
    EXPECT_EQ(Describe(*result).substr(0, 32), "two/102[8,16) cat/200[20,32) 800");
  }
}

// However much weights count in the first of two searches, both weigh as much as a single one does.
TEST_F(FstSearchTest, WeighsAlikeInOneSearchAndInTwo) {
  constexpr ParamValue kNone = kLmFactorUnset;
  const struct {
    ParamValue base, factor, first, wordScoreMode;
    ParamValue secondBase;
  } kCases[] = {
      {kNone, kNone, kNone, 1, 100}, {250, kNone, kNone, 1, 250}, {700, kNone, kNone, 1, 700},
      {400, 200, kNone, 1, 200},     {400, kNone, 200, 1, 200},   {50, 100, 200, 1, 200},
      {200, kNone, 300, 2, 300},     {200, 100, 300, 2, 300},     {200, kNone, kNone, 3, 200}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(::testing::Message()
                 << static_cast<std::int32_t>(c.base) << ' ' << static_cast<std::int32_t>(c.factor)
                 << ' ' << static_cast<std::int32_t>(c.first) << ' ' << c.wordScoreMode);
    std::uint32_t weights[2];
    for (const ParamValue isSinglePass : {0u, 1u}) {
      const auto grammar = authoring::MakeGrammar(
          model_, {.words = {{"two", {"to"}}}, .phrases = {"two"}, .weights = {800}});
      IConfig& config = grammar->Config();
      config.SetParam(kLmFactorBase, c.base);
      config.SetParam(kLmFactor, c.factor);
      config.SetParam(kFirstPassLmFactor, c.first);
      config.SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, c.wordScoreMode);
      config.SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
      const auto result = Recognise(*grammar, Say("##to##", 4));
      ASSERT_TRUE(result);
      weights[isSinglePass] = result->BorrowHypothesis(0).lmScore;
      EXPECT_EQ(result->BorrowHypothesis(0).items.at(0).lmScore, weights[isSinglePass]);
    }
    EXPECT_NEAR(weights[0], weights[1], weights[1] / 50);  // factors are 128ths
    EXPECT_GT(weights[1], 100u);
    EXPECT_EQ(secondContext_->Config().GetParam(kLmFactorBase), c.secondBase);
    EXPECT_EQ(secondContext_->Config().GetParam(kLmFactor), c.factor);
  }
}

// Whatever a list was made into, pauses stand between its words, and each word is heard for itself.
TEST_F(FstSearchTest, HearsThePhrasesOfAList) {
  for (ParamValue level = 0; level < 4; ++level) {
    SCOPED_TRACE(level);
    const auto list = NewRef<ListContext>(model_, ListIds::Both, 32u);
    const TranscriptionItem on{TranscriptionType::Text, "on", {}};
    const TranscriptionItem kat{TranscriptionType::Text, "kat", {}};
    const ListCtxEntry animal{"animal", {0, 5}, {}, ListCtxEntry::Tag};
    const ListCtxEntry one{"one", {0, 1}, {&on, 1}};
    const ListCtxEntry cat{"cat", {0, 2}, {&kat, 1}};
    EXPECT_TRUE(list->AddEntries(std::vector{one, animal, cat, animal}).complete);
    EXPECT_TRUE(list->AddEntries(std::vector{cat}).complete);
    list->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
    list->Commit();
    for (const ParamValue isSinglePass : {1u, 0u}) {
      list->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
      const auto result = Recognise(*list, Say("##on#kat##", 4));
      ASSERT_TRUE(result);
      const std::string text = Describe(*result);
      EXPECT_EQ(text.substr(0, text.find(" |")),
                "one/1[8,16) tag animal/5[20,20) cat/2[20,32) tag animal/5[32,32) 800 10000");
    }
  }
}

// The tags on all paths through a lattice, by label. Each must end before another one begins.
std::map<std::uint32_t, std::optional<std::string>> FindTags(const LatticeResult& lattice) {
  std::map<std::uint32_t, std::optional<std::string>> tags;
  std::set<std::pair<std::uint32_t, std::uint32_t>> reached{{0, 0}};  // a state, and the open tag
  for (auto at = reached.begin(); at != reached.end(); at = reached.begin()) {
    const auto [state, open] = *at;
    reached.erase(at);
    for (const LatticeResult::Arc& arc : lattice.BorrowState(state).arcs) {
      if (arc.target == state) continue;
      const bool isTag = (arc.word & fst::kLabelTagBit) != 0 && fst::IsWordLabel(arc.word);
      if (isTag) {
        tags.emplace(arc.word, arc.text);
        EXPECT_TRUE(open == 0 || open == arc.word);
      }
      reached.insert({arc.target, !isTag ? open : open == 0 ? arc.word : 0});
    }
  }
  return tags;
}

// Each name of a phone book stands in a tag with an id of its own. Two people have the same one.
TEST_F(FstSearchTest, TellsWhichOfManyTagsWasSaid) {
  model_ = testing::LetterModel();
  const std::string letters = ".abcdefghijklmnopqrstuvwxyz";
  spec_.phones.clear();
  for (const char letter : letters) spec_.phones.emplace_back(1, letter);
  const auto makeBook = [&](ParamValue level) {
    const auto book = NewRef<ListContext>(model_, ListIds::Both, 32u);
    for (const auto& [name, id] : {std::pair("ann", 1u), {"ann", 2u}, {"anna", 3u}, {"bob", 4u}}) {
      const TranscriptionItem call{TranscriptionType::Text, "call", {}};
      const TranscriptionItem said{TranscriptionType::Text, name, {}};
      const ListCtxEntry who{"who", {0, 10 * id}, {}, ListCtxEntry::Tag};
      book->AddEntries(std::vector<ListCtxEntry>{
          {"call", {0, 9}, {&call, 1}}, who, {name, {0, 5}, {&said, 1}}, who});
    }
    book->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
    book->Commit();
    return book;
  };
  const auto describe = [](const NBestHypothesis& hypothesis) {
    std::string text;
    for (const NBestItem& item : hypothesis.items) {
      text += item.kind == ItemKind::Tag ? std::to_string(item.userId.low) : *item.text;
      text += ' ';
    }
    return text;
  };
  for (ParamValue level = 0; level < 4; ++level) {
    const auto grammar = testing::LoadGrammar(testing::StoreGrammar(
        testing::SlotGrammar(model_, letters, "lo", "no"), testing::Form::Compiled));
    auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
    slots.AddGuest("dish", makeBook(level), false);
    slots.AddGuest("town", makeBook(3 - level), false);
    const auto book = makeBook(level);
    for (const ParamValue isSinglePass : {1u, 0u}) {
      SCOPED_TRACE(std::to_string(level) + " " + std::to_string(isSinglePass));
      for (ICtx* const context :
           {static_cast<ICtx*>(book.get()), static_cast<ICtx*>(grammar.get())}) {
        IConfig& config = context->Config();
        config.SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
        config.SetParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::Lattice));
        const bool isBook = context == book.get();
        const std::string begin = isBook ? "" : "lo call 40 bob 40 no ";
        const auto result = Recognise(*context, Say(isBook ? "callann" : "locallbobnocallann", 4));
        ASSERT_TRUE(result);
        ASSERT_GE(result->GetNbrHypotheses(), 2u);
        std::set<std::string> texts;
        for (const std::size_t n : {0, 1}) {
          const NBestHypothesis& hypothesis = result->BorrowHypothesis(n);
          texts.insert(describe(hypothesis));
          EXPECT_EQ(hypothesis.conf, 10000u);
          EXPECT_EQ(hypothesis.score, result->BorrowHypothesis(0).score);
        }
        EXPECT_EQ(texts,
                  (std::set<std::string>{begin + "call 10 ann 10 ", begin + "call 20 ann 20 "}));
        const auto tags = FindTags(*result->As<LatticeResult>());
        EXPECT_GE(tags.size(), isBook ? 2u : 3u);
        for (const auto& [label, name] : tags) EXPECT_EQ(name, "who") << label;
      }
    }
  }
}

// A word without a text is known by its id alone, which may look like the label of a tag.
TEST_F(FstSearchTest, ShowsWordsWithAnyId) {
  for (const std::uint32_t id : {fst::kLabelTagBit, fst::kLabelAnyTag}) {
    const auto list = NewRef<ListContext>(model_, ListIds::None, 32u);
    const TranscriptionItem kat{TranscriptionType::Text, "kat", {}};
    list->AddEntries(std::vector<ListCtxEntry>{{std::nullopt, {0, id}, {&kat, 1}}});
    list->Commit();
    list->Config().SetParam(ZR_CTX_PRIVPARAM_RESULTTYPE,
                            static_cast<ParamValue>(ResultType::Lattice));
    const auto result = Recognise(*list, Say("kat", 4));
    ASSERT_TRUE(result);
    const auto tags = FindTags(*result->As<LatticeResult>());
    ASSERT_EQ(tags.size(), 1u);
    EXPECT_EQ(tags.begin()->first, id);
  }
}

// What models that are networks get: two frames at a time. Words begin and end a frame early.
TEST_F(FstSearchTest, HearsTwoFramesAtATime) {
  const auto grammar = MakeGrammar({"one cat", "two cat", "ten tall"});
  for (const ParamId id : {ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE}) {
    grammar->Config().SetParam(id, FSTSEARCH_TWOFRAME);
  }
  for (const ParamValue isSinglePass : {1u, 0u}) {
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
    const auto result = Recognise(*grammar, Say("##to#kat##", 4));
    ASSERT_TRUE(result);
    const std::string text = Describe(*result);
    EXPECT_EQ(text.substr(0, text.find('|')), "two/102[7,15) cat/200[19,31) 800 10000 ");
  }
}

TEST_F(FstSearchTest, TakesTwoFramesOfANetworkUnlessItsModelRefuses) {
  MatrixScores scores(Say("#", 1));
  for (const auto& [type, nbrFrames] : {std::pair{0, 1u}, {2, 2u}, {0x8002, 1u}}) {
    spec_.type = static_cast<std::uint16_t>(type);
    model_ = authoring::LoadModel(spec_);
    const auto search = factory_.CreateDecoder(SetupFor(MakeGrammar({"one"}), scores));
    EXPECT_EQ(search->GetNbrFramesPerStep(), nbrFrames) << type;
  }
}

// What a lattice costs from its beginning to its end, at least.
std::int64_t FindLeastCost(const LatticeResult& lattice) {
  std::vector<std::int64_t> costs(lattice.GetNbrStates(), std::int64_t{1} << 40);
  costs[0] = 0;
  std::int64_t least = std::int64_t{1} << 40;
  for (std::size_t i = 0; i < costs.size(); ++i) {
    const LatticeResult::State& state = lattice.BorrowState(i);
    if ((state.flags & fst::FSTFlagStateIsFinal) != 0) least = std::min(least, costs[i]);
    for (const LatticeResult::Arc& arc : state.arcs) {
      costs[arc.target] = std::min(costs[arc.target], costs[i] + arc.weight);
    }
  }
  return least;
}

// Where a lattice knows the state of each frame, these are what its arcs cost.
void CheckStates(const LatticeResult& lattice, const MatrixScores::Matrix& matrix) {
  for (std::size_t i = 0; i != lattice.GetNbrStates(); ++i) {
    const LatticeResult::State& state = lattice.BorrowState(i);
    for (const LatticeResult::Arc& arc : state.arcs) {
      if (arc.states.size() != lattice.BorrowState(arc.target).frame - state.frame) continue;
      std::int64_t cost = arc.grammarWeight;
      std::size_t frame = state.frame;
      for (const std::uint16_t said : arc.states) cost += matrix[frame++][said];
      EXPECT_EQ(arc.weight, cost);
    }
  }
}

TEST_F(FstSearchTest, HearsTheSameInBothDirections) {
  const std::vector<std::string> phrases = {"one cat", "two cat", "ten tall", "cat"};
  std::mt19937 random(testing::Seed(1));
  std::set<std::uint32_t> confidences;
  int nbrOthers = 0;
  for (int round = 0; round < 50; ++round) {
    MatrixScores::Matrix matrix = Say(round % 2 == 0 ? "##to#kat#" : "ten##tal", 3);
    for (std::vector<Score>& row : matrix) {
      // What words are compared with is nearly as good.
      for (std::size_t i = 0; i < 3; ++i) row[i] = 60;
      for (Score& score : row) score = static_cast<Score>(score / 2 + random() % 150);
    }
    for (const auto& [space, isSinglePass] :
         {std::pair(FSTSEARCH_DEFAULT, 1u), {FSTSEARCH_DEFAULT, 0u}, {FSTSEARCH_HASH, 1u}}) {
      SCOPED_TRACE(std::to_string(round) + (space == FSTSEARCH_HASH ? " hash " : " ") +
                   std::to_string(isSinglePass));
      Ref<NBestResult> results[2];
      for (const bool isBackward : {false, true}) {
        const auto grammar = MakeGrammar(phrases, true);
        if (isBackward) authoring::TurnRound(*grammar);
        ASSERT_EQ(grammar->GetDecodingStrategy(), isBackward ? 1u : 0u);
        IConfig& config = grammar->Config();
        config.SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
        config.SetParam(ZR_CTX_PRIVPARAM_ALIGNMENT, 1);
        config.SetParam(kMarksSpeech, 0);  // speech between the words counts only forward
        config.SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, space);
        config.SetParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::Lattice));
        const Ref<NBestResult> result = Recognise(*grammar, matrix);
        ASSERT_TRUE(result);
        ASSERT_NE(result->GetNbrHypotheses(), 0u);
        const NBestHypothesis& best = result->BorrowHypothesis(0);
        const auto* const lattice = result->As<LatticeResult>();
        ASSERT_NE(lattice, nullptr);
        EXPECT_EQ(FindLeastCost(*lattice), best.score + best.lmScore);
        if (space == FSTSEARCH_HASH) CheckStates(*lattice, matrix);
        results[isBackward ? 1 : 0] = result;
      }
      const NBestHypothesis& best = results[0]->BorrowHypothesis(0);
      EXPECT_EQ(best.score, results[1]->BorrowHypothesis(0).score);
      nbrOthers += best != results[1]->BorrowHypothesis(0);
      for (std::size_t n = 1; n < results[0]->GetNbrHypotheses(); ++n) {
        EXPECT_LE(results[0]->BorrowHypothesis(n).conf, results[0]->BorrowHypothesis(n - 1).conf);
      }
      confidences.insert(best.conf);
      for (const NBestItem& item : best.items) confidences.insert(item.conf);
    }
  }
  EXPECT_GT(confidences.size(), 50u) << "they must have something to tell";
  // Of 150: where two ways cost the same, each direction takes its own. That happens in one round
  // of 500.
  EXPECT_LT(nbrOthers, 10);
}

// With two frames a step, both are in the row of their step, or the second one has no scores of
// groups.
TEST_F(FstSearchTest, AddsUpTheSameInBothDirections) {
  constexpr std::uint32_t kNbrFrames = 12;
  std::mt19937 random(testing::Seed(1));
  MatrixScores::Matrix matrix;
  while (matrix.size() < kNbrFrames) {
    std::vector<Score> row;
    for (int i = 0; i < 3; ++i) row.push_back(static_cast<Score>(random() % 1000));
    matrix.insert(matrix.end(), 2, row);
  }
  for (const std::uint32_t framesPerStep : {1u, 2u}) {
    for (const auto& [window, nbrGroupStates] : {std::pair(1u, 0u), {3, 0}, {3, 3}}) {
      UnitTotals totals[2] = {UnitTotals(model_->GetHeader()), UnitTotals(model_->GetHeader())};
      for (const bool isBackward : {false, true}) {
        totals[isBackward].Start(isBackward);
        MatrixScores scores(matrix, window);
        scores.ScoreGroups(nbrGroupStates);
        testing::ForEachStep(scores, framesPerStep, isBackward, [&](std::uint32_t step) {
          totals[isBackward].AddStep(scores, step * framesPerStep, framesPerStep);
        });
      }
      std::uint32_t total = 0;
      for (std::uint32_t frame = 0; frame <= kNbrFrames; ++frame) {
        SCOPED_TRACE(std::to_string(framesPerStep) + " " + std::to_string(frame));
        EXPECT_EQ(totals[0].garbage()[frame], total);
        EXPECT_EQ(totals[1].garbage()[frame], totals[1].garbage()[0] - total);
        if (frame < kNbrFrames) total += matrix[frame][2];
      }
      EXPECT_EQ(totals[1].garbage()[0], total);
    }
  }
}

// Behind the wake-up word "#" is heard, which may be another phone than the pause.
TEST_F(FstSearchTest, WakeUpWordsEndInSilence) {
  spec_.AddWakeUpSymbols();
  for (const PhoneId pause : {8, 5}) {
    SCOPED_TRACE(pause);
    spec_.pausePhone = pause;
    model_ = authoring::LoadModel(spec_);
    const auto grammar =
        NewRef<LayeredFstContext>(model_, WuwType{WuwType::BeforePause}, std::nullopt, "my");
    const std::string_view phrases[] = {"t.e_l"};
    const WuwPhrases words{phrases, {}};
    grammar->QueryInterface<ICtxWuw>()->AddWords(&words);
    ASSERT_EQ(grammar->Config().GetParam(ZR_CTX_PARAM_MAXDURATION), 800u);
    for (const std::uint32_t nbrSilent : {79u, 81u}) {
      MatrixScores::Matrix matrix = Say("tel", 4);
      const MatrixScores::Matrix silence = Say("#", nbrSilent);
      matrix.insert(matrix.end(), silence.begin(), silence.end());
      MatrixScores scores(matrix);
      const auto search = factory_.CreateDecoder(SetupFor(grammar, scores));
      testing::Decode(*search, scores);
      EXPECT_EQ(search->IsFinished(), nbrSilent > 80);
    }
  }
}

// Silence counts from where a sentence is complete, and anew when somebody goes on.
TEST_F(FstSearchTest, EndsWhenEnoughSilenceFollowsASentence) {
  constexpr std::uint32_t kNever = 1000;
  const auto grammar = MakeGrammar({"one", "one two", "cat tall"});
  grammar->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 120);
  for (const std::uint32_t space : {FSTSEARCH_DEFAULT, FSTSEARCH_TWOFRAME, FSTSEARCH_HASH}) {
    grammar->Config().SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, space);
    MatrixScores scores(Say("#", 1));
    const auto search = factory_.CreateDecoder(SetupFor(grammar, scores));
    for (const auto& [said, nbrFrames] : {std::pair("on#####", 4 * 2 + 12u),
                                          {"on##to#####", 4 * 6 + 12},
                                          {"kat#####", kNever},
                                          {"kat#####tal####", 4 * 11 + 12}}) {
      SCOPED_TRACE(said);
      scores = MatrixScores(Say(said, 4));
      search->Start(0);
      EXPECT_FALSE(search->IsFinished());
      std::uint32_t end = kNever;
      testing::ForEachStep(scores, search->GetNbrFramesPerStep(), false, [&](std::uint32_t step) {
        search->ProcessFrame();
        if (search->IsFinished()) end = std::min(end, (step + 1) * search->GetNbrFramesPerStep());
      });
      EXPECT_EQ(end, nbrFrames) << space;
    }
    // Or there is no limit.
    grammar->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 0);
    testing::Decode(*search, scores);
    EXPECT_FALSE(search->IsFinished());
    grammar->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 120);
  }
}

// However long frames are, a search hears one at least.
TEST_F(FstSearchTest, NoLimitIsShorterThanAFrame) {
  const auto grammar = MakeGrammar({"one"});
  grammar->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 10);
  MatrixScores scores(Say("on#", 1));
  DecoderSetup setup = SetupFor(grammar, scores);
  setup.audioType = AudioType();
  setup.audioType.SetPCM16(16000, 30);
  const auto search = factory_.CreateDecoder(setup);
  search->Start(0);
  EXPECT_FALSE(search->IsFinished());
  testing::Decode(*search, scores);
  EXPECT_TRUE(search->IsFinished());
}

// Also when a search ends before it has begun.
TEST_F(FstSearchTest, LeavesTheGrammarToItsHost) {
  for (const bool hasBegun : {false, true}) {
    const auto grammar = MakeGrammar({"one cat"});
    MatrixScores scores(Say("#", 1));
    const auto search = factory_.CreateDecoder(SetupFor(grammar, scores));
    search->Start(0);
    if (hasBegun) {
      testing::Decode(*search, scores);
      EXPECT_THROW(grammar->SetFst(nullptr), StateError);
    }
    search->ReleaseSearchData();
    search->Finish();
    grammar->SetSyntaxFst(nullptr, nullptr);
    EXPECT_THROW(grammar->FetchSearchFst(), StateError) << "nothing is left of the old one";
  }
}

// Though the grammar takes it.
TEST_F(FstSearchTest, SilenceIsNoSentence) {
  model_ = testing::LetterModel();
  spec_.phones.clear();
  for (const char letter : std::string(".abcdefghijklmnopqrstuvwxyz")) {
    spec_.phones.emplace_back(1, letter);
  }
  testing::GrammarData data;
  for (fst::StateId id = 0; id != 3; ++id) {
    data.fst.AddState(id, fst::FSTFlagStateIsTagged | fst::FSTFlagStateIsFinal);
  }
  data.fst.SetInitialState(0);
  data.AddWord("?");
  data.AddWordArc(0, data.AddWord("yes"), 1);
  data.AddWordArc(0, data.AddWord("yet"), 2);
  const auto grammar =
      testing::LoadGrammar(testing::StoreGrammar(std::move(data), testing::Form::Words));
  for (const ParamValue isSinglePass : {1u, 0u}) {
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
    const auto words = Recognise(*grammar, Say("..yes..", 4));
    ASSERT_EQ(words->GetNbrHypotheses(), 2u) << "which end in different states";
    EXPECT_EQ(words->FetchHypothesisText(0), "yes");
    // In bad silence, something might have been said.
    const auto result = Recognise(*grammar, Say("......", 4));
    for (std::size_t n = 0; result && n != result->GetNbrHypotheses(); ++n) {
      EXPECT_FALSE(result->BorrowHypothesis(n).items.empty());
    }
  }
}

// From the hypothesis back to the sound: which state each frame was in.
TEST_F(FstSearchTest, AlignsWhatItHeard) {
  const std::string said = "##to#kat##";
  for (const bool knowsFrames : {false, true}) {
    SCOPED_TRACE(knowsFrames);
    const auto grammar = MakeGrammar({"one cat", "two cat"});
    if (knowsFrames) {
      grammar->Config().SetParam(ZR_FSTCTX_PRIVPARAM_GUESTSEARCHSPACE, FSTSEARCH_HASH);
      grammar->Config().SetParam(ZR_CTX_PRIVPARAM_ALIGNMENT, 1);
    }
    const auto heard = Recognise(*grammar, Say(said, 4));
    ASSERT_TRUE(heard);
    const NBestHypothesis& best = heard->BorrowHypothesis(0);
    // Each word begins with the pause before it.
    EXPECT_EQ(best.items[0].states.size(), knowsFrames ? 1u + 8u : 1u + 2u);

    MatrixScores scores(Say(said, 4));
    const Ref<ICtx> words = factory_.CreateAlignmentContext(model_, best);
    const auto search = factory_.CreateDecoder(SetupFor(words, scores));
    testing::Decode(*search, scores);
    const Ref<IResult> result = factory_.CreateResultBuilder(words->GetKind(), ResultType::Tag)
                                    ->Build(*search, 1, kNoFrame);
    std::uint32_t frame = 0;
    for (const TagRecord& record : result->As<ITagResult>()->BorrowHypothesis(0)) {
      if (record.type != TagType::State) continue;
      for (; frame < record.endFrame; ++frame) {
        EXPECT_EQ(record.value, UnitOf(said[frame / 4])) << frame;
      }
    }
    EXPECT_EQ(frame, 4 * said.size());
  }
}

// A grammar as hosts have them: stored, with rules and tags. The outermost rule names a sentence;
// one without a rule has the name of the first.
TEST_F(FstSearchTest, NamesRulesAndTagsOfAStoredGrammar) {
  constexpr fst::Label kOrder = 0x40000001;
  constexpr fst::Label kDish = 0x40000002;
  constexpr fst::Label kDrink = 0x40000003;
  const auto makeData = [&] {
    testing::GrammarData data;
    for (fst::StateId id = 0; id < 8; ++id) {
      data.fst.AddState(
          id, fst::FSTFlagStateIsTagged | (id == 5 || id == 7 ? fst::FSTFlagStateIsFinal : 0));
    }
    data.fst.SetInitialState(0);
    data.AddWord("?");
    data.AddEpsilon(0, 1, kOrder);
    data.AddEpsilon(1, 6, kDrink);
    data.AddWordArc(6, data.AddWord("bring", 11), 2);
    data.AddEpsilon(2, 3, kDish);
    data.AddWordArc(3, data.AddWord("hot", 12), 3);
    data.AddWordArc(3, data.AddWord("milk", 13), 4);
    data.AddEpsilon(4, 5, kDish);
    data.AddWordArc(0, data.AddWord("stop", 14), 7);
    data.extInfo->AddRule(kOrder, "order", 1);
    data.extInfo->AddRule(kDrink, "drink", 6);
    data.extInfo->AddTag(kDish, "dish", {0, 77});
    return data;
  };
  model_ = testing::LetterModel();
  spec_.phones.clear();
  for (const char letter : std::string(".abcdefghijklmnopqrstuvwxyz")) {
    spec_.phones.emplace_back(1, letter);
  }
  ASSERT_EQ(UnitOf('t'), testing::UnitOf('t'));
  for (const testing::Form form :
       {testing::Form::Words, testing::Form::Compiled, testing::Form::Packed}) {
    const std::vector<std::byte> stored = testing::StoreGrammar(makeData(), form);
    const auto grammar = testing::LoadGrammar(stored);
    for (const ParamValue isSinglePass : {1u, 0u}) {
      SCOPED_TRACE(static_cast<int>(form) * 10 + static_cast<int>(isSinglePass));
      grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
      const auto result = Recognise(*grammar, Say("..bringhotmilk.", 2));
      ASSERT_TRUE(result);
      const std::string text = Describe(*result);
      EXPECT_EQ(text.substr(0, text.find('|')),
                "order: bring/11[4,14) tag dish/77[14,14) hot/12[14,20) milk/13[20,28) "
                "tag dish/77[28,28) 600 10000 ");
      EXPECT_EQ(Recognise(*grammar, Say("..stop.", 2))->BorrowHypothesis(0).startRule, "order");
    }
  }
}

// Everything that a grammar accepts is heard when somebody says it, whatever was done to it.
TEST_F(FstSearchTest, HearsWhatAGrammarHasBecome) {
  model_ = testing::LetterModel();
  spec_.phones.clear();
  for (const char letter : std::string(".abcdefghijklmnopqrstuvwxyz0123456789")) {
    spec_.phones.emplace_back(1, letter);
  }
  fst::TestRandom random(5);
  for (const testing::Form form :
       {testing::Form::Words, testing::Form::Compiled, testing::Form::Packed}) {
    const std::vector<std::byte> stored =
        testing::StoreGrammar(testing::FullGrammar({{0, 1, 2, 0}, {1, 1, 1, 1}}), form);
    const auto grammar = testing::LoadGrammar(stored);
    const auto check = [&](const char* change) {
      std::size_t nbrPhrases = 0;
      for (const testing::Phrase& phrase : testing::PhrasesOf(*grammar)) {
        std::string said = ".";
        std::string words;
        for (const std::string& word : phrase.words) {
          if (word[0] == '<') continue;
          const std::string text = word.substr(0, word.find('='));
          said += text + ".";
          words += text + " ";
        }
        for (const ParamValue isSinglePass : {1u, 0u}) {
          grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
          const auto result = Recognise(*grammar, Say(said, 4));
          ASSERT_TRUE(result);
          std::string heard;
          for (const NBestItem& item : result->BorrowHypothesis(0).items) {
            if (item.kind == ItemKind::Word) heard += item.text.value_or("?") + " ";
          }
          EXPECT_EQ(heard, words) << change << ' ' << static_cast<int>(form) << isSinglePass;
          // Nobody has to speak in the silence.
          EXPECT_EQ(result->BorrowHypothesis(0).score, 4 * kGood * said.size()) << change;
        }
        ++nbrPhrases;
      }
      EXPECT_GT(nbrPhrases, 1u) << change;
    };
    const auto guest = testing::LoadGrammar(
        testing::StoreGrammar(testing::ListGrammar(random, "tag"), testing::Form::Words));
    grammar->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
    check("slot");
    grammar->QueryInterface<ICtxRuleActivation>()->DeactivateRule("bye");
    grammar->QueryInterface<ICtxGuestMerge>()->AddGuest(guest, 0);
    check("merged");
    grammar->QueryInterface<ICtxFieldActivation>()->ActivateField("F1", "F2", FieldStatus::Open);
    check("fields");
  }
}

// With the pause before it, the second word has eight states. The first one has seven, and the last
// one is short.
TEST_F(FstSearchTest, TellsHowSureLongWordsAre) {
  const auto grammar = authoring::MakeGrammar(
      model_, {.words = {{"six", {"tonesa"}}, {"seven", {"lakesto"}}, {"two", {"on"}}},
               .phrases = {"six seven two"}});
  MatrixScores::Matrix matrix = Say("#tonesa#lakesto#on#", 4);
  for (std::size_t frame = 0; frame != matrix.size(); ++frame) {
    for (std::size_t i = 0; i != matrix[frame].size(); ++i) {
      if (i < model_->GetHeader().nbrGroupStates) {
        matrix[frame][i] = kGood + 5;
      } else if (frame < 4 * 7 || frame >= 4 * 16) {
        matrix[frame][i] = static_cast<Score>(matrix[frame][i] + 3);
      }
    }
  }
  const auto result = Recognise(*grammar, matrix);
  ASSERT_TRUE(result);
  const NBestHypothesis& best = result->BorrowHypothesis(0);
  ASSERT_EQ(best.items.size(), 3u);
  EXPECT_EQ(best.items[0].states.size(), 7u);
  EXPECT_EQ(best.items[1].states.size(), 8u);
  EXPECT_LT(best.items[0].conf, best.items[1].conf);
  EXPECT_LT(best.items[2].conf, best.items[1].conf);
  EXPECT_LT(best.items[1].conf, 10000u);
  EXPECT_EQ(best.minLongWordConf, best.items[1].conf);
}

// A tag is worth what its words are, also when it stands in another one and comes more than once:
//
//   <dish> <name> hot </name> </dish> <dish> <name> milk </name> </dish>
TEST_F(FstSearchTest, JudgesTagsByTheirWords) {
  constexpr fst::Label kDish = 0x40000002;
  constexpr fst::Label kName = 0x40000003;
  testing::GrammarData data;
  for (fst::StateId id = 0; id <= 10; ++id) {
    data.fst.AddState(id, fst::FSTFlagStateIsTagged | (id == 10 ? fst::FSTFlagStateIsFinal : 0));
  }
  data.fst.SetInitialState(0);
  data.AddWord("?");
  fst::StateId state = 0;
  for (const char* const word : {"hot", "milk"}) {
    for (const fst::Label tag : {kDish, kName}) data.AddEpsilon(state, state + 1, tag), ++state;
    data.AddWordArc(state, data.AddWord(word), state + 1);
    ++state;
    for (const fst::Label tag : {kName, kDish}) data.AddEpsilon(state, state + 1, tag), ++state;
  }
  data.extInfo->AddTag(kDish, "dish", {0, 77});
  data.extInfo->AddTag(kName, "name", {0, 78});
  model_ = testing::LetterModel();
  spec_.phones.clear();
  for (const char letter : std::string(".abcdefghijklmnopqrstuvwxyz")) {
    spec_.phones.emplace_back(1, letter);
  }
  MatrixScores::Matrix matrix = Say("..hot..milk.", 4);
  for (std::vector<Score>& row : matrix) {
    std::fill_n(row.begin(), model_->GetHeader().nbrGroupStates, Score{kGood + 5});
  }
  const std::vector<std::byte> stored = testing::StoreGrammar(data, testing::Form::Words);
  const auto grammar = testing::LoadGrammar(stored);
  const auto result = Recognise(*grammar, matrix);
  ASSERT_TRUE(result);
  const std::vector<NBestItem>& items = result->BorrowHypothesis(0).items;
  ASSERT_EQ(items.size(), 10u);
  // Where speech between the words doesn't count, the silence round them does.
  grammar->Config().SetParam(kMarksSpeech, 0);
  const auto other = Recognise(*grammar, matrix);
  ASSERT_TRUE(other);
  const std::vector<NBestItem>& otherItems = other->BorrowHypothesis(0).items;
  ASSERT_EQ(otherItems.size(), 10u);
  const std::vector<std::uint32_t>& totals =
      result->FindFrameScores(RESULT_FRAMESCORES_GARBAGE)->scores;
  const auto nbrFrames = static_cast<std::uint32_t>(matrix.size());
  for (const std::size_t word : {2, 7}) {
    EXPECT_LT(items[word].conf, 10000u);
    const std::uint32_t begin = items[word].beginFrame, end = items[word].endFrame;
    const std::uint32_t conf = Confidence_OfWord(
        {.score = items[word].score,
         .first = begin,
         .end = end,
         .frames = end - begin,
         .before = begin - (word == 2 ? 0 : items[2].endFrame),
         .after = (word == 2 ? items[7].beginFrame : nbrFrames) - end,
         .garbage = totals[end] - totals[begin]},
        model_->GetHeader().scoreShift, model_->GetHeader().confidenceScale, totals, totals);
    for (std::size_t i = word - 2; i <= word + 2; ++i) {
      SCOPED_TRACE(i);
      EXPECT_TRUE(i == word || otherItems[i].conf == conf) << otherItems[i].conf << ' ' << conf;
      EXPECT_EQ(items[i].conf, items[word].conf);
      EXPECT_EQ(items[i].score, items[word].score);
      EXPECT_EQ(items[i].beginFrame, i <= word ? items[word].beginFrame : items[word].endFrame);
      EXPECT_EQ(items[i].endFrame, i < word ? items[word].beginFrame : items[word].endFrame);
    }
  }
}

}  // namespace
}  // namespace tessal

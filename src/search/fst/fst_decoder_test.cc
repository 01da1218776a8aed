#include "search/fst/fst_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "context/fst_context.h"
#include "result/n_best_result.h"
#include "search/search_factory.h"
#include "testing/full_grammar.h"
#include "testing/grammar_builder.h"
#include "testing/matrix_scores.h"
#include "testing/model_builder.h"

namespace tessal {
namespace {

using testing::MatrixScores;

constexpr Score kGood = 20;
constexpr Score kBad = 300;

// A model in which each phone has a unit of its own, and grammars of its words.
class FstSearchTest : public ::testing::Test {
 protected:
  void SetUp() override {
    spec_.phones = {"a", "e", "k", "l", "n", "o", "s", "t", "#"};
    spec_.nbrDirectStates = 9;
    random_.FillIn(spec_);
    spec_.type = type_;
    model_ = testing::LoadModel(spec_);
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
    return testing::MakeGrammar(model_, {.words = {{"one", {"on"}, 101},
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
    FrameArray frames(1, std::pmr::new_delete_resource());
    for (std::size_t i = 0; i < matrix.size(); ++i) *frames.Append() = std::byte{0};
    DecoderSetup setup;
    setup.context = Ref<ICtx>(&context);
    setup.scores = &scores;
    setup.frames = &frames;
    setup.audioType.SetPCM16(16000, 10);
    const auto first = factory_.CreateDecoder(setup);
    testing::Decode(*first, scores, context.GetDecodingStrategy() != 0);
    std::unique_ptr<IDecoder> second;
    if (context.Config().GetParam(ZR_CTX_PRIVPARAM_SINGLEPASS) == 0) {
      setup.context =
          factory_.CreateSecondPassBuilder(context.GetKind())->Build(*first, 5, kNoFrame);
      if (!setup.context) return nullptr;
      setup.context->Config().UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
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

  testing::ModelSpec spec_;
  std::uint16_t type_ = 0;
  testing::RandomMixtures random_{1, 9, 1, 24};
  Ref<AcMod> model_;
  SearchFactory factory_;
};

TEST_F(FstSearchTest, HearsAPhraseInOnePassAndInTwo) {
  const auto grammar = MakeGrammar({"one cat", "two cat", "ten tall"});
  for (const ParamValue isSinglePass : {1u, 0u}) {
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, isSinglePass);
    const auto result = Recognise(*grammar, Say("##to#kat##", 4));
    ASSERT_TRUE(result);
    EXPECT_EQ(Describe(*result),
              "two/102[8,16) cat/200[20,32) 800 10000 | one/101[12,17) cat/200[20,32) 2200 10000");
  }
}

// A grammar as hosts have them: stored, with rules and tags.
TEST_F(FstSearchTest, NamesRulesAndTagsOfAStoredGrammar) {
  constexpr fst::Label kOrder = 0x40000001;
  constexpr fst::Label kDish = 0x40000002;
  const auto makeData = [&] {
    testing::GrammarData data;
    for (fst::StateId id = 0; id < 8; ++id) {
      data.fst.AddState(
          id, fst::FSTFlagStateIsTagged | (id == 5 || id == 7 ? fst::FSTFlagStateIsFinal : 0));
    }
    data.fst.SetInitialState(0);
    data.AddWord("?");
    data.AddEpsilon(0, 1, kOrder);
    data.AddWordArc(1, data.AddWord("bring", 11), 2);
    data.AddEpsilon(2, 3, kDish);
    data.AddWordArc(3, data.AddWord("hot", 12), 3);
    data.AddWordArc(3, data.AddWord("milk", 13), 4);
    data.AddEpsilon(4, 5, kDish);
    data.AddWordArc(0, data.AddWord("stop", 14), 7);
    data.extInfo->AddRule(kOrder, "order", 1);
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
    }
  }
}

}  // namespace
}  // namespace tessal

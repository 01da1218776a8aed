#include "tessal/search/spelling/two_ctx_decoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/distance/utterance/confidence.h"
#include "tessal/platform/error.h"
#include "tessal/search/search_factory.h"
#include "tessal/search/spelling/wrapped_lex_tree_context.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/spelled_letters.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using testing::MatrixScores;
using testing::Sound;

Ref<WrappedLexTreeContext> MakeLetters(const Ref<AcMod>& model) {
  const authoring::GrammarSpec spec{
      .words = {{"A", {"a"}, 10}, {"B", {"b"}, 20}, {"C", {"c"}, 30}, {"D", {"d"}, 40}},
      .phrases = {"A", "B", "C", "D"},
      .isLoop = true};
  return NewRef<WrappedLexTreeContext>(authoring::MakeLexTree(model, spec));
}

// As a recogniser does it, in two passes.
Ref<SpelledLettersResult> Hear(ICtx& context, MatrixScores& scores) {
  DecoderSetup setup = testing::SetupFor(Ref<ICtx>(&context), scores);
  SearchFactory factory;
  std::unique_ptr<IDecoder> search = factory.CreateDecoder(setup);
  EXPECT_EQ(search->BorrowContext(), &context);
  testing::Decode(*search, scores);
  const std::uint32_t count = context.Config().GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS);
  setup.context =
      factory.CreateSecondPassBuilder(context.GetKind())->Build(*search, count, kNoFrame);
  search->ReleaseSearchData();
  // Places are those of the letters that the tree has now.
  LexTreeContext& tree = context.QueryInterface<WrappedLexTreeContext>()->GetEmbeddedCtx();
  EXPECT_THROW(tree.DeactivateAllRules(), StateError);
  search = factory.CreateDecoder(setup);
  testing::Decode(*search, scores);
  const auto type = static_cast<ResultType>(context.Config().GetParam(ZR_CTX_PRIVPARAM_RESULTTYPE));
  const Ref<IResult> result =
      factory.CreateResultBuilder(CTXKIND_TWOCTX, type)->Build(*search, 1, kNoFrame);
  return Ref<SpelledLettersResult>(result->As<SpelledLettersResult>());
}

std::vector<std::string> TextsOf(const LetterSegment& segment) {
  std::vector<std::string> texts;
  for (const SpelledLetter& letter : segment.letters) texts.push_back(letter.text);
  return texts;
}

// With alternatives, a letter twice, pauses and none, and one that ends with the sound.
TEST(TwoCtxDPTest, DecidesEachLetterOfASpelling) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcd");
  const Ref<WrappedLexTreeContext> letters = MakeLetters(model);
  MatrixScores scores(testing::ToScores(*model, {{10, {{'.', 20}}},
                                                 {20, {{'b', 20}, {'c', 30}, {'a', 50}}},
                                                 {10, {{'.', 20}}},
                                                 {25, {{'a', 20}, {'d', 25}}},
                                                 {20, {{'d', 20}, {'b', 40}}},
                                                 {10, {{'.', 20}}},
                                                 {20, {{'d', 20}, {'a', 21}}}}));
  const Ref<SpelledLettersResult> result = Hear(*letters, scores);
  ASSERT_TRUE(result->IsFinalized());
  EXPECT_EQ(result->BorrowCtx(), letters.get());
  EXPECT_EQ(result->GetScale(), LetterScale::Cost);
  const std::span<const LetterSegment> segments = result->BorrowSegments();
  ASSERT_EQ(segments.size(), 4u);
  EXPECT_THAT(TextsOf(segments[0]), ElementsAre("B", "C", "A", "D"));
  EXPECT_THAT(TextsOf(segments[1]), ElementsAre("A", "D"));
  EXPECT_THAT(TextsOf(segments[2]), ElementsAre("D", "B", "A", "C"));
  EXPECT_THAT(TextsOf(segments[3]), ElementsAre("D", "A", "B", "C"));
  // The pause behind a letter is its own.
  const LetterPlace places[] = {{10, 40}, {40, 65}, {65, 95}, {95, 115}};
  for (std::size_t i = 0; i != 4; ++i) {
    EXPECT_EQ((LetterPlace{segments[i].begin, segments[i].end}), places[i]);
  }
  // Where all agreed about the place, letters are weighed against silence there.
  std::vector<std::uint32_t> letterScores, costs;
  for (const SpelledLetter& letter : segments[1].letters) {
    letterScores.push_back(letter.score);
    costs.push_back(letter.normalizedScore);
  }
  EXPECT_EQ(costs, LetterCosts(letterScores, 25 * 150));
  EXPECT_EQ(segments[0].letters[1].id, 30u);
  EXPECT_EQ(segments[0].letters[1].score, 20u * 30 + 10 * 20);
  EXPECT_EQ(result->GetScore(), 20u * scores.nbrFrames());
  EXPECT_GT(result->GetInfo(), 9900u);
}

TEST(TwoCtxDPTest, IsAsSureWhateverWordsCost) {
  constexpr std::uint16_t kShift = 1;  // of scores in results
  std::set<std::pair<std::uint32_t, std::uint32_t>> found;
  for (const std::uint16_t wordPenalty : {0, 200}) {
    const Ref<AcMod> model = testing::LoadNeighbourModel("abcd", wordPenalty, kShift);
    const MatrixScores::Matrix matrix = testing::ToScores(
        *model, {{10, {{'.', 20}}}, {40, {{'b', 120}}}, {40, {{'a', 130}}}, {10, {{'.', 20}}}});
    MatrixScores scores(matrix);
    const Ref<SpelledLettersResult> result = Hear(*MakeLetters(model), scores);
    // In the place of the first letter, silence scores as badly as the other letters. Where words
    // cost nothing, they are compared in more places.
    ASSERT_EQ(result->BorrowSegments().size(), 2u);
    std::vector<std::uint32_t> letterScores, costs;
    for (const SpelledLetter& letter : result->BorrowSegments()[0].letters) {
      letterScores.push_back(letter.score);
      costs.push_back(letter.normalizedScore);
    }
    EXPECT_TRUE(wordPenalty == 0 || costs == LetterCosts(letterScores, 40 * 150 << kShift));
    // The silence before the first letter isn't a part of them. Its last frame counts for nothing.
    const AcModHeader& header = model->GetHeader();
    std::vector<std::uint32_t> silence = {0}, garbage = {0};
    for (const std::vector<Score>& row : matrix) {
      silence.push_back(silence.back() + row[header.silenceState]);
      garbage.push_back(garbage.back() + row[header.garbageState]);
    }
    EXPECT_EQ(result->GetInfo(),
              Confidence_OfWordInContext({.score = result->GetScore(),
                                          .frames = 100,
                                          .garbage = garbage[100],
                                          .before = 10,
                                          .outerScore = 9 * 20},
                                         header.scoreShift, header.confidenceScale, silence,
                                         garbage, 100));
    found.emplace(result->GetInfo(), result->GetScore());
  }
  EXPECT_EQ(found.size(), 1u);
  EXPECT_GT(found.begin()->first, 0u);
  EXPECT_LT(found.begin()->first, 9900u);
}

// Between two utterances, in the tree.
TEST(TwoCtxDPTest, DecidesAmongTheLettersAsTheyAreNow) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcd");
  const Ref<WrappedLexTreeContext> letters = MakeLetters(model);
  LexTreeContext& tree = letters->GetEmbeddedCtx();
  const RuleDef rule{"grammar", "phrases"};
  const auto hear = [&] {
    MatrixScores scores(testing::ToScores(
        *model, {{10, {{'.', 20}}}, {20, {{'b', 20}, {'c', 30}, {'a', 50}}}, {10, {{'.', 20}}}}));
    return TextsOf(Hear(*letters, scores)->BorrowSegments()[0]);
  };
  EXPECT_THAT(hear(), ElementsAre("B", "C", "A", "D"));
  const LexTreeWord removed{"B", 20, {}};
  EXPECT_EQ(tree.RemoveWords(rule, std::span(&removed, 1), false), 1u);
  EXPECT_THAT(hear(), ElementsAre("C", "A", "D"));
  const TranscriptionItem item{TranscriptionType::Text, "b", {}};
  const LexTreeWord added{"Beta", 50, std::span(&item, 1)};
  ASSERT_TRUE(tree.AddWords(rule, std::span(&added, 1)).complete);
  EXPECT_THAT(hear(), ElementsAre("Beta", "C", "A", "D"));
}

TEST(TwoCtxDPTest, HearsNothingInSilence) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcd");
  const Ref<WrappedLexTreeContext> letters = MakeLetters(model);
  // Too short for a letter.
  MatrixScores scores(testing::ToScores(*model, {{30, {{'.', 20}}}, {8, {{'a', 20}}}}));
  const Ref<SpelledLettersResult> result = Hear(*letters, scores);
  EXPECT_TRUE(result->IsFinalized());
  EXPECT_TRUE(result->BorrowSegments().empty());
}

// Against the formula in floating point. Scores are weighed in steps of 8.
TEST(TwoCtxDPTest, WeighsLettersBesideEachOther) {
  const std::pair<std::vector<std::uint32_t>, std::uint32_t> cases[] = {
      {{500}, 4'000'000'000},
      {{500}, 500},
      {{500}, 100},
      {{1000, 1000, 1000, 1200, 2024, 3500}, 1100},
      {{0, 10, 70'000, 4'000'000'000}, 66'000},
      // The best twenty decide.
      {{100, 110, 120, 130, 140, 150, 160, 170, 180, 190, 200, 210, 220,
        230, 240, 250, 260, 270, 280, 290, 300, 310, 320, 330, 340},
       200}};
  for (const auto& [scores, silence] : cases) {
    std::set<std::uint32_t> different(scores.begin(), scores.end());
    if (different.size() > 20) different.erase(std::next(different.begin(), 20), different.end());
    const double best = std::min(scores.front(), silence);
    const auto weightOf = [&](double score) { return std::exp((best - score) / 1000); };
    double sum = weightOf(silence);
    for (const std::uint32_t score : different) sum += weightOf(score);
    const std::vector<std::uint32_t> costs = LetterCosts(scores, silence);
    ASSERT_EQ(costs.size(), scores.size());
    for (std::size_t i = 0; i != scores.size(); ++i) {
      const double part = weightOf(scores[i]) / sum;
      EXPECT_NEAR(costs[i], part > 0.001 ? -868 * std::log(part) : 6000, 12) << scores[i];
    }
  }
}

}  // namespace
}  // namespace tessal

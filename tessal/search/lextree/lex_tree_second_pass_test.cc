/*
 * Checks the second search on small grammars and made-up scores. One test hears sentences with and
 * without pauses for each kind of tree; the other follows who holds the tree while a second
 * grammar lives.
 */
#include "tessal/search/lextree/lex_tree_second_pass.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/hear.h"
#include "tessal/testing/neighbour_model.h"

namespace tessal {
namespace {

using testing::Hear;
using testing::Heard;
using testing::kGood;
using testing::Say;

// The tree knows its phones among those of a word at best. The second search hears everything as it
// was said.
TEST(LexTreeSecondPassTest, HearsWordsBesideEachOther) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdefgh");
  const authoring::GrammarSpec spec{
      .words = {{"one", {"a b c", "a b"}},
                {"two", {"d e"}},
                {"three", {"f", "g h"}},
                {"four", {"d a f"}}},
      .phrases = {"one two", "one", "two three", "four", "one two one"}};
  // Each # is a pause and each blank a join without one, so most sentences with two words come
  // both ways. "ab" begins "abc", and "two" and "four" both begin with d.
  const std::pair<const char*, const char*> sentences[] = {
      {"#abc#", "one"},        {"#ab#", "one"},
      {"#abc#de#", "one two"}, {"#abc de#", "one two"},
      {"#ab#de#", "one two"},  {"#de gh#", "two three"},
      {"#de#f#", "two three"}, {"#ab de abc#", "one two one"},
      {"#daf#", "four"}};
  for (std::uint16_t treeType = 0; treeType < 7; ++treeType) {
    const Ref<LexTreeContext> ctx = authoring::MakeLexTree(model, spec, treeType);
    for (const auto& [said, words] : sentences) {
      SCOPED_TRACE(std::to_string(treeType) + said);
      testing::MatrixScores scores(Say(*model, said));
      // The cost has to be kGood for each frame too: the right words at another cost fail.
      EXPECT_EQ(Hear(*ctx, scores, true), (Heard{words, kGood * scores.nbrFrames()}));
    }
  }
}

// Its words are those of the tree, which stays as it is until the second search is over.
TEST(LexTreeSecondPassTest, KeepsTheTreeAsItIs) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("ab");
  const Ref<LexTreeContext> ctx =
      authoring::MakeLexTree(model, {.words = {{"one", {"ab"}}}, .phrases = {"one"}});
  testing::MatrixScores scores(Say(*model, "#ab#"));
  SearchFactory factory;
  const auto search = factory.CreateDecoder(testing::SetupFor(ctx, scores));
  testing::Decode(*search, scores);
  Ref<ICtx> second = factory.CreateSecondPassBuilder(CTXKIND_LEXTREE)->Build(*search, 5, kNoFrame);
  ASSERT_TRUE(second);
  // Now that the first search has let go of its data, it is the second grammar that must keep the
  // rules from being changed.
  search->ReleaseSearchData();
  EXPECT_THROW(ctx->DeactivateAllRules(), StateError);
  // With its last reference gone, the same call has to succeed.
  second = nullptr;
  EXPECT_NO_THROW(ctx->DeactivateAllRules());
}

}  // namespace
}  // namespace tessal

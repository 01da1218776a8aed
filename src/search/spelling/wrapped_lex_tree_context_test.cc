/*
 * Wraps a small looping tree of three words, loads the result and checks the word-pair grammar
 * around it, the shared parameters, the loading rules and the handling of damaged bytes. The tests
 * start from the fixture's tree, which WrapLexTree turns into bytes and LoadWrappedLexTree into a
 * context.
 */
#include "search/spelling/wrapped_lex_tree_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/error.h"
#include "testing/neighbour_model.h"
#include "testing/spelled_letters.h"
#include "testing/word_list_builder.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;

class WrappedLexTreeContextTest : public ::testing::Test {
 protected:
  const Ref<AcMod> model_ = testing::LoadNeighbourModel("abcd");
  const Ref<LexTreeContext> tree_ = testing::MakeLexTree(
      model_, {.words = {{"A", {"a"}, 10}, {"B", {"b", "b a"}, 20}, {"C", {"c"}, 30}},
               .phrases = {"A", "B", "C"},
               .isLoop = true});
};

TEST_F(WrappedLexTreeContextTest, HasASmallGrammarOfOneLetter) {
  const auto stored = testing::WrapLexTree(*tree_);
  Ref<WrappedLexTreeContext> context = testing::LoadWrappedLexTree(stored, model_);
  // The same when it is saved and loaded once more.
  const auto again = testing::ArchiveToBytes(*context);
  for (int i = 0; i != 2; ++i) {
    const std::vector<WordPairContext::Word>& words = context->GetWordPairCtx().words();
    ASSERT_EQ(words.size(), 5u);
    // Word 0 leads to each of the three letters and these lead only to word 4, which ends the
    // utterance. So exactly one letter fits, although the tree itself is a loop.
    EXPECT_THAT(words[0].followers, ElementsAre(1, 2, 3));
    const char* const texts[] = {"A", "B", "C"};
    const WordNetwork& network = context->GetEmbeddedCtx().GetNetwork();
    for (std::size_t n = 1; n != 4; ++n) {
      EXPECT_EQ(context->FetchString(network.GetText(words[n].id)), texts[n - 1]);
      EXPECT_EQ(words[n].flags, 0x82u);
      // Only "B", at n == 2, was given two ways to say it.
      EXPECT_EQ(words[n].pronunciations.size(), n == 2 ? 2u : 1u);
      EXPECT_THAT(words[n].followers, ElementsAre(4));
    }
    EXPECT_EQ(words[4].flags, WordPairContext::kEndsUtterance);
    EXPECT_EQ(words[4].pronunciations, words[0].pronunciations);
    context = testing::LoadWrappedLexTree(again, model_);
  }
}

TEST_F(WrappedLexTreeContextTest, SharesItsParametersWithTheTree) {
  const auto context = testing::LoadWrappedLexTree(testing::WrapLexTree(*tree_), model_);
  context->Config().SetParam(ZR_CTX_PARAM_BEAM, 1234);
  // Set on the outer context and read from the embedded one: a copy of the parameters would still
  // show the old value.
  EXPECT_EQ(context->GetEmbeddedCtx().Config().GetParam(ZR_CTX_PARAM_BEAM), 1234u);
  EXPECT_EQ(context->Config().GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS), 100u);
  EXPECT_THROW(context->Config().SetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 5), ArgError);
}

TEST_F(WrappedLexTreeContextTest, IsLoadedOnce) {
  const auto context = testing::LoadWrappedLexTree(testing::WrapLexTree(*tree_), model_);
  context->LoadOnRecognizer();
  EXPECT_TRUE(context->GetEmbeddedCtx().IsLoadedOnRecognizer());
  // A second load is an error, not a no-op, and a loaded context can't be archived. Unloading
  // lifts the first ban, as the last load shows.
  EXPECT_THROW(context->LoadOnRecognizer(), ArgError);
  EXPECT_THROW(testing::ArchiveToBytes(*context), StateError);
  context->UnloadFromRecognizer();
  EXPECT_FALSE(context->GetEmbeddedCtx().IsLoadedOnRecognizer());
  context->LoadOnRecognizer();
}

// Cut or flipped anywhere, a stream gives a grammar or an error.
TEST_F(WrappedLexTreeContextTest, RefusesDamagedStreams) {
  const std::vector<std::byte> stored = testing::WrapLexTree(*tree_);
  const auto load = [&](std::vector<std::byte> bytes) {
    try {
      testing::LoadWrappedLexTree(std::move(bytes), model_);
    } catch (const Error&) {
    }
  };
  // Every seventh position is tried twice: at 14, first only bytes 0 to 13 are loaded, then the
  // whole stream with byte 14 changed. Position 0 gives the empty stream.
  for (std::size_t i = 0; i < stored.size(); i += 7) {
    load({stored.begin(), stored.begin() + static_cast<std::ptrdiff_t>(i)});
    std::vector<std::byte> flipped = stored;
    // XOR with a value other than zero changes the byte whatever it was. The load may still
    // succeed; only an exception that isn't an Error fails the test.
    flipped[i] ^= std::byte{0x55};
    load(std::move(flipped));
  }
}

}  // namespace
}  // namespace tessal

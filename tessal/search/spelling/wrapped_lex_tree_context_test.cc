#include "tessal/search/spelling/wrapped_lex_tree_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <string>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/neighbour_model.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;

class WrappedLexTreeContextTest : public ::testing::Test {
 protected:
  Ref<WrappedLexTreeContext> Load(std::span<const std::byte> stored) const {
    MemoryResource* const memory = std::pmr::new_delete_resource();
    CtxFactory factory;
    AddWrappedLexTreeContext(factory);
    const BlockStreamReader stream(OpenMemoryReader(stored, memory), memory);
    const Ref<ICtx> context = factory.Create(stream, model_);
    return Ref<WrappedLexTreeContext>(context->QueryInterface<WrappedLexTreeContext>());
  }

  const Ref<AcMod> model_ = testing::LoadNeighbourModel("abcd");
  const Ref<LexTreeContext> tree_ = authoring::MakeLexTree(
      model_, {.words = {{"A", {"a"}, 10}, {"B", {"b", "b a"}, 20}, {"C", {"c"}, 30}},
               .phrases = {"A", "B", "C"},
               .isLoop = true});
};

TEST_F(WrappedLexTreeContextTest, HasASmallGrammarOfOneLetter) {
  auto context = NewRef<WrappedLexTreeContext>(tree_);
  // The same when it is saved and loaded.
  const auto again = authoring::ArchiveToBytes(*context);
  for (int i = 0; i != 2; ++i) {
    const std::vector<WordPairContext::Word>& words = context->GetWordPairCtx().words();
    ASSERT_EQ(words.size(), 5u);
    EXPECT_THAT(words[0].followers, ElementsAre(1, 2, 3));
    const char* const texts[] = {"A", "B", "C"};
    const WordNetwork& network = context->GetEmbeddedCtx().GetNetwork();
    for (std::size_t n = 1; n != 4; ++n) {
      EXPECT_EQ(context->FetchString(network.GetText(words[n].id)), texts[n - 1]);
      EXPECT_EQ(words[n].flags, 0x82u);
      EXPECT_EQ(words[n].pronunciations.size(), n == 2 ? 2u : 1u);
      EXPECT_THAT(words[n].followers, ElementsAre(4));
    }
    EXPECT_EQ(words[4].flags, WordPairContext::kEndsUtterance);
    EXPECT_EQ(words[4].pronunciations, words[0].pronunciations);
    context = Load(again);
  }
}

// Those that can be heard, whichever grammars they came with.
TEST_F(WrappedLexTreeContextTest, HasTheLettersOfAllActiveRules) {
  const auto context = NewRef<WrappedLexTreeContext>(tree_);
  const auto others =
      NewRef<LexTreeContext>(model_, LexTreeSpec{"others", "letters", 0, true, true, true});
  const TranscriptionItem item{TranscriptionType::Text, "d", {}};
  others->AddWords({"others", "letters"}, std::vector<LexTreeWord>{{"D", 40, {&item, 1}}});
  const auto stored = authoring::ArchiveToBytes(*others);
  tree_->ApplyUpdate(OpenMemoryReader(stored, std::pmr::new_delete_resource()), nullptr);
  const auto listLetters = [&] {
    std::set<std::string> letters;
    for (const std::uint32_t word : context->GetWordPairCtx().words()[0].followers) {
      const std::uint32_t node = context->GetWordPairCtx().words()[word].id;
      letters.insert(*context->FetchString(tree_->GetNetwork().GetText(node)));
    }
    return letters;
  };
  EXPECT_THAT(listLetters(), ElementsAre("A", "B", "C", "D"));
  tree_->DeactivateRule({"grammar", "<start>"});
  EXPECT_THAT(listLetters(), ElementsAre("D"));
}

TEST_F(WrappedLexTreeContextTest, SharesItsParametersWithTheTree) {
  NewRef<WrappedLexTreeContext>(tree_);  // that of an earlier recogniser
  const auto context = NewRef<WrappedLexTreeContext>(tree_);
  context->Config().SetParam(ZR_CTX_PARAM_BEAM, 1234);
  EXPECT_EQ(context->GetEmbeddedCtx().Config().GetParam(ZR_CTX_PARAM_BEAM), 1234u);
  EXPECT_EQ(context->Config().GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS), 100u);
  EXPECT_THROW(context->Config().SetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 5), ArgError);
}

TEST_F(WrappedLexTreeContextTest, IsLoadedOnce) {
  const auto context = NewRef<WrappedLexTreeContext>(tree_);
  context->LoadOnRecognizer();
  EXPECT_TRUE(context->GetEmbeddedCtx().IsLoadedOnRecognizer());
  EXPECT_THROW(context->LoadOnRecognizer(), ArgError);
  EXPECT_THROW(authoring::ArchiveToBytes(*context), StateError);
  context->UnloadFromRecognizer();
  EXPECT_FALSE(context->GetEmbeddedCtx().IsLoadedOnRecognizer());
  context->LoadOnRecognizer();
}

// Every cut stream is refused. One that is otherwise damaged is too, or gives a grammar that can be
// saved and loaded again.
TEST_F(WrappedLexTreeContextTest, RefusesDamagedStreams) {
  const auto stored = authoring::ArchiveToBytes(*NewRef<WrappedLexTreeContext>(tree_));
  int nbrLoaded = 0;
  for (std::size_t i = 0; i < stored.size(); i += 7) {
    EXPECT_THROW(Load(std::span(stored).first(i)), Error) << i;
    std::vector<std::byte> flipped = stored;
    flipped[i] ^= std::byte{0x55};
    Ref<WrappedLexTreeContext> context;
    try {
      context = Load(flipped);
    } catch (const Error&) {
      continue;
    }
    EXPECT_NO_THROW(Load(authoring::ArchiveToBytes(*context))) << i;
    ++nbrLoaded;
  }
  EXPECT_GT(nbrLoaded, 10);
}

}  // namespace
}  // namespace tessal

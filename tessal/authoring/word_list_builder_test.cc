#include "tessal/authoring/word_list_builder.h"

#include <gtest/gtest.h>

#include "tessal/testing/neighbour_model.h"

namespace tessal::authoring {
namespace {

TEST(WordListBuilderTest, WordsAreTheListWhereThereAreNoPhrases) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("ab");
  GrammarSpec spec{{{"ann", {"a"}, 7}, {"bob", {"b"}}}, {}};
  const auto idsOf = [](const TreeContext& list) {
    const std::span<const std::uint32_t> ids = list.BorrowIdMap();
    return std::vector<std::uint32_t>(ids.begin(), ids.end());
  };
  const Ref<TreeContext> words = MakeWordList(model, spec);
  EXPECT_EQ(idsOf(*words), (std::vector<std::uint32_t>{7, 1}));
  const std::vector<WordTreeWay> ways = WaysOf(words->GetTree());
  ASSERT_EQ(ways.size(), 2u);
  EXPECT_EQ(ways[0].entries.size(), ways[1].entries.size());

  spec.phrases = {"bob ann"};
  const Ref<TreeContext> phrases = MakeWordList(model, spec);
  EXPECT_EQ(idsOf(*phrases), (std::vector<std::uint32_t>{1, 7}));
  EXPECT_EQ(WaysOf(phrases->GetTree()).size(), 1u);
}

}  // namespace
}  // namespace tessal::authoring

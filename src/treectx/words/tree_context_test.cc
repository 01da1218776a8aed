#include "treectx/words/tree_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/model_builder.h"
#include "testing/word_list_builder.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using testing::MakeWordList;
using testing::WaysOf;
using testing::WordTreeWay;

TEST(TreeContextTest, WordsAndPhrasesShareTheirBeginnings) {
  const testing::RandomMixtures mixtures(1, 8, 1, 24);
  testing::ModelSpec spec;
  spec.phones = {"a", "b", "c", "#"};
  spec.AddWakeUpSymbols();
  mixtures.FillIn(spec);
  const Ref<TreeContext> list =
      MakeWordList(testing::LoadModel(spec),
                   {{{"ab", {"a b", "a"}}, {"c", {"c", "c"}, 7}}, {"ab", "ab c", "c"}});
  EXPECT_EQ(list->GetNbrWords(), 4u);
  // The pause is the root's entry 0, then phones as they came.
  EXPECT_THAT(
      WaysOf(list->GetTree()),
      ElementsAre(WordTreeWay{{1}, {0}}, WordTreeWay{{1, 0, 3}, {1, 2}}, WordTreeWay{{1, 2}, {0}},
                  WordTreeWay{{1, 2, 0, 3}, {1, 2}}, WordTreeWay{{3}, {3}}));
  EXPECT_EQ(list->GetTree().nodes().GetNbrNodes(), 13u);
  EXPECT_EQ(list->FetchString(2), "c");
  EXPECT_EQ(list->GetUserId(2), (CtxUserId{0, 7}));
}

}  // namespace
}  // namespace tessal

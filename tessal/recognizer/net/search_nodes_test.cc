#include "tessal/recognizer/net/search_nodes.h"

#include <gtest/gtest.h>

#include <memory_resource>
#include <vector>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/recognizer/net/search_net.h"
#include "tessal/testing/ctx_double.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/scripted_searches.h"

namespace tessal {
namespace {

// A search for rows goes through all frames, too, but has no use for their scores.
TEST(SecondPassNodeTest, HasFramesScoredOnlyForSearchesThatListen) {
  constexpr std::uint32_t kNbrFrames = 20;
  for (const bool usesScores : {true, false}) {
    testing::MatrixScores scores(testing::MatrixScores::Matrix(kNbrFrames, std::vector<Score>(4)));
    FrameArray frames(8, std::pmr::new_delete_resource());
    for (std::uint32_t i = 0; i < kNbrFrames; ++i) std::fill_n(frames.Append(), 8, std::byte{0});
    const Ref<ICtx> context = NewRef<CtxDouble>();
    testing::ScriptedSearches searches;
    searches.scripts[context.get()] = {"rows", {.finishesAt = 1, .usesScores = usesScores}};
    NodeReports reports;
    SearchNetSetup setup;
    setup.services = &searches;
    setup.frames = &frames;
    setup.scores = &scores;
    setup.reports = &reports;
    SearchNet net(setup, false);

    const Ref<SearchNode> node = net.MakeSecondPassNode({context, {}}, kNbrFrames);
    for (std::uint32_t i = 0; i < kNbrFrames; ++i) {
      EXPECT_FALSE(node->IsFinished());
      node->Step();
    }
    EXPECT_TRUE(node->IsFinished());
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0].frame, kNbrFrames);
    EXPECT_EQ(scores.GetFrameIndex(), usesScores ? kNbrFrames - 1 : 0) << "the last one scored";
  }
}

TEST(ForwardNodeTest, NoLimitIsShorterThanAFrame) {
  FrameArray frames(8, std::pmr::new_delete_resource());
  const Ref<CtxDouble> context = NewRef<CtxDouble>();
  context->params().AddPublicParam(kMaxSearchMs, 10, ParameterCheck_NoCheck);
  testing::ScriptedSearches searches;
  searches.scripts[context.get()] = {"words", {.usesScores = false}};
  NodeReports reports;
  SearchNetSetup setup;
  setup.services = &searches;
  setup.frames = &frames;
  setup.decoderType.SetPCM16(16000, 30);
  setup.reports = &reports;
  SearchNet net(setup, false);
  const Ref<SearchNode> node = net.MakeContextNode(context);
  for (int i = 0; i < 5 && !node->IsFinished(); ++i) {
    std::fill_n(frames.Append(), 8, std::byte{0});
    node->Step();
  }
  // It is stopped behind the first frame, and notices it at the second one.
  EXPECT_EQ(searches.TakeLog(), "words.Start words.Frame*2 words.Finish words.Release");
}

}  // namespace
}  // namespace tessal

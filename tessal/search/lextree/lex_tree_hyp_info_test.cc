/*
 * Checks the completed hypotheses as text, for a new grammar and for the same one stored and
 * loaded again. Hear plays the part of the search: it follows the given words through the network,
 * reports their nodes as items and runs the transform. Describe then turns each item into a line
 * with its text, user id and times.
 */
#include "tessal/search/lextree/lex_tree_hyp_info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory_resource>
#include <string>
#include <vector>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/treectx/lextree/network_walk.h"

namespace tessal {
namespace {

using namespace authoring;
using namespace testing;
using ::testing::ElementsAre;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// As a search reports it: words are nodes, each a tenth of a second long.
NBestHypothesis Hear(LexTreeContext& ctx, const std::vector<std::string>& words) {
  const WordNetwork& network = ctx.GetNetwork();
  NetworkWalk walk(network);
  NBestHypothesis hypothesis;
  WordNetwork::NodeId at = network.GetStartNode();
  for (const std::string& text : words) {
    std::vector<WordNetwork::NodeId> followers;
    walk.FetchAllFollowers(at, followers);
    for (const WordNetwork::NodeId word : followers) {
      // If several followers have the text, the last one is taken. If none has it, the position
      // stays where it was.
      if (ctx.FetchString(network.GetText(word)) == text) at = word;
    }
    NBestItem item;
    item.label = at;
    // The third word runs from 200 to 300 ms, thus from frame 20 to 30.
    item.beginTimeMs = 100 * static_cast<std::uint32_t>(hypothesis.items.size());
    item.endTimeMs = item.beginTimeMs + 100;
    item.beginFrame = item.beginTimeMs / 10;
    item.endFrame = item.endTimeMs / 10;
    hypothesis.items.push_back(item);
  }
  LexTreeHypInfo(ctx).Transform(hypothesis);
  return hypothesis;
}

std::vector<std::string> Describe(const NBestHypothesis& hypothesis) {
  std::vector<std::string> items;
  for (const NBestItem& item : hypothesis.items) {
    EXPECT_EQ(item.beginFrame, item.beginTimeMs / 10);
    EXPECT_EQ(item.endFrame, item.endTimeMs / 10);
    const std::string text = item.text.value_or("-");
    // Markers stand in angle brackets. The id is shown as a signed number, so a missing one reads
    // -1.
    items.push_back((item.kind == ItemKind::Word ? text : '<' + text + '>') + ' ' +
                    std::to_string(static_cast<std::int32_t>(item.userId.low)) + ' ' +
                    std::to_string(item.beginTimeMs) + '-' + std::to_string(item.endTimeMs));
  }
  return items;
}

TEST(LexTreeHypInfoTest, NamesWordsAndTheRulesOnTheirWay) {
  // Only "fade" has a user id. The grammar loops, so "fade" may follow "bed" below.
  const auto made = MakeLexTree(LoadNeighbourModel("abcdef"),
                                {{{"fade", {"fade"}, 7}, {"bed", {"bed"}}}, {"fade bed"}, true});
  // Until it is stored, a new grammar has no rules that are told.
  const NBestHypothesis heard = Hear(*made, {"fade", "bed"});
  EXPECT_EQ(heard.grammarName, "grammar");
  EXPECT_EQ(heard.startRule, "<start>");
  EXPECT_THAT(Describe(heard), ElementsAre("fade 7 0-100", "bed -1 100-200"));

  // Stores the grammar in memory and loads it with the same acoustic model.
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  made->Archive(writer);
  writer.Close();
  CtxFactory factory;
  AddLexTreeContext(factory);
  const Ref<ICtx> loaded =
      factory.Create(BlockStreamReader(OpenMemoryReader(out.bytes(), kMemory), kMemory),
                     Ref<AcMod>(made->BorrowAcMod()));
  // The markers of a rule enclose its words. They take no time.
  EXPECT_THAT(Describe(Hear(static_cast<LexTreeContext&>(*loaded), {"fade", "bed", "fade"})),
              ElementsAre("<phrases> -1 0-0", "fade 7 0-100", "bed -1 100-200",
                          "<phrases> -1 200-200", "<phrases> -1 200-200", "fade 7 200-300"));
}

}  // namespace
}  // namespace tessal

/*
 * Lays out a small block of rule names by hand and checks what becomes of it: lookups by node, the
 * resolving of nodes to states, and the grammar information that is built in the end. The steps
 * depend on their order, since BuildExtInfo needs resolved nodes and the names that were fetched
 * before it. The second test cuts the same block short at each length and expects a refusal.
 */
#include "tessal/treectx/lextree/fst_ctx_bnf_info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;

constexpr std::uint32_t kAllRules = RULEDEF_SELECT_RULES | RULEDEF_SELECT_STARTRULES;

// The zero at the end is part of the name, and the padding brings the next number to a multiple of
// four: "g" takes two bytes and two of padding, "<n>" fills four exactly.
void AddName(ByteWriter& out, const std::string& name) {
  out.Bytes(AsBytes(name.c_str(), name.size() + 1));
  out.AlignTo(4, 0xAA);
}

// A grammar "g" with the rule "<n>" at three places and two start rules.
std::vector<std::byte> MakeBlock(std::uint32_t nbrPlaces = 3) {
  ByteWriter out;
  const auto add = [&](std::initializer_list<std::uint32_t> words) {
    for (const std::uint32_t word : words) out.U32(word);
  };
  // After the first word come counts, each before what it counts: one grammar, one rule, its
  // places, two start rules, and the nodes of either.
  add({0x20000, 1});
  AddName(out, "g");
  add({1});
  AddName(out, "<n>");
  add({nbrPlaces});
  // Entry and exit of the places are 1 and 2, 11 and 12, 21 and 22.
  for (std::uint32_t i = 0; i != nbrPlaces; ++i) add({10 * i + 1, 10 * i + 2});
  add({2});
  AddName(out, "<s>");
  add({3, 5, 6, 7});
  AddName(out, "t");
  add({1, 1});
  return {out.bytes().begin(), out.bytes().end()};
}

TEST(FstCtxBnfInfoTest, BecomesTheGrammarInformationOfAnFst) {
  FstCtxBnfInfo info(MakeBlock(), false);
  EXPECT_EQ(info.FindActivatableByNode(12), (RuleDef{"g", "<n>"}));
  EXPECT_EQ(info.FindActivatableByNode(5), std::nullopt);
  // Node 12 is the exit of the second place, so the place that is found has the entry 11.
  EXPECT_EQ(info.FindNodePair(12)->entry.node, 11u);
  EXPECT_EQ(info.LookupRule(6).rule, "<s>");
  EXPECT_EQ(info.LookupTag("g", 22).name, "<n>");
  EXPECT_FALSE(info.LookupTag("another", 22).found);

  // node, exit, entry, attribute, flag. Node 22 has no record; 21 has none either below.
  std::vector<BnfNodeRecord> records{{7, 0, 8, 0, 1},  {6, 0, 5, 0, 1}, {5, 0, 5, 0, 0},
                                     {2, 4, 9, 0, 0},  {1, 9, 3, 0, 0}, {12, 4, 9, 0, 0},
                                     {11, 9, 3, 0, 0}, {21, 9, 6, 0, 0}};
  info.ResolveNodes(records);
  // Of the start rules only "<s>" has nodes with flag 1, namely 6 and 7; "t" stands at node 1,
  // whose flag is 0.
  EXPECT_THAT(info.FetchRuleNames(RULEDEF_SELECT_TOPLEVEL), ElementsAre(RuleDef{"g", "<s>"}));
  const std::vector<RuleDef> names = info.FetchRuleNames(kAllRules);
  ASSERT_THAT(names, ElementsAre(RuleDef{"g", "<n>"}, RuleDef{"g", "<s>"}, RuleDef{"g", "t"}));
  ExtInfo built;
  info.BuildExtInfo(names, built);
  // The first two places both become the states 3 and 4 and make one entry. The third has a state
  // for its entry 21 but none for its exit 22.
  EXPECT_THAT(built.FindSlotByName("g#n")->entries,
              ElementsAre(IExtInfo::SlotEntry{3, 4, 0}, IExtInfo::SlotEntry{6, fst::kNoState, 0}));
  // Nodes 5 and 6 both became state 5 and node 7 became state 8, so three nodes give two states.
  EXPECT_EQ(built.FindRuleByName("g#s")->state, 5u);
  EXPECT_THAT(built.FindActivatableByName("g#s")->states, ElementsAre(5, 8));
  // A name of one character has no signs around it.
  EXPECT_THAT(built.FindActivatableByName("g#t")->states, ElementsAre(3));

  // Without a record for its entry 21 the third place goes, and two are left.
  std::erase_if(records, [](const BnfNodeRecord& record) { return record.node == 21; });
  FstCtxBnfInfo second(MakeBlock(), false);
  second.ResolveNodes(records);
  EXPECT_EQ(second.grammars()[0].rules[0].places.size(), 2u);
  std::erase_if(records, [](const BnfNodeRecord& record) { return record.node == 5; });
  EXPECT_THROW(second.ResolveNodes(records), DataError);
}

TEST(FstCtxBnfInfoTest, RefusesDamagedBlocks) {
  EXPECT_THROW(FstCtxBnfInfo(MakeBlock(0), false), DataError);
  const std::vector<std::byte> block = MakeBlock();
  // No shorter piece may pass, not even the empty one, so nothing at the end of a block is
  // optional.
  for (std::size_t size = 0; size != block.size(); ++size) {
    EXPECT_THROW(FstCtxBnfInfo(std::span(block).first(size), false), DataError) << size;
  }
}

}  // namespace
}  // namespace tessal

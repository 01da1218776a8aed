#include "tessal/context/grammarinfo/ext_info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <string>

#include "tessal/testing/random_fst.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr CtxUserId kNoUserId{0xFFFFFFFF, 0xFFFFFFFF};

TEST(ExtInfoTest, NewOneKnowsNothing) {
  const ExtInfo info;
  EXPECT_EQ(info.GetNbrRules() + info.GetNbrRules2() + info.GetNbrSlots() + info.GetNbrTags() +
                info.GetNbrActivatables() + info.GetNbrUserIds() + info.GetMaxId(),
            0u);
  EXPECT_FALSE(info.FindRuleByName("x") || info.FindRule2ByName("x") || info.FindSlotByName("x") ||
               info.FindTagByName("x") || info.FindActivatableByName("x") || info.GetNameById(0) ||
               info.FindSlot(0) || info.FindTag(0) || info.FindActivatable(0));
  EXPECT_THAT(info.FetchNames(7), IsEmpty());
  EXPECT_THAT(info.FetchStateIds(), IsEmpty());
}

TEST(ExtInfoTest, NamesBelongToLabels) {
  ExtInfo info;
  for (const fst::Label label : {0x40000004u, 0x40000001u, 0x40000002u, 0x40000003u}) {
    info.AddName(label, "name " + std::to_string(label & 0xf));
  }
  for (const fst::Label label : {1u, 2u, 3u, 4u}) {
    EXPECT_EQ(info.GetNameById(0x40000000 | label), "name " + std::to_string(label));
  }
  EXPECT_EQ(info.GetMaxId(), 0x40000004u);

  // One name for two labels: it leads to the later one, both keep it.
  info.AddTag(5, "same", {0, 50});
  info.AddTag(7, "same", {0, 70});
  EXPECT_EQ(info.FindTagByName("same")->label, 7u);
  EXPECT_EQ(info.GetNameById(5), "same");
  // A label that exists isn't named anew, and neither is any label.
  info.AddName(5, "same");
  info.AddName(ExtInfo::kAnyLabel, "same");
  EXPECT_EQ(info.FindTagByName("same")->label, 7u);
  // That is no label in use, but one without a name is.
  info.AddTag(0x40000010, std::nullopt, {});
  EXPECT_EQ(info.GetMaxId(), 0x40000010u);
}

// This takes minutes if labels with the same name are searched one by one.
TEST(ExtInfoTest, ManyLabelsMayShareAName) {
  constexpr fst::Label kLabels = 300000;
  ExtInfo info;
  for (fst::Label label = 0; label < kLabels; ++label) info.AddName(label, "");
  for (fst::Label label = 0; label < kLabels; ++label) info.AddName(label, "");
  info.AddRule(kLabels - 1, std::nullopt, 5);
  EXPECT_EQ(info.FindRuleByName("")->state, 5u);
  EXPECT_THAT(info.FetchNames(kRuleNames), ElementsAre(""));
}

TEST(ExtInfoTest, FirstStateAndUserIdStay) {
  ExtInfo info;
  info.AddRule(1, "rule", 10);
  info.AddRule(1, "other name", 11);
  ASSERT_EQ(info.GetNbrRules(), 1u);
  EXPECT_EQ(info.GetRuleByIndex(0).state, 10u);
  EXPECT_EQ(info.FindRuleByName("other name")->label, 1u);
  EXPECT_EQ(info.GetNameById(1), "rule");

  info.AddTag(2, "tag", {1, 2});
  info.AddTag(2, "tag", {3, 4});
  ASSERT_EQ(info.GetNbrTags(), 1u);
  EXPECT_EQ(info.GetTagByIndex(0).userId, (CtxUserId{1, 2}));

  // The second rule table is another one.
  info.AddRule2(1, std::nullopt, 12);
  EXPECT_EQ(info.GetRule2ByIndex(0).state, 12u);
  EXPECT_EQ(info.FindRule2ByName("rule")->state, 12u);
  EXPECT_EQ(info.FindRuleByName("rule")->state, 10u);
  EXPECT_FALSE(info.FindSlotByName("rule").has_value());
}

ExtInfo& FillSample(ExtInfo& info) {
  info.AddActivatable(0x40000002, "activatable", std::vector<fst::StateId>{7, 9});
  info.AddSlot(0x40000001, "slot", std::vector<ExtInfo::SlotEntry>{{3, 7, 50}});
  info.AddRule(0x40000003, "rule", 3);
  info.AddRule2(0x40000004, "second rule", 12);
  info.AddTag(0x40000005, "tag", {0, 77});
  info.AddName(0x40000006, "only a name");
  return info;
}

TEST(ExtInfoTest, NamesAndStatesAreListedInTheirOrder) {
  ExtInfo info;
  FillSample(info);
  EXPECT_THAT(info.FetchNames(kRuleNames | kActivatableNames | kSlotNames),
              ElementsAre("activatable", "slot", "rule"));
  EXPECT_THAT(info.FetchNames(kSlotNames), ElementsAre("slot"));
  EXPECT_THAT(info.FetchNames(kActivatableNames), ElementsAre("activatable"));
  EXPECT_THAT(info.FetchNames(kRuleNames), ElementsAre("rule"));
  EXPECT_THAT(info.FetchStateIds(), ElementsAre(3, 7, 9, 12));
}

TEST(ExtInfoTest, RenumberingReachesEveryStateAndNothingElse) {
  ExtInfo info;
  FillSample(info);
  // 3 and 7 change places; 50 is a weight, 77 a user id.
  info.Merge({{3, 7}, {7, 3}, {9, 90}, {12, 120}, {50, 1}, {77, 1}, {0x40000001, 1}});
  EXPECT_THAT(info.FindSlot(0x40000001)->entries, ElementsAre(ExtInfo::SlotEntry{7, 3, 50}));
  EXPECT_THAT(info.FindActivatable(0x40000002)->states, ElementsAre(3, 90));
  EXPECT_EQ(info.FindRuleByName("rule")->state, 7u);
  EXPECT_EQ(info.FindRule2ByName("second rule")->state, 120u);
  EXPECT_EQ(info.FindTag(0x40000005)->userId, (CtxUserId{0, 77}));
}

TEST(ExtInfoTest, ResultsLookUpLabels) {
  ExtInfo info;
  FillSample(info);
  info.AddRule(0x40000010, std::nullopt, 1);
  const struct {
    fst::Label label;
    ExtInfo::Name grammar, rule;  // of LookupRule
    ExtInfo::Name tag;            // of LookupTag
    CtxUserId userId;
    bool found;
  } kCases[] = {
      {0x40000001, {}, "slot", "slot", kNoUserId, true},
      {0x40000002, "", "activatable", {}, kNoUserId, false},
      {0x40000003, "", "rule", {}, kNoUserId, false},
      {0x40000004, {}, "second rule", {}, kNoUserId, false},
      {0x40000005, {}, "tag", "tag", {0, 77}, true},
      {0x40000006, {}, "only a name", {}, kNoUserId, false},
      {0x40000010, "", {}, {}, kNoUserId, false},
      {0x40000011, {}, {}, {}, kNoUserId, false},
  };
  for (const auto& c : kCases) {
    const auto rule = info.LookupRule(c.label);
    EXPECT_EQ(rule.grammar, c.grammar) << std::hex << c.label;
    EXPECT_EQ(rule.rule, c.rule) << std::hex << c.label;
    const auto tag = info.LookupTag(std::nullopt, c.label);
    EXPECT_EQ(tag.name, c.tag) << std::hex << c.label;
    EXPECT_EQ(tag.userId, c.userId) << std::hex << c.label;
    EXPECT_EQ(tag.found, c.found) << std::hex << c.label;
  }
  EXPECT_EQ(info.GetRuleName(0), "rule");
  EXPECT_FALSE(info.GetRuleName(1).has_value());
  EXPECT_FALSE(info.GetRuleName(info.GetNbrRules()).has_value());
}

TEST(ExtInfoTest, RandomListsAgreeWithAMap) {
  constexpr std::uint32_t kSeed = 4;
  SCOPED_TRACE(kSeed);
  fst::TestRandom random(kSeed);
  ExtInfo info;
  std::map<fst::Label, std::vector<fst::StateId>> activatables;
  std::map<fst::Label, std::vector<ExtInfo::SlotEntry>> slots;
  std::vector<fst::Label> order;  // of the activatables
  for (int step = 0; step < 3000; ++step) {
    const fst::Label label = random() % 200;
    std::vector<fst::StateId> states(random() % 4);
    std::vector<ExtInfo::SlotEntry> entries(random() % 4);
    for (auto& state : states) state = random() % 50;
    for (auto& entry : entries) entry = {random() % 50, random() % 50, random()};
    info.AddActivatable(label, std::nullopt, states);
    info.AddSlot(label, "slot " + std::to_string(label), entries);
    if (!activatables.contains(label)) order.push_back(label);
    activatables[label].insert(activatables[label].end(), states.begin(), states.end());
    slots[label].insert(slots[label].end(), entries.begin(), entries.end());
  }
  ASSERT_EQ(info.GetNbrActivatables(), order.size());
  ASSERT_EQ(info.GetNbrSlots(), order.size());
  for (std::uint32_t i = 0; i < order.size(); ++i) {
    const auto activatable = info.GetActivatableByIndex(i);
    EXPECT_EQ(activatable.label, order[i]);
    EXPECT_TRUE(std::ranges::equal(activatable.states, activatables[order[i]]));
    const auto slot = info.FindSlotByName("slot " + std::to_string(order[i]));
    ASSERT_TRUE(slot.has_value());
    EXPECT_EQ(slot->index, i);
    EXPECT_TRUE(std::ranges::equal(slot->entries, slots[order[i]]));
  }
}

}  // namespace
}  // namespace tessal

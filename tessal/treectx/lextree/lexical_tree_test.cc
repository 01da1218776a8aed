/*
 * Checks how a LexicalTree turns phones into dictionary entries and how it stores paths of
 * entries. The first test runs a table of eight tree types through MakePath() and looks up the
 * expected entries in the same dictionary. The second brings a tree to its limits with AddPath(),
 * and sees that refused paths leave nothing behind and that an early word end still yields its
 * path.
 */
#include "tessal/treectx/lextree/lexical_tree.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/neighbour_model.h"

namespace tessal {
namespace {

// Neighbours that a phone may know: those said, and the two that stand for unknown ones.
constexpr PhoneId L = 100;
constexpr PhoneId R = 101;

TEST(LexicalTreeTest, LetsPhonesKnowTheirNeighboursByType) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdef");
  constexpr PhoneId kBefore = 5;
  constexpr PhoneId kAfter = 6;
  const std::array<PhoneId, 4> phones{1, 2, 3, 4};
  struct Case {
    std::uint16_t type;
    std::array<std::pair<PhoneId, PhoneId>, 4> neighbours;
  };
  // In row 5, phones know their left neighbour but not the right one: phone 3 expects {2, R}. An
  // unknown neighbour is R on the left side, too, so {R, R} is looked up as phone 6 on both sides.
  const Case cases[] = {
      {0, {{{L, 2}, {1, 3}, {2, 4}, {3, R}}}}, {1, {{{R, R}, {R, R}, {R, R}, {R, R}}}},
      {2, {{{L, 2}, {R, R}, {R, R}, {R, R}}}}, {3, {{{L, 2}, {R, R}, {R, R}, {R, R}}}},
      {4, {{{R, R}, {1, 3}, {R, R}, {R, R}}}}, {5, {{{L, R}, {1, R}, {2, R}, {3, R}}}},
      {6, {{{L, R}, {1, 3}, {2, R}, {3, R}}}}, {7, {{{L, 2}, {R, R}, {R, R}, {R, R}}}}};
  const auto phoneOf = [&](PhoneId phone) {
    return phone == L ? kBefore : phone == R ? kAfter : phone;
  };
  for (const Case& c : cases) {
    HMMDict dictionary(model.get());
    const LexicalTree tree({c.type, kBefore, kAfter}, 7, dictionary);
    // Twice: each pronunciation begins anew.
    for (int i = 0; i != 2; ++i) {
      const auto path = tree.MakePath({TranscriptionType::Phones, {}, phones}, dictionary);
      ASSERT_EQ(path.size(), phones.size());
      for (std::size_t p = 0; p != phones.size(); ++p) {
        const auto [left, right] = c.neighbours[p];
        EXPECT_EQ(path[p], dictionary.GetContextUnitEntry(phoneOf(left), phones[p], phoneOf(right),
                                                          p == 0   ? kStartsWord
                                                          : p == 3 ? kEndsWord
                                                                   : 0))
            << c.type << ' ' << p;
      }
    }
  }
}

TEST(LexicalTreeTest, RefusesWhatCannotBeStored) {
  HMMDict dictionary(nullptr);
  const std::vector<UnitId> unit{1};
  dictionary.AddUnitSequence(unit);
  const std::vector<std::byte> section = [] {
    ByteWriter out;
    for (const std::uint16_t word : {0, 0, 0, 0, 0}) out.U16(word);
    return std::vector<std::byte>(out.bytes().begin(), out.bytes().end());
  }();
  LexicalTree tree(section, dictionary);
  const std::vector<LexicalTree::EntryId> good{0x7FFE, 0x7FFF};
  const std::vector<LexicalTree::EntryId> bad{0x7FFE, 0x7FFD, 0x8000};
  const LexicalTree::WordEndId wordEnd = tree.AddPath(good);
  // Its first entry is in the tree already; a node left over for 0x7FFD would make the count 4.
  EXPECT_THROW(tree.AddPath(bad), LimitError);
  EXPECT_EQ(tree.nodes().GetNbrNodes(), 3u);

  // Together with the 0x7FFE of `good`, these fill the first level, so 0x7000 is one too many.
  for (LexicalTree::EntryId entry = 0; entry != LexicalTree::kMaxChildren - 1; ++entry) {
    tree.AddPath(std::span(&entry, 1));
  }
  const std::vector<LexicalTree::EntryId> oneMore{0x7000, 1};
  EXPECT_THROW(tree.AddPath(oneMore), LimitError);
  // One is from `good`, kMaxChildren - 1 are from the loop, and the refused paths add none.
  EXPECT_EQ(tree.GetNbrWordEnds(), LexicalTree::kMaxChildren);
  // Many children have moved since.
  EXPECT_EQ(tree.FetchPath(wordEnd), good);
}

}  // namespace
}  // namespace tessal

/*
 * Checks the mapping of phones to units against a slow reference that walks linked nodes. Forest
 * draws random trees from a seed, keeps them as linked nodes and also writes them into the flat
 * arrays that a PhoneticTree reads; its Map walks the linked form, and the random test expects the
 * same units from both. SmallTree is a fixed set of five nodes for the failures: errors thrown
 * while mapping, and arrays that Check has to refuse. Both structs own the arrays that their tree
 * looks at, so they must outlive its use.
 */
#include "tessal/distance/phones/phonetic_tree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <random>

#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;

MemoryResource* const kMemory = std::pmr::new_delete_resource();
constexpr std::uint32_t kNbrStates = 100;

using Units = std::vector<UnitId>;
using Ask = std::function<bool(int position, int question)>;

// A tree as one draws it.
struct Node {
  // A leaf uses unit and repeat, an inner node position and question. Both children are set or
  // neither, so testing `yes` is enough to tell a leaf.
  UnitId unit = 0;
  std::uint16_t repeat = 0;
  int position = 0;
  int question = 0;
  std::unique_ptr<Node> yes, no;

  const Node& Leaf(const Ask& ask) const {
    if (yes == nullptr) return *this;
    return ask(position, question) ? yes->Leaf(ask) : no->Leaf(ask);
  }
  // Goes through yes before no, though Store writes the no side first, so LookupTreeUnitEx has to
  // give this order and not that of the array. A leaf counts once whatever its repeat, even 0.
  void ListUnits(Units& units) const {
    if (yes == nullptr) {
      units.push_back(unit);
      return;
    }
    yes->ListUnits(units);
    no->ListUnits(units);
  }
};

// Random trees for every phone, drawn and stored.
struct Forest {
  static constexpr int kPhones = 6;  // the last one is a special symbol
  static constexpr int kQuestions = 5;
  static constexpr int kRootsPerPhone = 3;
  static constexpr int kLimit = 7;

  explicit Forest(unsigned seed) : random(testing::Seed(seed)) {
    // One row of answers for each phone up to kLimit: 8 * 5 = 40. A yes is stored as 5, so the
    // tree can't get by with comparing to 1.
    for (int i = 0; i < (kLimit + 1) * kQuestions; i++) answers.push_back(random() % 2 * 5);
    // Slots beyond a phone's number of trees keep a root far outside `nodes`; Check has to accept
    // them all the same.
    roots.resize(kPhones * kRootsPerPhone, 0xFFFFFFFE);
    for (int phone = 0; phone < kPhones; phone++) {
      treesPerPhone.push_back(static_cast<std::uint8_t>(random() % (kRootsPerPhone + 1)));
      for (int i = 0; i < treesPerPhone.back(); i++) {
        drawn.push_back(Draw(4));
        roots[phone * kRootsPerPhone + i] = static_cast<std::uint32_t>(nodes.size());
        Store(*drawn.back());
      }
    }
    // The tree gets its views last, because adding to the vectors may move their contents. The
    // special symbol isn't counted in nbrPhones, although it can have trees too.
    tree.nbrPhones = kPhones - 1;
    tree.nbrQuestions = kQuestions;
    tree.nbrRootsPerPhone = kRootsPerPhone;
    tree.anyPhone = kLimit;
    tree.treesPerPhone = treesPerPhone;
    tree.answers = answers;
    tree.roots = roots;
    tree.nodes = nodes;
  }

  // Depth 4 gives at most 16 leaves and 31 nodes. A leaf with a repeat of 0 adds no units.
  std::unique_ptr<Node> Draw(int depth) {
    auto node = std::make_unique<Node>();
    if (depth == 0 || random() % 4 == 0) {
      node->unit = random() % kNbrStates;
      node->repeat = random() % 3;
      return node;
    }
    node->position = static_cast<int>(random() % 5) - 2;
    node->question = random() % kQuestions;
    node->yes = Draw(depth - 1);
    node->no = Draw(depth - 1);
    return node;
  }

  // Writes a node, then its no side, then its yes side, with jumps relative to the node. If the no
  // side has 3 nodes, a node at 10 gets no = 1 and yes = 4: its children stand at 11 and 14.
  void Store(const Node& node) {
    // An index and not a reference, as the nested calls add to `nodes` and may move it.
    const std::size_t at = nodes.size();
    nodes.push_back({-128, 0, node.unit, node.repeat, 0});
    if (node.yes == nullptr) return;
    nodes[at].tag = static_cast<std::int8_t>(node.position);
    nodes[at].question = static_cast<std::uint16_t>(node.question);
    nodes[at].no = static_cast<std::uint16_t>(nodes.size() - at);
    Store(*node.no);
    nodes[at].yes = static_cast<std::uint16_t>(nodes.size() - at);
    Store(*node.yes);
  }

  // `drawn` has no gaps, unlike `roots`: with 2, 0 and 3 trees for the first phones, position 1 of
  // phone 2 is drawn[2 + 0 + 1].
  const Node& Tree(int phone, int position) const {
    int index = position;
    for (int p = 0; p < phone; p++) index += treesPerPhone[p];
    return *drawn[index];
  }

  // Phones from kLimit on share the last row: phone 9 reads from answers[35] to answers[39].
  bool Answer(int phone, int question) const {
    return answers[std::min(phone, kLimit) * kQuestions + question] != 0;
  }

  // The units of all[first .. first + count), neighbours included in `all`.
  Units Map(const std::vector<int>& all, int first, int count, int flags,
            std::vector<std::uint16_t>* counts = nullptr) const {
    Units units;
    for (int i = first; i < first + count; i++) {
      const int phone = all[i];
      // Bit 1 says that the range begins at a border, bit 2 that it ends at one. A single phone
      // can do both.
      const bool starts = (flags & 1) != 0 && i == first;
      const bool ends = (flags & 2) != 0 && i == first + count - 1;
      const std::size_t before = units.size();
      for (int position = 0; position < treesPerPhone[phone]; position++) {
        const Node& leaf = Tree(phone, position).Leaf([&](int offset, int question) {
          // The last two questions, 3 and 4, ask whether the phone stands at the start or at the
          // end. At a flagged border the flags answer both; elsewhere, and for the special symbol,
          // the table does. With flags 1, the first of three phones gets yes for 3 and no for 4.
          const bool aboutBorder = offset == 0 && question >= kQuestions - 2;
          if (aboutBorder && (starts || ends) && phone < tree.nbrPhones) {
            return question == kQuestions - 2 ? starts : ends;
          }
          return Answer(all[i + offset], question);
        });
        units.insert(units.end(), leaf.repeat, leaf.unit);
      }
      // A phone without trees still gets a count, 0, so that counts stay in step with phones.
      if (counts != nullptr) counts->push_back(static_cast<std::uint16_t>(units.size() - before));
    }
    return units;
  }

  std::mt19937 random;
  std::vector<std::unique_ptr<Node>> drawn;
  std::vector<std::uint8_t> treesPerPhone, answers;
  std::vector<std::uint32_t> roots;
  std::vector<PhoneticTreeNode> nodes;
  PhoneticTree tree;
};

TEST(PhoneticTreeTest, MapsAsARecursiveWalk) {
  for (unsigned seed = 0; seed < 300; seed++) {
    SCOPED_TRACE(seed);
    Forest forest(seed);
    const PhoneticTree& tree = forest.tree;
    tree.Check(kNbrStates, kMemory);
    for (int run = 0; run < 20; run++) {
      // Two neighbours on each side, since questions reach that far. Unknown ones are 9.
      const int count = forest.random() % 5;
      std::vector<int> all(count + 4, 9);
      for (int i = 2; i < count + 2; i++) all[i] = forest.random() % Forest::kPhones;
      std::vector<PhoneId> phones(all.begin() + 2, all.begin() + 2 + count);
      const auto flags = static_cast<std::uint8_t>(forest.random() % 4);

      // Starts with one unit to see that mapping appends: had it cleared the vector, the erase
      // below would take a unit of the result.
      std::pmr::vector<UnitId> units({1}, kMemory);
      tree.MapPhonesToUnits(phones, 0, phones.size(), flags, units);
      units.erase(units.begin());
      EXPECT_THAT(units, ElementsAreArray(forest.Map(all, 2, count, flags)));
      // The first phone is still the left neighbour of the second, yet bit 1 of the flags now
      // speaks of the second.
      if (count > 1) {
        units.clear();
        tree.MapPhonesToUnits(phones, 1, phones.size() - 1, flags, units);
        EXPECT_THAT(units, ElementsAreArray(forest.Map(all, 3, count - 1, flags)));
      }

      const PhoneId left = forest.random() % 10, right = forest.random() % 10;
      // The context is one phone on each side, so a question that reaches two positions out sees
      // the same phone again.
      all[0] = all[1] = left;
      all[count + 2] = all[count + 3] = right;
      std::vector<std::uint16_t> counts;
      const Units expected = forest.Map(all, 2, count, flags, &counts);
      const AcModUnitSequence sequence =
          tree.FetchUnitSequence(phones, left, right, flags, kMemory);
      EXPECT_THAT(sequence.units, ElementsAreArray(expected));
      EXPECT_THAT(sequence.perPhoneCounts, ElementsAreArray(counts));
    }

    for (PhoneId phone = 0; phone < Forest::kPhones; phone++) {
      for (std::uint8_t position = 0; position < forest.treesPerPhone[phone]; position++) {
        const Node& drawn = forest.Tree(phone, position);
        // A lookup has neither neighbours nor flags: other positions read the row of unknown
        // phones, and questions 3 and 4 go to the table.
        const auto alone = [&](int offset, int question) {
          return forest.Answer(offset == 0 ? phone : Forest::kLimit, question);
        };
        EXPECT_EQ(tree.LookupTreeUnit(phone, position), drawn.Leaf(alone).unit);
        Units expected;
        drawn.ListUnits(expected);
        std::pmr::vector<UnitId> units(kMemory);
        tree.LookupTreeUnitEx(phone, position, units);
        EXPECT_THAT(units, ElementsAreArray(expected));
      }
      // The number of trees is one position too far; for a phone without trees that is position 0.
      EXPECT_THROW(tree.LookupTreeUnit(phone, forest.treesPerPhone[phone]), ArgError);
    }
  }
}

// Phone 0 gives unit 5; phone 1 ends at a leaf that nothing should reach; phone 2 gives too much.
struct SmallTree : PhoneticTree {
  // The views point into this object's own arrays, which lets a test damage them after
  // construction. A copy would go on reading the arrays of the first one.
  SmallTree() {
    nbrPhones = 3;
    nbrQuestions = 1;
    nbrRootsPerPhone = 1;
    treesPerPhone = trees_;
    answers = answers_;
    roots = roots_;
    nodes = nodes_;
  }
  std::uint8_t trees_[3] = {1, 1, 1}, answers_[1] = {1};
  std::uint32_t roots_[3] = {0, 1, 2};
  // Node 2 asks the one question there is, gets a yes and jumps by 2 to node 4, which repeats unit
  // 7 0xFFFF times.
  PhoneticTreeNode nodes_[5] = {{-128, 0, 5, 1, 0},
                                {-127, 0, 6, 1, 0},
                                {0, 0, 0, 1, 2},
                                {-128, 0, 1, 1, 0},
                                {-128, 0, 7, 0xFFFF, 0}};
};

TEST(PhoneticTreeTest, FailuresLeaveTheUnitsAlone) {
  const SmallTree tree;
  std::pmr::vector<UnitId> units({9}, kMemory);
  std::pmr::vector<std::uint16_t> counts({8}, kMemory);
  const auto map = [&](std::vector<PhoneId> phones) {
    tree.MapPhonesToUnitsInContext(phones, 0, 0, 0, units, &counts);
  };
  // Phone 0 maps well before the second phone fails, so what it gave must not stay in units or
  // counts.
  EXPECT_THROW(map({0, 1}), DataError);
  EXPECT_THROW(map({0, 3}), ArgError);
  // 1 + 65535 units are one too many for a call. The 65535 of phone 2 alone pass below, where the
  // 9 already in the vector doesn't count towards the limit.
  EXPECT_THROW(map({0, 2}), LimitError);
  EXPECT_THROW(tree.MapPhonesToUnits({}, 1, 0, 0, units), ArgError);
  EXPECT_THROW(tree.LookupTreeUnit(3, 0), ArgError);
  EXPECT_THROW(tree.LookupTreeUnitEx(3, 0, units), ArgError);
  EXPECT_THAT(units, ElementsAre(9));
  EXPECT_THAT(counts, ElementsAre(8));
  EXPECT_EQ(tree.LookupTreeUnit(1, 0), 6);  // it does name a unit
  map({2});
  EXPECT_EQ(units.size(), 1u + 0xFFFF);
}

TEST(PhoneticTreeTest, DamagedTreesAreRefused) {
  // 8 is the least number of states that fits, as the greatest unit is 7.
  EXPECT_NO_THROW(SmallTree().Check(8, kMemory));
  const std::pair<const char*, void (*)(SmallTree&)> kCases[] = {
      {"no jump", [](SmallTree& tree) { tree.nodes_[2].no = 0; }},
      {"jump beyond the end", [](SmallTree& tree) { tree.nodes_[2].yes = 3; }},
      {"question", [](SmallTree& tree) { tree.nodes_[2].question = 1; }},
      {"unit", [](SmallTree& tree) { tree.nodes_[4].question = 8; }},
      {"root", [](SmallTree& tree) { tree.roots_[2] = 5; }},
      {"too few roots", [](SmallTree& tree) { tree.roots = tree.roots.first(2); }},
      {"more trees than roots", [](SmallTree& tree) { tree.trees_[0] = 2; }},
      {"answers of unknown phones", [](SmallTree& tree) { tree.anyPhone = 1; }},
  };
  // A new tree for each case keeps the damages apart. Limits are missed by just one: node 2 plus a
  // jump of 3 is 5, like the bad root, and the last node is 4.
  for (const auto& [name, damage] : kCases) {
    SmallTree tree;
    damage(tree);
    EXPECT_THROW(tree.Check(8, kMemory), DataError) << name;
  }
}

// Each node leads to the next one or the one after it: a few nodes, and more leaves than stars.
TEST(PhoneticTreeTest, TreesThatNeverEndAreRefused) {
  for (const std::size_t size : {20u, 30u, 200u}) {
    // Jumps go forward, so a walk does end, but the leaves, counted by path, grow as Fibonacci
    // numbers: 6765 from the first of 20 nodes, 832040 from the first of 30. Check has to bound
    // this count, not just look at single nodes.
    std::vector<PhoneticTreeNode> nodes(size, {0, 0, 0, 2, 1});
    // The last two have to be leaves, as a jump of 2 from either would leave the array.
    nodes[size - 2] = nodes[size - 1] = {-128, 0, 0, 1, 0};
    SmallTree tree;
    tree.nodes = nodes;
    if (size == 20) {
      EXPECT_NO_THROW(tree.Check(8, kMemory));
    } else {
      EXPECT_THROW(tree.Check(8, kMemory), DataError) << size;
    }
  }
}

}  // namespace
}  // namespace tessal

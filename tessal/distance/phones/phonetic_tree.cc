/*
 * Walks decision trees held in one flat node table and turns phones into unit ids. Check goes
 * through the table from its end to its start and must have passed before the rest is used, since
 * the walks index nodes and answers without tests. The public mappings differ in where neighbours
 * come from: each hands a phoneAt function to Map, which calls FindLeaf for each tree of each
 * phone. The two lookups treat a single tree and need no real neighbours.
 */
#include "tessal/distance/phones/phonetic_tree.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::int8_t kUnitLeaf = -128;
constexpr std::int8_t kLastLeafTag = -126;  // the two above are leaves that nothing should reach
constexpr std::size_t kMaxUnits = 0xFFFF;
// Trees of real models ask a few dozen questions before they know the unit.
constexpr std::uint16_t kMaxDepth = 256;

// Tags from -128 to -126 are leaves; the others, from -125 up, are offsets to the phone asked
// about.
bool IsLeaf(const PhoneticTreeNode& node) noexcept { return node.tag <= kLastLeafTag; }

}  // namespace

void PhoneticTree::Check(std::uint32_t nbrStates, MemoryResource* resource) const {
  const auto check = [](bool condition) {
    if (!condition) throw DataError("Invalid language file");
  };
  // How many leaves can be reached from each node, and how far away they are. Jumps lead forward,
  // so the last node comes first. Trees may share nodes; without limits a small table could then
  // describe a tree that takes for ever to list, or many that take long to walk.
  struct Below {
    std::uint32_t leaves = 1;
    std::uint16_t depth = 0;
  };
  std::pmr::vector<Below> below(nodes.size(), resource);
  for (std::size_t i = nodes.size(); i-- > 0;) {
    const PhoneticTreeNode& node = nodes[i];
    if (IsLeaf(node)) {
      check(node.question < nbrStates);
      continue;
    }
    // Jumps are relative to node i. In a table of 10 nodes, node 7 may jump 1 or 2, as 3 would
    // leave the table; 0 would stay on the node for ever.
    check(node.question < nbrQuestions && node.no != 0 && node.yes != 0 &&
          std::max(node.no, node.yes) < nodes.size() - i);
    const Below& no = below[i + node.no];
    const Below& yes = below[i + node.yes];
    // Capped one above the limit, which keeps the sums small and still shows at the root that
    // there are too many leaves.
    below[i].leaves =
        static_cast<std::uint32_t>(std::min<std::size_t>(no.leaves + yes.leaves, kMaxUnits + 1));
    below[i].depth =
        static_cast<std::uint16_t>(std::min(std::max(no.depth, yes.depth) + 1, kMaxDepth + 1));
  }
  check(nodes.empty() || answers.size() >= (anyPhone + std::size_t{1}) * nbrQuestions);
  for (std::size_t phone = 0; phone < treesPerPhone.size(); phone++) {
    const std::size_t trees = treesPerPhone[phone];
    if (trees == 0) continue;
    // More trees than nbrRootsPerPhone would run into the roots of the next phone. The second test
    // keeps the subspan below inside the table.
    check(trees <= nbrRootsPerPhone && phone * nbrRootsPerPhone + trees <= roots.size());
    for (const std::uint32_t root : roots.subspan(phone * nbrRootsPerPhone, trees)) {
      check(root < nodes.size() && below[root].leaves <= kMaxUnits &&
            below[root].depth <= kMaxDepth);
    }
  }
}

std::uint32_t PhoneticTree::CheckedRoot(PhoneId phone, std::uint8_t position) const {
  if (phone >= treesPerPhone.size()) throw ArgError("Unknown phone");
  if (position >= treesPerPhone[phone]) throw ArgError("The phone has no such tree");
  return Root(phone, position);
}

template <class PhoneAt>
const PhoneticTreeNode& PhoneticTree::FindLeaf(std::uint32_t root, const WordBorder* border,
                                               PhoneAt phoneAt) const noexcept {
  const PhoneticTreeNode* node = &nodes[root];
  while (!IsLeaf(*node)) {
    const std::uint32_t question = node->question;
    bool yes;
    // With a border given, the last two questions about the phone itself are answered from it and
    // not from the table: of 40 questions, 38 asks about the start and 39 about the end.
    if (border != nullptr && node->tag == 0 && question + 2 >= nbrQuestions) {
      yes = question + 1 == nbrQuestions ? border->ends : border->starts;
    } else {
      // Ids above anyPhone share its row, which keeps the index inside the table.
      const std::size_t row = std::min(phoneAt(node->tag), anyPhone);
      yes = answers[row * nbrQuestions + question] != 0;
    }
    node += yes ? node->yes : node->no;
  }
  return *node;
}

template <class PhoneAt>
void PhoneticTree::Map(std::span<const PhoneId> phones, std::uint8_t flags, PhoneAt phoneAt,
                       std::pmr::vector<UnitId>& units,
                       std::pmr::vector<std::uint16_t>* perPhoneCounts) const {
  const std::size_t oldUnits = units.size();
  const std::size_t oldCounts = perPhoneCounts != nullptr ? perPhoneCounts->size() : 0;
  try {
    for (std::size_t i = 0; i < phones.size(); i++) {
      const PhoneId phone = phones[i];
      if (phone >= treesPerPhone.size()) throw ArgError("Unknown phone");
      // Only the outer phones of the range can stand at a border; a single phone can have both.
      const WordBorder border{i == 0 && (flags & kStartsWord) != 0,
                              i + 1 == phones.size() && (flags & kEndsWord) != 0};
      // Inside a word, and for special symbols, the answer table also knows about borders.
      const bool atBorder = phone < nbrPhones && (border.starts || border.ends);
      const std::size_t before = units.size();
      for (std::size_t position = 0; position < treesPerPhone[phone]; position++) {
        const PhoneticTreeNode& leaf = FindLeaf(
            Root(phone, position), atBorder ? &border : nullptr,
            [&](std::int8_t offset) { return phoneAt(static_cast<std::ptrdiff_t>(i) + offset); });
        if (leaf.tag != kUnitLeaf) throw DataError("Wrong PhoneticTree");
        // Counts only what this call has added: after 65530 units a leaf may add 5 more, but not
        // 6. It comes before the insert, so the limit is never passed.
        if (leaf.no > kMaxUnits - (units.size() - oldUnits)) throw LimitError("Too many units");
        units.insert(units.end(), leaf.no, leaf.question);
      }
      if (perPhoneCounts != nullptr) {
        // The cast loses nothing, as the whole call adds at most 65535 units. A phone without
        // trees gets a 0.
        perPhoneCounts->push_back(static_cast<std::uint16_t>(units.size() - before));
      }
    }
  } catch (...) {
    units.resize(oldUnits);
    if (perPhoneCounts != nullptr) perPhoneCounts->resize(oldCounts);
    throw;
  }
}

void PhoneticTree::MapPhonesToUnits(std::span<const PhoneId> phones, std::size_t first,
                                    std::size_t count, std::uint8_t flags,
                                    std::pmr::vector<UnitId>& units) const {
  // In this order the subtraction can't wrap, and a sum that might overflow is never formed.
  if (first > phones.size() || count > phones.size() - first) throw ArgError("No such phones");
  // Index 0 is phones[first], so -1 still finds a real phone when first is above 0.
  const auto phoneAt = [&](std::ptrdiff_t index) {
    // Left of the first phone the index turns very large.
    const std::size_t at = first + static_cast<std::size_t>(index);
    return at < phones.size() ? phones[at] : anyPhone;
  };
  Map(phones.subspan(first, count), flags, phoneAt, units, nullptr);
}

void PhoneticTree::MapPhonesToUnitsInContext(
    std::span<const PhoneId> phones, PhoneId left, PhoneId right, std::uint8_t flags,
    std::pmr::vector<UnitId>& units, std::pmr::vector<std::uint16_t>* perPhoneCounts) const {
  // An index before the phones gives left and one after them right, however far away it is.
  const auto phoneAt = [&](std::ptrdiff_t index) {
    if (index < 0) return left;
    return static_cast<std::size_t>(index) < phones.size() ? phones[index] : right;
  };
  Map(phones, flags, phoneAt, units, perPhoneCounts);
}

AcModUnitSequence PhoneticTree::FetchUnitSequence(std::span<const PhoneId> phones, PhoneId left,
                                                  PhoneId right, std::uint8_t flags,
                                                  MemoryResource* resource) const {
  AcModUnitSequence sequence{std::pmr::vector<UnitId>(resource),
                             std::pmr::vector<std::uint16_t>(resource)};
  MapPhonesToUnitsInContext(phones, left, right, flags, sequence.units, &sequence.perPhoneCounts);
  return sequence;
}

UnitId PhoneticTree::LookupTreeUnit(PhoneId phone, std::uint8_t position) const {
  const auto phoneAt = [&](std::int8_t offset) { return offset == 0 ? phone : anyPhone; };
  // Without a border, questions about the start and end of a word go to the answer table too.
  return FindLeaf(CheckedRoot(phone, position), nullptr, phoneAt).question;
}

void PhoneticTree::LookupTreeUnitEx(PhoneId phone, std::uint8_t position,
                                    std::pmr::vector<UnitId>& units) const {
  const std::size_t old = units.size();
  std::pmr::vector<std::uint32_t> open({CheckedRoot(phone, position)}, units.get_allocator());
  try {
    while (!open.empty()) {
      const std::uint32_t at = open.back();
      open.pop_back();
      const PhoneticTreeNode& node = nodes[at];
      if (IsLeaf(node)) {
        units.push_back(node.question);
      } else {
        // The yes branch is pushed last and so comes off first. A shared node is visited once for
        // each way to it; the leaf limit in Check bounds the work.
        open.push_back(at + node.no);
        open.push_back(at + node.yes);
      }
    }
  } catch (...) {
    units.resize(old);
    throw;
  }
}

}  // namespace tessal

// The phonetic decision tree: from phones in their context to the units of the model.
//
// Every phone has one tree for each position (typically one for each HMM state). A tree asks
// questions about the phone and its neighbours and ends in a leaf that names a unit.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tessal/distance/phones/transcription.h"
#include "tessal/platform/memory.h"

namespace tessal {

using UnitId = std::uint16_t;

struct PhoneticTreeNode {
  std::int8_t tag;  // a leaf tag, or the position of the phone asked about, relative to this
  std::uint8_t unused;
  std::uint16_t question;  // leaf: the unit id
  std::uint16_t no;        // nodes to jump ahead; leaf: how often the unit is emitted
  std::uint16_t yes;
};

// Flags of the mapping operations.
inline constexpr std::uint8_t kStartsWord = 1;  // the first phone starts a word
inline constexpr std::uint8_t kEndsWord = 2;    // the last phone ends a word

// The units of a phone sequence and how many of them come from each phone.
struct AcModUnitSequence {
  std::pmr::vector<UnitId> units;
  std::pmr::vector<std::uint16_t> perPhoneCounts;
};

// Views of tables, which Check has seen once.
//
// Phones and positions that callers give are checked at the call: an ArgError. A leaf that no phone
// sequence should reach is a DataError, "Wrong PhoneticTree"; more than 65535 units from one call a
// LimitError. When an operation throws, the vectors given to it are as they were.
class PhoneticTree {
 public:
  // The stored fields. Phone ids from nbrPhones on are special symbols, which never stand at the
  // border of a word; the first of them stands round phones that are spoken on their own.
  std::uint16_t nbrPhones = 0;
  std::uint16_t treeWord2 = 0;
  std::uint16_t nbrQuestions = 0;  // the last two ask whether a word starts and ends here
  std::uint8_t nbrRootsPerPhone = 0;
  std::uint8_t treeByte7 = 0;
  // As a neighbour: any phone, or one that isn't known yet. The last row of answers is its.
  PhoneId anyPhone = 0;
  // The silence between words. Not always the phone "#", which marks the border of a word in
  // pronunciations and can have units of its own: see HMMDict::FindBoundaryEntry.
  PhoneId pausePhone = 0;
  std::span<const std::uint8_t> treesPerPhone;
  std::span<const std::uint8_t> answers;  // (anyPhone + 1) rows of nbrQuestions
  std::span<const std::uint32_t> roots;   // nbrRootsPerPhone for each phone
  std::span<const PhoneticTreeNode> nodes;

  // Throws a DataError ("Invalid language file") unless every jump leads forward and stays inside,
  // every tree in use has a root, at most 65535 leaves, at most 256 questions on each way, and
  // questions that all neighbours can answer, and every leaf names a unit below `nbrStates`. Other
  // operations rely on it.
  void Check(std::uint32_t nbrStates, MemoryResource* resource) const;

  // The units of phones[first .. first + count), appended to `units`. The phones before and after
  // them are their neighbours; where there are none, the answer is that of unknown ones.
  void MapPhonesToUnits(std::span<const PhoneId> phones, std::size_t first, std::size_t count,
                        std::uint8_t flags, std::pmr::vector<UnitId>& units) const;

  // The same with one neighbour on each side. `perPhoneCounts` may be null.
  void MapPhonesToUnitsInContext(std::span<const PhoneId> phones, PhoneId left, PhoneId right,
                                 std::uint8_t flags, std::pmr::vector<UnitId>& units,
                                 std::pmr::vector<std::uint16_t>* perPhoneCounts) const;

  AcModUnitSequence FetchUnitSequence(std::span<const PhoneId> phones, PhoneId left, PhoneId right,
                                      std::uint8_t flags, MemoryResource* resource) const;

  // The unit of a phone whose neighbours are unknown.
  UnitId LookupTreeUnit(PhoneId phone, std::uint8_t position) const;
  // All units that the tree can give, in the order of its leaves, the yes branch first.
  void LookupTreeUnitEx(PhoneId phone, std::uint8_t position,
                        std::pmr::vector<UnitId>& units) const;

 private:
  struct WordBorder {
    bool starts, ends;
  };

  std::uint32_t Root(PhoneId phone, std::size_t position) const noexcept {
    return roots[std::size_t{phone} * nbrRootsPerPhone + position];
  }
  std::uint32_t CheckedRoot(PhoneId phone, std::uint8_t position) const;

  // Walks from `root` to a leaf. `phoneAt` gives the phone at a relative position.
  template <class PhoneAt>
  const PhoneticTreeNode& FindLeaf(std::uint32_t root, const WordBorder* border,
                                   PhoneAt phoneAt) const noexcept;

  // The units of `phones`, whose neighbours `phoneAt` gives by index.
  template <class PhoneAt>
  void Map(std::span<const PhoneId> phones, std::uint8_t flags, PhoneAt phoneAt,
           std::pmr::vector<UnitId>& units, std::pmr::vector<std::uint16_t>* perPhoneCounts) const;
};

}  // namespace tessal

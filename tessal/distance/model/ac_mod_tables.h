// Everything that an acoustic model stores as tables, with the memory behind it.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/distance/model/ac_mod_header.h"
#include "tessal/distance/phones/phoneme_set.h"
#include "tessal/distance/phones/phonetic_tree.h"
#include "tessal/platform/memory.h"
#include "tessal/platform/ref.h"

namespace tessal {

// Direct states that the speaker profile may adapt, and their transform sets.
struct AcModSpaClasses {
  // [0]: number of sets; [j]: the set of direct state j. State 0 is in no set and never adapted.
  std::span<const std::uint8_t> classes;
  std::uint32_t firstAdapted = 0;  // direct states [firstAdapted, endAdapted); none if not stored
  std::uint32_t endAdapted = 0;

  std::uint32_t NbrSets() const noexcept { return classes[0]; }
};

// Short chains of phones, in groups. A search runs through one of the groups in a loop, to learn
// how well any speech would score.
struct AcModPhoneLoop {
  std::uint32_t values[12] = {};               // as stored; [7] and [8] are sizes of the tables
  std::span<const std::uint16_t> firstTable;   // the phones of all chains
  std::span<const std::uint32_t> secondTable;  // offsets, see Chain

  std::uint32_t BoundaryState() const noexcept { return values[6]; }  // before and behind the loop
  std::uint32_t EntryPenalty() const noexcept { return values[9]; }   // for each chain on a path
  std::uint32_t StartScore() const noexcept { return values[10]; }
  std::uint32_t Group() const noexcept { return values[11]; }  // the one that is looped through

  // The chains of Group().
  std::uint32_t NbrChains() const noexcept {
    return secondTable[Group() + 1] - secondTable[Group()];
  }
  // The phones of one of them. Two steps: the entries at g and g + 1 say where in the same table
  // the chains of group g stand, and those at k and k + 1 where the phones of chain k do.
  std::span<const std::uint16_t> Chain(std::uint32_t n) const noexcept {
    const std::uint32_t* const chain = &secondTable[secondTable[Group()] + n];
    return firstTable.subspan(chain[0], chain[1] - chain[0]);
  }
};

// Loaded by LoadAcModTables (ac_mod_loader.h). Moving it keeps all spans good.
struct AcModTables {
  explicit AcModTables(MemoryResource* resource) : storage(resource), nnLists(resource) {}

  AcModHeader header;
  AcModSpaClasses spaClasses;
  std::span<const std::uint16_t> wordPhones;    // of which words are made
  std::span<const std::uint16_t> letterPhones;  // of which spelled letters are, if that is stored
  PhoneticTree tree;
  AcModPhonemeSet phonemeSet;
  AcModPhoneLoop phoneLoop;
  std::span<const std::byte> section541180c8;

  // What the spans above point into.
  std::pmr::vector<Buffer> storage;
  std::pmr::vector<std::span<const std::uint16_t>> nnLists;
  Ref<const NeuralNetSection> network;
};

}  // namespace tessal

// Everything that an acoustic model stores as tables, with the memory behind it.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "distance/frontend/config_sections.h"
#include "distance/model/ac_mod_header.h"
#include "distance/phones/phonetic_tree.h"
#include "platform/memory.h"
#include "platform/ref.h"

namespace tessal {

// Direct states that the speaker profile may adapt, and their transform sets.
struct AcModSpaClasses {
  // [0]: number of sets; [j]: the set of direct state j. State 0 is in no set and never adapted.
  std::span<const std::uint8_t> classes;
  std::uint32_t mode = 0;          // 0: no range is stored, nothing is learnt
  std::uint32_t firstAdapted = 0;  // direct states [firstAdapted, endAdapted)
  std::uint32_t endAdapted = 0;

  std::uint32_t NbrSets() const noexcept { return classes[0]; }
};

struct AcModPhonemeSet {
  std::uint16_t nbrSymbols = 0;
  std::uint16_t nbrRules = 0;
  std::uint16_t symbolWidth = 0;
  std::uint16_t ruleWidth = 0;
  // Whether the model has such a section, be it an empty one.
  bool hasRules = false;
  bool hasSymbols = false;
  std::span<const char> rules;    // pattern, replacement, ...: ruleWidth bytes each, NUL-padded
  std::span<const char> symbols;  // symbolWidth bytes each, NUL-padded
};

struct AcModSection0a00Record {
  std::uint32_t values[12] = {};
  std::span<const std::uint16_t> firstTable;
  std::span<const std::uint32_t> secondTable;  // read as offsets into itself
};

// Loaded by LoadAcModTables (ac_mod_loader.h). Moving it keeps all spans good.
struct AcModTables {
  explicit AcModTables(MemoryResource* resource) : storage(resource), nnLists(resource) {}

  AcModHeader header;
  AcModSpaClasses spaClasses;
  std::span<const std::uint16_t> unitTable600;
  std::span<const std::uint16_t> unitTable3e07;
  PhoneticTree tree;
  AcModPhonemeSet phonemeSet;
  AcModSection0a00Record section0a00;
  std::span<const std::byte> section541180c8;

  // What the spans above point into.
  std::pmr::vector<Buffer> storage;
  std::pmr::vector<std::span<const std::uint16_t>> nnLists;
  Ref<const NeuralNetSection> network;
};

}  // namespace tessal

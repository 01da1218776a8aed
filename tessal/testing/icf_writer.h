// Writes grammars in the icf form from plain data.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/distance/model/ac_mod.h"

namespace tessal::testing {

struct IcfNode {
  std::string text;
  std::uint32_t userId = 0xFFFFFFFF;
  std::vector<std::vector<PhoneId>> pronunciations{};
  std::vector<std::uint32_t> followers{};
  bool isRule = false;
};

// Nodes are numbered by their place. The last one is the end.
struct IcfSpec {
  std::vector<IcfNode> nodes;
  std::uint32_t start = 0;         // the silence at the beginning
  std::vector<std::byte> rules{};  // the section with their names; empty: none
  bool hasTexts = true;
  bool hasUserIds = true;
  bool hasIdMapping = false;          // the user ids, in another section
  std::size_t nbrNamed = 0xFFFFFFFF;  // nodes behind these are left out of texts and ids
  bool hasBytes = false;              // phones are bytes, not words
  bool isSwapped = false;             // in the other byte order
};

// All phrases of a grammar. With rules, they stand in the rule "<phrases>" of the grammar "g",
// which the start rule "<start>" calls, and the rule may follow itself where the grammar is a loop.
// Throws std::runtime_error for a word that isn't in the grammar.
IcfSpec MakeIcf(const AcMod& model, const authoring::GrammarSpec& spec, bool hasRules);

// The network alone, then the whole stream.
std::vector<std::byte> WriteIcfNetwork(const IcfSpec& spec);
std::vector<std::byte> WriteIcf(const AcMod& model, const IcfSpec& spec);

}  // namespace tessal::testing

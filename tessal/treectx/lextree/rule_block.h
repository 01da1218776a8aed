// The stored names of a grammar's rules, whatever a node is to the one who reads them.
//
// The stored form, little-endian:
//
//     block     = 0x20000:u32 count:u32 grammar*           the first word isn't read
//     grammar   = name count:u32 rule* count:u32 startRule*
//     rule      = name count:u32 (entry:node exit:node)*   at least one pair
//     startRule = name count:u32 node*
//     name      = its characters, a zero, and 0xAA up to the next multiple of 4
//
// The grammar "g" with the rule "<n>", which is entered at node 3 and left at 4, and the start rule
// "s" at node 2:
//
//     00 00 02 00  01 00 00 00  67 00 aa aa
//     01 00 00 00  3c 6e 3e 00  01 00 00 00  03 00 00 00  04 00 00 00
//     01 00 00 00  73 00 aa aa  01 00 00 00  02 00 00 00
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {

template <class Node>
struct NamedGrammar {
  // A rule that is used in several places of a grammar has a copy of its phrases in each.
  struct Place {
    Node entry;
    Node exit;
  };
  struct Rule {
    std::string name;
    std::vector<Place> places;  // at least one
  };
  struct StartRule {
    std::string name;
    std::vector<Node> nodes;
  };

  std::string name;
  std::vector<Rule> rules;
  std::vector<StartRule> startRules;
};

// `readNode` takes a node from the ByteReader that it gets. DataError for a block that is damaged,
// or from which nothing could be recognised.
template <class Node, class ReadNode>
std::vector<NamedGrammar<Node>> ReadRuleBlock(std::span<const std::byte> block,
                                              const ReadNode& readNode) {
  ByteReader in(block, "Error in BNF+ data.");
  const auto readName = [&] {
    std::string name;
    while (const char c = static_cast<char>(in.U8())) name.push_back(c);
    in.AlignTo(4);
    return name;
  };
  // Every element takes some bytes, so a count that is too large ends with the block.
  const auto readList = [&](auto& list, const auto& readElement) {
    for (std::uint32_t count = in.U32(); count != 0; --count) list.push_back(readElement());
  };
  in.U32();
  std::vector<NamedGrammar<Node>> grammars;
  bool hasStartRule = false;
  readList(grammars, [&] {
    NamedGrammar<Node> grammar{readName(), {}, {}};
    readList(grammar.rules, [&] {
      typename NamedGrammar<Node>::Rule rule{readName(), {}};
      readList(rule.places, [&] {
        const Node entry = readNode(in);
        return typename NamedGrammar<Node>::Place{entry, readNode(in)};
      });
      if (rule.places.empty()) throw DataError("Error in activatable node data.");
      return rule;
    });
    readList(grammar.startRules, [&] {
      typename NamedGrammar<Node>::StartRule rule{readName(), {}};
      readList(rule.nodes, [&] { return readNode(in); });
      return rule;
    });
    hasStartRule = hasStartRule || !grammar.startRules.empty();
    return grammar;
  });
  if (grammars.empty()) throw DataError("No grammars in BNF+ data.");
  if (!hasStartRule) {
    throw DataError("A context without start rule can't be used for recognition");
  }
  return grammars;
}

}  // namespace tessal

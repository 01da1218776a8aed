/*
 * Turns a grammar into a context made of a lexical tree and a word network that keeps the node
 * numbers of the grammar. The nodes come first, then their followers, then the pronunciations of
 * the words, and last the rule block. This order matters: AddPronunciations asks the network which
 * nodes are rules, and MarkLastWords needs both the final flags from AddFollowers and the rules
 * from ReadRules.
 */
#include <iterator>
#include <memory_resource>
#include <utility>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/treectx/icf/icf_compiler.h"

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;

// Mode 3, for example, gives type 5. Modes from 5 on are refused before the lookup.
constexpr std::uint16_t kTreeTypes[] = {0, 4, 1, 5, 6};  // by mode
constexpr std::uint32_t kUnknownMode = 0x7de650df;

void AddNodes(const IcfGrammar& grammar, WordNetwork& network) {
  for (NodeId node = 0; node != grammar.GetNbrNodes(); ++node) {
    // The end is never said, so it counts as a rule even where the grammar doesn't flag it, and
    // AddPronunciations passes it over.
    const bool isRule = grammar.IsRule(node) || node == grammar.end;
    network.AddNode(grammar.texts.HasStrings() ? grammar.textKeys[node] : WordNetwork::kNoId,
                    grammar.userIds ? (*grammar.userIds)[node] : WordNetwork::kNoId,
                    isRule ? WordNetwork::kActive | WordNetwork::kRule : WordNetwork::kActive);
  }
  network.SetStartNode(grammar.start);
  network.SetStopNode(grammar.end);
}

void AddFollowers(const IcfGrammar& grammar, WordNetwork& network) {
  for (NodeId node = 0; node != grammar.GetNbrNodes(); ++node) {
    std::vector<NodeId> followers = grammar.followers[node];
    // The end becomes a flag and leaves the list: {3, 9} with end 9 turns into {3} and a final
    // node.
    const bool isFinal = std::erase(followers, grammar.end) != 0;
    network.SetFlags(node, WordNetwork::kFinal, isFinal);
    network.AddFollowers(node, followers);
    // A rule without phrases is no way until it gets some.
    const bool isEmpty = network.IsRule(node) && followers.empty() && !isFinal;
    // The end may look just like such an empty rule, but it has to stay active.
    if (isEmpty && node != grammar.end) network.SetFlags(node, WordNetwork::kActive, false);
  }
}

// Whoever reads the stored network looks at the last words alone, and not at the exits behind them.
// Entries may lose their phrases later, and the words before them stay what they are.
void MarkLastWords(LexTreeParts& parts) {
  WordNetwork& network = parts.network;
  std::vector<bool> isEntry(network.GetNodeLimit());
  for (const RuleNames::Grammar& grammar : parts.rules.grammars()) {
    for (const RuleNames::Rule& rule : grammar.rules) {
      for (const RuleNames::Place& place : rule.places) isEntry[place.entry] = true;
    }
  }
  std::vector<std::vector<NodeId>> before(network.GetNodeLimit());  // rules
  std::vector<NodeId> final;
  for (NodeId node = 0; node != network.GetNodeLimit(); ++node) {
    for (const NodeId rule : network.RulesAfter(node)) before[rule].push_back(node);
    if (network.IsRule(node) && network.IsFinal(node)) final.push_back(node);
  }
  // Goes backwards from the final exits. If word 4 is followed by exit 5, that by exit 8 and that
  // by the end, then 8 is final from the beginning; it makes 5 final and puts it on the list, and
  // 5 in turn makes word 4 final.
  while (!final.empty()) {
    const NodeId rule = final.back();
    final.pop_back();
    if (isEntry[rule]) continue;
    for (const NodeId node : before[rule]) {
      // A node joins the list only when it turns final, so the work ends even if rules follow each
      // other in a circle.
      if (network.IsFinal(node)) continue;
      network.SetFlags(node, WordNetwork::kFinal, true);
      if (network.IsRule(node)) final.push_back(node);
    }
  }
}

void AddPronunciations(const IcfGrammar& grammar, LexTreeParts& parts) {
  std::vector<std::uint16_t> symbols;
  for (NodeId node = 0; node != grammar.GetNbrNodes(); ++node) {
    if (parts.network.IsRule(node)) continue;
    std::vector<LexTreeParts::Path> paths;
    const auto [begin, end] = grammar.pronunciations.GetRange(node);
    for (std::uint32_t p = begin; p != end; ++p) {
      const TranscriptionType type = grammar.pronunciations.Fetch(p, symbols);
      LexTreeParts::Path path = parts.tree.MakePath({type, {}, symbols}, *parts.dictionary);
      if (!path.empty()) paths.push_back(std::move(path));
    }
    // A word without a single usable path is passed on too, with an empty list.
    parts.AddPronunciations(node, paths);
  }
}

}  // namespace

Ref<LexTreeContext> CompileIcfToLexTree(IcfGrammar grammar, Ref<AcMod> model, std::uint32_t mode) {
  if (!grammar.HasNames()) {
    throw DataError("Icf stream should have Ids or Strings for TreeCtx");
  }
  if (mode >= std::size(kTreeTypes)) throw InternalError(kUnknownMode);
  if (!grammar.rules) {
    throw DataError(
        "Buffer is missing section BINBLOCKCTXICF_SECTIONID_BNFINFO or section occurs more than "
        "once");
  }
  LexTreeParts parts = LexTreeParts::MakeEmpty(*model, kTreeTypes[mode], grammar.texts.HasStrings(),
                                               grammar.userIds.has_value());
  AddNodes(grammar, parts.network);
  AddFollowers(grammar, parts.network);
  // Predecessors are known only after AddFollowers. The start is the silence before a phrase, so
  // nothing may lead back to it.
  const bool isStartInside = parts.network.GetNbrPredecessors(grammar.start) != 0;
  if (isStartInside || parts.network.IsRule(grammar.start)) throw DataError(kDamagedIcf);
  AddPronunciations(grammar, parts);
  parts.ReadRules(*grammar.rules);
  MarkLastWords(parts);
  // AddNodes gave the network pool keys and not node numbers for the texts, so the texts have to
  // be asked by key as well.
  grammar.texts.UseKeysAsWords();
  return NewRef<LexTreeContext>(std::move(model), std::move(grammar.texts), std::move(parts));
}

}  // namespace tessal

/*
 * Replaces the network nodes in a hypothesis by texts and user ids and puts markers where the way
 * between two words crosses a rule. Transform goes from the start node to the first word and on
 * from word to word, asking the network for the rules between them. The items are collected in a
 * new list, which replaces the old one at the end.
 */
#include "tessal/search/lextree/lex_tree_hyp_info.h"

#include <utility>
#include <vector>

#include "tessal/treectx/lextree/network_walk.h"

namespace tessal {

std::optional<std::string> LexTreeHypInfo::FetchText(WordNetwork::NodeId node) {
  const WordNetwork& network = grammar_.GetNetwork();
  return network.HasTexts() ? context_.FetchString(network.GetText(node)) : std::nullopt;
}

void LexTreeHypInfo::Transform(NBestHypothesis& hypothesis) {
  const WordNetwork& network = grammar_.GetNetwork();
  NetworkWalk walk(network);
  WordNetwork::NodeId previous = network.GetStartNode();
  std::vector<WordNetwork::NodeId> rules;
  std::vector<NBestItem> items;
  for (NBestItem& item : hypothesis.items) {
    walk.FindRulePath(previous, item.label, &rules);
    // The first word's outermost rule is the start rule, which names the hypothesis.
    if (items.empty() && !rules.empty()) {
      if (const auto owner = grammar_.GetRuleNames().FindNodeOwner(rules.back())) {
        hypothesis.grammarName = owner->grammar;
        hypothesis.startRule = owner->rule;
      }
      rules.pop_back();
    }
    // Taken from the back, as the outermost rule was above.
    for (; !rules.empty(); rules.pop_back()) {
      if ((network.GetFlags(rules.back()) & WordNetwork::kBoundary) == 0) continue;
      NBestItem marker;
      marker.kind = ItemKind::Tag;
      marker.text = FetchText(rules.back());
      if (!items.empty()) {
        marker.beginTimeMs = marker.endTimeMs = items.back().endTimeMs;
        marker.beginFrame = marker.endFrame = items.back().endFrame;
      }
      items.push_back(std::move(marker));
    }
    // Kept before the label is overwritten, because the next search for rules starts from this
    // node.
    previous = item.label;
    item.text = FetchText(previous);
    item.label = network.GetUserId(previous);
    item.userId = item.label == WordNetwork::kNoId ? CtxUserId() : CtxUserId{0, item.label};
    items.push_back(std::move(item));
  }
  hypothesis.items = std::move(items);
}

}  // namespace tessal

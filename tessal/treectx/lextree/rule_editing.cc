#include "tessal/treectx/lextree/rule_editing.h"

#include <algorithm>
#include <utility>

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;
using Place = RuleNames::Place;

bool IsFollowedBy(const WordNetwork& network, NodeId node, NodeId rule) noexcept {
  const std::span<const NodeId> rules = network.RulesAfter(node);
  return std::ranges::find(rules, rule) != rules.end();
}

// Adding.

// The word behind `node` that a phrase which goes on with `word` can share.
NodeId FindSharedWord(const LexTreeParts& parts, NodeId node, const PhraseWord& word) {
  const WordNetwork& network = parts.network;
  std::vector<LexicalTree::WordEndId> wordEnds;
  for (const LexTreeParts::Path& path : word.pronunciations) {
    const LexicalTree::WordEndId wordEnd = parts.tree.FindPath(path);
    if (wordEnd == LexicalTree::kNoWordEnd) return WordNetwork::kNoNode;
    if (std::ranges::find(wordEnds, wordEnd) == wordEnds.end()) wordEnds.push_back(wordEnd);
  }
  const auto isShared = [&](NodeId candidate) {
    // Nobody else comes here, and other words must follow: it is no last word.
    return network.GetNbrPredecessors(candidate) == 1 && network.RulesAfter(candidate).empty() &&
           !network.WordsAfter(candidate).empty() && !network.IsFinal(candidate) &&
           network.GetText(candidate) == word.text && network.GetUserId(candidate) == word.userId &&
           std::ranges::is_permutation(network.GetWordEnds(candidate), wordEnds);
  };
  // Either list may have thousands of words: those behind the node, or those that sound alike.
  std::span<const NodeId> few = network.WordsAfter(node);
  std::span<const NodeId> many = network.GetWordsAt(wordEnds.front());
  if (few.size() > many.size()) std::swap(few, many);
  for (const NodeId candidate : few) {
    if (NumberLists::Contains(many, candidate) && isShared(candidate)) return candidate;
  }
  return WordNetwork::kNoNode;
}

// Removes a word that nobody leads to any more, and those behind it of which that is true then.
void RemoveForward(LexTreeParts& parts, NodeId node) noexcept {
  const WordNetwork& network = parts.network;
  while (node != WordNetwork::kNoNode && !network.IsRule(node) &&
         network.GetNbrPredecessors(node) == 0) {
    const std::span<const NodeId> words = network.WordsAfter(node);
    const NodeId next = words.empty() ? WordNetwork::kNoNode : words.front();
    parts.RemoveWord(node);
    node = next;
  }
}

NodeId AddWordBehind(LexTreeParts& parts, NodeId previous, const PhraseWord& word) {
  const NodeId node = parts.network.AddNode(word.text, word.userId);
  try {
    parts.AddPronunciations(node, word.pronunciations);
    parts.network.AddFollower(previous, node);
  } catch (...) {
    parts.RemoveWord(node);
    throw;
  }
  return node;
}

// Where a new phrase leaves the others.
struct Branch {
  NodeId from;
  NodeId to;
};

// REQUIRES: `branches` has room for one more.
void AddPhraseAt(LexTreeParts& parts, const Place& place, std::span<const PhraseWord> words,
                 std::vector<Branch>& branches) {
  WordNetwork& network = parts.network;
  if (words.empty()) {
    if (IsFollowedBy(network, place.entry, place.exit)) return;
    network.AddFollower(place.entry, place.exit);
    branches.push_back({place.entry, place.exit});
    return;
  }
  NodeId last = place.entry;
  for (; words.size() > 1; words = words.subspan(1)) {
    const NodeId shared = FindSharedWord(parts, last, words.front());
    if (shared == WordNetwork::kNoNode) break;
    last = shared;
  }
  const NodeId branchesFrom = last;
  last = AddWordBehind(parts, last, words.front());
  branches.push_back({branchesFrom, last});
  for (const PhraseWord& word : words.subspan(1)) last = AddWordBehind(parts, last, word);
  if (network.HasFollowers(place.exit)) network.AddFollower(last, place.exit);
  if (network.IsFinal(place.exit)) network.SetFlags(last, WordNetwork::kFinal, true);
}

}  // namespace

void AddPhrase(LexTreeParts& parts, const RuleNames::Rule& rule,
               std::span<const PhraseWord> words) {
  std::vector<Branch> branches;
  branches.reserve(rule.places.size());
  try {
    for (const Place& place : rule.places) AddPhraseAt(parts, place, words, branches);
  } catch (...) {
    for (const Branch& branch : branches) {
      parts.network.RemoveFollower(branch.from, branch.to);
      RemoveForward(parts, branch.to);
    }
    throw;
  }
  for (const Place& place : rule.places) {
    parts.network.SetFlags(place.entry, WordNetwork::kActive, true);
  }
}

}  // namespace tessal

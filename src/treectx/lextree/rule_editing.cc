#include "treectx/lextree/rule_editing.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <set>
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

// Removing.

// A phrase that can go without another one: the step to word `cut`, or behind the last word to the
// exit, is taken by this phrase only.
struct OwnPhrase {
  std::vector<NodeId> words;
  std::size_t cut;
};

// Goes on from the last of `words` as long as there is only one way. Whether it ends at the exit.
//
// Ways may meet, and words may lead back to themselves. `leadsElsewhere` remembers, by node, from
// where it was tried in vain, so that all phrases together cost one walk through those.
bool FollowOnlyWay(const WordNetwork& network, NodeId exit, std::vector<bool>& leadsElsewhere,
                   std::vector<NodeId>& words) {
  const std::size_t begin = words.size() - 1;
  while (!leadsElsewhere[words.back()] && words.size() - begin <= network.GetNbrNodes()) {
    const std::span<const NodeId> rulesAfter = network.RulesAfter(words.back());
    const std::span<const NodeId> wordsAfter = network.WordsAfter(words.back());
    if (rulesAfter.size() + wordsAfter.size() > 1) break;
    if (wordsAfter.empty()) {
      // Where nothing follows a rule, nothing follows its last words.
      if (rulesAfter.empty() ? !network.HasFollowers(exit) : rulesAfter.front() == exit)
        return true;
      break;
    }
    // To end where others go on is another way.
    if (network.IsFinal(words.back())) break;
    words.push_back(wordsAfter.front());
  }
  for (std::size_t i = begin; i != words.size(); ++i) leadsElsewhere[words[i]] = true;
  return false;
}

// Calls `visit` with each phrase of a place that can go alone. `mayBegin` tells whether phrases
// that begin with some words are of interest; it is asked with one word more each time.
//
// As long as a word has only one predecessor, the phrases up to there are a tree, which is searched
// depth first. From a branch on which there is only one way to the exit, nothing else hangs. All
// other phrases share both their beginning and their end with others.
template <class MayBegin, class Visit>
void ForEachOwnPhrase(const WordNetwork& network, const Place& place, const MayBegin& mayBegin,
                      const Visit& visit) {
  struct Level {
    NodeId node;
    std::size_t nextWord;
  };
  std::vector<Level> levels{{place.entry, 0}};
  std::vector<NodeId> words;
  std::vector<bool> leadsElsewhere(network.GetNodeLimit());
  while (!levels.empty()) {
    const NodeId node = levels.back().node;
    const std::span<const NodeId> wordsAfter = network.WordsAfter(node);
    if (levels.back().nextWord == wordsAfter.size()) {
      if (IsFollowedBy(network, node, place.exit)) visit(words, words.size());
      levels.pop_back();
      if (!words.empty()) words.pop_back();
      continue;
    }
    const std::size_t length = words.size();
    const NodeId next = wordsAfter[levels.back().nextWord++];
    words.push_back(next);
    if (mayBegin(words)) {
      if (FollowOnlyWay(network, place.exit, leadsElsewhere, words)) {
        visit(words, length);
      } else if (network.GetNbrPredecessors(next) == 1) {
        words.resize(length + 1);
        levels.push_back({next, 0});
        continue;
      }
    }
    words.resize(length);
  }
}

std::vector<OwnPhrase> FindPhrases(const WordNetwork& network, const Place& place,
                                   std::span<const WordPattern> pattern, bool anywhere) {
  const auto matches = [&](NodeId word, const WordPattern& wanted) {
    return network.GetUserId(word) == wanted.userId &&
           (!wanted.text || network.GetText(word) == *wanted.text);
  };
  const auto mayBegin = [&](const std::vector<NodeId>& words) {
    return anywhere ||
           (words.size() <= pattern.size() && matches(words.back(), pattern[words.size() - 1]));
  };
  std::vector<OwnPhrase> phrases;
  ForEachOwnPhrase(
      network, place, mayBegin, [&](const std::vector<NodeId>& words, std::size_t cut) {
        const bool isWanted =
            anywhere ? !std::ranges::search(words, pattern, matches).empty() || pattern.empty()
                     : std::ranges::equal(words, pattern, matches);
        if (isWanted) phrases.push_back({words, cut});
      });
  return phrases;
}

// Does nothing if the phrase went with that of another place that has the same entry.
void RemovePhrase(LexTreeParts& parts, const Place& place, const OwnPhrase& phrase) noexcept {
  WordNetwork& network = parts.network;
  const std::vector<NodeId>& words = phrase.words;
  const auto before = [&](std::size_t i) { return i == 0 ? place.entry : words[i - 1]; };
  if (phrase.cut == words.size()) {
    const NodeId last = before(phrase.cut);
    if (!network.RemoveFollower(last, place.exit)) return;
    const auto isFinal = [&](NodeId rule) { return network.IsFinal(rule); };
    if (isFinal(place.exit) && std::ranges::none_of(network.RulesAfter(last), isFinal)) {
      network.SetFlags(last, WordNetwork::kFinal, false);
    }
  } else {
    if (!network.RemoveFollower(before(phrase.cut), words[phrase.cut])) return;
    RemoveForward(parts, words[phrase.cut]);
  }
  for (std::size_t i = phrase.cut; i-- != 0;) {
    if (network.HasFollowers(words[i]) || network.IsFinal(words[i])) return;
    network.RemoveFollower(before(i), words[i]);
    parts.RemoveWord(words[i]);
  }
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

std::uint64_t RemovePhrases(LexTreeParts& parts, const RuleNames::Rule& rule,
                            std::span<const WordPattern> pattern, bool anywhere) {
  std::vector<std::vector<OwnPhrase>> phrases;
  for (const Place& place : rule.places) {
    phrases.push_back(FindPhrases(parts.network, place, pattern, anywhere));
  }
  for (std::size_t i = 0; i != phrases.size(); ++i) {
    const Place& place = rule.places[i];
    for (const OwnPhrase& phrase : phrases[i]) RemovePhrase(parts, place, phrase);
    if (!parts.network.HasFollowers(place.entry)) {
      parts.network.SetFlags(place.entry, WordNetwork::kActive, false);
    }
  }
  return phrases.front().size();
}

bool ClearPhrases(LexTreeParts& parts, const RuleNames::Rule& rule) {
  WordNetwork& network = parts.network;
  // What lies between entries and exits, with the number of steps that lead there from within.
  std::vector<NodeId> nodes;
  boost::unordered_flat_map<NodeId, std::uint32_t> nbrSteps;
  const auto forEachFollower = [&](NodeId node, const auto& visit) {
    for (const NodeId follower : network.RulesAfter(node)) visit(follower);
    for (const NodeId follower : network.WordsAfter(node)) visit(follower);
  };
  const auto isExit = [&](NodeId node) {
    return std::ranges::find(rule.places, node, &Place::exit) != rule.places.end();
  };
  const auto reach = [&](NodeId follower) {
    if (!isExit(follower) && ++nbrSteps[follower] == 1) nodes.push_back(follower);
  };
  // Places may differ in their exits only.
  std::set<NodeId> entries;
  for (const Place& place : rule.places) entries.insert(place.entry);
  for (const NodeId entry : entries) forEachFollower(entry, reach);
  for (std::size_t i = 0; i != nodes.size(); ++i) {
    const bool isOtherRule = (network.GetFlags(nodes[i]) & WordNetwork::kBoundary) != 0 ||
                             (network.IsRule(nodes[i]) && parts.rules.FindNodeOwner(nodes[i]));
    if (isOtherRule) return false;
    forEachFollower(nodes[i], reach);
  }
  // What can be reached from elsewhere stays, and so does all behind it.
  std::vector<NodeId> staying;
  const auto keep = [&](NodeId node) {
    if (nbrSteps.erase(node) != 0) staying.push_back(node);
  };
  for (const NodeId node : nodes) {
    const auto steps = nbrSteps.find(node);
    if (steps != nbrSteps.end() && steps->second != network.GetNbrPredecessors(node)) keep(node);
  }
  while (!staying.empty()) {
    const NodeId node = staying.back();
    staying.pop_back();
    forEachFollower(node, keep);
  }

  for (const NodeId entry : entries) {
    // It was final if nothing had to be said.
    network.SetFlags(entry, WordNetwork::kActive | WordNetwork::kFinal, false);
    network.ClearFollowers(entry);
  }
  std::erase_if(nodes, [&](NodeId node) { return !nbrSteps.contains(node); });
  for (const NodeId node : nodes) network.ClearFollowers(node);
  for (const NodeId node : nodes) parts.RemoveWord(node);
  return true;
}

}  // namespace tessal

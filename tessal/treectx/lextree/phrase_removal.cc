#include "tessal/treectx/lextree/phrase_removal.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <cstddef>
#include <iterator>
#include <limits>
#include <ranges>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;
using Place = RuleNames::Place;

// How far the latest words of a phrase are those of a pattern.
class PatternStates {
 public:
  using State = std::uint32_t;
  static constexpr State kBegin = 0;

  PatternStates(WordNetwork& network, std::span<const WordPattern> pattern, bool anywhere)
      : network_(network), pattern_(pattern), anywhere_(anywhere), states_{{0}} {}

  // The phrase has the pattern or, when that may not begin anywhere, is the pattern.
  bool IsComplete(State state) const noexcept {
    return std::ranges::find(states_[state], pattern_.size()) != states_[state].end();
  }
  // Appends the words behind a node that matter. Others can't go on with the pattern.
  void FetchWords(State state, NodeId node, std::vector<NodeId>& words) {
    const std::span<const NodeId> all = network_.WordsAfter(node);
    const std::size_t length = states_[state].front();
    if (anywhere_) {
      words.insert(words.end(), all.begin(), all.end());
    } else if (length != pattern_.size()) {
      const WordPattern& wanted = pattern_[length];
      if (wanted.text || !network_.HasTexts()) {
        const std::uint32_t text = wanted.text.value_or(WordNetwork::kNoId);
        network_.FetchNamed(node, text, wanted.userId, words);
      } else {
        std::ranges::copy_if(all, std::back_inserter(words),
                             [&](NodeId word) { return Matches(word, wanted); });
      }
    }
  }
  // Behind one of these words.
  State Advance(State state, NodeId word) {
    if (anywhere_ && IsComplete(state)) return state;
    std::vector<std::size_t> lengths;
    for (const std::size_t length : states_[state]) {
      if (Matches(word, pattern_[length])) lengths.push_back(length + 1);
    }
    if (lengths.empty()) return kBegin;
    if (anywhere_) lengths.push_back(0);
    const auto known = std::ranges::find(states_, lengths);
    const auto next = static_cast<State>(known - states_.begin());
    if (known == states_.end()) states_.push_back(std::move(lengths));
    return next;
  }

 private:
  bool Matches(NodeId word, const WordPattern& wanted) const noexcept {
    return network_.GetUserId(word) == wanted.userId &&
           (!wanted.text || network_.GetText(word) == *wanted.text);
  }

  WordNetwork& network_;
  std::span<const WordPattern> pattern_;
  bool anywhere_;
  // So many words of the pattern may have been said last.
  std::vector<std::vector<std::size_t>> states_;
};

class PhraseRemoval {
 public:
  // Finds the phrases, and changes nothing yet. All must outlive the removal.
  PhraseRemoval(LexTreeParts& parts, const RuleNames::Rule& rule,
                std::span<const WordPattern> pattern, bool anywhere);

  std::uint64_t nbrPhrases() const noexcept { return nbrPhrases_; }
  bool HasOtherRules() const noexcept { return hasOtherRules_; }

  // Once. A call that fails changes nothing.
  void Run();

 private:
  using State = PatternStates::State;
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  // Steps that lead to no visit; these are the highest numbers.
  static constexpr std::uint32_t kLastWord = 0xFFFFFFFD;  // of a single phrase, which has to go
  static constexpr std::uint32_t kExit = 0xFFFFFFFE;
  static constexpr std::uint32_t kOtherRule = 0xFFFFFFFF;  // that isn't passed

  struct Step {
    NodeId follower;   // kNoNode: none that could be taken away
    std::uint32_t to;  // a visit of the follower or, through another rule, of what is behind it

    bool IsEnd() const noexcept { return to >= kLastWord; }
  };
  struct Visit {
    NodeId node;
    State state;
    std::uint32_t previous;  // visit of the same node
    std::size_t firstStep = 0;
    std::size_t endOfSteps = 0;
    std::uint64_t nbrPhrases = 0;  // that have to go, from here on
    bool isDone = false;
    bool isTouched = false;                 // a phrase that has to go leads through here
    bool leadsOn = false;                   // one that stays does
    bool isFinal = false;                   // afterwards
    NodeId version = WordNetwork::kNoNode;  // what becomes of the node here

    bool Goes() const noexcept { return isTouched && !leadsOn; }
  };
  struct Node {
    std::uint32_t lastVisit = kNone;
    std::uint32_t nbrSteps = 0;  // from visited nodes
    bool isFixed = false;        // an entry, or of another rule: it stays, and there is only one
    bool isShared = false;       // somebody needs it as it is
    bool isTaken = false;        // as the version of a visit
  };

  std::span<const Step> StepsOf(const Visit& visit) const noexcept {
    return std::span(steps_).subspan(visit.firstStep, visit.endOfSteps - visit.firstStep);
  }
  // REQUIRES: step.IsEnd().
  bool HasToGo(const Visit& visit, const Step& step) const noexcept {
    return step.to == kLastWord ||
           (pattern_.IsComplete(visit.state) && (anywhere_ || step.to == kExit));
  }
  bool IsLastOfOne(NodeId word) const noexcept;
  bool IsFixed(NodeId node) const;
  std::uint32_t Reach(NodeId node, State state);
  void ListSteps(std::uint32_t visit);
  void ListOtherRule(NodeId rule, State state);
  void Explore(std::uint32_t from);
  // Looks at what is behind it. False: there is nothing new.
  bool Judge(Visit& visit) noexcept;

  void FindShared();
  NodeId Copy(NodeId node);
  void MakeVersions();
  void Change(const Visit& visit) noexcept;

  LexTreeParts& parts_;
  WordNetwork& network_;
  PatternStates pattern_;
  bool anywhere_;
  std::set<NodeId> entries_;
  std::set<NodeId> exits_;
  // Where nothing follows a rule, nothing follows its last words.
  bool endsWithoutExit_ = false;

  std::vector<Visit> visits_;
  std::vector<Step> steps_;
  boost::unordered_flat_map<NodeId, Node> nodes_;
  std::vector<std::uint32_t> done_;  // visits, each behind those that it leads to
  std::vector<NodeId> words_;
  std::uint64_t nbrPhrases_ = 0;
  bool hasOtherRules_ = false;
  bool hasCircles_ = false;
};

PhraseRemoval::PhraseRemoval(LexTreeParts& parts, const RuleNames::Rule& rule,
                             std::span<const WordPattern> pattern, bool anywhere)
    : parts_(parts),
      network_(parts.network),
      pattern_(parts.network, pattern, anywhere),
      anywhere_(anywhere) {
  for (const Place& place : rule.places) {
    entries_.insert(place.entry);
    exits_.insert(place.exit);
    endsWithoutExit_ |= !network_.HasFollowers(place.exit);
  }
  for (const NodeId entry : entries_) {
    const std::uint32_t visit = Reach(entry, PatternStates::kBegin);
    if (!visits_[visit].isDone) Explore(visit);
  }
  // What leads back to itself is judged again, until all is known.
  while (hasCircles_) {
    hasCircles_ = false;
    for (const std::uint32_t visit : done_) hasCircles_ |= Judge(visits_[visit]);
  }
  for (const NodeId entry : entries_) {
    nbrPhrases_ = std::max(nbrPhrases_, visits_[nodes_.at(entry).lastVisit].nbrPhrases);
  }
}

// Finding them.

bool PhraseRemoval::IsFixed(NodeId node) const {
  return network_.IsRule(node) &&
         (entries_.contains(node) || (network_.GetFlags(node) & WordNetwork::kBoundary) != 0 ||
          parts_.rules.FindNodeOwner(node));
}

// Whether only one phrase has the word, and ends with it. In large rules, nearly all are such.
bool PhraseRemoval::IsLastOfOne(NodeId word) const noexcept {
  const std::span<const NodeId> rules = network_.RulesAfter(word);
  return network_.GetNbrPredecessors(word) == 1 && network_.WordsAfter(word).empty() &&
         (rules.empty() ? endsWithoutExit_ : rules.size() == 1 && exits_.contains(rules[0]));
}

std::uint32_t PhraseRemoval::Reach(NodeId id, State state) {
  Node& node = nodes_[id];
  for (std::uint32_t visit = node.lastVisit; visit != kNone; visit = visits_[visit].previous) {
    if (visits_[visit].state == state) return visit;
  }
  visits_.push_back({id, state, node.lastVisit});
  return node.lastVisit = static_cast<std::uint32_t>(visits_.size() - 1);
}

void PhraseRemoval::ListSteps(std::uint32_t visit) {
  const NodeId node = visits_[visit].node;
  const State state = visits_[visit].state;
  const std::size_t firstStep = steps_.size();
  for (const NodeId rule : network_.RulesAfter(node)) {
    if (exits_.contains(rule)) {
      steps_.push_back({rule, kExit});
    } else if (IsFixed(rule)) {
      ListOtherRule(rule, state);
    } else {
      steps_.push_back({rule, Reach(rule, state)});
    }
  }
  const bool isEnd = endsWithoutExit_ && !network_.HasFollowers(node) && !network_.IsRule(node);
  if (isEnd) steps_.push_back({WordNetwork::kNoNode, kExit});
  words_.clear();
  pattern_.FetchWords(state, node, words_);
  bool leadsOn = words_.size() != network_.WordsAfter(node).size();
  for (const NodeId word : words_) {
    const State next = pattern_.Advance(state, word);
    if (!IsLastOfOne(word)) {
      steps_.push_back({word, Reach(word, next)});
    } else if (pattern_.IsComplete(next)) {
      steps_.push_back({word, kLastWord});
    } else {
      leadsOn = true;
    }
  }
  // A node is final since a rule behind it is, or else a sentence may end here, before the exit.
  const auto isFinal = [this](NodeId rule) { return network_.IsFinal(rule); };
  Visit& listed = visits_[visit];
  listed.firstStep = firstStep;
  listed.endOfSteps = steps_.size();
  listed.isFinal =
      network_.IsFinal(node) && std::ranges::none_of(network_.RulesAfter(node), isFinal);
  listed.leadsOn = leadsOn || (listed.isFinal && !isEnd);
  if (anywhere_ && pattern_.IsComplete(state)) listed.leadsOn = false;
}

// The words behind it are those of this rule again.
void PhraseRemoval::ListOtherRule(NodeId rule, State state) {
  hasOtherRules_ = true;
  const std::size_t nbrSteps = steps_.size();
  if (anywhere_ && !pattern_.IsComplete(state)) {
    for (const RuleNames::Grammar& grammar : parts_.rules.grammars()) {
      for (const RuleNames::Rule& other : grammar.rules) {
        for (const Place& place : other.places) {
          if (place.entry != rule || exits_.contains(place.exit)) continue;
          steps_.push_back({WordNetwork::kNoNode, Reach(place.exit, PatternStates::kBegin)});
        }
      }
    }
  }
  if (steps_.size() == nbrSteps) steps_.push_back({rule, kOtherRule});
  // The way there is worth nothing when nothing is left behind it.
  if (steps_.size() == nbrSteps + 1) steps_.back().follower = rule;
}

void PhraseRemoval::Explore(std::uint32_t from) {
  struct Level {
    std::uint32_t visit;
    std::size_t nextStep;
  };
  std::vector<Level> levels;
  const auto enter = [&](std::uint32_t visit) {
    ListSteps(visit);
    levels.push_back({visit, visits_[visit].firstStep});
  };
  enter(from);
  while (!levels.empty()) {
    auto& [visit, nextStep] = levels.back();
    if (nextStep == visits_[visit].endOfSteps) {
      Judge(visits_[visit]);
      visits_[visit].isDone = true;
      done_.push_back(visit);
      levels.pop_back();
      continue;
    }
    const Step step = steps_[nextStep++];
    if (step.IsEnd()) continue;
    // The steps of one that was entered end behind this one.
    if (visits_[step.to].endOfSteps == 0) {
      enter(step.to);
    } else if (!visits_[step.to].isDone) {
      hasCircles_ = true;
    }
  }
}

bool PhraseRemoval::Judge(Visit& visit) noexcept {
  const Visit before = visit;
  const bool isFound = anywhere_ && pattern_.IsComplete(visit.state);
  std::uint64_t nbrPhrases = 0;
  for (const Step& step : StepsOf(visit)) {
    std::uint64_t count = 1;
    if (!step.IsEnd()) {
      const Visit& next = visits_[step.to];
      visit.isTouched |= next.isTouched;
      visit.leadsOn |= next.leadsOn && !isFound;
      visit.isFinal |= next.isFinal && next.node == step.follower && network_.IsRule(next.node);
      count = next.nbrPhrases;
    } else if (HasToGo(visit, step)) {
      visit.isTouched = true;
    } else {
      visit.leadsOn = true;
      visit.isFinal |= step.follower != WordNetwork::kNoNode && network_.IsFinal(step.follower);
      count = 0;
    }
    nbrPhrases += std::min(count, std::numeric_limits<std::uint64_t>::max() - nbrPhrases);
  }
  visit.nbrPhrases = nbrPhrases;
  return std::tuple(visit.isTouched, visit.leadsOn, visit.isFinal) !=
         std::tuple(before.isTouched, before.leadsOn, before.isFinal);
}

// Taking them out.

// What can be reached from elsewhere stays as it is, and so does all behind it.
void PhraseRemoval::FindShared() {
  const auto forEachFollower = [this](const Node& node, const auto& use) {
    for (const Step& step : StepsOf(visits_[node.lastVisit])) {
      if (!step.IsEnd() && visits_[step.to].node == step.follower) {
        use(step.follower, nodes_.at(step.follower));
      }
    }
  };
  for (auto& [id, node] : nodes_) {
    node.isFixed = IsFixed(id);
    forEachFollower(node, [](NodeId, Node& follower) { ++follower.nbrSteps; });
  }
  std::vector<NodeId> shared;
  const auto share = [&](NodeId id, Node& node) {
    if (!node.isFixed && !std::exchange(node.isShared, true)) shared.push_back(id);
  };
  for (const Visit& visit : visits_) {
    Node& node = nodes_.at(visit.node);
    const bool isReachedFromElsewhere = node.nbrSteps != network_.GetNbrPredecessors(visit.node);
    // Of a whole phrase, each visit knows other steps.
    const bool hasOtherSteps = !anywhere_ && visit.previous != kNone;
    if (!visit.isTouched || isReachedFromElsewhere || hasOtherSteps) share(visit.node, node);
  }
  while (!shared.empty()) {
    const Node& node = nodes_.at(shared.back());
    shared.pop_back();
    forEachFollower(node, share);
  }
}

NodeId PhraseRemoval::Copy(NodeId node) {
  const std::span<const NodeId> rules = network_.RulesAfter(node);
  const std::span<const NodeId> words = network_.WordsAfter(node);
  const std::span<const WordNetwork::WordEndId> ends = network_.GetWordEnds(node);
  std::vector<NodeId> followers(rules.begin(), rules.end());
  followers.insert(followers.end(), words.begin(), words.end());
  const std::vector<WordNetwork::WordEndId> wordEnds(ends.begin(), ends.end());
  const NodeId copy =
      network_.AddNode(network_.GetText(node), network_.GetUserId(node), network_.GetFlags(node));
  try {
    network_.AddFollowers(copy, followers);
    for (const WordNetwork::WordEndId wordEnd : wordEnds) network_.AddWordEnd(copy, wordEnd);
  } catch (...) {
    parts_.RemoveWord(copy);
    throw;
  }
  return copy;
}

void PhraseRemoval::MakeVersions() {
  try {
    for (Visit& visit : visits_) {
      Node& node = nodes_.at(visit.node);
      if (node.isFixed || !visit.isTouched) {
        visit.version = visit.node;
      } else if (!visit.Goes()) {
        const bool isFree = !node.isShared && !std::exchange(node.isTaken, true);
        visit.version = isFree ? visit.node : Copy(visit.node);
      }
    }
  } catch (...) {
    for (const Visit& visit : visits_) {
      const bool isCopy = visit.version != WordNetwork::kNoNode && visit.version != visit.node;
      if (isCopy) parts_.RemoveWord(visit.version);
    }
    throw;
  }
}

void PhraseRemoval::Change(const Visit& visit) noexcept {
  // From the last follower on, since the others behind one that goes move up.
  for (const Step& step : StepsOf(visit) | std::views::reverse) {
    if (step.follower == WordNetwork::kNoNode) continue;
    if (step.IsEnd() ? HasToGo(visit, step) : visits_[step.to].Goes()) {
      network_.RemoveFollower(visit.version, step.follower);
    } else if (!step.IsEnd() && visits_[step.to].node == step.follower &&
               visits_[step.to].version != step.follower) {
      network_.ReplaceFollower(visit.version, step.follower, visits_[step.to].version);
    }
  }
  if (!visit.isFinal) network_.SetFlags(visit.version, WordNetwork::kFinal, false);
}

void PhraseRemoval::Run() {
  if (nbrPhrases_ == 0) return;
  FindShared();
  MakeVersions();
  for (const std::uint32_t visit : done_) {
    const bool stays = visits_[visit].version != WordNetwork::kNoNode;
    if (stays && visits_[visit].isTouched) Change(visits_[visit]);
  }
  const auto goes = [](const Node& node) {
    return !node.isFixed && !node.isShared && !node.isTaken;
  };
  for (const auto& [id, node] : nodes_) {
    if (goes(node)) network_.ClearFollowers(id);
  }
  // What was shared may have lost all who led to it, too. In done_, each word stands behind those
  // that follow it.
  const auto removeIfAlone = [this](NodeId node) {
    const bool isAlone = network_.Exists(node) && network_.GetNbrPredecessors(node) == 0;
    if (isAlone) parts_.RemoveWord(node);
  };
  for (const std::uint32_t visit : done_ | std::views::reverse) {
    const NodeId node = visits_[visit].node;
    if (!nodes_.at(node).isFixed) removeIfAlone(node);
  }
  for (const Step& step : steps_) {
    if (step.to == kLastWord) removeIfAlone(step.follower);
  }
}

}  // namespace

std::uint64_t RemovePhrases(LexTreeParts& parts, const RuleNames::Rule& rule,
                            std::span<const WordPattern> pattern, bool anywhere) {
  PhraseRemoval removal(parts, rule, pattern, anywhere);
  removal.Run();
  for (const Place& place : rule.places) {
    if (parts.network.HasFollowers(place.entry)) continue;
    parts.network.SetFlags(place.entry, WordNetwork::kActive, false);
  }
  return removal.nbrPhrases();
}

bool ClearPhrases(LexTreeParts& parts, const RuleNames::Rule& rule) {
  PhraseRemoval removal(parts, rule, {}, true);
  if (removal.HasOtherRules()) return false;
  removal.Run();
  for (const Place& place : rule.places) {
    // It was final if nothing had to be said.
    parts.network.SetFlags(place.entry, WordNetwork::kActive | WordNetwork::kFinal, false);
    parts.network.ClearFollowers(place.entry);
  }
  return true;
}

}  // namespace tessal

/*
 * Builds a lexical tree grammar from plain words and phrases, and reads such a grammar back in two
 * forms. PhrasesOfRule walks the word network from a rule's entry to its exit and lists the
 * phrases on the way, while WriteAsFst writes the network as a transducer with its own dictionary,
 * one state per word node. Both take a word's pronunciations from UnitsOf as plain unit sequences.
 * Rules are passed through on the way to the words behind them and don't appear in either result.
 */
#include "tessal/authoring/lex_tree_builder.h"

#include <algorithm>
#include <map>
#include <memory_resource>
#include <sstream>
#include <stdexcept>

namespace tessal::authoring {
namespace {

using NodeId = WordNetwork::NodeId;

// Follows the tree's path to each end of the word and strings the units of its entries together.
// Ends with equal units count once, as the result is a set.
std::set<std::vector<UnitId>> UnitsOf(const ILexTreeCtx& grammar, NodeId word) {
  std::set<std::vector<UnitId>> pronunciations;
  for (const WordNetwork::WordEndId wordEnd : grammar.GetNetwork().GetWordEnds(word)) {
    std::vector<UnitId> units;
    for (const HMMDict::EntryId entry : grammar.GetTree().FetchPath(wordEnd)) {
      const auto part = grammar.GetHmmDict()[entry].units();
      units.insert(units.end(), part.begin(), part.end());
    }
    pronunciations.insert(units);
  }
  return pronunciations;
}

// Every way from a node of the network to the exit of a rule.
class PhraseCollector {
 public:
  PhraseCollector(LexTreeContext& ctx, NodeId exit)
      : ctx_(ctx), network_(ctx.GetNetwork()), exit_(exit) {}

  // Goes depth first along every path, so the network must have no cycle behind the node. A phrase
  // reached on two paths is entered twice.
  void Collect(NodeId node) {
    const auto rules = network_.RulesAfter(node);
    // Where nothing follows the rule, nothing follows its last words.
    const bool isEnd =
        !network_.HasFollowers(exit_) && !network_.HasFollowers(node) && !network_.IsRule(node);
    // One condition covers both ways to end, so a node that meets both still enters its phrase
    // once.
    if (isEnd || std::ranges::count(rules, exit_) != 0) phrases.insert(phrase_);
    for (const NodeId rule : rules) {
      if (rule != exit_) Collect(rule);
    }
    for (const NodeId word : network_.WordsAfter(node)) {
      const std::uint32_t text = network_.GetText(word);
      phrase_.push_back({text != WordNetwork::kNoId ? ctx_.FetchString(text) : std::nullopt,
                         network_.GetUserId(word), UnitsOf(ctx_, word)});
      Collect(word);
      // Takes the word off again, so that the next one continues from the same beginning.
      phrase_.pop_back();
    }
  }

  std::multiset<LexTreePhrase> phrases;

 private:
  LexTreeContext& ctx_;
  const WordNetwork& network_;
  NodeId exit_;
  // The words from the entry to the node being visited.
  LexTreePhrase phrase_;
};

// The words behind a node, and whether what is said may end there.
struct Followers {
  std::set<NodeId> words;
  bool mayEnd = false;
};

void CollectFollowers(const WordNetwork& network, NodeId node, std::set<NodeId>& seen,
                      Followers& followers) {
  // Passing through a final rule is enough: the flag is gathered over all the rules reached from
  // the first node.
  followers.mayEnd |= network.IsFinal(node);
  for (const NodeId rule : network.RulesAfter(node)) {
    // `seen` ends the recursion where rules lead back to one another. Inactive rules are left out
    // along with what is reached through them alone.
    if (network.IsActive(rule) && seen.insert(rule).second) {
      CollectFollowers(network, rule, seen, followers);
    }
  }
  for (const NodeId word : network.WordsAfter(node)) {
    if (network.IsActive(word)) followers.words.insert(word);
  }
}

}  // namespace

Ref<LexTreeContext> MakeLexTree(Ref<AcMod> model, const GrammarSpec& spec, std::uint16_t treeType) {
  LexTreeSpec options{.grammar = "grammar", .rule = "phrases"};
  options.treeType = treeType;
  options.isLoop = spec.isLoop;
  options.hasUserIds = true;
  const auto ctx = NewRef<LexTreeContext>(std::move(model), options);
  std::map<std::string, const GrammarWord*> words;
  // Holds pointers into `spec`, and the first of two words with the same text wins.
  for (const GrammarWord& word : spec.words) words.emplace(word.text, &word);
  for (const std::string& phrase : spec.phrases) {
    std::istringstream in(phrase);
    std::vector<LexTreeWord> parts;
    std::vector<std::vector<TranscriptionItem>> items;
    for (std::string text; in >> text;) {
      const auto word = words.find(text);
      if (word == words.end()) throw std::runtime_error("Unknown word: " + text);
      // The lists stay alive until AddWords has run. When the outer vector grows, the inner ones
      // are moved and their elements stay where they are.
      std::vector<TranscriptionItem>& ways = items.emplace_back();
      for (const std::string& way : word->second->pronunciations) {
        ways.push_back({TranscriptionType::Text, way, {}});
      }
      parts.push_back(
          {word->second->text, word->second->userId.value_or(WordNetwork::kNoId), ways});
    }
    if (!ctx->AddWords({options.grammar, options.rule}, parts).complete) {
      throw std::runtime_error("Can't be pronounced: " + phrase);
    }
  }
  return ctx;
}

std::multiset<LexTreePhrase> PhrasesOfRule(LexTreeContext& ctx, const RuleDef& ruleDef,
                                           std::size_t place) {
  // The rule must exist in the grammar; `place` counts its places from 0.
  const RuleNames::Place& at = ctx.GetRuleNames().FindRule(ruleDef)->places.at(place);
  PhraseCollector collector(ctx, at.exit);
  collector.Collect(at.entry);
  return std::move(collector.phrases);
}

LexTreeFst WriteAsFst(ILexTreeCtx& grammar, const AcMod& model, fst::Weight wordPenalty) {
  const WordNetwork& network = grammar.GetNetwork();
  auto dictionary = std::make_unique<HMMDict>(&model);
  const auto silence = static_cast<UnitId>(model.GetHeader().silenceState);
  // One state for each word that was said, and one before the first.
  fst::FSTFlatBuilder builder;
  // Node ids lie below the limit, so this one is free for the state before the first word.
  const fst::StateId before = network.GetNodeLimit();
  const auto addWord = [&](fst::StateId from, NodeId word) {
    std::set<std::vector<UnitId>> ways = UnitsOf(grammar, word);
    if (from == before) {
      // At the very start a word may also lack its first unit: units 5, 6, 7 go in as 6, 7 too. A
      // single unit isn't shortened, since nothing would be left. The second call gives a set of
      // its own to walk while `ways` grows.
      for (const std::vector<UnitId>& units : UnitsOf(grammar, word)) {
        if (units.size() > 1) ways.insert({units.begin() + 1, units.end()});
      }
    }
    for (std::vector<UnitId> units : ways) {
      // The first round adds the units as they are, the second with silence behind them, so a
      // pause after a word is optional.
      for (int i = 0; i != 2; ++i) {
        // The output is the node id + 1, which keeps 0 from standing for a word. The first word is
        // free of the penalty.
        builder.AddArc(from, {word, dictionary->AddUnitSequence(units), word + 1,
                              from == before ? 0 : wordPenalty});
        units.push_back(silence);
      }
    }
  };
  builder.AddState(before, 0);
  builder.SetInitialState(before);
  addWord(before, network.GetStartNode());
  for (NodeId word = 0; word != network.GetNodeLimit(); ++word) {
    // Rules get no state; CollectFollowers has looked through them by the time arcs are added.
    if (!network.Exists(word) || network.IsRule(word)) continue;
    std::set<NodeId> seen;
    Followers followers;
    CollectFollowers(network, word, seen, followers);
    // The start node isn't final even if the grammar may end there, so at least one word must
    // follow it.
    const bool isFinal = followers.mayEnd && word != network.GetStartNode();
    builder.AddState(word, isFinal ? fst::FSTFlagStateIsFinal : 0);
    for (const NodeId follower : followers.words) addWord(word, follower);
  }
  // The arcs' inputs are entries of this dictionary, so the two must stay together.
  return {builder.Finish(), std::move(dictionary)};
}

}  // namespace tessal::authoring

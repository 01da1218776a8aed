/*
 * Writes out a grammar without rules as a tree of its phrases. TreeBuilder first makes the paths
 * of each node, then walks the network depth first from the start, and on reaching the end enters
 * the words on its stack into the tree with the ways to say them. The phrases are stored as node
 * numbers, so the pronunciations and user ids, which also go by node, are handed over unchanged.
 */
#include <memory_resource>
#include <utility>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/treectx/icf/icf_compiler.h"
#include "tessal/treectx/words/word_path.h"

namespace tessal {
namespace {

using NodeId = IcfGrammar::NodeId;

constexpr std::uint32_t kUnknownTreeType = 0x7de650db;
// A small grammar may have more phrases than a tree can hold.
constexpr std::uint32_t kMaxWays = 1 << 22;
// Many ways may lead to words that can't be said.
constexpr std::uint32_t kMaxSteps = 1 << 26;

constexpr const char* kTooMany = "Too many phrases";

// Writes every way through the grammar into the tree.
class TreeBuilder {
 public:
  TreeBuilder(const IcfGrammar& grammar, const PhoneticTree& phones, TreeContextParts& parts)
      : grammar_(grammar), tree_(parts.tree) {
    std::vector<std::uint16_t> symbols;
    for (NodeId node = 0; node != grammar.GetNbrNodes(); ++node) {
      std::vector<WordPath>& paths = paths_.emplace_back();
      const auto [begin, end] = grammar.pronunciations.GetRange(node);
      for (std::uint32_t p = begin; p != end; ++p) {
        const TranscriptionType type = grammar.pronunciations.Fetch(p, symbols);
        WordPath path =
            MakeWordPath({type, {}, symbols}, tree_.GetContextMode(), phones, *parts.dictionary);
        // A word left without paths can't be said, and Run doesn't go through it.
        if (!path.empty()) paths.push_back(std::move(path));
      }
    }
  }

  void Run(std::uint32_t maxWords) {
    // The words said so far, behind the start, and which of the last one's followers comes next.
    std::vector<NodeId> nodes = {grammar_.start};
    // Grows and shrinks together with `nodes`: each entry is a position among the followers of the
    // node at the same depth.
    std::vector<std::size_t> next = {0};
    while (!nodes.empty()) {
      const std::vector<NodeId>& followers = grammar_.followers[nodes.back()];
      if (next.back() == followers.size()) {
        nodes.pop_back();
        next.pop_back();
        continue;
      }
      const NodeId follower = followers[next.back()++];
      // This is asked before the paths, as the end needs no pronunciation.
      if (grammar_.followers[follower].empty()) {
        // With the start alone on the stack nothing was said, and no empty phrase is entered.
        if (nodes.size() > 1) AddPhrase(std::span(nodes).subspan(1));
      } else if (!paths_[follower].empty()) {
        // `nodes` has the start too, so its size is the number of words with the new one. With
        // maxWords 2, {start, a} still takes b, but {start, a, b} takes no third word. A loop that
        // can be said ends here, unless a limit strikes first.
        if (nodes.size() > maxWords) {
          throw DataError("Loops are not supported in Tree context! ");
        }
        if (++nbrSteps_ > kMaxSteps) throw LimitError(kTooMany);
        nodes.push_back(follower);
        next.push_back(0);
      }
    }
  }

 private:
  void AddPhrase(std::span<const NodeId> words) {
    std::vector<std::vector<WordPath>> paths;
    for (const NodeId word : words) paths.push_back(paths_[word]);
    // One value serves all ways to say the phrase: two words with 2 and 3 paths have up to 6 ways,
    // but share it.
    const std::uint32_t value = tree_.AddValue(words);
    ForEachWay(paths, tree_.GetEntry(PrefixTree::kRoot), [&](const WordPath& way) {
      if (++nbrWays_ > kMaxWays) throw LimitError(kTooMany);
      tree_.AddWay(way, value);
    });
  }

  const IcfGrammar& grammar_;
  WordTree& tree_;
  std::vector<std::vector<WordPath>> paths_;  // by node
  // Counts over all phrases, not for each one.
  std::uint32_t nbrWays_ = 0;
  std::uint32_t nbrSteps_ = 0;
};

}  // namespace

Ref<TreeContext> CompileIcfToWordTree(IcfGrammar grammar, Ref<AcMod> model, std::uint32_t treeType,
                                      std::uint32_t maxWords) {
  if (!grammar.HasNames()) {
    throw DataError("Icf stream should have Ids or Strings for TreeCtx!");
  }
  if (treeType > 2) throw InternalError(kUnknownTreeType);
  if (grammar.rules) {
    throw DataError(
        "TreeContextBuilder excepts section BINBLOCKCTXICF_SECTIONID_BNFINFO to be absent!");
  }
  TreeContextParts parts = MakeEmptyTreeParts(*model, 0, treeType, maxWords);
  // The builder reads the pronunciations by reference, so it has to be done before they are moved
  // out of the grammar.
  TreeBuilder(grammar, model->BorrowPhoneticTree(), parts).Run(maxWords);
  parts.pronunciations = std::move(grammar.pronunciations);
  parts.userIds = std::move(grammar.userIds);
  parts.startWord = grammar.start;
  parts.endWord = grammar.end;
  return NewRef<TreeContext>(std::move(model), std::move(grammar.texts), std::move(parts));
}

}  // namespace tessal

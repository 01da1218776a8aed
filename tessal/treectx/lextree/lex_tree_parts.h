// What a lexical-tree grammar consists of, besides the texts of its words.
//
// Tree and network know each other by the numbers of word ends. Whoever adds or removes words does
// it here, so that both agree: where a pronunciation ends in the tree, a word ends in the network.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/platform/block_stream.h"
#include "tessal/treectx/lextree/lexical_tree.h"
#include "tessal/treectx/lextree/rule_names.h"
#include "tessal/treectx/lextree/word_network.h"

namespace tessal {

struct LexTreeParts {
  using Path = std::vector<LexicalTree::EntryId>;

  std::unique_ptr<HMMDict> dictionary;
  LexicalTree tree;
  WordNetwork network;
  RuleNames rules;

  // Without nodes and pronunciations. `treeType` is PhoneContexts::type.
  static LexTreeParts MakeEmpty(const AcMod& model, std::uint16_t treeType, bool hasTexts,
                                bool hasUserIds);
  // Reads the sections of a stored grammar. DataError for one that is missing or damaged, or
  // without a start node, with which nothing could be recognised. `model` may be null and must
  // outlive the parts.
  static LexTreeParts Read(const BlockStreamReader& stream, const AcMod* model);
  // All sections but the names of the rules, behind which the texts stand. `texts` are the keys
  // that the nodes have there.
  void Write(BlockStreamWriter& writer, std::span<const WordNetwork::NodeId> numbers,
             std::span<const std::uint32_t> texts) const;
  void WriteRules(BlockStreamWriter& writer, std::span<const WordNetwork::NodeId> numbers) const;

  // The last step of building: takes the names of the rules from a block as in rule_block.h.
  // DataError when it is damaged or doesn't fit, or when no utterance could begin.
  void ReadRules(std::span<const std::byte> block);

  LexTreeParts Copy() const;
  // Takes in another grammar, whose start rules then follow the start word of this one. `texts` are
  // the keys that its nodes get. DataError when the two don't fit together, LimitError when
  // together they are too large; this one is then of no more use.
  void Merge(const LexTreeParts& other, std::span<const std::uint32_t> texts);

  // Lets pronunciations end at a word. Failures of tree and network; some may have been added then.
  void AddPronunciations(WordNetwork::NodeId word, std::span<const Path> paths);
  // REQUIRES: no node is followed by the word.
  void RemoveWord(WordNetwork::NodeId word) noexcept;
  // Makes the dictionary anew without what only removed words had. Its entries get other numbers.
  void DropUnusedEntries();
};

}  // namespace tessal

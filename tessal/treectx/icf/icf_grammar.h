// A compiled grammar in the form that doesn't depend on what becomes of it.
//
// It is a network of words, as that of a lexical-tree grammar: every place of a word, and every
// place where a rule is entered or left, is a node, and what is said is a way from the start node
// to the end node. Neither of these two is a word of the grammar: they are the silence around it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/context/word_strings.h"
#include "tessal/platform/block_stream.h"
#include "tessal/treectx/words/word_pronunciations.h"

namespace tessal {

class AcMod;

inline constexpr StreamType BINBLOCKCTXICF_TYPE = 0x155afd70;
inline constexpr StreamVersion kIcfVersion = 0x20000;
inline constexpr SectionId kIcfWordIdSection = 0x155b0295;
// As the section of word ids; grammars that become an FST take it instead.
inline constexpr SectionId kIcfIdMappingSection = 0x3b81068c;
inline constexpr SectionId BINBLOCKCTXICF_SECTIONID_CONTEXT = 0x155b027f;
inline constexpr SectionId BINBLOCKCTXICF_SECTIONID_BNFINFO = 0x173e3d82;

inline constexpr const char* kDamagedIcf = "Damaged icf context";

struct IcfGrammar {
  using NodeId = std::uint32_t;

  // What a node is.
  static constexpr std::uint16_t ICFNODE_RULE = 0x20;  // never said itself

  // DataError when the stream is damaged or something else, VersionError when it is too new,
  // InconsistentError when it was made for another model.
  static IcfGrammar Read(const BlockStreamReader& stream, const AcMod& model);

  std::uint32_t GetNbrNodes() const noexcept {
    return static_cast<std::uint32_t>(followers.size());
  }
  bool IsRule(NodeId node) const noexcept { return (flags[node] & ICFNODE_RULE) != 0; }
  bool HasNames() const noexcept { return texts.HasStrings() || userIds; }

  // --- all by node ---
  std::vector<std::vector<NodeId>> followers;  // in ascending order, each once
  std::vector<std::uint16_t> flags;
  WordPronunciations pronunciations;
  WordStrings texts;
  std::vector<std::uint32_t> textKeys;  // in the pool of `texts`; empty without texts
  std::optional<std::vector<std::uint32_t>> userIds;
  std::optional<std::vector<std::uint32_t>> idMapping;

  NodeId start = 0;
  NodeId end = 0;
  // A block as in rule_block.h.
  std::optional<std::vector<std::byte>> rules;
};

}  // namespace tessal

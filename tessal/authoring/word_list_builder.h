// Makes word lists from plain data, and tells all that is in one.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal::authoring {

// The phrases of a grammar, or its words when it has none, as a list with texts; without a user id
// of its own a word gets its place in `spec.words`. `options` and `treeType` are those of
// TreeContext. The model needs the phone for any speech: see ModelSpec::AddWakeUpSymbols. Throws
// std::runtime_error for a word that isn't in the grammar or can't be pronounced.
Ref<TreeContext> MakeWordList(Ref<AcMod> model, const GrammarSpec& spec, std::uint32_t options = 0,
                              std::uint32_t treeType = 0);

// A stream with the object, and a word list from such a stream.
std::vector<std::byte> ArchiveToBytes(IArchivable& object);
Ref<TreeContext> LoadWordList(std::span<const std::byte> stream, const Ref<AcMod>& model);

// One way through a tree: the entries from the root to the leaf, both excluded, and what was said.
struct WordTreeWay {
  std::vector<std::uint16_t> entries;
  std::vector<std::uint32_t> words;

  friend auto operator<=>(const WordTreeWay&, const WordTreeWay&) = default;
};
// Sorted; a way that two leaves end stands there twice.
std::vector<WordTreeWay> WaysOf(const WordTree& tree);

}  // namespace tessal::authoring

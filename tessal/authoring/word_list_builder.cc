#include "tessal/authoring/word_list_builder.h"

#include <algorithm>
#include <map>
#include <sstream>
#include <stdexcept>

namespace tessal::authoring {
namespace {

void Collect(const WordTree& tree, WordTree::NodeId node, std::vector<std::uint16_t>& entries,
             std::vector<WordTreeWay>& ways) {
  const std::span<const PrefixTree::Node> children = tree.nodes().Children(node);
  for (std::uint32_t i = 0; i < children.size(); ++i) {
    const WordTree::NodeId child = tree.nodes()[node].firstChild + i;
    if (tree.IsLeaf(child)) {
      tree.FetchWords(children[i].value, ways.emplace_back(WordTreeWay{entries, {}}).words);
      continue;
    }
    entries.push_back(children[i].entry);
    Collect(tree, child, entries, ways);
    entries.pop_back();
  }
}

}  // namespace

Ref<TreeContext> MakeWordList(Ref<AcMod> model, const GrammarSpec& spec, std::uint32_t options,
                              std::uint32_t treeType) {
  std::map<std::string, std::uint32_t> wordOf;
  for (const GrammarWord& word : spec.words) {
    wordOf.emplace(word.text, static_cast<std::uint32_t>(wordOf.size()));
  }
  std::vector<std::string> phrases = spec.phrases;
  if (phrases.empty()) {
    for (const GrammarWord& word : spec.words) phrases.push_back(word.text);
  }
  const auto list = NewRef<TreeContext>(std::move(model), options | TREECTX_OPT_FLATLIST, treeType);
  for (const std::string& phrase : phrases) {
    std::istringstream texts(phrase);
    std::vector<TreeCtxWord> words;
    std::vector<std::vector<TranscriptionItem>> items;
    for (std::string text; texts >> text;) {
      const auto found = wordOf.find(text);
      if (found == wordOf.end()) throw std::runtime_error("Unknown word: " + text);
      const GrammarWord& word = spec.words[found->second];
      std::vector<TranscriptionItem>& ways = items.emplace_back();
      for (const std::string& way : word.pronunciations) {
        ways.push_back({TranscriptionType::Text, way, {}});
      }
      words.push_back({word.text, word.userId.value_or(found->second), ways});
    }
    if (!list->AddStrings(words).complete)
      throw std::runtime_error("The model lacks phones of " + phrase);
  }
  return list;
}

std::vector<std::byte> ArchiveToBytes(IArchivable& object) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource());
  object.Archive(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

Ref<TreeContext> LoadWordList(std::span<const std::byte> stream, const Ref<AcMod>& model) {
  CtxFactory factory;
  AddTreeContext(factory);
  const Ref<ICtx> list =
      factory.Create(BlockStreamReader(OpenMemoryReader(stream, std::pmr::new_delete_resource()),
                                       std::pmr::new_delete_resource()),
                     model);
  return Ref<TreeContext>(static_cast<TreeContext*>(list.get()));
}

std::vector<WordTreeWay> WaysOf(const WordTree& tree) {
  std::vector<WordTreeWay> ways;
  std::vector<std::uint16_t> entries;
  Collect(tree, PrefixTree::kRoot, entries, ways);
  std::ranges::sort(ways);
  return ways;
}

}  // namespace tessal::authoring

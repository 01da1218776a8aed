#include "treectx/words/tree_context_parts.h"

#include <algorithm>
#include <utility>

#include "context/word_strings.h"
#include "distance/model/asr_stream_info.h"
#include "platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kSectionVersion = 0x10000;
constexpr SectionId kHmmDictSection = 0x13497ddc;
constexpr SectionId kTreeSection = 0x135856e9;
constexpr SectionId kPronunciationSection = 0x1446df01;

Buffer FetchOnly(const BlockStreamReader& stream, SectionId id, const char* message) {
  auto section = stream.FetchSection(id, 0, kSectionVersion);
  if (!section || stream.NbrSections(id) != 1) throw DataError(message);
  return std::move(*section);
}

}  // namespace

void TreeContextParts::Align() {
  if (!userIds) return;
  pronunciations.PadTo(static_cast<std::uint32_t>(userIds->size()));
  userIds->resize(pronunciations.GetNbrWords(), kNoId);
}

TreeContextParts TreeContextParts::Read(const BlockStreamReader& stream, const AcMod* model) {
  const Buffer dictionary = FetchOnly(
      stream, kHmmDictSection,
      "Buffer is missing section BINBLOCKTREECONTEXT_SECTIONID_HMMDICT or section occurs more than "
      "once");
  const Buffer tree = FetchOnly(
      stream, kTreeSection,
      "Buffer is missing section BINBLOCKTREECONTEXT_SECTIONID_TDTREE or section occurs more than "
      "once");
  const Buffer pronunciations = FetchOnly(
      stream, kPronunciationSection,
      "Buffer is missing section BINBLOCKTREECONTEXT_SECTIONID_PRONS or section occurs more than "
      "once");
  TreeContextParts parts{std::make_unique<HMMDict>(dictionary.bytes(), model), WordTree(0), {}, {}};
  parts.pronunciations =
      WordPronunciations::Read(pronunciations.bytes(), parts.startWord, parts.endWord);
  if (const auto ids = stream.FetchSection(kTreeIdMapSection, 0, kSectionVersion)) {
    parts.userIds = ReadIdArray(ids->bytes());
  }
  parts.Align();
  const std::uint32_t nbrWords = parts.pronunciations.GetNbrWords();
  if (parts.startWord != parts.endWord && std::max(parts.startWord, parts.endWord) >= nbrWords) {
    throw DataError("Corrupted BINBLOCKTREECONTEXT_SECTIONID_PRONS section!");
  }
  parts.tree = WordTree::Read(tree.bytes(), *parts.dictionary, nbrWords);
  return parts;
}

void TreeContextParts::Write(BlockStreamWriter& writer) const {
  ByteWriter entries, nodes, words;
  dictionary->WriteBuffer(entries);
  tree.Write(nodes);
  pronunciations.Write(words, startWord, endWord);
  if (!writer.IsTypeSet()) writer.SetStreamType(kTreeCtxStream, kTreeCtxVersion);
  writer.WriteSection(kHmmDictSection, kSectionVersion, entries.bytes());
  writer.WriteSection(kTreeSection, kSectionVersion, nodes.bytes());
  writer.WriteSection(kPronunciationSection, kSectionVersion, words.bytes());
}

}  // namespace tessal

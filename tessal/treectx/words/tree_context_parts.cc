/*
 * Turns the parts of a word list into sections of a block stream and back. Reading follows
 * dependence: the dictionary comes first and the tree last, since the tree is read against that
 * dictionary and the number of words. Writing fills its three buffers before it touches the
 * writer, so a part that is too large leaves the stream as it was.
 */
#include "tessal/treectx/words/tree_context_parts.h"

#include <algorithm>
#include <utility>

#include "tessal/context/word_strings.h"
#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kSectionVersion = 0x10000;
constexpr SectionId kHmmDictSection = 0x13497ddc;
constexpr SectionId kTreeSection = 0x135856e9;
constexpr SectionId kPronunciationSection = 0x1446df01;

}  // namespace

void TreeContextParts::Align() {
  if (!userIds) return;
  // The longer table decides: 5 ids and 3 words give two more words without pronunciations, 3 ids
  // and 5 words give two more ids of kNoId.
  pronunciations.PadTo(static_cast<std::uint32_t>(userIds->size()));
  userIds->resize(pronunciations.GetNbrWords(), kNoId);
}

TreeContextParts TreeContextParts::Read(const BlockStreamReader& stream, const AcMod* model) {
  const Buffer dictionary =
      stream.FetchOnly(kHmmDictSection, kSectionVersion, "BINBLOCKTREECONTEXT_SECTIONID_HMMDICT");
  const Buffer tree =
      stream.FetchOnly(kTreeSection, kSectionVersion, "BINBLOCKTREECONTEXT_SECTIONID_TDTREE");
  const Buffer pronunciations = stream.FetchOnly(kPronunciationSection, kSectionVersion,
                                                 "BINBLOCKTREECONTEXT_SECTIONID_PRONS");
  TreeContextParts parts{std::make_unique<HMMDict>(dictionary.bytes(), model), WordTree(0), {}, {}};
  parts.pronunciations =
      WordPronunciations::Read(pronunciations.bytes(), parts.startWord, parts.endWord);
  if (const auto ids = stream.FetchSection(kTreeIdMapSection, 0, kSectionVersion)) {
    parts.userIds = ReadIdArray(ids->bytes());
  }
  // Must come before the words are counted, as the tree may name words that have only an id.
  parts.Align();
  const std::uint32_t nbrWords = parts.pronunciations.GetNbrWords();
  // Equal values mean that there are no such words, so 0 and 0 pass even in a list of 0 words.
  const bool hasEnds = parts.startWord != parts.endWord;
  if ((hasEnds && std::max(parts.startWord, parts.endWord) >= nbrWords) ||
      (model != nullptr && !parts.pronunciations.Fit(*model))) {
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

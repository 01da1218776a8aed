// Beside the sections that dictionary, tree, network and rules write themselves, a grammar has two
// that join tree and network. Word ends stand in the order of the tree's section. Little-endian:
//
//     FSMTRANSINFO = (nbrWords:u16 firstLevel:u8 pathLength:u8 word:u32*)*      for each word end
//     FSMTRANS     = ((firstLevel:u24 nbrWordEnds:u8):u32 wordEnd:u32*)*        for each word
//
// `firstLevel` is the position of the path's first node among the children of the root, at most
// 255; a word has those of its first three word ends, the last of them in the lowest byte. A path
// of 256 nodes or more has the length 0. The second section says nothing new, and is only checked.
#include "tessal/treectx/lextree/lex_tree_parts.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "tessal/distance/model/ac_mod.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;
using WordEndId = LexicalTree::WordEndId;

constexpr StreamVersion kPartsVersion = 0x10000;
constexpr SectionId BINBLOCKLEXTREECONTEXT_SECTIONID_HMMDICT = 0x15a9a792;
constexpr SectionId BINBLOCKTREECONTEXT_SECTIONID_LEXTREE = 0x15a9a85a;
constexpr SectionId BINBLOCKTREECONTEXT_SECTIONID_FSM = 0x15a9a891;
constexpr SectionId BINBLOCKTREECONTEXT_SECTIONID_FSMTRANSINFO = 0x15c17903;
constexpr SectionId BINBLOCKTREECONTEXT_SECTIONID_FSMTRANS = 0x15c18a9a;
constexpr SectionId BINBLOCKLEXTREECONTEXT_SECTIONID_FSMBNFINFO = 0x17331780;

// Each first level takes one byte, and the fourth byte of the 32-bit record head holds the number
// of word ends, so three is all that fits.
constexpr std::size_t kMaxPacked = 3;

// Type 0 gets no flags and type 1 gets both; whatever else comes in, such as 2 or 5, gets the key
// table alone.
std::uint32_t DictionaryFlagsOf(std::uint16_t treeType) noexcept {
  if (treeType == 0) return 0;
  return treeType == 1 ? HMMDICT_FLAG_KEYTABLE | HMMDICT_FLAG_CENTREONLY : HMMDICT_FLAG_KEYTABLE;
}

// Fills the links between words and word ends, which neither tree nor network has after its own
// section was read. A record doesn't name its word: the nodes are taken in the order of their
// numbers and rules have no record, so skipping by another condition than Write does would shift
// all later records.
void ReadPronunciations(std::span<const std::byte> section, LexTreeParts& parts) {
  ByteReader in(section, "Error in FSMTRANS section");
  WordNetwork& network = parts.network;
  std::vector<WordEndId> wordEnds;
  for (NodeId word = 0; word != network.GetNodeLimit(); ++word) {
    if (network.IsRule(word)) continue;
    // The lowest byte is the number of word ends. A head of 0x00010202 announces two, and its
    // upper bytes, the first levels 1 and 2, are ignored.
    in.ReadArray<WordEndId>(in.U32() & 0xFF, wordEnds);
    for (const WordEndId wordEnd : wordEnds) {
      // Must come before the number is used. The limit is enough as a test here: a tree fresh from
      // its section numbers its word ends from 0 without gaps.
      in.Check(wordEnd < parts.tree.GetWordEndLimit());
      network.AddWordEnd(word, wordEnd);
    }
  }
}

// Compares the stored words of each word end with what ReadPronunciations has built, and so must
// run after it. It changes nothing in `parts`.
void CheckWordEnds(std::span<const std::byte> section, const LexTreeParts& parts) {
  ByteReader in(section, "Error in FSMTRANSINFO section");
  std::vector<NodeId> words;
  for (WordEndId wordEnd = 0; wordEnd != parts.tree.GetWordEndLimit(); ++wordEnd) {
    const std::uint16_t nbrWords = in.U16();
    // First level and path length are passed over, not compared with the tree.
    in.Skip(2);
    in.ReadArray<NodeId>(nbrWords, words);
    // The comparison below goes element by element, so order and repetition in the stored list are
    // evened out first: 7 3 7 becomes 3 7.
    std::ranges::sort(words);
    words.erase(std::unique(words.begin(), words.end()), words.end());
    in.Check(std::ranges::equal(words, parts.network.GetWordsAt(wordEnd)));
  }
}

// The entries that the tree needs, and their numbers in a dictionary without the others: those of
// removed words and refused phrases.
struct UsedEntries {
  // One flag for each entry of the present dictionary, by its present number.
  std::vector<bool> isUsed;
  // Also indexed by the present number, and meaningful just where `isUsed` is set.
  std::vector<HMMDict::EntryId> numbers;
};

// Goes through the tree from the root on. The root's own entry thus counts as used even when no
// pronunciation has it.
UsedEntries FindUsedEntries(const LexTreeParts& parts) {
  const LexicalTree& tree = parts.tree;
  std::vector<bool> isUsed(parts.dictionary->size());
  for (LexicalTree::NodeId node = PrefixTree::kRoot; node != LexicalTree::kNoNode;
       node = tree.GetNext(node)) {
    isUsed[tree.nodes()[node].entry] = true;
  }
  // Has to be done before the next line moves `isUsed` away.
  std::vector<HMMDict::EntryId> numbers = HMMDict::NumberKept(isUsed);
  return {std::move(isUsed), std::move(numbers)};
}

// What is stored about the path to a word end.
struct PathInfo {
  std::uint8_t firstLevel = 0;
  std::uint8_t length = 0;
};

// Climbs from the word end to the child of the root above it, counting nodes without the root: the
// path 1 2 3 has the length 3. REQUIRES: the number belongs to a pronunciation, as those do that
// the tree's WriteBuffer returns.
PathInfo DescribePath(const LexicalTree& tree, WordEndId wordEnd) {
  const PrefixTree& nodes = tree.nodes();
  PrefixTree::NodeId node = tree.GetNode(wordEnd);
  std::uint32_t length = 1;
  for (; nodes[node].parent != PrefixTree::kRoot; node = nodes[node].parent) ++length;
  // Siblings have consecutive numbers, so the distance to the first one is the position: node 12
  // behind a first child 10 is at 2.
  const std::uint32_t position = node - nodes[PrefixTree::kRoot].firstChild;
  // Without the limit, the cast would turn position 300 into 44, which looks like a real one.
  return {static_cast<std::uint8_t>(std::min(position, 255U)),
          static_cast<std::uint8_t>(length < 256 ? length : 0)};
}

}  // namespace

LexTreeParts LexTreeParts::MakeEmpty(const AcMod& model, std::uint16_t treeType, bool hasTexts,
                                     bool hasUserIds) {
  const PhoneticTree& phones = model.BorrowPhoneticTree();
  auto dictionary = std::make_unique<HMMDict>(&model, DictionaryFlagsOf(treeType));
  // Building the tree may add the root's entry to the dictionary. The tree doesn't keep the
  // reference; it knows entries by number. There is no start node until a pronunciation of just
  // that entry is added.
  LexicalTree tree({treeType, phones.anyPhone, phones.anyPhone}, phones.pausePhone, *dictionary);
  return {std::move(dictionary), std::move(tree), WordNetwork(hasTexts, hasUserIds), {}};
}

LexTreeParts LexTreeParts::Read(const BlockStreamReader& stream, const AcMod* model) {
  const Buffer hmmDict = stream.FetchOnly(BINBLOCKLEXTREECONTEXT_SECTIONID_HMMDICT, kPartsVersion,
                                          "BINBLOCKLEXTREECONTEXT_SECTIONID_HMMDICT");
  const Buffer lexTree = stream.FetchOnly(BINBLOCKTREECONTEXT_SECTIONID_LEXTREE, kPartsVersion,
                                          "BINBLOCKTREECONTEXT_SECTIONID_LEXTREE");
  const Buffer fsm = stream.FetchOnly(BINBLOCKTREECONTEXT_SECTIONID_FSM, kPartsVersion,
                                      "BINBLOCKTREECONTEXT_SECTIONID_FSM");
  const Buffer wordEnds =
      stream.FetchOnly(BINBLOCKTREECONTEXT_SECTIONID_FSMTRANSINFO, kPartsVersion,
                       "BINBLOCKTREECONTEXT_SECTIONID_FSMTRANSINFO");
  const Buffer pronunciations =
      stream.FetchOnly(BINBLOCKTREECONTEXT_SECTIONID_FSMTRANS, kPartsVersion,
                       "BINBLOCKTREECONTEXT_SECTIONID_FSMTRANS");
  const Buffer rules = stream.FetchOnly(BINBLOCKLEXTREECONTEXT_SECTIONID_FSMBNFINFO, kPartsVersion,
                                        "BINBLOCKLEXTREECONTEXT_SECTIONID_FSMBNFINFO");

  // The order follows what each part needs: the tree checks its entries against the dictionary,
  // the links need tree and network, the check needs the links, and the rules need the words at
  // the start node.
  auto dictionary = std::make_unique<HMMDict>(hmmDict.bytes(), model);
  LexicalTree tree(lexTree.bytes(), *dictionary);
  WordNetwork network(fsm.bytes());
  LexTreeParts parts{std::move(dictionary), std::move(tree), std::move(network), {}};
  ReadPronunciations(pronunciations.bytes(), parts);
  CheckWordEnds(wordEnds.bytes(), parts);
  parts.ReadRules(rules.bytes());
  return parts;
}

void LexTreeParts::ReadRules(std::span<const std::byte> block) {
  // The silence at the beginning is that of the start word, and stays as long as that one.
  const LexicalTree::NodeId start = tree.GetStartNode();
  // The test for kNoNode must stand first, since the second one reads the value of that node.
  if (start == LexicalTree::kNoNode ||
      !NumberLists::Contains(network.GetWordsAt(tree.nodes()[start].value),
                             network.GetStartNode())) {
    throw DataError("Error in lextree section");
  }
  rules = RuleNames(block, network);
  for (const RuleNames::Grammar& grammar : rules.grammars()) {
    for (const RuleNames::Rule& rule : grammar.rules) {
      for (const RuleNames::Place& place : rule.places) {
        // Both ends of a place become boundaries, but just the entry can lose kActive below.
        network.SetFlags(place.entry, WordNetwork::kBoundary, true);
        network.SetFlags(place.exit, WordNetwork::kBoundary, true);
        // An exit may stand at the end of the grammar. Behind an entry there must be phrases.
        if (network.HasFollowers(place.entry)) continue;
        network.SetFlags(place.entry, WordNetwork::kActive, false);
      }
    }
  }
}

void LexTreeParts::Write(BlockStreamWriter& writer, std::span<const NodeId> numbers,
                         std::span<const std::uint32_t> texts) const {
  // A section goes to the writer after `fill` has returned, so one whose filling throws isn't
  // written.
  const auto write = [&](SectionId id, const auto& fill) {
    ByteWriter out;
    fill(out);
    writer.WriteSection(id, kPartsVersion, out.bytes());
  };
  const UsedEntries entries = FindUsedEntries(*this);
  // Stores a reduced copy and leaves the dictionary of this grammar as it is. The tree is written
  // with the matching `entries.numbers`, so both sections agree.
  write(BINBLOCKLEXTREECONTEXT_SECTIONID_HMMDICT,
        [&](ByteWriter& out) { HMMDict(*dictionary, entries.isUsed).WriteBuffer(out); });
  std::vector<WordEndId> wordEnds;
  write(BINBLOCKTREECONTEXT_SECTIONID_LEXTREE,
        [&](ByteWriter& out) { wordEnds = tree.WriteBuffer(entries.numbers, out); });

  // Indexed by word end number, hence sized by the limit: numbers freed by removed words leave
  // gaps that stay zero.
  std::vector<PathInfo> infos(tree.GetWordEndLimit());
  std::vector<std::uint32_t> positions(tree.GetWordEndLimit());
  write(BINBLOCKTREECONTEXT_SECTIONID_FSMTRANSINFO, [&](ByteWriter& out) {
    std::uint32_t position = 0;
    for (const WordEndId wordEnd : wordEnds) {
      // Word ends are stored by their place in the tree's section, because a reader numbers them
      // so. With the order 4 0 7, word end 4 becomes 0, 0 becomes 1 and 7 becomes 2. FSMTRANS
      // needs these positions and `infos`, so this section must be filled first.
      positions[wordEnd] = position++;
      const PathInfo info = infos[wordEnd] = DescribePath(tree, wordEnd);
      const std::span<const NodeId> words = network.GetWordsAt(wordEnd);
      out.U16(static_cast<std::uint16_t>(words.size()));
      out.U8(info.firstLevel);
      out.U8(info.length);
      for (const NodeId word : words) out.U32(numbers[word]);
    }
  });
  write(BINBLOCKTREECONTEXT_SECTIONID_FSM,
        [&](ByteWriter& out) { network.WriteBuffer(numbers, texts, out); });
  write(BINBLOCKTREECONTEXT_SECTIONID_FSMTRANS, [&](ByteWriter& out) {
    for (NodeId word = 0; word != network.GetNodeLimit(); ++word) {
      if (!network.Exists(word) || network.IsRule(word)) continue;
      const std::span<const WordEndId> ends = network.GetWordEnds(word);
      std::uint32_t packed = 0;
      // First levels 2, 7, 9 and 4 give 0x020709, the fourth being left out, and with the count
      // the head 0x02070904. A single word end with first level 5 gives 0x00000501.
      for (const WordEndId wordEnd : ends.first(std::min(ends.size(), kMaxPacked))) {
        packed = packed << 8 | infos[wordEnd].firstLevel;
      }
      out.U32(packed << 8 | static_cast<std::uint32_t>(ends.size()));
      for (const WordEndId wordEnd : ends) out.U32(positions[wordEnd]);
    }
  });
}

// `numbers` must be those given to Write, as the rules are looked up in the network stored with
// them.
void LexTreeParts::WriteRules(BlockStreamWriter& writer, std::span<const NodeId> numbers) const {
  ByteWriter out;
  rules.WriteBuffer(numbers, out);
  writer.WriteSection(BINBLOCKLEXTREECONTEXT_SECTIONID_FSMBNFINFO, kPartsVersion, out.bytes());
}

// Merging.

LexTreeParts LexTreeParts::Copy() const {
  // The tree is copied with its entry numbers, so the copied dictionary has to keep them. It is a
  // dictionary of its own, since editing adds entries.
  return {std::make_unique<HMMDict>(*dictionary, dictionary->GetTypeFlags()), tree, network, rules};
}

// The tests come before any change, so a DataError from them leaves this grammar intact. After
// that, nodes, followers, pronunciations and rule names are taken over in turn, translated by
// `nodes` and `entries`.
void LexTreeParts::Merge(const LexTreeParts& other, std::span<const std::uint32_t> texts) {
  if (other.tree.contexts() != tree.contexts()) {
    throw DataError("Error in lextree section: trying to merge a context with a different type");
  }
  const WordNetwork& theirs = other.network;
  // This goes one way: a grammar without user IDs or texts may take in one that has them.
  if (network.HasUserIds() && !theirs.HasUserIds()) {
    throw DataError("FSM section has no user IDs");
  }
  if (network.HasTexts() && !theirs.HasTexts()) throw DataError("FSM section has no string IDs");
  for (const RuleNames::Grammar& grammar : other.rules.grammars()) {
    // Grammars without a name don't clash, however many there are.
    if (!grammar.name.empty() && rules.HasGrammar(grammar.name)) {
      throw DataError(
          "Merge failed because merged contexts each contain a grammar with the same name");
    }
  }

  // From their node numbers to ours; numbers that no node has stay kNoNode.
  std::vector<NodeId> nodes(theirs.GetNodeLimit(), WordNetwork::kNoNode);
  for (NodeId node = 0; node != theirs.GetNodeLimit(); ++node) {
    if (!theirs.Exists(node)) continue;
    // Nobody is silent between two grammars: the second start word is only a rule.
    const bool isStart = node == theirs.GetStartNode();
    const auto flags =
        static_cast<WordNetwork::Flags>(theirs.GetFlags(node) | (isStart ? WordNetwork::kRule : 0));
    nodes[node] = network.AddNode(texts[node], theirs.GetUserId(node), flags);
  }
  const auto append = [&](std::vector<NodeId>& to, std::span<const NodeId> from) {
    for (const NodeId node : from) to.push_back(nodes[node]);
  };
  // A second pass, because a follower may have a higher number than the node before it and needs
  // its new number first.
  for (NodeId node = 0; node != theirs.GetNodeLimit(); ++node) {
    if (!theirs.Exists(node) || node == theirs.GetStartNode()) continue;
    std::vector<NodeId> followers;
    append(followers, theirs.RulesAfter(node));
    append(followers, theirs.WordsAfter(node));
    network.AddFollowers(nodes[node], followers);
  }
  const NodeId start = network.GetStartNode();
  const std::span<const NodeId> rulesAfter = network.RulesAfter(start);
  const std::span<const NodeId> wordsAfter = network.WordsAfter(start);
  // The spans look into the network, so their content is copied before ClearFollowers changes it.
  // The start word then gets our rules and words, followed by theirs.
  std::vector<NodeId> followers(rulesAfter.begin(), rulesAfter.end());
  followers.insert(followers.end(), wordsAfter.begin(), wordsAfter.end());
  append(followers, theirs.RulesAfter(theirs.GetStartNode()));
  append(followers, theirs.WordsAfter(theirs.GetStartNode()));
  network.ClearFollowers(start);
  network.AddFollowers(start, followers);

  const std::vector<HMMDict::EntryId> entries = dictionary->Merge(*other.dictionary);
  for (WordEndId wordEnd = 0; wordEnd != other.tree.GetWordEndLimit(); ++wordEnd) {
    // A number freed by a removed word has no node from which a path could be fetched.
    if (other.tree.GetNode(wordEnd) == LexicalTree::kNoNode) continue;
    Path path = other.tree.FetchPath(wordEnd);
    // The path must name our entries before it is looked up in our tree. Where `entries` has 6 for
    // 4 and 2 for 9, the path 4 9 becomes 6 2.
    for (LexicalTree::EntryId& entry : path) entry = entries[entry];
    for (const NodeId word : theirs.GetWordsAt(wordEnd)) {
      // Their start word is a mere rule now and gets no pronunciation; the silence of our own
      // start word serves both.
      if (word != theirs.GetStartNode()) AddPronunciations(nodes[word], std::span(&path, 1));
    }
  }
  rules.Merge(other.rules, nodes);
}

// Words.

void LexTreeParts::AddPronunciations(NodeId word, std::span<const Path> paths) {
  // AddPath returns the present word end when the path exists already, so words that sound alike
  // share one. REQUIRES: no path is empty.
  for (const Path& path : paths) {
    const WordEndId wordEnd = tree.AddPath(path);
    try {
      network.AddWordEnd(word, wordEnd);
    } catch (...) {
      // Takes back a word end that was made just now. One that other words have as well stays, and
      // so do the paths added in earlier rounds.
      if (network.GetWordsAt(wordEnd).empty()) tree.RemoveWordEnd(wordEnd);
      throw;
    }
  }
}

void LexTreeParts::RemoveWord(NodeId word) noexcept {
  // The list is fetched anew in each round because removing a link changes it.
  while (!network.GetWordEnds(word).empty()) {
    const WordEndId wordEnd = network.GetWordEnds(word).back();
    network.RemoveWordEnd(word, wordEnd);
    // The tree loses the pronunciation when its last word is gone. Its dictionary entries remain
    // until DropUnusedEntries.
    if (network.GetWordsAt(wordEnd).empty()) tree.RemoveWordEnd(wordEnd);
  }
  network.RemoveNode(word);
}

void LexTreeParts::DropUnusedEntries() {
  const UsedEntries entries = FindUsedEntries(*this);
  // The new dictionary is complete before the old one is released, so a failure here changes
  // nothing. The tree is renumbered right after, which can't throw; between the two steps its
  // entries don't fit the dictionary.
  dictionary = std::make_unique<HMMDict>(*dictionary, entries.isUsed);
  tree.RenumberEntries(entries.numbers);
}

}  // namespace tessal

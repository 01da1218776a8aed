// The stored form, little-endian:
//
//     section   = 0xff050000:u32 nbrNodes:u32 start:u32 stop:u32 followersAt:u32 idsAt:u32 ids:u32
//                 flags:u8* (0xAA up to a multiple of 4) followers* id*
//     followers = (count | flags):u32 node:u32*      of each node that has some; rules come first
//     id        = userId:u32 text:u32                of each node; what is missing isn't there
//
// `ids` tells in bit 0 whether nodes have user ids, in bit 4 whether they have texts. The flags of
// a node are those in memory; bit 0 says that it has no followers, bit 2 that it has no user id.
//
// A start word, a rule that it leads to, and the stop node, with texts 0, 1 and 2:
//
//     00 00 05 ff  03 00 00 00  00 00 00 00  02 00 00 00  20 00 00 00  28 00 00 00  10 00 00 00
//     00 81 81 aa  01 00 00 08  01 00 00 00  00 00 00 00  01 00 00 00  02 00 00 00
#include "tessal/treectx/lextree/word_network.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_set.hpp>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNetworkFormat = 0xff050000;
constexpr std::uint32_t kHasUserIds = 0x01;
constexpr std::uint32_t kHasTexts = 0x10;

// Stands in stored bytes only. In memory the same bit is kVacant, so it must be masked out before
// a stored byte becomes a node's flags.
constexpr WordNetwork::Flags kNoFollowers = 0x01;
constexpr WordNetwork::Flags kNoUserId = 0x04;
// Together 0xA2. kActive and kBoundary are left out, so the section doesn't tell which nodes were
// switched off; the reader works out kActive anew.
constexpr WordNetwork::Flags kStoredFlags =
    WordNetwork::kQuiet | WordNetwork::kFinal | WordNetwork::kRule;

// Of a list of followers; the lower bits are the count.
constexpr std::uint32_t kCountMask = 0xFFFFFF;
constexpr std::uint32_t kIsSorted = 0x04000000;
constexpr std::uint32_t kBeginsWithRules = 0x08000000;
constexpr std::size_t kMinSortedSize = 16;

}  // namespace

// Editing.

WordNetwork::NodeId WordNetwork::AddNode(std::uint32_t text, std::uint32_t userId, Flags flags) {
  // The number vacated last is taken first. Vacant numbers are chained through `nbrPredecessors`,
  // so the next one must be read before the node is reset.
  NodeId id = firstVacant_;
  if (id != kNoNode) {
    firstVacant_ = nodes_[id].nbrPredecessors;
    nodes_[id] = {};
  } else {
    if (nodes_.size() == kNoNode) throw LimitError("Max nbr FSM nodes exceeded");
    id = GetNodeLimit();
    nodes_.emplace_back();
  }
  Node& node = nodes_[id];
  // An id that isn't kept stays kNoId, also in the name that the index uses. Neither changes
  // later, so a node keeps its place in the index until it is removed.
  if (hasTexts_) node.text = text;
  if (hasUserIds_) node.userId = userId;
  node.flags = flags;
  ++nbrNodes_;
  if (index_) AddToIndex(id);
  return id;
}

// The index holds each existing node while there is one, so the name is found without a check.
// After removing 5 and then 7, `firstVacant_` is 7, node 7 names 5, and AddNode hands out 7 before
// 5.
void WordNetwork::RemoveNode(NodeId id) noexcept {
  ClearFollowers(id);
  if (index_) {
    const auto named = index_->nodes.find(nodes_[id].name());
    index_->lists.EraseSorted(named->second, id);
    if (named->second.size == 0) index_->nodes.erase(named);
  }
  nodes_[id].flags = kVacant;
  nodes_[id].nbrPredecessors = std::exchange(firstVacant_, id);
  --nbrNodes_;
}

void WordNetwork::AddFollower(NodeId node, NodeId follower) {
  if (!IsRule(follower)) {
    // Predecessors are counted only after the insertion: a duplicate must not count twice, and a
    // failure must leave the count as it was.
    if (!lists_.InsertSorted(nodes_[node].words, follower)) return;
  } else {
    const std::span<const NodeId> rules = RulesAfter(node);
    if (std::ranges::find(rules, follower) != rules.end()) return;
    lists_.Insert(nodes_[node].rules, 0, follower);
  }
  ++nodes_[follower].nbrPredecessors;
}

// Splits the followers by kind and drops repeated ones. With 4 as a rule, the followers 9, 4, 9, 2
// give the rules {4} and the words {2, 9}, and each of the three gains one predecessor.
void WordNetwork::AddFollowers(NodeId node, std::span<const NodeId> followers) {
  std::vector<NodeId> rules;
  std::vector<NodeId> words;
  boost::unordered_flat_set<NodeId> seen;
  for (const NodeId follower : followers) {
    if (seen.insert(follower).second) (IsRule(follower) ? rules : words).push_back(follower);
  }
  // Words are looked up by binary search later. Rules keep the given order, since that is the
  // order in which they are tried.
  std::ranges::sort(words);
  lists_.Assign(nodes_[node].rules, rules);
  try {
    lists_.Assign(nodes_[node].words, words);
  } catch (...) {
    // Half of the followers must not stay behind. No predecessor has been counted yet, so clearing
    // the rules restores the old state.
    lists_.Clear(nodes_[node].rules);
    throw;
  }
  for (const NodeId follower : seen) ++nodes_[follower].nbrPredecessors;
}

bool WordNetwork::RemoveFollower(NodeId node, NodeId follower) noexcept {
  NumberLists::List& list = IsRule(follower) ? nodes_[node].rules : nodes_[node].words;
  const std::span<const NodeId> followers = lists_[list];
  const auto at = IsRule(follower) ? std::ranges::find(followers, follower)
                                   : std::ranges::lower_bound(followers, follower);
  // The binary search stops at the first word that isn't lower: for 4 in {2, 5, 9} it finds 5, so
  // the number has to be compared too.
  if (at == followers.end() || *at != follower) return false;
  lists_.Erase(list, static_cast<std::size_t>(at - followers.begin()));
  --nodes_[follower].nbrPredecessors;
  return true;
}

// A rule's substitute takes over its position, and with it its turn among the rules; a word's
// substitute goes where the ascending order wants it.
void WordNetwork::ReplaceFollower(NodeId node, NodeId follower, NodeId by) noexcept {
  if (IsRule(follower)) {
    const std::span<const NodeId> rules = RulesAfter(node);
    const auto at = std::ranges::find(rules, follower) - rules.begin();
    lists_.Replace(nodes_[node].rules, static_cast<std::size_t>(at), by);
  } else {
    lists_.ReplaceSorted(nodes_[node].words, follower, by);
  }
  --nodes_[follower].nbrPredecessors;
  ++nodes_[by].nbrPredecessors;
}

void WordNetwork::ClearFollowers(NodeId id) noexcept {
  Node& node = nodes_[id];
  for (NumberLists::List* const list : {&node.rules, &node.words}) {
    for (const NodeId follower : lists_[*list]) --nodes_[follower].nbrPredecessors;
    lists_.Clear(*list);
  }
}

// Enters a node under its name. When that fails the whole index is dropped, since one without this
// node would give wrong answers; FetchNamed counts again and builds another later.
void WordNetwork::AddToIndex(NodeId node) {
  try {
    index_->lists.InsertSorted(index_->nodes[nodes_[node].name()], node);
  } catch (...) {
    index_.reset();  // it only saves time
  }
}

// Both ways append in ascending order. An id that the network doesn't keep has to be asked for as
// kNoId, because that is what its nodes hold.
void WordNetwork::FetchNamed(NodeId node, std::uint32_t text, std::uint32_t userId,
                             std::vector<NodeId>& words) {
  // So many followers are looked through while one node is put into an index.
  constexpr std::size_t kCostOfIndex = 16;
  const Name name{text, userId};
  std::span<const NodeId> few = WordsAfter(node);
  if (!index_) {
    for (const NodeId word : few) {
      if (nodes_[word].name() == name) words.push_back(word);
    }
    nbrLookedThrough_ += few.size();
    // With 1000 nodes, an index is built once 16000 followers have been looked through.
    if (nbrLookedThrough_ < kCostOfIndex * nodes_.size()) return;
    nbrLookedThrough_ = 0;
    index_.emplace();
    for (NodeId id = 0; id != GetNodeLimit() && index_; ++id) {
      if (Exists(id)) AddToIndex(id);
    }
    // This question was already answered by the loop above; going on to the index would append the
    // same words again.
    return;
  }
  const auto named = index_->nodes.find(name);
  if (named == index_->nodes.end()) return;
  std::span<const NodeId> many = index_->lists[named->second];
  // The answer is what both lists share. Walking the shorter one keeps it cheap: 3 followers
  // against 500 nodes of that name take 3 look-ups.
  if (few.size() > many.size()) std::swap(few, many);
  for (const NodeId word : few) {
    if (NumberLists::Contains(many, word)) words.push_back(word);
  }
}

// Keeps two lists that mirror each other: the ends of a word, in the order added, and the words of
// an end, ascending. Both limits are checked before anything changes.
void WordNetwork::AddWordEnd(NodeId word, WordEndId wordEnd) {
  const std::span<const WordEndId> wordEnds = lists_[nodes_[word].wordEnds];
  if (std::ranges::find(wordEnds, wordEnd) != wordEnds.end()) return;
  if (wordEnds.size() == kMaxPronunciations) {
    throw LimitError("Maximum number of transcriptions allowed for one terminal is exceeded!");
  }
  if (GetWordsAt(wordEnd).size() == kMaxWordsOfWordEnd) {
    throw LimitError("LexTreeContext internal limit is exceeded!");
  }
  // The sum is formed as size_t, so that a high number doesn't wrap in 32 bits. Should a later
  // step fail, the added lists are empty and read like missing ones.
  if (wordEnd >= wordsAt_.size()) wordsAt_.resize(wordEnd + std::size_t{1});
  lists_.InsertSorted(wordsAt_[wordEnd], word);
  try {
    // Only the size of `wordEnds` may be used here; the insertion before this may have moved the
    // numbers it points to.
    lists_.Insert(nodes_[word].wordEnds, wordEnds.size(), wordEnd);
  } catch (...) {
    lists_.EraseSorted(wordsAt_[wordEnd], word);
    throw;
  }
  ++nbrPronunciations_;
}

void WordNetwork::RemoveWordEnd(NodeId word, WordEndId wordEnd) noexcept {
  const std::span<const WordEndId> wordEnds = lists_[nodes_[word].wordEnds];
  const auto at = std::ranges::find(wordEnds, wordEnd);
  if (at == wordEnds.end()) return;
  lists_.Erase(nodes_[word].wordEnds, static_cast<std::size_t>(at - wordEnds.begin()));
  lists_.EraseSorted(wordsAt_[wordEnd], word);
  --nbrPronunciations_;
}

// Counts reserved room, used or not, but not the index by name.
std::size_t WordNetwork::GetMemorySize() const noexcept {
  return nodes_.capacity() * sizeof(Node) + wordsAt_.capacity() * sizeof(NumberLists::List) +
         lists_.GetMemorySize();
}

// The stored form.

WordNetwork::WordNetwork(std::span<const std::byte> section)
    : hasTexts_(false), hasUserIds_(false) {
  ByteReader in(section, "Error in FSM section");
  in.U32();
  const std::uint32_t nbrNodes = in.U32();
  startNode_ = in.U32();
  stopNode_ = in.U32();
  const std::uint32_t followersAt = in.U32();
  const std::uint32_t idsAt = in.U32();
  const std::uint32_t ids = in.U32();
  // Must be known before the first AddNode, which drops ids that the network doesn't keep.
  hasUserIds_ = (ids & kHasUserIds) != 0;
  hasTexts_ = (ids & kHasTexts) != 0;
  // Start and stop lie below the count, so an empty network is refused, and the upper bound keeps
  // AddNode from reaching its own limit.
  in.Check(nbrNodes <= kNoNode && startNode_ < nbrNodes && stopNode_ < nbrNodes);
  const std::span<const std::byte> flags = in.Bytes(nbrNodes);
  const auto flagsOf = [&](NodeId node) { return std::to_integer<Flags>(flags[node]); };

  // Ids are read first although they lie behind the followers: AddFollowers asks for the kind of
  // each follower and counts its predecessors, so all nodes must exist by then. Nothing is vacant
  // yet, so nodes get the numbers 0, 1, 2 and so on, as stored.
  in.Seek(idsAt);
  nodes_.reserve(nbrNodes);
  for (NodeId node = 0; node != nbrNodes; ++node) {
    const Flags stored = flagsOf(node);
    const std::uint32_t userId = hasUserIds_ && (stored & kNoUserId) == 0 ? in.U32() : kNoId;
    const std::uint32_t text = hasTexts_ ? in.U32() : kNoId;
    // A rule without followers was emptied, unless it is an exit at the end of the grammar.
    const bool isActive =
        (stored & kRule) == 0 || (stored & kNoFollowers) == 0 || (stored & kFinal) != 0;
    // A stored 0x00 becomes 0x10, an active word. 0x81 becomes 0x80, an inactive rule, and the
    // final exit 0xA1 becomes 0xB0.
    AddNode(text, userId, static_cast<Flags>((stored & kStoredFlags) | (isActive ? kActive : 0)));
  }
  in.Seek(followersAt);
  std::vector<NodeId> followers;
  for (NodeId node = 0; node != nbrNodes; ++node) {
    if ((flagsOf(node) & kNoFollowers) != 0) continue;
    in.ReadArray<NodeId>(in.U32() & kCountMask, followers);
    // Comes before AddFollowers, which uses these numbers as indices unchecked.
    in.Check(std::ranges::all_of(followers, [&](NodeId f) { return f < nbrNodes; }));
    AddFollowers(node, followers);
  }
  // Whoever edits phrases relies on it that they can't contain these.
  in.Check(!IsRule(startNode_) && IsRule(stopNode_) && GetNbrPredecessors(startNode_) == 0 &&
           GetNbrPredecessors(stopNode_) == 0);
}

// If 1 is vacant among four numbers, the result is 0, kNoNode, 1, 2. The order of nodes survives,
// so words that ascend in memory also ascend in the section.
std::vector<WordNetwork::NodeId> WordNetwork::NumberForSection() const {
  std::vector<NodeId> numbers(nodes_.size(), kNoNode);
  NodeId next = 0;
  for (NodeId node = 0; node != GetNodeLimit(); ++node) {
    if (Exists(node)) numbers[node] = next++;
  }
  return numbers;
}

std::vector<std::uint32_t> WordNetwork::FetchTexts() const {
  std::vector<std::uint32_t> texts(nodes_.size(), kNoId);
  for (NodeId node = 0; node != GetNodeLimit(); ++node) {
    // A vacant number still holds the text of its former node, which must not be reported.
    if (Exists(node)) texts[node] = GetText(node);
  }
  return texts;
}

// Both arrays are indexed by the numbers in memory, not by those in the section. Each pass visits
// the nodes in the same order, which is how the reader matches flags, followers and ids.
void WordNetwork::WriteBuffer(std::span<const NodeId> numbers, std::span<const std::uint32_t> texts,
                              ByteWriter& out) const {
  const std::size_t begin = out.size();
  out.U32(kNetworkFormat);
  out.U32(nbrNodes_);
  out.U32(numbers[startNode_]);
  out.U32(numbers[stopNode_]);
  const std::size_t offsets = out.size();
  // Room for `followersAt` and `idsAt`, filled in once the sizes before them are known. Both count
  // from `begin`, as `out` may already hold other data.
  out.U64(0);
  out.U32((hasUserIds_ ? kHasUserIds : 0) | (hasTexts_ ? kHasTexts : 0));
  const auto forEachNode = [this](const auto& visit) {
    for (NodeId node = 0; node != GetNodeLimit(); ++node) {
      if (Exists(node)) visit(node);
    }
  };
  forEachNode([&](NodeId node) {
    const bool hasUserId = !hasUserIds_ || GetUserId(node) != kNoId;
    out.U8(static_cast<Flags>((GetFlags(node) & kStoredFlags) | (hasUserId ? 0 : kNoUserId) |
                              (HasFollowers(node) ? 0 : kNoFollowers)));
  });
  out.AlignTo(4, 0xAA);

  out.Patch<std::uint32_t>(offsets, static_cast<std::uint32_t>(out.size() - begin));
  forEachNode([&](NodeId node) {
    if (!HasFollowers(node)) return;
    const std::span<const NodeId> rules = RulesAfter(node);
    const std::span<const NodeId> words = WordsAfter(node);
    // Followers are distinct nodes, so the count fits into the lower 24 bits and leaves the marks
    // alone. Two rules and 16 words give 0x0C000012.
    out.U32(static_cast<std::uint32_t>(rules.size() + words.size()) |
            (words.size() >= kMinSortedSize ? kIsSorted : 0) |
            (rules.empty() ? 0 : kBeginsWithRules));
    for (const NodeId rule : rules) out.U32(numbers[rule]);
    for (const NodeId word : words) out.U32(numbers[word]);
  });

  out.Patch<std::uint32_t>(offsets + 4, static_cast<std::uint32_t>(out.size() - begin));
  forEachNode([&](NodeId node) {
    // Has to agree with kNoUserId in the flags: the reader takes a user id only where that bit is
    // clear, while a text is there for each node.
    if (hasUserIds_ && GetUserId(node) != kNoId) out.U32(GetUserId(node));
    if (hasTexts_) out.U32(texts[node]);
  });
}

}  // namespace tessal

/*
 * Searches a tree of words frame by frame by passing tokens from unit to unit and from node to
 * child. OnStart() puts a token into the root; each Step() reads the row now_, writes next_ and
 * swaps them. While a frame is searched, entrances_ tells a parent where a child stands in next_;
 * between frames it points into now_. Costs are kept small by taking off the best cost of the
 * frame before, and total_ holds the sum of what was taken off. FetchBest() reads the words from
 * the leaves, or from wordEnds_ when they are collected during the search.
 */
#include "tessal/search/tree/tree_decoder.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "tessal/distance/model/ctx_stream_info.h"

namespace tessal {
namespace {

// A word that is so much better than the root was said.
constexpr TreeBeam::Cost kSureLead = 1000;
// A multiple of kShortestWord, since CollectWordEnds() returns early in all frames between those.
constexpr std::uint32_t kStretchFrames = 25;
// A leaf keeps only the best way to hear its word, so it is emptied before anybody can say the word
// again. A divisor of the stretch.
constexpr std::uint32_t kShortestWord = 5;

// Wider beams keep everything that could ever win.
constexpr ParamValue kWidestBeam = 31742;

}  // namespace

TreeDP::TreeDP(const DecoderSetup& setup)
    : DecoderBase(setup),
      grammar_(*setup.context->QueryInterface<ITreeCtx>()),
      tree_(grammar_.GetTree()),
      dictionary_(grammar_.GetHmmDict()),
      nbrNodesInPause_(CountNodesInPause(tree_.nodes())),
      entrances_(tree_.nodes().GetNodeLimit()) {
  for (NodeId node = 0; node != entrances_.size(); ++node) {
    const bool hasParent = tree_.nodes()[node].parent != PrefixTree::kNoNode;
    // Copied here so that EnterChildren() can score a child without looking into the tree. The
    // root has no parent and is never entered this way, so it needs none.
    if (hasParent) entrances_[node].firstUnit = UnitsOf(node)[0];
  }
}

void TreeDP::ReleaseSearchData() {
  for (Row* const row : {&now_, &next_}) {
    // Only nodes in a row can have a place, so resetting these is enough, and the effort depends
    // on the live nodes instead of the size of the tree.
    for (const Live& live : row->nodes) entrances_[live.node].place = kNone;
    row->Clear();
  }
}

void TreeDP::OnStart() {
  IConfig& config = BorrowContext()->Config();
  collects_ = config.GetParam(kTreeCollectsWordEnds) != 0;
  // Collecting needs a root that can't die: CollectWordEnds(), EmptyLeaves() and FetchCollected()
  // use the result of FindRoot() without a test for null.
  keepsRoot_ = collects_ || config.GetParam(kTreeKeepsRoot) != 0;
  TreeBeam::Settings settings{config.GetParam(ZR_CTX_PARAM_BEAM),
                              config.GetParam(ZR_CTX_PARAM_MAXACTIVE), nbrNodesInPause_};
  if (collects_) {
    const auto read = [&](ParamId id) { return static_cast<std::int32_t>(config.GetParam(id)); };
    // The divisor is raised to at least 1, because the beam divides by it.
    settings.following = TreeBeam::Following{
        read(kTreeAdaptiveShare), std::max(read(kTreeAdaptiveDivisor), 1),
        read(kTreeAdaptiveMinStep),
        static_cast<Cost>(std::min(config.GetParam(kTreeAdaptiveCeiling), kWidestBeam))};
  }
  beam_.Start(settings);
  wordEnds_.Start(config.GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS));
  wordEnds_.BeginStretch();
  isSure_ = false;

  // Must come before Activate(), which appends to next_ and expects that the node has no place
  // yet.
  ReleaseSearchData();
  total_ = 0;
  normaliser_ = 0;
  nbrFramesBehindWord_ = 0;
  // The entry for the boundary before the first frame, where the first words may begin.
  rootScores_.assign(1, 0);
  bestNode_ = PrefixTree::kRoot;
  Activate(PrefixTree::kRoot);
  // Only the first unit of the root is alive at the start. Activate() writes to next_, so the swap
  // makes this the row that the first Step() reads.
  next_.tokens[0] = ToToken(0);
  std::swap(now_, next_);
}

// Adds a node to the next row that nobody has reached yet.
std::uint32_t TreeDP::Activate(NodeId node) {
  const PrefixTree::Node& source = tree_.nodes()[node];
  const std::span<const UnitId> units = UnitsOf(node);
  const Live live{units.data(),
                  node,
                  source.firstChild,
                  next_.nbrTokens,
                  CostOf(kDeadToken),
                  source.nbrChildren,
                  static_cast<std::uint16_t>(units.size()),
                  tree_.IsLeaf(node)};
  // This can move the tokens, and the new entry can move the nodes, so pointers and references
  // into next_ must be taken after a call of Activate().
  next_.MakeRoom(live.nbrTokens());
  std::fill_n(&next_.tokens[live.firstToken], live.nbrTokens(), kDeadToken);
  next_.nbrTokens += live.nbrTokens();
  next_.nodes.push_back(live);
  return entrances_[node].place = static_cast<std::uint32_t>(next_.nodes.size() - 1);
}

// What only Step() calls becomes a part of it, which makes a search a tenth faster.

inline void TreeDP::EnterChildren(const Live& parent) {
  const Token last = now_.LastTokenOf(parent);
  if (last == kDeadToken) return;
  const Cost before = CostOf(last) - normaliser_;
  const Cost threshold = beam_.threshold();
  const std::uint32_t frame = nbrFramesDone();
  // A word begins when its path leaves the root; deeper nodes hand on the frame they got.
  const std::uint32_t begin = parent.node == PrefixTree::kRoot ? frame : OriginOf(last);
  const NodeId endOfChildren = parent.firstChild + parent.nbrChildren;
  for (NodeId child = parent.firstChild; child != endOfChildren; ++child) {
    const Entrance& entrance = entrances_[child];
    const Cost cost = before + frameScores_.Of(entrance.firstUnit);
    if (cost >= threshold) continue;
    // A place found here must belong to next_. That holds because children stand before their
    // parents, so a child that was alive has already had its turn in this frame.
    Live& entered = next_.nodes[entrance.place != kNone ? entrance.place : Activate(child)];
    Token* const tokens = &next_.tokens[entered.firstToken];
    if (cost >= CostOf(tokens[0])) continue;
    tokens[0] = ToToken(cost, begin);
    if (entered.isLeaf) {
      // What the path cost since it left the root. With total_ 5000, a last token of 40 and a root
      // score of 4200 at the beginning, the word cost 840. The second half of a leaf's tokens
      // keeps this, together with the frame where the word ended.
      const std::int64_t wordCost = total_ + CostOf(last) - rootScores_[begin];
      tokens[entered.nbrUnits] = ToToken(static_cast<Cost>(wordCost), frame);
    }
    entered.best = std::min(entered.best, cost);
    Note(cost, child);
  }
}

// Moves the tokens within a node on by one frame. They are written behind the used part of next_
// and count as used only when one of them survives, so a node that dies leaves nothing behind.
inline void TreeDP::Advance(const Live& live) {
  next_.MakeRoom(live.nbrTokens());
  const Token* const before = &now_.tokens[live.firstToken];
  Token* const after = &next_.tokens[next_.nbrTokens];
  const auto scoreOf = [&](std::size_t k) { return frameScores_.Of(live.units[k]) - normaliser_; };
  Token best = AdvanceTokens(before, after, live.nbrUnits, ToToken(beam_.threshold()), scoreOf);
  if (live.isLeaf) {
    Token* const words = after + live.nbrUnits;
    for (std::size_t k = 0; k != live.nbrUnits; ++k) {
      // The word's data go the same way as the path: from the unit before if its token was
      // smaller, else from the same unit. Both are read from the old row, since the new tokens no
      // longer show which one won.
      words[k] = before[live.nbrUnits + (k != 0 && before[k - 1] < before[k] ? k - 1 : k)];
    }
  } else if (keepsRoot_ && live.node == PrefixTree::kRoot) {
    // Set without regard to the threshold, so that the root survives however bad it is.
    after[0] = before[0] + ToToken(scoreOf(0));
    best = std::min(best, after[0]);
  }
  if (best == kDeadToken) return;
  // The parent comes later in this frame and finds the node by this place.
  entrances_[live.node].place = static_cast<std::uint32_t>(next_.nodes.size());
  Live& kept = next_.nodes.emplace_back(live);
  kept.firstToken = next_.nbrTokens;
  kept.best = CostOf(best);
  next_.nbrTokens += live.nbrTokens();
  Note(kept.best, live.node);
}

inline void TreeDP::Note(Cost cost, NodeId node) noexcept {
  // In a tie the node that was noted first stays, which is a child rather than its parent.
  if (cost >= best_) return;
  best_ = cost;
  bestNode_ = node;
}

// Closes the gaps in next_ in place and keeps the order of the nodes, on which EnterChildren() and
// FindRoot() rely. Tokens lie in the order of their nodes, so they only move towards the front and
// overwrite nothing that is still needed. `mustGo` is asked once at most for each node, from the
// front, so it may count.
template <class MustGo>
void TreeDP::Drop(MustGo mustGo) {
  std::uint32_t nbrNodes = 0;
  std::uint32_t nbrTokens = 0;
  for (Live live : next_.nodes) {
    if (!(keepsRoot_ && live.node == PrefixTree::kRoot) && mustGo(live)) {
      entrances_[live.node].place = kNone;
      continue;
    }
    const auto tokens = next_.tokens.begin() + live.firstToken;
    std::copy(tokens, tokens + live.nbrTokens(), next_.tokens.begin() + nbrTokens);
    live.firstToken = nbrTokens;
    nbrTokens += live.nbrTokens();
    entrances_[live.node].place = nbrNodes;
    next_.nodes[nbrNodes++] = live;
  }
  next_.nodes.resize(nbrNodes);
  next_.nbrTokens = nbrTokens;
}

// `nbrSeen`: live nodes whose turn in this frame is over.
inline void TreeDP::KeepLimit(std::size_t nbrSeen) {
  if (!beam_.IsCheckDue(next_.nodes.size())) return;
  // Assumes that the rest of the row goes on at the same rate: 400 nodes kept after 500 of 2000
  // make 1600. `nbrSeen` must not be 0.
  const std::size_t nbrExpected = next_.nodes.size() * now_.nodes.size() / nbrSeen;
  if (beam_.IsTooMany(nbrExpected)) {
    costs_.clear();
    for (const Live& live : next_.nodes) costs_.push_back(live.best);
    const std::size_t nbrAllowed = beam_.Narrow(costs_, best_, nbrExpected);
    Drop([threshold = beam_.threshold()](const Live& live) { return live.best >= threshold; });
    if (next_.nodes.size() > nbrAllowed) {
      // Those stay that are nearest to the root, and wait for a word. So does the best one, which
      // keeps the beam open in the next frame.
      std::size_t nbrTooMany = next_.nodes.size() - nbrAllowed;
      Drop([&, most = beam_.threshold() - 1](const Live& live) {
        const bool mayGo = live.best == most && live.node != bestNode_;
        return mayGo && nbrTooMany != 0 && nbrTooMany-- != 0;
      });
    }
  }
  // Counted after the drop, so the distance to the next check starts from the nodes that are left.
  beam_.PlanNextCheck(next_.nodes.size());
}

std::uint32_t TreeDP::Step(std::uint32_t) {
  frameScores_.Fetch(*scores_);
  beam_.BeginFrame(bestNode_ == PrefixTree::kRoot && IsPause(),
                   static_cast<std::uint32_t>(now_.nodes.size()));
  // Between frames the place refers to now_, so this must be read before the loop resets it. A
  // root that is kept needs no such help, because no threshold drops it.
  if (const std::uint32_t place = entrances_[bestNode_].place; !keepsRoot_ && place != kNone) {
    const Live& best = now_.nodes[place];
    beam_.KeepUpTo(GetCostOfStaying(
        &now_.tokens[best.firstToken], best.nbrUnits,
        [&](std::size_t k) { return frameScores_.Of(best.units[k]) - normaliser_; }));
  }
  next_.Clear();
  best_ = CostOf(kDeadToken);
  for (std::size_t i = 0; i != now_.nodes.size(); ++i) {
    const Live& live = now_.nodes[i];
    // The old place ends here. Only if the node survives does Advance() give it a new one in
    // next_.
    entrances_[live.node].place = kNone;
    // Children must be entered before the parent is advanced, so that new ones stand before it in
    // next_.
    EnterChildren(live);
    Advance(live);
    KeepLimit(i + 1);
  }
  std::swap(now_, next_);
  // This frame's costs have the old normaliser taken off, so it is added to the total before the
  // new one replaces it. With a total of 500 and a normaliser of 30, the tokens now count from
  // 530.
  total_ += normaliser_;
  normaliser_ = best_ == CostOf(kDeadToken) ? 0 : best_;
  const Live* const root = FindRoot();
  // Each frame adds an entry, also when the root has died, so that the index stays the boundary.
  // No word can begin at a dead root, so its 0 isn't used.
  rootScores_.push_back(root != nullptr ? total_ + CostOf(now_.LastTokenOf(*root)) : 0);
  if (collects_) CollectWordEnds();
  // Counts frames in a row: one in which the best path is elsewhere starts it again.
  nbrFramesBehindWord_ = tree_.IsLeaf(bestNode_) ? nbrFramesBehindWord_ + 1 : 0;
  return 0;
}

// The root comes behind all others.
const TreeDP::Live* TreeDP::FindRoot() const noexcept {
  const bool isAlive = !now_.nodes.empty() && now_.nodes.back().node == PrefixTree::kRoot;
  return isAlive ? &now_.nodes.back() : nullptr;
}

// The word behind which the best path is that has passed the leaf. Its score is relative.
TreeWordEnd TreeDP::ReadLeaf(const Live& leaf) const noexcept {
  const Token last = now_.LastTokenOf(leaf);
  // Belongs to the same path as `last`: in a leaf with 3 units, tokens 0 to 2 are the path and 3
  // to 5 the word, so 2 and 5 are read.
  const Token word = now_.tokens[leaf.firstToken + leaf.nbrTokens() - 1];
  return {tree_.nodes()[leaf.node].value, OriginOf(last), OriginOf(word), CostOf(word),
          CostOf(last)};
}

void TreeDP::CollectWordEnds() {
  const std::uint32_t frame = nbrFramesDone();
  if (frame % kShortestWord != 0) return;
  // Once set, this stays for the rest of the search. Costs count from the best path of the frame
  // before, so a high cost of the root means that another path is far ahead.
  isSure_ |= CostOf(now_.tokens[FindRoot()->firstToken]) > kSureLead;
  // Comes before the end of the stretch, so that words still in leaves are part of it.
  EmptyLeaves();
  if (frame % kStretchFrames != 0) return;
  wordEnds_.EndStretch();
  wordEnds_.BeginStretch();
}

// Takes the words away that are better than the root and ended before now.
void TreeDP::EmptyLeaves() {
  const std::uint32_t frame = nbrFramesDone();
  const Cost root = CostOf(now_.tokens[FindRoot()->firstToken]);
  for (const Live& live : now_.nodes) {
    if (!live.isLeaf || now_.LastTokenOf(live) == kDeadToken) continue;
    TreeWordEnd end = ReadLeaf(live);
    if (end.score > root || end.end >= frame) continue;
    // Stored relative to the root: a leaf at 120 with the root at 300 gives -180.
    end.score -= root;
    wordEnds_.Add(end);
    // Only the last unit is emptied; paths in the units before it go on. A second call in the same
    // frame finds the dead token and adds nothing twice.
    now_.tokens[live.firstToken + live.nbrUnits - 1] = kDeadToken;
  }
}

std::vector<TreeWordEnd> TreeDP::FetchBest(std::size_t count) {
  std::vector<TreeWordEnd> ends = collects_ ? FetchCollected(count) : FetchLive();
  // Live words may have been added to the collected ones, so there can be more than `count`.
  if (ends.size() > count) ends.resize(count);
  return ends;
}

std::vector<TreeWordEnd> TreeDP::FetchCollected(std::size_t count) {
  // Words that are still in leaves would otherwise be missed, as leaves are emptied only in some
  // frames. It also changes the tokens, so a fetch isn't without effect on the search.
  EmptyLeaves();
  std::vector<TreeWordEnd> ends =
      wordEnds_.Fetch(count, total_ + CostOf(now_.tokens[FindRoot()->firstToken]));
  if (!isSure_) {
    // Perhaps a word was meant that is worse than the root.
    const std::size_t nbrCollected = ends.size();
    for (const TreeWordEnd& live : FetchLive()) {
      // Made anew in each round, because adding to `ends` can move its elements. The live words
      // differ from each other already, so comparing with the collected ones is enough.
      const auto collected = std::span(ends).first(nbrCollected);
      const auto known = std::ranges::find(collected, live.value, &TreeWordEnd::value);
      if (known == collected.end()) ends.push_back(live);
    }
  }
  // Equal scores are ordered by beginning and value, so the result doesn't depend on the order of
  // insertion.
  std::ranges::sort(
      ends, {}, [](const TreeWordEnd& end) { return std::tuple(end.score, end.begin, end.value); });
  return ends;
}

std::vector<TreeWordEnd> TreeDP::FetchLive() const {
  std::vector<TreeWordEnd> ends;
  for (const Live& live : now_.nodes) {
    if (!live.isLeaf || now_.LastTokenOf(live) == kDeadToken) continue;
    ends.push_back(ReadLeaf(live));
    ends.back().score += total_;
  }
  // Each word has a leaf for each way to say it.
  const auto byValue = [](const TreeWordEnd& end) { return std::pair(end.value, end.score); };
  // Brings the ways to say a word together with the cheapest first, which is the one that unique()
  // keeps: of value 7 with 300 and 250, the 250 stays. The stable sort by score then leaves equal
  // scores in the order of their values.
  std::ranges::sort(ends, {}, byValue);
  const auto repeated = std::ranges::unique(ends, {}, &TreeWordEnd::value);
  ends.erase(repeated.begin(), repeated.end());
  std::ranges::stable_sort(ends, {}, &TreeWordEnd::score);
  return ends;
}

}  // namespace tessal

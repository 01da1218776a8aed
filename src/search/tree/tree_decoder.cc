/*
 * Searches a prefix tree of words frame by frame and keeps the paths within a beam. Each Step
 * builds the row next_ from the row now_: a live node first enters its children, then advances its
 * own units, and the rows are swapped. Rows hold descendants before their ancestors, so the root
 * is last and a child has had its turn before its parent enters it. Costs in a row are relative;
 * total_ holds what was subtracted before. Words are read from live leaves at the end or, when
 * word ends are collected, also taken away in stretches during the utterance.
 */
#include "search/tree/tree_decoder.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "distance/model/ctx_stream_info.h"

namespace tessal {
namespace {

// Depths from the root on that are searched while nobody speaks.
constexpr int kPauseDepth = 3;
constexpr std::uint32_t kLeastInPause = 100;

// Somebody speaks when a word is so much better than the root.
constexpr TreeBeam::Cost kSpeechLead = 1000;
constexpr std::uint32_t kStretchFrames = 25;

// Wider beams keep everything that could ever win.
constexpr ParamValue kWidestBeam = 31742;

// Counts the node and what lies below it, `depth` levels in all: 1 is the node alone, 3 goes down
// to its grandchildren. Children have consecutive ids.
std::uint32_t CountNodes(const PrefixTree& tree, PrefixTree::NodeId node, int depth) {
  std::uint32_t count = 1;
  if (depth == 1) return count;
  const PrefixTree::NodeId first = tree[node].firstChild;
  for (std::uint32_t i = 0; i != tree[node].nbrChildren; ++i) {
    count += CountNodes(tree, first + i, depth - 1);
  }
  return count;
}

}  // namespace

// REQUIRES: the context offers ITreeCtx. `places_` has a slot for each node id and tells where the
// node stands in a row, or kNone.
TreeDP::TreeDP(const DecoderSetup& setup)
    : DecoderBase(setup),
      grammar_(*setup.context->QueryInterface<ITreeCtx>()),
      tree_(grammar_.GetTree()),
      dictionary_(grammar_.GetHmmDict()),
      nbrNodesInPause_(
          std::max(kLeastInPause, CountNodes(tree_.nodes(), PrefixTree::kRoot, kPauseDepth))),
      places_(tree_.nodes().GetNodeLimit(), kNone) {}

// Resets only the slots of live nodes, which is cheaper than filling `places_` for the whole tree.
// The rows must still be intact for this.
void TreeDP::ReleaseSearchData() {
  for (Row* const row : {&now_, &next_}) {
    for (const Live& live : row->nodes) places_[live.node] = kNone;
    row->Clear();
  }
}

void TreeDP::OnStart() {
  IConfig& config = BorrowContext()->Config();
  collects_ = config.GetParam(kTreeCollectsWordEnds) != 0;
  // Collecting compares words with the root in each stretch, so the root must then survive any
  // beam.
  keepsRoot_ = collects_ || config.GetParam(kTreeKeepsRoot) != 0;
  TreeBeam::Settings settings{config.GetParam(ZR_CTX_PARAM_BEAM),
                              config.GetParam(ZR_CTX_PARAM_MAXACTIVE), nbrNodesInPause_};
  if (collects_) {
    const auto read = [&](ParamId id) { return static_cast<std::int32_t>(config.GetParam(id)); };
    settings.following = TreeBeam::Following{
        read(kTreeAdaptiveShare), std::max(read(kTreeAdaptiveDivisor), 1),
        read(kTreeAdaptiveMinStep),
        static_cast<Cost>(std::min(config.GetParam(kTreeAdaptiveCeiling), kWidestBeam))};
  }
  beam_.Start(settings);
  wordEnds_.Start(config.GetParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS));

  // Must come before the root is appended, since it empties both rows and their places.
  ReleaseSearchData();
  total_ = 0;
  normaliser_ = 0;
  nbrFramesBehindWord_ = 0;
  stretchBegin_ = kNone;
  // Entry t is the root's whole cost after t frames; before the first frame it is 0.
  rootScores_.assign(1, 0);
  bestNode_ = PrefixTree::kRoot;
  // Append only writes to `next_`, so the root is put there and the rows are swapped as after a
  // frame.
  const std::uint32_t root = Append(PrefixTree::kRoot);
  next_.tokens[0].cost = next_.best[root] = 0;
  std::swap(now_, next_);
}

// The byte behind the features tells whether somebody speaks, 0 meaning a pause. With 10 features
// of 2 bytes it is byte 20. Frames that end with the features have no such byte and never count as
// a pause.
bool TreeDP::IsPause() const {
  const AcModHeader& header = model().GetHeader();
  const std::size_t flag = std::size_t{header.featureDim} * header.nnElementSize;
  const std::byte* const frame = frames().ItemN(firstFrame() + nbrFramesDone());
  return flag < frames().itemSize() && frame[flag] == std::byte{0};
}

std::uint32_t TreeDP::Step(std::uint32_t) {
  frameScores_.Fetch(*scores_);
  beam_.BeginFrame(bestNode_ == PrefixTree::kRoot && IsPause(),
                   static_cast<std::uint32_t>(now_.nodes.size()));
  next_.Clear();
  best_ = kDead;
  for (std::size_t i = 0; i != now_.nodes.size(); ++i) {
    const Live& live = now_.nodes[i];
    // From here on the slot refers to `next_`. Until its turn a node's slot still holds its place
    // in `now_`, which nobody reads, because its parent comes later.
    places_[live.node] = kNone;
    EnterChildren(live);
    Advance(live);
    KeepLimit(i + 1);
  }
  std::swap(now_, next_);
  // Added only now, because during the loop `total_` must fit the costs in `now_`. If the best
  // cost is 120, the next frame subtracts 120 from each path and then adds it here, so `total_`
  // plus a cost stays the whole cost.
  total_ += normaliser_;
  normaliser_ = best_ == kDead ? 0 : best_;
  const Live* const root = FindRoot();
  // Pushed even when the root is gone, so that the index remains the number of frames.
  rootScores_.push_back(root != nullptr ? total_ + now_.LastTokenOf(*root).cost : 0);
  if (collects_) CollectWordEnds();
  nbrFramesBehindWord_ = tree_.IsLeaf(bestNode_) ? nbrFramesBehindWord_ + 1 : 0;
  return 0;
}

// Adds a node that nobody has reached yet.
std::uint32_t TreeDP::Append(NodeId node) {
  const bool isLeaf = tree_.IsLeaf(node);
  const auto nbrUnits = static_cast<std::uint16_t>(UnitsOf(node).size());
  const auto place = static_cast<std::uint32_t>(next_.nodes.size());
  const Live live{node, static_cast<std::uint32_t>(next_.tokens.size()), nbrUnits, isLeaf};
  next_.tokens.resize(next_.tokens.size() + live.nbrTokens());
  next_.best.push_back(kDead);
  next_.nodes.push_back(live);
  places_[node] = place;
  return place;
}

void TreeDP::EnterChildren(const Live& parent) {
  const Token& last = now_.LastTokenOf(parent);
  if (last.cost == kDead) return;
  const PrefixTree::Node& node = tree_.nodes()[parent.node];
  // The parent's cost is that of the frame before, as a path spends at least one frame in each
  // unit.
  const Cost before = last.cost - normaliser_;
  const Cost threshold = beam_.threshold();
  for (NodeId child = node.firstChild; child != node.firstChild + node.nbrChildren; ++child) {
    const Cost cost = before + frameScores_.Of(UnitsOf(child)[0]);
    if (cost >= threshold) continue;
    const std::uint32_t place = places_[child] != kNone ? places_[child] : Append(child);
    // Taken after Append, which may move the storage of the rows.
    const Live& entered = next_.nodes[place];
    Token* const tokens = &next_.tokens[entered.firstToken];
    // The child has already advanced by itself, so its first token may hold a path that stayed
    // there. The cheaper one wins.
    if (cost >= tokens[0].cost) continue;
    const std::uint32_t frame = nbrFramesDone();
    tokens[0] = {cost, parent.node == PrefixTree::kRoot ? frame : last.frame};
    if (entered.isLeaf) {
      // What the word cost beyond staying in the root since it began, without the leaf's own
      // units. If the parent's whole cost is 1300 and the root's was 900 at the beginning, it is
      // 400.
      const std::int64_t wordCost = total_ + last.cost - rootScores_[tokens[0].frame];
      tokens[entered.nbrUnits] = {static_cast<Cost>(wordCost), frame};
    }
    next_.best[place] = std::min(next_.best[place], cost);
    Note(cost, child);
  }
}

// Moves each path by at most one unit: it stays or comes from the unit before, and stays on a tie.
// With old costs 25 and 40, the second unit takes over the 25. The node is appended only when a
// token survives, so a node without one drops out of the row.
void TreeDP::Advance(const Live& live) {
  const std::span<const UnitId> units = UnitsOf(live.node);
  const Token* const before = &now_.tokens[live.firstToken];
  const Cost threshold = beam_.threshold();
  const bool isKept = keepsRoot_ && live.node == PrefixTree::kRoot;
  std::uint32_t place = kNone;
  for (std::size_t k = 0; k != units.size(); ++k) {
    const std::size_t from = k != 0 && before[k - 1].cost < before[k].cost ? k - 1 : k;
    if (before[from].cost == kDead) continue;
    const Cost cost = before[from].cost - normaliser_ + frameScores_.Of(units[k]);
    if (cost >= threshold && !(isKept && k == 0)) continue;
    if (place == kNone) place = Append(live.node);
    Token* const tokens = &next_.tokens[next_.nodes[place].firstToken];
    tokens[k] = {cost, before[from].frame};
    // A leaf has a second token for each unit, with the word's cost and end. It must travel with
    // its path.
    if (live.isLeaf) tokens[units.size() + k] = before[units.size() + from];
    next_.best[place] = std::min(next_.best[place], cost);
    Note(cost, live.node);
  }
}

void TreeDP::Note(Cost cost, NodeId node) noexcept {
  if (cost >= best_) return;
  best_ = cost;
  bestNode_ = node;
}

// `nbrSeen`: live nodes whose turn in this frame is over.
void TreeDP::KeepLimit(std::size_t nbrSeen) {
  if (!beam_.IsCheckDue(next_.nodes.size())) return;
  // Assumes that the remaining nodes yield as many as those seen: 300 new nodes after 100 of 400
  // live ones make 1200.
  const std::size_t nbrExpected = next_.nodes.size() * now_.nodes.size() / nbrSeen;
  if (beam_.Check(next_.best, best_, nbrExpected)) DropFrom(beam_.threshold());
  beam_.PlanNextCheck(next_.nodes.size());
}

// Closes the gaps in place and keeps the order, on which the root's place at the end depends.
// Nodes go or stay as a whole, judged by their best token.
void TreeDP::DropFrom(Cost threshold) {
  std::uint32_t nbrNodes = 0;
  std::uint32_t nbrTokens = 0;
  for (std::size_t i = 0; i != next_.nodes.size(); ++i) {
    Live live = next_.nodes[i];
    if (next_.best[i] >= threshold && !(keepsRoot_ && live.node == PrefixTree::kRoot)) {
      places_[live.node] = kNone;
      continue;
    }
    const auto tokens = next_.tokens.begin() + live.firstToken;
    std::copy(tokens, tokens + live.nbrTokens(), next_.tokens.begin() + nbrTokens);
    live.firstToken = nbrTokens;
    nbrTokens += live.nbrTokens();
    places_[live.node] = nbrNodes;
    next_.best[nbrNodes] = next_.best[i];
    next_.nodes[nbrNodes++] = live;
  }
  next_.nodes.resize(nbrNodes);
  next_.best.resize(nbrNodes);
  next_.tokens.resize(nbrTokens);
}

// The root comes behind all others.
const TreeDP::Live* TreeDP::FindRoot() const noexcept {
  const bool isAlive = !now_.nodes.empty() && now_.nodes.back().node == PrefixTree::kRoot;
  return isAlive ? &now_.nodes.back() : nullptr;
}

void TreeDP::CollectWordEnds() {
  const std::uint32_t frame = nbrFramesDone();
  // The first stretch begins when the root has become expensive enough. Each later one begins
  // where the last was closed: from frame 40 on, they close at 65, 90 and so on.
  if (stretchBegin_ == kNone) {
    if (now_.tokens[FindRoot()->firstToken].cost > kSpeechLead) stretchBegin_ = frame;
  } else if (frame - stretchBegin_ >= kStretchFrames) {
    CloseStretch(frame);
  }
}

// Takes the words away that are better than the root and ended before the frame.
void TreeDP::CloseStretch(std::uint32_t frame) {
  stretchBegin_ = frame;
  wordEnds_.BeginStretch();
  const Cost root = now_.tokens[FindRoot()->firstToken].cost;
  for (const Live& live : now_.nodes) {
    if (!live.isLeaf) continue;
    Token& last = now_.tokens[live.firstToken + live.nbrUnits - 1];
    const Token& word = now_.tokens[live.firstToken + live.nbrTokens() - 1];
    // A word as good as the root still counts. One whose leaf was entered in this very frame waits
    // for the next stretch.
    if (last.cost == kDead || last.cost > root || word.frame >= frame) continue;
    wordEnds_.Add(
        {tree_.nodes()[live.node].value, last.frame, word.frame, word.cost, last.cost - root});
    // Ends the path, so that the next stretch doesn't report it again.
    last.cost = kDead;
  }
  wordEnds_.EndStretch();
}

std::vector<TreeWordEnd> TreeDP::FetchBest(std::size_t count) {
  if (!wordEnds_.HasStretches()) {
    std::vector<TreeWordEnd> ends = FetchLive();
    if (ends.size() > count) ends.resize(count);
    return ends;
  }
  // Closes what remains since the last stretch, which takes words out of the live row. A second
  // call without new frames skips this.
  if (nbrFramesDone() > stretchBegin_) CloseStretch(nbrFramesDone());
  std::vector<TreeWordEnd> ends =
      wordEnds_.Fetch(count, total_ + now_.tokens[FindRoot()->firstToken].cost);
  // Begin and value settle ties, so that equal scores come in a fixed order.
  std::ranges::sort(
      ends, {}, [](const TreeWordEnd& end) { return std::tuple(end.score, end.begin, end.value); });
  return ends;
}

std::vector<TreeWordEnd> TreeDP::FetchLive() const {
  std::vector<TreeWordEnd> ends;
  for (const Live& live : now_.nodes) {
    if (!live.isLeaf) continue;
    const Token& last = now_.LastTokenOf(live);
    const Token& word = now_.tokens[live.firstToken + live.nbrTokens() - 1];
    if (last.cost == kDead) continue;
    ends.push_back(
        {tree_.nodes()[live.node].value, last.frame, word.frame, word.cost, total_ + last.cost});
  }
  // Each word has a leaf for each way to say it.
  const auto byValue = [](const TreeWordEnd& end) { return std::pair(end.value, end.score); };
  // Puts the cheapest leaf of each value first, which is the one that unique keeps. The stable
  // sort by score then leaves equal scores in order of value.
  std::ranges::sort(ends, {}, byValue);
  const auto repeated = std::ranges::unique(ends, {}, &TreeWordEnd::value);
  ends.erase(repeated.begin(), repeated.end());
  std::ranges::stable_sort(ends, {}, &TreeWordEnd::score);
  return ends;
}

}  // namespace tessal

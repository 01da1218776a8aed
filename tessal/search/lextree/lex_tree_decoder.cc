/*
 * Moves paths through a lexical tree, frame by frame. Step() reads the row now_ and writes next_:
 * paths at the end of a node enter its children, then the node's own phones advance, and after all
 * groups the waiting words send paths to the children of the root. Paths at word ends then join
 * waiting_, the beam is narrowed if too many live, and the rows change places. Costs are relative:
 * normaliser_ is taken off in each frame and gathered in total_. OnStart() must come first, since
 * it makes derived_ and the first phone.
 */
#include "tessal/search/lextree/lex_tree_decoder.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/search/history_n_best.h"

namespace tessal {
namespace {

// So many phones of a node may live, by its depth; the least number counts where it is higher, and
// below these depths.
constexpr std::uint32_t kPhoneQuotas[] = {0, 30, 20, 10, 10, 10};
// For one node. Neither a quota nor equal costs lead beyond it.
constexpr std::uint32_t kMostPhones = 200;

constexpr std::uint32_t kLeastWordLimit = 30;
constexpr std::uint32_t kMostShare = 200;  // in percent; nothing is cut then

// Enter() needs only the first unit to refuse most paths, without a look into the dictionary.
// Entries without units keep a default value, so that the places still match the entries.
std::vector<UnitId> ListFirstUnits(const HMMDict& dictionary) {
  std::vector<UnitId> units(dictionary.size());
  for (std::size_t entry = 0; entry != units.size(); ++entry) {
    if (!dictionary[entry].units().empty()) units[entry] = dictionary[entry].units()[0];
  }
  return units;
}

}  // namespace

// The walk is made first, because the branches and the followers get a reference to it. The
// followers keep theirs, so a Derived has to be built in place: a copy would still use the walk of
// the other one.
LexTreeDP::Derived::Derived(const ILexTreeCtx& grammar)
    : walk(grammar.GetNetwork()),
      branches(grammar.GetTree(), grammar.GetNetwork(), walk),
      followers(walk),
      firstUnits(ListFirstUnits(grammar.GetHmmDict())),
      nbrNodesInPause(CountNodesInPause(grammar.GetTree().nodes())) {
  const LexicalTree& tree = grammar.GetTree();
  const NodeId start = tree.GetStartNode();
  if (start == PrefixTree::kNoNode) return;
  const LexicalTree::WordEndId silence = tree.nodes()[start].value;
  // If other words end in the same silence, onlyStart remains kNoNode, and EnterChildren() leaves
  // nothing out.
  if (grammar.GetNetwork().GetWordsAt(silence).size() == 1) onlyStart = start;
}

LexTreeDP::LexTreeDP(const DecoderSetup& setup)
    : DecoderBase(setup),
      grammar_(*setup.context->QueryInterface<ILexTreeCtx>()),
      tree_(grammar_.GetTree()),
      network_(grammar_.GetNetwork()) {}

bool LexTreeDP::AcceptsBatches() const { return model().GetHeader().IsSearchedAsNetwork(); }

void LexTreeDP::ReleaseSearchData() {
  // Groups point to units in the grammar's dictionary, so the row is emptied while the lease is
  // still held.
  now_.Clear();
  waiting_.Clear();
  history_.Reset();
  lease_ = nullptr;
}

void LexTreeDP::OnStart() {
  lease_ = nullptr;
  // Held here until all is ready; if something throws on the way, the lease is given back.
  Ref<RefCounted> lease = grammar_.LeaseForSearch();
  if (!derived_ || revision_ != grammar_.GetRevision()) {
    derived_.emplace(grammar_);
    revision_ = grammar_.GetRevision();
  }
  // Needs derived_, whose branches and number of pause nodes go into the settings.
  ReadParams();
  places_.assign(tree_.nodes().GetNodeLimit(), kNone);
  history_.Reset();
  total_ = 0;
  normaliser_ = 0;
  nbrFramesBehindWord_ = 0;

  // Nothing follows the silence at the beginning within the tree.
  next_.Clear();
  bestNode_ = tree_.GetStartNode();
  if (bestNode_ != PrefixTree::kNoNode) {
    Group& group = next_.groups[AddGroup(bestNode_, 1)];
    const Phone& phone = AddPhone(group, WordNetwork::kNoNode, AllowedBranches::kNothing);
    next_.tokens[phone.firstToken] = ToToken(0, WordHistory::kNone);
  }
  // places_ now tells where groups are in now_. It does so between frames, and KeepBestPath()
  // relies on it.
  std::swap(now_, next_);
  lease_ = std::move(lease);
}

void LexTreeDP::ReadParams() {
  IConfig& config = BorrowContext()->Config();
  const auto read = [&](ParamId id) { return static_cast<std::uint32_t>(config.GetParam(id)); };
  const std::uint32_t maxPaths = std::max(read(ZR_CTX_PARAM_MAXNBEST_SECONDPASS), 1u);
  waiting_.Start(network_.GetNodeLimit(), maxPaths);
  beam_.Start({config.GetParam(ZR_CTX_PARAM_BEAM), read(ZR_CTX_PARAM_MAXACTIVE),
               derived_->nbrNodesInPause});
  derived_->branches.Start(read(kLexTreeLookaheadDepth));
  wordPenalty_ = static_cast<std::uint16_t>(read(ZR_LISTCTX_PARAM_WORDPENALTY));
  hasFixedQuota_ = read(kLexTreeFixedQuota) != 0;
  groupShare_ = static_cast<std::int32_t>(std::min(read(kLexTreeGroupShare), 100u));

  const std::uint32_t floor = read(kLexTreeInstanceFloor);
  // At least 1 in either case, as maxPaths is. ClaimPhone() counts on that.
  leastPhones_ = floor != 0 ? floor : std::min(maxPaths, kMostPhones);
  std::uint32_t limit = read(kLexTreeBucketLimit);
  if (limit == 0) limit = std::max(kLeastWordLimit, maxPaths);
  const auto select = [&](ParamId share, ParamId least) {
    return Selection{std::min(read(share), kMostShare), std::max(limit, read(least))};
  };
  // By the parity of nbrFramesDone(): 0 is for even numbers, 1 for odd ones.
  selections_[0] = select(kLexTreeEvenShare, kLexTreeEvenMinimum);
  selections_[1] = select(kLexTreeOddShare, kLexTreeOddMinimum);
}

// Phones.

std::uint32_t LexTreeDP::AddGroup(NodeId node, std::uint32_t depth) {
  // The group keeps only a pointer to these units, which belong to the dictionary.
  const std::span<const UnitId> units = grammar_.GetHmmDict()[tree_.nodes()[node].entry].units();
  next_.groups.push_back({node, units.data(), static_cast<std::uint16_t>(units.size()),
                          static_cast<std::uint16_t>(std::min(depth, 0xFFFFu))});
  // Callers go on with the place, not with a reference, because the next group may move the
  // others.
  return places_[node] = static_cast<std::uint32_t>(next_.groups.size() - 1);
}

LexTreeDP::Phone& LexTreeDP::AddPhone(Group& group, WordId before, BranchId branch) {
  // Tokens of a phone stand side by side, one for each unit, and are dead until a path enters. The
  // phone becomes the head of the group's list: if that was 5, 4 and the new one is 9, it is now
  // 9, 5, 4. The reference returned is good until another phone is added.
  const auto firstToken = static_cast<std::uint32_t>(next_.tokens.size());
  next_.tokens.resize(firstToken + group.nbrUnits, kDeadToken);
  const auto place = static_cast<std::uint32_t>(next_.phones.size());
  ++group.nbrPhones;
  next_.phones.push_back(
      {before, branch, firstToken, std::exchange(group.firstPhone, place), CostOf(kDeadToken)});
  return next_.phones.back();
}

std::uint32_t LexTreeDP::GetPhoneLimit(const Group& group) const noexcept {
  if (hasFixedQuota_) return kMostPhones;
  // The present number counts too, so a group that has outgrown its quota loses nobody but gets no
  // larger. With a least number of 10, a node at depth 2 has a limit of 20 while it has 5 phones,
  // and of 25 when it has 25.
  const std::uint32_t quota = group.depth < std::size(kPhoneQuotas) ? kPhoneQuotas[group.depth] : 0;
  return std::min(std::max({group.nbrPhones, quota, leastPhones_}), kMostPhones);
}

// The phone behind `before`, for a path that costs `cost`; null: others have a better right. When
// there are too many, the worst one goes. Those that all cost the same may be more.
LexTreeDP::Phone* LexTreeDP::ClaimPhone(Group& group, WordId before, BranchId branch, Cost cost) {
  // All who enter a node in a frame come from different words.
  for (std::uint32_t i = group.firstOld; i != group.endOfOld; ++i) {
    if (next_.phones[i].before == before) return &next_.phones[i];
  }
  // The limit is at least 1, so a new group gets its first phone here, and there is a worst one
  // below.
  if (group.nbrPhones < GetPhoneLimit(group)) return &AddPhone(group, before, branch);
  Phone* worst = nullptr;
  Cost least = CostOf(kDeadToken);
  for (std::uint32_t i = group.firstPhone; i != kNone; i = next_.phones[i].next) {
    Phone& phone = next_.phones[i];
    if (worst == nullptr || phone.best > worst->best) worst = &phone;
    least = std::min(least, phone.best);
  }
  // If all cost the same as the newcomer, there is no reason to prefer any of them, so the group
  // may grow up to kMostPhones.
  if (least == cost && worst->best == cost && group.nbrPhones < kMostPhones) {
    return &AddPhone(group, before, branch);
  }
  if (worst->best <= cost) return nullptr;
  // The phone keeps its place in the list but starts afresh. Its old tokens come from another
  // word, so they must not go on under the new one.
  worst->before = before;
  worst->branch = branch;
  worst->best = CostOf(kDeadToken);
  std::fill_n(&next_.tokens[worst->firstToken], group.nbrUnits, kDeadToken);
  return worst;
}

inline void LexTreeDP::Enter(NodeId node, std::uint32_t depth, BranchId branch,
                             const Entering& path) {
  const UnitId unit = derived_->firstUnits[tree_.nodes()[node].entry];
  // The cost has already lost the normaliser, so only the score of the first unit is added before
  // it is held against the threshold.
  const Cost cost = path.cost + frameScores_.Of(unit);
  if (cost >= beam_.threshold()) return;
  const std::uint32_t place = places_[node] != kNone ? places_[node] : AddGroup(node, depth);
  Phone* const phone = ClaimPhone(next_.groups[place], path.before, branch, cost);
  // A path that stays in the first unit may be there already. The cheaper one remains, and on a
  // tie the one that came first.
  if (phone == nullptr || cost >= CostOf(next_.tokens[phone->firstToken])) return;
  next_.tokens[phone->firstToken] = ToToken(cost, path.from);
  phone->best = std::min(phone->best, cost);
  Note(cost, node);
}

// `depth`: of the children.
void LexTreeDP::EnterChildren(NodeId parent, std::uint32_t depth, BranchId branch,
                              const Entering& path) {
  const AllowedBranches& branches = derived_->branches;
  if (branches.IsWhole(branch)) {
    const PrefixTree::Node& source = tree_.nodes()[parent];
    for (std::uint32_t i = 0; i != source.nbrChildren; ++i) {
      // Children of a node stand side by side in the tree. Where a whole tree is allowed, it is
      // allowed further down as well, so no branches have to be looked up there.
      const NodeId child = source.firstChild + i;
      if (child != derived_->onlyStart) Enter(child, depth, AllowedBranches::kWholeTree, path);
    }
    return;
  }
  BranchId child = branches.FirstChild(branch);
  for (const AllowedBranches::Branch& allowed : branches.Children(branch)) {
    // The number goes on even if Enter() refuses the path, as the next child has the next branch.
    Enter(allowed.node, depth, child++, path);
  }
}

// All phones of a node, by a frame.
void LexTreeDP::Advance(const Group& group) {
  // Phones that survive are appended to next_. Children entered just before stand in front of
  // them, so from firstPhone to the end of the row there are only phones of this group.
  Group kept = group;
  kept.firstPhone = static_cast<std::uint32_t>(next_.phones.size());
  const Token threshold = ToToken(beam_.threshold());
  Cost groupBest = CostOf(kDeadToken);
  for (std::uint32_t i = group.firstPhone; i != kNone; i = now_.phones[i].next) {
    Phone phone = now_.phones[i];
    const Token* const before = &now_.tokens[phone.firstToken];
    phone.firstToken = static_cast<std::uint32_t>(next_.tokens.size());
    next_.tokens.resize(phone.firstToken + group.nbrUnits);
    // Taken after the resize, which may move the tokens. The old ones are in the other row and
    // stay where they are.
    Token* const after = &next_.tokens[phone.firstToken];
    const Token best = AdvanceTokens(before, after, group.nbrUnits, threshold, [&](std::size_t k) {
      return frameScores_.Of(group.units[k]) - normaliser_;
    });
    if (best == kDeadToken) {
      // Gives back the room, so that the next phone starts there.
      next_.tokens.resize(phone.firstToken);
      continue;
    }
    phone.best = CostOf(best);
    groupBest = std::min(groupBest, phone.best);
    next_.phones.push_back(phone);
  }
  // Nobody is left. The place of the node stays kNone, and whoever enters it later makes a new
  // group.
  if (next_.phones.size() == kept.firstPhone) return;
  if (groupShare_ < 100) {
    // A part of the beam, counted from the best phone of the group: with a best cost of 20, a
    // threshold of 120 and a share of 50, phones above 70 go.
    const Cost most = groupBest + (beam_.threshold() - groupBest) * groupShare_ / 100;
    const auto begin = next_.phones.begin() + kept.firstPhone;
    next_.phones.erase(
        std::remove_if(begin, next_.phones.end(), [=](const auto& it) { return it.best > most; }),
        next_.phones.end());
  }
  const auto end = static_cast<std::uint32_t>(next_.phones.size());
  // The links copied from now_ mean places in the old row, and some phones are gone, so the list
  // is tied anew.
  for (std::uint32_t i = kept.firstPhone; i != end; ++i) {
    next_.phones[i].next = i + 1 != end ? i + 1 : kNone;
  }
  kept.nbrPhones = end - kept.firstPhone;
  kept.firstOld = kept.firstPhone;
  kept.endOfOld = end;
  places_[group.node] = static_cast<std::uint32_t>(next_.groups.size());
  next_.groups.push_back(kept);
  Note(groupBest, group.node);
}

void LexTreeDP::Note(Cost cost, NodeId node) noexcept {
  if (cost >= best_) return;
  best_ = cost;
  bestNode_ = node;
}

// Writes the row again without the phones for which mustGo() holds. Groups keep their order, on
// which entering depends, and a group without phones disappears. mustGo() is asked once for each
// phone, from the front of the row, so it may count.
template <class MustGo>
void LexTreeDP::Drop(MustGo mustGo) {
  std::swap(next_, dropped_);
  next_.Clear();
  for (const Group& group : dropped_.groups) {
    places_[group.node] = kNone;
    std::uint32_t place = kNone;
    for (std::uint32_t i = group.firstPhone; i != kNone; i = dropped_.phones[i].next) {
      const Phone& phone = dropped_.phones[i];
      if (mustGo(group, phone)) continue;
      if (place == kNone) place = AddGroup(group.node, group.depth);
      Phone& kept = AddPhone(next_.groups[place], phone.before, phone.branch);
      kept.best = phone.best;
      std::copy_n(&dropped_.tokens[phone.firstToken], group.nbrUnits,
                  &next_.tokens[kept.firstToken]);
    }
    if (place == kNone) continue;
    Group& kept = next_.groups[place];
    // The kept phones of a group stand side by side now, including those that have just entered.
    // So all count as old: if the row has 7 phones and 3 are of this group, they are 4 to 6.
    kept.endOfOld = static_cast<std::uint32_t>(next_.phones.size());
    kept.firstOld = kept.endOfOld - kept.nbrPhones;
  }
}

// `nbrSeen`: the phones whose turn in this frame is over.
void LexTreeDP::KeepPhoneLimit(std::size_t nbrSeen) {
  const std::size_t nbrKept = next_.phones.size();
  if (!beam_.IsCheckDue(nbrKept)) return;
  // Assumes that the rest grows as the part already seen: 300 phones kept after 100 of 400 let
  // 1200 be expected. Waiting words are left out, since their costs are still those of the last
  // frame.
  const std::size_t nbrExpected = nbrKept * now_.phones.size() / nbrSeen;
  if (beam_.IsTooMany(nbrExpected)) Narrow(nbrExpected, false);
  // Asks for the size again, as Narrow() may have made the row shorter.
  beam_.PlanNextCheck(next_.phones.size());
}

void LexTreeDP::Narrow(std::size_t nbrExpected, bool isWithWaiting) {
  costs_.clear();
  for (const Phone& phone : next_.phones) costs_.push_back(phone.best);
  if (isWithWaiting) waiting_.AppendCosts(costs_);
  const std::size_t nbrAllowed = beam_.Narrow(costs_, best_, nbrExpected);
  if (isWithWaiting) waiting_.Cut(beam_.threshold());
  // The lower threshold also holds for phones written earlier in this frame, which were measured
  // against a wider one.
  Drop([threshold = beam_.threshold()](const Group&, const Phone& phone) {
    return phone.best >= threshold;
  });
  if (next_.phones.size() <= nbrAllowed) return;
  // Those stay that are nearest to the root, and wait for a word. So do those of the best node: they
  // keep the beam open in the next frame, and each knows another word before. But where any word
  // may follow any, they would leave no room for other nodes, so they get half of it.
  std::size_t nbrTooMany = next_.phones.size() - nbrAllowed;
  std::size_t nbrOfBestNode = 0;
  // What is left costs less than the threshold, so only phones just below it can go. Children
  // stand before their parents in the row, so the deeper ones of a branch are dropped first, until
  // enough have gone.
  Drop([&, most = beam_.threshold() - 1](const Group& group, const Phone& phone) {
    if (phone.best != most || nbrTooMany == 0) return false;
    if (group.node == bestNode_ && nbrOfBestNode++ <= nbrAllowed / 2) return false;
    --nbrTooMany;
    return true;
  });
}

// Words.

// Puts the words into `beginning_` behind which others begin now, and returns what a path may cost
// there.
LexTreeDP::Cost LexTreeDP::ChooseWords() {
  beginning_.clear();
  // Waiting costs still contain the normaliser, but the threshold doesn't, so it is added here.
  // The penalty and 1 are taken off so that the path stays below the threshold on entering: with a
  // threshold of 100, a normaliser of 20 and a penalty of 5, a cost of 114 is allowed and enters
  // with 99.
  const Cost top = beam_.threshold() + normaliser_;
  Cost most = top - wordPenalty_ - 1;
  for (const WaitingWords::Word& word : waiting_.words()) {
    if (word.GetCost() <= most && network_.HasFollowers(word.word)) beginning_.push_back(&word);
  }
  // Equal costs are ordered by word, so the choice doesn't depend on the order in which words
  // began to wait.
  std::ranges::sort(beginning_, {}, [](const WaitingWords::Word* word) {
    return std::pair(word->GetCost(), word->word);
  });
  if (hasFixedQuota_ || beginning_.size() < 2) return most;

  const bool isOdd = nbrFramesDone() % 2 != 0;
  auto [share, maxWords] = selections_[isOdd];
  // The share counts from the best path, or in even frames with a share below 100 from the second
  // word. With a normaliser of 20, a top of 120 and a second word at 60, a share of 50 allows 60 +
  // 30 = 90, but 150 allows 20 + 50 = 70.
  const Cost base = isOdd || share >= 100 ? normaliser_ : beginning_[1]->GetCost();
  if (share > 100 && share < 200) share -= 100;
  most = std::min(most, base + (top - base) * static_cast<Cost>(share) / 100);
  if (beginning_.size() > maxWords) {
    // The first word that is left out also limits the further paths of those that stay.
    most = std::min(most, beginning_[maxWords]->GetCost());
    beginning_.resize(maxWords);
  }
  while (!beginning_.empty() && beginning_.back()->GetCost() > most) beginning_.pop_back();
  return most;
}

void LexTreeDP::BeginWords() {
  // The chosen words are pointers into waiting_, so it must not change before this loop is done.
  const Cost most = ChooseWords();
  for (const WaitingWords::Word* const word : beginning_) {
    const auto wayOf = [&](const WaitingWords::Path& path) {
      // With total_ the cost counts from the beginning of the utterance, so ways noted in
      // different frames can be compared.
      return WordHistory::Way{total_ + path.cost, path.from, {word->word, 0, 0}};
    };
    const WordHistory::NodeId node = history_.Add(nbrFramesDone(), wayOf(word->paths[0]));
    for (const WaitingWords::Path& path : std::span(word->paths).subspan(1)) {
      if (path.cost <= most) history_.AddWay(node, wayOf(path));
    }
    // One path per word goes on, and its origin is the node that holds all the ways noted above.
    // From here on, the word is the one before.
    EnterChildren(PrefixTree::kRoot, 1, derived_->branches.FindRoot(word->word),
                  {word->word, word->GetCost() - normaliser_ + wordPenalty_, node});
  }
}

// The best path is in a phone or waits. However narrow the beam has become, it stays.
void LexTreeDP::KeepBestPath() {
  Cost least = CostOf(kDeadToken);
  // The row may be empty if the tree has no start node, and then bestNode_ is no node. The place
  // is kNone if the group of that node is gone.
  if (!now_.groups.empty() && places_[bestNode_] != kNone) {
    const Group& group = now_.groups[places_[bestNode_]];
    for (std::uint32_t i = group.firstPhone; i != kNone; i = now_.phones[i].next) {
      const Token* const tokens = &now_.tokens[now_.phones[i].firstToken];
      least = std::min(least, GetCostOfStaying(tokens, group.nbrUnits, [&](std::size_t k) {
                         return frameScores_.Of(group.units[k]);
                       }));
    }
  }
  const Score silence = frameScores_.Of(model().GetHeader().silenceState);
  for (const WaitingWords::Word& word : waiting_.words()) {
    least = std::min(least, word.GetCost() + silence);
  }
  // What the best path costs after one more frame in the same place, in the costs of this frame.
  beam_.KeepUpTo(least - normaliser_);
}

// Where a word ends that may follow the one before, the path waits at it.
void LexTreeDP::CollectWordEnds() {
  for (const Group& group : next_.groups) {
    const PrefixTree::Node& node = tree_.nodes()[group.node];
    if (node.value == LexicalTree::kNoWordEnd) continue;
    for (std::uint32_t i = group.firstPhone; i != kNone; i = next_.phones[i].next) {
      Phone& phone = next_.phones[i];
      const Token last = next_.LastTokenOf(group, phone);
      if (last == kDeadToken) continue;
      // Good until the next question, so it is used up before the next phone is looked at.
      const std::span<const WordId> followers = derived_->followers.Fetch(phone.before, node.value);
      for (const WordId word : followers) {
        waiting_.Add(word, {CostOf(last), phone.before, OriginOf(last)});
      }
      if (!followers.empty() || node.nbrChildren != 0) continue;
      // There is no way out.
      std::fill_n(&next_.tokens[phone.firstToken], group.nbrUnits, kDeadToken);
    }
  }
}

std::uint32_t LexTreeDP::Step(std::uint32_t) {
  // The order matters from here on. KeepBestPath() still needs the places of now_, and the
  // threshold must be set before anybody enters.
  frameScores_.Fetch(*scores_);
  beam_.BeginFrame(bestNode_ == tree_.GetStartNode() && IsPause(),
                   static_cast<std::uint32_t>(GetNbrLive()));
  KeepBestPath();
  next_.Clear();
  best_ = CostOf(kDeadToken);
  std::size_t nbrSeen = 0;
  for (const Group& group : now_.groups) {
    // The old place is of no use in next_; Advance() sets the new one. Children come before their
    // parents in the row, so a child has its new place when a path enters it.
    places_[group.node] = kNone;
    for (std::uint32_t i = group.firstPhone; i != kNone; i = now_.phones[i].next) {
      const Phone& phone = now_.phones[i];
      const Token last = now_.LastTokenOf(group, phone);
      if (last == kDeadToken) continue;
      EnterChildren(group.node, group.depth + 1u, phone.branch,
                    {phone.before, CostOf(last) - normaliser_, OriginOf(last)});
    }
    Advance(group);
    KeepPhoneLimit(nbrSeen += group.nbrPhones);
  }
  // After all groups, so that the children of the root are already in next_, and before the
  // waiting costs change, because ChooseWords() expects those of the last frame.
  BeginWords();
  // Those who wait spend the frame in silence. Paths that arrive below have already paid for it in
  // their last unit, so they are added afterwards.
  waiting_.AddCost(frameScores_.Of(model().GetHeader().silenceState) - normaliser_);
  waiting_.Cut(beam_.threshold());
  CollectWordEnds();
  const bool isBehindWord = NoteWaiting();
  nbrFramesBehindWord_ = isBehindWord ? nbrFramesBehindWord_ + 1 : 0;
  const std::size_t nbrLive = next_.phones.size() + waiting_.CountPaths();
  if (beam_.IsTooMany(nbrLive)) Narrow(nbrLive, true);

  std::swap(now_, next_);
  // What was taken off in this frame is added to the total and returned; the new best cost is
  // taken off in the next one. With a normaliser of 20 and a best cost of 7, the total grows by 20
  // now and by 7 next time. If nobody lives, the next one is 0, not the cost of a dead token.
  total_ += normaliser_;
  const Cost before = std::exchange(normaliser_, best_ == CostOf(kDeadToken) ? 0 : best_);
  CollectHistory();
  return static_cast<std::uint32_t>(before);
}

// The best path may wait. Returns whether it does, and not only for the first word.
bool LexTreeDP::NoteWaiting() noexcept {
  bool isBehindWord = false;
  for (const WaitingWords::Word& word : waiting_.words()) {
    // On a tie, the path in a phone counts as the best. bestNode_ is left alone, as a waiting path
    // is in no node.
    if (word.GetCost() >= best_) continue;
    best_ = word.GetCost();
    isBehindWord = word.word != network_.GetStartNode();
  }
  return isBehindWord;
}

void LexTreeDP::CollectHistory() {
  if (!history_.IsCollectionDue()) return;
  // Each origin that a living token or a waiting path still names has to be listed, as their ways
  // are needed for the sentences.
  std::vector<WordHistory::NodeId> live;
  for (const Group& group : now_.groups) {
    for (std::uint32_t i = group.firstPhone; i != kNone; i = now_.phones[i].next) {
      const auto tokens = std::span(now_.tokens).subspan(now_.phones[i].firstToken, group.nbrUnits);
      for (const Token token : tokens) {
        if (token != kDeadToken) live.push_back(OriginOf(token));
      }
    }
  }
  for (const WaitingWords::Word& word : waiting_.words()) {
    for (const WaitingWords::Path& path : word.paths) live.push_back(path.from);
  }
  history_.Collect(std::move(live));
}

std::vector<LexTreeSentence> LexTreeDP::FetchBest(std::size_t count) {
  std::vector<WordHistory::Way> ends;
  for (const WaitingWords::Word& word : waiting_.words()) {
    // Silence alone is no sentence, even if nothing has to be said.
    if (word.word == network_.GetStartNode() || !derived_->walk.MayEnd(word.word)) continue;
    for (const WaitingWords::Path& path : word.paths) {
      ends.push_back({total_ + path.cost, path.from, {word.word, 0, 0}});
    }
  }
  std::vector<LexTreeSentence> sentences;
  HistoryNBest nBest(history_, ends, nbrFramesDone());
  for (const HistoryPath& path : nBest.Fetch(count)) {
    LexTreeSentence& sentence = sentences.emplace_back();
    sentence.score = path.score;
    // An element knows only its end, and the next word begins there: ends at 30 and 75 give 0 to
    // 30 and 30 to 75.
    std::uint32_t begin = 0;
    for (const HistoryElement& element : path.elements) {
      sentence.words.push_back({element.place.word, begin, element.frame});
      begin = element.frame;
    }
  }
  if (sentences.empty()) return sentences;
  // No penalty was paid for the start word, hence one less. All sentences lose the same amount, so
  // their differences remain: if the best one has the start word and two others, a penalty of 5
  // takes 10 off each.
  const auto nbrWords = static_cast<std::int64_t>(sentences[0].words.size()) - 1;
  for (LexTreeSentence& sentence : sentences) sentence.score -= nbrWords * wordPenalty_;
  return sentences;
}

}  // namespace tessal

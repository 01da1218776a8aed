/*
 * Searches a network frame by frame with tokens in the units of its arcs, and writes the words
 * that end into a lattice. Process runs a step: Advance moves the tokens and lets in paths from
 * the states entered before, Prune drops the bad ones, EndWords enters the states behind finished
 * arcs, Settle follows epsilons and WriteLattice records the outcome. Costs are relative to the
 * best token of the step, and total_ holds what was taken off. Start must come first; Close ends
 * the search.
 */
#include "tessal/search/fst/hash_space.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/search/fst/entered_states.h"
#include "tessal/search/fst/give_back.h"

namespace tessal {
namespace {

// So many words may end at once, or five for each sentence that is wanted. Nobody will read the
// others, but the lattice would remember them all.
constexpr std::uint32_t kLeastWordEnds = 100;

}  // namespace

// States that are entered.

FstHashSearchSpace::Node* FstHashSearchSpace::AddNode(fst::StateId state) {
  if (nbrUsed_ == store_.size()) store_.emplace_back();
  // Nodes are reused from step to step, so what an earlier state left in them is overwritten here.
  // nodes_ and entered_ point into store_, which therefore must not move its elements when it
  // grows.
  Node& node = store_[nbrUsed_];
  node.state = state;
  node.flags = settings_.network->GetStateFlags(state);
  node.cost = kIdle;
  node.isExpanded = false;
  node.bestFrom = nullptr;
  node.epsilons.clear();
  if ((node.flags & fst::FSTFlagStateHasEpsilonArcs) != 0) {
    const fst::FSTState fetched = settings_.network->FetchState(state, fst::kQueryAny);
    for (const fst::FSTArc& arc : fetched.EpsilonArcs()) {
      if (arc.weight == fst::kWeightBlocked) continue;
      node.epsilons.push_back({arc.target, arc.output, LimitWeight(arc.weight)});
    }
  }
  node.nbrEpsilons = static_cast<std::uint32_t>(node.epsilons.size());
  nodes_.emplace(state, &node);
  entered_.push_back(&node);
  ++nbrUsed_;
  return &node;
}

// Enters the state even if the cost is then refused. Returns the node only if it got cheaper; on a
// tie the earlier path stays.
FstHashSearchSpace::Node* FstHashSearchSpace::Improve(fst::StateId state, Cost cost,
                                                      const Node* from) {
  const auto found = nodes_.find(state);
  Node* const node = found != nodes_.end() ? found->second : AddNode(state);
  if (cost >= node->cost || ComesThrough(from, node)) return nullptr;
  node->cost = cost;
  node->bestFrom = nullptr;
  return node;
}

FstHashSearchSpace::Node* FstHashSearchSpace::TargetOf(const Node& node,
                                                       const Epsilon& epsilon) const {
  // Added in 64 bits, as a cost near kIdle plus a weight could overflow.
  if (std::int64_t{node.cost} + epsilon.weight > threshold_) return nullptr;
  const auto found = nodes_.find(epsilon.target);
  return found != nodes_.end() ? found->second : nullptr;
}

void FstHashSearchSpace::ForgetNodes() noexcept {
  nodes_.clear();
  entered_.clear();
  sorted_.clear();
  nbrUsed_ = 0;
}

void FstHashSearchSpace::Settle() {
  SettleEpsilons(entered_, threshold_, [&](fst::StateId state, Cost cost, const Node* from) {
    return Improve(state, cost, from);
  });
  SortByEpsilons(entered_, sorted_,
                 [&](const Node& node, const Epsilon& epsilon) { return TargetOf(node, epsilon); });
}

void FstHashSearchSpace::WriteLattice(std::uint32_t frame) {
  lattice_.BeginStep(frame);
  for (Node* const node : entered_) node->lattice = lattice_.AddState(node->flags);
  if (lattice_.IsFull()) {
    isLimitExceeded_ = true;
    return;
  }
  const auto isWanted = [&](const Node& target, std::int64_t cost) {
    return cost <= std::int64_t{target.cost} + wordEndBeam_;
  };
  for (const WordEnd& end : wordEnds_) {
    if (!isWanted(*end.target, end.cost)) continue;
    // live_ must not have changed since EndWords, which stored the index of the arc. Its last
    // token is the one that stands in the final unit.
    const Arc& arc = live_.arcs[end.arc];
    const Token& token = live_.TokensOf(arc).back();
    const SearchLattice::ArcId added = lattice_.AddArc(end.target->lattice, token.back, arc.input,
                                                       arc.output, arc.weight, total_ + end.cost);
    if (!settings_.keepsAlignments || added == SearchLattice::kNone) continue;
    lattice_.SetAlignment(
        added, token.alignment.ExpandToFrames((*settings_.dictionary)[arc.input].units()));
  }
  AddEpsilonArcs(
      lattice_, entered_, total_,
      [&](const Node& node, const Epsilon& epsilon) { return TargetOf(node, epsilon); }, isWanted);
}

void FstHashSearchSpace::Release() noexcept {
  ForgetNodes();
  store_.clear();
  GiveBack(nodes_, entered_, sorted_, live_, last_, wordEnds_, lattice_);
  settings_.network = SearchFst();
}

void FstHashSearchSpace::Reset() noexcept {
  Release();
  // Leaves the first epsilons without a beam until Prune sets a threshold, yet refuses sums that
  // reach kIdle.
  threshold_ = kIdle - 1;
  wordEndBeam_ = kIdle;
  best_ = 0;
  total_ = 0;
  nbrSlotsVisited_ = 0;
  step_ = nbrSilentSteps_ = 0;
  isLimitExceeded_ = isClosed_ = false;
}

void FstHashSearchSpace::Start(FstSearchSettings settings, std::uint32_t step) {
  // Comes before settings_ is filled, since Reset lets go of the network in it.
  Reset();
  settings_ = std::move(settings);
  lattice_.SetOptions({settings_.latticeBeam, settings_.maxLatticeBytes, settings_.keepsTimes});
  const fst::StateId initial = settings_.network->GetInitialStateId();
  if (initial == fst::kNoState) return;
  Node* const start = Improve(initial, 0);
  Settle();
  PutFirst(entered_, start);
  // Forward, step 0 writes frame 0 here and frame 1 in Process. Backward, step 99 writes 100 here
  // and 99 in Process.
  WriteLattice(settings_.isBackward ? step + 1 : step);
}

// A step.

void FstHashSearchSpace::Advance() {
  std::swap(live_, last_);
  live_.arcs.clear();
  live_.tokens.clear();
  bins_.Clear();
  wordEndBins_.Clear();
  best_ = kIdle;
  // Arcs out of one state lie side by side in last_.arcs, so each run can be handed to Expand at
  // once.
  for (std::size_t begin = 0, end = 0; begin < last_.arcs.size(); begin = end) {
    const fst::StateId state = last_.arcs[begin].from;
    while (end < last_.arcs.size() && last_.arcs[end].from == state) ++end;
    const auto arcs = std::span<const Arc>(last_.arcs).subspan(begin, end - begin);
    const auto entered = nodes_.find(state);
    if (entered != nodes_.end()) {
      entered->second->isExpanded = true;
      Expand(*entered->second, arcs);
      continue;
    }
    for (const Arc& arc : arcs) Update(arc, last_.TokensOf(arc), nullptr);
  }
  // These states were entered but had no live arcs yet. isExpanded keeps the others from being
  // done twice.
  for (const Node* const node : entered_) {
    if (!node->isExpanded) Expand(*node, {});
  }
}

// Paths that reached the state go on in its arcs, beside those that are there already (`before`).
void FstHashSearchSpace::Expand(const Node& node, std::span<const Arc> before) {
  const fst::FSTState state = settings_.network->FetchState(node.state, fst::kQueryAny);
  if (!state) throw DataError("The network leads to a state that it doesn't have");
  const HMMDict& dictionary = *settings_.dictionary;
  std::uint32_t index = 0;
  for (const fst::FSTArc& arc : state.OtherArcs()) {
    // Counted before the skips, because stored arcs are found again by their place among all of
    // these.
    const std::uint32_t own = index++;
    // Arcs without input can't be passed: they wait for something to be put there.
    if (arc.input == fst::kLabelNoInput || arc.weight == fst::kWeightBlocked) continue;
    if (arc.input >= dictionary.size() || dictionary[arc.input].units().empty()) {
      throw DataError("The network has a unit that its dictionary hasn't");
    }
    std::span<const Token> tokens;
    // Both lists run in the order of the arcs, so one pass matches them: with stored arcs 1 and 4,
    // only those two get their old tokens back.
    if (!before.empty() && before.front().index == own) {
      tokens = last_.TokensOf(before.front());
      before = before.subspan(1);
    }
    const std::int32_t weight = LimitWeight(arc.weight);
    // A first check before any score is added; Update applies the beam again. With best_ at 120
    // and a beam of 300, 100 + 350 stays out and 100 + 320 comes in.
    const bool isEntered = best_ == kIdle || node.cost + weight <= best_ + settings_.beam;
    Update({node.state, own, 0, 0, arc.target, arc.input, arc.output, weight}, tokens,
           isEntered ? &node : nullptr);
  }
}

// Moves the tokens of an arc by a frame. One that enters beats one that is there; one that comes
// from the unit before beats one that stays.
void FstHashSearchSpace::Update(const Arc& arc, std::span<const Token> before,
                                const Node* entered) {
  const std::span<const UnitId> units = (*settings_.dictionary)[arc.input].units();
  std::vector<Token>& tokens = live_.tokens;
  const auto first = static_cast<std::uint32_t>(tokens.size());
  if (entered != nullptr) {
    tokens.push_back({entered->cost + arc.weight, 0, entered->lattice,
                      settings_.keepsAlignments ? AlignBits::OneFrame() : AlignBits()});
  }
  const auto add = [&](const Token& token, std::uint32_t unit) {
    tokens.push_back(token);
    tokens.back().unit = unit;
    if (settings_.keepsAlignments) tokens.back().alignment.Append(unit == token.unit);
  };
  for (const Token& token : before) {
    // Tokens stand in rising order of unit, at most one for each, so only the last one can clash.
    // From units 0 and 1, the first token fills 0 and 1, and the second takes 1 only if it is
    // cheaper, then goes on to 2 if the arc has that unit.
    const bool isTaken = tokens.size() > first && tokens.back().unit == token.unit;
    if (!isTaken) {
      add(token, token.unit);
    } else if (token.cost < tokens.back().cost) {
      tokens.pop_back();
      add(token, token.unit);
    }
    if (token.unit + 1 < units.size()) add(token, token.unit + 1);
  }

  std::size_t kept = first;
  for (std::size_t i = first; i < tokens.size(); ++i) {
    Token& token = tokens[i];
    token.cost += scores_.Of(units[token.unit]);
    // best_ may still fall as later tokens are scored, so Prune has to check the beam again.
    if (best_ != kIdle && token.cost > best_ + settings_.beam) continue;
    best_ = std::min(best_, token.cost);
    bins_.Add(token.cost);
    if (token.unit + 1 == units.size()) wordEndBins_.Add(token.cost);
    if (kept != i) tokens[kept] = std::move(token);
    ++kept;
  }
  tokens.resize(kept);
  if (kept == first) return;
  live_.arcs.push_back(arc);
  live_.arcs.back().firstToken = first;
  live_.arcs.back().nbrTokens = static_cast<std::uint32_t>(kept - first);
}

// Drops the tokens that turned out to be too bad, and makes all costs relative to the best one.
void FstHashSearchSpace::Prune() {
  nbrSlotsVisited_ += bins_.count();
  if (best_ == kIdle) return;
  Cost most = best_ + settings_.beam;
  std::optional<PathLimit> limit;
  if (bins_.count() > settings_.maxActive) {
    limit.emplace(bins_, settings_.maxActive, best_, [&](const auto& visit) {
      for (const Token& token : live_.tokens) visit(token.cost);
    });
    most = std::min(most, limit->most());
    // limit is kept only if tokens of equal cost must be told apart; otherwise most is enough.
    if (!limit->DropsEquals()) limit.reset();
  }
  const std::uint32_t mostWordEnds = std::max(5 * settings_.nbrSentences, kLeastWordEnds);
  wordEndBeam_ = wordEndBins_.count() > mostWordEnds
                     ? std::max(wordEndBins_.Find(mostWordEnds).end() - best_, 0)
                     : kIdle;
  std::uint32_t kept = 0;
  std::erase_if(live_.arcs, [&](Arc& arc) {
    const std::uint32_t first = kept;
    // Tokens move down into the gaps; kept is never ahead of i, so no unread one is overwritten.
    for (std::uint32_t i = arc.firstToken; i < arc.firstToken + arc.nbrTokens; ++i) {
      const Cost cost = live_.tokens[i].cost;
      if (cost > most || (limit && !limit->Keeps(cost))) continue;
      live_.tokens[i].cost -= best_;
      if (kept != i) live_.tokens[kept] = std::move(live_.tokens[i]);
      ++kept;
    }
    arc.firstToken = first;
    arc.nbrTokens = kept - first;
    return arc.nbrTokens == 0;
  });
  live_.tokens.resize(kept);
  // With a best cost of 40, a beam of 200 and no tighter limit, a token at 70 is now at 30 and the
  // threshold is 200.
  threshold_ = most - best_;
  total_ += best_;
}

void FstHashSearchSpace::EndWords() {
  Cost bestSilent = kIdle;
  wordEnds_.clear();
  for (std::uint32_t i = 0; i < live_.arcs.size(); ++i) {
    const Arc& arc = live_.arcs[i];
    const Token& last = live_.TokensOf(arc).back();
    if (last.unit + 1 != (*settings_.dictionary)[arc.input].units().size()) continue;
    Improve(arc.target, last.cost);
    // Found in any case, since Improve adds the state even when it returns null.
    Node* const target = nodes_.find(arc.target)->second;
    wordEnds_.push_back({i, last.cost, target});
    // An arc without output into a final state. Since Prune took the best cost off, 0 means that
    // no token of this step is better.
    if (arc.output == 0 && (target->flags & fst::FSTFlagStateIsFinal) != 0) {
      bestSilent = std::min(bestSilent, last.cost);
    }
  }
  // A search without any path left has nothing more to wait for, either.
  nbrSilentSteps_ = best_ == kIdle || bestSilent == 0 ? nbrSilentSteps_ + 1 : 0;
}

void FstHashSearchSpace::SweepLattice() {
  lattice_.BeginSweep();
  // Whatever tokens and nodes refer to has to be marked before Sweep, and their ids renewed after
  // it, because the states may get new ones.
  for (const Token& token : live_.tokens) lattice_.Keep(token.back);
  for (const Node* const node : entered_) lattice_.Keep(node->lattice);
  lattice_.Sweep();
  for (Token& token : live_.tokens) token.back = lattice_.NewIdOf(token.back);
  for (Node* const node : entered_) node->lattice = lattice_.NewIdOf(node->lattice);
}

void FstHashSearchSpace::Process(std::uint32_t step, ScoreSource& scores) {
  if (isLimitExceeded_ || isClosed_) return;
  scores_.Fetch(scores);
  Advance();
  Prune();
  // Advance still reads the nodes of the step before and EndWords enters new ones, so the old ones
  // go in between.
  ForgetNodes();
  EndWords();
  Settle();
  WriteLattice(step + (settings_.isBackward ? 0 : 1));
  ++step_;
  if (!isLimitExceeded_ && step_ % SearchLattice::kStepsBetweenSweeps == 0) SweepLattice();
}

bool FstHashSearchSpace::Close() {
  if (isLimitExceeded_ || step_ == 0) return false;
  // A second call closes nothing and only tells again if there are ends.
  if (isClosed_) return !lattice_.ends().empty();
  isClosed_ = true;
  return CloseLattice(lattice_, entered_);
}

}  // namespace tessal

/*
 * Turns a search network, whose arcs carry units, into one whose arcs carry words, state by state
 * and with the same state ids. FetchState keeps the epsilon arcs of a state and replaces the
 * others by what CollectArcs finds: a depth-first walk over a stack of frames, in which each path
 * to a tagged state becomes one arc. Arcs without input are checked against the grammar instead of
 * being walked. The buffers are members reused by each fetch, so a callback must not fetch from
 * the same operator.
 */
#include "tessal/fst/operators/search_to_syntax.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "tessal/fst/stored.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// Every frame is compared only with those above it whose depth is a multiple of this. A circle is
// found at the latest when it has come around to one of them, and ordinary words pay nothing.
constexpr std::uint32_t kCheckedDepth = 32;

}  // namespace

FSTSearchToSyntax3::FSTSearchToSyntax3(Ref<FST> source, const GrammarInfo& info)
    : FSTUnaryOperator(FSTKIND_OPERATOR, std::move(source)), info_(info) {
  syntaxArcs_.reserve(200);
  walkFrames_.reserve(50);
}

FSTState FSTSearchToSyntax3::FetchState(StateId id, FSTQuery query) {
  FSTState state = source().FetchState(id, kQueryAny);
  if (!state) return {};
  const bool hasWords = !state.OtherArcs().empty();
  // A state without arcs to replace goes through unchanged, unless there are flags to clear or
  // epsilon arcs to show to the callback.
  if (!hasWords && clearFlags == 0 && !(epsilonArc && state.HasEpsilonArcs())) {
    return CheckQuery(state.flags(), query) ? std::move(state) : FSTState();
  }

  syntaxArcs_.clear();
  if (hasWords) CollectArcs(state);
  const std::size_t nbrEpsilons = state.EpsilonArcs().size();
  FSTStateDraft draft(std::move(state), syntaxArcs_.size());
  draft.SetFlags(draft.flags() & ~clearFlags);
  // The epsilon arcs come first in a state, so cutting to their number leaves just these.
  draft.Truncate(nbrEpsilons);
  draft.AddArcs(syntaxArcs_);
  if (epsilonArc) {
    for (FSTArc& arc : draft.Arcs()) {
      if (arc.IsEpsilon()) epsilonArc(id, arc);
    }
  }
  return std::move(draft).Finish(query);
}

void FSTSearchToSyntax3::CollectArcs(const FSTState& start) {
  hasRules_ = false;
  walkFrames_.clear();
  // The start has depth 1 and no parent. FST_LABEL_EPSILON as its output label means that no word
  // has been met yet. Only its other arcs are expanded, as FetchState keeps the epsilon arcs.
  walkFrames_.push_back(
      {1, kNoFrame, kNoFrame, start.id(), 0, kLabelNoInput, FST_LABEL_EPSILON, false});
  Expand(0, start.OtherArcs());
  // The frames of a path stay until all that branches off it has been walked.
  while (!walkFrames_.empty()) {
    const auto last = static_cast<std::uint32_t>(walkFrames_.size() - 1);
    // An expanded frame is on top again only when all its branches are done.
    if (walkFrames_[last].isExpanded) {
      walkFrames_.pop_back();
      continue;
    }
    const FSTState state = source().FetchState(walkFrames_[last].state, kQueryAny);
    if (!state) {
      walkFrames_.pop_back();
    } else if (state.IsTagged()) {
      AddWordArc(last);
      walkFrames_.pop_back();
    } else {
      // Tagged states have ended their path before this check, so a way back to a word boundary is
      // no error.
      CheckCycle(walkFrames_[last]);
      // The epsilon arcs last, so that they are followed first.
      Expand(last, state.OtherArcs());
      Expand(last, state.EpsilonArcs());
    }
  }
  DropDuplicates();
}

void FSTSearchToSyntax3::Expand(std::uint32_t frame, std::span<const FSTArc> arcs) {
  walkFrames_[frame].isExpanded = true;
  // A copy, because push_back below may move the frames.
  const FSTSyntaxWalkFrame from = walkFrames_[frame];
  // Links lead from one checked frame to the one above. Frames at depths 33 to 64 link to the one
  // at depth 32, and those from 65 on to the one at 64. A circle of three states entered early is
  // thus found at depth 35, where the state of depth 32 returns.
  const std::uint32_t checkLink = from.depth % kCheckedDepth == 0 ? frame : from.checkLink;
  for (const FSTArc& arc : arcs) {
    // What lies behind a blocked arc can't be reached.
    if (arc.weight == kWeightBlocked) continue;
    if (arc.input == 0 && arc.output == 0) {
      if (arc.target == from.state) continue;  // the mark of a word boundary
      syntaxArcs_.push_back(arc);
      if (arcFilter) arcFilter(from.state, syntaxArcs_.back());
    } else if (arc.input == kLabelNoInput) {
      AddTagArcs(from.state, arc);
    } else {
      // The first output label other than FST_LABEL_EPSILON stays for the rest of the path:
      // epsilon, 7, 9 gives 7. A 0 counts as such a label too.
      walkFrames_.push_back(
          {from.depth + 1, frame, checkLink, arc.target, AddWeights(from.weight, arc.weight),
           arc.input, from.outLabel == FST_LABEL_EPSILON ? arc.output : from.outLabel, false});
    }
  }
}

void FSTSearchToSyntax3::AddWordArc(std::uint32_t frame) {
  const FSTSyntaxWalkFrame& end = walkFrames_[frame];
  FSTArc arc{end.state, end.outLabel == FST_LABEL_EPSILON ? 0 : end.outLabel, 0, end.weight};
  if (arcFilter) arcFilter(walkFrames_[0].state, arc);
  syntaxArcs_.push_back(arc);
  if (!pathReport) return;
  // A path of depth 4 has three arcs; walking up the parents fills places 2, 1 and 0. The root is
  // left out, having no arc that leads to it.
  pathUnits_.resize(end.depth - 1);
  for (std::uint32_t i = frame; walkFrames_[i].depth > 1; i = walkFrames_[i].parent) {
    pathUnits_[walkFrames_[i].depth - 2] = static_cast<std::uint16_t>(walkFrames_[i].inLabel);
  }
  pathReport(arc.input, pathUnits_);
}

void FSTSearchToSyntax3::AddTagArcs(StateId from, const FSTArc& arc) {
  CollectRules();
  const MarkedState mark{arc.output, arc.target};
  const auto isActivatable = [&] {
    const auto found = info_.FindActivatable(arc.output);
    return found && std::ranges::find(found->states, arc.target) != found->states.end();
  };
  // An arc is kept as it is if the second rule table has its label and target, or if it is a loop
  // that is activatable or in the first table. Independently, a slot entry that joins the same two
  // states adds an arc with the label as input. If neither holds, the arc is dropped.
  if (rules2_.Find(mark) != RuleSet::kNone ||
      (arc.target == from && (isActivatable() || rules_.Find(mark) != RuleSet::kNone))) {
    syntaxArcs_.push_back(arc);
  }
  const auto slot = info_.FindSlot(arc.output);
  if (slot && std::ranges::any_of(slot->entries, [&](const GrammarInfo::SlotEntry& entry) {
        return entry.entry == from && entry.exit == arc.target;
      })) {
    syntaxArcs_.push_back({arc.target, arc.output, 0, arc.weight});
  }
}

void FSTSearchToSyntax3::CheckCycle(const FSTSyntaxWalkFrame& frame) const {
  for (std::uint32_t i = frame.checkLink; i != kNoFrame; i = walkFrames_[i].checkLink) {
    if (walkFrames_[i].state == frame.state) {
      throw DataError("FSTSearchToSyntax3: Unexpected cycle in FST.");
    }
  }
}

// The tables can only be read by index, and may have changed since the last fetch.
void FSTSearchToSyntax3::CollectRules() {
  if (hasRules_) return;
  rules_.Clear();
  rules2_.Clear();
  for (std::uint32_t i = 0; i < info_.GetNbrRules(); ++i) {
    const GrammarInfo::Rule rule = info_.GetRuleByIndex(i);
    rules_.FindOrAdd(MarkedState{rule.label, rule.state});
  }
  for (std::uint32_t i = 0; i < info_.GetNbrRules2(); ++i) {
    const GrammarInfo::Rule rule = info_.GetRule2ByIndex(i);
    rules2_.FindOrAdd(MarkedState{rule.label, rule.state});
  }
  hasRules_ = true;
}

// Blocked arcs go first: they would hide an open path of the same word.
void FSTSearchToSyntax3::DropDuplicates() {
  std::erase_if(syntaxArcs_, [](const FSTArc& arc) { return arc.weight == kWeightBlocked; });
  const auto identity = [](const FSTArc& arc) {
    return std::tuple(SignedLabel(arc.input), arc.target, arc.output);
  };
  // Equal arcs must be neighbours for unique, which keeps the first of each run. The larger weight
  // sorts first, so of two equal arcs with weights -5 and -9 the one with -5 stays.
  std::ranges::sort(syntaxArcs_, [&](const FSTArc& a, const FSTArc& b) {
    return identity(a) != identity(b) ? identity(a) < identity(b) : a.weight > b.weight;
  });
  const auto repeated = std::ranges::unique(
      syntaxArcs_, [&](const FSTArc& a, const FSTArc& b) { return identity(a) == identity(b); });
  syntaxArcs_.erase(repeated.begin(), repeated.end());
}

FSTMemoryInfo FSTSearchToSyntax3::GetMemoryInfo() {
  // Capacities are counted, not sizes, since the buffers keep their room between fetches.
  const std::uint64_t own = sizeof *this + syntaxArcs_.capacity() * sizeof(FSTArc) +
                            walkFrames_.capacity() * sizeof(FSTSyntaxWalkFrame) +
                            pathUnits_.capacity() * sizeof(std::uint16_t) + rules_.MemoryInUse() +
                            rules2_.MemoryInUse();
  return source().GetMemoryInfo() + FSTMemoryInfo{own, 0};
}

}  // namespace tessal::fst

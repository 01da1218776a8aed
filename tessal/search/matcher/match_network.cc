/*
 * Writes a search network step by step: the boundary that one Add call returns is the `from` of
 * the next, and a last step goes to state 1. Take remembers the steps, so a repeated one returns
 * its former target and adds no arc. AddWord uses Enter to share units inside words in the same
 * way.
 */
#include "tessal/search/matcher/match_network.h"

#include <algorithm>

namespace tessal {

MatchNetwork::MatchNetwork(fst::Weight wordPenalty)
    : fst_(NewRef<fst::FSTBuild>()), wordPenalty_(wordPenalty) {
  AddBoundary(kEnd, fst::FSTFlagStateIsFinal);
  AddBoundary(kBegin);
  fst_->AddState(kBegin, fst::FSTFlagStateIsTagged, 0, true);
  nbrStates_ = 2;
}

void MatchNetwork::AddBoundary(fst::StateId state, std::uint32_t flags) {
  fst_->AddState(state, fst::FSTFlagStateIsTagged | flags);
  fst_->AddArc(state, {state, 0, 0, 0});
}

std::pair<fst::StateId, bool> MatchNetwork::Take(Step step) {
  const bool isLast = std::get<bool>(step);
  // isLast is part of the key: the same word may end one sentence and go on in another. It is read
  // before the step is moved away.
  const auto [found, isNew] = steps_.try_emplace(std::move(step), isLast ? kEnd : nbrStates_);
  if (isNew && !isLast) AddBoundary(nbrStates_++);
  return {found->second, isNew};
}

fst::StateId MatchNetwork::Enter(fst::StateId from, HMMDict::EntryId entry, fst::Weight weight) {
  const auto [found, isNew] = inner_.try_emplace({from, entry}, nbrStates_);
  if (isNew) {
    fst_->AddState(nbrStates_, 0);
    fst_->AddArc(from, {nbrStates_++, entry, fst::FST_LABEL_EPSILON, weight});
  }
  return found->second;
}

fst::StateId MatchNetwork::AddWord(fst::StateId from, fst::Label word,
                                   std::vector<Pronunciation> pronunciations, bool isLast) {
  // In this order without repeats, {abc, ab, ab} and {ab, abc} are the same step.
  std::ranges::sort(pronunciations);
  const auto repeated = std::ranges::unique(pronunciations);
  pronunciations.erase(repeated.begin(), repeated.end());
  const auto [to, isNew] = Take({from, isLast, Kind::Word, word, pronunciations});
  if (!isNew) return to;
  for (const Pronunciation& pronunciation : pronunciations) {
    fst::StateId at = from;
    fst::Weight weight = wordPenalty_;
    for (std::size_t i = 0; i + 1 < pronunciation.size(); ++i) {
      // The first arc takes the whole penalty and leaves 0 for the others. A pronunciation of one
      // unit has no inner arc and pays on its last.
      at = Enter(at, pronunciation[i], std::exchange(weight, 0));
    }
    fst_->AddArc(at, {to, pronunciation.back(), word, weight});
  }
  return to;
}

fst::StateId MatchNetwork::AddMarker(fst::StateId from, fst::Label label, bool isLast) {
  const auto [to, isNew] = Take({from, isLast, Kind::Marker, label, {}});
  if (isNew) fst_->AddArc(from, {to, fst::FST_LABEL_EPSILON, label, 0});
  return to;
}

}  // namespace tessal

#include "tessal/search/state_prefetcher.h"

#include <algorithm>

#include "tessal/context/guest_fst_ctx.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/treectx/words/tree_ctx.h"

namespace tessal {
namespace {

// Null: the kind has none.
const HMMDict* FindDictionary(ICtx& context) {
  if (auto* const view = context.QueryInterface<ICtxFstView>()) return view->BorrowHmmDict();
  if (auto* const list = context.QueryInterface<ITreeCtx>()) return &list->GetHmmDict();
  return nullptr;
}

}  // namespace

void StatePrefetcher::AddContext(ICtx& context) { sources_.push_back({&context}); }

void StatePrefetcher::RemoveContext(ICtx& context) noexcept {
  const auto found = std::ranges::find(sources_, &context, &Source::context);
  if (found == sources_.end()) return;
  sources_.erase(found);
  isOutdated_ = true;
}

void StatePrefetcher::Rebuild() {
  for (Source& source : sources_) {
    const HMMDict* const dictionary = FindDictionary(*source.context);
    const std::size_t nbrEntries = dictionary != nullptr ? dictionary->size() : 0;
    // Another dictionary may have come to lie in the same place.
    auto* const grammar = source.context->QueryInterface<IGuestFstCtx>();
    const std::uint64_t nbrChanges = grammar != nullptr ? grammar->CountChanges() : 0;
    const Source found{source.context, dictionary, nbrEntries, nbrChanges};
    if (found == source) continue;
    source = found;
    isOutdated_ = true;
  }
  if (!isOutdated_) return;
  states_.clear();
  for (const Source& source : sources_) {
    if (source.dictionary == nullptr) continue;
    for (const HMMDictEntry& entry : source.dictionary->entries()) {
      states_.insert(states_.end(), entry.units().begin(), entry.units().end());
    }
    std::ranges::sort(states_);
    states_.erase(std::ranges::unique(states_).begin(), states_.end());
  }
  isOutdated_ = false;
}

void StatePrefetcher::Prefetch() {
  const FrameScoreBlock& block = scores_.FetchFrameScores();
  if (block.currentRowIndex != 0) return;
  for (const UnitId state : states_) {
    if (block.currentRow[StateIndex(state)] == SCORE_NOT_COMPUTED) {
      scores_.ComputeStateScore(state);
    }
  }
}

}  // namespace tessal

#include "tablectx/search/candidate_groups.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "platform/wrap.h"
#include "tablectx/search/arena.h"

namespace tessal {

CandidateGrouper::CandidateGrouper(FuzzyCollection& collection,
                                   std::span<const CollectedBlock> blocks, Aligner& aligner,
                                   const FuzzySettings& settings, std::pmr::memory_resource* arena)
    : collection_(collection),
      blocks_(blocks),
      aligner_(aligner),
      settings_(settings),
      arena_(arena),
      groups_(arena) {}

CandidateGroups CandidateGrouper::MakeNext() {
  groups_ = CandidateGroups(arena_);
  bestScore_ = INT64_MIN / 2;
  const std::size_t maxSets = settings_.maxCandidates;
  std::int32_t previous = 0;
  while (!blocks_.empty()) {
    const CollectedBlock& block = blocks_.front();
    if (settings_.beam > 0 && block.score < bestScore_ - settings_.beam) break;
    // As many sets of words as there may be groups; equals aren't cut.
    if (maxSets != 0 && sentences_.size() >= maxSets && block.score != previous) {
      blocks_ = {};
      break;
    }
    previous = block.score;
    AddBlock(block);
    blocks_ = blocks_.subspan(1);
  }
  std::ranges::stable_sort(groups_, std::greater(), &CandidateGroup::limit);
  DropWorst();
  return std::move(groups_);
}

void CandidateGrouper::AddBlock(const CollectedBlock& block) {
  const auto [known, isNew] = sentences_.try_emplace(block.wordSet);
  if (isNew) known->second = Align(block);
  const Sentences& sentences = known->second;
  if (!sentences.withRow) return;
  const std::int64_t score = *sentences.withRow + block.blockScore;
  // Only a sentence of a host may leave out what stands in the rows.
  if (score < 0 || (*sentences.any > *sentences.withRow && !aligner_.HasHost())) return;
  bestScore_ = std::max(bestScore_, score);
  AddGroup(block.id, block, score, sentences.chains);
}

CandidateGrouper::Sentences CandidateGrouper::Align(const CollectedBlock& block) {
  collection_.FetchItems(block.wordSet, items_);
  const auto [any, withRow] = aligner_.Align(items_);
  Sentences sentences{any, withRow};
  // Other blocks with these words have no better scores.
  if (withRow && *withRow + block.blockScore >= 0) sentences.chains = FetchChains(true);
  const bool isRowBest = withRow == any;
  if (aligner_.HasHost() && any && *any + block.blockScore >= 0 && !isRowBest &&
      !std::exchange(hasRowlessGroup_, true)) {
    AddGroup(RowPartition::kOutside, block, *any + block.blockScore, FetchChains(false));
  }
  return sentences;
}

std::span<const CandidateGrouper::Items> CandidateGrouper::FetchChains(bool withRow) {
  const std::vector<Items> chains = aligner_.FetchChains(withRow);
  return CopyToArena(*arena_, std::span(chains));
}

void CandidateGrouper::AddGroup(RowPartition::BlockId id, const CollectedBlock& block,
                                std::int64_t score, std::span<const Items> chains) {
  CandidateGroup group{.block = id,
                       .blockScore = block.blockScore,
                       .score = Saturate<std::int32_t>(score),
                       .limit = Saturate<std::int32_t>(score),
                       .chains = chains};
  if (group.HasRows()) group.nbrRows = block.nbrRows;
  if (settings_.penalty != 0 && group.HasRows()) {
    std::int64_t penalty = INT64_MAX;
    for (const Items chain : chains) {
      penalty = std::min(penalty, collection_.FindLeastPenalty(id, chain));
      if (penalty <= 0) break;
    }
    group.limit = Saturate<std::int32_t>(score - penalty);
  }
  groups_.push_back(group);
}

// Never cuts among equals: they stay all or not at all, but the best ones always.
void CandidateGrouper::DropWorst() {
  const std::size_t count = settings_.maxCandidates;
  if (count == 0 || groups_.size() <= count) return;
  const auto equals = std::ranges::equal_range(groups_, groups_[count].limit, std::greater(),
                                               &CandidateGroup::limit);
  groups_.erase(equals.begin() != groups_.begin() ? equals.begin() : equals.end(), groups_.end());
}

}  // namespace tessal

#include "tablectx/search/candidate_groups.h"

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "platform/wrap.h"

namespace tessal {
namespace {

// Says from which score on a block is worth looking at.
class Threshold {
 public:
  explicit Threshold(const FuzzySettings& settings) : settings_(settings) {}

  bool Admits(std::int32_t score) const { return settings_.maxNBest == 0 || score >= threshold_; }
  void AddScore(std::int32_t score) {
    const auto place = std::ranges::lower_bound(scores_, score, std::greater());
    if (place == scores_.end() || *place != score) scores_.insert(place, score);
    if (settings_.maxNBest == 0) return;
    if (scores_.size() > settings_.maxNBest) scores_.pop_back();
    if (settings_.beam > 0 && settings_.beam < scores_.front()) {
      threshold_ = scores_.front() - settings_.beam;
    }
    if (scores_.size() == settings_.maxNBest) {
      threshold_ = std::max<std::int64_t>(threshold_, scores_.back());
    }
  }

 private:
  const FuzzySettings& settings_;
  std::vector<std::int32_t> scores_;  // different ones, the best one first
  std::int64_t threshold_ = 0;
};

}  // namespace

CandidateGroups AlignCandidates(const FuzzyCollection& collection,
                                std::span<const CollectedBlock> blocks, ChainAligner& aligner,
                                const FuzzySettings& settings, std::pmr::memory_resource* arena) {
  CandidateGroups groups(arena);
  Threshold threshold(settings);
  std::vector<FuzzySearchItem> items;
  bool hasRowlessGroup = false;
  const auto addGroup = [&](RowPartition::BlockId id, const CollectedBlock& block,
                            const ChainAligner::Best& best) {
    CandidateGroup group{id, block.blockScore, Saturate<std::int32_t>(best.score),
                         ChainAligner::Chains(arena)};
    aligner.FetchChains(best, group.chains);
    threshold.AddScore(group.score);
    groups.push_back(std::move(group));
  };
  for (const CollectedBlock& block : blocks) {
    if (!threshold.Admits(block.score)) break;
    collection.FetchItems(block.id, items);
    const auto [any, withRow] = aligner.Align(items, block.blockScore);
    const bool isRowBest = withRow && withRow->score == any->score;
    // Only a sentence of a host may leave out what stands in the rows.
    if (withRow && withRow->score >= 0 && (isRowBest || aligner.HasHost())) {
      addGroup(block.id, block, *withRow);
    }
    if (aligner.HasHost() && any && any->score >= 0 && !isRowBest && !hasRowlessGroup) {
      addGroup(RowPartition::kOutside, block, *any);
      hasRowlessGroup = true;
    }
  }
  std::ranges::stable_sort(groups, std::greater(), &CandidateGroup::score);
  return groups;
}

}  // namespace tessal

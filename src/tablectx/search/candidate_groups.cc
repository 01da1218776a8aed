#include "tablectx/search/candidate_groups.h"

#include <algorithm>
#include <ranges>
#include <tuple>
#include <utility>

#include "platform/wrap.h"
#include "tablectx/search/arena.h"
#include "tablectx/search/cell_fit.h"

namespace tessal {
namespace {

// So many sets of words are looked at for each group that is wanted, and so many chains kept. More
// are needed only where nearly all rows have nearly all that was heard, as phone numbers have.
constexpr std::size_t kMaxSets = 20;
constexpr std::size_t kMaxChains = 100;

// Equals come in the order of their blocks.
bool IsWorse(const CandidateGroup& a, const CandidateGroup& b) {
  return std::tie(a.limit, b.block) < std::tie(b.limit, a.block);
}

}  // namespace

CandidateGrouper::CandidateGrouper(FuzzyCollection& collection,
                                   std::span<const CollectedBlock> blocks, Aligner& aligner,
                                   const FuzzySettings& settings, std::pmr::memory_resource* arena)
    : collection_(collection),
      blocks_(blocks),
      aligner_(aligner),
      settings_(settings),
      arena_(arena) {}

CandidateGroups CandidateGrouper::MakeNext(std::int64_t worst, std::int64_t best,
                                           std::size_t nbrRows) {
  const std::size_t maxGroups =
      settings_.maxCandidates != 0 ? settings_.maxCandidates : SIZE_MAX / kMaxChains;
  CandidateGroups groups(arena_);
  for (std::size_t nbrFound = 0; nbrFound < nbrRows;) {
    // Behind so many sets, only the best row is looked for.
    if (sentences_.size() >= maxGroups && !blocks_.empty() &&
        (blocks_.front().score < best || sentences_.size() >= maxGroups * kMaxSets)) {
      blocks_ = {};
    }
    const std::int64_t ofNext = blocks_.empty() ? INT64_MIN : blocks_.front().score;
    const std::int64_t ofOpen = open_.empty() ? INT64_MIN : open_.front().limit;
    const std::int64_t limit = std::max(ofNext, ofOpen);
    if (limit <= worst) break;
    if (settings_.beam > 0 && !groups.empty() && limit < groups.front().limit - settings_.beam) {
      break;
    }
    if (limit < best && nbrGroups_ >= maxGroups) {
      DropEquals(limit, groups);
      break;
    }
    if (ofNext >= ofOpen) {
      AddBlock(blocks_.front());
      blocks_ = blocks_.subspan(1);
      continue;
    }
    std::ranges::pop_heap(open_, IsWorse);
    CandidateGroup group = open_.back();
    open_.pop_back();
    if (group.chains.empty()) {
      if (nbrChains_ >= maxGroups * kMaxChains) continue;
      SetChains(group);
      Open(group);
    } else {
      groups.push_back(group);
      nbrFound += group.nbrRows;
      ++nbrGroups_;
    }
  }
  return groups;
}

// Equals aren't cut: they stay all or not at all, but the best ones always.
void CandidateGrouper::DropEquals(std::int64_t limit, CandidateGroups& groups) {
  if (groups.empty() || groups.front().limit == limit) return;
  while (groups.back().limit == limit) groups.pop_back();
}

void CandidateGrouper::Open(const CandidateGroup& group) {
  open_.push_back(group);
  std::ranges::push_heap(open_, IsWorse);
}

void CandidateGrouper::AddBlock(const CollectedBlock& block) {
  const auto [known, isNew] = sentences_.try_emplace(block.wordSet);
  if (isNew) known->second = FindSentences(block);
  const Sentences& sentences = known->second;
  if (!sentences.withRow) return;
  const std::int64_t score = *sentences.withRow + block.blockScore;
  // Only a sentence of a host may leave out what stands in the rows.
  if (score < 0 || (*sentences.any > *sentences.withRow && !aligner_.HasHost())) return;
  Open({.block = block.id,
        .nbrRows = block.nbrRows,
        .wordSet = block.wordSet,
        .blockScore = block.blockScore,
        .score = Saturate<std::int32_t>(score),
        .limit = Saturate<std::int32_t>(score)});
}

Aligner::Scores CandidateGrouper::Align(std::uint32_t wordSet) {
  aligned_ = wordSet;
  collection_.FetchItems(wordSet, items_);
  return aligner_.Align(items_);
}

CandidateGrouper::Sentences CandidateGrouper::FindSentences(const CollectedBlock& block) {
  const auto [any, withRow] = Align(block.wordSet);
  const bool isRowBest = withRow == any;
  if (aligner_.HasHost() && any && *any + block.blockScore >= 0 && !isRowBest &&
      !std::exchange(hasRowlessGroup_, true)) {
    const auto score = Saturate<std::int32_t>(*any + block.blockScore);
    Open({.blockScore = block.blockScore,
          .score = score,
          .limit = score,
          .chains = FetchChains(false)});
  }
  return {any, withRow};
}

// Looks for the chains, and for what they cost in any row.
void CandidateGrouper::SetChains(CandidateGroup& group) {
  Sentences& sentences = sentences_.find(group.wordSet)->second;
  if (sentences.chains.empty()) {
    if (aligned_ != group.wordSet) Align(group.wordSet);
    sentences.chains = FetchChains(true);
    nbrChains_ += sentences.chains.size();
    const auto countHostWords = [](const Items chain) {
      return CountRuns(chain) -
             std::ranges::count(chain, FuzzyWordKind::FUZZYWORD_ROW, &FuzzySearchItem::kind);
    };
    sentences.hostPenalty = settings_.penalty * std::ranges::min(std::views::transform(
                                                    sentences.chains, countHostWords));
  }
  group.chains = sentences.chains;
  if (settings_.penalty == 0) return;
  std::int64_t penalty = INT64_MAX;
  for (const Items chain : group.chains) {
    penalty = std::min(penalty, collection_.FindLeastPenalty(group.block, chain));
    if (penalty <= 0) break;
  }
  group.limit = Saturate<std::int32_t>(group.score - penalty - sentences.hostPenalty);
}

std::span<const CandidateGrouper::Items> CandidateGrouper::FetchChains(bool withRow) {
  const std::vector<Items> chains = aligner_.FetchChains(withRow);
  return CopyToArena(*arena_, std::span(chains));
}

}  // namespace tessal

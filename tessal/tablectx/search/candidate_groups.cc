#include "tessal/tablectx/search/candidate_groups.h"

#include <algorithm>
#include <ranges>
#include <tuple>
#include <utility>

#include "tessal/platform/wrap.h"
#include "tessal/tablectx/search/arena.h"
#include "tessal/tablectx/search/cell_fit.h"

namespace tessal {
namespace {

// So many sets of words are looked at for each group that is wanted, and so many chains kept. More
// are needed only where nearly all rows have nearly all that was heard, as phone numbers have.
constexpr std::size_t kMaxSets = 20;
constexpr std::size_t kMaxChains = 100;

// The chains of each set, and how many penalties they may lose against the best one. With a hundred
// chains, 3 more of 540 rows are found that were said in loud noise, in up to three times the time.
constexpr std::size_t kChainsOfSet = 10;
constexpr std::int64_t kMaxPenalties = 4;
// Where nothing is to be left out; many more wouldn't end.
constexpr Aligner::Limits kNoLimits{.nbrChains = 10000, .loss = INT32_MAX, .hostLoss = INT32_MAX};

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
      arena_(arena) {
  // Sentences without slots are heard, too, where hardly any row has a word that was said.
  const CollectedBlock first = blocks_.empty() ? CollectedBlock() : blocks_.front();
  sentences_.emplace(first.wordSet, FindSentences(first));
}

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
  // Only a sentence of a host grammar may leave out what stands in the rows.
  if (*sentences.any > *sentences.withRow && !aligner_.HasHostGrammar()) return;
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
  if (aligner_.HasHostGrammar() && withRow != any && !hasRowlessGroup_) {
    const std::int64_t score = *any + block.blockScore;
    const CandidateGroup group{.blockScore = block.blockScore,
                               .score = Saturate<std::int32_t>(score),
                               .limit = Saturate<std::int32_t>(score + settings_.penalty),
                               .chains = FetchChains(false, {})};
    hasRowlessGroup_ = group.IsPlausible(group.chains.front());
    if (hasRowlessGroup_) Open(group);
  }
  return {any, withRow};
}

// Looks for the chains, and for what they cost in any row.
void CandidateGrouper::SetChains(CandidateGroup& group) {
  Sentences& sentences = sentences_.find(group.wordSet)->second;
  if (sentences.chains.empty()) {
    if (aligned_ != group.wordSet) Align(group.wordSet);
    sentences.chains = FetchChains(true, GetLimits());
    nbrChains_ += sentences.chains.size();
  }
  group.chains = sentences.chains;
  std::int64_t least = INT64_MAX / 2;
  for (const Chain& chain : group.chains) {
    if (chain.loss >= least) break;
    if (!group.IsPlausible(chain)) continue;
    least = std::min(least, chain.loss + collection_.FindLeastPenalty(group.block, chain.items));
  }
  group.limit = Saturate<std::int32_t>(group.score - least);
}

Aligner::Limits CandidateGrouper::GetLimits() const {
  if (settings_.penalty == 0) return {};  // the best chains fit every row best
  if (settings_.maxCandidates == 0) return kNoLimits;
  return {.nbrChains = kChainsOfSet, .loss = kMaxPenalties * settings_.penalty};
}

std::span<const Aligner::Chain> CandidateGrouper::FetchChains(bool withRow,
                                                              const Aligner::Limits& limits) {
  const std::vector<Chain> chains = aligner_.FetchChains(withRow, limits);
  return CopyToArena(*arena_, std::span(chains));
}

}  // namespace tessal

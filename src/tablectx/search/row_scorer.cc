#include "tablectx/search/row_scorer.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <tuple>

#include "platform/wrap.h"
#include "tablectx/search/arena.h"

namespace tessal {
namespace {

constexpr std::int64_t kWorstRowScore = -9999;  // rows that score no more are dropped
constexpr std::int64_t kLargestPenalty = 99999;

}  // namespace

RowScorer::RowScorer(IFuzzySearchCtx& table, const FuzzySettings& settings,
                     const CandidateGroups& groups, const RowParts& parts,
                     std::pmr::memory_resource* arena)
    : table_(table),
      settings_(settings),
      groups_(groups),
      parts_(parts),
      arena_(arena),
      bestRowScore_(kWorstRowScore),
      smallestPenalty_(kLargestPenalty),
      cells_(table, settings.penalty) {}

void RowScorer::RescoreGroupsByRow(FuzzyCandidates& candidates) {
  for (std::uint32_t i = 0; i != groups_.size(); ++i) {
    const CandidateGroup& group = groups_[i];
    if (settings_.beam > 0) {
      const std::int64_t threshold = bestRowScore_ - settings_.beam;
      const bool hasEnough = settings_.maxNBest != 0 &&
                             (settings_.maxNBest < candidates.size() || settings_.maxNBest < i);
      if (group.score < threshold) break;
      if (hasEnough && group.score - smallestPenalty_ < threshold) break;
    }
    if (!group.HasRows()) {
      AddRowlessGroup(group, candidates);
      continue;
    }
    scored_.clear();
    for (const RowPart& part : parts_.GetParts(i)) ScorePart(group, part);
    AddScored(group.chains, group.score, group.blockScore, false, candidates);
  }
}

void RowScorer::FlattenGroups(FuzzyCandidates& candidates) {
  for (std::uint32_t i = 0; i != groups_.size(); ++i) {
    const CandidateGroup& group = groups_[i];
    const auto best = std::ranges::find_if(groups_, &CandidateGroup::HasRows);
    if (settings_.beam > 0 && best != groups_.end() && group.score < best->score - settings_.beam) {
      break;
    }
    for (const Items chain : group.chains) {
      FuzzySearchCandidate candidate{
          .score = group.score, .blockScore = group.blockScore, .items = chain};
      if (!group.HasRows()) candidates.push_back(candidate);
      for (const RowPart& part : parts_.GetParts(i)) {
        candidate.items = CopyChain(chain, &part);
        SetCandidateRows(candidate, part.rows, table_);
        candidates.push_back(candidate);
      }
    }
  }
}

void RowScorer::RescoreRows(const FuzzySearchCandidate& candidate,
                            std::span<const std::uint32_t> rows, FuzzyCandidates& candidates) {
  const Items chains[] = {candidate.items};
  const std::int32_t score = candidate.score + candidate.penalty;
  scored_.clear();
  ScoreByCells(chains, score, rows);
  AddScored(chains, score, candidate.blockScore, true, candidates);
}

void RowScorer::ScorePart(const CandidateGroup& group, const RowPart& part) {
  if (!table_.HasPackedKeys() || !cells_.SetPlaces(parts_.GetPlaces(part))) {
    ScoreByCells(group.chains, group.score, part.rows);
    return;
  }
  Scored best = FindBestChain(group.chains, group.score);
  best.part = &part;
  best.rows = part.rows;
  if (best.score > kWorstRowScore) scored_.push_back(best);
}

void RowScorer::ScoreByCells(std::span<const Items> chains, std::int32_t score,
                             std::span<const std::uint32_t> rows) {
  std::vector<Scored> read;
  for (const std::uint32_t& row : rows.first(std::min(rows.size(), kMaxRowsToRead))) {
    cells_.SetRow(row);
    Scored best = FindBestChain(chains, score);
    best.rows = {&row, 1};
    if (best.score > kWorstRowScore) read.push_back(best);
  }
  if (rows.size() <= kMaxRowsToRead) {
    scored_.insert(scored_.end(), read.begin(), read.end());
    return;
  }
  if (read.empty()) return;
  // The chain that is best for most rows stands for all, with the best score of any.
  const std::int64_t bestScore = std::ranges::max(read, {}, &Scored::score).score;
  std::map<std::uint32_t, std::pair<int, int>> votes;  // by chain: all, and those with that score
  for (const Scored& scored : read) {
    ++votes[scored.chain].first;
    votes[scored.chain].second += scored.score == bestScore ? 1 : 0;
  }
  const auto winner =
      std::ranges::max_element(votes, {}, [](const auto& vote) { return vote.second; });
  scored_.push_back({winner->first, bestScore, nullptr, rows});
}

RowScorer::Scored RowScorer::FindBestChain(std::span<const Items> chains, std::int32_t score) {
  Scored best{0, kWorstRowScore, nullptr, {}};
  for (std::uint32_t i = 0; i != chains.size(); ++i) {
    const std::int64_t penalty = cells_.GetPenalty(chains[i]);
    smallestPenalty_ = std::min(smallestPenalty_, penalty);
    if (score - penalty <= best.score) continue;
    best.chain = i;
    best.score = score - penalty;
  }
  return best;
}

void RowScorer::AddScored(std::span<const Items> chains, std::int32_t score,
                          std::int32_t blockScore, bool ignoresBeam, FuzzyCandidates& candidates) {
  std::ranges::stable_sort(scored_, [](const Scored& a, const Scored& b) {
    return a.chain != b.chain ? a.chain < b.chain : a.score > b.score;
  });
  for (const Scored& scored : scored_) bestRowScore_ = std::max(bestRowScore_, scored.score);
  for (auto first = scored_.begin(); first != scored_.end();) {
    const auto end = std::find_if(first, scored_.end(), [&](const Scored& scored) {
      return scored.chain != first->chain || scored.score != first->score;
    });
    if (ignoresBeam || IsNearBest(first->score)) {
      FuzzySearchCandidate candidate{.score = Saturate<std::int32_t>(first->score),
                                     .penalty = Saturate<std::int32_t>(score - first->score),
                                     .blockScore = blockScore,
                                     .items = CopyChain(chains[first->chain], first->part)};
      SetCandidateRows(candidate, JoinRows({first, end}), table_);
      candidates.push_back(candidate);
    }
    first = end;
  }
}

std::span<const std::uint32_t> RowScorer::JoinRows(std::span<const Scored> scored) const {
  if (scored.size() == 1) return scored.front().rows;
  std::size_t nbrRows = 0;
  for (const Scored& part : scored) nbrRows += part.rows.size();
  const std::span<std::uint32_t> rows = MakeInArena<std::uint32_t>(*arena_, nbrRows);
  auto end = rows.begin();
  for (const Scored& part : scored) end = std::ranges::copy(part.rows, end).out;
  std::ranges::sort(rows);
  return rows;
}

void RowScorer::AddRowlessGroup(const CandidateGroup& group, FuzzyCandidates& candidates) const {
  for (const Items chain : group.chains) {
    const std::int32_t penalty =
        Saturate<std::int32_t>((std::int64_t{CountRuns(chain)} - 1) * settings_.penalty);
    candidates.push_back({.score = Saturate<std::int32_t>(std::int64_t{group.score} - penalty),
                          .penalty = penalty,
                          .blockScore = group.blockScore,
                          .items = chain});
  }
}

// With the places that the words have in `part`.
RowScorer::Items RowScorer::CopyChain(Items chain, const RowPart* part) const {
  if (part == nullptr || !table_.HasPackedKeys()) return chain;
  const std::span<FuzzySearchItem> copy = CopyToArena(*arena_, chain);
  parts_.SetPlaces(*part, copy);
  return copy;
}

void SetCandidateRows(FuzzySearchCandidate& candidate, std::span<const std::uint32_t> rows,
                      IFuzzySearchCtx& table) {
  candidate.rows = rows;
  candidate.representativeRow = rows.front();
  candidate.domainValue = table.GetDomainValue(rows.front()).value_or(FuzzySearchCandidate::kNone);
}

}  // namespace tessal

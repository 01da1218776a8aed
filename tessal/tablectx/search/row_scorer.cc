/*
 * Turns groups of chains and rows into scored candidates. RescoreGroupsByRow() scores each part
 * that RowParts yields: ScoreRows() picks the chain that loses least, Remember() raises
 * worstScore_, and AddScored() joins rows that agree in score and chain. FlattenGroups() instead
 * gives each chain the score of its group. worstScore_ carries over from group to group, and what
 * doesn't exceed it is dropped. Groups must therefore come by falling limit, or the early returns
 * would lose good ones.
 */
#include "tessal/tablectx/search/row_scorer.h"

#include <algorithm>
#include <tuple>

#include "tessal/platform/wrap.h"
#include "tessal/tablectx/search/arena.h"
#include "tessal/tablectx/search/ranking.h"

namespace tessal {
namespace {

constexpr std::size_t kSampleRows = 20;

}  // namespace

RowScorer::RowScorer(IFuzzySearchCtx& table, const WordFields& fields,
                     const FuzzySettings& settings, std::pmr::memory_resource* arena)
    : table_(table),
      fields_(fields),
      settings_(settings),
      arena_(arena),
      cells_(table, fields, settings.penalty) {}

void RowScorer::RescoreGroupsByRow(std::span<const CandidateGroup> groups, RowPartition& partition,
                                   FuzzyCandidates& candidates) {
  RowParts parts(groups, table_, fields_, partition, arena_);
  for (std::uint32_t i = 0; i != groups.size(); ++i) {
    const CandidateGroup& group = groups[i];
    if (group.limit <= worstScore_) return;
    if (!group.HasRows()) {
      AddRowlessGroup(group, candidates);
      continue;
    }
    scored_.clear();
    ForgetPlacedChains();
    parts.ForEachPart(i, [&](const RowPart& part) { ScorePart(group, part); });
    AddScored(group.blockScore, candidates);
  }
}

void RowScorer::FlattenGroups(std::span<const CandidateGroup> groups, RowPartition& partition,
                              FuzzyCandidates& candidates) {
  RowParts parts(groups, table_, fields_, partition, arena_);
  for (std::uint32_t i = 0; i != groups.size(); ++i) {
    const CandidateGroup& group = groups[i];
    if (group.limit <= worstScore_) return;
    if (group.HasRows()) bestScore_ = std::max(bestScore_, std::int64_t{group.score});
    // A best score of 100 and a beam of 30 give 69, so a group with limit 70 is still taken here,
    // whereas Remember() would set 70 and stop it.
    if (settings_.beam > 0) worstScore_ = std::max(worstScore_, bestScore_ - settings_.beam - 1);
    for (const auto& [chain, loss, penalty] : group.chains) {
      FuzzySearchCandidate candidate{
          .score = group.score, .blockScore = group.blockScore, .items = chain};
      if (!group.HasRows()) candidates.push_back(candidate);
      parts.ForEachPart(i, [&](const RowPart& part) {
        // Each part needs a copy of its own, since SetPlaces() writes into it and the chain serves
        // the other parts too.
        const std::span<FuzzySearchItem> items = CopyToArena(*arena_, chain);
        part.SetPlaces(items);
        candidate.items = items;
        SetCandidateRows(candidate, part.rows, table_);
        candidates.push_back(candidate);
      });
    }
  }
}

void RowScorer::RescoreRows(const FuzzySearchCandidate& candidate,
                            std::span<const std::uint32_t> rows, FuzzyCandidates& candidates) {
  const std::int64_t ofOthers = CountOthers(candidate.items) * std::int64_t{settings_.penalty};
  const Aligner::Chain chains[] = {{.items = candidate.items, .penalty = ofOthers}};
  // Gives back the candidate's penalty except for the share of CountOthers(): a score of 80 with
  // penalty 30, 10 of it for others, starts again from 80 + 30 - 10 = 100. ScoreRows() then takes
  // off what the cells of these rows cost.
  const std::int64_t score = candidate.score + candidate.penalty - ofOthers;
  const CandidateGroup group{.score = Saturate<std::int32_t>(score), .chains = chains};
  // Bounds from earlier groups must not cut these rows off. Remember() isn't called on this path,
  // so the bound stays this low until AddScored() has run.
  worstScore_ = kWorstScore;
  std::vector<WordPlace> places;
  for (const FuzzySearchItem& item : candidate.items) {
    if (item.kind != FuzzyWordKind::FUZZYWORD_ROW) continue;
    places.push_back({item.indexedWord, item.cellKey, item.cellLength, item.position});
  }
  scored_.clear();
  ScoreByCells(group, rows, places);
  AddScored(candidate.blockScore, candidates);
}

void RowScorer::ScorePart(const CandidateGroup& group, const RowPart& part) {
  const std::size_t nbrScored = scored_.size();
  if (!cells_.SetPlaces(part.places)) {
    ScoreByCells(group, part.rows, part.places);
    ForgetPlacedChains();
  } else if (const auto chain = ScoreRows(group, part.rows); !chain.empty()) {
    // The new entry in scored_ points to the same items and so gets the places too. An empty chain
    // means that none beat the bound, or that an earlier part has already placed it.
    part.SetPlaces(chain);
  }
  for (const Scored& scored : std::span(scored_).subspan(nbrScored)) Remember(scored);
}

void RowScorer::Remember(const Scored& scored) {
  const auto isBetter = [](const Scored& a, const Scored& b) {
    return a.score != b.score ? a.score > b.score : HasLesserMeaning(a.chain, b.chain);
  };
  const auto place = std::ranges::lower_bound(bestCandidates_, scored, isBetter);
  // Otherwise the same score and meaning is already listed, and a second entry would push out a
  // different candidate.
  if (place == bestCandidates_.end() || isBetter(scored, *place)) {
    bestCandidates_.insert(place, scored);
  }
  bestScore_ = bestCandidates_.front().score;
  const std::size_t nbrWanted = std::max(settings_.maxNBest, 1u);
  if (bestCandidates_.size() > nbrWanted) bestCandidates_.pop_back();
  if (bestCandidates_.size() == nbrWanted) {
    // One less than the last wanted score lets ties through: if two are wanted and have 90 and 70,
    // the bound is 69 and another 70 still passes.
    worstScore_ = std::max(worstScore_, bestCandidates_.back().score - 1);
  }
  if (settings_.beam > 0) {
    worstScore_ = std::max(worstScore_, bestScore_ - settings_.beam);
  }
}

void RowScorer::ScoreByCells(const CandidateGroup& group, std::span<const std::uint32_t> rows,
                             std::span<const WordPlace> places) {
  // These chains don't say where words stand, unlike those of other rows.
  ForgetPlacedChains();
  const std::size_t nbrScored = scored_.size();
  const bool readsAll = rows.size() <= kMaxRowsToRead;
  // Neighbours are often alike.
  const std::size_t distance = readsAll ? 1 : rows.size() / kSampleRows;
  for (std::size_t i = 0; i < rows.size(); i += distance) {
    cells_.SetRow(rows[i], places);
    ScoreRows(group, rows.subspan(i, 1));
  }
  const std::span<const Scored> read = std::span(scored_).subspan(nbrScored);
  if (readsAll || read.empty()) return;
  // The chain that is best for most rows stands for all, with the best score of any.
  const std::int64_t bestScore = std::ranges::max(read, {}, &Scored::score).score;
  const auto votesFor = [&](const Scored& scored) {
    const auto isSame = [&](const Scored& other) {
      return !HasLesserMeaning(scored.chain, other.chain) &&
             !HasLesserMeaning(other.chain, scored.chain);
    };
    return std::pair(std::ranges::count_if(read, isSame),
                     std::ranges::count_if(read, [&](const Scored& other) {
                       return isSame(other) && other.score == bestScore;
                     }));
  };
  // This is a copy, because the resizing below destroys the samples. If chain A was best twice
  // with 70 and B once with 90, A wins and is raised to 90. Its penalty falls by the same 20, so
  // that score and penalty still add up to the same. Between equal numbers of votes, the chain
  // that had the best score more often wins.
  Scored winner = std::ranges::max(read, {}, votesFor);
  winner.penalty -= bestScore - winner.score;
  winner.score = bestScore;
  winner.rows = rows;
  scored_.resize(nbrScored);
  scored_.push_back(winner);
}

std::span<FuzzySearchItem> RowScorer::ScoreRows(const CandidateGroup& group,
                                                std::span<const std::uint32_t> rows) {
  // A chain must lose less than this to beat worstScore_. With a group score of 100 and a bound of
  // 60 it is 40; a chain with loss 10 and penalty 5 lowers it to 15, and a next chain with loss 15
  // ends the loop. This needs chains in order of rising loss.
  std::int64_t limit = group.score - worstScore_;
  const Aligner::Chain* best = nullptr;
  for (const Aligner::Chain& chain : group.chains) {
    if (chain.loss >= limit) break;
    if (!group.IsPlausible(chain)) continue;
    const auto penalty = cells_.FindPenalty(chain.items, limit - chain.loss);
    if (!penalty) continue;
    best = &chain;
    limit = chain.loss + *penalty;
    cellKeys_.assign(cells_.GetCellKeys().begin(), cells_.GetCellKeys().end());
  }
  if (best == nullptr) return {};
  const auto isRow = [&](std::size_t i) {
    return best->items[i].kind == FuzzyWordKind::FUZZYWORD_ROW;
  };
  // Parts that agree in chain, total loss and columns share one copy, with the places of the first
  // of them. An entry of another age is replaced, but its old items stay in the arena, where
  // scored_ may still point to them.
  PlacedChain& placed = placedChains_[{best, limit}];
  bool isKnown = placed.age == age_;
  for (std::size_t i = 0; isKnown && i != best->items.size(); ++i) {
    isKnown = !isRow(i) || placed.chain[i].cellKey == cellKeys_[i];
  }
  if (!isKnown) {
    placed = {CopyToArena(*arena_, best->items), age_};
    for (std::size_t i = 0; i != best->items.size(); ++i) {
      if (isRow(i)) placed.chain[i].cellKey = cellKeys_[i];
    }
  }
  const std::int64_t penalty = limit - best->loss + best->penalty;
  scored_.push_back({group.score - limit, penalty, placed.chain, rows});
  return isKnown ? std::span<FuzzySearchItem>() : placed.chain;
}

void RowScorer::AddScored(std::int32_t blockScore, FuzzyCandidates& candidates) {
  std::ranges::stable_sort(scored_, [](const Scored& a, const Scored& b) {
    return a.score != b.score ? a.score > b.score : HasLesserMeaning(a.chain, b.chain);
  });
  // The bound may have risen since the first of these were scored, so it is checked again.
  for (auto first = scored_.begin(); first != scored_.end() && first->score > worstScore_;) {
    const auto end = std::find_if(first, scored_.end(), [&](const Scored& scored) {
      return scored.score != first->score || HasLesserMeaning(first->chain, scored.chain);
    });
    FuzzySearchCandidate candidate{.score = Saturate<std::int32_t>(first->score),
                                   .penalty = Saturate<std::int32_t>(first->penalty),
                                   .blockScore = blockScore,
                                   .items = first->chain};
    SetCandidateRows(candidate, JoinRows({first, end}), table_);
    candidates.push_back(candidate);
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
  // Parts have no rows in common, so there are no duplicates to drop, but their rows may
  // interleave.
  std::ranges::sort(rows);
  return rows;
}

void RowScorer::AddRowlessGroup(const CandidateGroup& group, FuzzyCandidates& candidates) const {
  for (const Aligner::Chain& chain : group.chains) {
    candidates.push_back({.score = group.limit,
                          .penalty = Saturate<std::int32_t>(chain.penalty - settings_.penalty),
                          .blockScore = group.blockScore,
                          .items = chain.items});
  }
}

void SetCandidateRows(FuzzySearchCandidate& candidate, std::span<const std::uint32_t> rows,
                      IFuzzySearchCtx& table) {
  // `rows` must not be empty, and must ascend if the representative is to be the smallest. The
  // memory behind it has to last as long as the candidate.
  candidate.rows = rows;
  candidate.representativeRow = rows.front();
  candidate.domainValue = table.GetDomainValue(rows.front()).value_or(FuzzySearchCandidate::kNone);
}

}  // namespace tessal

#include "tablectx/search/row_parts.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "tablectx/search/arena.h"

namespace tessal {

RowParts::RowParts(const CandidateGroups& groups, IFuzzySearchCtx& table, RowPartition& partition,
                   std::pmr::memory_resource* arena)
    : partition_(partition), places_(arena), parts_(arena) {
  for (std::uint32_t i = 0; i != groups.size(); ++i) {
    if (groups[i].HasRows()) partition_.SetOwner(groups[i].block, i + 1);
  }
  firstBlock_ = partition_.GetNbrBlocks();
  if (table.HasPackedKeys()) SplitByPlaces(groups, table);
  FetchRows(arena);
}

void RowParts::SplitByPlaces(const CandidateGroups& groups, IFuzzySearchCtx& table) {
  struct Use {
    std::uint32_t indexedWord, cellKey, owner;
    auto operator<=>(const Use&) const = default;
  };
  std::vector<Use> uses;
  for (std::uint32_t i = 0; i != groups.size(); ++i) {
    if (!groups[i].HasRows()) continue;
    for (const auto& chain : groups[i].chains) {
      for (const FuzzySearchItem& item : chain) {
        if (item.kind != FuzzyWordKind::FUZZYWORD_ROW) continue;
        uses.push_back({item.indexedWord, item.cellKey, i + 1});
        // What was found as a part of another word may stand there by itself as well.
        uses.push_back({item.word->wordId, item.cellKey, i + 1});
      }
    }
  }
  std::ranges::sort(uses);
  uses.erase(std::unique(uses.begin(), uses.end()), uses.end());

  std::vector<bool> isUser(groups.size() + 1);
  for (auto first = uses.begin(); first != uses.end();) {
    const auto [indexedWord, cellKey, owner] = *first;
    const auto end = std::find_if(first, uses.end(), [&](const Use& use) {
      return use.indexedWord != first->indexedWord || use.cellKey != first->cellKey;
    });
    for (auto use = first; use != end; ++use) isUser[use->owner] = true;
    const auto decide = [&](RowPartition::BlockId from) -> std::optional<std::int32_t> {
      if (!isUser[partition_[from].owner]) return std::nullopt;
      return partition_[from].score;
    };
    for (const WordGroup& group : table.GetWordGroups(indexedWord)) {
      if (group.keyWord != cellKey) continue;
      partition_.BeginList(static_cast<std::uint32_t>(places_.size()));
      places_.push_back({indexedWord, cellKey, group.length, group.position});
      partition_.Move(RowRangeView(group.entries), table.GetNbrDomains(), decide);
    }
    for (; first != end; ++first) isUser[first->owner] = false;
  }
}

void RowParts::FetchRows(std::pmr::memory_resource* arena) {
  for (RowPartition::BlockId id = 1; id != partition_.GetNbrBlocks(); ++id) {
    const RowPartition::Block& block = partition_[id];
    if (block.owner != 0 && block.nbrRows != 0) parts_.push_back({block.owner - 1, id, {}});
  }
  std::ranges::stable_sort(parts_, {}, &RowPart::group);
  std::vector<std::uint32_t*> ends(partition_.GetNbrBlocks());
  for (RowPart& part : parts_) {
    const auto rows = MakeInArena<std::uint32_t>(*arena, partition_[part.block].nbrRows);
    ends[part.block] = rows.data();
    part.rows = rows;
  }
  partition_.ForEachRow([&](std::uint32_t row, RowPartition::BlockId block) {
    if (ends[block] != nullptr) *ends[block]++ = row;
  });
}

std::span<const RowPart> RowParts::GetParts(std::uint32_t group) const {
  const auto found = std::ranges::equal_range(parts_, group, {}, &RowPart::group);
  return {found.begin(), found.end()};
}

std::vector<WordPlace> RowParts::GetPlaces(const RowPart& part) const {
  std::vector<WordPlace> places;
  for (auto id = part.block; id >= firstBlock_; id = partition_[id].parent) {
    places.push_back(places_[partition_[id].list]);
  }
  return places;
}

void RowParts::SetPlaces(const RowPart& part, std::span<FuzzySearchItem> chain) const {
  const std::vector<WordPlace> places = GetPlaces(part);
  std::vector<bool> isTaken(places.size());
  for (FuzzySearchItem& item : chain) {
    if (item.kind != FuzzyWordKind::FUZZYWORD_ROW) continue;
    // The first free place, or else the last one.
    for (std::size_t i = places.size(); i-- != 0;) {
      const WordPlace& place = places[i];
      if (place.indexedWord != item.indexedWord || place.cellKey != item.cellKey) continue;
      item.cellLength = place.cellLength;
      item.position = place.position;
      if (isTaken[i]) continue;
      isTaken[i] = true;
      break;
    }
  }
}

}  // namespace tessal

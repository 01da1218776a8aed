/*
 * Divides the rows of groups into parts whose words stand at the same places, and writes these
 * places into chains. The constructor makes each group the owner of its block and gathers the
 * index lists of the words in the chains. Then it either notes which columns to read later, or
 * moves the rows through the lists, so that their blocks record which lists they met. SortRows()
 * lays the rows out by group and block, and ForEachPart() walks along them. A list has the same
 * number in placeOfList_ and in the partition, which lets a block lead back to a place.
 */
#include "tessal/tablectx/search/row_parts.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <numeric>
#include <optional>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/tablectx/search/arena.h"

namespace tessal {
namespace {

// Reading a row takes as long as so many words of lists.
constexpr std::uint64_t kListWordsForRow = 500;

}  // namespace

// The lists of the words in the chains, and who needs them.
class RowParts::Words {
 public:
  struct List {
    std::uint32_t word;
    const WordGroup* group;
    std::uint32_t firstUser, endUser;  // in users_
  };

  Words(std::span<const CandidateGroup> groups, IFuzzySearchCtx& table, const WordFields& fields)
      : userOf_(groups.size() + 1) {
    std::vector<Use> uses = FindUses(groups, fields);
    // Uses are sorted by word, field and user, so those of one word and field stand together.
    // Their users are stored once, and the lists of that word and field share the range. The lists
    // come out by ascending word, on which the binary search in ReadPlaces() relies.
    for (auto first = uses.begin(); first != uses.end();) {
      const auto end = std::find_if(first, uses.end(), [&](const Use& use) {
        return use.indexedWord != first->indexedWord || use.field != first->field;
      });
      const auto firstUser = static_cast<std::uint32_t>(users_.size());
      for (auto use = first; use != end; ++use) users_.push_back(use->user);
      for (const WordGroup& group : table.GetWordGroups(first->indexedWord)) {
        if (fields.Find(group.keyWord) != first->field) continue;
        lists_.push_back(
            {first->indexedWord, &group, firstUser, static_cast<std::uint32_t>(users_.size())});
        listWords_ += group.entries.size();
      }
      first = end;
    }
    // Entry 0 stays false. Owners without a user lead there, so their rows are left alone.
    isUser_.resize(nbrUsers_ + 1);
  }

  std::span<const List> lists() const noexcept { return lists_; }
  std::uint64_t listWords() const noexcept { return listWords_; }

  // From here on, IsUser() is about this list.
  void SetList(const List& list) {
    // The old marks must go first, as both lists may share users. Before the first call lastList_
    // is an empty range.
    for (std::uint32_t i = lastList_.firstUser; i != lastList_.endUser; ++i)
      isUser_[users_[i]] = false;
    for (std::uint32_t i = list.firstUser; i != list.endUser; ++i) isUser_[users_[i]] = true;
    lastList_ = list;
  }
  // `owner` is a group plus one.
  bool IsUser(std::uint32_t owner) const { return isUser_[userOf_[owner]]; }

 private:
  struct Use {
    std::uint32_t indexedWord, field, user;
    auto operator<=>(const Use&) const = default;
  };

  // Many groups share their chains, and are one user.
  std::vector<Use> FindUses(std::span<const CandidateGroup> groups, const WordFields& fields) {
    std::vector<Use> uses;
    boost::unordered_flat_map<const void*, std::uint32_t> users;
    for (std::uint32_t i = 0; i != groups.size(); ++i) {
      if (!groups[i].HasRows()) continue;
      // The first user gets 1, which leaves 0 for groups without rows.
      const auto [user, isNew] = users.try_emplace(groups[i].chains.data(), users.size() + 1);
      userOf_[i + 1] = user->second;
      if (!isNew) continue;
      for (const auto& chain : groups[i].chains) {
        for (const FuzzySearchItem& item : chain.items) {
          if (item.kind != FuzzyWordKind::FUZZYWORD_ROW) continue;
          const std::uint32_t field = fields.Find(item.cellKey);
          uses.push_back({item.indexedWord, field, user->second});
          // What was found as a part of another word may stand there by itself as well.
          uses.push_back({item.word->wordId, field, user->second});
        }
      }
    }
    nbrUsers_ = users.size();
    std::ranges::sort(uses);
    // The two uses above are equal if the word was indexed as itself, and several chains may have
    // a word in the same field.
    uses.erase(std::unique(uses.begin(), uses.end()), uses.end());
    return uses;
  }

  std::vector<std::uint32_t> userOf_;  // by owner; 0: none
  std::size_t nbrUsers_ = 0;
  std::vector<std::uint32_t> users_;
  std::vector<List> lists_;
  std::uint64_t listWords_ = 0;
  List lastList_{};
  std::vector<bool> isUser_;
};

RowParts::RowParts(std::span<const CandidateGroup> groups, IFuzzySearchCtx& table,
                   const WordFields& fields, RowPartition& partition,
                   std::pmr::memory_resource* arena)
    : table_(table), partition_(partition) {
  // Owners left from an earlier use would bring foreign blocks into FindOwnedRows().
  partition_.ClearOwners();
  std::uint64_t nbrRows = 0;
  for (std::uint32_t i = 0; i != groups.size(); ++i) {
    if (!groups[i].HasRows()) continue;
    partition_.SetOwner(groups[i].block, i + 1);
    nbrRows += groups[i].nbrRows;
  }
  Words words(groups, table, fields);
  for (const Words::List& list : words.lists()) {
    const WordGroup& group = *list.group;
    placeOfList_.push_back({list.word, group.keyWord, group.length, group.position});
  }
  // For 10 rows, reading is chosen once the lists have more than 10 * 500 = 5000 words.
  readsRows_ = table.HasPackedKeys() && nbrRows * kListWordsForRow < words.listWords();
  if (readsRows_) {
    FindColumns();
  } else {
    SplitByLists(words);
  }
  SortRows(groups.size(), *arena);
}

void RowParts::FindColumns() {
  for (const WordPlace& place : placeOfList_) {
    const auto column = table_.FindColumn(place.cellKey);
    // Several lists may belong to one column. If it were noted twice, its words would be found
    // twice in each row.
    if (column && std::ranges::count(columns_, place.cellKey, &Column::keyWord) == 0) {
      columns_.push_back({place.cellKey, *column});
    }
  }
}

void RowParts::SplitByLists(Words& words) {
  firstBlock_ = partition_.GetNbrBlocks();
  std::uint32_t nbrLists = 0;
  for (const Words::List& list : words.lists()) {
    words.SetList(list);
    partition_.BeginList(nbrLists++);
    // Number n in a list means row n - GetNbrDomains(), and smaller numbers are skipped. Rows
    // whose group doesn't use the word keep their block; the others go to a new one that inherits
    // score and owner, so that no group loses rows.
    partition_.Move(RowRangeView(list.group->entries), table_.GetNbrDomains(),
                    [&](RowPartition::BlockId from) -> std::optional<std::int32_t> {
                      if (!words.IsUser(partition_.GetOwner(from))) return std::nullopt;
                      return partition_.GetScore(from);
                    });
  }
}

// Counts the rows of each group and block, so that each row can go to its place at once.
void RowParts::SortRows(std::size_t nbrGroups, std::pmr::memory_resource& arena) {
  const std::vector<std::uint32_t> rows = partition_.FindOwnedRows();
  std::vector<std::uint32_t> nbrRows(partition_.GetNbrBlocks());
  for (const std::uint32_t row : rows) ++nbrRows[partition_.GetBlockOf(row)];
  endOfGroup_.resize(nbrGroups + 1);
  for (RowPartition::BlockId id = 0; id != nbrRows.size(); ++id) {
    endOfGroup_[partition_.GetOwner(id)] += nbrRows[id];
  }
  // With 3 rows in group 0 and 2 in group 1, the counts by owner are 0, 3, 2, and the scan turns
  // them into the beginnings 0, 0, 3. The next loop adds the rows of each block, which leaves 0,
  // 3, 5: group g reaches from entry g to entry g + 1.
  std::exclusive_scan(endOfGroup_.begin(), endOfGroup_.end(), endOfGroup_.begin(), 0u);

  std::vector<std::uint32_t> next;  // by block: where its next row goes
  next.reserve(nbrRows.size());
  for (RowPartition::BlockId id = 0; id != nbrRows.size(); ++id) {
    std::uint32_t& end = endOfGroup_[partition_.GetOwner(id)];
    next.push_back(end);
    end += nbrRows[id];
  }
  rows_ = MakeInArena<std::uint32_t>(arena, rows.size());
  for (const std::uint32_t row : rows) rows_[next[partition_.GetBlockOf(row)]++] = row;
}

void RowParts::ForEachPart(std::uint32_t group, const std::function<void(const RowPart&)>& see) {
  std::uint32_t end = endOfGroup_[group];
  while (end != endOfGroup_[group + 1]) {
    const std::uint32_t first = end++;
    places_.clear();
    if (readsRows_) {
      ReadPlaces(rows_[first]);
    } else {
      const RowPartition::BlockId block = partition_.GetBlockOf(rows_[first]);
      while (end != endOfGroup_[group + 1] && partition_.GetBlockOf(rows_[end]) == block) ++end;
      FindPlaces(block);
    }
    see({rows_.subspan(first, end - first), places_});
  }
}

void RowParts::ReadPlaces(std::uint32_t row) {
  for (const Column& column : columns_) {
    const std::span<const std::uint32_t> cell = table_.FetchCell(row, column.index);
    // In a cell longer than kMaxLength, both length and position are given as unknown.
    const auto isKnown = cell.size() <= WordGroup::kMaxLength;
    for (std::size_t i = 0; i != cell.size(); ++i) {
      if (!std::ranges::binary_search(placeOfList_, cell[i], {}, &WordPlace::indexedWord)) continue;
      places_.push_back({cell[i], column.keyWord,
                         isKnown ? static_cast<std::uint8_t>(cell.size()) : WordGroup::kUnknown,
                         isKnown ? static_cast<std::uint8_t>(i) : WordGroup::kUnknown});
    }
  }
}

// Each list that a row met has left a block behind.
void RowParts::FindPlaces(RowPartition::BlockId block) {
  // This goes from the newest list back to the oldest, hence the reversal below. Blocks before
  // firstBlock_ were there before these lists, and their list numbers don't belong to
  // placeOfList_.
  for (; block >= firstBlock_; block = partition_[block].parent) {
    places_.push_back(placeOfList_[partition_[block].list]);
  }
  std::ranges::reverse(places_);
}

void RowPart::SetPlaces(std::span<FuzzySearchItem> chain) const {
  std::vector<bool> isTaken(places.size());
  for (FuzzySearchItem& item : chain) {
    if (item.kind != FuzzyWordKind::FUZZYWORD_ROW) continue;
    // The first free place, or else the last one.
    for (std::size_t i = 0; i != places.size(); ++i) {
      const WordPlace& place = places[i];
      if (place.indexedWord != item.indexedWord || place.cellKey != item.cellKey) continue;
      item.cellLength = place.cellLength;
      item.position = place.position;
      // A taken place has been written all the same, in case no free one follows: if a word stands
      // at positions 0 and 2, three items of it get 0, 2 and 2. An item without a match keeps what
      // it had.
      if (isTaken[i]) continue;
      isTaken[i] = true;
      break;
    }
  }
}

}  // namespace tessal

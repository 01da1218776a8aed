#include "tablectx/search/row_parts.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <optional>
#include <vector>

#include "platform/error.h"
#include "tablectx/search/arena.h"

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
    isUser_.resize(nbrUsers_ + 1);
  }

  std::span<const List> lists() const noexcept { return lists_; }
  std::uint64_t listWords() const noexcept { return listWords_; }

  // From here on, IsUser() is about this list.
  void SetList(const List& list) {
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
      const auto [user, isNew] = users.try_emplace(groups[i].chains.data(), users.size() + 1);
      userOf_[i + 1] = user->second;
      if (!isNew) continue;
      for (const auto& chain : groups[i].chains) {
        for (const FuzzySearchItem& item : chain) {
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
    : table_(table), partition_(partition), arena_(arena), parts_(arena) {
  partition_.ClearOwners();
  std::uint64_t nbrRows = 0;
  for (std::uint32_t i = 0; i != groups.size(); ++i) {
    if (!groups[i].HasRows()) continue;
    partition_.SetOwner(groups[i].block, i + 1);
    nbrRows += partition_[groups[i].block].nbrRows;
  }
  Words words(groups, table, fields);
  if (table.HasPackedKeys() && nbrRows * kListWordsForRow < words.listWords()) {
    ReadRows(words);
  } else {
    SplitByLists(words);
  }
  std::ranges::stable_sort(parts_, {}, &RowPart::group);
}

void RowParts::ReadRows(const Words& words) {
  struct Column {
    std::uint32_t keyWord, index;
  };
  std::vector<std::uint32_t> wanted;
  std::vector<Column> columns;
  for (const Words::List& list : words.lists()) {
    if (wanted.empty() || wanted.back() != list.word) wanted.push_back(list.word);
    const std::uint32_t keyWord = list.group->keyWord;
    const auto column = table_.FindColumn(keyWord);
    if (column && std::ranges::count(columns, keyWord, &Column::keyWord) == 0) {
      columns.push_back({keyWord, *column});
    }
  }
  std::vector<WordPlace> places;
  for (const std::uint32_t row : partition_.FindOwnedRows()) {
    places.clear();
    for (const Column& column : columns) {
      const std::span<const std::uint32_t> cell = table_.FetchCell(row, column.index);
      const auto isKnown = cell.size() <= WordGroup::kMaxLength;
      for (std::size_t i = 0; i != cell.size(); ++i) {
        if (!std::ranges::binary_search(wanted, cell[i])) continue;
        places.push_back({cell[i], column.keyWord,
                          isKnown ? static_cast<std::uint8_t>(cell.size()) : WordGroup::kUnknown,
                          isKnown ? static_cast<std::uint8_t>(i) : WordGroup::kUnknown});
      }
    }
    parts_.push_back({partition_[partition_.GetBlockOf(row)].owner - 1,
                      CopyToArena<std::uint32_t>(*arena_, {&row, 1}),
                      CopyToArena<WordPlace>(*arena_, places)});
  }
}

void RowParts::SplitByLists(Words& words) {
  const std::vector<std::uint32_t> ownedRows = partition_.FindOwnedRows();
  const RowPartition::BlockId firstBlock = partition_.GetNbrBlocks();
  std::uint32_t nbrLists = 0;
  for (const Words::List& list : words.lists()) {
    words.SetList(list);
    partition_.BeginList(nbrLists++);
    partition_.Move(RowRangeView(list.group->entries), table_.GetNbrDomains(),
                    [&](RowPartition::BlockId from) -> std::optional<std::int32_t> {
                      if (!words.IsUser(partition_[from].owner)) return std::nullopt;
                      return partition_[from].score;
                    });
  }
  std::vector<std::uint32_t> nbrRows(partition_.GetNbrBlocks());
  for (const std::uint32_t row : ownedRows) ++nbrRows[partition_.GetBlockOf(row)];

  parts_.reserve(nbrRows.size() - static_cast<std::size_t>(std::ranges::count(nbrRows, 0u)));
  std::vector<WordPlace> places;
  std::vector<std::uint32_t*> ends(partition_.GetNbrBlocks());
  for (RowPartition::BlockId id = 1; id != partition_.GetNbrBlocks(); ++id) {
    if (nbrRows[id] == 0) continue;
    places.clear();
    for (auto at = id; at >= firstBlock; at = partition_[at].parent) {
      const Words::List& list = words.lists()[partition_[at].list];
      places.push_back({list.word, list.group->keyWord, list.group->length, list.group->position});
    }
    std::ranges::reverse(places);
    const auto rows = MakeInArena<std::uint32_t>(*arena_, nbrRows[id]);
    ends[id] = rows.data();
    parts_.push_back({partition_[id].owner - 1, rows, CopyToArena<WordPlace>(*arena_, places)});
  }
  for (const std::uint32_t row : ownedRows) *ends[partition_.GetBlockOf(row)]++ = row;
}

std::span<const RowPart> RowParts::GetParts(std::uint32_t group) const {
  const auto found = std::ranges::equal_range(parts_, group, {}, &RowPart::group);
  return {found.begin(), found.end()};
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
      if (isTaken[i]) continue;
      isTaken[i] = true;
      break;
    }
  }
}

}  // namespace tessal

/*
 * Groups the rows of a table by the heard words in them and gives each group an upper bound for
 * its score. CollectCandidates runs the steps in a fixed order: restriction, rows of the hit
 * words, domains, activation, and only then sorting and scoring. Each step moves rows to new
 * blocks of the shared partition, and a block's chain of parents records which lists its rows were
 * in. FindWordSets condenses these chains to sets of lists, by which ScoreBlocks and FetchItems
 * find the words again. Lists, items and sets only grow, so one object collects once.
 */
#include "tessal/tablectx/search/collection.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <map>
#include <optional>
#include <tuple>

#include "tessal/platform/wrap.h"
#include "tessal/tablectx/search/coverage.h"
#include "tessal/tablectx/search/ranking.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

// An excluded score is replaced by the weight, not added to it, so a later weight can bring rows
// back: excluded and then 20 gives 20, but 20 and then excluded gives excluded.
std::int32_t AddScores(std::int32_t score, std::int32_t weight) {
  if (score == IFuzzySearchCtx::kExcluded || weight == IFuzzySearchCtx::kExcluded) return weight;
  // No sum may look like an excluded row.
  return std::max(Saturate<std::int32_t>(std::int64_t{score} + weight),
                  IFuzzySearchCtx::kExcluded + 1);
}

}  // namespace

// A word of the table that was heard, whole or in part.
struct FuzzyCollection::Hit {
  const FuzzySearchWord* word;
  std::uint32_t indexedWord;
  std::uint8_t offset;
  std::uint64_t listSize = 0;  // of the indexed word
};

// lists_ and wordSets_ start with one empty entry, so that index 0 can stand for kNoList and
// kNoWords and be looked up like the others.
FuzzyCollection::FuzzyCollection(const HeardWords& words, IFuzzySearchCtx& table,
                                 const WordFields& fields, const FuzzySettings& settings,
                                 RowPartition& partition, std::pmr::memory_resource* arena)
    : words_(words),
      table_(table),
      fields_(fields),
      partition_(partition),
      arena_(arena),
      extraItems_(arena),
      items_(arena),
      lists_(1, List(), arena),
      domainItems_(arena),
      wordSets_(1, WordSet(), arena),
      penalty_(settings.penalty),
      leastPenalty_(settings.penalty) {}

std::pmr::vector<CollectedBlock> FuzzyCollection::CollectCandidates() {
  table_.ResetWordCache();
  partition_.Reset(table_.GetNbrEntries());
  AddExtraItems();
  const bool isRestricted = Restrict();
  const std::pmr::vector<Hit> hits = FindHits();
  // FindHits leaves hits of the same indexed word side by side, so each run is one word with all
  // that was heard of it.
  for (auto first = hits.begin(); first != hits.end();) {
    const auto end = std::find_if(
        first, hits.end(), [&](const Hit& hit) { return hit.indexedWord != first->indexedWord; });
    MoveHitRows({first, end}, isRestricted);
    first = end;
  }
  MoveHitDomains();
  Activate();
  // From here on items_ mustn't grow: byFrames_ points into it.
  SortItems();
  NumberMeanings();
  const std::vector<std::uint32_t> nbrRows = partition_.CountRows();

  const std::vector<std::uint32_t> wordSets = FindWordSets();
  std::pmr::vector<CollectedBlock> blocks(arena_);
  for (RowPartition::BlockId id = firstWithHits_; id != partition_.GetNbrBlocks(); ++id) {
    const std::int32_t blockScore = partition_.GetScore(id);
    // A block is empty when all its rows moved on to later blocks. Excluded rows are dropped here,
    // before they can count for the best block score.
    if (nbrRows[id] == 0 || blockScore == IFuzzySearchCtx::kExcluded) continue;
    bestBlockScore_ = std::max(bestBlockScore_, blockScore);
    blocks.push_back({id, nbrRows[id], wordSets[id], blockScore});
  }
  ScoreBlocks(blocks);
  // Stable, so that blocks with equal scores stay in the order of their ids.
  std::ranges::stable_sort(blocks, std::greater(), &CollectedBlock::score);
  return blocks;
}

void FuzzyCollection::SortItems() {
  for (const FuzzySearchItem& item : items_) byFrames_.push_back(&item);
  std::ranges::stable_sort(byFrames_, [](const FuzzySearchItem* a, const FuzzySearchItem* b) {
    return OrderOf(*a) < OrderOf(*b);
  });
  // The inverse of byFrames_: for items whose order is 30, 10, 20, byFrames_ points to items 1, 2,
  // 0 and places_ is 2, 0, 1.
  places_.resize(items_.size());
  for (std::uint32_t i = 0; i != byFrames_.size(); ++i) {
    places_[static_cast<std::size_t>(byFrames_[i] - items_.data())] = i;
  }
}

void FuzzyCollection::NumberMeanings() {
  const auto isLess = [](const FuzzySearchItem* a, const FuzzySearchItem* b) {
    return HasLesserMeaning({a, 1}, {b, 1});
  };
  // Compares what the pointers point to, so items of which neither has the lesser meaning share a
  // number. Numbers start at 1 in order of appearance: meanings A, B, A get 1, 2, 1.
  std::map<const FuzzySearchItem*, std::uint32_t, decltype(isLess)> known(isLess);
  for (auto* const items : {&items_, &extraItems_}) {
    for (FuzzySearchItem& item : *items) {
      item.meaning = known.emplace(&item, known.size() + 1).first->second;
    }
  }
}

// Follows `rest` from the last list back to the empty set. The result consists of indexes into
// byFrames_, so sorting the numbers puts the words in order of their frames.
void FuzzyCollection::FetchItems(std::uint32_t wordSet, std::vector<std::uint32_t>& items) const {
  items.clear();
  for (; wordSet != kNoWords; wordSet = wordSets_[wordSet].rest) {
    const List& list = lists_[wordSets_[wordSet].list];
    items.insert(items.end(), places_.begin() + list.firstItem, places_.begin() + list.endItem);
  }
  std::ranges::sort(items);
}

// Walks from the block up through its parents and compares how often the chain uses a word with
// how often the rows have it. The result is a lower bound, so whatever can't be counted must lead
// to 0 and not to a guess.
std::int64_t FuzzyCollection::FindLeastPenalty(RowPartition::BlockId block,
                                               std::span<const FuzzySearchItem> chain) {
  std::size_t nbrPlaced = 0;
  std::size_t nbrCounted = 0;
  while (block != RowPartition::kOutside) {
    const std::uint32_t list = partition_[block].list;
    std::size_t nbrPlaces = 0;
    // A row is moved once for each entry it has in a list, so the run of blocks with the same list
    // tells how often the word stands there.
    for (; block != RowPartition::kOutside && partition_[block].list == list;
         block = partition_[block].parent) {
      ++nbrPlaces;
    }
    if (!lists_[list].tellsPlaces) continue;
    const FuzzySearchItem& place = items_[lists_[list].firstItem];
    const auto nbrWords =
        static_cast<std::size_t>(std::ranges::count_if(chain, [&](const FuzzySearchItem& item) {
          // Only words heard whole in the list's own column count; one found through a longer
          // indexed word doesn't, and then the bound becomes 0.
          return item.kind == FUZZYWORD_ROW && item.indexedWord == place.indexedWord &&
                 item.cellKey == place.cellKey && item.word->wordId == item.indexedWord;
        }));
    nbrCounted += nbrWords;
    // If the chain has a word twice and the rows have it once, two are counted but only one is
    // placed.
    nbrPlaced += std::min(nbrWords, nbrPlaces);
  }
  // Others may fill the gaps that these leave.
  const auto nbrWords =
      static_cast<std::size_t>(std::ranges::count(chain, FUZZYWORD_ROW, &FuzzySearchItem::kind));
  return nbrCounted == nbrWords ? leastPenalty_.Get(nbrWords, nbrPlaced) : 0;
}

void FuzzyCollection::AddExtraItems() {
  const bool hasHost = table_.BorrowFirstPass().BorrowFirstPassContext() != nullptr;
  for (const FuzzySearchWord& word : words_.extraWords) {
    FuzzySearchItem item{.word = &word, .kind = FUZZYWORD_HOST};
    if (word.firstPassWordId == kValueWord) {
      item.kind = FUZZYWORD_VALUE;
    } else if (word.firstPassEntry->contextKind == CTXKIND_TREE) {
      // The order of these tests matters: a value or a word of a tree is kept even if it has no
      // first pass word.
      item.kind = FUZZYWORD_TREE;
    } else if (word.firstPassWordId == FuzzySearchWord::kNone && hasHost) {
      continue;  // the host grammar has no such word
    }
    extraItems_.push_back(item);
  }
}

// Only the rows that are named here take part. False: all do.
bool FuzzyCollection::Restrict() {
  bool isRestricted = false;
  for (std::uint32_t i = 0; i != table_.GetNbrTables(); ++i) {
    const auto rows = table_.GetRestriction(i);
    if (!rows) continue;
    // Set even if the restriction names no rows; then no row takes part, instead of all of them.
    isRestricted = true;
    partition_.BeginList(kNoList);
    partition_.Move(RowRangeView(*rows), 0,
                    [](RowPartition::BlockId) { return IFuzzySearchCtx::kExcluded; });
  }
  // Ids grow with each new block, so this one number separates the rows that only take part from
  // those that get a hit later. HasHits depends on it.
  firstWithHits_ = partition_.GetNbrBlocks();
  return isRestricted;
}

// Rare words first.
std::pmr::vector<FuzzyCollection::Hit> FuzzyCollection::FindHits() {
  std::pmr::vector<Hit> hits(arena_);
  for (const FuzzySearchWord& word : words_.rowWords) {
    hits.push_back({&word, word.wordId, 0});
    for (const std::uint32_t super : table_.GetSuperWords(word.wordId)) {
      // The upper eight bits hold the offset and the lower 24 the word: 0x02000123 is word 0x123
      // with offset 2.
      hits.push_back({&word, super & 0xFFFFFF, static_cast<std::uint8_t>(super >> 24)});
    }
  }
  for (Hit& hit : hits) {
    for (const WordGroup& group : table_.GetWordGroups(hit.indexedWord)) {
      hit.listSize += group.entries.size();
    }
  }
  // The word itself breaks ties between lists of equal size. Without it, hits of different words
  // could mix and CollectCandidates would handle one word in several runs.
  std::ranges::stable_sort(hits, [](const Hit& a, const Hit& b) {
    return std::tie(a.listSize, a.indexedWord) < std::tie(b.listSize, b.indexedWord);
  });
  return hits;
}

// `hits` are those of one indexed word. Columns that are one have one list: in which of them the
// word stands, and where, is found out for the rows that are left in the end.
void FuzzyCollection::MoveHitRows(std::span<const Hit> hits, bool isRestricted) {
  const std::uint32_t nbrDomains = table_.GetNbrDomains();
  const std::int32_t score = table_.GetDefaultScore();
  const auto decide = [&](RowPartition::BlockId from) -> std::optional<std::int32_t> {
    // Rows still outside weren't named by any restriction and stay where they are.
    if (from == RowPartition::kOutside && isRestricted) return std::nullopt;
    return score;
  };
  const std::span<const WordGroup> groups = table_.GetWordGroups(hits.front().indexedWord);
  std::vector<std::uint32_t> known;
  for (const WordGroup& first : groups) {
    // Done for each group, even if its field is already known, because domains are kept by group
    // and not by field. These items go to domainItems_, so they don't get between those of the
    // list that is built here.
    AddDomainItems(hits, first);
    leastPenalty_.AddCells(first);
    const std::uint32_t field = fields_.Find(first.keyWord);
    if (std::ranges::count(known, field) != 0) continue;
    known.push_back(field);
    // The items of a list must be contiguous in items_: AddList takes all from here to the end.
    const auto firstItem = static_cast<std::uint32_t>(items_.size());
    for (const Hit& hit : hits) {
      items_.push_back({.word = hit.word,
                        .indexedWord = hit.indexedWord,
                        .cellKey = first.keyWord,
                        .kind = FUZZYWORD_ROW,
                        .offset = hit.offset});
    }
    const auto isHere = [&](const WordGroup& group) {
      return fields_.Find(group.keyWord) == field;
    };
    bool tellsPlaces = true;
    // One group of this field without places is enough to make the list useless for counting;
    // groups of other fields don't matter.
    for (const WordGroup& group : groups) tellsPlaces &= group.HasPlace() || !isHere(group);
    partition_.BeginList(AddList(firstItem, tellsPlaces));
    for (const WordGroup& group : groups) {
      if (isHere(group)) partition_.Move(RowRangeView(group.entries), nbrDomains, decide);
    }
  }
}

void FuzzyCollection::AddDomainItems(std::span<const Hit> hits, const WordGroup& group) {
  const std::uint32_t nbrDomains = table_.GetNbrDomains();
  for (const RowRange range : RowRangeView(group.entries)) {
    // Entries below nbrDomains are domains, not rows. Stopping here relies on ascending ranges,
    // and it also keeps nbrDomains - 1 from wrapping when there are no domains.
    if (range.first >= nbrDomains) break;
    // A range may go past the last domain: with 10 domains, 8 to 12 gives only domains 8 and 9.
    for (std::uint32_t domain = range.first; domain <= std::min(range.last, nbrDomains - 1);
         ++domain) {
      for (const Hit& hit : hits) {
        domainItems_.push_back({domain,
                                {.word = hit.word,
                                 .indexedWord = hit.indexedWord,
                                 .cellKey = group.key,
                                 .kind = FUZZYWORD_DOMAIN,
                                 .offset = hit.offset}});
      }
    }
  }
}

// What tells a domain tells something of its rows, but doesn't find them alone.
void FuzzyCollection::MoveHitDomains() {
  // Brings the items of a domain together, since each domain becomes one list. Being stable, it
  // keeps the order of the hits within it.
  std::ranges::stable_sort(domainItems_, {}, &DomainItem::domain);
  for (auto first = domainItems_.begin(); first != domainItems_.end();) {
    const std::uint32_t domain = first->domain;
    const auto firstItem = static_cast<std::uint32_t>(items_.size());
    for (; first != domainItems_.end() && first->domain == domain; ++first) {
      items_.push_back(first->item);
    }
    const RowRange rows = table_.GetDomainRows(domain);
    // A range in the form that RowRangeView reads: the first row with the mark kRangeStart, then
    // the last row.
    const std::uint32_t words[] = {rows.first | kRangeStart, rows.last};
    partition_.BeginList(AddList(firstItem, false));
    partition_.Move(RowRangeView(words), 0,
                    [&](RowPartition::BlockId from) -> std::optional<std::int32_t> {
                      if (!HasHits(from)) return std::nullopt;
                      // The score is kept, so the move only adds the list to what is known of the
                      // rows.
                      return partition_.GetScore(from);
                    });
  }
}

// Must come after all hits, since rows without one are skipped. Weights of several groups add up
// in the order of the groups, which matters for excluded ones. With kNoList the blocks are split
// by score while their word sets stay the same.
void FuzzyCollection::Activate() {
  for (std::uint32_t i = 0; i != table_.GetNbrActivationGroups(); ++i) {
    const ActivationGroup group = table_.GetActivationGroup(i);
    partition_.BeginList(kNoList);
    partition_.Move(RowRangeView(group.rows), 0,
                    [&](RowPartition::BlockId from) -> std::optional<std::int32_t> {
                      if (!HasHits(from)) return std::nullopt;
                      return AddScores(partition_.GetScore(from), group.score);
                    });
  }
}

// The items from `firstItem` on are those of a new list.
std::uint32_t FuzzyCollection::AddList(std::uint32_t firstItem, bool tellsPlaces) {
  lists_.push_back({firstItem, static_cast<std::uint32_t>(items_.size()), tellsPlaces});
  return static_cast<std::uint32_t>(lists_.size() - 1);
}

// Lists were taken in one order for all rows, so a set grows in one way only.
std::vector<std::uint32_t> FuzzyCollection::FindWordSets() {
  std::vector<std::uint32_t> sets(partition_.GetNbrBlocks(), kNoWords);
  boost::unordered_flat_map<std::uint64_t, std::uint32_t> known;
  for (RowPartition::BlockId id = 1; id != partition_.GetNbrBlocks(); ++id) {
    const RowPartition::Block& block = partition_[id];
    // A parent always has a smaller id than the blocks split from it, so its set is already known.
    const std::uint32_t rest = sets[block.parent];
    sets[id] = rest;
    // A row that has a word twice was moved twice with one list; the set takes that list only
    // once.
    if (block.list == kNoList || block.list == wordSets_[rest].list) continue;
    // Previous set and new list together are the key, so blocks that activation split apart find
    // the same set again: set 3 with list 5 gets one number, however many blocks reach it.
    const auto [set, isNew] = known.emplace(std::uint64_t{rest} << 32 | block.list,
                                            static_cast<std::uint32_t>(wordSets_.size()));
    if (isNew) wordSets_.push_back({rest, block.list});
    sets[id] = set->second;
  }
  return sets;
}

// What a list explains is found out once, since most sets have many lists. Each word that isn't in
// a row costs a penalty, wherever it stands.
void FuzzyCollection::ScoreBlocks(std::span<CollectedBlock> blocks) const {
  const Coverage coverage(words_);
  Coverage::Part ofExtraItems = coverage.MakePart();
  for (const FuzzySearchItem& item : extraItems_) coverage.AddWord(item, penalty_, ofExtraItems);
  // Indexed by list number, so the empty list 0 needs its part too.
  std::vector<Coverage::Part> ofLists;
  for (const List& list : lists_) {
    Coverage::Part& part = ofLists.emplace_back(coverage.MakePart());
    for (std::uint32_t i = list.firstItem; i != list.endItem; ++i) {
      coverage.AddWord(items_[i], items_[i].kind == FUZZYWORD_ROW ? 0 : penalty_, part);
    }
  }
  // By word set: blocks that differ only in activation share the sum, and just their block scores
  // are added separately.
  std::vector<std::optional<std::int32_t>> scores(wordSets_.size());
  Coverage::Part all;
  for (CollectedBlock& block : blocks) {
    std::optional<std::int32_t>& score = scores[block.wordSet];
    if (!score) {
      // Join adds to `all`, so each set must start afresh from the extra words, which every block
      // has.
      all = ofExtraItems;
      for (std::uint32_t set = block.wordSet; set != kNoWords; set = wordSets_[set].rest) {
        Coverage::Join(ofLists[wordSets_[set].list], all);
      }
      score = Saturate<std::int32_t>(coverage.GetScore(all));
    }
    block.score = AddScores(block.blockScore, *score);
  }
}

}  // namespace tessal

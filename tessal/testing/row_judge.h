// A slow and obvious judge of the search for rows: takes one row after the other, and for each of
// them all chains of the words that stand in it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <optional>
#include <vector>

#include "tessal/fst/fst.h"
#include "tessal/testing/indexed_table.h"

namespace tessal::testing {

// A word that was heard, with its frames as a search counts them.
struct HeardWord {
  std::uint32_t word = 0;  // of the table
  std::int64_t start = 0, end = 0, duration = 0;
  std::int64_t evidence = 0;
  bool isOfHost = false;    // isn't looked for in rows
  std::uint32_t label = 0;  // in the host grammar
};

// Judge fills items_ with the readings of the heard words that fit the row, its domain or the
// host, then tries chains of them, by Extend without a grammar or by Walk and Fill with one. The
// sum goes down the recursion as a parameter, and Finish settles each chain that may end. chain_
// points into items_, so items_ must not change during a search.
class RowJudge {
 public:
  // `slots`: the labels of columns in the host grammar. Without a grammar, any order will do.
  RowJudge(IndexedTable& table, std::vector<HeardWord> words, fst::FST* grammar = nullptr,
           std::map<std::uint32_t, std::uint32_t> slots = {})
      : table_(table), words_(std::move(words)), grammar_(grammar), slots_(std::move(slots)) {
    std::int64_t start = 0xFFFF;
    std::int64_t end = 0;
    for (const HeardWord& word : words_) {
      start = std::min(start, word.start);
      end = std::max(end, word.end);
    }
    // The edges have no evidence of their own. A part that CostOf stretches to a longer word may
    // reach up to 4 frames beyond the utterance for free; from the fifth on it costs ten times its
    // evidence. An edge at frame 0 is treated differently there.
    before_.start = before_.end = std::max<std::int64_t>(start - 5, 0);
    behind_.start = behind_.end = end + 5;
    before_.duration = behind_.duration = 10000;
  }

  // The best score of all chains that have a word of the row. Nothing when there is none for which
  // more speaks than against it, or when, without a grammar, a chain without the row is worth more.
  std::optional<std::int64_t> Judge(std::uint32_t row, std::int64_t blockScore) {
    FindItems(row);
    best_.reset();
    worthWithRow_ = worthWithout_ = INT64_MIN;
    chain_.clear();
    if (grammar_ == nullptr) {
      Extend(blockScore);
    } else {
      visited_.assign(1, grammar_->GetInitialStateId());
      Walk(grammar_->GetInitialStateId(), blockScore);
    }
    if (grammar_ == nullptr && worthWithout_ > worthWithRow_) return std::nullopt;
    return best_;
  }
  bool HasRowWord(std::uint32_t row) {
    FindItems(row);
    return std::ranges::any_of(items_, &Item::isRow);
  }
  // Judging takes twice as long for each of them.
  std::size_t CountWords(std::uint32_t row) {
    FindItems(row);
    return items_.size();
  }

 private:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  static constexpr std::int64_t kPenalty = 200;

  // One way to understand a heard word: as `indexedWord`, which is the word itself or one that has
  // it as a part from `offset` on, under the key word of a column or domain. Host words and the
  // two edges keep kNone.
  struct Item {
    const HeardWord* word;
    std::uint32_t indexedWord = kNone;
    std::uint32_t keyWord = kNone;
    std::int64_t offset = 0;
    bool isRow = false, isDomain = false;
  };

  void FindItems(std::uint32_t row) {
    row_ = row;
    items_.clear();
    const IndexedTable::Spec& spec = table_.spec();
    for (const HeardWord& word : words_) {
      if (word.isOfHost) {
        items_.push_back({&word});
        continue;
      }
      if (word.evidence < 1) continue;
      // Super words carry the offset in the upper 8 bits and the word in the lower 24. One heard
      // word can become several items.
      std::vector<std::uint32_t> meant{word.word};
      const auto supers = table_.GetSuperWords(word.word);
      meant.insert(meant.end(), supers.begin(), supers.end());
      for (const std::uint32_t indexed : meant) {
        const std::uint32_t id = indexed & 0xFFFFFF;
        for (std::size_t column = 0; column != spec.keyWords.size(); ++column) {
          if (std::ranges::count(spec.rows[row].cells[column], id) == 0) continue;
          items_.push_back({&word, id, spec.keyWords[column], indexed >> 24, true, false});
        }
        for (const IndexedTable::DomainWord& domain : spec.domainWords) {
          if (domain.word != id || domain.domain != spec.rows[row].domain) continue;
          items_.push_back({&word, id, domain.keyWord, indexed >> 24, false, true});
        }
      }
    }
    std::ranges::stable_sort(items_, {}, [](const Item& item) {
      return std::tie(item.word->start, item.word->end, item.word->label, item.word->word,
                      item.keyWord, item.indexedWord);
    });
  }

  std::int64_t LengthOf(const Item& item, std::uint32_t word) const {
    return item.isRow || item.isDomain ? table_.GetWordLength(word) : 5;
  }

  std::int64_t CostOf(const Item& a, const Item& b) const {
    const std::int64_t ea = std::abs(a.word->evidence), eb = std::abs(b.word->evidence);
    std::int64_t sa = a.word->start, fa = a.word->end, da = a.word->duration;
    std::int64_t sb = b.word->start, db = b.word->duration;
    const std::int64_t fb = b.word->end;
    // An edge at frame 0 moves in front of it. Otherwise a word that starts at frame 0 wouldn't
    // start later than the edge and would cost ten times its evidence.
    if (sa == 0 && fa == 0) sa = -da - 1, fa = -1;
    // A wrong order isn't forbidden but costs more than both words bring: evidence 100 and 50 cost
    // 1500.
    if (!(fa < fb && sa < sb)) return 10 * (ea + eb);
    const bool isPartA = a.indexedWord != kNone && a.indexedWord != a.word->word;
    const bool isPartB = b.indexedWord != kNone && b.indexedWord != b.word->word;
    // Different heard words that mean the same indexed word pay only the smaller share of their
    // overlap. When a ends at 50 and b starts at 45, with durations 50 and 25 and evidence 500
    // each, that is min(100, 50) = 50; unrelated words would pay 60 + 120 = 180.
    if (a.indexedWord != kNone && a.indexedWord == b.indexedWord && a.word->word != b.word->word) {
      return sb > fa ? 0 : std::min((fa - sb) * eb / db, (fa - sb) * ea / da);
    }
    // Stretches the part to its whole word at the same speed. Length 4 at offset 2 of 10, with
    // duration 40, ends 40 frames later and gets duration 100. The end must move first, as it
    // needs the duration of the part.
    if (isPartA) {
      const std::int64_t la = LengthOf(a, a.word->word), whole = LengthOf(a, a.indexedWord);
      if (whole - la - a.offset > 0) fa += da * (whole - la - a.offset) / la;
      da = whole * da / la;
    }
    if (isPartB) {
      const std::int64_t lb = LengthOf(b, b.word->word), whole = LengthOf(b, b.indexedWord);
      if (b.offset > 0) sb -= db * b.offset / lb;
      db = whole * db / lb;
    }
    if (sb > fa) return 0;
    if (fa >= fb || sb <= sa) return 10 * (ea + eb);
    const std::int64_t ca = (fa - sb + 1) * ea / da, cb = (fa - sb + 1) * eb / db;
    // When one share is 0, by rounding or for lack of evidence, the other counts twice.
    return ca == 0 ? 2 * cb : cb != 0 ? ca + cb : 2 * ca;
  }

  std::int64_t PenaltyOf() const {
    const IndexedTable::Spec& spec = table_.spec();
    std::vector<std::vector<bool>> used;
    for (const auto& cell : spec.rows[row_].cells) used.emplace_back(cell.size());
    // Begins below 0, so that the first stay in a column, or the first word from outside the row,
    // is free. For a cell of a, b and c, the chain c, a costs 0 for its one stay, 200 for the
    // wrong order and 300 for one missing word, together 500.
    std::int64_t penalty = -kPenalty;
    bool isRevisited = false;
    std::uint32_t current = kNone;
    for (const Item* const item : chain_) {
      if (!item->isRow) {
        penalty += kPenalty;
        current = kNone;
        continue;
      }
      const auto column = static_cast<std::size_t>(std::ranges::find(spec.keyWords, item->keyWord) -
                                                   spec.keyWords.begin());
      const auto& cell = spec.rows[row_].cells[column];
      if (item->keyWord != current) {
        penalty += kPenalty;
        if (std::ranges::count(used[column], true) != 0) isRevisited = true;
      }
      current = item->keyWord;
      std::size_t place = 0;
      // Compares the word as it was heard, so a mere part of a word in the cell finds no place and
      // costs 400, like a word said more often than the cell has it.
      while (place != cell.size() && (used[column][place] || cell[place] != item->word->word))
        ++place;
      if (place == cell.size()) {
        penalty += 2 * kPenalty;
        continue;
      }
      used[column][place] = true;
      if (std::count(used[column].begin() + static_cast<std::ptrdiff_t>(place) + 1,
                     used[column].end(), true) != 0) {
        penalty += kPenalty;
      }
    }
    if (isRevisited) penalty += 2 * kPenalty;
    for (const auto& cell : used) {
      const auto count = static_cast<std::size_t>(std::ranges::count(cell, true));
      if (count == 0 || count == cell.size()) continue;
      penalty += count + 1 == cell.size() ? kPenalty * 3 / 2 : kPenalty * 5 / 2;
    }
    return penalty;
  }

  void Finish(std::int64_t sum) {
    if (chain_.empty()) return;
    sum -= CostOf(*chain_.back(), {&behind_});
    const auto nbrRowWords = std::ranges::count(chain_, true, &Item::isRow);
    std::int64_t& worth = nbrRowWords != 0 ? worthWithRow_ : worthWithout_;
    worth = std::max(worth, sum - kPenalty * (std::ssize(chain_) - nbrRowWords));
    // The penalty is never below 0, so a sum that doesn't beat best_ can be passed over without
    // loss. The result may still be negative: a sum of 100 with a penalty of 300 gives -200.
    if (nbrRowWords == 0 || sum < 0 || (best_ && sum <= *best_)) return;
    best_ = std::max(best_, std::optional(sum - PenaltyOf()));
  }

  std::int64_t Gain(const Item& next) const {
    return next.word->evidence - CostOf(chain_.empty() ? Item{&before_} : *chain_.back(), next);
  }
  const Item* After() const { return chain_.empty() ? items_.data() : chain_.back() + 1; }

  // Without a grammar.
  void Extend(std::int64_t sum) {
    Finish(sum);
    for (const Item* next = After(); next != items_.data() + items_.size(); ++next) {
      // To say a faint word again costs little, but one word doesn't fill two columns.
      const auto isSame = [next](const Item* item) {
        return item->word == next->word && item->indexedWord == next->indexedWord && item->isRow;
      };
      // With evidence 1, a direct repetition would take only 20 - 1 = 19 from the sum, so the cost
      // alone wouldn't prevent it.
      if (next->isRow && std::ranges::any_of(chain_, isSame)) continue;
      const std::int64_t gain = Gain(*next);
      chain_.push_back(next);
      Extend(sum + gain);
      chain_.pop_back();
    }
  }

  // All sentences of the grammar from `state` on, with all words that may fill them.
  void Walk(fst::StateId id, std::int64_t sum) {
    const fst::FSTState state = grammar_->FetchState(id, fst::kQueryAny);
    if (state.IsFinal()) Finish(sum - state.finalWeight());
    for (const fst::FSTArc& arc : state.Arcs()) {
      if (arc.IsEpsilon()) {
        // Cuts off epsilon loops, but lets the same states be passed again after another word.
        if (std::ranges::count(visited_, arc.target) != 0) continue;
        visited_.push_back(arc.target);
        Walk(arc.target, sum - arc.weight);
        visited_.pop_back();
      } else if (arc.input != fst::kLabelNoInput) {
        Fill(arc, sum - arc.weight, true);
      }
    }
  }
  void Fill(const fst::FSTArc& arc, std::int64_t sum, bool isFirst) {
    for (const Item* next = After(); next != items_.data() + items_.size(); ++next) {
      if (LabelOf(*next) != arc.input || (!isFirst && !next->isRow)) continue;
      const std::int64_t gain = Gain(*next);
      chain_.push_back(next);
      // The old list must come back afterwards, because the calls of Walk further up still pop
      // their own states from it.
      const std::vector<fst::StateId> visited = std::exchange(visited_, {arc.target});
      Walk(arc.target, sum + gain);
      visited_ = visited;
      // Further words of the row may fill the same slot, and the weight of the arc, already in
      // `sum`, is paid once. A host word fills its arc alone.
      if (next->isRow) Fill(arc, sum + gain, false);
      chain_.pop_back();
    }
  }
  std::uint32_t LabelOf(const Item& item) const {
    if (item.word->isOfHost) return item.word->label;
    const auto slot = slots_.find(item.keyWord);
    // Slots take row words only: a domain word gets kNone even when its key word has a slot.
    return item.isRow && slot != slots_.end() ? slot->second : kNone;
  }

  IndexedTable& table_;
  std::vector<HeardWord> words_;
  HeardWord before_, behind_;  // where the utterance ends
  fst::FST* grammar_;
  std::map<std::uint32_t, std::uint32_t> slots_;
  std::uint32_t row_ = 0;
  std::vector<Item> items_;
  std::vector<const Item*> chain_;
  std::vector<fst::StateId> visited_;  // since the last word
  std::optional<std::int64_t> best_;
  // Of the best chains, without what they cost in the row.
  std::int64_t worthWithRow_ = 0, worthWithout_ = 0;
};

}  // namespace tessal::testing

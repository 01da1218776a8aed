// Keeps the best few of many candidates.
//
// It is for searches of hosts that find more candidates than they can keep. The engine's own have
// all of theirs in memory, and choose among them at once (history_n_best.h).
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace tessal {

// Candidates come in with Insert; after Sort they are read from the best one on, with Best and
// PopBest. While they come in the worst one is on top of a heap, so most bad ones are refused after
// one comparison.
class BestKHeap {
 public:
  struct Entry {
    std::uint32_t id;
    std::uint32_t score;  // lower is better
    std::uint32_t key = 0;
  };

  // REQUIRES: capacity > 0.
  explicit BestKHeap(std::size_t capacity) : capacity_(capacity) { entries_.reserve(capacity); }

  // Whether the candidate was taken. With `byKey` only the best one of each key stays; that costs a
  // look at all.
  bool Insert(const Entry& entry, bool byKey = false) {
    if (byKey) {
      const auto known = std::ranges::find(entries_, entry.key, &Entry::key);
      if (known != entries_.end()) {
        if (entry.score >= known->score) return false;
        *known = entry;
        std::ranges::make_heap(entries_, {}, &Entry::score);
        return true;
      }
    }
    if (entries_.size() == capacity_) {
      if (entry.score >= entries_.front().score) return false;
      std::ranges::pop_heap(entries_, {}, &Entry::score);
      entries_.pop_back();
    }
    entries_.push_back(entry);
    std::ranges::push_heap(entries_, {}, &Entry::score);
    return true;
  }

  // Ends the collection. All but the best `nbrExempt` candidates get worse by the penalty.
  void Sort(std::size_t nbrExempt = 0, std::uint32_t penalty = 0) {
    std::ranges::sort(entries_, std::ranges::greater(), &Entry::score);
    for (std::size_t i = 0; i + nbrExempt < entries_.size(); ++i) entries_[i].score += penalty;
  }

  bool empty() const noexcept { return entries_.empty(); }
  std::size_t size() const noexcept { return entries_.size(); }
  // REQUIRES: sorted; not empty.
  const Entry& Best() const noexcept { return entries_.back(); }
  void PopBest() noexcept { entries_.pop_back(); }

 private:
  std::size_t capacity_;
  std::vector<Entry> entries_;
};

}  // namespace tessal

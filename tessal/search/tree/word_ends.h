// The words that a search of a tree has heard within a sentence, whatever stood before and behind
// them.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <vector>

namespace tessal {

// A word or a phrase, between two boundaries of frames.
struct TreeWordEnd {
  std::uint32_t value = 0;  // of its leaf
  std::uint32_t begin = 0;
  std::uint32_t end = 0;
  std::int32_t cost = 0;   // its own
  std::int64_t score = 0;  // of the utterance in which it is
};

// Words come in stretches of the utterance, one after the other. When there are too many of them,
// the best one of each stretch stays, then the second best of each, and so on: a sentence keeps the
// words that were spoken badly, too.
class TreeWordEnds {
 public:
  // `count`: how many are kept.
  void Start(std::uint32_t count);
  // What is added now belongs to a new stretch.
  void BeginStretch() noexcept;
  // `end.score` compares it with an utterance without words. Of a word that began at the same frame
  // before, only the better one stays.
  void Add(const TreeWordEnd& end);
  // Drops what is too much.
  void EndStretch();

  // The `count` that would be dropped last. `score`: of the utterance without words.
  std::vector<TreeWordEnd> Fetch(std::size_t count, std::int64_t score) const;

 private:
  struct Kept {
    TreeWordEnd end;
    std::uint32_t stretch;
    std::uint32_t rank = 0;  // in its stretch
  };

  static std::uint64_t KeyOf(const TreeWordEnd& end) noexcept {
    return std::uint64_t{end.value} << 32 | end.begin;
  }
  static void SortByRank(std::vector<Kept>& ends);

  std::uint32_t count_ = 0;
  std::uint32_t nbrStretches_ = 0;
  // The first stretch in which a word was replaced by one of the latest stretch. From there on, all
  // words may still be.
  std::uint32_t firstChanged_ = 0;
  std::vector<Kept> kept_;
  boost::unordered_flat_map<std::uint64_t, std::size_t> places_;
};

}  // namespace tessal

// The best sentences in the history of a finished search, one after the other.
//
// Every node of the history has a best way to it, and others. So the best path takes the best ways
// only, and each further one differs from a path that was found before by one other way: it costs
// more by the difference of the two. Of all such steps that were not taken yet, the cheapest gives
// the next path. Steps are only made before the place where the path left its model, so that no
// path is found twice.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/search/word_history.h"

namespace tessal {

// A word, or a unit of one, that ended at a frame.
struct HistoryElement {
  WordHistory::Place place;
  std::int64_t score = 0;   // of the path up to its end
  std::uint32_t frame = 0;  // a boundary between frames
};

struct HistoryPath {
  std::int64_t score = 0;
  std::vector<HistoryElement> elements;  // in the order of time
};

class HistoryNBest {
 public:
  static constexpr std::size_t kMaxPaths = 1000;  // as many as a host can ask for

  // `ends`: the ways that complete a sentence. The history must stay as it is.
  HistoryNBest(const WordHistory& history, std::span<const WordHistory::Way> ends,
               std::uint32_t lastFrame);

  // The `count` best paths, at most kMaxPaths, or all if there are fewer. Good until more are asked
  // for; those that were found before don't change.
  std::span<const HistoryPath> Fetch(std::size_t count);

 private:
  using Way = WordHistory::Way;
  static constexpr std::size_t kNone = static_cast<std::size_t>(-1);

  // A path that could be the next one: up to `depth` steps from its end like another one.
  struct Candidate {
    std::int64_t score;
    std::size_t order;  // of equal ones, the first wins
    std::size_t model;  // kNone: none
    std::size_t depth;
    Way way;  // taken there

    bool operator<(const Candidate& other) const noexcept {
      return score != other.score ? score > other.score : order > other.order;
    }
  };
  // The ways of a path, from its end back to its beginning. Way i leads to the node from which way
  // i - 1 comes.
  using Ways = std::vector<Way>;

  void DropWorst();
  void Push(std::int64_t score, std::size_t model, std::size_t depth, const Way& way);
  void Extract(const Candidate& candidate);
  HistoryPath ToPath(const Ways& ways, std::int64_t score) const;

  const WordHistory& history_;
  std::uint32_t lastFrame_;
  std::vector<Candidate> candidates_;  // a heap
  std::size_t nbrPushed_ = 0;
  std::vector<Ways> ways_;
  std::vector<HistoryPath> paths_;
};

}  // namespace tessal

// Words that have been said, and wait for the next one.
//
// Pauses between words aren't in the tree: a path that has reached the end of a word leaves the
// tree and waits here, in silence, until it enters the tree again with the next word.
#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "tessal/search/tree/tree_beam.h"
#include "tessal/search/word_history.h"
#include "tessal/treectx/lextree/word_network.h"

namespace tessal {

class WaitingWords {
 public:
  using Cost = TreeBeam::Cost;
  using NodeId = WordNetwork::NodeId;

  // A way to say the word.
  struct Path {
    Cost cost;
    NodeId before;             // the word before this one; kNoNode: none
    WordHistory::NodeId from;  // and all that led there
  };
  struct Word {
    NodeId word;
    std::vector<Path> paths;  // the best one first; at most one for each word before

    Cost GetCost() const noexcept { return paths.front().cost; }
  };

  // `nbrNodes`: of the network. `maxPaths`: of a word.
  void Start(std::uint32_t nbrNodes, std::uint32_t maxPaths);
  void Clear() noexcept { Cut(std::numeric_limits<Cost>::min()); }

  void Add(NodeId word, const Path& path);
  // Adds to the cost of all paths.
  void AddCost(Cost cost) noexcept;
  // Drops the paths that cost so much or more.
  void Cut(Cost threshold) noexcept;

  // In no order.
  std::span<const Word> words() const noexcept { return std::span(words_).first(nbrWords_); }
  std::size_t CountPaths() const noexcept;
  void AppendCosts(std::vector<Cost>& costs) const;

 private:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  std::vector<Word> words_;  // behind `nbrWords_`: those to come, which keep their memory
  std::size_t nbrWords_ = 0;
  std::size_t maxPaths_ = 1;
  std::vector<std::uint32_t> places_;  // in `words_`, by node
};

}  // namespace tessal

// Which words may come where a pronunciation ends, behind the word before.
//
// To find them, two lists of hundreds of words may have to be compared, and a search asks the same
// in each frame, as long as somebody may be at that end. So answers are remembered.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/treectx/lextree/network_walk.h"

namespace tessal {

// Good until the network changes.
class KnownFollowers {
 public:
  using WordId = WordNetwork::NodeId;
  using WordEndId = WordNetwork::WordEndId;

  explicit KnownFollowers(NetworkWalk& walk) : walk_(walk) {}

  // As NetworkWalk::FetchFollowers. Good until the next question.
  std::span<const WordId> Fetch(WordId before, WordEndId wordEnd);

 private:
  // Answers and words together; 4 MB at most. Whoever needs more begins anew.
  static constexpr std::size_t kMostRemembered = 1 << 17;

  struct Answer {
    std::uint32_t firstWord;
    std::uint32_t nbrWords;
  };

  NetworkWalk& walk_;
  boost::unordered_flat_map<std::uint64_t, Answer> answers_;
  std::vector<WordId> words_;
};

}  // namespace tessal

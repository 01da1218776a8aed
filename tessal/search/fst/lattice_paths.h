// The best sentences of a closed lattice: N paths with N different sequences of words and tags.
#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "tessal/search/fst/lattice.h"

namespace tessal {

// A word or a tag, from one word boundary to another.
struct LatticeElement {
  std::uint32_t beginFrame = 0;
  std::uint32_t endFrame = 0;
  // What the path costs from its beginning, or from its end, to where it ends. What the grammar
  // asked for pauses before the element belongs to it; what they scored doesn't.
  std::int64_t entryCost = 0;
  std::int64_t exitCost = 0;
  // The part that the grammar asked.
  std::int64_t entryWeight = 0;
  std::int64_t exitWeight = 0;
  fst::Label label = 0;
  bool isWord = true;
  std::vector<std::uint16_t> entries;  // of the dictionary, in the order of time; words only
  std::vector<SearchLattice::ArcId> entryArcs;  // that say them

  std::int64_t cost() const noexcept { return entryCost - exitCost; }
  std::int64_t weight() const noexcept { return entryWeight - exitWeight; }
};

struct LatticePath {
  std::int64_t cost = 0;
  std::int64_t weight = 0;
  std::vector<LatticeElement> elements;  // in the order of time
  std::vector<SearchLattice::ArcId> arcs;
  SearchLattice::StateId end = SearchLattice::kNone;

  bool HasWords() const noexcept;
};

struct LatticePathOptions {
  std::size_t count = 1;
  bool isBackward = false;     // the search went from the end of the utterance to its beginning
  bool keepsWordless = false;  // paths of nothing but pauses and tags count too
  // How much worse than the best path others may be.
  std::int64_t beam = std::numeric_limits<std::int64_t>::max();
};

// The best path first.
std::vector<LatticePath> FindLatticePaths(const SearchLattice& lattice,
                                          const LatticePathOptions& options);
// The best path, then others, each of which has a word that none before has in these frames: for
// those who put the words together anew. Where a word may stand only a lattice knows that keeps
// times.
std::vector<LatticePath> FindLatticeWords(const SearchLattice& lattice,
                                          const LatticePathOptions& options);

}  // namespace tessal

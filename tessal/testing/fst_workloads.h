// Large FSTs of the kinds that grammars are made of, and the order in which a search fetches their
// states. For benchmarks, and for tests that need size.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "tessal/fst/flat.h"

namespace tessal::fst {

// Different lower-case words of 5 to 12 letters from Debian's package wamerican-huge: a seeded
// choice of `count`, sorted. Throws std::runtime_error when the package isn't installed.
std::vector<std::string> LexiconWords(std::size_t count = 100000);

// The smallest acyclic FST of the words: one arc a letter, its input label the letter's code, and
// neither outputs nor weights. REQUIRES: the words are sorted and different.
Ref<FSTFlat> MakeLexicon(std::span<const std::string> words);

// A grammar that knows which words follow which: a state for every word, from which `nbrArcs` arcs
// lead to the states of other words, with the word as input and output and its cost as weight.
Ref<FSTFlat> MakeBigramGrammar(std::uint32_t nbrWords = 20000, std::uint32_t nbrArcs = 50);

// What a search with up to `beam` active states fetches, frame after frame.
std::vector<StateId> RecordFrontier(FST& fst, std::size_t nbrFetches = 500000,
                                    std::size_t beam = 2000);

// The states on random paths, each from the initial state to a dead end or `maxPath` arcs far.
std::vector<StateId> RecordWalks(FST& fst, std::size_t nbrFetches = 500000,
                                 std::size_t maxPath = 100);

// The same states under the ids of an FST that was encoded from the first one.
std::vector<StateId> MapFrontier(std::span<const StateId> frontier, FST& encoded);

// Fetches the states and looks at every arc, as a search does. Returns the number of arcs.
std::uint64_t FetchFrontier(FST& fst, std::span<const StateId> frontier);

}  // namespace tessal::fst

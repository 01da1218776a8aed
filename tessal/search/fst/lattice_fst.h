// Lattices as FSTs that read forward in time: grammars of second passes, and what hosts see.
#pragma once

#include <span>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/fst/flat.h"
#include "tessal/result/lattice_result.h"
#include "tessal/search/fst/lattice.h"
#include "tessal/search/fst/lattice_paths.h"

namespace tessal {

// What a second search of these paths needs of the first one's dictionary: their entries, and all
// that their phones may be beside others. So there is room for new ones, however full that is.
std::vector<bool> FindUsedEntries(const HMMDict& dictionary, const SearchLattice& lattice,
                                  std::span<const LatticePath> paths);

// The grammar of nothing but these paths of the lattice, in the weights of the first grammar.
// Pauses may stand at both ends. `entries`: what each entry of the dictionary is in the new one.
Ref<fst::FSTFlat> MakePathGrammar(const SearchLattice& lattice, std::span<const LatticePath> paths,
                                  bool isBackward, std::span<const HMMDict::EntryId> entries);

// A whole lattice, closed or empty.
class SearchLatticeView final : public ISearchLattice {
 public:
  SearchLatticeView(const SearchLattice& lattice, bool isBackward);

  fst::FST& BorrowFst() override { return *fst_; }
  std::uint32_t GetFrame(fst::StateId state) const override { return frames_[state]; }
  std::vector<Arc> FetchArcs(fst::StateId state) const override { return arcs_[state]; }

 private:
  Ref<fst::FSTFlat> fst_;
  std::vector<std::uint32_t> frames_;
  std::vector<std::vector<Arc>> arcs_;
};

}  // namespace tessal

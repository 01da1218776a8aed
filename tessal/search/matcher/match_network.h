// A network that is written sentence by sentence, from state 0 to state 1.
//
// Sentences that begin alike share their states: a word leads from one word boundary to another,
// and the same word with the same pronunciations from the same boundary leads to the same place.
// Within the words of a boundary, pronunciations that begin alike share their first units:
//
//   0 --a--> . --b:"ab"-->  2 --c:"c"--> 1
//              --d:"ad"-->  3 --c:"c"--> 1
//
// Nothing else is shared, so that the network has exactly the sentences that were written. Pauses
// may stand at all boundaries.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/fst/views/build.h"

namespace tessal {

class MatchNetwork {
 public:
  static constexpr fst::StateId kBegin = 0;
  static constexpr fst::StateId kEnd = 1;
  using Pronunciation = std::vector<HMMDict::EntryId>;

  // Every word costs `wordPenalty`.
  explicit MatchNetwork(fst::Weight wordPenalty);

  // These lead from a boundary to the end of the sentence, or to another boundary, which they
  // return.

  // REQUIRES: there are pronunciations, and none is empty.
  fst::StateId AddWord(fst::StateId from, fst::Label word,
                       std::vector<Pronunciation> pronunciations, bool isLast);
  // Says nothing but its label; FST_LABEL_EPSILON: not even that.
  fst::StateId AddMarker(fst::StateId from, fst::Label label, bool isLast);
  // No way as yet: something is to be injected between the two. `what` tells one from the other.
  // The second value says whether the gap is new.
  std::pair<fst::StateId, bool> AddGap(fst::StateId from, std::uint32_t what, bool isLast) {
    return Take({from, isLast, Kind::Gap, what, {}});
  }

  Ref<fst::FSTFlat> Finish() { return fst_->Compact(); }

 private:
  enum class Kind : std::uint8_t { Word, Marker, Gap };
  using Step = std::tuple<fst::StateId, bool, Kind, std::uint32_t, std::vector<Pronunciation>>;

  void AddBoundary(fst::StateId state, std::uint32_t flags = 0);
  // Where the step leads; whether it is new.
  std::pair<fst::StateId, bool> Take(Step step);
  fst::StateId Enter(fst::StateId from, HMMDict::EntryId entry, fst::Weight weight);

  Ref<fst::FSTBuild> fst_;
  fst::Weight wordPenalty_;
  fst::StateId nbrStates_ = 0;
  std::map<Step, fst::StateId> steps_;
  std::map<std::pair<fst::StateId, HMMDict::EntryId>, fst::StateId> inner_;  // within words
};

}  // namespace tessal

// A host grammar, as a search over words walks through it.
#pragma once

#include <cstdint>
#include <map>
#include <memory_resource>
#include <span>
#include <vector>

#include "tessal/fst/fst.h"

namespace tessal {

// From each state, says which words may come next. Markers of rules and tags on the way to a word
// come with the word. A marker isn't passed twice before a word, so that tags can't go round in
// circles; where several ways to the same state cost the least, some of them are kept.
class GrammarSteps {
 public:
  using Markers = std::span<const fst::Label>;

  struct Step {
    fst::Label word;
    fst::StateId target;
    std::int64_t cost;  // of the word and of the way to it
    Markers markers;
  };
  struct End {
    std::int64_t cost;
    Markers markers;
  };
  struct State {
    explicit State(std::pmr::memory_resource* arena) : steps(arena), ends(arena) {}
    std::pmr::vector<Step> steps;  // sorted by word
    std::pmr::vector<End> ends;    // the cheapest ways to end the sentence here

    std::span<const Step> FindSteps(fst::Label word) const;
  };

  // Steps are made for `words` only, which must be sorted.
  GrammarSteps(Ref<fst::FST> grammar, std::vector<fst::Label> words,
               std::pmr::memory_resource* arena);

  fst::StateId GetInitialState() { return grammar_->GetInitialStateId(); }
  // Good as long as this object.
  const State& Get(fst::StateId id);

 private:
  struct Way;

  std::vector<Way> FindWays(fst::StateId from);
  Markers MarkersOf(const std::vector<Way>& ways, std::uint32_t way);

  Ref<fst::FST> grammar_;
  std::vector<fst::Label> words_;
  std::pmr::memory_resource* arena_;
  std::pmr::map<fst::StateId, State> states_;
};

}  // namespace tessal

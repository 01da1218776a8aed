// Turns a search network back into the grammar from which it was compiled.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "tessal/fst/grammar_services.h"
#include "tessal/fst/indexed_set.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// In a search network the arcs of a word run through its units, from one tagged state (a word
// boundary) to the next. Here each such path is one arc, whose input label is the word and whose
// weight is that of the path. Of paths with the same word to the same state the one with the larger
// weight counts. Tags and slots on the way become arcs of the state from which the path began, when
// the grammar information has them.
//
//   0 --5:eps--> 1 --7:A--> 2 (tagged)        0 --A:0--> 2
//                1 --9:B--> 2                 0 --B:0--> 2
//
// Epsilon arcs of a state that is fetched stay as they are; on the way they are followed.
//
// Every fetch walks all paths again, and there can be very many of them where paths meet inside
// words: put a cache around this. A DataError, "FSTSearchToSyntax3: Unexpected cycle in FST.", when
// a path runs in a circle without passing a word boundary.
class FSTSearchToSyntax3 final : public FSTUnaryOperator {
 public:
  // `info` must outlive the operator.
  FSTSearchToSyntax3(Ref<FST> source, const GrammarInfo& info);

  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetMaxBranchFactor() override { return FST::GetMaxBranchFactor(); }
  FSTMemoryInfo GetMemoryInfo() override;

  // What an owner may set. They count for the states that are fetched afterwards.

  // Told each path that becomes an arc: its word, 0 for none, and its units.
  std::function<void(Label word, std::span<const std::uint16_t> units)> pathReport;
  // May change an arc before it is stored. Called for words, with the id of the state that is
  // fetched, and for arcs with labels 0 and 0, with that of the state where the arc was found.
  std::function<void(StateId state, FSTArc& arc)> arcFilter;
  // May change each epsilon arc of a state that is handed out, but not make it another kind of arc.
  std::function<void(StateId state, FSTArc& arc)> epsilonArc;
  // Flags that all states lose.
  std::uint32_t clearFlags = 0;

 private:
  // One step of a path.
  struct FSTSyntaxWalkFrame {
    std::uint32_t depth;
    std::uint32_t parent;
    std::uint32_t checkLink;  // the nearest frame above whose depth is a multiple of 32
    StateId state;
    Weight weight;
    Label inLabel;
    Label outLabel;  // the first one on the path
    bool isExpanded;
  };
  static constexpr std::uint32_t kNoFrame = 0xFFFFFFFF;

  struct MarkedState {
    Label label;
    StateId state;
    friend bool operator==(const MarkedState&, const MarkedState&) = default;
  };
  struct MarkedStateHash {
    std::uint64_t operator()(const MarkedState& mark) const noexcept {
      return HashWords(mark.label, mark.state);
    }
  };
  using RuleSet = IndexedSet<MarkedState, MarkedStateHash>;

  void CollectArcs(const FSTState& start);
  void Expand(std::uint32_t frame, std::span<const FSTArc> arcs);
  void AddWordArc(std::uint32_t frame);
  void AddTagArcs(StateId from, const FSTArc& arc);
  void CheckCycle(const FSTSyntaxWalkFrame& frame) const;
  void CollectRules();
  void DropDuplicates();

  const GrammarInfo& info_;
  // Kept between fetches only for their memory.
  std::vector<FSTArc> syntaxArcs_;
  std::vector<FSTSyntaxWalkFrame> walkFrames_;
  std::vector<std::uint16_t> pathUnits_;
  RuleSet rules_;
  RuleSet rules2_;
  bool hasRules_ = false;
};

}  // namespace tessal::fst

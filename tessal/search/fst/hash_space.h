// A search space that holds on to nothing: of the network it keeps only the arcs that somebody is
// in, and fetches a state anew each time it is entered. It is slower than FstSearchSpace, but it
// can tell in which unit each frame was spent.
//
// Where a path is in an arc is a token. The tokens of an arc stand together, in the order of its
// units, and the arcs of a state too. A step reads one list of them and writes the next.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "tessal/search/fst/align_bits.h"
#include "tessal/search/fst/cost_bins.h"
#include "tessal/search/fst/search_space.h"

namespace tessal {

class FstHashSearchSpace final : public IFstSearchSpace {
 public:
  std::uint32_t framesPerStep() const noexcept override { return 1; }
  void Reset() noexcept override;
  void Start(FstSearchSettings settings, std::uint32_t step) override;
  void Process(std::uint32_t step, ScoreSource& scores) override;
  bool Close() override;
  const SearchLattice& lattice() const noexcept override { return lattice_; }
  std::uint32_t GetSilentFrames() const noexcept override { return nbrSilentSteps_; }
  bool IsLimitExceeded() const noexcept override { return isLimitExceeded_; }
  std::uint64_t GetNbrSlotsVisited() const noexcept override { return nbrSlotsVisited_; }
  void Release() noexcept override;

 private:
  using Cost = std::int32_t;
  static constexpr Cost kIdle = 0x3FFFFFFF;

  struct Token {
    Cost cost;  // relative to the best one of the last step
    std::uint32_t unit;
    std::uint32_t back;   // the lattice state where the path entered the arc
    AlignBits alignment;  // empty unless it is wanted
  };
  struct Arc {
    fst::StateId from;
    std::uint32_t index;  // among the arcs of the state
    std::uint32_t firstToken;
    std::uint32_t nbrTokens;
    fst::StateId target;
    fst::Label input;
    fst::Label output;
    std::int32_t weight;
  };
  struct Live {
    std::vector<Arc> arcs;
    std::vector<Token> tokens;

    std::span<const Token> TokensOf(const Arc& arc) const noexcept {
      return std::span(tokens).subspan(arc.firstToken, arc.nbrTokens);
    }
  };
  struct Epsilon {
    fst::StateId target;
    fst::Label output;
    std::int32_t weight;
  };
  // A state that was entered in this step.
  struct Node {
    fst::StateId state;
    std::uint32_t flags;
    Cost cost;
    std::uint32_t lattice;
    bool isExpanded;
    Node* bestFrom;
    std::uint32_t order;
    std::uint32_t nbrWaiting;
    std::uint32_t nbrEpsilons;
    std::vector<Epsilon> epsilons;
  };
  struct WordEnd {
    std::uint32_t arc;
    Cost cost;
    Node* target;
  };

  // Null unless it became better.
  Node* Improve(fst::StateId state, Cost cost, const Node* from = nullptr);
  Node* AddNode(fst::StateId state);
  Node* TargetOf(const Node& node, const Epsilon& epsilon) const;
  void ForgetNodes() noexcept;
  void Settle();
  void WriteLattice(std::uint32_t frame);

  void Advance();
  void Expand(const Node& node, std::span<const Arc> before);
  void Update(const Arc& arc, std::span<const Token> before, const Node* entered);
  void Prune();
  void EndWords();
  void SweepLattice();

  FstSearchSettings settings_;
  SearchLattice lattice_;
  FrameScores scores_;
  Live live_;
  Live last_;  // those of the last step
  std::vector<WordEnd> wordEnds_;

  boost::unordered_flat_map<fst::StateId, Node*> nodes_;
  std::deque<Node> store_;  // of all nodes, also free ones
  std::size_t nbrUsed_ = 0;
  std::vector<Node*> entered_;
  std::vector<Node*> sorted_;

  Cost best_ = 0;
  Cost threshold_ = 0;
  Cost wordEndBeam_ = 0;  // how much worse than the best way into a state others may be
  std::int64_t total_ = 0;
  CostBins<5> bins_;
  CostBins<5> wordEndBins_;
  std::uint64_t nbrSlotsVisited_ = 0;
  std::uint32_t step_ = 0;
  std::uint32_t nbrSilentSteps_ = 0;
  bool isLimitExceeded_ = false;
  bool isClosed_ = false;
};

}  // namespace tessal

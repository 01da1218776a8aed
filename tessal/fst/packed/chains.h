// Chains: runs of simple states, which a packed FST writes as one block, and once for all chains
// that spell the same where that is shorter.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/packed/walk.h"

namespace tessal::fst {

// Finds the chains among the states of a walk. Each simple state that has a simple successor or
// predecessor is in one chain; long chains are taken first.
class FSTPacked3StateStats {
 public:
  static constexpr std::uint32_t kMaxChain = 65534;
  static constexpr std::uint32_t kNoClass = 0xFFFFFFFF;

  // Finds classes only when asked to: chains of one class have the same input labels.
  FSTPacked3StateStats(const FSTPacked3Dfs& walk, bool findClasses);

  // By source id: the first state of the chain in which the state is, or kNoState.
  std::span<const StateId> heads() const noexcept { return heads_; }
  // REQUIRES for both: `head` is the first state of a chain.
  std::uint32_t Length(StateId head) const noexcept { return lengths_[head]; }
  std::uint32_t Class(StateId head) const noexcept {
    return classes_.empty() ? kNoClass : classes_[head];
  }
  std::uint32_t nbrClasses() const noexcept { return nbrClasses_; }

  // All states in the order in which they are written: as the walk finished them, but each chain
  // whole, where the walk first finishes one of its states.
  std::vector<StateId> WriteOrder() const;

 private:
  void MeasureChains();
  void TakeChains();
  void FindClasses();

  const FSTPacked3Dfs& walk_;
  std::vector<StateId> heads_;
  std::vector<std::uint32_t> lengths_;  // from a head on: of its chain
  std::vector<std::uint32_t> classes_;
  std::uint32_t nbrClasses_ = 0;
};

}  // namespace tessal::fst

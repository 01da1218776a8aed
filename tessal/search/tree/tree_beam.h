// How much of a tree is searched at once: a beam, and a limit for the number of live nodes.
//
// The limit is kept without sorting. While a frame is searched, the number of nodes kept so far
// tells how many there will be. When that is too many, a histogram of their costs tells where to
// cut: the beam gets narrower at once, also for the nodes still to come, and widens again over the
// next frames.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/platform/config.h"
#include "tessal/treectx/prefix_tree.h"

namespace tessal {

// How many nodes of a tree are searched while nobody speaks: the beginnings of words.
std::uint32_t CountNodesInPause(const PrefixTree& tree);

class TreeBeam {
 public:
  // Relative to the best cost of the frame before.
  using Cost = std::int32_t;

  // While words are collected within a sentence, the beam follows the number of live nodes.
  struct Following {
    std::int32_t share;  // of the limit, in percent: where the number of nodes should be
    std::int32_t divisor;
    Cost minStep;
    Cost most;
  };
  struct Settings {
    ParamValue width;
    std::uint32_t maxNodes;
    std::uint32_t maxNodesInPause;  // nobody speaks, and the best path is where words begin
    std::optional<Following> following = std::nullopt;
  };

  void Start(const Settings& settings);

  // Before a frame. `nbrNodes`: that live now.
  void BeginFrame(bool isPause, std::uint32_t nbrNodes);
  // Keeps the best path of the last frame, which is going to cost so much in this one: a beam that
  // became narrow because of too many nodes could drop them all.
  void KeepUpTo(Cost cost) noexcept {
    if (cost < widest_) threshold_ = std::max(threshold_, cost + 1);
  }
  // What costs as much or more is dropped.
  Cost threshold() const noexcept { return threshold_; }

  // Whether it is time to look if there are going to be too many nodes.
  bool IsCheckDue(std::size_t nbrKept) const noexcept { return nbrKept >= nextCheck_; }
  // `nbrExpected`: how many nodes there will be at the end of the frame, at the rate up to now.
  bool IsTooMany(std::uint64_t nbrExpected) const noexcept { return nbrExpected >= maxNodes_; }
  // Lowers the threshold, so that nodes must go. `kept`: the costs of those kept so far. The best
  // ones never go. Where thousands are equally good, as in sound that fits nothing or at the end of
  // words that sound alike, the threshold can't part them. Then the result says how many nodes may
  // stay in all, and those go that cost one less than the threshold; else it is as large as can be.
  std::size_t Narrow(std::span<const Cost> kept, Cost best, std::uint64_t nbrExpected);
  // After a check, when they have gone.
  void PlanNextCheck(std::size_t nbrKept) noexcept;

 private:
  Settings settings_{};
  Cost widest_ = 0;
  Cost threshold_ = 0;
  std::uint32_t maxNodes_ = 0;  // now
  bool isInPause_ = false;
  std::uint32_t nextCheck_ = 0;
  std::vector<std::uint32_t> histogram_;
};

}  // namespace tessal

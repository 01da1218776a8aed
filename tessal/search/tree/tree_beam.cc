/*
 * Sets the cost threshold of a tree search so that the number of live nodes stays near a limit.
 * Start() derives the widest beam, and BeginFrame() chooses the limit for the frame and widens or
 * adapts the threshold. During the frame the caller asks whether a check is due, lets Narrow() cut
 * when too many nodes are expected, drops nodes accordingly and then calls PlanNextCheck(). The
 * threshold stays in force from frame to frame, so a cut also affects later frames.
 */
#include "tessal/search/tree/tree_beam.h"

#include <algorithm>
#include <limits>

namespace tessal {
namespace {

using Cost = TreeBeam::Cost;

constexpr Cost kBinWidth = 32;
constexpr Cost kMargin = 512;  // added to the width that is set
constexpr Cost kWidening = 100;
constexpr std::uint32_t kFirstCheck = 300;
constexpr std::uint32_t kCheckDistance = 200;
constexpr std::uint32_t kNbrFineBins = 100;  // in the place of one
// Thresholds are found in parts of the costs' unit.
constexpr std::int64_t kParts = 20;

// Where a sum over bins reaches a target.
struct Crossing {
  std::size_t bin = 0;
  std::uint64_t before = 0;  // the sum without the bin
  std::uint64_t with = 0;
};

// Needs at least one bin. If the target is never reached, the result is the last bin, with a sum
// below the target.
Crossing FindCrossing(std::span<const std::uint32_t> bins, std::uint64_t before,
                      std::uint64_t target) noexcept {
  Crossing found{0, before, before + bins[0]};
  while (found.with < target && found.bin + 1 < bins.size()) {
    found.before = found.with;
    found.with += bins[++found.bin];
  }
  return found;
}

// Depth 1 is the node alone, so a depth of 3 counts it with its children and grandchildren.
// Children have consecutive numbers from firstChild on.
std::uint32_t CountNodes(const PrefixTree& tree, PrefixTree::NodeId node, int depth) {
  std::uint32_t count = 1;
  if (depth == 1) return count;
  const PrefixTree::NodeId first = tree[node].firstChild;
  for (std::uint32_t i = 0; i != tree[node].nbrChildren; ++i) {
    count += CountNodes(tree, first + i, depth - 1);
  }
  return count;
}

}  // namespace

std::uint32_t CountNodesInPause(const PrefixTree& tree) {
  constexpr int kDepth = 3;
  constexpr std::uint32_t kLeast = 100;
  return std::max(kLeast, CountNodes(tree, PrefixTree::kRoot, kDepth));
}

void TreeBeam::Start(const Settings& settings) {
  settings_ = settings;
  const auto width = static_cast<Cost>(std::min<ParamValue>(settings.width, 10000));
  // Rounds up to the last cost of a bin: a width of 2500 gives 3012, which lies in bin 94, so the
  // beam is 95 * 32 - 1 = 3039.
  widest_ = kBinWidth * ((kMargin + width) / kBinWidth + 1) - 1;
  threshold_ = widest_;
  maxNodes_ = settings.maxNodes;
}

void TreeBeam::BeginFrame(bool isPause, std::uint32_t nbrNodes) {
  if (isPause) {
    maxNodes_ = std::min(settings_.maxNodes, settings_.maxNodesInPause);
  } else if (isInPause_) {
    maxNodes_ = settings_.maxNodes;
    // The pause may have cut the beam down to a few nodes, so it opens at once instead of by
    // kWidening a frame.
    threshold_ = widest_;
  }
  isInPause_ = isPause;
  nextCheck_ = std::min(maxNodes_, kFirstCheck);
  if (!settings_.following) {
    threshold_ = std::min(widest_, threshold_ + kWidening);
    return;
  }
  const Following& following = *settings_.following;
  const std::int64_t limit = maxNodes_;
  const std::int64_t missing = following.share * limit / 100 - nbrNodes;
  // With a limit of 2000, a share of 50, a divisor of 40000 and 600 nodes, 400 are missing and the
  // threshold rises by 400 * 2000 / 40000 = 20. With too many nodes the step is negative, and
  // minStep bounds how fast the beam closes.
  const std::int64_t step =
      std::max<std::int64_t>(following.minStep, missing * limit / following.divisor);
  threshold_ = static_cast<Cost>(std::clamp<std::int64_t>(threshold_ + step, 0, following.most));
  nextCheck_ = std::max(nextCheck_, maxNodes_ / 10);
}

void TreeBeam::PlanNextCheck(std::size_t nbrKept) noexcept {
  const std::uint32_t distance = settings_.following ? maxNodes_ / 10 : kCheckDistance;
  // Capped at the limit, so that a check is due at the latest when the limit is reached.
  const auto next = std::max(kFirstCheck, static_cast<std::uint32_t>(nbrKept) + distance);
  nextCheck_ = std::min(maxNodes_, next);
}

// The part of the nodes stays that brings the expected number a little below the limit.
std::size_t TreeBeam::Narrow(std::span<const Cost> kept, Cost best, std::uint64_t nbrExpected) {
  // With a limit of 1000, 300 nodes kept and 6000 expected, 47 would be allowed, but the target
  // below is 150.
  const std::uint64_t nbrAllowed = maxNodes_ * kept.size() * 19 / nbrExpected / 20;
  // Not more than a half at once: what is expected may not come.
  const std::uint64_t target =
      std::max({nbrAllowed, std::uint64_t{kept.size() / 2}, std::uint64_t{1}});

  const auto nbrBins = static_cast<std::size_t>(std::max(threshold_ - best, 0) / kBinWidth + 1);
  // A node that nothing can drop may cost more than the threshold.
  const auto count = [&](std::size_t size, auto binOf) {
    histogram_.assign(size, 0);
    for (const Cost cost : kept) {
      const std::int64_t bin = binOf(cost - best);
      if (bin < 0 || bin >= static_cast<std::int64_t>(size)) continue;
      ++histogram_[static_cast<std::size_t>(bin)];
    }
  };
  count(nbrBins, [](Cost cost) { return cost / kBinWidth; });
  Crossing at = FindCrossing(histogram_, 0, target);
  std::int64_t width = kBinWidth * kParts;
  std::int64_t begin = 0;
  // When the bin holds more than a fifth of the target, a cut within it would be too rough, so its
  // costs are counted again in finer bins. Costs outside it are skipped, and the sum before it is
  // carried over.
  if ((at.with - at.before) * 20 > target * 4) {
    const auto first = static_cast<Cost>(at.bin) * kBinWidth;
    begin = first * kParts;
    width = width / kNbrFineBins;
    count(kNbrFineBins, [first](Cost cost) {
      return cost < first ? -1 : std::int64_t{cost - first} * kNbrFineBins / kBinWidth;
    });
    at = FindCrossing(histogram_, at.before, target);
  }
  std::int64_t end = begin + width * static_cast<std::int64_t>(at.bin + 1);
  if (at.with > target) {
    // Takes the costs in a bin as evenly spread. If bin 3 raises the sum from 90 to 110 and the
    // target is 100, half of the bin is taken off: 2560 - 320 = 2240 parts, or 112 above the best
    // cost.
    end -= static_cast<std::int64_t>(at.with - target) * width /
           static_cast<std::int64_t>(at.with - at.before);
  }
  threshold_ = std::max(best + static_cast<Cost>(end / kParts), best + 1);
  const auto nbrLeft = static_cast<std::uint64_t>(
      std::ranges::count_if(kept, [this](Cost cost) { return cost < threshold_; }));
  if (nbrLeft * 5 < target * 4) {
    // Many cost the same, and all of them would go.
    std::vector<Cost> costs(kept.begin(), kept.end());
    // The target is at least 1 and, as long as IsTooMany() held, not above the number of costs, so
    // this position exists.
    const auto last = costs.begin() + static_cast<std::ptrdiff_t>(target - 1);
    std::ranges::nth_element(costs, last);
    threshold_ = *last + 1;
    return target;
  }
  // At best + 1 the threshold can't go lower without dropping the best nodes, so only a number can
  // limit them.
  return threshold_ > best + 1 ? std::numeric_limits<std::size_t>::max() : nbrAllowed;
}

}  // namespace tessal

// Chooses the paths that live on when there are more than a search may keep.
//
// Costs are counted in bins, which is quick, and exact enough while they differ. In sound that fits
// nothing they don't: thousands of paths cost the same, or nearly, and stand in one bin. Then the
// costs themselves decide, and among equals their place: the first ones stay, which have been where
// they are for longest. So a search goes on waiting for the first word, however long the noise is.
// Without a limit it would follow all paths of its grammar, and remember where each came from.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace tessal {

class PathLimit {
 public:
  using Cost = std::int32_t;

  // `bins`: of the costs of all paths; `best`: the lowest. `forEach(visit)` visits all costs in a
  // fixed order. REQUIRES: 0 < wanted < bins.count().
  template <class Bins, class ForEach>
  PathLimit(const Bins& bins, std::uint32_t wanted, Cost best, ForEach forEach) {
    const auto place = bins.Find(wanted);
    // When exactly the paths of the bin are wanted, that is where the next one begins. All paths
    // there would stay, too.
    most_ = std::min(place.CostOf(wanted), place.end() - 1);
    // Twice or half as many as wanted do no harm. To be more exact, most frames would count them.
    const std::uint64_t tooMany = 2 * std::uint64_t{wanted};
    const std::uint64_t tooFew = wanted / 2;
    if (most_ >= best) {
      if (place.before >= tooFew && place.before + place.inside <= tooMany) return;
      std::uint64_t nbrKept = 0;
      forEach([&](Cost cost) { nbrKept += cost <= most_; });
      if (nbrKept >= tooFew && nbrKept <= tooMany) return;
    }
    std::vector<Cost> costs;
    costs.reserve(bins.count());
    forEach([&](Cost cost) { costs.push_back(cost); });
    const auto last = costs.begin() + (wanted - 1);
    std::ranges::nth_element(costs, last);
    most_ = *last;
    nbrEquals_ = std::count(costs.begin(), last + 1, most_);
    dropsEquals_ = std::find(last + 1, costs.end(), most_) != costs.end();
  }

  // Dearer paths go.
  Cost most() const noexcept { return most_; }
  // Whether some go that cost as much.
  bool DropsEquals() const noexcept { return dropsEquals_; }
  // Ask for each path once, in the order of `forEach`. REQUIRES: DropsEquals().
  bool Keeps(Cost cost) noexcept { return cost != most_ ? cost < most_ : nbrEquals_-- > 0; }

 private:
  Cost most_;
  bool dropsEquals_ = false;
  std::ptrdiff_t nbrEquals_ = 0;  // that may still stay
};

}  // namespace tessal

// Finds the other marker of each tag in a hypothesis.
//
// A tag stands between two equal markers: the first one opens it, the second one closes it. Markers
// that cross, as in "A x B y A z B", are two tags for whoever judges their words. In a result,
// which shows a tag with all that is in it, they can't be: there, only the innermost open tag is
// closed, and the second A opens another one.
#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <vector>

#include "tessal/result/hypothesis.h"

namespace tessal {

enum class TagNesting { Strict, MayCross };

inline constexpr std::size_t kNoPartner = static_cast<std::size_t>(-1);

// By item: the index of the other marker; kNoPartner for words and for tags that stay open.
// `isMarker(i)`; `areEqual(i, k)`: whether two markers name the same tag.
template <class IsMarker, class AreEqual>
std::vector<std::size_t> PairTags(std::size_t nbrItems, TagNesting nesting, IsMarker isMarker,
                                  AreEqual areEqual) {
  std::vector<std::size_t> partners(nbrItems, kNoPartner);
  std::vector<std::size_t> open;
  for (std::size_t i = 0; i < nbrItems; ++i) {
    if (!isMarker(i)) continue;
    const auto last =
        nesting == TagNesting::MayCross || open.empty() ? open.rend() : std::next(open.rbegin());
    const auto found =
        std::find_if(open.rbegin(), last, [&](std::size_t other) { return areEqual(other, i); });
    if (found == last) {
      open.push_back(i);
      continue;
    }
    partners[i] = *found;
    partners[*found] = i;
    open.erase(std::next(found).base());
  }
  return partners;
}

// The tags of a result.
inline std::vector<std::size_t> PairTags(const std::vector<NBestItem>& items) {
  return PairTags(
      items.size(), TagNesting::Strict,
      [&](std::size_t i) { return items[i].kind == ItemKind::Tag; },
      [&](std::size_t i, std::size_t k) {
        return items[i].text == items[k].text && items[i].userId == items[k].userId;
      });
}

}  // namespace tessal

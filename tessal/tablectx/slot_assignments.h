// Which columns of a table serve which slots of a grammar, as hosts write it:
//
//     <street>:<road>,<city>:<town>
//
// The slot "street" gets what stands in the column "road". A name with a "#" inside, as in
// "<city>:<map#town>", is no column but a tag, which encloses words in what the grammar of the
// table itself hears.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace tessal {

struct SlotAssignments {
  struct Pair {
    std::string slot;
    std::string name;  // of the column or tag
    friend bool operator==(const Pair&, const Pair&) = default;
  };
  std::vector<Pair> columns;
  std::vector<Pair> tags;
  std::vector<std::string> findings;  // what is wrong with the text; none: it is valid

  bool IsValid() const noexcept { return findings.empty(); }
};

using KnowsName = std::function<bool(std::string_view)>;

SlotAssignments ParseSlotAssignments(std::string_view text, const KnowsName& isSlot,
                                     const KnowsName& isColumn);

}  // namespace tessal

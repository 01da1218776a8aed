/*
 * Splits a text of pairs into columns and tags in one pass from left to right, asking the caller's
 * two functions whether names are known. Broken punctuation ends the parse at once, while an
 * unknown name or ill-formed tag is only noted and its pair still kept. A result with findings can
 * therefore hold pairs as well.
 */
#include "tessal/tablectx/slot_assignments.h"

#include <algorithm>

namespace tessal {
namespace {

constexpr std::string_view kInPair = ">:<";
constexpr std::string_view kBetweenPairs = ">,<";

bool IsTag(std::string_view name) {
  return name.size() >= 3 && name.front() != '#' && name.back() != '#' &&
         std::ranges::count(name, '#') == 1 && name.find_first_of("<>") == name.npos;
}

std::string Quote(std::string_view before, std::string_view name) {
  return "szSlotAssignments: " + std::string(before) + "'" + std::string(name) + "'";
}

}  // namespace

SlotAssignments ParseSlotAssignments(std::string_view text, const KnowsName& isSlot,
                                     const KnowsName& isColumn) {
  SlotAssignments found;
  if (!text.starts_with('<')) {
    found.findings.push_back(Quote("cannot find start ", "<"));
    return found;
  }
  text.remove_prefix(1);
  for (bool isLast = false; !isLast;) {
    const std::size_t middle = text.find(kInPair);
    std::size_t end = text.find(kBetweenPairs);
    // A pair separator ahead of the first ">:<" means that the pair before it has no second half.
    if (middle == text.npos || end < middle) {
      found.findings.push_back(Quote("cannot find separator ", kInPair));
      return found;
    }
    const std::string_view slot = text.substr(0, middle);
    if (!isSlot(slot)) found.findings.push_back(Quote("", slot) + " is not a valid slot");

    isLast = end == text.npos;
    const std::size_t begin = middle + kInPair.size();
    if (isLast) {
      end = text.size() - 1;
      // For "<street>:<" the text is now "street>:<", so begin is 9 and end is 8, and the length
      // taken below would wrap around.
      if (end < begin || text.back() != '>') {
        found.findings.push_back(Quote("cannot find ", ">"));
        return found;
      }
    }
    const std::string_view name = text.substr(begin, end - begin);
    if (name.find('#') != name.npos) {
      if (!IsTag(name)) found.findings.push_back(Quote("invalid ASR tag ", name));
      found.tags.push_back({std::string(slot), std::string(name)});
    } else {
      if (!isColumn(name)) found.findings.push_back(Quote("cannot find guest column ", name));
      found.columns.push_back({std::string(slot), std::string(name)});
    }
    // This takes the next pair's opening bracket along, so each round starts right at a slot name.
    if (!isLast) text.remove_prefix(end + kBetweenPairs.size());
  }
  return found;
}

}  // namespace tessal

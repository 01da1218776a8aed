/*
 * Checks the parser against a list of texts, each with the one line it should yield. Parse() makes
 * that line from a result: the findings or, if there are none, the columns and then the tags. Its
 * two functions know the slots "street" and "town" and two columns, one of which has a comma and
 * angle brackets in its name and must still come through whole.
 */
#include "tessal/tablectx/slot_assignments.h"

#include <gtest/gtest.h>

namespace tessal {
namespace {

// "slot=column ... | slot=tag ...", or what is wrong.
std::string Parse(std::string_view text) {
  const SlotAssignments found = ParseSlotAssignments(
      text, [](std::string_view name) { return name == "street" || name == "town"; },
      [](std::string_view name) { return name == "road" || name == "city, >old<"; });
  std::string log;
  // Cuts off the 19 characters of "szSlotAssignments: ", with which each finding begins.
  for (const std::string& finding : found.findings) log += finding.substr(19) + "; ";
  if (!found.IsValid()) return log;
  for (const auto& [slot, name] : found.columns) log += slot + "=" + name + " ";
  log += "|";
  for (const auto& [slot, name] : found.tags) log += " " + slot + "=" + name;
  return log;
}

TEST(SlotAssignmentsTest, SaysWhatIsWrong) {
  // Pairs are logged by kind, so a tag that stands first in the text comes last. Where several
  // names of a text are wrong, a finding is expected for each of them, in the order of the text.
  const struct {
    const char* text;
    const char* expected;
  } kCases[] = {
      {"<street>:<road>", "street=road |"},
      {"<street>:<road>,<town>:<map#town>", "street=road | town=map#town"},
      {"<town>:<a#b>,<town>:<road>,<street>:<road>", "town=road street=road | town=a#b"},
      {"<town>:<city, >old<>", "town=city, >old< |"},
      {"", "cannot find start '<'; "},
      {"street>:<road>", "cannot find start '<'; "},
      {"<", "cannot find separator '>:<'; "},
      {"<street>", "cannot find separator '>:<'; "},
      {"<street>,<town>:<road>", "cannot find separator '>:<'; "},
      {"<street>:<road>,<town>", "cannot find separator '>:<'; "},
      {"<street>:<road>,<", "cannot find separator '>:<'; "},
      {"<street>:<", "cannot find '>'; "},
      {"<street>:<road", "cannot find '>'; "},
      {"<street>:<road> ", "cannot find '>'; "},
      {"<lane>:<road>", "'lane' is not a valid slot; "},
      {"<>:<>", "'' is not a valid slot; cannot find guest column ''; "},
      {"<street>:<lane>", "cannot find guest column 'lane'; "},
      {"<lane>:<a#>,<town>:<lane>",
       "'lane' is not a valid slot; invalid ASR tag 'a#'; cannot find guest column 'lane'; "},
      {"<town>:<#ab>", "invalid ASR tag '#ab'; "},
      {"<town>:<a#b#c>", "invalid ASR tag 'a#b#c'; "},
      {"<town>:<a#b<c>", "invalid ASR tag 'a#b<c'; "},
      {"<town>:<#>", "invalid ASR tag '#'; "},
  };
  for (const auto& [text, expected] : kCases) EXPECT_EQ(Parse(text), expected) << text;
}

}  // namespace
}  // namespace tessal

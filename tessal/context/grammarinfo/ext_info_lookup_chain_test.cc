/*
 * Checks with two real ExtInfo objects which grammar answers for a label, and when rules can be
 * named by index.
 */
#include "tessal/context/grammarinfo/ext_info_lookup_chain.h"

#include <gtest/gtest.h>

#include "tessal/context/grammarinfo/ext_info.h"

namespace tessal {
namespace {

TEST(ExtInfoLookupChainTest, TheGrammarThatKnowsALabelAnswers) {
  const auto host = std::make_shared<ExtInfo>();
  const auto guest = std::make_shared<ExtInfo>();
  host->AddRule(5, "host rule", 1);
  host->AddName(1006, "host name");
  host->AddTag(1007, std::nullopt, {0, 70});
  guest->AddRule(5, "guest rule", 1);
  guest->AddRule(6, "hidden", 1);
  guest->AddTag(7, "hidden", {0, 7});
  guest->AddTag(8, "guest tag", {0, 8});
  // The guest's label 5 becomes 1005, and the empty entry between the two must be skipped. Guest
  // labels 6 and 7 become 1006 and 1007, which the host knows, so their "hidden" names must not
  // appear.
  const ExtInfoLookupChain chain({{host}, {}, {guest, 1000}}, true);

  EXPECT_EQ(chain.LookupRule(5).rule, "host rule");
  EXPECT_EQ(chain.LookupRule(1005).rule, "guest rule");
  EXPECT_EQ(chain.LookupRule(1005).grammar, "");
  // A name alone is an answer, and so is a user id.
  EXPECT_EQ(chain.LookupRule(1006).rule, "host name");
  EXPECT_FALSE(chain.LookupTag({}, 1007).name.has_value());
  EXPECT_EQ(chain.LookupTag({}, 1007).userId, (CtxUserId{0, 70}));
  EXPECT_EQ(chain.LookupTag({}, 1008).name, "guest tag");
  // The host does not know 8 or 999, and both lie below the guest's offset of 1000.
  EXPECT_FALSE(chain.LookupTag({}, 8).found || chain.LookupTag({}, 999).found);

  EXPECT_EQ(chain.GetRuleName(0), "host rule");
  EXPECT_FALSE(chain.GetRuleName(1).has_value());
  EXPECT_FALSE(ExtInfoLookupChain({{host}}, false).GetRuleName(0).has_value());
  EXPECT_FALSE(ExtInfoLookupChain({{}, {guest, 1000}}, true).GetRuleName(0).has_value());
}

}  // namespace
}  // namespace tessal

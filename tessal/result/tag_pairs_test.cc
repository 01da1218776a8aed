#include "tessal/result/tag_pairs.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

namespace tessal {
namespace {

// Capital letters are markers; `partners` has, below each, the place of the other one.
TEST(PairTagsTest, MarkersCloseWhatTheyEqual) {
  const struct {
    std::string_view items, strict, crossing;
  } kCases[] = {
      {"AxBByA", "5-32-0", "5-32-0"},  // one in the other
      {"AxAyAz", "2-0---", "2-0---"},  // the third one stays open
      {"AxBAyB", "------", "3-50-2"},  // across each other
      {"xAyBzA", "------", "-5---1"},  // B stays open
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.items);
    for (const TagNesting nesting : {TagNesting::Strict, TagNesting::MayCross}) {
      const std::vector<std::size_t> partners = PairTags(
          c.items.size(), nesting, [&](std::size_t i) { return c.items[i] < 'a'; },
          [&](std::size_t i, std::size_t k) { return c.items[i] == c.items[k]; });
      std::string text;
      for (const std::size_t partner : partners) {
        text += partner == kNoPartner ? '-' : static_cast<char>('0' + partner);
      }
      EXPECT_EQ(text, nesting == TagNesting::Strict ? c.strict : c.crossing);
    }
  }
}

}  // namespace
}  // namespace tessal

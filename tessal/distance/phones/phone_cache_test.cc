/*
 * Runs random adds against a small cache and keeps the latest phones of each text that fitted in a
 * map, to compare them with what Find returns.
 */
#include "tessal/distance/phones/phone_cache.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// Few slots, so that texts take them from each other all the time.
TEST(PhoneCacheTest, GivesBackWhatWasAddedLast) {
  constexpr std::size_t kEntrySize = 8;
  PhoneCache cache(5, kEntrySize, std::pmr::new_delete_resource());
  std::map<std::string, std::vector<PhoneId>> added;
  const auto countKept = [&] {
    return std::ranges::count_if(added,
                                 [&](const auto& a) { return cache.Find(a.first).has_value(); });
  };
  std::mt19937 random(testing::Seed(1));
  for (int step = 0; step < 5000; step++) {
    // Lengths run from 0 to 9; 8 and 9 leave no room for the NUL in an entry of 8 bytes.
    const std::string text(random() % (kEntrySize + 2), static_cast<char>('a' + random() % 3));
    // The step as value tells the phones of an older add from those of the latest.
    const std::vector<PhoneId> phones(random() % 6, static_cast<PhoneId>(step));
    const auto nbrKept = countKept();
    cache.Add(text, phones);
    if (text.size() < kEntrySize && !phones.empty() && phones.size() <= 4) {
      added[text] = phones;
      ASSERT_TRUE(cache.Find(text)) << text;
    } else {
      ASSERT_EQ(countKept(), nbrKept) << "what doesn't fit takes nobody's place";
    }
    for (const auto& [known, its] : added) {
      const auto found = cache.Find(known);
      // A text may have lost its slot, but when it is found it must have its latest phones.
      ASSERT_TRUE(!found || std::ranges::equal(*found, its)) << known;
    }
  }
}

}  // namespace
}  // namespace tessal

// An address book as large as real ones, for the benchmarks of tables.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <string>
#include <vector>

#include "tessal/testing/random_fst.h"

namespace tessal {

struct AddressRow {
  std::vector<std::string> street;  // one to three words
  std::string number;
  std::string town;
  std::uint32_t integer;
  std::uint64_t key;  // no two rows have the same
};

// Draws words as they occur in texts: the n-th most frequent one comes 1/n times as often as the
// first.
class FrequentWords {
 public:
  FrequentWords(std::uint32_t count, std::uint32_t seed) {
    fst::TestRandom random(seed);
    double sum = 0;
    for (std::uint32_t i = 1; i <= count; ++i) {
      std::string word;
      for (int syllables = random.Between(1, 4); syllables != 0; --syllables) {
        word += "bdfgklmnprstvz"[random() % 14];
        word += "aeiou"[random() % 5];
      }
      words_.push_back(word + "nrst"[random() % 4]);
      sums_.push_back(sum += 1.0 / i);
    }
  }
  const std::string& Draw(fst::TestRandom& random) const {
    const double at = sums_.back() * random() / std::pow(2.0, 32);
    const auto word = std::ranges::upper_bound(sums_, at) - sums_.begin();
    return words_[std::min(static_cast<std::size_t>(word), words_.size() - 1)];
  }

 private:
  std::vector<std::string> words_;
  std::vector<double> sums_;
};

inline std::vector<AddressRow> MakeAddressRows(std::uint32_t count) {
  const FrequentWords streets(30000, 1);
  const FrequentWords towns(5000, 2);
  fst::TestRandom random(3);
  std::vector<AddressRow> rows(count);
  for (std::uint32_t i = 0; i < count; ++i) {
    AddressRow& row = rows[i];
    for (int words = random.Between(1, 3); words != 0; --words) {
      row.street.push_back(streets.Draw(random));
    }
    row.number = std::to_string(1 + random() % (random() % 300 + 1));
    row.town = towns.Draw(random);
    row.integer = random() % 100000;
    // Different for all rows, and in no order.
    row.key = (std::uint64_t{random()} << 32 | i) * 0x9E3779B97F4A7C15u;
  }
  return rows;
}

}  // namespace tessal

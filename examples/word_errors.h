// How many words of a sentence were heard wrong.
#pragma once

#include <algorithm>
#include <cstddef>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

// The fewest words to put in, leave out or exchange.
inline std::size_t CountWordErrors(const std::vector<std::string>& said,
                                   const std::vector<std::string>& heard) {
  std::vector<std::size_t> row(heard.size() + 1);
  std::iota(row.begin(), row.end(), std::size_t{0});
  for (std::size_t s = 0; s < said.size(); ++s) {
    std::size_t diagonal = std::exchange(row[0], s + 1);
    for (std::size_t h = 0; h < heard.size(); ++h) {
      const std::size_t exchanged = diagonal + (said[s] == heard[h] ? 0 : 1);
      diagonal = row[h + 1];
      row[h + 1] = std::min({exchanged, row[h] + 1, diagonal + 1});
    }
  }
  return row.back();
}

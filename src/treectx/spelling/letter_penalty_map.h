// What single letters cost, where that isn't the same for all.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tessal {

class LetterPenaltyMap {
 public:
  LetterPenaltyMap() = default;
  // One penalty for each letter. DataError for what isn't UTF-8, ArgError for another number of
  // letters.
  LetterPenaltyMap(std::string_view letters, std::span<const std::uint32_t> penalties);

  std::uint32_t Find(char32_t letter, std::uint32_t otherwise) const noexcept;

 private:
  std::vector<std::pair<char32_t, std::uint32_t>> penalties_;
};

}  // namespace tessal

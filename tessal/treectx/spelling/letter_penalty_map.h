// What single letters cost, where that isn't the same for all.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string_view>

namespace tessal {

class LetterPenaltyMap {
 public:
  LetterPenaltyMap() = default;
  // One penalty for each letter; of those for the same one the last counts. DataError for what
  // isn't UTF-8, ArgError for fewer letters.
  LetterPenaltyMap(std::string_view letters, std::span<const std::uint32_t> penalties);

  std::uint32_t Find(char32_t letter, std::uint32_t otherwise) const noexcept;

 private:
  std::map<char32_t, std::uint32_t> penalties_;
};

}  // namespace tessal

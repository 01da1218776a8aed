// The words that a host has named in its answers, each with a number.
#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace tessal {

struct MatchWord {
  std::optional<std::string> text;
  std::uint32_t userId = 0xFFFFFFFF;
  // A word that names a group of others is the same only when these are: their user ids and texts,
  // in order.
  std::vector<std::pair<std::uint32_t, std::string>> group;

  friend auto operator<=>(const MatchWord&, const MatchWord&) = default;
};

class MatchWords {
 public:
  static constexpr std::uint32_t kCapacity = 10000;

  // LimitError when there are too many.
  std::uint32_t FindOrAdd(MatchWord word);
  // Null: no such word. Good until Clear().
  const MatchWord* Find(std::uint32_t number) const noexcept {
    return number < words_.size() ? words_[number] : nullptr;
  }
  std::size_t size() const noexcept { return words_.size(); }
  void Clear() noexcept {
    words_.clear();
    numbers_.clear();
  }

 private:
  std::map<MatchWord, std::uint32_t> numbers_;
  std::vector<const MatchWord*> words_;  // by number
};

}  // namespace tessal

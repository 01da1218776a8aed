// The letters that occur in a list of names.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/platform/bytes.h"

namespace tessal {

// Names are lists of letter numbers, of a byte each. The number of a letter is its place in the
// text of all letters, in the order in which they first occurred; in UTF-16, where some letters
// take two places.
using LetterNumber = std::uint8_t;
using LetterString = std::vector<LetterNumber>;

class SpellAlphabet {
 public:
  static constexpr std::size_t kMaxUnits = 255;

  SpellAlphabet() = default;
  // The stored form: the text of all letters, and a zero. DataError when it is damaged.
  explicit SpellAlphabet(std::span<const std::byte> stored);
  void Write(ByteWriter& writer) const;

  // The letters of a text; those that are new join the alphabet. DataError for a text that isn't
  // UTF-8, LimitError ("Too many letters"): then none does.
  LetterString AddText(std::string_view text);
  // Nothing when the text has other letters.
  std::optional<LetterString> Find(std::string_view text) const;
  std::optional<LetterNumber> FindLetter(char32_t letter) const noexcept;

  std::string ToUtf8(std::span<const LetterNumber> letters) const;
  LetterString ListLetters() const;

  bool empty() const noexcept { return units_.empty(); }
  // Numbers are below this.
  std::size_t size() const noexcept { return units_.size(); }
  // REQUIRES: the number of a letter. In the order of UTF-16 letters compare by OrderOf.
  char32_t GetLetter(LetterNumber number) const noexcept;
  std::uint32_t OrderOf(LetterNumber number) const noexcept;

 private:
  std::u16string units_;
};

// Takes the character with which `text` begins from it. Nothing when it begins with none.
std::optional<char32_t> TakeUtf8Character(std::string_view& text) noexcept;
// The same, but when it begins with none, a DataError tells which one it is: `what` at `place`.
char32_t TakeLetter(std::string_view& text, const char* what, std::size_t place);

}  // namespace tessal

/*
 * Converts between UTF-8 and strings of one-byte letter numbers, each the index of a letter's
 * first unit in `units_`. Text is read through TakeUtf8Character and FindLetter, which scans the
 * units, and goes back through GetLetter and Append. Once constructed, the alphabet grows only in
 * AddText and only at its end, so numbers given out earlier keep their meaning.
 */
#include "tessal/treectx/spelling/spell_alphabet.h"

#include "tessal/platform/error.h"
#include "tessal/platform/utf8.h"

namespace tessal {
namespace {

constexpr const char* kDamagedLetters = "invalid spelling tree data, letters are damaged";

constexpr bool IsHigh(char16_t unit) noexcept { return (unit & 0xFC00) == 0xD800; }
constexpr bool IsLow(char16_t unit) noexcept { return (unit & 0xFC00) == 0xDC00; }

void Append(char32_t letter, std::u16string& units) {
  if (letter < 0x10000) {
    units.push_back(static_cast<char16_t>(letter));
  } else {
    // 0xD7C0 is 0xD800 - (0x10000 >> 10), which saves subtracting 0x10000 first: 0x1F600 gives
    // 0xD7C0 + 0x7D = 0xD83D, then 0xDE00.
    units.push_back(static_cast<char16_t>(0xD7C0 + (letter >> 10)));
    units.push_back(static_cast<char16_t>(0xDC00 + (letter & 0x3FF)));
  }
}

// Each branch writes the bytes that only longer forms have, and the last byte is common to all of
// these: 0x20AC becomes E2 82 AC.
void Append(char32_t letter, std::string& text) {
  const auto add = [&](char32_t byte) { text.push_back(static_cast<char>(byte)); };
  if (letter < 0x80) return add(letter);
  if (letter < 0x800) {
    add(0xC0 | letter >> 6);
  } else {
    if (letter < 0x10000) {
      add(0xE0 | letter >> 12);
    } else {
      add(0xF0 | letter >> 18);
      add(0x80 | (letter >> 12 & 0x3F));
    }
    add(0x80 | (letter >> 6 & 0x3F));
  }
  add(0x80 | (letter & 0x3F));
}

}  // namespace

std::optional<char32_t> TakeUtf8Character(std::string_view& text) noexcept {
  const std::size_t length = text.empty() ? 0 : Utf8CharacterLength(text);
  if (length == 0) return std::nullopt;
  char32_t letter = static_cast<unsigned char>(text[0]);
  // Clears the length marks of the first byte: for length 3 the mask is 0x0F, and 0xE2 leaves 2.
  if (length > 1) letter &= 0x7Fu >> length;
  for (std::size_t i = 1; i < length; ++i) {
    letter = letter << 6 | (static_cast<unsigned char>(text[i]) & 0x3F);
  }
  text.remove_prefix(length);
  return letter;
}

char32_t TakeLetter(std::string_view& text, const char* what, std::size_t place) {
  if (const std::optional<char32_t> letter = TakeUtf8Character(text)) return *letter;
  const int byte = text.empty() ? 0 : static_cast<unsigned char>(text[0]);
  throw DataError(std::string(what) + ": byte " + std::to_string(byte) + " at " +
                  std::to_string(place));
}

SpellAlphabet::SpellAlphabet(std::span<const std::byte> stored) {
  ByteReader reader(stored, kDamagedLetters);
  reader.Check(stored.size() % 2 == 0);
  while (const std::uint16_t unit = reader.U16()) units_.push_back(unit);
  reader.Check(units_.size() <= kMaxUnits);
  for (std::size_t i = 0; i < units_.size(); ++i) {
    if (IsHigh(units_[i])) ++i;
    // A unit must be low exactly when the one before it is high. A high unit at the very end moves
    // `i` to the size and fails the first test.
    reader.Check(i < units_.size() && IsLow(units_[i]) == (i > 0 && IsHigh(units_[i - 1])));
  }
  // A letter with two numbers would have no place in the order of names.
  for (const LetterNumber letter : ListLetters()) {
    // FindLetter returns the first match, so a repeated letter comes back with a smaller number
    // than its own.
    reader.Check(FindLetter(GetLetter(letter)) == letter);
  }
}

void SpellAlphabet::Write(ByteWriter& writer) const {
  for (const char16_t unit : units_) writer.U16(unit);
  // Zero can end the text because neither the constructor nor AddText lets it into `units_`.
  writer.U16(0);
}

LetterString SpellAlphabet::AddText(std::string_view text) {
  const std::size_t nbrKnown = units_.size();
  LetterString letters;
  while (!text.empty()) {
    const std::optional<char32_t> letter = TakeUtf8Character(text);
    std::optional<LetterNumber> number = letter ? FindLetter(*letter) : std::nullopt;
    if (!number && letter && *letter != 0) {
      number = static_cast<LetterNumber>(units_.size());
      Append(*letter, units_);
    }
    // With 255 units a new letter would get number 255, but leaves 256 units and is refused. So
    // numbers stay below 255 and fit their byte.
    if (!number || units_.size() > kMaxUnits) {
      units_.resize(nbrKnown);
      // A number here means that the letter itself was valid, so the size is what failed.
      if (number) throw LimitError("Too many letters");
      throw DataError("Name is no valid UTF-8");
    }
    letters.push_back(*number);
  }
  return letters;
}

std::optional<LetterString> SpellAlphabet::Find(std::string_view text) const {
  LetterString letters;
  while (!text.empty()) {
    const std::optional<char32_t> letter = TakeUtf8Character(text);
    const std::optional<LetterNumber> number = letter ? FindLetter(*letter) : std::nullopt;
    if (!number) return std::nullopt;
    letters.push_back(*number);
  }
  return letters;
}

std::optional<LetterNumber> SpellAlphabet::FindLetter(char32_t letter) const noexcept {
  // Low units are stepped over, as their indices are no letter numbers.
  for (std::size_t i = 0; i < units_.size(); i += IsHigh(units_[i]) ? 2 : 1) {
    const auto number = static_cast<LetterNumber>(i);
    if (GetLetter(number) == letter) return number;
  }
  return std::nullopt;
}

char32_t SpellAlphabet::GetLetter(LetterNumber number) const noexcept {
  const char32_t unit = units_[number];
  if (!IsHigh(units_[number])) return unit;
  // Undoes Append: 0xD83D and 0xDE00 give 0x10000 + (0xF400 | 0x200) = 0x1F600.
  return 0x10000 + ((unit & 0x3FF) << 10 | (units_[number + 1u] & 0x3FFu));
}

std::uint32_t SpellAlphabet::OrderOf(LetterNumber number) const noexcept {
  const std::uint32_t unit = units_[number];
  // The first unit decides, the second only between pairs that begin alike. So 0x1F600, which
  // begins with 0xD83D, comes before 0xFF5E, though its code point is higher.
  return unit << 16 | (IsHigh(units_[number]) ? units_[number + 1u] : 0u);
}

std::string SpellAlphabet::ToUtf8(std::span<const LetterNumber> letters) const {
  std::string text;
  for (const LetterNumber number : letters) Append(GetLetter(number), text);
  return text;
}

LetterString SpellAlphabet::ListLetters() const {
  LetterString letters;
  for (std::size_t i = 0; i < units_.size(); i += IsHigh(units_[i]) ? 2 : 1) {
    letters.push_back(static_cast<LetterNumber>(i));
  }
  return letters;
}

}  // namespace tessal

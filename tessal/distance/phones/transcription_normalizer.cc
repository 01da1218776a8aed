#include "tessal/distance/phones/transcription_normalizer.h"

#include <algorithm>

namespace tessal {
namespace {

constexpr std::string_view kVowels = "iyuIYUeo$EO^@aA";

bool IsPrintableAscii(char c) { return c >= 32 && c < 127; }

// A mark is "'" and the character behind it: a space, or the digit or letter of a special mark,
// behind which stands the space.
std::size_t MarkLength(std::string_view mark) {
  return mark.starts_with("'2") || mark.starts_with("'F") || mark.starts_with("'K") ? 3 : 2;
}

// Of marks that follow each other directly the last one stays.
void DropRepeatedMarks(std::pmr::string& text) {
  std::size_t mark = text.find('\'');
  while (mark != text.npos) {
    if (mark + 2 < text.size() && text[mark + 2] == '\'') {
      text.erase(mark, 2);
    } else {
      mark = text.find('\'', mark + 1);
    }
  }
}

void MoveStressMarks(std::pmr::string& text) {
  DropRepeatedMarks(text);
  for (std::size_t mark = text.find('\''); mark != text.npos; mark = text.find('\'', mark + 1)) {
    const std::size_t vowel = text.find_first_of(kVowels, mark + 1);
    if (vowel == text.npos) {
      text.erase(mark, 2);
      continue;
    }
    const std::size_t length = MarkLength(std::string_view(text).substr(mark));
    if (vowel <= mark + length) continue;
    if (length == 2 && text[vowel - 2] == '\'') {  // the vowel has a mark already
      text.erase(mark, 2);
      continue;
    }
    std::rotate(text.begin() + static_cast<std::ptrdiff_t>(mark),
                text.begin() + static_cast<std::ptrdiff_t>(mark + length),
                text.begin() + static_cast<std::ptrdiff_t>(vowel));
  }
}

}  // namespace

TranscriptionNormalizer::TranscriptionNormalizer(MemoryResource* resource) : tokens_(resource) {
  for (const std::string_view mark : {"'", "'2", "'F", "'K", "#", "\""}) AddToken(mark);
}

void TranscriptionNormalizer::AddToken(std::string_view token) {
  tokens_.insert(token);
  longest_ = std::max(longest_, token.size());
}

std::string_view TranscriptionNormalizer::NextToken(std::string_view text) const {
  for (std::size_t length = std::min(longest_, text.size()); length > 0; length--) {
    const std::string_view token = text.substr(0, length);
    if (tokens_.contains(token)) return token;
  }
  return {};
}

bool TranscriptionNormalizer::Normalize(std::string_view text, std::pmr::string& out) const {
  if (!std::all_of(text.begin(), text.end(), IsPrintableAscii)) return false;

  // The tokens are written behind the text without its spaces, which is then cut off.
  out.assign(text);
  std::erase(out, ' ');
  const std::size_t length = out.size();
  if (length == 0) {
    out = " ";
    return true;
  }
  out.reserve(3 * length);  // so that the tokens stay where they are
  for (std::string_view rest(out.data(), length); !rest.empty();) {
    const std::string_view token = NextToken(rest);
    if (token.empty()) return false;
    out.append(token);
    out.push_back(' ');
    rest.remove_prefix(token.size());
  }
  out.erase(0, length);
  MoveStressMarks(out);
  return true;
}

}  // namespace tessal

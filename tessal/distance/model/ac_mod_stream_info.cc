/*
 * Turns three sections of a model's stream into text: an identity, an array of 32-bit version
 * numbers, and strings laid end to end. All three are fetched first, so a missing one throws
 * before any text is made. The numbers serve twice, as the dotted version and as the count of
 * strings to join. Besides the texts, a description gets one read-only parameter, the cache size.
 */
#include "tessal/distance/model/ac_mod_stream_info.h"

#include <algorithm>
#include <charconv>

#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/distance/phones/transcription_converter.h"
#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

namespace id = ac_mod_sections;
constexpr StreamVersion kSectionVersion = 0x10000;

Buffer Fetch(const BlockStreamReader& stream, SectionId section, const char* whenAbsent) {
  std::optional<Buffer> bytes = stream.FetchSection(section, 0, kSectionVersion);
  if (!bytes) throw DataError(whenAbsent);
  return std::move(*bytes);
}

// The text up to its NUL, or to the end of the section.
std::pmr::string TextOf(const Buffer& section, MemoryResource* resource) {
  const auto text = section.as<char>();
  return std::pmr::string(text.begin(), std::ranges::find(text, '\0'), resource);
}

// 3, 0, 1 gives "3.0.1".
std::pmr::string VersionText(std::span<const std::uint32_t> numbers, MemoryResource* resource) {
  std::pmr::string text(resource);
  for (const std::uint32_t number : numbers) {
    // Ten digits hold the largest number, 4294967295. to_chars writes no NUL, hence the length
    // taken from `end`.
    char digits[10];
    char* const end = std::to_chars(digits, digits + sizeof digits, number).ptr;
    if (!text.empty()) text += '.';
    text.append(digits, static_cast<std::size_t>(end - digits));
  }
  return text;
}

}  // namespace

AcModLanguageInfo ReadLanguageInfo(const BlockStreamReader& stream, MemoryResource* resource) {
  constexpr const char* kInvalidLanguage = "Invalid language file";
  const Buffer identity = Fetch(stream, id::kIdentity, kInvalidLanguage);
  const Buffer versions =
      Fetch(stream, id::kPhonemeVersion, "Invalid language file, no phoneme version info");
  Buffer infoStrings = Fetch(stream, id::kInfoStrings, kInvalidLanguage);

  // There are as many strings as version numbers; they become one text.
  const auto numbers = versions.as<std::uint32_t>();
  const auto text = infoStrings.as<char>();
  auto end = text.begin();
  // Joins in place, which is why infoStrings is not const. With 3 numbers the first 2 NULs become
  // bars, so "English\0US\0car" gives "English|US|car"; with 1 number nothing is joined and TextOf
  // stops after "English".
  for (std::size_t i = 1; i < numbers.size(); i++) {
    end = std::find(end, text.end(), '\0');
    if (end == text.end()) break;
    *end = '|';
  }
  return {TextOf(infoStrings, resource), TextOf(identity, resource), std::pmr::string(resource),
          VersionText(numbers, resource)};
}

void AcModStreamInfo::AddParams(ParamDB& params) const {
  params.AddPublicReadOnlyParam(TRANSCONV_PARAM_CACHESIZE, 64000);
}

}  // namespace tessal

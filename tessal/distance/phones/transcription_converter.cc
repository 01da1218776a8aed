#include "tessal/distance/phones/transcription_converter.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNoPhoneAlphabet = 0x7de65041;
constexpr ParamValue kEntrySizeLimit = 0x10000;

// The first `count` fields of a table; none when the model doesn't have it.
std::span<const char> Fields(std::span<const char> table, std::size_t count, std::size_t width) {
  return table.first(std::min(table.size(), count * width));
}

// Calls `use` for each token of `text`: what stands between spaces.
template <class Use>
void ForEachToken(std::string_view text, Use&& use) {
  while (!text.empty()) {
    const std::string_view token = text.substr(0, text.find(' '));
    if (!token.empty()) use(token);
    text.remove_prefix(std::min(text.size(), token.size() + 1));
  }
}

// Splits `text` at "_" or "__" and writes the parts, with a NUL between them. A part shows by "#"
// at its ends that a word boundary is there. A text without "_" stays as it is.
// Returns the number of parts.
std::size_t SplitParts(std::string_view text, std::pmr::string& parts) {
  parts.clear();
  if (text.find('_') == text.npos) {
    parts = text;
    return 1;
  }
  const auto put = [&parts](char c) {
    if (c != '#' || !parts.ends_with('#')) parts.push_back(c);
  };
  std::size_t count = 1;
  put('#');
  text.remove_prefix(std::min(text.size(), text.find_first_not_of("# ")));
  for (std::size_t i = 0; i < text.size(); i++) {
    if (text[i] != '_') {
      put(text[i]);
      continue;
    }
    put('#');
    put('\0');
    put('#');
    count++;
    if (i + 1 < text.size() && text[i + 1] == '_') i++;
  }
  return count;
}

}  // namespace

TranscriptionConverter::TranscriptionConverter(const AcModPhonemeSet& phonemes,
                                               const TranscriptionSettings& settings,
                                               MemoryResource* resource)
    : settings_(settings),
      resource_(resource),
      rules_(Fields(phonemes.rules, 2 * std::size_t{phonemes.nbrRules}, phonemes.ruleWidth),
             phonemes.ruleWidth, resource),
      symbols_(resource),
      symbolWidth_(phonemes.symbolWidth),
      normalizer_(resource),
      work_(resource) {
  if (!phonemes.hasRules || !phonemes.hasSymbols || symbolWidth_ == 0) return;

  symbols_.reserve(phonemes.nbrSymbols);
  const auto symbols = Fields(phonemes.symbols, phonemes.nbrSymbols, symbolWidth_);
  for (std::size_t i = 0; i < symbols.size() / symbolWidth_; i++) {
    const std::string_view field(symbols.data() + i * symbolWidth_, symbolWidth_);
    const std::string_view symbol = field.substr(0, field.find('\0'));
    if (symbol.empty()) continue;
    symbols_.try_emplace(symbol, static_cast<PhoneId>(i));
    normalizer_.AddToken(symbol);
  }
  // Texts may also use tokens that only the rules know. Not what begins with a stress mark, though:
  // in texts marks are tokens of their own until a rule joins them to a vowel.
  for (std::size_t i = 0; i < rules_.size(); i++) {
    ForEachToken(rules_.Pattern(i), [this](std::string_view token) {
      if (!token.starts_with('\'')) normalizer_.AddToken(token);
    });
  }

  work_.text = " # # ";
  try {
    if (RewriteAndSplit(work_) && !work_.phones.empty()) boundaryPhone_ = work_.phones.front();
  } catch (const LimitError&) {
    throw DataError("Invalid language file");
  }
}

TranscriptionUnits TranscriptionConverter::FetchUnits(std::string_view text) {
  if (symbols_.empty()) throw InternalError(kNoPhoneAlphabet);
  text = text.substr(0, text.find('\0'));
  if (!cache_) RebuildCache();
  if (settings_.cacheSize != 0) return Convert(text, work_);
  WorkContext work(resource_);  // without a cache, no memory is to be kept
  return Convert(text, work);
}

TranscriptionUnits TranscriptionConverter::Convert(std::string_view text, WorkContext& work) {
  const std::size_t nbrParts = SplitParts(text, work.parts);
  PhoneList direct(resource_);
  PhoneList separated(resource_);
  std::string_view rest = work.parts;
  for (std::size_t i = 0; i < nbrParts; i++) {
    const std::string_view part = rest.substr(0, rest.find('\0'));
    rest.remove_prefix(std::min(rest.size(), part.size() + 1));
    const auto phones = ConvertPart(part, work);
    if (!phones) return TranscriptionUnits(resource_);
    AppendPhones(direct, *phones, std::nullopt);
    if (nbrParts > 1) AppendPhones(separated, *phones, boundaryPhone_);
  }

  TranscriptionUnits units(resource_);
  units.reserve(2);
  if (separated == direct) separated.clear();
  if (!direct.empty()) units.push_back(std::move(direct));
  if (!separated.empty()) units.push_back(std::move(separated));
  return units;
}

std::optional<std::span<const PhoneId>> TranscriptionConverter::ConvertPart(std::string_view part,
                                                                            WorkContext& work) {
  if (cache_) {
    if (const auto cached = cache_->Find(part)) return cached;
  }
  if (!normalizer_.Normalize(part, work.text) || !RewriteAndSplit(work)) return std::nullopt;
  if (cache_) cache_->Add(part, work.phones);
  return work.phones;
}

bool TranscriptionConverter::RewriteAndSplit(WorkContext& work) {
  rules_.Apply(work.text);
  work.phones.clear();
  // What stands behind the last space is no token.
  std::string_view text = work.text;
  text = text.substr(0, text.rfind(' ') + 1);
  bool known = true;
  ForEachToken(text, [&](std::string_view token) {
    if (const auto phone = FindPhone(token)) {
      work.phones.push_back(*phone);
    } else if (!token.starts_with('"')) {
      known = false;
    }
  });
  return known;
}

std::optional<PhoneId> TranscriptionConverter::FindPhone(std::string_view token) const {
  // As the alphabet's symbols, tokens have symbolWidth_ characters that count.
  auto found = symbols_.find(token.substr(0, symbolWidth_));
  if (found == symbols_.end() && token.starts_with('\'')) {
    found = symbols_.find(token.substr(1, symbolWidth_));
  }
  if (found == symbols_.end()) return std::nullopt;
  return found->second;
}

void TranscriptionConverter::AppendPhones(PhoneList& list, std::span<const PhoneId> phones,
                                          std::optional<PhoneId> separator) const {
  if (list.empty()) separator.reset();
  const std::size_t used = list.size() + (separator ? 1 : 0);
  const std::size_t most = settings_.maxPhones;
  if (most != 0 && used + phones.size() > most) {
    if (used >= most) return;
    phones = phones.first(most - used);
  }
  if (separator) list.push_back(*separator);
  list.insert(list.end(), phones.begin(), phones.end());
}

std::optional<PhoneCache> TranscriptionConverter::MakeCache() const {
  const std::size_t cacheSize = settings_.cacheSize;
  const std::size_t entrySize = settings_.maxStringSize;
  if (cacheSize == 0) return std::nullopt;
  if (entrySize >= kEntrySizeLimit) {
    throw LimitError("Exceeding the limit for cache maxStringSize!");
  }
  if (entrySize == 0 || cacheSize / 2 < entrySize) return std::nullopt;
  return PhoneCache(cacheSize / 2 / entrySize, entrySize, resource_);
}

}  // namespace tessal

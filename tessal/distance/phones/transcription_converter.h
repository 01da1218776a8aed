// From phonetic text to phone lists.
//
// A pronunciation such as "'hal#o:_Ja" consists of phone symbols, stress marks, "#" between words
// and "_" between the parts of a compound. Each part goes through the same steps:
//
//   tokens        "h ' a l "      symbols apart from each other, stress marks before their vowels
//   rewritten     " h a1 l "      by the model's rules, which know its finer points
//   phones        {7, 12, 9}      indexes of the symbols in the model's phone alphabet
//
// Parts come back again and again, so the phones of the latest ones are kept in a cache.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "tessal/distance/phones/phone_cache.h"
#include "tessal/distance/phones/phoneme_set.h"
#include "tessal/distance/phones/rewrite_rules.h"
#include "tessal/distance/phones/transcription.h"
#include "tessal/distance/phones/transcription_normalizer.h"
#include "tessal/platform/param_db.h"

namespace tessal {

inline constexpr ParamId TRANSCONV_PARAM_CACHESIZE = 0x33a14f52;      // bytes; 0: no cache
inline constexpr ParamId TRANSCONV_PARAM_MAXSTRINGSIZE = 0x33ae7996;  // bytes of a cached part
inline constexpr ParamId TRANSCONV_PRIVPARAM_MAXPHONES = 0x5e47322a;  // of a list; 0: no limit

// The values of these parameters.
struct TranscriptionSettings {
  ParamValue cacheSize = 64000;
  ParamValue maxStringSize = 20;
  ParamValue maxPhones = 0;
};

// For one thread at a time.
class TranscriptionConverter {
 public:
  // The texts of `phonemes` and the settings must outlive the converter; it reads the settings at
  // each conversion. Throws a DataError when a rule could never come to an end. A model without a
  // table of rules or of symbols has a converter too, but one that can't convert.
  TranscriptionConverter(const AcModPhonemeSet& phonemes, const TranscriptionSettings& settings,
                         MemoryResource* resource);
  TranscriptionConverter(const TranscriptionConverter&) = delete;
  TranscriptionConverter& operator=(const TranscriptionConverter&) = delete;

  // The phone lists of a text, one or two: the parts joined directly, and joined with the phone of
  // "#" between them. None when the text has a character or a phone that the model doesn't know.
  // Throws an InternalError (0x7de65041) when the model has no table of rules or of symbols.
  TranscriptionUnits FetchUnits(std::string_view text);

  // The cache keeps its size until one of these is called. Rebuilding throws a LimitError when
  // maxStringSize is too large, and leaves the cache as it was; a cache that was dropped is built
  // by the next conversion.
  void RebuildCache() { cache_ = MakeCache(); }
  void DropCache() noexcept { cache_.reset(); }

 private:
  // Buffers of a conversion, kept from one to the next.
  struct WorkContext {
    explicit WorkContext(MemoryResource* resource)
        : parts(resource), text(resource), phones(resource) {}
    std::pmr::string parts;
    std::pmr::string text;
    std::pmr::vector<PhoneId> phones;
  };
  using PhoneList = std::pmr::vector<PhoneId>;

  TranscriptionUnits Convert(std::string_view text, WorkContext& work);
  // The phones of one part, good until the next call; nothing when it can't be converted.
  std::optional<std::span<const PhoneId>> ConvertPart(std::string_view part, WorkContext& work);
  // From tokens in `work.text` to `work.phones`. False when there is an unknown one.
  bool RewriteAndSplit(WorkContext& work);
  std::optional<PhoneId> FindPhone(std::string_view token) const;
  void AppendPhones(PhoneList& list, std::span<const PhoneId> phones,
                    std::optional<PhoneId> separator) const;
  std::optional<PhoneCache> MakeCache() const;

  const TranscriptionSettings& settings_;
  MemoryResource* resource_;
  RewriteRules rules_;
  std::pmr::unordered_map<std::string_view, PhoneId> symbols_;
  std::size_t symbolWidth_;
  TranscriptionNormalizer normalizer_;
  std::optional<PhoneId> boundaryPhone_;  // of "#"
  std::optional<PhoneCache> cache_;
  WorkContext work_;
};

}  // namespace tessal

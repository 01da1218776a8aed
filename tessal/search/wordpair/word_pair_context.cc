#include "tessal/search/wordpair/word_pair_context.h"

#include <algorithm>
#include <utility>

#include "tessal/context/fst_context.h"

namespace tessal {
namespace {

constexpr bool IsShort(ParamValue value) { return value <= 0x7FFF; }

}  // namespace

WordPairContext::WordPairContext(Ref<AcMod> model, ParamValue maxNBest)
    : Context(std::move(model), WordStrings()), maxNBest_(maxNBest) {
  params_.SetFactoryParam(ZR_CTX_PARAM_MAXNBEST, maxNBest);
  params_.AddPublicParam(kMaxSearchMs, 0, IsShort);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_ALIGNMENT, 0, ParameterCheck_Boolean);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::NBest),
                          IsResultType);
}

void WordPairContext::AddWord(Word word) {
  entries_.push_back(std::move(word));
  isEnabled_.push_back(true);
  ++nbrChanges_;
}

void WordPairContext::Clear() noexcept {
  entries_.clear();
  isEnabled_.clear();
  ++nbrChanges_;
}

void WordPairContext::SetEnabled(std::uint32_t word, bool isEnabled) {
  isEnabled_[word] = isEnabled;
  ++nbrChanges_;
}

// As a word is followed separately behind each other one, its units count as often. With room for
// all of them, the beam needn't be narrowed: a sentence that falls behind for a while may still be
// the one that was said, or the only one that ends in time.
ParamValue WordPairContext::ComputeMaxActive() {
  std::uint64_t nbrWords = 0;
  std::uint64_t nbrPairs = 0;
  std::uint64_t mostFollowers = 0;
  std::uint64_t nbrUnits = 0;
  const auto countUnits = [&](std::uint32_t word) {
    for (const std::vector<UnitId>& units : entries_[word].pronunciations) nbrUnits += units.size();
  };
  for (std::uint32_t word = 0; word < entries_.size(); ++word) {
    if (!isEnabled_[word]) continue;
    if (word == 0) countUnits(word);  // utterances begin with it
    std::uint64_t nbrFollowers = 0;
    for (const std::uint32_t follower : entries_[word].followers) {
      if (!IsEnabled(follower)) continue;
      ++nbrFollowers;
      countUnits(follower);
    }
    ++nbrWords;
    nbrPairs += nbrFollowers;
    mostFollowers = std::max(mostFollowers, nbrFollowers);
  }
  const std::uint64_t value =
      nbrWords == 0
          ? std::max<std::uint64_t>(150, 50 * std::uint64_t{maxNBest_})
          : std::max({std::uint64_t{100}, nbrUnits, 6 * mostFollowers, 50 * nbrPairs / nbrWords,
                      2 * (25 * std::uint64_t{maxNBest_} + nbrWords)});
  return static_cast<ParamValue>(std::min<std::uint64_t>(value, 10000));
}

}  // namespace tessal

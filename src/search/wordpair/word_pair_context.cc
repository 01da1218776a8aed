/*
 * Keeps a grammar of words and their allowed followers, and derives from it how many paths a
 * search should keep. `entries_` and `isEnabled_` run in parallel, and followers are indexes into
 * them. Each method that changes the words also raises `nbrChanges_`.
 */
#include "search/wordpair/word_pair_context.h"

#include <algorithm>
#include <utility>

#include "context/fst_context.h"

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

// REQUIRES: `word` is the index of an added word. Setting the same state again counts as a change,
// too.
void WordPairContext::SetEnabled(std::uint32_t word, bool isEnabled) {
  isEnabled_[word] = isEnabled;
  ++nbrChanges_;
}

ParamValue WordPairContext::ComputeMaxActive() {
  std::uint64_t nbrWords = 0;
  std::uint64_t nbrPairs = 0;
  std::uint64_t mostFollowers = 0;
  for (std::uint32_t word = 0; word < entries_.size(); ++word) {
    if (!isEnabled_[word]) continue;
    const auto nbrFollowers = static_cast<std::uint64_t>(std::ranges::count_if(
        entries_[word].followers, [&](std::uint32_t follower) { return IsEnabled(follower); }));
    ++nbrWords;
    nbrPairs += nbrFollowers;
    mostFollowers = std::max(mostFollowers, nbrFollowers);
  }
  // The largest of several needs, at most 10000. With an n-best of 10 and three enabled words that
  // have 3, 1 and 0 enabled followers, these are 100, 18, 66 and 506, so 506. Without enabled
  // words there is no average to divide for, and 10 gives 500.
  const std::uint64_t value =
      nbrWords == 0 ? std::max<std::uint64_t>(150, 50 * std::uint64_t{maxNBest_})
                    : std::max({std::uint64_t{100}, 6 * mostFollowers, 50 * nbrPairs / nbrWords,
                                2 * (25 * std::uint64_t{maxNBest_} + nbrWords)});
  return static_cast<ParamValue>(std::min<std::uint64_t>(value, 10000));
}

}  // namespace tessal

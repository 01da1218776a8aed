// A small grammar that is made while the engine runs: words, and for each of them those that may
// follow it.
//
// Second searches run on such grammars, and so do forced alignments (alignment_context.h).
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/context/context.h"
#include "tessal/distance/phones/phonetic_tree.h"

namespace tessal {

class WordPairContext final : public Context {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_WORDPAIR;

  // What a word is, ORed.
  static constexpr std::uint32_t kBeginsUtterance = 1;
  static constexpr std::uint32_t kEndsUtterance = 2;  // a sentence is complete in it
  static constexpr std::uint32_t kIsShown = 128;      // in results

  struct Word {
    std::uint32_t id;  // in results
    std::uint32_t flags = 0;
    std::int32_t penalty = 0;                         // added when the word is entered
    std::vector<std::vector<UnitId>> pronunciations;  // none of them empty
    std::vector<std::uint32_t> followers;             // words, by their index
  };

  // `maxNBest`: the factory setting of ZR_CTX_PARAM_MAXNBEST.
  WordPairContext(Ref<AcMod> model, ParamValue maxNBest);

  // Utterances begin with the first word. Its index is the number of words before it. Followers may
  // be added later, but before the first search.
  void AddWord(Word word);
  // Forgets all words. REQUIRES: nobody searches.
  void Clear() noexcept;
  const std::vector<Word>& words() const noexcept { return entries_; }

  // Words are enabled until somebody switches them off. Searches notice it when they start.
  void SetEnabled(std::uint32_t word, bool isEnabled);
  bool IsEnabled(std::uint32_t word) const noexcept { return isEnabled_[word]; }
  // Grows with every change.
  std::uint32_t CountChanges() const noexcept { return nbrChanges_; }

  // Keeps what the words were taken from as it is, as long as this context lives.
  void SetLease(Ref<RefCounted> lease) noexcept { lease_ = std::move(lease); }

  std::uint32_t GetKind() const override { return CTXKIND_WORDPAIR; }

 private:
  ParamValue ComputeMaxActive() override;
  void* QueryInterfaceById(InterfaceId id) override { return id == kInterfaceId ? this : nullptr; }

  ParamValue maxNBest_;
  std::vector<Word> entries_;
  std::vector<bool> isEnabled_;
  std::uint32_t nbrChanges_ = 0;
  Ref<RefCounted> lease_;
};

}  // namespace tessal

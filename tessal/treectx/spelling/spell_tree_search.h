// Finds the names that fit spelled letters best, also when letters were misheard, left out, said
// twice, or not said yet. How it works is told in spell_expansion.h.
//
// The letters are heard by a grammar of their own:
//
//     const auto letters = NewRef<LexTreeContext>(
//         model, LexTreeSpec{.grammar = "spelling", .rule = "letters", .isLoop = true});
//     const TranscriptionItem item{TranscriptionType::Text, "El", {}};
//     const LexTreeWord letter{.text = "L", .items = {&item, 1}};
//     letters->AddWords({"spelling", "letters"}, {&letter, 1});  // and so on
//     recognizer.AddCtx(NewRef<WrappedLexTreeContext>(letters));
//
// Names are kept in a tree:
//
//     const auto tree = NewRef<SpellTree>(32u);  // ids have 32 bits
//     tree->AddStrings(names, ids);
//     SpellTreeSearch search;
//     search.SetSpellTree(tree);
//
// and for each utterance, with the SpelledLettersResult of that grammar:
//
//     search.Reset();
//     search.AddSpelledLetters(result.BorrowSegments(), result.GetScale());
//     const auto best = search.FetchResults(false, true, 3);
//
// Of two people with the same name, the results have one. SpellTree::FindPartialName() tells both.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/platform/config.h"
#include "tessal/treectx/spelling/letter_penalty_map.h"
#include "tessal/treectx/spelling/letters.h"
#include "tessal/treectx/spelling/spell_expansion.h"
#include "tessal/treectx/spelling/spell_tree.h"

namespace tessal {

inline constexpr std::uint32_t SPELLTREESEARCH_STATE_UNBOUND = 0x3394aab5;
inline constexpr std::uint32_t SPELLTREESEARCH_STATE_READY = 0x3394aada;
inline constexpr std::uint32_t SPELLTREESEARCH_STATE_SEARCHING = 0x41a12187;

// How many places in the tree are kept: a tenth of it, and 100 at least. 0: as many as make sense,
// for the widest search. 10000: with 1000 one in fifty names gets lost that have two mistakes.
inline constexpr ParamId kSpellSearchSize = 0x1792183c;
// What a letter costs that is said and isn't in the name, and one of the name that isn't said.
inline constexpr ParamId kSpellInsertionPenalty = 0x1792183d;
inline constexpr ParamId kSpellDeletionPenalty = 0x1792183e;

struct SpellTreeSearchResult {
  std::optional<std::string> text;  // when it was asked for
  CtxUserId id;
  // Of partial names only: whether the text ends where names go on differently, and how many names
  // begin so.
  bool isCutShort = false;
  std::uint32_t nbrNames = 0;
  // For each letter that was said, beyond what is lost with any name.
  std::int16_t normalizedScore = 0;
  std::uint32_t score = 0;       // less is better
  std::uint32_t nbrLetters = 0;  // of the name, that fit what was said
};

// Parameters and penalties are set before a tree is. A tree can't be changed as long as a search
// has it. Calls that the state doesn't allow are refused with a StateError.
class SpellTreeSearch final : public ConfigObject {
 public:
  struct Candidate {
    std::uint32_t cost;
    std::string_view letter;  // its first character counts
  };
  using Position = std::vector<Candidate>;

  SpellTreeSearch();
  ~SpellTreeSearch() override;
  SpellTreeSearch(const SpellTreeSearch&) = delete;
  SpellTreeSearch& operator=(const SpellTreeSearch&) = delete;

  std::uint32_t GetState() const noexcept { return state_; }

  void SetDeletionPenalties(std::string_view letters, std::span<const std::uint32_t> penalties);
  void SetInsertionPenalties(std::string_view letters, std::span<const std::uint32_t> penalties);

  // ArgError ("hSpellTree") for a tree without letters, StateError for one that another search has.
  void SetSpellTree(Ref<SpellTree> tree);
  void ReleaseSpellTree();

  // Forgets all letters.
  void Reset();
  // Names must begin with the prefix, and what is said goes on behind it. False when there are
  // none: then it is as if nothing had been said.
  bool StartFromPrefix(std::string_view prefix);
  // Results may be fetched at any time; letters that are added afterwards go on from those before.
  // DataError for a letter that isn't UTF-8. When a position can't be added, those before it are.
  void AddLetterHypotheses(std::span<const Position> positions);
  // The same for what a recogniser has heard. Of its letters, too, the first character counts: the
  // grammar must write them as names do, "4" and not "four".
  void AddSpelledLetters(std::span<const LetterSegment> segments, LetterScale scale);

  // The best names, or the best beginnings of names (`isPartial`, ArgError without texts), the best
  // one first.
  std::vector<SpellTreeSearchResult> FetchResults(bool isPartial, bool withText,
                                                  std::size_t maxResults);

 private:
  struct Found {
    SpellHypothesis best;
    std::uint32_t textLength;
  };

  void CheckCanModifyParam(ParamId) const override { CheckIsBound(false); }
  void CheckIsBound(bool isBound) const;
  void AddPosition(std::span<const Candidate> candidates);
  void EndStep();
  std::vector<SpellHypothesis> Expand() const;
  std::vector<Found> CollectNames() const;
  std::vector<Found> CollectPartialNames() const;
  SpellTreeSearchResult MakeResult(const Found& found, bool isPartial, bool withText) const;

  LetterPenaltyMap deletionPenalties_, insertionPenalties_;
  std::uint32_t state_ = SPELLTREESEARCH_STATE_UNBOUND;

  // --- of the tree ---
  Ref<SpellTree> tree_;
  std::size_t maxHypotheses_ = 0;
  std::uint32_t beam_ = 0;
  std::uint32_t stepSize_ = 0;
  std::vector<std::uint32_t> deletions_;  // by letter
  std::vector<std::uint32_t> band_;

  // --- of what was said ---
  std::uint32_t nbrDone_ = 0;  // positions before those of `step_`
  SpellStep step_;
  std::uint64_t baseCost_ = 0;  // what is lost with any name
  bool hasLetters_ = false;
  std::vector<SpellHypothesis> start_;  // before the step
  std::vector<SpellHypothesis> found_;  // behind all letters, once somebody asked
};

}  // namespace tessal

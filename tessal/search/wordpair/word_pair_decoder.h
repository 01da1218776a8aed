// The search of word pairs.
//
// It differs from the search of FST grammars in what it remembers: a word is followed separately
// for each word before it, so that the best sentences come out exactly. And the beam isn't fixed:
// it moves so that the number of live slots stays near a target.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/search/decoder_base.h"
#include "tessal/search/frame_scores.h"
#include "tessal/search/history_n_best.h"
#include "tessal/search/word_history.h"
#include "tessal/search/wordpair/word_pair_context.h"

namespace tessal {

// Keeps the number of live slots near a target.
class BeamControl {
 public:
  void Start(std::int32_t most, std::uint32_t target) noexcept;
  // Before a frame. `nbrActive`: slots that live after the last one.
  void Adapt(std::uint32_t nbrActive, std::uint32_t nbrFramesDone) noexcept;
  std::int32_t beam() const noexcept { return beam_; }

 private:
  static constexpr std::size_t kFrames = 5;

  std::int32_t most_ = 0;
  std::int32_t beam_ = 0;
  std::uint32_t target_ = 0;
  bool isAdapting_ = false;
  // Of the latest frames: how many slots a beam gives.
  std::uint64_t products_[kFrames] = {};
  std::uint64_t squares_[kFrames] = {};
  std::size_t next_ = 0;
};

// May be kept and started again; several may search the same context.
class WordPairDP final : public DecoderBase {
 public:
  // REQUIRES: a WordPairContext.
  explicit WordPairDP(const DecoderSetup& setup);

  void ReleaseSearchData() override { nBest_.reset(); }
  // The limit counts frames in which the best path was in a word that may be the last one.
  bool IsFinished() const override {
    return frameLimit() != kNoFrame && nbrFinalFrames_ > frameLimit();
  }
  bool AcceptsBatches() const override { return true; }

  // --- for builders ---
  const WordPairContext& grammar() const noexcept { return grammar_; }
  // Whether the paths also tell of the units of their words.
  bool RecordsUnits() const noexcept { return recordsUnits_; }
  // Good until the search data are released or the next frame.
  HistoryNBest& FetchNBest();

 private:
  using Cost = std::int32_t;
  using Place = WordHistory::Place;
  using Way = WordHistory::Way;
  static constexpr Cost kIdle = 0x3FFFFFFF;
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  struct Slot {
    Cost cost = kIdle;
    WordHistory::NodeId back = WordHistory::kNone;
  };
  // A word behind a certain other one, while somebody says it.
  struct Visit {
    std::uint32_t pair = kNone;
    std::vector<Slot> slots;  // of all pronunciations, one after the other
  };
  struct Pair {
    std::uint32_t word;
    std::uint32_t visit = kNone;
  };
  // A word that ended, whatever came before it.
  struct WordEnd {
    std::uint32_t word;
    Cost cost;
    WordHistory::NodeId node;
  };

  void OnStart() override;
  std::uint32_t Step(std::uint32_t frame) override;

  void ReadPairs();
  Visit& VisitOf(std::uint32_t pair);
  template <class Function>
  void ForEachPronunciation(Visit& visit, Function function);
  void EndWords(std::uint32_t frame);
  void Advance(std::uint32_t frame);
  void EnterFollowers(const WordEnd& end);
  // `entering`: what it costs before the first unit is heard. `back`: where the path comes from.
  void Enter(std::uint32_t pair, std::int64_t entering, WordHistory::NodeId back);
  void Note(Cost cost, std::uint32_t word) noexcept;
  void DropIdle();

  WordPairContext& grammar_;
  bool maySkipUnits_;
  bool recordsUnits_ = false;
  bool beginsWithWord_ = false;  // and not with a pause

  // Pair 0 is the first word at the beginning of the utterance; the others are sorted by their
  // first word.
  std::vector<Pair> pairs_;
  std::vector<std::uint32_t> pairsOf_;  // of word w: from pairsOf_[w] up to pairsOf_[w + 1]
  std::optional<std::uint32_t> changesRead_;

  BeamControl beam_;
  std::vector<Visit> visits_;
  std::vector<std::uint32_t> live_;  // visits
  std::vector<std::uint32_t> freeVisits_;
  std::vector<WordEnd> wordEnds_;         // of this frame
  std::vector<std::uint32_t> wordEndOf_;  // by word
  WordHistory history_;
  std::optional<HistoryNBest> nBest_;

  FrameScores frameScores_;
  Cost threshold_ = 0;
  Cost normaliser_ = 0;  // the best cost of the last frame
  std::int64_t total_ = 0;
  Cost best_ = 0;
  bool isBestFinal_ = false;
  std::uint32_t nbrActive_ = 0;
  std::uint32_t nbrFinalFrames_ = 0;
};

}  // namespace tessal

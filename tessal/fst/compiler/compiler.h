// Turns a grammar over words into the network of acoustic units that decoders search.
//
// The grammar's arcs carry word labels; Transcriptions spell each word as one or more sequences of
// symbols. A state of the network comes into being when somebody fetches a state that leads to it:
//
//   grammar state  stands for a state of the grammar; its arcs are the first symbols of all words
//                  that leave it
//   prefix state   a node of the tree of pronunciations: several words have begun alike
//   tail state     the rest of one word. Tails with the same symbols before the same grammar state
//                  are one, wherever they come from
//
// For the words A = (5, 7) and B = (5, 9) from state 0 to state 1, input:output
//
//   0 --5:eps--> prefix --7:A--> 1
//                       --9:B--> 1
//
// Ids are handed out in the order in which states come into being, and are good until the next
// Reset. States of the grammar that were registered keep theirs: the k-th has id k.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "tessal/fst/compiler/grammar_record.h"
#include "tessal/fst/compiler/pronunciation_tree.h"
#include "tessal/fst/indexed_set.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

class FSTCompiler final : public FSTUnaryOperator {
 public:
  // Grammar states whose sorted pronunciations are kept for reuse within an utterance, unless the
  // owner sets another number.
  static constexpr std::uint32_t kDefaultCacheSize = 50;

  FSTCompiler(Ref<FST> grammar, Ref<const Transcriptions> transcriptions, Weight wordPenalty);

  // Registers a state of the grammar at which a search may enter, and returns its id. A new one
  // numbers all others anew. Costs a table look-up when no state was looked at in between.
  StateId AddEntryState(StateId grammarState);

  // After the transcriptions were edited, or to use others. Drops all compiled states, which costs
  // as much as they are many.
  void SetTranscriptions(Ref<const Transcriptions> transcriptions);

  // 0: no limit. Drops all compiled states.
  void SetCacheSize(std::uint32_t records);

  // For a grammar whose states and arcs stay as they are: its network is measured once, not anew
  // after each Reset.
  void KeepSizes() noexcept { keepsSizes_ = true; }

  // Without this, a tagged grammar state has an arc to itself, with labels 0 and 0.
  // REQUIRES: no state was fetched.
  void LeaveOutTagArcs() noexcept { tagArcs_ = false; }

  // The bounds that GetMaxStateId and GetMaxBranchFactor announce, so that they need not be
  // computed again for the same grammar. Loading throws a DataError for what ArchiveSizes didn't
  // write; a record that ends early sets only what it has. Views that number further states above
  // the largest id rely on it: once a state would get a larger one, fetching throws a DataError.
  std::vector<std::byte> ArchiveSizes() const;
  void LoadSizes(std::span<const std::byte> stored);

  StateId GetInitialStateId() override;
  FSTState FetchState(StateId id, FSTQuery query) override;
  Weight GetFinalStateWeight(StateId id) override;
  // Both walk through the whole grammar when they are asked first.
  StateId GetMaxStateId() override;
  std::uint32_t GetMaxBranchFactor() override;
  // The id of a grammar state, if it has come into being.
  StateId GetMappedStateId(StateId grammarState) override;
  // Keeps the registered states and loaded sizes. What was read from the grammar is compared with
  // it before it is used again: its views may show other states, arcs and weights now.
  void Reset() override;
  FSTMemoryInfo GetMemoryInfo() override;

  // The state of the grammar for which a state of the network stands.
  std::optional<StateId> GrammarStateOf(StateId id);

 private:
  // A node of the tree of pronunciations that leave a grammar state; the root, at level 0, is the
  // grammar state itself.
  struct TreeKey {
    explicit TreeKey(StateId state, const PronunciationNode& at = PronunciationNode()) noexcept
        : grammarState(state), node(at) {}
    StateId grammarState;
    PronunciationNode node;
    bool IsRoot() const noexcept { return node.level == 0; }
  };
  // The rest of a word, never empty, and the grammar state to which it leads.
  struct TailKey {
    StateId grammarState;
    Transcription rest;
  };
  struct TreeState : TreeKey {
    explicit TreeState(const TreeKey& key) noexcept : TreeKey(key) {}
    FSTState fetched;  // a search fetches the same states frame after frame
  };
  struct TailState : TailKey {
    explicit TailState(const TailKey& key) noexcept : TailKey(key) {}
    StateId next = kNoState;  // once it has come into being
  };
  struct CompiledState {
    explicit CompiledState(const TreeKey& key) noexcept : is(TreeState(key)) {}
    explicit CompiledState(const TailKey& key) noexcept : is(TailState(key)) {}
    std::variant<TreeState, TailState> is;
  };
  struct Hash {
    std::uint64_t operator()(const TreeKey& key) const noexcept;
    std::uint64_t operator()(const TailKey& key) const noexcept;
  };
  struct Equal {
    bool operator()(const CompiledState& state, const TreeKey& key) const noexcept;
    bool operator()(const CompiledState& state, const TailKey& key) const noexcept;
  };
  class ArcMaker;

  template <class Key>
  StateId IdOf(const Key& key);
  StateId IdOfTail(Transcription rest, StateId target) {
    return rest.empty() ? IdOf(TreeKey{target}) : IdOf(TailKey{target, rest});
  }
  // Null when there is none. Good until a state is added.
  CompiledState* Find(StateId id);
  FSTState MakeTreeState(const TreeKey& key, StateId id, FSTQuery query);
  FSTState FetchTail(TailState& tail, StateId id, FSTQuery query);
  void RestartStates();
  void ForgetSizes() noexcept {
    maxStateId_ = maxBranchFactor_ = kNotComputed;
    areSizesLoaded_ = false;
  }
  void ComputeSizes();

  static constexpr std::uint32_t kNotComputed = 0xFFFFFFFF;

  GrammarSource grammar_;
  GrammarRecordCache records_;
  IndexedSet<CompiledState, Hash, Equal> states_;
  std::vector<StateId> entryStates_;
  std::uint32_t maxStateId_ = kNotComputed;
  std::uint32_t maxBranchFactor_ = kNotComputed;
  bool areSizesLoaded_ = false;
  bool keepsSizes_ = false;
  bool tagArcs_ = true;
};

}  // namespace tessal::fst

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
#include <vector>

#include "fst/compiler/grammar_record.h"
#include "fst/compiler/pronunciation_tree.h"
#include "fst/indexed_set.h"
#include "fst/unary_operator.h"

namespace tessal::fst {

class FSTCompiler final : public FSTUnaryOperator {
 public:
  // Records of grammar states that are kept for reuse, unless the owner sets another number.
  static constexpr std::uint32_t kDefaultCacheSize = 50;

  FSTCompiler(Ref<FST> grammar, Ref<const Transcriptions> transcriptions, Weight wordPenalty);

  // Registers a state of the grammar at which a search may enter, and returns its id. A new one
  // numbers all others anew. Costs a table look-up when no state was fetched in between.
  StateId AddEntryState(StateId grammarState);

  // After the transcriptions were edited, or to use others. Drops all compiled states.
  void SetTranscriptions(Ref<const Transcriptions> transcriptions);

  // 0: no limit. Drops all compiled states.
  void SetCacheSize(std::uint32_t records);

  // Without this, a tagged grammar state has an arc to itself, with labels 0 and 0.
  // REQUIRES: no state was fetched.
  void LeaveOutTagArcs() noexcept { tagArcs_ = false; }

  // The bounds that GetMaxStateId and GetMaxBranchFactor announce, so that they need not be
  // computed again for the same grammar. Loading throws a DataError for what ArchiveSizes didn't
  // write; a record that ends early sets only what it has.
  std::vector<std::byte> ArchiveSizes() const;
  void LoadSizes(std::span<const std::byte> stored);

  StateId GetInitialStateId() override;
  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;
  // Both walk through the whole grammar when they are asked first.
  StateId GetMaxStateId() override;
  std::uint32_t GetMaxBranchFactor() override;
  // The id of a grammar state, if it has come into being.
  StateId GetMappedStateId(StateId grammarState) override;
  // Keeps the records of the grammar, the registered states and the computed sizes.
  void Reset() override;
  FSTMemoryInfo GetMemoryInfo() override;

  // The state of the grammar for which a state of the network stands.
  std::optional<StateId> GrammarStateOf(StateId id) const noexcept;

 private:
  enum class Kind : std::uint8_t { Grammar, Prefix, Tail };
  struct CompiledState {
    Kind kind = Kind::Grammar;
    StateId grammarState = kNoState;  // of a tail: where it leads to
    PronunciationNode node;           // of a prefix
    Transcription rest;               // of a tail; never empty
    // Of a tail: where its arc leads, once that has come into being. Of the others: where they are
    // in fetched_, once they were fetched.
    std::uint32_t next = kNoState;
  };
  struct Hash {
    std::uint32_t operator()(const CompiledState& state) const noexcept;
  };
  struct Equal {
    bool operator()(const CompiledState& a, const CompiledState& b) const noexcept;
  };
  class ArcMaker;

  StateId IdOf(const CompiledState& state) { return states_.FindOrAdd(state).first; }
  StateId IdOfGrammarState(StateId state) { return IdOf({Kind::Grammar, state, {}, {}, kNoState}); }
  StateId IdOfTail(Transcription rest, StateId target) {
    return rest.empty() ? IdOfGrammarState(target) : IdOf({Kind::Tail, target, {}, rest, kNoState});
  }
  FSTState MakeGrammarState(const CompiledState& state, StateId id, FSTQuery query);
  FSTState MakePrefix(const CompiledState& state, StateId id, FSTQuery query);
  FSTState FetchTail(StateId id, FSTQuery query);
  void AddTreeArcs(const GrammarRecord& record, StateId grammarState, const PronunciationNode& node,
                   FSTStateDraft& draft);
  void RestartStates();
  void ForgetSizes() noexcept { maxStateId_ = maxBranchFactor_ = kNotComputed; }
  void ComputeSizes();

  static constexpr std::uint32_t kNotComputed = 0xFFFFFFFF;

  GrammarSource grammar_;
  GrammarRecordCache records_;
  IndexedSet<CompiledState, Hash, Equal> states_;
  // A search fetches the same states frame after frame. Their arcs take less memory than the states
  // that they lead to.
  std::vector<FSTState> fetched_;
  std::vector<StateId> entryStates_;
  std::uint32_t maxStateId_ = kNotComputed;
  std::uint32_t maxBranchFactor_ = kNotComputed;
  bool tagArcs_ = true;
};

}  // namespace tessal::fst

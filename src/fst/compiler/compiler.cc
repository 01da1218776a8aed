/*
 * Builds the states of the compiled network on demand. FetchState looks up what an id stands for:
 * grammar and prefix states get their arcs from a GrammarRecord through ArcMaker and are kept in
 * fetched_, while a tail's single arc is made anew at each fetch. Making arcs gives ids to the
 * states they lead to, so states_ grows as a search proceeds. Entry states hold the first ids, and
 * RestartStates puts them back there after dropping the rest. The size bounds are measured apart
 * from this and forgotten when entries, transcriptions or the cache change.
 */
#include "fst/compiler/compiler.h"

#include <algorithm>
#include <utility>

#include "fst/compiler/network_size.h"
#include "fst/stored.h"
#include "fst/stored_reader.h"
#include "platform/block_stream.h"
#include "platform/bytes.h"
#include "platform/error.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t kSizesMode = 1;

// What a compiler knows of its network when the grammar says so too.
constexpr std::uint32_t kInherited = 0xA00;
constexpr std::uint32_t kForgotten = 0x3F4FF;

// Stored data that can't be opened and data of another kind or mode end in the same DataError;
// other exceptions pass through.
FSTHeader ReadSizesHeader(std::span<const std::byte> stored) {
  try {
    const FSTHeader header =
        StoredFST(OpenMemoryReader(stored, std::pmr::new_delete_resource())).header();
    if (header.kindId == FSTKIND_COMPILER && header.mode == kSizesMode) return header;
  } catch (const DataError&) {
  }
  throw DataError("Wrong Buffer Type");
}

}  // namespace

// Leaves out next, as Equal does: it is filled in after the state was added, and a hash that
// changed would make the state impossible to find.
std::uint32_t FSTCompiler::Hash::operator()(const CompiledState& state) const noexcept {
  const auto kind = static_cast<std::uint32_t>(state.kind);
  if (state.kind != Kind::Tail) {
    return HashWords(kind, state.grammarState, state.node.begin, state.node.end, state.node.level);
  }
  // Hashes the symbols themselves, so that equal tails from different words meet in one state.
  std::uint32_t hash = HashWords(kind, state.grammarState);
  for (const std::uint16_t symbol : state.rest) hash = hash * 2309 + symbol;
  return HashWords(hash);
}

bool FSTCompiler::Equal::operator()(const CompiledState& a, const CompiledState& b) const noexcept {
  return a.kind == b.kind && a.grammarState == b.grammarState && a.node.begin == b.node.begin &&
         a.node.end == b.node.end && a.node.level == b.node.level &&
         std::ranges::equal(a.rest, b.rest);
}

// The base is initialized before the members, so it copies the reference to the grammar before
// grammar_ moves it away.
FSTCompiler::FSTCompiler(Ref<FST> grammar, Ref<const Transcriptions> transcriptions,
                         Weight wordPenalty)
    : FSTUnaryOperator(FSTKIND_COMPILER, grammar),
      grammar_{std::move(grammar), std::move(transcriptions), wordPenalty},
      records_(kDefaultCacheSize) {
  SetKindVersion(kKindVersion);
  InheritProperties(0, kPropertyStored, kForgotten, kInherited);
}

StateId FSTCompiler::AddEntryState(StateId grammarState) {
  const auto id = static_cast<StateId>(entryStates_.size());
  const StateId known = GetMappedStateId(grammarState);
  // Ids below the number of entry states belong to entry states, so this one is registered
  // already. A higher id means that the state came into being by a fetch and must still move to
  // the front.
  if (known < id) return known;
  entryStates_.push_back(grammarState);
  ForgetSizes();
  // The new entry needs the next id after the other entries. With two entries and one fetched
  // state, id 2 is taken, so the states are numbered again; otherwise the state is simply added.
  if (states_.size() > id) {
    RestartStates();
  } else {
    IdOfGrammarState(grammarState);
  }
  return id;
}

// Entry states come first, so that each is found under the id that its owner knows.
void FSTCompiler::RestartStates() {
  states_.Clear();
  fetched_.clear();
  for (const StateId state : entryStates_) IdOfGrammarState(state);
}

void FSTCompiler::SetTranscriptions(Ref<const Transcriptions> transcriptions) {
  grammar_.transcriptions = std::move(transcriptions);
  // The records were built from the former transcriptions, and the compiled states from those
  // records, so both have to go.
  records_.Clear();
  ForgetSizes();
  RestartStates();
}

void FSTCompiler::SetCacheSize(std::uint32_t records) {
  records_ = GrammarRecordCache(records);
  ForgetSizes();
  RestartStates();
}

void FSTCompiler::Reset() {
  FSTUnaryOperator::Reset();
  RestartStates();
  // Gives the initial state the first id after the entry states, unless it is one of them.
  GetInitialStateId();
}

StateId FSTCompiler::GetInitialStateId() {
  const StateId initial = source().GetInitialStateId();
  return initial == kNoState ? kNoState : IdOfGrammarState(initial);
}

std::optional<StateId> FSTCompiler::GrammarStateOf(StateId id) const noexcept {
  if (id >= states_.size() || states_[id].kind != Kind::Grammar) return std::nullopt;
  return states_[id].grammarState;
}

StateId FSTCompiler::GetMappedStateId(StateId grammarState) {
  return states_.Find(CompiledState{Kind::Grammar, grammarState, {}, {}, kNoState});
}

std::uint32_t FSTCompiler::GetStateFlags(StateId id) {
  const std::optional<StateId> state = GrammarStateOf(id);
  return state ? FST::GetStateFlags(id) : 0;
}

Weight FSTCompiler::GetFinalStateWeight(StateId id) {
  const std::optional<StateId> state = GrammarStateOf(id);
  if (!state) return kWeightBlocked;
  const FSTState found = source().FetchState(*state, kQueryFinal);
  return found ? found.finalWeight() : kWeightBlocked;
}

FSTState FSTCompiler::FetchState(StateId id, FSTQuery query) {
  if (id >= states_.size()) return {};
  const CompiledState state = states_[id];  // a copy: fetching adds states
  // Must come before the look at next, which for a tail is the id of a state and not an index into
  // fetched_.
  if (state.kind == Kind::Tail) return FetchTail(id, query);
  if (state.next != kNoState) {
    const FSTState& known = fetched_[state.next];
    return CheckQuery(known.flags(), query) ? known : FSTState();
  }
  const FSTState made = state.kind == Kind::Grammar ? MakeGrammarState(state, id, query)
                                                    : MakePrefix(state, id, query);
  // A refusal isn't kept, because another query may accept the same state.
  if (made) {
    fetched_.push_back(made);
    states_[id].next = static_cast<std::uint32_t>(fetched_.size() - 1);
  }
  return made;
}

class FSTCompiler::ArcMaker {
 public:
  ArcMaker(FSTCompiler& compiler, StateId grammarState, std::uint32_t level, FSTStateDraft& draft)
      : compiler_(compiler), grammarState_(grammarState), level_(level), draft_(draft) {}

  void OnEpsilon(const PronunciationEntry& entry, Weight weight) {
    // A pronunciation without symbols leads straight to the target and still puts out its word.
    draft_.AddArc(
        {compiler_.IdOfGrammarState(entry.target), FST_LABEL_EPSILON, entry.output, weight});
  }
  void OnEnd(const PronunciationEntry& entry, std::uint16_t symbol, Weight weight) {
    draft_.AddArc(
        {compiler_.IdOfGrammarState(entry.target), SymbolLabel(symbol), entry.output, weight});
  }
  void OnTail(const PronunciationEntry& entry, std::uint16_t symbol, Weight weight) {
    // With one word left, its output goes on this arc, which lets words with different labels
    // share the tail. For the symbols (5, 7, 8) at level 0, the arc takes 5 and the rest is (7,
    // 8).
    const Transcription rest(entry.symbols + level_ + 1, entry.symbols + entry.nbrSymbols);
    draft_.AddArc(
        {compiler_.IdOfTail(rest, entry.target), SymbolLabel(symbol), entry.output, weight});
  }
  void OnNode(const PronunciationNode& node, std::uint16_t symbol, Weight weight) {
    // Several words are still possible here, so the arc puts out nothing yet. The grammar state is
    // part of the key because a node has meaning only within that state's record.
    const StateId target = compiler_.IdOf({Kind::Prefix, grammarState_, node, {}, kNoState});
    draft_.AddArc({target, SymbolLabel(symbol), FST_LABEL_EPSILON, weight});
  }

 private:
  FSTCompiler& compiler_;
  StateId grammarState_;
  std::uint32_t level_;
  FSTStateDraft& draft_;
};

void FSTCompiler::AddTreeArcs(const GrammarRecord& record, StateId grammarState,
                              const PronunciationNode& node, FSTStateDraft& draft) {
  VisitPronunciationArcs(record, node, ArcMaker(*this, grammarState, node.level, draft));
}

FSTState FSTCompiler::MakeGrammarState(const CompiledState& state, StateId id, FSTQuery query) {
  const FSTState grammarState = source().FetchState(state.grammarState, kQueryAny);
  if (!grammarState) return {};
  const Ref<GrammarRecord> record = records_.Fetch(grammar_, state.grammarState);
  const FSTStateHead head =
      FSTStateHead::Make(0, record->HasEpsilonArcs(), grammarState.flags(), 0);
  // Decided before arcs are made, so that a refused fetch brings no target states into being.
  if (!CheckQuery(head.flags(), query)) return {};

  FSTStateDraft draft(*statePool(), id);
  draft.SetFlags(grammarState.flags());
  draft.SetFinalWeight(grammarState.IsFinal() ? grammarState.finalWeight() : kWeightBlocked);
  const auto nbrEntries = static_cast<std::uint32_t>(record->entries.size());
  // The root of the tree: all entries of the record, with no symbol read so far.
  AddTreeArcs(*record, state.grammarState, {0, nbrEntries, 0, 0}, draft);
  if (tagArcs_ && grammarState.IsTagged()) draft.AddArc({id, 0, 0, 0});
  return std::move(draft).Finish();
}

FSTState FSTCompiler::MakePrefix(const CompiledState& state, StateId id, FSTQuery query) {
  if (!CheckQuery(0, query)) return {};
  // The cache may have dropped this record since the prefix came into being. A record built again
  // must hold the same entries in the same order, or the node's range would select other words.
  const Ref<GrammarRecord> record = records_.Fetch(grammar_, state.grammarState);
  FSTStateDraft draft(*statePool(), id);
  draft.SetFinalWeight(kWeightBlocked);
  AddTreeArcs(*record, state.grammarState, state.node, draft);
  return std::move(draft).Finish();
}

FSTState FSTCompiler::FetchTail(StateId id, FSTQuery query) {
  if (!CheckQuery(0, query)) return {};
  const Transcription rest = states_[id].rest;
  if (states_[id].next == kNoState) {
    // Takes one symbol off: the rest (7, 9) leads by 7 to the tail (9), and that leads by 9 to the
    // grammar state. The id is kept in next, which spares later fetches the look-up.
    const StateId next = IdOfTail(rest.subspan(1), states_[id].grammarState);
    states_[id].next = next;
  }
  FSTStateDraft draft(*statePool(), id, 1);
  draft.SetFinalWeight(kWeightBlocked);
  draft.AddArc({states_[id].next, SymbolLabel(rest[0]), FST_LABEL_EPSILON, 0});
  return std::move(draft).Finish();
}

void FSTCompiler::ComputeSizes() {
  // Measures from the grammar and the entry states, not from states_, so the result doesn't depend
  // on what was fetched.
  const NetworkSize size = MeasureNetwork(grammar_, entryStates_, tagArcs_);
  maxStateId_ = size.maxStateId;
  maxBranchFactor_ = size.maxBranchFactor;
}

// Whoever asks for the bounds is about to search: the first state's words are made ready with them.
StateId FSTCompiler::GetMaxStateId() {
  if (maxStateId_ == kNotComputed) ComputeSizes();
  const StateId initial = source().GetInitialStateId();
  if (initial != kNoState) records_.Fetch(grammar_, initial);
  return maxStateId_;
}

std::uint32_t FSTCompiler::GetMaxBranchFactor() {
  if (maxBranchFactor_ == kNotComputed) ComputeSizes();
  return maxBranchFactor_;
}

std::vector<std::byte> FSTCompiler::ArchiveSizes() const {
  std::vector<std::byte> stored(kFSTHeaderSize + 8);
  FillFSTHeader(HeaderOf(*this, kSizesMode), std::span(stored).first<kFSTHeaderSize>());
  // Bounds that weren't computed are stored as kNotComputed, and after loading they are computed
  // on demand as before.
  StoreLe<std::uint32_t>(&stored[kFSTHeaderSize], maxStateId_);
  StoreLe<std::uint32_t>(&stored[kFSTHeaderSize + 4], maxBranchFactor_);
  return stored;
}

void FSTCompiler::LoadSizes(std::span<const std::byte> stored) {
  const FSTHeader header = ReadSizesHeader(stored);
  // The header has been checked by now, so stored data of the wrong type changes nothing in this
  // object.
  SetKindVersion(header.kindVersion);
  properties() = header.properties;
  const auto sizes = stored.subspan(kFSTHeaderSize);
  if (sizes.size() >= 4) maxStateId_ = LoadLe<std::uint32_t>(sizes.data());
  if (sizes.size() >= 8) maxBranchFactor_ = LoadLe<std::uint32_t>(sizes.data() + 4);
}

FSTMemoryInfo FSTCompiler::GetMemoryInfo() {
  std::uint64_t own = sizeof *this + records_.GetMemoryInUse() + states_.MemoryInUse() +
                      entryStates_.capacity() * sizeof(StateId) +
                      fetched_.capacity() * sizeof(FSTState);
  for (const FSTState& state : fetched_) own += state.Arcs().size() * sizeof(FSTArc);
  const FSTMemoryInfo below = source().GetMemoryInfo();
  // Whatever the grammar counts as its own or as shared is shared from here, and so are the
  // transcriptions.
  return {own, below.own + below.shared + grammar_.transcriptions->GetMemoryInUse()};
}

}  // namespace tessal::fst

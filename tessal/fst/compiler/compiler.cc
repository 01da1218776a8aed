/*
 * Makes network states on demand and numbers them. FetchState looks an id up with Find; a tail
 * gets its single arc from FetchTail, while a tree state gets its arcs from the sorted
 * pronunciations of its grammar state, through ArcMaker. Every arc's target is numbered by IdOf,
 * so ids exist one step ahead of what was fetched. The numbering keeps entry states in front, and
 * adding a state may move the others, so they are looked up again by id afterwards. Where sizes
 * are forgotten, that comes before the states restart, because IdOf holds new ids against the
 * known bound.
 */
#include "tessal/fst/compiler/compiler.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/compiler/network_size.h"
#include "tessal/fst/stored.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// Marks a stored header that is followed by the two bounds; ArchiveSizes writes it and
// ReadSizesHeader accepts no other mode.
constexpr std::uint32_t kSizesMode = 1;

// What a compiler knows of its network when the grammar says so too.
constexpr std::uint32_t kInherited = 0xA00;
constexpr std::uint32_t kForgotten = 0x3F4FF;

// Bytes that can't be read as a stored FST and a readable header of another kind or mode both end
// in the same error.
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

// Covers the same fields that Equal compares. A tree key and a tail key may share a hash; Equal
// still tells them apart, since it looks at the kind of state first.
std::uint64_t FSTCompiler::Hash::operator()(const TreeKey& key) const noexcept {
  return HashWords(key.grammarState, key.node.begin, key.node.end, key.node.level);
}

std::uint64_t FSTCompiler::Hash::operator()(const TailKey& key) const noexcept {
  std::uint64_t hash = HashWords(key.grammarState);
  for (const std::uint16_t symbol : key.rest) hash = MixWords(hash, symbol);
  return hash;
}

bool FSTCompiler::Equal::operator()(const CompiledState& state, const TreeKey& key) const noexcept {
  const TreeState* const other = std::get_if<TreeState>(&state.is);
  return other != nullptr && other->grammarState == key.grammarState &&
         other->node.begin == key.node.begin && other->node.end == key.node.end &&
         other->node.level == key.node.level;
}

// Compares the symbols themselves, not where they lie, so words from different places share a
// tail.
bool FSTCompiler::Equal::operator()(const CompiledState& state, const TailKey& key) const noexcept {
  const TailState* const other = std::get_if<TailState>(&state.is);
  return other != nullptr && other->grammarState == key.grammarState &&
         std::ranges::equal(other->rest, key.rest);
}

// The base is initialised before the members, so it gets its reference to the grammar before that
// is moved into grammar_.
FSTCompiler::FSTCompiler(Ref<FST> grammar, Ref<const Transcriptions> transcriptions,
                         Weight wordPenalty)
    : FSTUnaryOperator(FSTKIND_COMPILER, grammar),
      grammar_{std::move(grammar), std::move(transcriptions), wordPenalty},
      records_(kDefaultCacheSize) {
  SetKindVersion(kKindVersion);
  InheritProperties(0, kPropertyStored, kForgotten, kInherited);
}

template <class Key>
StateId FSTCompiler::IdOf(const Key& key) {
  const StateId id = states_.FindOrAdd(key).first;
  // Until the sizes are known, the bound is kNotComputed, the largest number, and nothing is
  // refused. With a bound of 9, id 9 still passes and id 10 throws.
  if (id > maxStateId_) throw DataError("FSTCompiler: more states than announced");
  return id;
}

// Entry states hold the ids below entryStates_.size(), so a known id in that range means the state
// is registered already. A state known under a higher id was only reached by compiling and is
// registered like a new one.
StateId FSTCompiler::AddEntryState(StateId grammarState) {
  const auto id = static_cast<StateId>(entryStates_.size());
  const StateId known = states_.Find(TreeKey{grammarState});
  if (known < id) return known;
  entryStates_.push_back(grammarState);
  ForgetSizes();
  // Something else already has the id that the new entry state must get. With two entry states and
  // five states in all, id 2 is taken, so everything but the entry states is dropped.
  if (states_.size() > id) {
    RestartStates();
  } else {
    IdOf(TreeKey{grammarState});
  }
  return id;
}

// Entry states come first, so that each is found under the id that its owner knows.
void FSTCompiler::RestartStates() {
  states_.Clear();
  for (const StateId state : entryStates_) IdOf(TreeKey{state});
}

// The initial state stands behind the entry states. It is entered only when somebody looks at a
// state: owners ask for its id while they still register entry states.
FSTCompiler::CompiledState* FSTCompiler::Find(StateId id) {
  if (states_.size() == entryStates_.size()) {
    const StateId initial = source().GetInitialStateId();
    // Adds nothing if the initial state is itself an entry state.
    if (initial != kNoState) IdOf(TreeKey{initial});
  }
  return id < states_.size() ? &states_[id] : nullptr;
}

StateId FSTCompiler::GetInitialStateId() {
  const StateId initial = source().GetInitialStateId();
  if (initial == kNoState) return kNoState;
  const StateId known = states_.Find(TreeKey{initial});
  if (known != kNoState) return known;
  // Foretells the id without adding the state: behind two entry states it is 2. This holds because
  // Find enters the initial state before any other state can be compiled.
  return states_.size() == entryStates_.size() ? states_.size() : IdOf(TreeKey{initial});
}

StateId FSTCompiler::GetMappedStateId(StateId grammarState) {
  // Called for its side effect: the initial state must have been entered to be found below.
  Find(0);
  return states_.Find(TreeKey{grammarState});
}

void FSTCompiler::SetTranscriptions(Ref<const Transcriptions> transcriptions) {
  grammar_.transcriptions = std::move(transcriptions);
  records_.Clear();
  // The bounds depend on how the words are spelled, and the old ones could refuse states of the
  // new network.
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
  records_.Doubt();
  // Measured bounds describe the grammar as it was; only loaded ones, or those its owner vouched
  // for with KeepSizes, outlive a reset.
  if (!areSizesLoaded_ && !keepsSizes_) ForgetSizes();
  RestartStates();
}

std::optional<StateId> FSTCompiler::GrammarStateOf(StateId id) {
  CompiledState* const state = Find(id);
  const TreeState* const tree = state != nullptr ? std::get_if<TreeState>(&state->is) : nullptr;
  // Prefix states name a grammar state too, the one they started from, so the level has to be
  // checked as well.
  return tree != nullptr && tree->IsRoot() ? std::optional(tree->grammarState) : std::nullopt;
}

Weight FSTCompiler::GetFinalStateWeight(StateId id) {
  const std::optional<StateId> state = GrammarStateOf(id);
  if (!state) return kWeightBlocked;
  const FSTState found = source().FetchState(*state, kQueryFinal);
  return found ? found.finalWeight() : kWeightBlocked;
}

FSTState FSTCompiler::FetchState(StateId id, FSTQuery query) {
  CompiledState* const state = Find(id);
  if (state == nullptr) return {};
  if (TailState* const tail = std::get_if<TailState>(&state->is)) {
    return FetchTail(*tail, id, query);
  }
  const TreeState& tree = std::get<TreeState>(state->is);
  // A kept state has all its arcs, whatever query it was made for, so only its flags are held
  // against this one.
  if (tree.fetched) return CheckQuery(tree.fetched.flags(), query) ? tree.fetched : FSTState();
  const TreeKey key = tree;  // a copy: making arcs adds states
  FSTState made = MakeTreeState(key, id, query);
  // Looked up again, as making the arcs may have moved the state. An empty result isn't kept: it
  // may only mean that this query didn't fit.
  if (made) std::get<TreeState>(states_[id].is).fetched = made;
  return made;
}

class FSTCompiler::ArcMaker {
 public:
  ArcMaker(FSTCompiler& compiler, StateId grammarState, std::uint32_t level, FSTStateDraft& draft)
      : compiler_(compiler), grammarState_(grammarState), level_(level), draft_(draft) {}

  void OnEpsilon(const PronunciationEntry& entry, Weight weight) {
    draft_.AddArc({compiler_.IdOf(TreeKey{entry.target}), FST_LABEL_EPSILON, entry.output, weight});
  }
  void OnEnd(const PronunciationEntry& entry, std::uint16_t symbol, Weight weight) {
    draft_.AddArc(
        {compiler_.IdOf(TreeKey{entry.target}), SymbolLabel(symbol), entry.output, weight});
  }
  // The word and the whole weight go on this arc, because the arcs of tails carry neither. At
  // level 0, the symbols (3, 4, 6) give an arc that reads 3 and leads to the tail (4, 6).
  void OnTail(const PronunciationEntry& entry, std::uint16_t symbol, Weight weight) {
    const Transcription rest(entry.symbols + level_ + 1, entry.symbols + entry.nbrSymbols);
    draft_.AddArc(
        {compiler_.IdOfTail(rest, entry.target), SymbolLabel(symbol), entry.output, weight});
  }
  // No word is put out yet, since several may still follow from the node.
  void OnNode(const PronunciationNode& node, std::uint16_t symbol, Weight weight) {
    const StateId target = compiler_.IdOf(TreeKey{grammarState_, node});
    draft_.AddArc({target, SymbolLabel(symbol), FST_LABEL_EPSILON, weight});
  }

 private:
  FSTCompiler& compiler_;
  StateId grammarState_;
  std::uint32_t level_;
  FSTStateDraft& draft_;
};

FSTState FSTCompiler::MakeTreeState(const TreeKey& key, StateId id, FSTQuery query) {
  PronunciationNode node = key.node;
  std::uint32_t flags = 0;
  Weight finalWeight = kWeightBlocked;
  if (key.IsRoot()) {
    // Asked for with any query: the caller's is about the network's state, whose epsilon arcs can
    // differ from those of the grammar's state.
    const FSTState grammarState = source().FetchState(key.grammarState, kQueryAny);
    if (!grammarState) return {};
    flags = grammarState.flags();
    if (grammarState.IsFinal()) finalWeight = grammarState.finalWeight();
  }
  const Ref<GrammarRecord> record = records_.Fetch(grammar_, key.grammarState);
  // The key of a root leaves its range open, so that a grammar state is found without reading its
  // record; the range is filled in here, in the copy alone.
  if (key.IsRoot()) node.end = static_cast<std::uint32_t>(record->entries.size());
  const bool hasEpsilonArcs = key.IsRoot() && record->HasEpsilonArcs();
  // Decided before any arc is made, so that a state which is refused brings no successors into
  // being.
  if (!CheckQuery(FSTStateHead::Make(0, hasEpsilonArcs, flags, 0).flags(), query)) return {};

  FSTStateDraft draft(*statePool(), id);
  draft.SetFlags(flags);
  draft.SetFinalWeight(finalWeight);
  VisitPronunciationArcs(*record, node, ArcMaker(*this, key.grammarState, node.level, draft));
  // Prefix states never get this arc, as their flags are 0.
  if (tagArcs_ && (flags & FSTFlagStateIsTagged) != 0) draft.AddArc({id, 0, 0, 0});
  return std::move(draft).Finish();
}

// A tail is neither final nor has epsilon arcs, so a query for only those gets nothing. The rest
// (4, 6) leads to the tail (6), and that one to the grammar state itself. The successor's id is
// remembered, which spares hashing the rest at each fetch.
FSTState FSTCompiler::FetchTail(TailState& tail, StateId id, FSTQuery query) {
  if (!CheckQuery(0, query)) return {};
  const Transcription rest = tail.rest;
  StateId next = tail.next;
  if (next == kNoState) {
    next = IdOfTail(rest.subspan(1), tail.grammarState);  // may move `tail`
    std::get<TailState>(states_[id].is).next = next;
  }
  FSTStateDraft draft(*statePool(), id, 1);
  draft.SetFinalWeight(kWeightBlocked);
  draft.AddArc({next, SymbolLabel(rest[0]), FST_LABEL_EPSILON, 0});
  return std::move(draft).Finish();
}

// One walk gives both bounds, so asking for either fills in both.
void FSTCompiler::ComputeSizes() {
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

// Measures nothing: bounds nobody has asked for are written as kNotComputed, and whoever loads
// them computes them when needed.
std::vector<std::byte> FSTCompiler::ArchiveSizes() const {
  std::vector<std::byte> stored(kFSTHeaderSize + 8);
  FillFSTHeader(HeaderOf(*this, kSizesMode), std::span(stored).first<kFSTHeaderSize>());
  StoreLe<std::uint32_t>(&stored[kFSTHeaderSize], maxStateId_);
  StoreLe<std::uint32_t>(&stored[kFSTHeaderSize + 4], maxBranchFactor_);
  return stored;
}

void FSTCompiler::LoadSizes(std::span<const std::byte> stored) {
  // Comes first, so that a wrong buffer throws before anything here has changed.
  const FSTHeader header = ReadSizesHeader(stored);
  SetKindVersion(header.kindVersion);
  properties() = header.properties;
  const auto sizes = stored.subspan(kFSTHeaderSize);
  areSizesLoaded_ = true;
  if (sizes.size() >= 4) maxStateId_ = LoadLe<std::uint32_t>(sizes.data());
  if (sizes.size() >= 8) maxBranchFactor_ = LoadLe<std::uint32_t>(sizes.data() + 4);
}

FSTMemoryInfo FSTCompiler::GetMemoryInfo() {
  std::uint64_t own = sizeof *this + records_.GetMemoryInUse() + states_.MemoryInUse() +
                      entryStates_.capacity() * sizeof(StateId);
  for (const CompiledState& state : states_) {
    const TreeState* const tree = std::get_if<TreeState>(&state.is);
    // Only tree states keep their arcs; those of tails are made anew at each fetch.
    if (tree != nullptr && tree->fetched) own += tree->fetched.Arcs().size_bytes();
  }
  const FSTMemoryInfo below = source().GetMemoryInfo();
  return {own, below.own + below.shared + grammar_.transcriptions->GetMemoryInUse()};
}

}  // namespace tessal::fst

// The stored form, all words little-endian, behind the common header (mode 4):
//
//   0  id of the initial state
//   4  number of states n
//   8  number of arcs m
//  12  largest number of arcs of one state
//  16  n states: id, number of arcs, flags (the top four bits), final weight
//      m arcs:   target, input label, output label, weight
//
// The arcs stand in the order of their states. An FST with the states 7 and 9 (final, weight 3),
// whose one arc 7 -> 9 has the labels 5 and 6 and weight 1, is stored as the words
//
//   7, 2, 1, 1,   7, 1, 0, 0,   9, 0, 0x80000000, 3,   9, 5, 6, 1
#include "tessal/fst/flat.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "tessal/fst/depth_first.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// FillBufferAs copies this struct out as raw memory, so the order and size of its fields are the
// stored format itself.
struct StoredState {
  StateId id;
  std::uint32_t nbrArcs;
  std::uint32_t flags;
  Weight finalWeight;
};
// Padding or a new field would shift every word behind it in a stored buffer.
static_assert(sizeof(StoredState) == 16 && sizeof(FSTArc) == 16);

bool IsEpsilonArc(const FSTArc& arc) { return arc.IsEpsilon(); }

}  // namespace

// The empty block comes from statePool(), not from `pool`: the parameter has been moved from by
// then, and the base makes a pool when none was given.
FSTFlat::FSTFlat(Ref<FSTStatePool> pool)
    : FST(FSTKIND_FLAT, std::move(pool)), arcs_(statePool()->TakeExactly(0)) {}

// An id has the same index in sparseIds_ and in records_. In a dense FST sparseIds_ is empty, so
// ids beyond the table end here as not found.
const FSTFlat::Record* FSTFlat::FindSparse(StateId id) const noexcept {
  const std::uint32_t index = sparseIds_.Find(id);
  return index != sparseIds_.kNone ? &records_[index] : nullptr;
}

FSTState FSTFlat::FetchState(StateId id, FSTQuery query) {
  // One comparison serves both layouts. With the states 7 and 9, nbrDenseIds_ is 10: id 8 reaches
  // an empty record, which HandOut refuses, and id 10 goes to FetchSparse. In a sparse FST
  // nbrDenseIds_ is 0, so every id goes there.
  if (id >= nbrDenseIds_) return FetchSparse(id, query);
  return HandOut(records_[id], id, query);
}

FSTState FSTFlat::FetchSparse(StateId id, FSTQuery query) {
  const Record* record = FindSparse(id);
  return record != nullptr ? HandOut(*record, id, query) : FSTState();
}

std::uint32_t FSTFlat::GetStateFlags(StateId id) {
  const Record* record = Find(id);
  return record != nullptr ? record->head.flags() : 0;
}

Weight FSTFlat::GetFinalStateWeight(StateId id) {
  const Record* record = Find(id);
  const bool isFinal = record != nullptr && (record->head.flags() & FSTFlagStateIsFinal) != 0;
  return isFinal ? record->head.finalWeight : kWeightBlocked;
}

// The arcs count as own even while fetched states share their block.
FSTMemoryInfo FSTFlat::GetMemoryInfo() {
  return {sizeof *this + records_.capacity() * sizeof(Record) + sparseIds_.MemoryInUse() +
              nbrArcs_ * sizeof(FSTArc),
          0};
}

// Copy on write: HandOut passes arcs_ to the states it returns, so a shared block is left to them
// and this FST goes on with a copy. Records hold offsets, not pointers, and so fit the new block
// unchanged.
void FSTFlat::MakePrivate() {
  if (!arcs_.IsShared()) return;
  FSTArcBlock copy = statePool()->TakeExactly(static_cast<std::size_t>(nbrArcs_));
  std::copy_n(arcs_.Arcs(), nbrArcs_, copy.Arcs());
  arcs_ = std::move(copy);
}

std::span<FSTArc> FSTFlat::EditArcs(StateId id) {
  // Must come before the span is formed, which would otherwise point into the block that was given
  // up.
  MakePrivate();
  const Record& record = *Find(id);
  // The caller may change labels and weights through the span, so what was known of the arcs,
  // their sorting included, may no longer hold.
  properties().Forget(kStoredProperties);
  return {arcs_.Arcs() + record.firstArc, record.head.nbrArcs};
}

void FSTFlat::SortArcs() {
  MakePrivate();
  for (const Record& record : records_) {
    // An id without a state has kMissing as its offset, which would point far outside the block.
    if (record.firstArc == kMissing) continue;
    FSTArc* const first = arcs_.Arcs() + record.firstArc;
    // The two groups are sorted apart because the record knows epsilon arcs only by their number
    // at the front; one sort over both could mix them.
    FSTArc* const others = first + record.head.nbrEpsilonArcs();
    std::sort(first, others, ArcOrder());
    std::sort(others, first + record.head.nbrArcs, ArcOrder());
  }
  properties().Set(kPropertyArcsSorted, true);
}

// Walks the source depth first and hands each discovered state, arcs included, to a builder.
// States thus lie in memory in the order of discovery.
Ref<FSTFlat> FSTFlat::FromFST(FST& source) {
  class Copy : public FSTDfsContext {
   public:
    Copy(FST& fst, FSTFlatBuilder& builder) : FSTDfsContext(fst), builder_(builder) {}

   private:
    void DiscoverState(const FSTState& state) override { builder_.AddState(state); }
    FSTFlatBuilder& builder_;
  };
  FSTFlatBuilder builder(source.statePool());
  const StateId initial = source.GetInitialStateId();
  Copy(source, builder).Dfs(initial);
  builder.SetInitialState(initial);
  Ref<FSTFlat> flat = builder.Finish();
  flat->SetKindVersion(source.kindVersion());
  // The copy is held in memory, so kPropertyStored isn't taken over. What the source doesn't know
  // stays unknown here.
  flat->properties().Inherit(source.properties(), kStoredProperties & ~kPropertyStored);
  return flat;
}

std::vector<std::byte> FSTFlat::FillBuffer() { return FillBufferAs(HeaderOf(*this, kHeaderMode)); }

std::vector<std::byte> FSTFlat::FillBufferAs(const FSTHeader& header) const {
  if (nbrStates_ == 0) throw DataError("Cannot store FST without initial state");
  std::vector<std::byte> buffer;
  // The whole size is known beforehand, so the buffer is allocated once. The FST at the top of the
  // file needs 16 + 2 * 16 + 1 * 16 = 64 bytes after the header, which are its 16 words.
  buffer.reserve(kFSTHeaderSize + 16 + nbrStates_ * sizeof(StoredState) +
                 nbrArcs_ * sizeof(FSTArc));
  const auto put = [&buffer](const void* from, std::size_t size) {
    const auto bytes = AsBytes(from, size);
    buffer.insert(buffer.end(), bytes.begin(), bytes.end());
  };
  buffer.resize(kFSTHeaderSize);
  FillFSTHeader(header, std::span(buffer).first<kFSTHeaderSize>());
  const std::uint32_t head[] = {initial_, nbrStates_, static_cast<std::uint32_t>(nbrArcs_),
                                maxBranchFactor_};
  put(head, sizeof head);
  // States go out in the order of the records: by id in a dense FST, by position in sparseIds_ in
  // a sparse one.
  for (std::size_t i = 0; i < records_.size(); ++i) {
    const Record& record = records_[i];
    if (record.firstArc == kMissing) continue;
    const StoredState state{IdAt(i), record.head.nbrArcs, record.head.flags(),
                            record.head.finalWeight};
    put(&state, sizeof state);
  }
  // Must visit the records in the same order as the loop above. A stored arc doesn't name its
  // source, so FromStored can assign it only by counting.
  for (const Record& record : records_) {
    if (record.firstArc == kMissing) continue;
    put(arcs_.Arcs() + record.firstArc, record.head.nbrArcs * sizeof(FSTArc));
  }
  return buffer;
}

Ref<FSTFlat> FSTFlat::FromStored(const StoredFST& stored, Ref<FSTStatePool> pool) {
  CheckFSTBuffer(stored.header().mode == kHeaderMode);
  const StoredSection section = stored.Load(kFSTHeaderSize, stored.size() - kFSTHeaderSize);
  ByteReader reader(section.bytes(), kWrongFSTBuffer);
  FSTFlatBuilder builder(std::move(pool));
  builder.SetInitialState(reader.U32());
  std::vector<StoredState> states;
  std::vector<FSTArc> arcs;
  const std::uint32_t nbrStates = reader.U32();
  const std::uint32_t nbrArcs = reader.U32();
  reader.Skip(4);  // the branch factor is counted anew
  reader.ReadArray<StoredState>(nbrStates, states);
  reader.ReadArray<FSTArc>(nbrArcs, arcs);

  std::size_t next = 0;
  for (const StoredState& state : states) {
    // `next` never passes arcs.size(), so the subtraction can't wrap. With 5 arcs of which 3 are
    // used, a state that claims 3 more is refused before anything is read past the end.
    reader.Check(state.nbrArcs <= arcs.size() - next);
    builder.AddState(state.id, state.flags, state.finalWeight);
    for (std::uint32_t i = 0; i < state.nbrArcs; ++i) builder.AddArc(state.id, arcs[next++]);
  }
  Ref<FSTFlat> flat = builder.Finish();
  // An id stored twice becomes one state in the builder, which leaves fewer states than the head
  // says. A buffer without states gets through Finish and is refused here, since its initial state
  // isn't found.
  reader.Check(flat->NbrStates() == nbrStates && flat->Find(flat->initial_) != nullptr);
  flat->SetKindId(stored.header().kindId);
  flat->SetKindVersion(stored.header().kindVersion);
  flat->properties().Inherit(stored.header().properties, kStoredProperties);
  return flat;
}

void FSTFlatBuilder::AddState(StateId id, std::uint32_t flags, Weight finalWeight) {
  State& state = states_[states_.FindOrAdd(id).first];
  state.flags = flags;
  state.finalWeight = finalWeight;
}

// Appends to what the state already has: adding the same state twice gives it its arcs twice.
void FSTFlatBuilder::AddState(const FSTState& state) {
  AddState(state.id(), state.flags(), state.finalWeight());
  const std::uint32_t index = states_.Find(state.id());
  arcs_.insert(arcs_.end(), state.Arcs().begin(), state.Arcs().end());
  sources_.insert(sources_.end(), state.Arcs().size(), index);
  states_[index].nbrArcs += static_cast<std::uint32_t>(state.Arcs().size());
}

void FSTFlatBuilder::AddArc(StateId source, const FSTArc& arc) {
  // Nearly always the arc's state is that of the arc before.
  std::uint32_t index = sources_.empty() ? States::kNone : sources_.back();
  if (index == States::kNone || states_[index].id != source) {
    index = states_.FindOrAdd(source).first;
  }
  // arcs_ and sources_ grow in step, one source for each arc. The count kept here lets Finish
  // place the arcs without sorting them.
  arcs_.push_back(arc);
  sources_.push_back(index);
  ++states_[index].nbrArcs;
}

void FSTFlatBuilder::Reserve(std::uint32_t nbrStates, std::size_t nbrArcs) {
  states_.Reserve(nbrStates);
  arcs_.reserve(nbrArcs);
  sources_.reserve(nbrArcs);
}

// Groups the arcs by state with a counting sort, moves epsilon arcs to the front of each group,
// then fills the records. When it throws, the builder keeps its contents.
Ref<FSTFlat> FSTFlatBuilder::Finish(std::uint32_t kindId) {
  auto flat = NewRef<FSTFlat>(pool_);
  flat->SetKindId(kindId);
  if (states_.empty()) return flat;
  if (initial_ == kNoState || states_.Find(initial_) == States::kNone) {
    throw DataError("FST without initial state");
  }
  flat->initial_ = initial_;
  flat->nbrStates_ = states_.size();
  flat->nbrArcs_ = arcs_.size();

  // The states lie in the order in which they were added: neighbours in the search are neighbours
  // in memory when a walk has built the FST.
  flat->arcs_ = flat->statePool()->TakeExactly(arcs_.size());
  FSTArc* const arcs = flat->arcs_.Arcs();
  std::vector<std::uint32_t> next(states_.size());
  std::uint32_t firstArc = 0;
  StateId maxId = 0;
  for (std::uint32_t i = 0; i < states_.size(); ++i) {
    // First the place where the state's arcs begin, then a cursor for the loop below. If states 9
    // and 7 have two arcs each, added in turn, `next` starts as 0, 2 and ends as 2, 4: the end of
    // each group.
    next[i] = firstArc;
    firstArc += states_[i].nbrArcs;
    maxId = std::max(maxId, states_[i].id);
    flat->maxBranchFactor_ = std::max(flat->maxBranchFactor_, states_[i].nbrArcs);
  }
  for (std::size_t i = 0; i < arcs_.size(); ++i) arcs[next[sources_[i]]++] = arcs_[i];

  flat->maxStateId_ = maxId;
  // A table by id is used unless it would be mostly empty. Two states allow ids up to 1047, as
  // 1047 / 8 = 130 isn't above 2 + 128; from 1048 on the FST is sparse.
  const bool isSparse = maxId / 8 > states_.size() + 128;
  flat->records_.resize(isSparse ? states_.size() : std::size_t{maxId} + 1);
  flat->nbrDenseIds_ = isSparse ? 0 : maxId + 1;
  for (std::uint32_t i = 0; i < states_.size(); ++i) {
    const State& state = states_[i];
    FSTArc* const end = arcs + next[i];
    FSTArc* const begin = end - state.nbrArcs;
    // Arcs that already have epsilon arcs in front only need the split point found, which spares
    // stable_partition and the extra memory it may take. It has to be the stable form, since the
    // order of adding is promised.
    FSTArc* const others = std::is_partitioned(begin, end, IsEpsilonArc)
                               ? std::partition_point(begin, end, IsEpsilonArc)
                               : std::stable_partition(begin, end, IsEpsilonArc);
    const auto nbrEpsilonArcs = static_cast<std::uint32_t>(others - begin);
    const std::size_t at = isSparse ? flat->sparseIds_.FindOrAdd(state.id).first : state.id;
    // A state without arcs still gets a real offset, never kMissing, and so counts as existing.
    // Records that aren't written here keep kMissing from their default.
    flat->records_[at] = {
        FSTStateHead::Make(state.nbrArcs, nbrEpsilonArcs, state.flags, state.finalWeight),
        next[i] - state.nbrArcs};
  }
  states_.Clear();
  arcs_.clear();
  sources_.clear();
  // Without this the next FST built here could silently start at the old initial state.
  initial_ = kNoState;
  return flat;
}

}  // namespace tessal::fst

#include "tessal/fst/field_syntax.h"

#include <algorithm>
#include <array>

#include "tessal/fst/field_syntax_builder.h"
#include "tessal/fst/field_syntax_column.h"
#include "tessal/platform/bytes.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t kOffsetMask = 0x1FFFFFFF;
constexpr std::uint32_t kStatesPerBlock = 64;
// Items in the first column of a record that is worth reading only once.
constexpr std::uint32_t kLongRecord = 32;

}  // namespace

Ref<FSTFieldSyntax> FSTFieldSyntax::FromFST(FST& source) {
  FSTFieldSyntaxBuilder builder;
  builder.Build(source);
  auto encoded = NewRef<FSTFieldSyntax>(StoredFST(MakeBufferReader(builder.ReleaseBuffer())),
                                        source.statePool());
  encoded->SetStateMap(builder.ReleaseStateMap());
  InheritStoredProperties(*encoded, source);
  return encoded;
}

FSTFieldSyntax::FSTFieldSyntax(StoredFST from, Ref<FSTStatePool> pool)
    : FSTStored(std::move(from), std::move(pool)), arcCount_(MaxFieldSyntaxArcs(stored().size())) {
  constexpr std::uint64_t kFirstSection = kFSTHeaderSize + 24;
  properties().Set(kPropertyStored, true);
  CheckFSTBuffer(stored().header().mode == 1 && stored().size() >= kFirstSection);
  std::array<std::uint32_t, 6> words;
  stored().ReadAt(kFSTHeaderSize, std::as_writable_bytes(std::span(words)));
  for (std::size_t i = 0; i < words.size(); i += 2) {
    CheckFSTBuffer(words[i] >= kFirstSection && words[i + 1] != 0);
  }
  tags_ = stored().Load(words[0], words[1]);
  states_ = stored().Load(words[2], words[3]);
  recordsBegin_ = words[4];
  recordsEnd_ = std::uint64_t{words[4]} + words[5];
  CheckFSTBuffer(recordsEnd_ <= stored().size());

  const auto nbrStates = FindTag(FieldSyntaxTag::kNbrStates);
  CheckFSTBuffer(nbrStates && FindTag(FieldSyntaxTag::kInitialState) &&
                 states_.size() == std::uint64_t{*nbrStates} * 4);
  nbrStates_ = *nbrStates;
  defaultWeight_ = static_cast<Weight>(FindTag(FieldSyntaxTag::kDefaultWeight).value_or(0));
  commonFlags_ = FindTag(FieldSyntaxTag::kCommonFlags).value_or(FSTFlagStateIsTagged) &
                 kStateFlags & ~FSTFlagStateHasEpsilonArcs;
  const auto maxArcs = static_cast<std::uint32_t>(
      std::min<std::uint64_t>(kMaxStoredArcs, MaxFieldSyntaxArcs(stored().size())));
  maxArcs_ = std::min(FindTag(FieldSyntaxTag::kMaxArcs).value_or(maxArcs), maxArcs);
  FindExplicitTargets();
}

std::optional<std::uint32_t> FSTFieldSyntax::FindTag(std::uint32_t tag) const noexcept {
  for (std::size_t at = 0; at + 8 <= tags_.size(); at += 8) {
    if (LoadLe<std::uint32_t>(tags_.data() + at) == tag) {
      return LoadLe<std::uint32_t>(tags_.data() + at + 4);
    }
  }
  return std::nullopt;
}

// Thousands of states in a row may lead to the same target, which stands before the first of them.
void FSTFieldSyntax::FindExplicitTargets() {
  StateId last = kNoState;
  for (StateId id = 0; id < nbrStates_; ++id) {
    if (id % kStatesPerBlock == 0) explicitTargets_.push_back(last);
    if ((EntryOf(id) & kFieldSyntaxImpliedTarget) == 0) last = id;
  }
}

std::uint32_t FSTFieldSyntax::EntryOf(StateId id) const noexcept {
  return LoadLe<std::uint32_t>(states_.data() + std::size_t{id} * 4);
}

bool FSTFieldSyntax::HasRecord(StateId id) const noexcept {
  return id < nbrStates_ && EntryOf(id) != kFieldSyntaxNoRecord;
}

RecordReader FSTFieldSyntax::RecordOf(std::uint32_t entry) const {
  return {stored(), recordsBegin_ + (entry & kOffsetMask), recordsEnd_};
}

FSTFieldSyntax::RecordHead FSTFieldSyntax::ReadHead(RecordReader& record) const {
  const std::uint32_t first = record.U8();
  const std::uint32_t more = first >> 6;
  const std::uint32_t nbrItems = (first & 0xF) << (8 * more) | record.BigEndian(more);
  // An item takes at least a byte.
  CheckFSTBuffer(nbrItems <= recordsEnd_ - record.position());
  return {nbrItems, first & (kFieldSyntaxOutputs | kFieldSyntaxWeights)};
}

Label FSTFieldSyntax::SkipInputs(StateId id, const RecordHead& head, RecordReader& record) {
  FieldColumnReader inputs(record);
  std::uint64_t nbrArcs = 0;
  Label last = 0;
  for (std::uint32_t i = 0; i < head.nbrItems; ++i) {
    const FieldColumnReader::Item item = inputs.Next();
    nbrArcs += item.count;
    last = item.Last();
  }
  arcCount_.Add(id, nbrArcs);
  return last;
}

// The states that share a record lie side by side. There may be a million of them, so the first is
// found in steps that double, and then by halves.
std::uint32_t FSTFieldSyntax::NbrSharedBefore(StateId id) const noexcept {
  const std::uint32_t offset = EntryOf(id) & kOffsetMask;
  const auto isShared = [&](std::uint32_t distance) {
    return distance <= id && (EntryOf(id - distance) & kOffsetMask) == offset;
  };
  std::uint32_t shared = 0;
  std::uint32_t other = 1;
  while (isShared(other)) {
    shared = other;
    other = other > id ? id + 1 : 2 * other;
  }
  while (other - shared > 1) {
    const std::uint32_t middle = shared + (other - shared) / 2;
    (isShared(middle) ? shared : other) = middle;
  }
  return shared;
}

StateId FSTFieldSyntax::ImpliedTargetOf(StateId id) {
  StateId from = id;
  while ((EntryOf(from) & kFieldSyntaxImpliedTarget) != 0) {
    from = from % kStatesPerBlock != 0 ? from - 1 : explicitTargets_[from / kStatesPerBlock];
    CheckFSTBuffer(from != kNoState);
  }
  RecordReader record = RecordOf(EntryOf(from));
  const RecordHead head = ReadHead(record);
  CheckFSTBuffer(head.nbrItems != 0);
  const bool isLong = head.nbrItems > kLongRecord;
  if (isLong) {
    const auto known = targetsOfLongRecords_.find(from);
    if (known != targetsOfLongRecords_.end()) return known->second;
  }
  SkipInputs(from, head, record);
  const StateId target = FieldColumnReader(record).Next().first;
  if (isLong) targetsOfLongRecords_.emplace(from, target);
  return target;
}

// Epsilon arcs are the last in a record.
bool FSTFieldSyntax::HasEpsilonArcs(StateId id) {
  RecordReader record = RecordOf(EntryOf(id));
  const RecordHead head = ReadHead(record);
  return SkipInputs(id, head, record) == FST_LABEL_EPSILON;
}

StateId FSTFieldSyntax::GetInitialStateId() { return *FindTag(FieldSyntaxTag::kInitialState); }

std::uint32_t FSTFieldSyntax::GetStateFlags(StateId id) {
  if (!HasRecord(id)) return 0;
  const std::uint32_t entry = EntryOf(id);
  return commonFlags_ | ((entry & kFieldSyntaxFinal) != 0 ? FSTFlagStateIsFinal : 0) |
         ((entry & kFieldSyntaxLabelsSlot) != 0 ? FSTFlagStateLabelsSlot : 0) |
         (HasEpsilonArcs(id) ? FSTFlagStateHasEpsilonArcs : 0);
}

FSTState FSTFieldSyntax::FetchState(StateId id, FSTQuery query) {
  if (!HasRecord(id)) return {};
  // Most states are refused by most queries: look at the end of the first column before all else.
  if ((query & kQueryAny) == 0 && !CheckQuery(GetStateFlags(id), query)) return {};

  const std::uint32_t entry = EntryOf(id);
  RecordReader record = RecordOf(entry);
  const RecordHead head = ReadHead(record);
  FSTStateDraft draft(*statePool(), id, std::min(head.nbrItems, maxArcs_));
  draft.SetFlags(commonFlags_ | ((entry & kFieldSyntaxFinal) != 0 ? FSTFlagStateIsFinal : 0) |
                 ((entry & kFieldSyntaxLabelsSlot) != 0 ? FSTFlagStateLabelsSlot : 0));
  FieldColumnReader inputs(record);
  for (std::uint32_t i = 0; i < head.nbrItems; ++i) {
    const FieldColumnReader::Item item = inputs.Next();
    CheckFSTBuffer(item.count <= maxArcs_ - draft.Arcs().size());
    draft.Reserve(draft.Arcs().size() + item.count);
    Label label = item.first;
    for (std::uint32_t k = 0; k < item.count; ++k, label += item.step) {
      draft.AddArc({kNoState, label, label, defaultWeight_});
    }
  }

  arcCount_.Add(id, draft.Arcs().size());

  const std::span<FSTArc> arcs = draft.Arcs();
  const auto readColumn = [&](const auto& set) {
    FieldColumnReader column(record);
    for (std::size_t at = 0; at < arcs.size();) {
      const FieldColumnReader::Item item = column.Next();
      CheckFSTBuffer(item.count <= arcs.size() - at);
      std::uint32_t value = item.first;
      for (std::uint32_t k = 0; k < item.count; ++k, value += item.step) set(arcs[at++], value);
    }
  };
  if ((entry & kFieldSyntaxImpliedTarget) == 0) {
    readColumn([](FSTArc& arc, std::uint32_t target) { arc.target = target; });
  } else {
    const StateId target = ImpliedTargetOf(id);
    for (FSTArc& arc : arcs) arc.target = target;
  }
  if ((head.columns & kFieldSyntaxOutputs) != 0) {
    readColumn([](FSTArc& arc, std::uint32_t output) { arc.output = output; });
  }
  if ((head.columns & kFieldSyntaxWeights) != 0) {
    readColumn([](FSTArc& arc, std::uint32_t weight) { arc.weight = static_cast<Weight>(weight); });
  }
  if (const std::uint32_t raise = NbrSharedBefore(id)) {
    for (FSTArc& arc : arcs) {
      if (HasFieldSyntaxRaise(arc.input)) arc.input += raise;
      if (HasFieldSyntaxRaise(arc.output)) arc.output += raise;
    }
  }
  return std::move(draft).Finish(query);
}

std::uint32_t FSTFieldSyntax::GetMaxBranchFactor() {
  return FindTag(FieldSyntaxTag::kMaxArcs) ? maxArcs_ : FST::GetMaxBranchFactor();
}

FSTMemoryInfo FSTFieldSyntax::GetMemoryInfo() {
  FSTMemoryInfo info = FSTStored::GetMemoryInfo();
  info.own += sizeof *this - sizeof(FSTStored) + tags_.OwnBytes() + states_.OwnBytes() +
              explicitTargets_.capacity() * sizeof(StateId) +
              targetsOfLongRecords_.size() * 2 * sizeof(StateId) + arcCount_.OwnBytes();
  return info;
}

}  // namespace tessal::fst

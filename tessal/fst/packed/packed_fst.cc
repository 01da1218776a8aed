/*
 * Opens a packed buffer and fetches states from it. Opening loads and checks the sections, the
 * parameters first because the largest state id bounds later checks, and creates the decoder last,
 * from the filled sections. Ids below the first copy id go straight to that decoder; the others
 * are first mapped to the record of the chain they repeat. The lookups share the last copy found,
 * so that walking along a copied chain needs no new search.
 */
#include "tessal/fst/packed/packed_fst.h"

#include <algorithm>
#include <array>

#include "tessal/fst/packed/encodings.h"
#include "tessal/fst/packed/packed_builder.h"
#include "tessal/platform/bytes.h"

namespace tessal::fst {

// Packs into a complete buffer in memory and opens it through the usual constructor, so that the
// result passes the same checks as a buffer from elsewhere.
Ref<FSTPacked3> FSTPacked3::FromFST(FST& source, std::uint32_t options) {
  FSTPacked3Builder builder(options);
  builder.Build(source);
  auto packed =
      NewRef<FSTPacked3>(StoredFST(MakeBufferReader(builder.ReleaseBuffer())), source.statePool());
  packed->SetStateMap(builder.ReleaseStateMap());
  InheritStoredProperties(*packed, source);
  return packed;
}

// `sections_` refers to the StoredFST inside the base, which is therefore initialized first. The
// other values are placeholders until LoadSections has run.
FSTPacked3::FSTPacked3(StoredFST from, Ref<FSTStatePool> pool)
    : FSTStored(std::move(from), std::move(pool)),
      sections_{stored(), 0, 0, {}, {}, kNoState, kNoState, kMaxStoredArcs} {
  properties().Set(kPropertyStored, true);
  LoadSections();
}

// Everything is checked here that can be checked without decoding states.
void FSTPacked3::LoadSections() {
  constexpr std::uint64_t kFirstSection = kFSTHeaderSize + 52;
  CheckFSTBuffer(stored().header().mode <= 2);
  std::array<std::uint32_t, 13> words;
  CheckFSTBuffer(stored().size() >= kFirstSection);
  stored().ReadAt(kFSTHeaderSize, std::as_writable_bytes(std::span(words)));
  // Takes the places in `words` of a section's offset and length, not their values. An empty
  // section is refused.
  const auto load = [&](std::uint32_t offset, std::uint32_t length) {
    CheckFSTBuffer(words[offset] >= kFirstSection && words[length] != 0);
    return stored().Load(words[offset], words[length]);
  };

  const StoredSection paramSection = load(2, 3);
  ByteReader params(paramSection.bytes(), kWrongFSTBuffer);
  params.ReadArray<FSTPackedSections::Param>(params.U32(), sections_.params);
  const auto maxStateId = sections_.FindParam(PackedParam::kMaxStateId);
  CheckFSTBuffer(maxStateId && *maxStateId < kPackedIdMask);
  sections_.maxStateId = *maxStateId;
  sections_.maxArcs =
      std::min(sections_.FindParam(PackedParam::kMaxArcs).value_or(kMaxStoredArcs), kMaxStoredArcs);

  if (words[4] != 0) {
    const StoredSection directorySection = load(4, 6);
    ByteReader directory(directorySection.bytes(), kWrongFSTBuffer);
    const std::uint32_t nbrTables = directory.U32();
    directory.Require(nbrTables, 12);
    CheckFSTBuffer(words[5] >= words[6]);
    // Tables share no bytes: loading them takes no more memory than the section has.
    std::uint32_t left = words[5] - words[6];
    for (std::uint32_t i = 0; i < nbrTables; ++i) {
      const std::uint32_t offset = directory.U32();
      const std::uint32_t type = directory.U32();
      const std::uint32_t length = directory.U32();
      // The first comparison keeps the subtraction from wrapping. In a section of 28 bytes with a
      // directory of 16, a table at 16 may take 12 bytes, after which `left` is 0.
      CheckFSTBuffer(offset <= words[5] && length <= words[5] - offset && length <= left);
      left -= length;
      sections_.tables.push_back({type, stored().Load(std::uint64_t{words[4]} + offset, length)});
    }
  } else {
    CheckFSTBuffer(words[5] == 0);
  }

  CheckFSTBuffer(words[7] >= kFirstSection && words[9] <= words[8]);
  const StoredSection segmentSection = load(7, 9);
  ByteReader segments(segmentSection.bytes(), kWrongFSTBuffer);
  CheckFSTBuffer(segments.U32() >= 1);
  const std::uint32_t firstSegment = segments.U32();
  CheckFSTBuffer(segments.U32() <= sections_.maxStateId && firstSegment <= words[8]);
  // With the section at 80, its length 32 and the words 1, 12, 0, the records lie from 92 up to
  // 112. The sums have 64 bits, so that they can't wrap before the check below.
  sections_.statesBegin = std::uint64_t{words[7]} + firstSegment;
  sections_.statesEnd = std::uint64_t{words[7]} + words[8];
  CheckFSTBuffer(sections_.statesEnd <= stored().size());

  copies_ = FSTPackedCopies(load(10, 11), words[12], sections_.maxStateId);
  // Capped at one above the largest id, so that an id beyond that counts as a copy and ends in
  // FindCopy instead of reaching the decoder.
  sections_.firstCopyId = std::min(copies_.firstId(), sections_.maxStateId + 1);
  // A record takes at least a byte, so that the largest id is never far above the buffer's size.
  CheckFSTBuffer(sections_.firstCopyId <= sections_.statesEnd - sections_.statesBegin);

  CheckFSTBuffer(words[1] == 1);
  decoder_ = MakePackedDecoder(words[0], sections_);
}

StateId FSTPacked3::GetInitialStateId() {
  const auto initial = sections_.FindParam(PackedParam::kInitialState);
  CheckFSTBuffer(initial.has_value());
  return *initial;
}

std::uint32_t FSTPacked3::GetMaxBranchFactor() {
  return sections_.FindParam(PackedParam::kMaxArcs) ? sections_.maxArcs : FST::GetMaxBranchFactor();
}

bool FSTPacked3::FindCopy(StateId id) {
  if (currentCopy_.Holds(id)) return true;
  if (id > sections_.maxStateId) return false;
  const auto copy = copies_.Find(id);
  if (copy) currentCopy_ = *copy;
  return copy.has_value();
}

// When ids 66 to 126 are a copy of the records from 2 on, id 69 has its record at 2 + (69 - 66) =
// 5.
StateId FSTPacked3::RecordOf(StateId id) {
  if (!IsCopy(id)) return id;
  if (!FindCopy(id)) return kNoState;
  return currentCopy_.representative + (id - currentCopy_.first);
}

FSTState FSTPacked3::FetchState(StateId id, FSTQuery query) {
  if (!IsCopy(id)) return decoder_->FetchState(id, query, *statePool());
  if (!FindCopy(id)) return {};
  const FSTPackedCopies::Copy& copy = currentCopy_;
  const StateId record = copy.representative + (id - copy.first);
  FSTState state = decoder_->FetchState(record, query, *statePool());
  if (!state) return {};
  // The states of a chain have one arc each.
  CheckFSTBuffer(state.Arcs().size() == 1);
  FSTStateDraft draft(std::move(state));
  FSTArc& arc = draft.Arcs()[0];
  // Inside the copy the target moves as far as the ids do: with representative 2 and first id 66,
  // target 8 becomes 72. The last state leads out of the chain, to the `next` kept with the copy.
  arc.target = id == copy.last ? copy.next : arc.target - copy.representative + copy.first;
  draft.SetId(id);
  return std::move(draft).Finish(query);
}

std::uint32_t FSTPacked3::GetStateFlags(StateId id) {
  const StateId record = RecordOf(id);
  return record != kNoState ? decoder_->GetStateFlags(record) : 0;
}

Weight FSTPacked3::GetFinalStateWeight(StateId id) {
  const StateId record = RecordOf(id);
  return record != kNoState ? decoder_->GetFinalStateWeight(record) : kWeightBlocked;
}

FSTMemoryInfo FSTPacked3::GetMemoryInfo() {
  FSTMemoryInfo info = FSTStored::GetMemoryInfo();
  // The base has already counted its own part of the object, so that only the rest of its size is
  // added.
  info.own += sizeof *this - sizeof(FSTStored) + copies_.OwnBytes() + decoder_->OwnBytes() +
              sections_.params.capacity() * sizeof(FSTPackedSections::Param) +
              sections_.tables.capacity() * sizeof(FSTPackedSections::Table);
  for (const auto& table : sections_.tables) info.own += table.section.OwnBytes();
  return info;
}

}  // namespace tessal::fst
